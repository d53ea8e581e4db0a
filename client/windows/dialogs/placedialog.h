// Chooses a row or column by its label.
//
//     PlaceDialog dialog(grid.axis(AxisId::Columns), column, {canSortBy, "category is not sortable"});
//     if (dialog.run()) column = dialog.position();
#pragma once

#include "client/windows/dialogs/placelist.h"
#include "desktop/dialogs/dialog.h"

namespace windows {

class PlaceDialog : public desktop::Dialog {
  public:
    PlaceDialog(const grid::Axis& axis, grid::Position position, PlaceChoice choice = {}, QWidget* parent = nullptr);

    grid::Position position() const { return position_; }

  protected:
    bool agreed() override;

  private:
    PlaceList places_;
    desktop::Tree* list_;
    grid::Position position_;
};

}  // namespace windows
