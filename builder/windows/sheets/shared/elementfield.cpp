/*
 * Edits a source element through a type list, a name field and a picker for package items. The
 * element last given or picked is kept and comes back whole, with its reference, while type and
 * name still match it; other input gives an element without a reference. Changes of name or type
 * emit changed(), but filling the list of names doesn't.
 */
#include "builder/windows/sheets/shared/elementfield.h"

#include <set>

#include <QComboBox>
#include <QLayout>
#include <QPushButton>

#include "builder/document/objectlists.h"
#include "builder/windows/sheets/packages/itempicker.h"
#include "builder/windows/sheets/shared/associations.h"
#include "desktop/guard.h"
#include "desktop/sheets/form.h"
#include "desktop/text.h"

namespace windows {

ElementField::ElementField(const LwModel& model, SourceElement element, QWidget* parent)
    : QWidget(parent), before_(std::move(element)), package_(document::packageSource(model)) {
    desktop::Form form(*this);
    layout()->setContentsMargins(0, 0, 0, 0);
    // A package item gets the type list even if the model has no package, so that it can still be
    // turned into a column.
    if (before_.type == AssociationType::PackageItem || package_) {
        std::vector<desktop::Option> types;
        for (const AssociationType type : {AssociationType::Column, AssociationType::PackageItem})
            types.push_back({typeName(type), static_cast<int>(type)});
        type_ = form.list("Data &source type:", types);
        type_->setCurrentIndex(type_->findData(static_cast<int>(before_.type)));
        connect(type_, &QComboBox::activated, this, desktop::guard([this] { chooseType(); }));
    }
    name_ = form.editableList("&Name:");
    name_->setEditText(desktop::qt(before_.label));
    name_->setEnabled(type() == AssociationType::Column);
    connect(name_, &QComboBox::editTextChanged, this, &ElementField::changed);
    if (package_) {
        choose_ = form.button("C&hoose...");
        choose_->setEnabled(type() == AssociationType::PackageItem);
        connect(choose_, &QPushButton::clicked, this, desktop::guard([this] { chooseItem(); }));
    }
    setFocusProxy(name_);
}

void ElementField::offer(const std::vector<LwColumn>& columns) {
    std::set<std::string> names;
    for (const LwColumn& column : columns) names.insert(column.name());
    const QString now = name_->currentText();
    // Clearing and filling can overwrite what was typed, so the text is put back last, and
    // listeners aren't told because in the end nothing has changed.
    const QSignalBlocker quiet(name_);
    name_->clear();
    for (const std::string& name : names) name_->addItem(desktop::qt(name));
    name_->setCurrentIndex(name_->findText(now));
    name_->setEditText(now);
}

AssociationType ElementField::type() const {
    return type_ ? static_cast<AssociationType>(type_->currentData().toInt()) : AssociationType::Column;
}

// An item of the package has to be chosen there, so its name can't be typed.
void ElementField::chooseType() {
    // Going back to the type of the kept element brings its name back; the other type starts with
    // an empty name.
    name_->setEditText(type() == before_.type ? desktop::qt(before_.label) : QString());
    name_->setEnabled(type() == AssociationType::Column);
    if (choose_) choose_->setEnabled(type() == AssociationType::PackageItem);
    emit changed();
}

void ElementField::chooseItem() {
    const auto chosen = choosePackageItem(package_, *this);
    if (!chosen) return;
    // Kept before the text is set, as that emits changed() and element() must already find the
    // reference.
    before_ = {.type = AssociationType::PackageItem, .label = chosen->qualifiedName, .reference = chosen->reference};
    name_->setEditText(desktop::qt(before_.label));
}

SourceElement ElementField::element() const {
    const SourceElement now{.type = type(), .label = desktop::utf8(name_->currentText())};
    return now.type == before_.type && now.label == before_.label ? before_ : now;
}

}  // namespace windows
