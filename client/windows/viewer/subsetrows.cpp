/*
 * Turns the report's saved queries into a tree of three levels: the title, the subsets and the
 * categories they found. A row id holds the subset's key plus one in its upper half and the
 * category's id in the lower, so both can be read from it without a table. Results stay with the
 * report's queries: children() runs a subset that has none yet, and the other methods use what is
 * there. Only last_ is remembered here, as a hint for parentOf().
 */
#include "client/windows/viewer/subsetrows.h"

#include <algorithm>

#include "client/cube/cube.h"
#include "client/page/actions/subsets.h"
#include "client/report/report.h"
#include "client/support/texts/texts.h"
#include "client/windows/viewer/categoryrows.h"
#include "desktop/dialogs/busy.h"

namespace windows {

using desktop::RowId;
using support::TextId;

// The plus one keeps key 0 clear of TitleRow, as its row is 2^32. Category 57 found by key 2 has
// row 3 * 2^32 + 57, and from that this gets 3 - 1 = 2.
std::optional<queries::Key> SubsetRows::keyOf(RowId row) {
    if (row <= TitleRow) return {};
    return static_cast<queries::Key>((row >> KeyShift) - 1);
}

std::vector<RowId> SubsetRows::children(RowId parent) {
    if (parent == desktop::Root) return {TitleRow};
    queries::Queries& all = scene_.report.queries();
    std::vector<RowId> rows;
    if (parent == TitleRow) {
        for (const auto& [key, subset] : all) rows.push_back(rowOf(key));
        return rows;
    }
    const queries::Key key = *keyOf(parent);
    const queries::SavedQuery* subset = all.find(key);
    // Must stay ahead of the uses of subset below; one that can't run yields no rows.
    if (!actions::canRunSubset(scene_, key)) return rows;
    if (!subset->found) {
        const desktop::Busy busy;
        all.run(key);
    }
    rows.reserve(subset->found->ids.size());
    for (const QmdsId id : subset->found->ids) rows.push_back(parent | id);
    return rows;
}

// A subset that hasn't run yet counts as having children, so that its branch can be opened, which
// runs it. Afterwards the result decides.
bool SubsetRows::hasChildren(RowId row) {
    if (row == TitleRow) return scene_.report.queries().size() > 0;
    if (!isSubset(row)) return false;
    const queries::SavedQuery* subset = scene_.report.queries().find(*keyOf(row));
    return actions::canRunSubset(scene_, *keyOf(row)) && (!subset->found || !subset->found->ids.empty());
}

std::optional<RowId> SubsetRows::parent(RowId row) {
    if (row == TitleRow) return desktop::Root;
    return isSubset(row) ? TitleRow : rowOf(*keyOf(row));
}

desktop::Look SubsetRows::lookOfSubset(queries::Key key) const {
    constexpr const char* icons[] = {"subset-find", "subset-parentage", "subset-advanced"};
    constexpr TextId incomplete[] = {TextId::IncompleteFind, TextId::IncompleteParentage, TextId::IncompleteAdvanced};
    const queries::SavedQuery* subset = scene_.report.queries().find(key);
    if (subset == nullptr) return {};
    // The kind is the index of the definition's type, so both arrays above must keep the order of
    // those types.
    const std::size_t kind = subset->definition.index();
    if (!scene_.report.queries().isComplete(key))
        return {.text = std::string(support::text(incomplete[kind])), .icon = icons[kind], .quiet = true};
    return {.text = subset->label(), .icon = icons[kind], .bold = actions::isSubsetInUse(scene_, key)};
}

void SubsetRows::prepare(std::span<const RowId> rows) {
    std::vector<QmdsId> ids;
    for (const RowId row : rows)
        if (row != TitleRow && !isSubset(row)) ids.push_back(categoryOf(row));
    scene_.report.cube().read(ids, {.texts = {cube::Text::LongName, cube::Text::ShortName}, .records = true});
}

// Rows are asked for one after the other, so each stands close behind the last one.
QmdsId SubsetRows::parentOf(const cube::Found& found, QmdsId category) const {
    if (found.parents.empty()) return 0;
    // One last_ serves all subsets, so it can lie beyond this list and is cut to its length. If it
    // is 40 and the category stands at 41, two comparisons do; one that stands before 40 is found
    // by the second search, from the start.
    const auto last = found.ids.begin() + static_cast<std::ptrdiff_t>(std::min(last_, found.ids.size()));
    auto place = std::find(last, found.ids.end(), category);
    if (place == found.ids.end()) place = std::find(found.ids.begin(), last, category);
    last_ = static_cast<std::size_t>(place - found.ids.begin());
    return last_ < found.parents.size() ? found.parents[last_] : 0;
}

// From the root through the parent below which it was found.
std::string SubsetRows::wayTo(RowId row) const {
    const queries::SavedQuery* subset = scene_.report.queries().find(*keyOf(row));
    const cube::Cube& cube = scene_.report.cube();
    const QmdsId parent = subset && subset->found ? parentOf(*subset->found, categoryOf(row)) : 0;
    // A known parent is followed instead of the category, whose own path might lead through
    // another branch; the parent itself is then added as the nearest step.
    std::vector<QmdsId> way = cube.path(parent != 0 ? parent : categoryOf(row));
    if (parent != 0) way.insert(way.begin(), parent);
    std::string text;
    // Each name is put in front of those before it, so steps from the nearest to the root, say Q1,
    // 2024, Time, become "/Time/2024/Q1".
    for (const QmdsId id : way) text = "/" + nameOf(cube.category(id), showsLongNames) + text;
    return text;
}

desktop::Look SubsetRows::look(RowId row, int) {
    if (row == TitleRow) return {.text = std::string(support::text(TextId::SubsetDefinitions))};
    if (isSubset(row)) return lookOfSubset(*keyOf(row));
    const cube::Category found = scene_.report.cube().category(categoryOf(row));
    const std::string way = wayTo(row), name = nameOf(found, showsLongNames);
    return {.text = way.empty() ? name : name + " - " + way,
            .icon = found.isMeasure()      ? "measure"
                    : found.isCalculated() ? "calculated"
                                           : "category"};
}

bool SubsetRows::canEdit(RowId row, int) {
    return isSubset(row) && actions::canRunSubset(scene_, *keyOf(row));
}

bool SubsetRows::edit(RowId row, int, const std::string& text) {
    actions::renameSubset(scene_, *keyOf(row), text);
    return !text.empty();
}

}  // namespace windows
