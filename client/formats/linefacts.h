// What a row, column or layer brings into the looks of its cells. Lines with equal facts look alike, so a report of a
// million rows has few of them to work out.
#pragma once

#include <array>
#include <map>
#include <vector>

#include "client/grid/grid.h"

namespace formats {

struct LineFacts {
    grid::FormatId format = grid::NoFormat;  // of the innermost member that has one
    QmdsId measure = 0;                      // which stands there, or is the first one of a calculation
    bool isMeasure = false;                  // it stands there itself
    QmdsId calculated = 0;                   // a calculated category of the cube
    bool isRank = false;

    auto operator<=>(const LineFacts&) const = default;
};

// The first measure that a calculation names; 0 for none.
QmdsId firstMeasure(const grid::GridState& report, grid::PoolNumber expression);

// Finds the facts of an axis' positions and gives equal ones one number, from 0.
class Lines {
  public:
    Lines(const grid::Grid& report, grid::AxisId axis) : report_(report), axis_(axis) {}

    std::uint32_t at(grid::Position position) {
        Known& known = lately_[static_cast<std::uint32_t>(position) % lately_.size()];
        if (known.position != position) known = {position, find(position)};
        return known.line;
    }
    const LineFacts& operator[](std::uint32_t line) const { return *facts_[line]; }
    std::size_t size() const { return facts_.size(); }
    void forget();

  private:
    struct Known {
        grid::Position position = -2;  // none; an axis without members has the line of position -1
        std::uint32_t line = 0;
    };
    std::uint32_t find(grid::Position position);

    const grid::Grid& report_;
    grid::AxisId axis_;
    std::map<LineFacts, std::uint32_t> numbers_;
    std::vector<const LineFacts*> facts_;
    std::array<Known, 4096> lately_;
};

}  // namespace formats
