/*
 * Shows one place of an axis in a read-only field and opens PlaceDialog from the button beside it.
 * show() has to come before clear() or a click on the button, since both use the axis whose
 * address it keeps; that axis must live as long as it is used here.
 */
#include "client/windows/dialogs/placefield.h"

#include <QLineEdit>
#include <QPushButton>

#include "client/windows/dialogs/placedialog.h"
#include "desktop/guard.h"
#include "desktop/text.h"

namespace windows {

PlaceField::PlaceField(desktop::Form& form, const char* label, PlaceChoice choice, std::function<void()> chosen)
    : text_(form.edit(label)), button_(form.button("...")), choice_(choice), chosen_(std::move(chosen)) {
    text_->setReadOnly(true);
    button_->setObjectName(QStringLiteral("choose %1").arg(text_->objectName()));
    button_->setAccessibleName(button_->objectName());
    QObject::connect(button_, &QPushButton::clicked, button_, desktop::guard([this] { choose(); }));
}

void PlaceField::show(const grid::Axis& axis, grid::Position position) {
    axis_ = &axis;
    position_ = position;
    text_->setText(position == grid::NoPosition ? QString() : desktop::qt(axis.fullLabel(position)));
    text_->setCursorPosition(0);  // a long one shows how it begins
}

void PlaceField::setEnabled(bool on) {
    text_->setEnabled(on);
    button_->setEnabled(on);
}

void PlaceField::choose() {
    PlaceDialog dialog(*axis_, position_, choice_, button_->window());
    if (!dialog.run()) return;
    // The field is brought up to date first, so that chosen_ finds the new place in position().
    show(*axis_, dialog.position());
    chosen_();
}

}  // namespace windows
