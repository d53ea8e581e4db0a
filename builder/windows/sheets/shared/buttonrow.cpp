/*
 * Lays out push buttons in a row, right-aligned, in the order they are added.
 */
#include "builder/windows/sheets/shared/buttonrow.h"

#include <QBoxLayout>
#include <QPushButton>

#include "desktop/drawing.h"
#include "desktop/guard.h"
#include "desktop/sheets/form.h"
#include "desktop/text.h"

namespace windows {

ButtonRow::ButtonRow(QWidget* parent) : QWidget(parent) {
    auto* row = new QHBoxLayout(this);
    row->setContentsMargins(0, 0, 0, 0);
    row->setSpacing(desktop::space::Near);
    // The stretch comes before the buttons and takes up the spare width, which pushes them to the
    // right.
    row->addStretch();
}

QPushButton* ButtonRow::add(std::string_view caption, std::function<void()> pressed) {
    auto* button = new QPushButton(desktop::qt(caption), this);
    button->setObjectName(desktop::qt(desktop::nameOf(caption)));
    // Otherwise Enter in a dialog could press this button instead of the default one.
    button->setAutoDefault(false);
    connect(button, &QPushButton::clicked, this, desktop::guard(std::move(pressed)));
    layout()->addWidget(button);
    return button;
}

}  // namespace windows
