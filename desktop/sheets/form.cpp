/*
 * Lays out a grid with columns for labels, fields and buttons. `row_` is the row to be filled
 * next: methods that add a row put their widgets there and call next(), while button() goes back
 * to the row before. A label becomes the buddy of its field, which is how a Binding finds the name
 * for its messages.
 */
#include "desktop/sheets/form.h"

#include <QButtonGroup>
#include <QCheckBox>
#include <QComboBox>
#include <QGridLayout>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QRadioButton>

#include "desktop/dialogs/edits.h"
#include "desktop/drawing.h"
#include "desktop/style.h"
#include "desktop/text.h"

namespace desktop {
namespace {

// ButtonColumn, which is 2, also serves as a span: from FieldColumn on, it covers the field and
// button columns.
enum Column { LabelColumn, FieldColumn, ButtonColumn, Columns };

constexpr int NumberWidth = 8;  // in line heights

template <class Control>
Control* named(Control* control, std::string_view label) {
    control->setObjectName(qt(nameOf(label)));
    return control;
}

// The first addItem() makes its entry current, so the choice is cleared afterwards; otherwise a
// list would seem to have a value that nobody chose.
void fillList(QComboBox& list, const std::vector<Option>& options) {
    for (const Option& option : options) list.addItem(qt(option.text), QVariant::fromValue<qlonglong>(option.value));
    list.setCurrentIndex(-1);
    list.setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
    list.setMinimumContentsLength(12);
}

}  // namespace

std::string nameOf(std::string_view label) {
    std::string name;
    for (const char sign : label)
        if (sign != '&' && sign != ':' && sign != '.') name += sign;
    return name;
}

// A box layout that is there already gets the grid as its last item. next() then moves `row_` from
// -1 to 0.
Form::Form(QWidget& place) : place_(place), grid_(new QGridLayout) {
    if (auto* before = qobject_cast<QBoxLayout*>(place.layout()))
        before->addLayout(grid_);
    else
        place.setLayout(grid_);
    grid_->setColumnMinimumWidth(LabelColumn, labelWidth(place));
    grid_->setColumnStretch(FieldColumn, 1);
    next();
}

// The space that is left goes below the last row.
void Form::next() {
    // The stretch sits one row beyond the empty one: when row 0 is done, it moves from row 1 to
    // row 2 and `row_` becomes 1. After fill(), the filled row keeps it instead.
    if (!filled_) {
        if (row_ >= 0) grid_->setRowStretch(row_ + 1, 0);
        grid_->setRowStretch(row_ + 2, 1);
    }
    ++row_;
}

QLabel* Form::label(std::string_view text, QWidget* buddy) {
    auto* label = new QLabel(qt(text), &place_);
    label->setBuddy(buddy);
    // With a line height of 16, a field higher than 52 pixels has its label at the top, beside its
    // first line.
    const bool high = buddy && buddy->sizeHint().height() > 2 * (label->fontMetrics().height() + 10);
    grid_->addWidget(label, row_, LabelColumn, high ? Qt::AlignTop : Qt::AlignVCenter);
    return label;
}

QWidget* Form::add(std::string_view text, QWidget* field) {
    if (field->objectName().isEmpty()) named(field, text);
    if (!text.empty()) label(text, field);
    grid_->addWidget(field, row_, FieldColumn, 1, ButtonColumn);
    next();
    return field;
}

QWidget* Form::add(QWidget* wide) {
    grid_->addWidget(wide, row_, LabelColumn, 1, Columns);
    next();
    return wide;
}

QWidget* Form::fill(QWidget* wide) {
    grid_->setRowStretch(row_ + 1, 0);
    grid_->setRowStretch(row_, 1);
    filled_ = true;
    return add(wide);
}

QLineEdit* Form::edit(std::string_view label) {
    auto* edit = new QLineEdit(&place_);
    add(label, edit);
    return edit;
}

QLineEdit* Form::number(std::string_view label) {
    QLineEdit* edit = this->edit(label);
    edit->setMaximumWidth(NumberWidth * edit->fontMetrics().height());
    return edit;
}

QPlainTextEdit* Form::text(std::string_view label, int lines) {
    auto* edit = new TextEdit(&place_);
    edit->setTabChangesFocus(true);
    edit->setMinimumHeight(lines * edit->fontMetrics().lineSpacing() + 10);
    add(label, edit);
    return edit;
}

QComboBox* Form::list(std::string_view label, const std::vector<Option>& options) {
    auto* list = new QComboBox(&place_);
    fillList(*list, options);
    add(label, list);
    return list;
}

QComboBox* Form::editableList(std::string_view label, const std::vector<Option>& options) {
    QComboBox* list = this->list(label, options);
    // Creates the line edit that Binder connects to, so it has to come before the list is bound.
    // NoInsert keeps typed text from becoming an entry.
    list->setEditable(true);
    list->setInsertPolicy(QComboBox::NoInsert);
    return list;
}

// An option's value becomes its button's id, so it must fit an int and not be -1, for which Qt
// assigns an id of its own. The label's buddy is the first button, the one that stands for the
// group in its Binding.
QButtonGroup* Form::choice(std::string_view text, const std::vector<Option>& options) {
    auto* group = named(new QButtonGroup(&place_), text);
    for (const Option& option : options) {
        auto* button = named(new QRadioButton(qt(option.text), &place_), option.text);
        if (group->buttons().isEmpty() && !text.empty()) label(text, button);
        group->addButton(button, static_cast<int>(option.value));
        grid_->addWidget(button, row_, FieldColumn, 1, ButtonColumn);
        next();
    }
    return group;
}

QAbstractButton* Form::check(std::string_view caption) {
    auto* box = named(new QCheckBox(qt(caption), &place_), caption);
    grid_->addWidget(box, row_, FieldColumn, 1, ButtonColumn);
    next();
    return box;
}

QLabel* Form::value(std::string_view label, std::string_view text) {
    auto* value = new QLabel(qt(text), &place_);
    // Text such as "<b>" is shown as it is, not taken for formatting.
    value->setTextFormat(Qt::PlainText);
    value->setTextInteractionFlags(Qt::TextSelectableByMouse);
    add(label, value);
    return value;
}

QLabel* Form::note(std::string_view text) {
    auto* note = new QLabel(qt(text), &place_);
    note->setTextFormat(Qt::PlainText);
    note->setWordWrap(true);
    add(note);
    return note;
}

QPushButton* Form::button(std::string_view caption) {
    auto* button = named(new QPushButton(qt(caption), &place_), caption);
    // Otherwise Enter in a dialog could press this button instead of the default one.
    button->setAutoDefault(false);
    // `row_` is already the next row, so the last field is one above. Added again without a span,
    // it gives up the button column.
    const int row = row_ > 0 ? row_ - 1 : 0;
    // The last field gives room for it.
    if (QLayoutItem* field = grid_->itemAtPosition(row, FieldColumn)) {
        QWidget* widget = field->widget();
        grid_->removeWidget(widget);
        grid_->addWidget(widget, row, FieldColumn);
    }
    grid_->addWidget(button, row, ButtonColumn, Qt::AlignTop);
    return button;
}

void Form::group(std::string_view title) {
    auto* label = new QLabel(qt(title), &place_);
    QFont font = label->font();
    font.setBold(true);
    label->setFont(font);
    label->setContentsMargins(0, row_ > 0 ? space::Near : 0, 0, 0);
    add(label);
}

}  // namespace desktop
