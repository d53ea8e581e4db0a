#include "builder/windows/sheets/shared/datesource.h"

#include <algorithm>

#include <QLayout>
#include <QLineEdit>
#include <QListWidget>

#include "builder/modelaccess/association.h"
#include "desktop/sheets/form.h"
#include "desktop/text.h"

namespace windows {
namespace {

// Each name once; those of dates come first.
std::vector<std::string> candidates(const LwModel& model) {
    std::vector<std::string> dates, others;
    for (const LwColumn& column : associationColumns(model, {})) {
        const DataClass dataClass = Edit<LwColumn>(column)->dataClass;
        if (dataClass != DataClass::Ignore) (dataClass == DataClass::Date ? dates : others).push_back(column.name());
    }
    for (const std::string& name : others)
        if (std::ranges::find(dates, name) == dates.end()) dates.push_back(name);
    return dates;
}

}  // namespace

DateSource::DateSource(const LwModel& model, SourceElement element, QWidget* parent)
    : QWidget(parent), columns_(new QListWidget(this)) {
    desktop::Form form(*this);
    layout()->setContentsMargins(0, 0, 0, 0);
    columns_->setObjectName("columns");
    form.fill(columns_);
    name_ = form.edit("Source &column:");
    name_->setText(desktop::qt(element.label));
    for (const std::string& name : candidates(model)) columns_->addItem(desktop::qt(name));
    const auto select = [this] {
        const QSignalBlocker quiet(columns_);
        const QList<QListWidgetItem*> same = columns_->findItems(name_->text(), Qt::MatchExactly);
        columns_->setCurrentItem(same.isEmpty() ? nullptr : same.front());
        emit changed();
    };
    connect(columns_, &QListWidget::currentTextChanged, name_, &QLineEdit::setText);
    connect(name_, &QLineEdit::textChanged, this, select);
    select();
}

SourceElement DateSource::element() const {
    return {.label = desktop::utf8(name_->text())};
}

}  // namespace windows
