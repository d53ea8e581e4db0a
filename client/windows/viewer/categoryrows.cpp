/*
 * Feeds a tree with the categories of the report's cube and hands out the row ids by which later
 * calls find a category again. State arises in children(): it numbers the branch, remembers its
 * opener and notes alternate links, which parent() and look() then read. So a row has to come from
 * children() since the last forget(), or its branch number means nothing. Names and records are
 * asked of the cube, by prepare() and findText() for many rows at once.
 */
#include "client/windows/viewer/categoryrows.h"

#include <algorithm>

#include <QMimeData>

#include "client/cube/cube.h"
#include "client/page/actions/adddirector.h"
#include "client/page/actions/edits.h"
#include "client/windows/drags.h"
#include "platform/text/text.h"

namespace windows {

using desktop::RowId;

// The three go together: a number in numbers_ is a place in openers_ plus one, and alternates_
// holds row ids made with those numbers.
void CategoryRows::forget() {
    openers_.clear();
    numbers_.clear();
    alternates_.clear();
}

cube::Category CategoryRows::category(RowId row) const {
    return scene_.report.cube().category(categoryOf(row));
}

// Calculated categories are there while the report shows them; calculated measures always.
std::vector<QmdsId> CategoryRows::shownBelow(const cube::Category& parent) const {
    const cube::Categories all = parent.allChildren();
    std::vector<QmdsId> ids(all.ids().begin(), all.ids().end());
    if (scene_.report.grid().settings().calculatedCategories || parent.dimension().isMeasures()) return ids;
    const auto records = parent.cube().read(ids, {.records = true}).records;
    // Moves the ids that stay to the front, in their order. This relies on records[i] belonging to
    // ids[i]; kept never passes i, so no id is overwritten before it was looked at.
    std::size_t kept = 0;
    for (std::size_t i = 0; i < ids.size(); ++i)
        if ((records[i].flags & qmds::FlagCalculated) == 0) ids[kept++] = ids[i];
    ids.resize(kept);
    return ids;
}

std::vector<RowId> CategoryRows::children(RowId parent) {
    if (parent == desktop::Root) return {CubeRow};
    const cube::Cube& cube = scene_.report.cube();
    std::vector<QmdsId> ids;
    if (parent == CubeRow) {
        const cube::DimensionLine& line = cube.line();
        for (std::size_t place = 0; place <= line.firstMeasurePlace(); ++place)
            if (const cube::Category root = line.dimension(place).root()) ids.push_back(root.id());
    } else {
        ids = shownBelow(category(parent));
    }
    // A row opened before keeps its number, so its children get the same ids again. Numbers begin
    // at 1, since in a branch 0 a category with id 1 would be taken for CubeRow. With number 3,
    // category 57 becomes row 3 * 2^32 + 57.
    const auto [known, isNew] = numbers_.try_emplace(parent, static_cast<std::uint32_t>(openers_.size() + 1));
    if (isNew) openers_.push_back(parent);
    const RowId branch = RowId{known->second} << BranchShift;
    std::vector<RowId> rows;
    rows.reserve(ids.size());
    for (const QmdsId id : ids) rows.push_back(branch | id);
    if (parent != CubeRow)
        for (const cube::Category child : category(parent).children(cube::Link::Alternate))
            alternates_.insert(branch | child.id());
    return rows;
}

bool CategoryRows::hasChildren(RowId row) {
    if (row == CubeRow) return true;
    const QmdsCategory record = category(row).record();
    return record.children != 0 || record.alternateChildren != 0;
}

std::optional<RowId> CategoryRows::parent(RowId row) {
    if (row == CubeRow) return desktop::Root;
    const std::uint32_t branch = branchOf(row);
    // Branch 3 was opened by openers_[2]; a number beyond the list, as may be left from before
    // forget(), gives nothing.
    if (branch == 0 || branch > openers_.size()) return {};
    return openers_[branch - 1];
}

// The order decides: the category of a custom subset gets that icon whatever else it is, and
// measures are tested before their dimension, so that what is left in the measures dimension is a
// folder.
const char* CategoryRows::iconOf(const cube::Category& category) const {
    const auto& own = scene_.report.grid().customSubsets();
    if (std::ranges::find(own, category.id(), &cube::CustomSubset::category) != own.end()) return "subset-advanced";
    if (category.isRoot()) return category.dimension().isMeasures() ? "measure-folder" : "dimension";
    if (category.isCalculated()) return "calculated";
    if (category.isMeasure()) return "measure";
    if (category.dimension().isMeasures()) return "measure-folder";
    return category.isCurrentPeriod() ? "current-period" : "category";
}

std::string nameOf(const cube::Category& category, bool isLong) {
    if (!isLong)
        if (std::string name = category.text(cube::Text::ShortName); !name.empty()) return name;
    const std::string name = category.text(cube::Text::LongName);
    return name.empty() ? category.label() : name;
}

desktop::Look CategoryRows::look(RowId row, int) {
    if (row == CubeRow) return {.text = scene_.report.cube().title(), .icon = "cube"};
    const cube::Category shown = category(row);
    return {.text = nameOf(shown, showsLongNames), .icon = iconOf(shown), .italic = alternates_.contains(row)};
}

void CategoryRows::prepare(std::span<const RowId> rows) {
    std::vector<QmdsId> ids;
    for (const RowId row : rows)
        if (row != CubeRow) ids.push_back(categoryOf(row));
    scene_.report.cube().read(ids, {.texts = {cube::Text::LongName, cube::Text::ShortName}, .records = true});
}

std::size_t CategoryRows::findText(std::span<const RowId> rows, std::string_view begin) {
    if (!showsLongNames || rows.empty() || rows.front() == CubeRow) return RowSource::findText(rows, begin);
    std::vector<QmdsId> ids(rows.size());
    std::ranges::transform(rows, ids.begin(), categoryOf);
    const cube::TextBlock names = scene_.report.cube().read(ids, {.texts = {cube::Text::LongName}}).texts.front();
    for (std::size_t place = 0; place < rows.size(); ++place) {
        // Without a long name the row shows its label, so that is compared. The string has to live
        // in `other`, as name is just a view of it.
        const std::string other = names[place].empty() ? look(rows[place], 0).text : std::string();
        const std::string_view name = other.empty() ? names[place] : other;
        if (platform::equalIgnoringCase(name.substr(0, begin.size()), begin)) return place;
    }
    return rows.size();
}

// The rows passed in aren't looked at: the director's bundle decides what is dragged.
std::unique_ptr<QMimeData> CategoryRows::drag(std::span<const RowId>) {
    const std::string bundle = scene_.director->bundle();
    return bundle.empty() ? nullptr : packed(bundle);
}

}  // namespace windows
