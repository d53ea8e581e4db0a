// A question about all cells of a crosstab: which of its rows and columns could go, because they hold nothing, meet a
// condition in every cell, or aren't needed for a share of the whole.
//
//     CellFilter filter;
//     for (QmdsId product : products) filter.rows.add({&product, 1});
//     for (QmdsId year : years) filter.columns.add({&year, 1});
//     const FilterMasks masks = cube.filter(filter);
//     if (masks.rows[3] & FilterMasks::Empty) ...
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "dataserver/api/queries.h"

namespace cube {

class FilterAxis {
  public:
    // A member that stands for these categories; a calculated one, with what it adds to the programs of its cells.
    void add(std::span<const QmdsId> categories);
    void addProgram(std::span<const std::uint8_t> program);
    // One that stays in any case, and whose cells nobody looks at.
    void addStaying() { members_.push_back({0, -1}); }

    std::size_t size() const { return members_.size(); }
    void clear();
    QmdsFilterAxis view() const;

  private:
    void begin();

    std::vector<QmdsFilterAxisMember> members_;
    std::vector<std::uint8_t> program_;
};

struct CellFilter {
    FilterAxis rows, columns;
    std::vector<QmdsId> fixed;  // what all cells have in common, beside the dimension line
    // Conditions on a cell's value (dataserver/util/opcodes.h, Kind::Filter), numbered from 1 to 31.
    std::vector<std::uint8_t> conditions;
    // Condition `number` holds for members that aren't needed to reach so many percent of the sum of their axis.
    struct Share {
        std::uint32_t number, percent;
    };
    std::vector<Share> shares;
    std::vector<std::uint8_t> options;  // a closed message for qmdsFilterQuery; empty: none
};

struct FilterMasks {
    static constexpr std::uint32_t Empty = 1;  // condition n is bit n

    std::vector<std::uint32_t> rows, columns;  // in the order of the members
};

}  // namespace cube
