// "Sort": how each axis is ordered: by its labels, or by the values of a row or column of the other axis.
#pragma once

#include <array>
#include <memory>

#include "client/grid/grid.h"
#include "client/windows/dialogs/placefield.h"
#include "desktop/dialogs/dialog.h"

namespace desktop {
class Form;
}

namespace windows {

class SortDialog : public desktop::Dialog {
  public:
    using Settings = std::array<grid::SortSettings, 3>;  // by axis

    SortDialog(const grid::Grid& grid, const grid::Selection& selection, QWidget* parent = nullptr);

    const Settings& settings() const { return settings_; }

  private:
    struct Texts;
    void addAxis(desktop::Form& form, grid::AxisId axis, const Texts& texts);
    void propose(const grid::Selection& selection);
    grid::Position deciderPlace(grid::AxisId axis) const;

    const grid::Grid& grid_;
    Settings settings_;
    std::array<std::unique_ptr<PlaceField>, 2> deciders_;
};

}  // namespace windows
