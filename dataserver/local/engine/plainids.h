// What ids mean for cells that are nothing but stored rows. Each is looked up once, however many cells name it.
//
// An id counts as it does within the context: of two categories of a dimension that lie above one another, the lower.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <unordered_map>
#include <vector>

#include "dataserver/local/errors.h"

namespace local {

class CubeConnection;

class PlainIds {
  public:
    static constexpr std::uint32_t NoMeasure = 0xFFFFFFFF;
    struct Id {
        std::uint32_t measure = NoMeasure;  // place in the cube's table
        bool plain = false;                 // rows are all that is needed; so below
        bool reverses = false;
        std::size_t dimension = 0;
        std::uint32_t category = 0;  // 0: the root, which has all rows
        std::uint16_t partition = 0, partitionLevel = 0;

        bool operator==(const Id&) const = default;
    };

    explicit PlainIds(CubeConnection& cube);

    // The categories that all cells have in common, to be set before anything is found. False: cells in this context
    // need more than rows.
    Result<bool> setContext(std::span<const std::uint32_t> categories);
    // What a cell has on each dimension that it doesn't name; null for the measures' one.
    std::span<const Id* const> context() const { return context_; }
    bool contextReverses() const { return contextReverses_; }

    Result<const Id*> find(std::uint32_t id);
    // The same for who asks only once.
    Result<Id> get(std::uint32_t id);
    bool isPlainMeasure(std::size_t measure);
    // Where the rows of a measure lie for a cell with these categories, one for each dimension, as RowQuery has it.
    // Nothing: that needs a closer look.
    std::optional<std::uint16_t> partitionOf(std::size_t measure, std::span<const Id* const> row) const;

  private:
    Id lookUp(std::uint32_t id);
    Result<Id> within(const Id& context, std::uint32_t contextId, Id one, std::uint32_t id);

    CubeConnection& cube_;
    std::unordered_map<std::uint32_t, Id> ids_;
    std::vector<const Id*> context_;
    std::vector<std::uint32_t> named_;  // by the context, for each dimension; 0: nothing
    std::vector<Id> ofContext_;
    bool contextReverses_ = false;
    std::vector<signed char> measures_;  // 1 plain, 0 not, -1 not known yet
};

}  // namespace local
