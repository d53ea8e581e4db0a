/*
 * Describes the viewer's commands and carries them out. addViewer() enters the pane, the command
 * table, the menus and the two button sets in the registry, and paneHandlers() joins command
 * numbers to members of Viewer together with the conditions under which they are enabled or
 * ticked. The subset commands start from currentSubset(), and some of them rely on their condition
 * having been checked. The explanations are put together here as text from the current row of
 * whichever tree holds the selection.
 */
#include "client/windows/viewer/viewercommands.h"

#include "client/cube/cube.h"
#include "client/page/actions/adddirector.h"
#include "client/page/actions/edits.h"
#include "client/page/actions/subsets.h"
#include "client/windows/dialogs/cubefinddialog.h"
#include "client/windows/dialogs/explainwindow.h"
#include "client/windows/report/reportcommands.h"
#include "client/windows/viewer/viewer.h"
#include "desktop/dialogs/ask.h"
#include "desktop/lists/tree.h"

namespace windows {
namespace {

using namespace actions;
using desktop::Command;
using desktop::CommandState;
using desktop::Separator;
using support::TextId;

// Number, label, explanation, shortcut and picture; & marks the access key of a label. Entries
// with a label alone name menus. paneHandlers() answers those that concern the viewer itself or
// its subsets, and not the ones that add to the report, filter it or set options.
constexpr Command commands[] = {
    {ShowViewer, "Dimension &Viewer", "Shows or hides the dimension viewer.", "F8"},
    {AddAsRows, "Add as &Rows", "Puts what is selected on the rows.", "Ctrl+Shift+R", "report-rows"},
    {AddAsColumns, "Add as &Columns", "Puts what is selected on the columns.", "Ctrl+Shift+C", "report-columns"},
    {AddAsLayers, "Add as &Layers", "Puts what is selected on the layers.", "Ctrl+Shift+L", "report-layers"},
    {FilterByChosen, "&Filter", "Filters the report by the selected categories.", "Ctrl+Shift+F", "view-filter"},
    {LongNames, "Long Name&s", "Shows long or short names in the viewer.", "", "long-names"},
    {OptionNextLevel, "&Next Level Children of", "Adds the children of the selected categories.", "", "children-next"},
    {OptionLowestLevel, "&Lowest Level Children of", "Adds the lowest categories below the selected ones.", "",
     "children-lowest"},
    {OptionEach, "&Each", "Adds each of the selected categories.", "", "each"},
    {OptionSum, "&Sum of", "Adds the sum of the selected categories.", "", "sum-of"},
    {OptionAverage, "&Average of", "Adds the average of the selected categories.", "", "average-of"},
    {OptionShare, "S&hare of", "Adds each category as share of the one above it.", "", "share-of"},
    {OptionIntersect, "&Intersect", "Adds what the selected categories have in common.", "", "intersect"},
    {OptionLevels, "&Create Nesting Levels", "Adds a heading for each level of the cube.", "", "nest-levels"},
    {ExplorerButtons, "Explorer Viewer"},
    {ReporterButtons, "Reporter Viewer"},
    {ButtonPlaces, "&Location"},
    {ButtonsAbove, "&Top", "Puts the buttons above the categories."},
    {ButtonsBelow, "&Bottom", "Puts the buttons below the categories."},
    {ButtonsLeft, "&Left", "Puts the buttons to the left of the categories."},
    {ButtonsRight, "&Right", "Puts the buttons to the right of the categories."},
    {ExplainChosen, "E&xplain", "Explains the selected category."},
    {EditSubset, "&Edit...", "Edits the current subset definition and updates all subsets in the report.\nEdit Subset"},
    {RenameSubset, "Rena&me", "Renames the subset."},
    {RemoveSubset, "&Delete", "Deletes the selected subset."},
    {RunSubset, "Find A&gain", "Finds the categories of the subset again."},
};

constexpr int explorerButtons[] = {AddAsRows, AddAsColumns, AddAsLayers, FilterByChosen,
                                   Separator, LongNames,    Separator,   FindInCube};
// The order here is the order on the bar. The context menu of the categories is made from the same
// list, so a change shows in both places.
constexpr int reporterButtons[] = {AddAsRows,         AddAsColumns, AddAsLayers,    FilterByChosen, Separator,
                                   LongNames,         Separator,    FindInCube,     Separator,      OptionNextLevel,
                                   OptionLowestLevel, Separator,    OptionLevels,   OptionEach,     OptionSum,
                                   OptionAverage,     OptionShare,  OptionIntersect};
// The same in both modes, unlike the buttons.
constexpr int subsetEntries[] = {AddAsRows, AddAsColumns, AddAsLayers,  FilterByChosen, Separator,     EditSubset,
                                 RunSubset, RenameSubset, RemoveSubset, Separator,      ExplainChosen, FindInCube};

}  // namespace

// The span points to a constant that lives as long as the program, so it may be kept.
std::span<const int> subsetMenu() {
    return subsetEntries;
}

// The handlers hold this and must not be called after the viewer is gone. Deleting asks that the
// report still has the subset; renaming and running ask canRunSubset() instead.
std::vector<desktop::Handler> Viewer::paneHandlers() {
    const auto hasSubset = [this] {
        const auto key = currentSubset();
        return key && scene_.report.queries().find(*key) != nullptr;
    };
    const auto isComplete = [this] {
        const auto key = currentSubset();
        return key && canRunSubset(scene_, *key);
    };
    std::vector<desktop::Handler> handlers = {
        {ShowViewer, [this] { toggle(); }, [this] { return CommandState::ticked(!isHidden()); }},
        {LongNames, [this] { toggleLongNames(); }, [this] { return CommandState::ticked(rows_.showsLongNames); }},
        {ExplainChosen, [this] { toggleExplanation(); }, [] { return CommandState::ticked(isExplaining()); }},
        {EditSubset, [this] { editSubset(); }, [this] { return canEditSubset(); }},
        {RenameSubset, [this] { renameSubset(); }, isComplete},
        {RemoveSubset, [this] { deleteSubset(); }, hasSubset},
        {RunSubset, [this] { runSubset(); }, isComplete},
    };
    // The command numbers follow ButtonSide: Left is 2, and ButtonsAbove + 2 is ButtonsLeft. A
    // side added to one enum needs its counterpart at the same position in the other, and a
    // direction in placeBar().
    for (const ButtonSide side : {ButtonSide::Above, ButtonSide::Below, ButtonSide::Left, ButtonSide::Right})
        handlers.push_back({ButtonsAbove + static_cast<int>(side),
                            [this, side] {
                                // Set before placeBar(), which reads it. The destructor writes it
                                // to what is remembered.
                                side_ = side;
                                placeBar();
                            },
                            [this, side] { return CommandState::ticked(side_ == side); }});
    return handlers;
}

// Both row sources get the value turned from the first one, so they can't drift apart. The rows
// themselves stay the same, so painting them again is enough.
void Viewer::toggleLongNames() {
    rows_.showsLongNames = subsetRows_.showsLongNames = !rows_.showsLongNames;
    for (desktop::Tree* tree : {tree_, subsets_}) tree->viewport()->update();
}

// With no category or subset to explain, explainChosen() opens nothing, and the command stays
// unticked.
void Viewer::toggleExplanation() {
    isExplaining() ? closeExplanation() : explainChosen();
}

std::string Viewer::explanationOf(const cube::Category& category) const {
    std::string told;
    // The first pair names its type so that the second can go without. A value that is empty gets
    // no line, so a category may end up with no text at all.
    for (const auto& [id, value] : {std::pair{TextId::ExplainedDescription, category.text(cube::Text::Description)},
                                    {TextId::ExplainedLevel, category.level().label()}})
        if (!value.empty()) told += support::text(id, {value});
    return told;
}

void Viewer::explainSubset() {
    // Indexed by the alternative that the definition holds, so the order must be that of the
    // variant, and a new alternative needs a name here.
    constexpr const char* kinds[] = {"Find Subset", "Parentage Subset", "Advanced Subset"};
    // currentSubset() is taken without a check: explainChosen() comes here only when the current
    // row is a subset.
    const queries::SavedQuery* subset = scene_.report.queries().find(*currentSubset());
    if (subset == nullptr) return;
    std::string told;
    // The original name is told only where the subset is shown under another one.
    if (subset->label() != subset->name) told += support::text(TextId::ExplainedOriginalName, {subset->name});
    told += support::text(TextId::ExplainedType, {kinds[subset->definition.index()]});
    // A subset that ran and found nothing tells a count of 0; one without a result says that it
    // hasn't been run.
    told += subset->found ? support::text(TextId::ExplainedCount, {std::to_string(subset->found->ids.size())})
                          : std::string(support::text(TextId::SubsetNotRun));
    explain(support::text(TextId::ExplainedName, {subset->label()}), told, window());
}

// A category or a subset, from whichever tree it was chosen last.
void Viewer::explainChosen() {
    // Each tree clears the other when something is chosen in it, so a selection among the subsets
    // means that they were used last.
    const bool isFound = !subsets_->selected().empty();
    const desktop::RowId row = isFound ? subsets_->current() : tree_->current();
    if (row == desktop::Root || row == CategoryRows::CubeRow) return;
    if (isFound && SubsetRows::isSubset(row)) return explainSubset();
    const cube::Category chosen = scene_.report.cube().category(CategoryRows::categoryOf(row));
    std::string told = explanationOf(chosen);
    // For a category below a subset, currentSubset() gives the subset that found it.
    if (isFound)
        told += support::text(TextId::ExplainedSubset, {scene_.report.queries().find(*currentSubset())->label()});
    // A category from the category tree is called what its row shows at the moment, long or short
    // name; a found one goes by its label.
    const std::string name = isFound ? chosen.label() : rows_.look(row, 0).text;
    explain(support::text(TextId::ExplainedCategory, {name}), told, window());
}

// Those of other kinds have dialogs of their own.
bool Viewer::canEditSubset() const {
    const auto key = currentSubset();
    const queries::SavedQuery* subset = key ? scene_.report.queries().find(*key) : nullptr;
    return subset && std::holds_alternative<queries::FindQuery>(subset->definition);
}

// Needs a current subset. The handler's condition, canEditSubset(), sees to that, so any other
// caller must check it first.
void Viewer::editSubset() {
    CubeFindDialog(scene_, *currentSubset(), window()).run();
}

// Only opens the row for editing; the subset still has its old name when this returns.
void Viewer::renameSubset() {
    if (const auto key = currentSubset()) subsets_->beginEdit(SubsetRows::rowOf(*key));
}

void Viewer::runSubset() {
    // The qualifier is needed, because inside the class the plain name finds the member without
    // parameters.
    if (const auto key = currentSubset()) actions::runSubset(scene_, *key);
}

// Three outcomes: a subset that can't be removed gets a message and stays; one that isn't in use
// goes without a question; for one in use the user decides about its categories.
void Viewer::deleteSubset() {
    const auto key = currentSubset();
    if (!key) return;
    if (!canRemoveSubset(scene_, *key)) {
        desktop::ask({.text = std::string(support::text(support::TextId::FindQueryInUse))}, this);
        return;
    }
    // In the order of the buttons below, because the answer is compared with these values as the
    // position of the button. Keep is also the start value, which stands when nothing is asked.
    enum { Keep, Remove, Cancel };
    int answer = Keep;
    if (isSubsetInUse(scene_, *key))
        answer = desktop::ask(
            {.text = "The categories of \"" + scene_.report.queries().find(*key)->label() + "\" stand on the report.",
             .help = "They can stay there without the subset.",
             .buttons = {"&Keep Categories", "&Remove Categories", "Cancel"},
             .mark = desktop::Mark::Question},
            this);
    // The second button gives 1, which is Remove, and the categories leave the report with the
    // subset. Cancel leaves both as they are.
    if (answer != Cancel) removeSubset(scene_, *key, answer == Keep ? Members::Keep : Members::Remove);
}

// The numbers under which the buttons are entered are those that buttonsNow() returns, and
// ButtonPlaces is the menu that a right click on the bar opens; both must be registered for the
// viewer to find them.
void addViewer(Registry& registry) {
    registry.add(Pane{"viewer", Side::Left, [](const Scene& scene) { return new Viewer(scene); }});
    registry.add(addActions(), commands);
    constexpr int entries[] = {ShowViewer}, places[] = {ButtonsAbove, ButtonsBelow, ButtonsLeft, ButtonsRight};
    registry.add(ViewMenu, entries);
    registry.add(ButtonPlaces, places);
    registry.addButtons(ExplorerButtons, explorerButtons);
    registry.addButtons(ReporterButtons, reporterButtons);
}

}  // namespace windows
