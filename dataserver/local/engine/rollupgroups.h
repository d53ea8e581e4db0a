// Rollup groups: categories of one dimension that stand in a query as if they were one. The rows of a group are the
// union of its members' rows, so none counts twice. A group has an id like a category's, good until the cube is closed;
// equal groups share one.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "dataserver/local/errors.h"

namespace local {

class CubeConnection;

struct RollupGroup {
    std::uint32_t dimension = 0;
    // Ascending, each once. One may lie below another: that matters to measures which only count rows filed at itself.
    std::vector<std::uint32_t> members;

    bool operator==(const RollupGroup&) const = default;
};

class RollupGroups {
  public:
    static constexpr std::uint32_t FirstId = 0xE0000000, LastId = 0xEFFFFFFF;
    static constexpr bool isId(std::uint32_t id) { return id >= FirstId && id <= LastId; }

    // Null when there is none of this id.
    const RollupGroup* find(std::uint32_t id) const {
        return isId(id) && id - FirstId < groups_.size() ? &groups_[id - FirstId] : nullptr;
    }
    std::uint32_t idOf(RollupGroup group);

  private:
    std::vector<RollupGroup> groups_;
};

// Makes the groups that some ids mean together: one for each dimension, in the order in which the dimensions come.
// NotSupported when one of them can't be part of a group.
struct MadeGroup {
    std::uint32_t id, dimension;
    std::uint32_t hierarchy;  // the top of the tree that its first member belongs to
};
Result<std::vector<MadeGroup>> makeGroups(CubeConnection& cube, std::span<const std::uint32_t> ids);

// Takes out categories that lie below others of the list: their rows count with those.
Result<> keepUpper(CubeConnection& cube, std::vector<std::uint32_t>& members);

}  // namespace local
