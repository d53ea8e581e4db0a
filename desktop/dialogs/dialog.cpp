#include "desktop/dialogs/dialog.h"

#include <algorithm>

#include <QAbstractButton>
#include <QButtonGroup>
#include <QComboBox>
#include <QHBoxLayout>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QSplitter>
#include <QVBoxLayout>

#include "desktop/dialogs/ask.h"
#include "desktop/dialogs/busy.h"
#include "desktop/drawing.h"
#include "desktop/frames/remembered.h"
#include "desktop/guard.h"
#include "desktop/sheets/form.h"
#include "desktop/text.h"
#include "desktop/texts.h"

namespace desktop {

Dialog::Dialog(const std::string& title, QWidget* parent)
    : QDialog(parent ? parent->window() : nullptr), body_(new QWidget(this)), buttons_(new QHBoxLayout) {
    setWindowTitle(qt(title));
    setObjectName(qt(title));
    auto* layout = new QVBoxLayout(this);
    layout->setSpacing(space::Group);
    layout->addWidget(body_, 1);
    layout->addLayout(buttons_);
    buttons_->setSpacing(space::Near);
    buttons_->addStretch();
    auto* contents = new QVBoxLayout(body_);
    contents->setContentsMargins(0, 0, 0, 0);
}

QPushButton* Dialog::addButton(std::string_view caption, std::function<void()> pressed) {
    auto* button = new QPushButton(qt(caption), this);
    button->setObjectName(qt(nameOf(caption)));
    button->setAutoDefault(false);
    if (buttons_->count() == 1) button->setDefault(true);
    if (pressed) connect(button, &QPushButton::clicked, this, guard(std::move(pressed)));
    buttons_->addWidget(button);
    return button;
}

void Dialog::addOkCancel() {
    addButton(utf8(shown(Text::Ok)), [this] { accept(); });
    addButton(utf8(shown(Text::Cancel)), [this] { reject(); });
}

void Dialog::setSizable() {
    sizable_ = true;
}

bool Dialog::run() {
    const Busy::Asking asking;
    return exec() == Accepted;
}

void Dialog::accept() {
    bool ends = false;
    guarded([&] { ends = taken() && agreed(); });
    if (ends) QDialog::accept();
}

bool Dialog::taken() {
    const auto refusal = bind.take();
    if (refusal) refuseValue(*refusal->field, refusal->text, refusal->help);
    return !refusal;
}

void Dialog::done(int result) {
    if (sizable_) Remembered("Sizes").keepSize(*this);
    QDialog::done(result);
}

void Dialog::setVisible(bool visible) {
    if (!visible || std::exchange(opened_, true)) return QDialog::setVisible(visible);
    guarded([this] { opening(); });
    bind.show();
    setMinimumSize(sizeHint().expandedTo(minimumSize()));
    if (sizable_)
        Remembered("Sizes").restoreSize(*this);
    else
        layout()->setSizeConstraint(QLayout::SetFixedSize);
    QDialog::setVisible(true);
    orderTabs(*this);
    if (!focusWidget() || !body_->isAncestorOf(focusWidget())) focusFirst(*body_) || (focusDefault(), true);
}

void Dialog::focusDefault() {
    for (QPushButton* button : findChildren<QPushButton*>())
        if (button->isDefault()) button->setFocus();
}

namespace {

void collect(QWidget& place, std::vector<QWidget*>& controls) {
    // Splitters keep their parts in the reverse order.
    QObjectList children = place.children();
    if (qobject_cast<QSplitter*>(&place)) std::ranges::reverse(children);
    for (QObject* child : children) {
        auto* widget = qobject_cast<QWidget*>(child);
        if (!widget || widget->isWindow()) continue;
        if (widget->focusPolicy() & Qt::TabFocus)
            controls.push_back(widget);  // with what it consists of
        else
            collect(*widget, controls);
    }
}

}  // namespace

void orderTabs(QWidget& window) {
    std::vector<QWidget*> controls;
    collect(window, controls);
    for (std::size_t i = 1; i < controls.size(); ++i) QWidget::setTabOrder(controls[i - 1], controls[i]);
}

bool focusFirst(QWidget& place) {
    QWidget* first = nullptr;
    for (QWidget* widget = place.nextInFocusChain(); widget && widget != &place; widget = widget->nextInFocusChain())
        if (place.isAncestorOf(widget) && widget->isVisibleTo(&place) && widget->isEnabled() &&
            (widget->focusPolicy() & Qt::TabFocus) && !qobject_cast<QLabel*>(widget)) {
            first = widget;
            break;
        }
    if (!first) return false;
    // Of several choices the one that is taken.
    if (const auto* button = qobject_cast<QAbstractButton*>(first); button && button->group())
        if (QAbstractButton* checked = button->group()->checkedButton()) first = checked;
    first->setFocus(Qt::TabFocusReason);
    const auto* list = qobject_cast<QComboBox*>(first);
    if (auto* edit = list ? list->lineEdit() : qobject_cast<QLineEdit*>(first)) edit->selectAll();
    return true;
}

}  // namespace desktop
