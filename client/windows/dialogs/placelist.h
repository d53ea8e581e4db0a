// The positions of an axis by their labels, for dialogs in which one is chosen. Labels are asked for what is painted
// only, so a million of them open as fast as ten.
#pragma once

#include <functional>

#include "client/grid/axis.h"
#include "desktop/lists/rowsource.h"
#include "desktop/lists/tree.h"

namespace windows {

class PlaceList : public desktop::RowSource {
  public:
    // `canChoose`: which of them may be chosen; the others say so. None: all.
    explicit PlaceList(const grid::Axis& axis, std::function<bool(grid::Position)> canChoose = {})
        : axis_(axis), canChoose_(std::move(canChoose)) {}

    static desktop::RowId row(grid::Position position) { return static_cast<desktop::RowId>(position) + 1; }
    static grid::Position position(desktop::RowId row) { return static_cast<grid::Position>(row) - 1; }

    std::vector<desktop::RowId> children(desktop::RowId parent) override;
    desktop::Look look(desktop::RowId row, int column) override;
    bool canChoose(grid::Position position) const;

  private:
    const grid::Axis& axis_;
    std::function<bool(grid::Position)> canChoose_;
};

}  // namespace windows
