/*
 * Lists the rows or columns of an axis and gives back the one chosen; activating a row accepts it
 * at once. The position changes only in agreed(), so after a refusal it is still the one passed
 * in.
 */
#include "client/windows/dialogs/placedialog.h"

#include "desktop/sheets/form.h"

namespace windows {

PlaceDialog::PlaceDialog(const grid::Axis& axis, grid::Position position, PlaceChoice choice, QWidget* parent)
    : Dialog(axis.id() == grid::AxisId::Columns ? "Column" : "Row", parent),
      places_(axis, choice),
      list_(new desktop::Tree(places_)),
      position_(position) {
    desktop::Form form(body());
    form.note(axis.id() == grid::AxisId::Columns ? "Select a column:" : "Select a row:");
    list_->setObjectName("places");
    form.fill(list_);
    list_->select(PlaceList::row(position));
    connect(list_, &desktop::Tree::rowActivated, this, [this] { accept(); });
    addOkCancel();
    setSizable();
}

bool PlaceDialog::agreed() {
    const grid::Position chosen = PlaceList::position(list_->current());
    // A place that may not be chosen is listed all the same and can be current, so it is turned
    // down here.
    if (!places_.canChoose(chosen)) return false;
    position_ = chosen;
    return true;
}

}  // namespace windows
