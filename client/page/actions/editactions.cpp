// Back and forth, and what is selected: taking it away, selecting more.
#include <algorithm>

#include "client/page/actions/edits.h"
#include "client/page/actions/reportactions.h"
#include "client/page/page.h"

namespace actions {
namespace {

using grid::AxisId;
using grid::MemberKind;
using report::UndoHistory;

template <UndoHistory::Way way>
void go(const Scene& scene) {
    scene.report.go(way);
}

// Asks the report's history twice, once whether a step is there and once for its label. The
// caption is the label up to the first tab, so "Undo\tCtrl+Z" would give "Undo"; a label without a
// tab is kept whole, since find then returns npos.
template <UndoHistory::Way way>
ActionState canGo(const Scene& scene) {
    ActionState state(scene.report.history().can(way));
    const std::string_view label = scene.report.history().label(way);
    state.caption = label.substr(0, label.find('\t'));  // the key stands in the table of commands
    return state;
}

// ---- Deleting

// Each dimension on the rows and columns of an Explorer report keeps a member.
bool leavesMembers(const grid::Axis& axis, const grid::Selection& selection) {
    // The count covers the whole axis, not one group. It can therefore rule a group out, but
    // cannot prove that the group loses everything; that takes the walk below.
    const std::int64_t selected = selection.count(axis.id());
    if (selected == 0) return true;
    for (const grid::Block& block : axis.content().blocks)
        for (const grid::Group& group : block) {
            const grid::MemberTree& tree = *group.tree;
            // With 3 members selected, a tree of 5 nodes is taken to keep some and is passed over;
            // a tree of 3 has to be looked through.
            if (static_cast<std::int64_t>(tree.size()) > selected) continue;
            bool isAnyLeft = false;
            // A node whose member is 0 counts as left, whatever is selected. The loop ends at the
            // first node that stays.
            for (grid::MemberTree::Node node = 0; node < tree.size() && !isAnyLeft; ++node)
                isAnyLeft = tree.member(node) == 0 || !selection.has(grid::MemberRef{axis.id(), tree.member(node)});
            if (!isAnyLeft) return false;
        }
    return true;
}

// In a Reporter report selected blanks alone are enough. In an Explorer report blanks don't count,
// and both rows and columns must pass leavesMembers; one group that would lose its last member
// turns the command off.
ActionState canDelete(const Scene& scene) {
    const grid::Selection& selection = scene.page.selection();
    const auto blanks = selection.blanks(AxisId::Rows) + selection.blanks(AxisId::Columns);
    if (!isExplorer(scene)) return selection.count() + blanks > 0;
    return selection.count() > 0 && leavesMembers(axis(scene, AxisId::Rows), selection) &&
           leavesMembers(axis(scene, AxisId::Columns), selection);
}

void deleteMembers(const Scene& scene) {
    // Kept in a list of its own before the edit starts, so that what remove is given doesn't
    // depend on what happens to the selection meanwhile.
    const std::vector<grid::MemberRef> members = scene.page.selection().members();
    change(scene, grid::UndoText::DeleteCategories, [&](grid::Editor& edit) { return edit.remove(members); });
}

// Narrows canDelete to selections of a single kind: one member of another kind turns the command
// off. The empty selection is tested separately, because a question about all members of nothing
// has no useful answer here.
template <MemberKind kind>
ActionState canDeleteKind(const Scene& scene) {
    const grid::Selection& selection = scene.page.selection();
    const auto isOfKind = [&](grid::MemberRef each) { return axis(scene, each.axis).kind(each.member) == kind; };
    return !selection.isEmpty() && selection.all(isOfKind) && canDelete(scene).isEnabled;
}

// Of the rows or columns, whichever has a current heading.
grid::Place currentHeading(const Scene& scene) {
    const grid::Place row = scene.report.grid().current(AxisId::Rows);
    const grid::Place column = scene.report.grid().current(AxisId::Columns);
    // True when exactly one axis has a current position. With a cell both have one, and then no
    // single heading is meant, so the result is a default Place, the same as when neither has one.
    // Callers recognise this by its position being NoPosition.
    const bool isOne = (row.position == grid::NoPosition) != (column.position == grid::NoPosition);
    if (!isOne) return {};
    return row.position != grid::NoPosition ? row : column;
}

void deleteLevel(const Scene& scene) {
    // Not tested here: the table pairs this with canDeleteLevel, which refuses when there is no
    // single current heading.
    const grid::Place place = currentHeading(scene);
    change(scene, grid::UndoText::DeleteLevel,
           [&](grid::Editor& edit) { return edit.removeLevel(place.axis, place.level); });
}

// An Explorer report must have a second level at the heading's position, or the axis would lose
// its last one there. A Reporter report needs only the heading.
ActionState canDeleteLevel(const Scene& scene) {
    const grid::Place place = currentHeading(scene);
    return place.position != grid::NoPosition &&
           (!isExplorer(scene) || axis(scene, place.axis).levels(place.position) > 1);
}

void deleteCurrentLayer(const Scene& scene) {
    const grid::Axis& layers = axis(scene, AxisId::Layers);
    const grid::MemberRef layer{AxisId::Layers, layers.at(scene.report.grid().current(AxisId::Layers).position, 0)};
    // The braces make a view of one element over the local layer. That holds because change runs
    // the edit before it returns.
    change(scene, grid::UndoText::DeleteLayer, [&](grid::Editor& edit) { return edit.remove({&layer, 1}); });
}

// In Explorer reports the last one is deleted as a whole dimension, by the action below.
ActionState canDeleteCurrentLayer(const Scene& scene) {
    // With one layer, 1 > 1 fails in an Explorer report, while 1 > 0 lets a Reporter report delete
    // it.
    return axis(scene, AxisId::Layers).count() > (isExplorer(scene) ? 1 : 0);
}

// Works inside one change, so however many removals it takes, a single undo brings all layers
// back, and a removal that isn't Done leaves the whole change unfinished.
void deleteAllLayers(const Scene& scene) {
    const grid::Axis& layers = axis(scene, AxisId::Layers);
    change(scene, grid::UndoText::DeleteLayer, [&](grid::Editor& edit) {
        grid::Outcome outcome = grid::Outcome::Done;
        if (!isExplorer(scene)) {
            std::vector<grid::MemberRef> all;
            // The members are gathered first and removed in one call, so the axis isn't altered
            // while it is being walked. The comma is there because push_back returns nothing and
            // the walk expects a bool.
            layers.walk(grid::Walk::All, [&](grid::MemberRef member) { return all.push_back(member), true; });
            return edit.remove(all);
        }
        // Takes away one nested level per turn, from the outside in. Both the count and the
        // outermost level are asked anew each time, as the last removal has changed them; the loop
        // relies on every Done having removed something.
        while (outcome == grid::Outcome::Done && layers.count(grid::List::Actual) > 0)
            outcome = edit.removeLevel(AxisId::Layers, layers.outermost(0, grid::List::Actual));
        return outcome;
    });
}

ActionState hasLayers(const Scene& scene) {
    return axis(scene, AxisId::Layers).count() > 0;
}

// ---- Blanks, selection, labels

void insertBlanks(const Scene& scene) {
    const std::vector<grid::MemberRef> members = scene.page.selection().members();
    change(scene, grid::UndoText::InsertBlanks, [&](grid::Editor& edit) { return edit.insertBlanks(members); });
}

// Of members and the blanks behind them.
bool isAnythingSelected(const Scene& scene) {
    const grid::Selection& selection = scene.page.selection();
    return !selection.isEmpty() || selection.blanks(AxisId::Rows) + selection.blanks(AxisId::Columns) > 0;
}

// Blanks can be put only into Reporter reports. Selected blanks count as well as members here.
ActionState canInsertBlanks(const Scene& scene) {
    return !isExplorer(scene) && isAnythingSelected(scene);
}

template <AxisId id>
void selectAxis(const Scene& scene) {
    scene.page.selection().selectAll(id);
}
template <AxisId id>
ActionState hasMembers(const Scene& scene) {
    return axis(scene, id).count() > 0;
}

void selectReport(const Scene& scene) {
    for (const AxisId id : grid::allAxes) scene.page.selection().selectAll(id);
}

void selectNothing(const Scene& scene) {
    scene.page.selection().clear();
}
ActionState hasSelection(const Scene& scene) {
    return isAnythingSelected(scene);
}

void editLabel(const Scene& scene) {
    scene.page.editLabel();
}
ActionState hasCurrentHeading(const Scene& scene) {
    return currentHeading(scene).position != grid::NoPosition;
}

// ---- Subsets that live on an axis of a Reporter report

const grid::CategorySet* currentSubset(const Scene& scene) {
    // Null in every Explorer report, which is how hasSubset turns off all three subset commands
    // there.
    return isExplorer(scene) ? nullptr : scene.report.grid().sets().current();
}
ActionState hasSubset(const Scene& scene) {
    return currentSubset(scene) != nullptr;
}
void selectSubset(const Scene& scene) {
    grid::CategorySets& sets = scene.report.grid().sets();
    // Needs a current subset; hasSubset stands beside this action in the table for that reason.
    const grid::CategorySet& subset = *currentSubset(scene);
    // Without clearing first, members selected earlier would stay selected along with those of the
    // subset.
    scene.page.selection().clear();
    for (const grid::MemberId member : sets.membersOf(subset))
        scene.page.selection().select({sets.axisOf(subset), member});
}
// Takes the operation on the subset as a template argument. The Editor goes unused because
// CategorySets does the work, but going through change still gives one undo step and drops the
// step when the outcome isn't Done.
template <grid::Outcome (grid::CategorySets::*edit)(const grid::CategorySet&)>
void changeSubset(const Scene& scene, grid::UndoText text) {
    change(scene, text, [&](grid::Editor&) { return (scene.report.grid().sets().*edit)(*currentSubset(scene)); });
}
void breakSubset(const Scene& scene) {
    changeSubset<&grid::CategorySets::breakUp>(scene, grid::UndoText::BreakSubset);
}
void deleteSubset(const Scene& scene) {
    changeSubset<&grid::CategorySets::remove>(scene, grid::UndoText::DeleteSubset);
}

// Each row ties a command to what carries it out and what tells its state. The three commands for
// deleting members share deleteMembers and differ only in when they are enabled.
constexpr Action all[] = {
    {Undo, go<UndoHistory::Way::Undo>, canGo<UndoHistory::Way::Undo>},
    {Redo, go<UndoHistory::Way::Redo>, canGo<UndoHistory::Way::Redo>},
    {DeleteMembers, deleteMembers, canDelete},
    {DeleteRank, deleteMembers, canDeleteKind<MemberKind::Rank>},
    {DeleteCalculation, deleteMembers, canDeleteKind<MemberKind::Calculated>},
    {DeleteLevel, deleteLevel, canDeleteLevel},
    {DeleteCurrentLayer, deleteCurrentLayer, canDeleteCurrentLayer},
    {DeleteAllLayers, deleteAllLayers, hasLayers},
    {InsertBlanks, insertBlanks, canInsertBlanks},
    {SelectRows, selectAxis<AxisId::Rows>, hasMembers<AxisId::Rows>},
    {SelectColumns, selectAxis<AxisId::Columns>, hasMembers<AxisId::Columns>},
    {SelectLayers, selectAxis<AxisId::Layers>, hasMembers<AxisId::Layers>},
    {SelectReport, selectReport, always},
    {SelectNothing, selectNothing, hasSelection},
    {EditLabel, editLabel, hasCurrentHeading},
    {SelectSubset, selectSubset, hasSubset},
    {BreakSubset, breakSubset, hasSubset},
    {DeleteSubset, deleteSubset, hasSubset},
};

}  // namespace

// The span looks into a constant table that lasts as long as the program, so callers may keep it.
std::span<const Action> editActions() {
    return all;
}

}  // namespace actions
