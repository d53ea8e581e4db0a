// The positions of an axis by their labels, for dialogs in which one is chosen. Labels are asked for what is painted
// only, so a million of them open as fast as ten.
#pragma once

#include "client/grid/axis.h"
#include "desktop/lists/rowsource.h"
#include "desktop/lists/tree.h"

namespace windows {

// Which places may be chosen, and what the others say in place of their label.
struct PlaceChoice {
    bool (*canChoose)(const grid::Axis&, grid::Position) = nullptr;  // none: all
    const char* refusal = "";
};

class PlaceList : public desktop::RowSource {
  public:
    explicit PlaceList(const grid::Axis& axis, PlaceChoice choice = {}) : axis_(axis), choice_(choice) {}

    static desktop::RowId row(grid::Position position) { return static_cast<desktop::RowId>(position) + 1; }
    static grid::Position position(desktop::RowId row) { return static_cast<grid::Position>(row) - 1; }

    std::vector<desktop::RowId> children(desktop::RowId parent) override;
    desktop::Look look(desktop::RowId row, int column) override;
    bool canChoose(grid::Position position) const;

  private:
    const grid::Axis& axis_;
    const PlaceChoice choice_;
};

}  // namespace windows
