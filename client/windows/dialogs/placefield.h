// A field that shows a row or column by its label, with the button that opens the list of them.
//
//     PlaceField decider(form, "Colu&mn:", {canSortBy, "category is not sortable"}, [&] { take(decider.position()); });
//     decider.show(grid.axis(AxisId::Columns), position);
#pragma once

#include <functional>

#include "client/windows/dialogs/placelist.h"
#include "desktop/sheets/form.h"

class QLineEdit;
class QPushButton;

namespace windows {

class PlaceField {
  public:
    PlaceField(desktop::Form& form, const char* label, PlaceChoice choice, std::function<void()> chosen);
    PlaceField(const PlaceField&) = delete;
    PlaceField& operator=(const PlaceField&) = delete;

    // -1: none is chosen.
    void show(const grid::Axis& axis, grid::Position position);
    grid::Position position() const { return position_; }
    void clear() { show(*axis_, grid::NoPosition); }
    void setEnabled(bool on);

  private:
    void choose();

    QLineEdit* text_;
    QPushButton* button_;
    PlaceChoice choice_;
    std::function<void()> chosen_;
    const grid::Axis* axis_ = nullptr;
    grid::Position position_ = grid::NoPosition;
};

}  // namespace windows
