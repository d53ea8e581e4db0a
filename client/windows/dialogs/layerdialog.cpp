/*
 * Offers the layers of an axis as a list and as a number field, with number_ as the value behind
 * both. A row selected in the list sets the number, and a typed number selects the row.
 */
#include "client/windows/dialogs/layerdialog.h"

#include <QLineEdit>
#include <QSignalBlocker>

#include "desktop/sheets/form.h"

namespace windows {

LayerDialog::LayerDialog(const grid::Axis& layers, grid::Position layer, QWidget* parent)
    : Dialog("Go to Layer", parent), places_(layers), list_(new desktop::Tree(places_)), number_(layer + 1) {
    desktop::Form form(body());
    form.note("Layer name:");
    list_->setObjectName("places");
    form.fill(list_);
    list_->select(PlaceList::row(layer));
    edit_ = form.number("Layer &number:");
    bind(edit_, number_).between(1, layers.count());
    connect(edit_, &QLineEdit::textEdited, this, &LayerDialog::followNumber);
    connect(list_, &desktop::Tree::rowsSelected, this, [this] {
        // The row already stands for number_, so the field needn't be written again.
        if (list_->current() == desktop::Root || PlaceList::position(list_->current()) == this->layer()) return;
        number_ = PlaceList::position(list_->current()) + 1;
        bind.show();
    });
    connect(list_, &desktop::Tree::rowActivated, this, [this] { accept(); });
    addOkCancel();
    setSizable();
}

void LayerDialog::followNumber(const QString& typed) {
    // Otherwise the selection made here could come back through rowsSelected and write into the
    // field during typing.
    const QSignalBlocker quiet(list_);
    list_->select(PlaceList::row(typed.toInt() - 1));
}

}  // namespace windows
