/*
 * Makes the controls of a form follow a rule's result, hiding a field together with its label and
 * filling a list with just the values that fit.
 */
#include "builder/windows/sheets/shared/choice.h"

#include <algorithm>

#include <QComboBox>
#include <QLabel>

#include "desktop/text.h"

namespace windows {
namespace {

// Goes by the buddy, among the labels below the control's parent, so a parent is required.
QLabel* labelOf(const QWidget& control) {
    for (QLabel* label : control.parentWidget()->findChildren<QLabel*>())
        if (label->buddy() == &control) return label;
    return nullptr;
}

}  // namespace

void setShown(QWidget& control, bool shown) {
    control.setVisible(shown);
    if (QLabel* label = labelOf(control)) label->setVisible(shown);
}

void setLabel(QWidget& control, const std::string& text) {
    if (QLabel* label = labelOf(control)) label->setText(desktop::qt(text));
}

// Order and texts come from `entries`. The former selection is lost, so the caller has to set it
// again afterwards.
void offer(QComboBox& list, const std::vector<desktop::Option>& entries, const Choice& choice) {
    setShown(list, choice.shown);
    list.clear();
    for (const desktop::Option& entry : entries)
        if (std::ranges::find(choice.values, entry.value) != choice.values.end())
            list.addItem(desktop::qt(entry.text), QVariant::fromValue<qlonglong>(entry.value));
}

}  // namespace windows
