/*
 * Offers calculations and ranks on the user's selection, pairing functions that tell whether a
 * command is possible with functions that carry it out. A calculation takes its operands from the
 * selection in axis order, mostly asks a dialog for the rest, and hands the resulting request to a
 * change that has an undo text; what was made is selected afterwards. When the selection is
 * exactly one whole subset, some operations are tied to that subset instead of to its members.
 * Ranks go another way: one deciding row or column is found first, and a rank that it already has
 * is opened for editing.
 */
#include "client/windows/calculate/calculationcommands.h"

#include <algorithm>

#include <QApplication>

#include "client/formats/calculations/calculator.h"
#include "client/grid/categorysets.h"
#include "client/page/actions/edits.h"
#include "client/page/calculating.h"
#include "client/page/page.h"
#include "client/report/preferences.h"
#include "client/windows/calculate/calculationdialog.h"
#include "client/windows/calculate/operands.h"
#include "client/windows/calculate/percentagedialog.h"
#include "client/windows/calculate/rankdialog.h"
#include "client/windows/report/reportcommands.h"
#include "desktop/dialogs/ask.h"

namespace windows {
namespace {

using actions::Action;
using actions::ActionState;
using actions::Scene;
using grid::AxisId;
using Operation = grid::CalculationRequest::Operation;

// The flags after the subset title are isOrdered, isForPairs and isForAll. Divide sets the first
// two: A / B differs from B / A, and of three selected members each is divided on its own. Rollup
// and Growth set isForAll, so their dialog doesn't offer to calculate members one by one.
// calculate() looks its operation up here without checking for a miss, so an operation it is
// instantiated with needs a row.
constexpr CalculationKind kinds[] = {
    {Operation::Add, "Add", 20809, "Subset Add"},
    {Operation::Subtract, "Subtract", 20810, nullptr, true},
    {Operation::Multiply, "Multiply", 20812, "Multiply Subset"},
    {Operation::Divide, "Divide", 20811, nullptr, true, true},
    {Operation::Power, "Exponentiate", 20819, nullptr, true, true},
    {Operation::Percent, "Percent", 20813, nullptr, true, true},
    {Operation::Minimum, "Minimum", 20817, "Minimum Subset"},
    {Operation::Maximum, "Maximum", 20816, "Maximum Subset"},
    {Operation::Average, "Average", 20818, "Average Subset"},
    {Operation::Rollup, "Rollup", 20840, "Subset Rollup", false, false, true},
    {Operation::Growth, "Percent Growth", 20846, nullptr, true, false, true},
};

// ---- Calculations

// New members go behind the last selected one and are selected then.
void add(const Scene& scene, const grid::CalculationRequest& request) {
    // back() is the furthest along the axis because selectedOperands sorts by position; the order
    // in which the user clicked plays no part.
    const grid::Place place = placeOf(actions::axis(scene, request.members.back().axis), request.members.back());
    std::vector<grid::MemberId> added;
    // Without a change the selection stays as it was, so the user still has the operands selected.
    if (!actions::change(scene, grid::UndoText::AddCategory,
                         [&](grid::Editor& edit) { return edit.addCalculated(place, request, &added); }))
        return;
    scene.page.selection().clear();
    for (const grid::MemberId member : added) scene.page.selection().select({place.axis, member});
}

// The selected members; none when the user was told why they can't be calculated with.
std::vector<grid::MemberRef> operandsFor(const Scene& scene, Operation operation) {
    const auto refused = page::refusal(scene.report.grid(), scene.page.selection(), {operation});
    // This can be empty too, when the selection spans several axes or holds something that is no
    // operand. The callers then stop without a message.
    if (!refused) return selectedOperands(scene);
    desktop::ask({.text = std::string(support::text(*refused))});
    return {};
}

// The number of the subset whose members are selected, all of them and nothing else; 0 for none.
int selectedSubset(const Scene& scene) {
    const grid::Selection& selection = scene.page.selection();
    grid::CategorySets& sets = scene.report.grid().sets();
    for (const grid::CategorySet* set : sets.selected(selection)) {
        const std::vector<grid::MemberId> members = sets.membersOf(*set);
        const auto isSelected = [&](grid::MemberId each) {
            return selection.has(grid::MemberRef{sets.axisOf(*set), each});
        };
        // Equal counts and no member missing together mean an exact match. For a subset of A, B
        // and C, selecting A and B fails on the count (3 and 2), and selecting A, B and D fails
        // because C isn't selected. The count is that of the whole selection, so anything selected
        // on another axis rules the subset out as well.
        if (std::ssize(members) == selection.count() && std::ranges::all_of(members, isSelected)) return set->number;
    }
    return 0;
}

// It is made anew whenever the subset finds other categories.
void addToSubset(const Scene& scene, int number, const grid::CalculationRequest& request) {
    grid::CategorySets& sets = scene.report.grid().sets();
    // Looks the subset up by number each time, so that no pointer from before the change is used
    // after it. The axis is taken once, while the old selection still stands. Both dereferences
    // rely on selectedSubset having found this number: its members are then the whole selection,
    // which therefore stands on one axis.
    const auto subset = [&, axis = *selectedAxis(scene)] {
        const auto all = sets.on(axis);
        return *std::ranges::find(all, number, &grid::CategorySet::number);
    };
    if (!actions::change(scene, grid::UndoText::AddCategory,
                         [&](grid::Editor&) { return sets.addCalculation(*subset(), request); }))
        return;
    // The calculation just added is the last one of the subset, which is how its member is found
    // here.
    const grid::MemberRef made{sets.axisOf(*subset()), subset()->calculations.back().member};
    scene.page.selection().clear();
    scene.page.selection().select(made);
}

// Runs the operations that have a row in `kinds`: operands, dialog, then the change. It ends early
// without touching the report when there are no operands or the dialog is cancelled.
template <Operation operation>
void calculate(const Scene& scene) {
    std::vector<grid::MemberRef> members = operandsFor(scene, operation);
    if (members.empty()) return;
    // A copy, because the title is replaced below when the calculation will follow a subset.
    CalculationKind kind = *std::ranges::find(kinds, operation, &CalculationKind::operation);
    const int subset = kind.subsetTitle == nullptr ? 0 : selectedSubset(scene);
    if (subset != 0) kind.title = kind.subsetTitle;
    CalculationDialog dialog(scene.report.grid(), scene.report.calculations(), kind, std::move(members),
                             QApplication::activeWindow());
    if (!dialog.run()) return;
    const grid::CalculationRequest request = dialog.request();
    // Members calculated one by one give a result each, which can't stand for the subset as a
    // whole, so they are added as ordinary calculations even if a subset was selected.
    subset != 0 && !request.eachAlone ? addToSubset(scene, subset, request) : add(scene, request);
}

// Goes to add() even when a whole subset is selected: these percentages belong to the single
// members and don't follow the subset.
template <Operation operation>
void calculatePercentage(const Scene& scene) {
    std::vector<grid::MemberRef> members = operandsFor(scene, operation);
    if (members.empty()) return;
    PercentageDialog dialog(scene.report.grid(), scene.report.calculations(), operation, std::move(members),
                            QApplication::activeWindow());
    if (dialog.run()) add(scene, dialog.request());
}

// Needs no dialog, as the request consists of nothing but the operation and its members.
void addRunningTotal(const Scene& scene) {
    std::vector<grid::MemberRef> members = operandsFor(scene, Operation::Accumulate);
    if (!members.empty()) add(scene, {.operation = Operation::Accumulate, .members = std::move(members)});
}

// Whether everything selected can be calculated with. The caller must have made sure that the
// selection stands on this axis, since each member is looked up there.
bool areOperands(const Scene& scene, AxisId id) {
    return scene.page.selection().all(
        [&](grid::MemberRef each) { return isOperand(actions::axis(scene, id), each.member); });
}

// Decides whether the command is enabled, with the cheap checks on axis and count first and the
// look at each member last.
template <Operation operation>
ActionState canCalculate(const Scene& scene) {
    constexpr bool isAlong = operation == Operation::Accumulate || operation == Operation::PercentOfBase ||
                             operation == Operation::CumulativePercent;
    const auto id = selectedAxis(scene);
    const std::int64_t count = scene.page.selection().count();
    if (!id || (isAlong && *id == AxisId::Layers)) return false;
    // These three need something on the other axis. With rows selected, at least one column must
    // be an operand; for the percentages it is also the base that PercentageDialog shows first.
    if (isAlong && firstOperand(actions::axis(scene, grid::crossing(*id))) == grid::NoPosition) return false;
    // Growth compares exactly two members, so a third one disables it, while Rollup takes two or
    // more.
    if (operation == Operation::Growth && count != 2) return false;
    if (operation == Operation::Rollup && count < 2) return false;
    // Menus look at few members: whether very many can be calculated with is told when they are.
    constexpr std::int64_t MostLookedAt = 1000;
    // With 1001 members the command is enabled unseen, and operandsFor reports a refusal once it
    // is chosen. With 1000 they are still looked at one by one.
    if (count > MostLookedAt) return true;
    return areOperands(scene, *id) && !page::refusal(scene.report.grid(), scene.page.selection(), {operation});
}

// ---- Ranks

// The selected row or column; without one, the current column, which is what most want to rank by.
std::optional<grid::Place> decider(const Scene& scene) {
    // The current column counts only while nothing at all is selected. Any selection that doesn't
    // fit, such as two columns or a layer, gives no decider instead of falling back to it.
    if (scene.page.selection().isEmpty()) {
        const grid::Place column = scene.report.grid().current(AxisId::Columns);
        return column.position == grid::NoPosition ? std::nullopt : std::optional(column);
    }
    const auto id = selectedAxis(scene);
    if (!id || *id == AxisId::Layers || scene.page.selection().count() != 1) return {};
    const grid::Place place = placeOf(actions::axis(scene, *id), scene.page.selection().members(*id).front());
    if (place.position == grid::NoPosition) return {};
    return place;
}
// Null where the member has no rank. The axis owns what the pointer leads to, so it must not be
// kept across a change of the report.
const grid::RankInfo* rankAt(const Scene& scene, const grid::Place& place) {
    const grid::Axis& axis = actions::axis(scene, place.axis);
    return axis.own(axis.at(place.position, place.level)).rank.get();
}

// Read anew for each new rank, so changed preferences count from the next one on. The stored
// numbers are cast straight to the enums, whose values therefore can't be renumbered without
// breaking saved preferences.
grid::RankPreferences rankPreferences() {
    const report::Preferences all = report::Preferences::read();
    return {.shows = static_cast<grid::RankPreferences::Shows>(all.rankedOrdinals),
            .count = all.rankedCount,
            .order = static_cast<grid::SortOrder>(all.rankOrder),
            .highestGetsOne = all.rankHighestIs1 != 0,
            .repeats = all.ranksAgain};
}

void rank(const Scene& scene, const RankDialog& dialog) {
    actions::change(scene, grid::UndoText::AddCategory,
                    [&](grid::Editor& edit) { return edit.rank(dialog.decider(), dialog.info()); });
}
// An existing rank is opened with its own settings, and the dialog then leaves axis and decider
// fixed. Only a new one starts from the preferences.
void askToRank(const Scene& scene) {
    const auto place = decider(scene);
    if (!place) return;
    QWidget* const window = QApplication::activeWindow();
    if (const grid::RankInfo* info = rankAt(scene, *place)) {
        RankDialog dialog(scene.report.grid(), *place, *info, window);
        if (dialog.run()) rank(scene, dialog);
    } else {
        RankDialog dialog(scene.report.grid(), *place, rankPreferences(), window);
        if (dialog.run()) rank(scene, dialog);
    }
}
ActionState canRank(const Scene& scene) {
    const auto place = decider(scene);
    if (!place) return false;
    const grid::Axis& axis = actions::axis(scene, place->axis);
    // An empty crossing axis has nothing that could be numbered. A place that has a rank passes
    // without asking canRank, so that its rank can still be opened and altered.
    const bool isCrossed = actions::axis(scene, grid::crossing(place->axis)).count() > 0;
    return isCrossed && (rankAt(scene, *place) != nullptr || axis.canRank(axis.at(place->position, place->level)));
}

// Of a rank that keeps its ordinals when values change.
void rankAgain(const Scene& scene) {
    // Neither the place nor the rank is checked here, so canRankAgain must hold. The info is
    // copied before the edit, because the pointer leads into the very axis that the edit changes.
    const auto place = decider(scene);
    const grid::RankInfo info = *rankAt(scene, *place);
    actions::change(scene, grid::UndoText::AddCategory, [&](grid::Editor& edit) { return edit.rank(*place, info); });
}
// A rank with `repeats` set is renewed automatically, so the command is offered just for those
// without it.
ActionState canRankAgain(const Scene& scene) {
    const auto place = decider(scene);
    const grid::RankInfo* const info = place ? rankAt(scene, *place) : nullptr;
    return info != nullptr && !info->repeats;
}

// Ties an id to both functions of the same operation, so that the check and the deed can't be
// mixed up in the table below.
template <Operation operation>
constexpr Action calculation(int id) {
    return {id, calculate<operation>, canCalculate<operation>};
}
constexpr Action all[] = {
    calculation<Operation::Add>(CalculateSum),
    calculation<Operation::Subtract>(CalculateDifference),
    calculation<Operation::Multiply>(CalculateProduct),
    calculation<Operation::Divide>(CalculateQuotient),
    calculation<Operation::Power>(CalculatePower),
    calculation<Operation::Percent>(CalculatePercent),
    calculation<Operation::Minimum>(CalculateMinimum),
    calculation<Operation::Maximum>(CalculateMaximum),
    calculation<Operation::Average>(CalculateAverage),
    calculation<Operation::Rollup>(CalculateRollup),
    calculation<Operation::Growth>(CalculateGrowth),
    {CalculateRunningTotal, addRunningTotal, canCalculate<Operation::Accumulate>},
    {CalculatePercentOfBase, calculatePercentage<Operation::PercentOfBase>, canCalculate<Operation::PercentOfBase>},
    {CalculateCumulativePercent, calculatePercentage<Operation::CumulativePercent>,
     canCalculate<Operation::CumulativePercent>},
    {RankReport, askToRank, canRank},
    {RankAgain, rankAgain, canRankAgain},
};

// Each text is a sentence for the user, then a newline and a short name. The ids must be those of
// the actions above, as the two tables are matched by them.
constexpr desktop::Command commands[] = {
    {CalculateSum, "&Add...", "Adds the selected categories, or a number.\nAdd"},
    {CalculateDifference, "&Subtract...", "Subtracts the selected categories, or a number.\nSubtract"},
    {CalculateProduct, "&Multiply...", "Multiplies the selected categories, or by a number.\nMultiply"},
    {CalculateQuotient, "&Divide...", "Divides the selected categories, or by a number.\nDivide"},
    {CalculatePower, "&Exponentiate...", "Raises the selected categories to a power.\nExponentiate"},
    {CalculatePercent, "&Percent...", "Shows one category as a percentage of another one.\nPercent"},
    {CalculateMinimum, "Mi&nimum...", "Shows the smallest value of the selected categories.\nMinimum"},
    {CalculateMaximum, "Ma&ximum...", "Shows the largest value of the selected categories.\nMaximum"},
    {CalculateAverage, "A&verage...", "Shows the average of the selected categories.\nAverage"},
    {CalculateRollup, "R&ollup...", "Shows the selected categories as one.\nRollup"},
    {CalculateGrowth, "Percent &Growth...", "Shows by how much the second category is above the first one.\nGrowth"},
    {CalculateRunningTotal, "A&ccumulate", "Adds values up along the report.\nAccumulate"},
    {CalculatePercentOfBase, "Pe&rcent of Base...", "Compares values with those of one category.\nPercent of base"},
    {CalculateCumulativePercent, "C&umulative Percent of Base...",
     "Adds values up and compares them with those of one category.\nCumulative percent of base"},
    {RankReport, "R&ank...", "Numbers the report by the selected row or column, and shows the top or bottom.\nRank"},
    {RankAgain, "Re-Ran&k", "Ranks the report again by its present values.\nRe-rank"},
};

// This order is independent of the tables above: Percent stands before Power here. RankReport and
// RankAgain are registered as commands but aren't listed in this menu part.
constexpr int menu[] = {CalculateSum,          CalculateDifference,    CalculateProduct,           CalculateQuotient,
                        CalculatePercent,      CalculatePower,         desktop::Separator,         CalculateGrowth,
                        CalculateRunningTotal, CalculatePercentOfBase, CalculateCumulativePercent, desktop::Separator,
                        CalculateMinimum,      CalculateMaximum,       CalculateAverage,           CalculateRollup,
                        desktop::Separator};

}  // namespace

void addCalculations(Registry& registry) {
    registry.add(all, commands);
    registry.add(CalculateMenu, menu);
}

}  // namespace windows
