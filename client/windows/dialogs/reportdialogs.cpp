/*
 * Defines the actions that open dialogs on a report and the checks that tell whether they can run,
 * and registers both with their menu texts. An action reads the present state from the Scene and
 * runs a dialog where it needs an answer. Sorting, renaming and forecasting compare the answer
 * with that state and stop where the two agree. Edits go through actions::change, settings through
 * actions::changeSettings, each with a text for undo.
 */
#include "client/windows/dialogs/reportdialogs.h"

#include <algorithm>

#include <QApplication>
#include <QPushButton>

#include "client/formats/calculations/calculator.h"
#include "client/grid/gridstate.h"
#include "client/page/actions/edits.h"
#include "client/page/layerstrip.h"
#include "client/page/page.h"
#include "client/report/explanations.h"
#include "client/windows/dialogs/cubefinddialog.h"
#include "client/windows/dialogs/explainwindow.h"
#include "client/windows/dialogs/forecastdialog.h"
#include "client/windows/dialogs/layerdialog.h"
#include "client/windows/dialogs/renamedialog.h"
#include "client/windows/dialogs/sortdialog.h"
#include "client/windows/report/reportcommands.h"
#include "desktop/dialogs/ask.h"
#include "desktop/sheets/form.h"

namespace windows {
namespace {

using actions::ActionState;
using actions::axis;
using actions::Scene;
using grid::AxisId;

// ---- Sorting

void sort(const Scene& scene, const SortDialog::Settings& settings) {
    // All axes are sorted within one change and so under one undo text. The first sort that fails
    // ends the loop, and its outcome is handed on.
    actions::change(scene, grid::UndoText::Sort, [&](grid::Editor& edit) {
        bool isChanged = false;
        for (const AxisId id : grid::allAxes) {
            const grid::SortSettings& wanted = settings[static_cast<std::size_t>(id)];
            const grid::SortSettings& now = axis(scene, id).content().sort;
            // The decider counts only when sorting by value. With any other kind of sort, deciders
            // 4 and 9 make no difference and the axis is skipped.
            const bool isSame = wanted.by == now.by && wanted.order == now.order && wanted.repeats == now.repeats &&
                                (wanted.by != grid::SortBy::Value || wanted.decider == now.decider);
            // Order and repeats don't matter on an axis that is neither sorted nor to be sorted.
            if (isSame || (wanted.by == grid::SortBy::Nothing && now.by == grid::SortBy::Nothing)) continue;
            if (const grid::Outcome outcome = edit.sort(id, wanted); outcome != grid::Outcome::Done) return outcome;
            isChanged = true;
        }
        return isChanged ? grid::Outcome::Done : grid::Outcome::NoTarget;
    });
}

void askToSort(const Scene& scene) {
    SortDialog dialog(scene.report.grid(), scene.page.selection(), QApplication::activeWindow());
    if (dialog.run()) sort(scene, dialog.settings());
}
ActionState canSort(const Scene& scene) {
    return axis(scene, AxisId::Rows).count() > 1 || axis(scene, AxisId::Columns).count() > 1 ||
           axis(scene, AxisId::Layers).count() > 1;
}

// The selected column orders the rows, the selected row the columns; once more, the other way round. Where that isn't
// clear or possible, the dialog asks.
void sortBySelection(const Scene& scene) {
    const grid::Selection& selection = scene.page.selection();
    SortDialog::Settings settings;
    // False from the start for an empty selection or one that has layers; the checks in the loop
    // can only turn it off, never on again.
    bool isClear = selection.count(AxisId::Layers) == 0 && selection.count() > 0;
    for (const AxisId id : grid::allAxes) {
        // Starts from the axis's present sort, so that an axis left alone below compares as
        // unchanged in the function sort(). Inside the loop that name means this reference and
        // hides the function.
        grid::SortSettings& sort = settings[static_cast<std::size_t>(id)] = axis(scene, id).content().sort;
        if (id == AxisId::Layers) continue;
        const grid::Axis& other = axis(scene, grid::crossing(id));
        const std::vector<grid::MemberRef> deciders = selection.members(other.id());
        if (deciders.empty()) continue;
        // Two selected columns leave open which of them decides, and an axis with nested levels
        // isn't sorted without asking. Either of these leads to the dialog.
        isClear = isClear && deciders.size() == 1 && deciders[0].blank == 0 && other.canSortBy(deciders[0].member) &&
                  axis(scene, id).levels(0, grid::List::Actual) <= 1;
        const grid::PoolNumber decider = other.expression(deciders[0].member);
        const bool isAgain = sort.by == grid::SortBy::Value && sort.decider == decider;
        // The first use sorts ascending, the second by the same decider descending, the third
        // ascending again. Another decider starts with ascending.
        const bool turns = isAgain && sort.order == grid::SortOrder::Ascending;
        sort = {.by = grid::SortBy::Value,
                .order = turns ? grid::SortOrder::Descending : grid::SortOrder::Ascending,
                .decider = decider,
                .repeats = true};
    }
    // When the selection is unclear, the settings gathered here are dropped and the dialog is
    // given the selection itself.
    isClear ? sort(scene, settings) : askToSort(scene);
}

// ---- Labels

// The current layer when it is selected; else the current heading.
std::optional<grid::MemberRef> memberToRename(const Scene& scene) {
    const grid::Grid& grid = scene.report.grid();
    const grid::Place layer = grid.current(AxisId::Layers);
    // The order decides: a selected layer comes first, then the current row, and the column only
    // while place still has no position.
    grid::Place place{};
    if (scene.page.selection().has(layer)) place = layer;
    for (const AxisId id : {AxisId::Rows, AxisId::Columns})
        if (place.position == grid::NoPosition) place = grid.current(id);
    const grid::MemberId member = grid.axis(place.axis).at(place.position, place.level);
    // Member 0 means that there is no heading at this place, and members of kind Other keep their
    // label. canRename is off in both cases.
    if (member == 0 || grid.axis(place.axis).kind(member) == grid::MemberKind::Other) return {};
    return grid::MemberRef{place.axis, member};
}

void rename(const Scene& scene) {
    const auto member = memberToRename(scene);
    if (!member) return;
    const grid::Axis& on = axis(scene, member->axis);
    const std::string before = on.label(member->member), original = on.label(member->member, grid::LabelKind::Cube);
    std::string label = before;
    RenameDialog dialog(label, original, QApplication::activeWindow());
    if (!dialog.run() || label == before) return;
    // Typing the cube's own label has the same effect as the dialog's Reset: it goes through
    // resetLabel and not through rename.
    actions::change(scene, grid::UndoText::RenameLabel, [&](grid::Editor& edit) {
        return label == original ? edit.resetLabel(*member) : edit.rename(*member, label);
    });
}
ActionState canRename(const Scene& scene) {
    return memberToRename(scene).has_value();
}

// ---- Hidden and calculated categories

// Never those that the user hid: he may want them back.
class DeleteHiddenDialog : public desktop::Dialog {
  public:
    DeleteHiddenDialog(bool suppressesZeros, QWidget* parent) : Dialog("Delete Hidden Categories", parent) {
        desktop::Form form(body());
        bind(form.check("Hidden by &ranking"), byRank_);
        bind(form.check("Hidden by &exceptions"), byException_);
        bind(form.check("Hidden by &zero suppression"), byValue_).usable([suppressesZeros] { return suppressesZeros; });
        // The buttons are added one by one because the pointer to OK is needed: it stays disabled
        // until a reason is ticked, so an accepted dialog names at least one.
        QPushButton* ok = addButton("OK", [this] { accept(); });
        addButton("Cancel", [this] { reject(); });
        ok->setEnabled(false);
        bind.onChange([this, ok] { ok->setEnabled(byRank_ || byValue_ || byException_); });
    }
    grid::HideReasons reasons() const {
        grid::HideReasons reasons;
        if (byRank_) reasons |= grid::HideReason::Ranked;
        if (byValue_) reasons |= grid::HideReason::Empty;
        if (byException_) reasons |= grid::HideReason::Exception;
        return reasons;
    }

  private:
    bool byRank_ = false, byValue_ = false, byException_ = false;
};

void deleteHidden(const Scene& scene) {
    const bool suppressesZeros = scene.report.grid().settings().suppress != grid::Directions::None;
    DeleteHiddenDialog dialog(suppressesZeros, QApplication::activeWindow());
    if (!dialog.run()) return;
    actions::change(scene, grid::UndoText::DeleteCategories,
                    [&](grid::Editor& edit) { return edit.removeHidden(dialog.reasons()); });
}
// One axis that shows fewer categories than it holds is enough, for instance 8 of 10.
ActionState canDeleteHidden(const Scene& scene) {
    return !actions::isExplorer(scene) && std::ranges::any_of(grid::allAxes, [&](AxisId id) {
        return axis(scene, id).count(grid::List::Shown) < axis(scene, id).count(grid::List::Actual);
    });
}

// Subsets of the report are found anew, with or without these.
void showCalculatedCategories(const Scene& scene) {
    const bool hasSubsets = !scene.report.grid().state().sets.empty();
    // Without subsets the question is skipped and the setting flips at once. Otherwise only answer
    // 0, the OK button, goes on.
    if (hasSubsets && desktop::ask({.text = std::string(support::text(support::TextId::SubsetsWillChange)),
                                    .buttons = {"OK", "Cancel"},
                                    .standard = 1}) != 0)
        return;
    actions::changeSettings(scene, grid::UndoText::CalculatedCategories,
                            [](grid::Settings& settings) { settings.calculatedCategories ^= true; });
}
ActionState showsCalculatedCategories(const Scene& scene) {
    return actions::ticked(scene.report.grid().settings().calculatedCategories);
}

// ---- Layers

void goToLayer(const Scene& scene) {
    const grid::Position layer = scene.report.grid().current(AxisId::Layers).position;
    LayerDialog dialog(axis(scene, AxisId::Layers), layer, QApplication::activeWindow());
    if (dialog.run() && dialog.layer() != layer) page::LayerStrip(scene.page).show(dialog.layer());
}
ActionState hasLayers(const Scene& scene) {
    return axis(scene, AxisId::Layers).count() > 0;
}

// ---- Forecasts

struct PresentForecast {
    int periods = 0;
    std::optional<grid::ForecastMethod> method = {};  // nothing without periods
};
// Each leaf of kind Forecast on the rows or columns counts as one period, so three of them give 3.
// The method is read from each leaf's calculation, and the last one met decides.
PresentForecast presentForecast(const Scene& scene) {
    constexpr std::size_t Method = 2;  // of a forecast's numbers
    PresentForecast present;
    for (const AxisId id : {AxisId::Rows, AxisId::Columns})
        axis(scene, id).walk(grid::Walk::Leaves, [&](grid::MemberRef member) {
            if (axis(scene, id).kind(member.member) != grid::MemberKind::Forecast) return true;
            const auto& tree = scene.report.calculations().tree(axis(scene, id).expression(member.member));
            present.method = static_cast<grid::ForecastMethod>(tree.numbers[Method]);
            ++present.periods;
            return true;
        });
    return present;
}

void forecast(const Scene& scene) {
    const PresentForecast present = presentForecast(scene);
    ForecastDialog dialog(present.method, present.periods, QApplication::activeWindow());
    if (!dialog.run()) return;
    // With 3 periods of Trend present, the answer 3 and Trend changes nothing, while 5 periods or
    // another method does. With no forecast present, 0 periods is enough to stop, as there is no
    // method to compare. Choosing None with 3 present goes on with 0 periods.
    if (dialog.periods() == present.periods && (present.periods == 0 || dialog.method() == present.method)) return;
    actions::change(scene, grid::UndoText::AddCategory,
                    [&](grid::Editor& edit) { return edit.forecast(dialog.method(), dialog.periods()); });
}
// Time has to lie on the rows or the columns; on the layers alone it isn't enough.
ActionState canForecast(const Scene& scene) {
    return actions::isExplorer(scene) &&
           (axis(scene, AxisId::Rows).holdsTime() || axis(scene, AxisId::Columns).holdsTime());
}

// ---- Categories of the cube

void findInCube(const Scene& scene) {
    CubeFindDialog(scene, QApplication::activeWindow()).run();
}

// ---- Explanations

void toggleExplanation(const Scene& scene) {
    // The same command closes an open explanation. Where explainCurrent gives nothing, no window
    // opens.
    if (isExplaining()) return closeExplanation();
    if (const auto explanation = report::explainCurrent(scene.report))
        explain(explanation->title, explanation->text, QApplication::activeWindow());
}
ActionState explains(const Scene& scene) {
    const grid::Grid& grid = scene.report.grid();
    // An open explanation keeps the action available even without a current heading, since this is
    // also the command that closes it.
    return actions::ticked(isExplaining(), isExplaining() || grid.current(AxisId::Rows).position != grid::NoPosition ||
                                               grid.current(AxisId::Columns).position != grid::NoPosition);
}

// Ties each command to the function that runs it and the one that tells its state. dialogCommands
// holds the same identifiers in another order, so a new command needs an entry in both tables.
constexpr actions::Action dialogActions[] = {
    {SortReport, askToSort, canSort},
    {SortBySelection, sortBySelection, canSort},
    {RenameLabel, rename, canRename},
    {GoToLayer, goToLayer, hasLayers},
    {DeleteHidden, deleteHidden, canDeleteHidden},
    {ShowCalculatedCategories, showCalculatedCategories, showsCalculatedCategories},
    {ShowForecast, forecast, canForecast},
    {FindInCube, findInCube, actions::always},
    {ShowExplanation, toggleExplanation, explains},
};

constexpr desktop::Command dialogCommands[] = {
    {SortReport, "&Sort...", "Sorts rows, columns and layers.\nSort"},
    {SortBySelection, "Sort by Se&lection", "Sorts the report by the selected row or column.\nSort by selection", "",
     "view-sort"},
    {RenameLabel, "Rename &Label...", "Renames a category label.\nRename Label", "F2"},
    {DeleteHidden, "&Hidden Categories...", "Deletes categories that are hidden.\nDelete hidden"},
    {ShowCalculatedCategories, "&Calculated Categories", "Shows or hides the cube's calculated categories."},
    {GoToLayer, "&Go to Layer...", "Goes to another layer.\nGo to Layer"},
    {ShowForecast, "Forecast...", "Adds periods to come.\nForecast"},
    {FindInCube, "Find &in Cube...", "Finds categories of the cube, and keeps the search as a subset.\nFind in cube",
     "", "subset-find"},
    {ShowExplanation, "E&xplain", "Explains the selected value or category.\nExplain", "", "documentinfo"},
};

}  // namespace

void addReportDialogs(Registry& registry) {
    // Forecast is named once more for CalculateMenu; its action and texts come from the two
    // tables.
    constexpr int calculate[] = {ShowForecast};
    registry.add(dialogActions, dialogCommands);
    registry.add(CalculateMenu, calculate);
}

}  // namespace windows
