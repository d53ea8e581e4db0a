/*
 * Shows drill-through reports in a tree and lets the object's own ones be added, exchanged,
 * renamed, described and removed. Inherited reports are only shown: own() turns a row into an
 * editable report or null, and the editing paths go through it. Changes go straight into the
 * referenced list, after which the tree is refreshed. A separate function carries removals in a
 * cube group over to its member cubes.
 */
#include "builder/windows/sheets/shared/reportspage.h"

#include <algorithm>

#include <QPlainTextEdit>
#include <QPushButton>

#include "builder/language/preferences.h"
#include "builder/windows/sheets/shared/buttonrow.h"
#include "builder/windows/sheets/shared/texts.h"
#include "desktop/dialogs/filetypes.h"
#include "desktop/guard.h"
#include "desktop/sheets/form.h"
#include "desktop/sheets/sheet.h"
#include "desktop/text.h"
#include "platform/paths/paths.h"

namespace windows {
namespace {

// Beside the one that there is.
std::optional<std::string> chooseReport(QWidget* parent, const std::string& now = {}) {
    std::string folder = platform::splitPath(now).folder;
    // Without a present report to start from, the dialog opens in the data source folder of the
    // preferences.
    if (folder.empty()) folder = language::GetMainPreferences()[MessageId::KeyDataSourceDirectory].text();
    return desktop::FileTypes::parse(textOf(MessageId::FilterReports))
        .open(parent, textOf(MessageId::DrillThroughReportCaption), folder);
}

}  // namespace

// Rows are the inherited reports and then the own ones, counted from 1.
void ReportsPage::build() {
    desktop::Form form(*this);
    bind(form.check(object_.caption), object_.allowed);
    tree_ = new desktop::Tree(*this, this);
    tree_->setObjectName("reports");
    form.fill(tree_);
    auto* buttons = new ButtonRow(this);
    buttons->add("&Add...", [this] { add(); });
    modify_ = buttons->add("&Modify...", [this] { modify(); });
    remove_ = buttons->add("&Remove", [this] { remove(); });
    form.add(buttons);
    constexpr int Lines = 3;
    // Bound to a buffer, because the report behind the field changes with the selection. follow()
    // fills the buffer and changed() writes it back, relying on the field being usable only for an
    // own report.
    bind(form.text("Report d&escription:", Lines), description_)
        .usable([this] { return own(tree_->current()) != nullptr; })
        .changed([this] { own(tree_->current())->description = description_; });
    bind.onShow([this] { follow(); });
    connect(tree_, &desktop::Tree::rowsSelected, this, [this] { bind.show(); });
}

void ReportsPage::follow() {
    const Report* report = own(tree_->current());
    description_ = report ? report->description : std::string();
    modify_->setEnabled(report);
    remove_->setEnabled(report);
}

std::vector<desktop::RowId> ReportsPage::children(RowId) {
    std::vector<RowId> rows;
    for (std::size_t i = 1; i <= object_.inherited.size() + object_.reports.size(); ++i) rows.push_back(i);
    return rows;
}

Report* ReportsPage::own(RowId row) {
    // An inherited row makes the subtraction wrap to a huge place, which the bound check below
    // turns into null. With 2 inherited and 3 own reports, row 2 wraps, row 3 gives place 0 and
    // row 5 gives place 2.
    const std::size_t place = row - 1 - object_.inherited.size();
    return row != desktop::Root && place < object_.reports.size() ? &object_.reports[place] : nullptr;
}

desktop::Look ReportsPage::look(RowId row, int) {
    const Report* report = own(row);
    return {.text = report ? report->name : object_.inherited[row - 1].name, .quiet = !report};
}

bool ReportsPage::canEdit(RowId row, int) {
    return own(row) != nullptr;
}
// To be called only for rows that canEdit() allows, because the result of own() is used unchecked.
bool ReportsPage::edit(RowId row, int, const std::string& text) {
    return rename(*own(row), text);
}

// A second report of one name is refused.
bool ReportsPage::rename(Report& report, const std::string& name) {
    // The report itself is left out by its address, so giving it the name it already has succeeds.
    const auto hasName = [&](const Report& other) { return &other != &report && other.name == name; };
    if (name.empty() || std::ranges::any_of(object_.reports, hasName) ||
        std::ranges::any_of(object_.inherited, hasName))
        return false;
    report.name = name;
    return true;
}

void ReportsPage::add() {
    const auto path = chooseReport(this);
    Report report;
    // The report is not in the list yet; rename() serves here to refuse an empty or already used
    // path before anything is added.
    if (!path || !rename(report, *path)) return;
    object_.reports.push_back(report);
    // The very first report, inherited ones counted, switches drill-through on. Later ones leave
    // the setting alone.
    if (object_.inherited.size() + object_.reports.size() == 1) object_.allowed = true;
    tree_->refresh();
    // The new report is the last row, and as rows count from 1, its number equals the total.
    tree_->select(object_.inherited.size() + object_.reports.size());
    bind.show();
}

void ReportsPage::modify() {
    Report* report = own(tree_->current());
    if (!report) return;
    if (const auto path = chooseReport(this, report->name)) rename(*report, *path);
    tree_->refresh();
}

void ReportsPage::remove() {
    const Report* report = own(tree_->current());
    if (!report) return;
    // The distance from the first element gives the place. The pointer must not be used after the
    // erase.
    object_.reports.erase(object_.reports.begin() + (report - object_.reports.data()));
    tree_->refresh();
    // Runs follow() again, so that description and buttons fit the row that is current now.
    bind.show();
}

// Reports are compared by name alone. One renamed in the group therefore counts as gone under its
// old name, and a member loses any own report of that name.
void removeFromMembers(const LwCube& group, const std::vector<Report>& before, const std::vector<Report>& now) {
    std::vector<std::string> gone;
    for (const Report& report : before)
        if (std::ranges::find(now, report.name, &Report::name) == now.end()) gone.push_back(report.name);
    // With nothing gone, no member is opened or updated.
    if (gone.empty()) return;
    for (const LwCube& member : group.cubes().all()) {
        Edit<LwCube> copy(member);
        std::erase_if(copy->reports,
                      [&](const Report& report) { return std::ranges::find(gone, report.name) != gone.end(); });
        copy.update();
    }
}

}  // namespace windows
