/*
 * Lets people name the column or package item that holds the dates. The text field leads: the list
 * and the package picker write into it, and a change of its text sets the list's selection and
 * emits changed(). A chosen package item is remembered beside it and counts only while its name
 * stands in the field.
 */
#include "builder/windows/sheets/shared/datesource.h"

#include <algorithm>

#include <QLayout>
#include <QLineEdit>
#include <QListWidget>
#include <QPushButton>

#include "builder/document/objectlists.h"
#include "builder/modelaccess/association.h"
#include "builder/windows/sheets/packages/itempicker.h"
#include "desktop/guard.h"
#include "desktop/sheets/form.h"
#include "desktop/text.h"

namespace windows {
namespace {

// Each name once; those of dates come first.
struct Candidates {
    std::vector<std::string> names{};
    bool areDates = false;  // the first ones
};
// Columns marked Ignore are left out. With a column Region and then the dates Order date and Ship
// date, the result is Order date, Ship date, Region. A name that is a date in one source and
// something else in another keeps its place among the dates.
Candidates candidates(const LwModel& model) {
    std::vector<std::string> dates, others;
    for (const LwColumn& column : associationColumns(model, {})) {
        const DataClass dataClass = Edit<LwColumn>(column)->dataClass;
        if (dataClass != DataClass::Ignore) (dataClass == DataClass::Date ? dates : others).push_back(column.name());
    }
    Candidates found{.areDates = !dates.empty()};
    dates.insert(dates.end(), others.begin(), others.end());
    for (std::string& name : dates)
        if (std::ranges::find(found.names, name) == found.names.end()) found.names.push_back(std::move(name));
    return found;
}

}  // namespace

DateSource::DateSource(const LwModel& model, SourceElement element, QWidget* parent)
    : QWidget(parent), columns_(new QListWidget(this)) {
    desktop::Form form(*this);
    layout()->setContentsMargins(0, 0, 0, 0);
    columns_->setObjectName("columns");
    form.fill(columns_);
    name_ = form.edit("Source colu&mn:");
    if (element.type == AssociationType::PackageItem) item_ = element;
    if (const LwDataSource package = document::packageSource(model))
        connect(form.button("C&hoose..."), &QPushButton::clicked, this, desktop::guard([this, package] {
                    const auto chosen = choosePackageItem(package, *this);
                    if (!chosen) return;
                    // Set before the text, because the change of the text emits changed() and
                    // listeners may ask for element() at once.
                    item_ = {AssociationType::PackageItem, chosen->qualifiedName, chosen->reference};
                    name_->setText(desktop::qt(item_.label));
                }));
    const Candidates found = candidates(model);
    for (const std::string& name : found.names) columns_->addItem(desktop::qt(name));
    // Without a name to start with, the first date column is proposed; if there is none, the field
    // stays empty.
    name_->setText(desktop::qt(element.label.empty() && found.areDates ? found.names.front() : element.label));
    const auto select = [this] {
        // Blocked so that selecting here doesn't run the handler that writes the list's choice
        // back into the field.
        const QSignalBlocker quiet(columns_);
        const QList<QListWidgetItem*> same = columns_->findItems(name_->text(), Qt::MatchExactly);
        columns_->setCurrentItem(same.isEmpty() ? nullptr : same.front());
        emit changed();
    };
    connect(columns_, &QListWidget::itemSelectionChanged, this, [this] {
        if (const QList<QListWidgetItem*> chosen = columns_->selectedItems(); !chosen.isEmpty())
            name_->setText(chosen.front()->text());
    });
    connect(name_, &QLineEdit::textChanged, this, select);
    select();
}

SourceElement DateSource::element() const {
    const std::string name = desktop::utf8(name_->text());
    return !name.empty() && name == item_.label ? item_ : SourceElement{.label = name};
}

}  // namespace windows
