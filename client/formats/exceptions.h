// Which exceptions hold for the cells and headings of a report, and the style that each gives.
#pragma once

#include <deque>
#include <map>
#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

#include "client/formats/formatlist.h"
#include "client/formats/linefacts.h"
#include "client/formats/standout.h"
#include "client/grid/grid.h"

namespace formats {

class Exceptions {
  public:
    Exceptions(const grid::Grid& report, const FormatList& formats) : report_(report), formats_(formats) {}

    // A rule as it is tested: with its styles, and the values that drive it.
    struct Test {
        const ExceptionRule rule;
        std::vector<int> styles;  // by range; 0 for none and for those that hide
        std::optional<grid::AxisId> driverAxis;
        grid::Position driver = grid::NoPosition;                           // of the actual list
        std::unordered_map<grid::Position, std::vector<QmdsValue>> values;  // that drive it, in stretches
    };
    // What a line's format or its axis says for a measure; null: nothing.
    Test* find(grid::AxisId axis, grid::FormatId format, QmdsId measure);
    // Positions of the current lists. The range that holds the cell's value, or the driver's; -1 for none.
    int rangeAt(Test& test, grid::Position row, grid::Position column, const QmdsValue& value);
    // For a heading of the axis that the driver crosses.
    int rangeAt(Test& test, grid::AxisId axis, grid::Position position);

    // The style of a cell that stands out by itself; 0 for none.
    int automaticStyle(grid::Position row, grid::Position column) const;
    void findAutomatic();
    void forget();

  private:
    const QmdsValue* drivingValue(Test& test, grid::Position crossing);
    std::vector<grid::Span> runs(const grid::Axis& axis) const;
    void markBlock(grid::Span rows, grid::Span columns);

    const grid::Grid& report_;
    const FormatList& formats_;
    std::map<std::string, Test, std::less<>> tests_;
    std::unordered_map<std::uint64_t, Verdict> marked_;  // by row and column of the current lists
};

}  // namespace formats
