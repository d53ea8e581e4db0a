#include "client/windows/viewer/viewercommands.h"

#include "client/cube/cube.h"
#include "client/page/actions/adddirector.h"
#include "client/page/actions/edits.h"
#include "client/page/actions/subsets.h"
#include "client/windows/dialogs/explainwindow.h"
#include "client/windows/report/reportcommands.h"
#include "client/windows/viewer/searchdialog.h"
#include "client/windows/viewer/viewer.h"
#include "desktop/dialogs/ask.h"
#include "desktop/lists/tree.h"

namespace windows {
namespace {

using namespace actions;
using desktop::Command;
using desktop::CommandState;
using desktop::Separator;

constexpr Command commands[] = {
    {ShowViewer, "Dimension &Viewer", "Shows or hides the dimension viewer.", "F8"},
    {AddAsRows, "Add as &Rows", "Puts what is selected on the rows.", "Ctrl+Shift+R", "report-rows"},
    {AddAsColumns, "Add as &Columns", "Puts what is selected on the columns.", "Ctrl+Shift+C", "report-columns"},
    {AddAsLayers, "Add as &Layers", "Puts what is selected on the layers.", "Ctrl+Shift+L", "report-layers"},
    {FilterByChosen, "&Filter", "Filters the report by the selected categories.", "Ctrl+Shift+F", "view-filter"},
    {LongNames, "Long Name&s", "Shows long or short names in the viewer.", "", "long-names"},
    {SearchCube, "Fi&nd in Cube...", "Finds categories of the cube and keeps the search as a subset.", "",
     "subset-find"},
    {OptionNextLevel, "&Next Level Children of", "Adds the children of the selected categories.", "", "children-next"},
    {OptionLowestLevel, "&Lowest Level Children of", "Adds the lowest categories below the selected ones.", "",
     "children-lowest"},
    {OptionEach, "&Each", "Adds each of the selected categories.", "", "each"},
    {OptionSum, "&Sum of", "Adds the sum of the selected categories.", "", "sum-of"},
    {OptionAverage, "&Average of", "Adds the average of the selected categories.", "", "average-of"},
    {OptionShare, "S&hare of", "Adds each category as share of the one above it.", "", "share-of"},
    {OptionIntersect, "&Intersect", "Adds what the selected categories have in common.", "", "intersect"},
    {OptionLevels, "&Create Nesting Levels", "Adds a heading for each level of the cube.", "", "nest-levels"},
    {ExplainChosen, "E&xplain", "Explains the selected category."},
    {RenameSubset, "Rena&me", "Renames the subset."},
    {RemoveSubset, "&Delete", "Deletes the selected subset."},
    {RunSubset, "Find A&gain", "Finds the categories of the subset again."},
};

constexpr int explorerButtons[] = {AddAsRows, AddAsColumns, AddAsLayers, FilterByChosen,
                                   Separator, LongNames,    Separator,   SearchCube};
constexpr int reporterButtons[] = {AddAsRows,         AddAsColumns, AddAsLayers,    FilterByChosen, Separator,
                                   LongNames,         Separator,    SearchCube,     Separator,      OptionNextLevel,
                                   OptionLowestLevel, Separator,    OptionLevels,   OptionEach,     OptionSum,
                                   OptionAverage,     OptionShare,  OptionIntersect};
constexpr int subsetEntries[] = {AddAsRows, AddAsColumns, AddAsLayers,  FilterByChosen, Separator,
                                 RunSubset, RenameSubset, RemoveSubset, Separator,      SearchCube};

}  // namespace

std::span<const int> buttons(grid::Mode mode) {
    return mode == grid::Mode::Explorer ? std::span<const int>(explorerButtons) : reporterButtons;
}
std::vector<int> categoryMenu(grid::Mode mode) {
    const std::span<const int> all = buttons(mode);
    std::vector<int> entries(all.begin(), all.end());
    entries.insert(entries.end(), {Separator, ExplainChosen});
    return entries;
}
std::span<const int> subsetMenu() {
    return subsetEntries;
}

std::vector<desktop::Handler> Viewer::paneHandlers() {
    const auto hasSubset = [this] {
        const auto key = currentSubset();
        return key && scene_.report.queries().find(*key) != nullptr;
    };
    const auto isComplete = [this] {
        const auto key = currentSubset();
        return key && canRunSubset(scene_, *key);
    };
    return {
        {ShowViewer, [this] { toggle(); }, [this] { return CommandState::ticked(!isHidden()); }},
        {LongNames, [this] { toggleLongNames(); }, [this] { return CommandState::ticked(rows_.showsLongNames); }},
        {SearchCube, [this] { findInCube(); }},
        {ExplainChosen, [this] { toggleExplanation(); }, [] { return CommandState::ticked(isExplaining()); }},
        {RenameSubset, [this] { renameSubset(); }, isComplete},
        {RemoveSubset, [this] { deleteSubset(); }, hasSubset},
        {RunSubset, [this] { runSubset(); }, isComplete},
    };
}

void Viewer::toggleLongNames() {
    rows_.showsLongNames = !rows_.showsLongNames;
    tree_->viewport()->update();
}

void Viewer::toggleExplanation() {
    isExplaining() ? closeExplanation() : explainChosen();
}

void Viewer::explainChosen() {
    using support::TextId;
    const desktop::RowId row = tree_->current();
    if (row == desktop::Root || row == CategoryRows::CubeRow) return;
    const cube::Category chosen = scene_.report.cube().category(CategoryRows::categoryOf(row));
    std::string told;
    for (const auto& [id, value] : {std::pair{TextId::ExplainedDescription, chosen.text(cube::Text::Description)},
                                    {TextId::ExplainedLevel, chosen.level().label()}})
        if (!value.empty()) told += support::text(id, {value});
    explain(support::text(TextId::ExplainedCategory, {rows_.look(row, 0).text}), told, window());
}

// The search begins with the name that is selected.
void Viewer::findInCube() {
    queries::FindQuery search;
    if (const desktop::RowId row = tree_->current(); row != desktop::Root && row != CategoryRows::CubeRow)
        search.text = rows_.look(row, 0).text;
    if (!SearchDialog(search, scene_.report.queries(), window()).run()) return;
    const auto key = addSubset(scene_, search);
    if (!key) {
        desktop::ask({.text = "The report has no room for another subset.", .help = "Delete one before."}, this);
        return;
    }
    if (isHidden()) toggle();
    refresh();
    subsets_->select(SubsetRows::rowOf(*key));
    subsets_->setOpen(SubsetRows::rowOf(*key), true);
}

void Viewer::renameSubset() {
    if (const auto key = currentSubset()) subsets_->beginEdit(SubsetRows::rowOf(*key));
}

void Viewer::runSubset() {
    if (const auto key = currentSubset()) actions::runSubset(scene_, *key);
}

void Viewer::deleteSubset() {
    const auto key = currentSubset();
    if (!key) return;
    if (!canRemoveSubset(scene_, *key)) {
        desktop::ask({.text = std::string(support::text(support::TextId::FindQueryInUse))}, this);
        return;
    }
    enum { Keep, Remove, Cancel };
    int answer = Keep;
    if (isSubsetInUse(scene_, *key))
        answer = desktop::ask(
            {.text = "The categories of \"" + scene_.report.queries().find(*key)->label() + "\" stand on the report.",
             .help = "They can stay there without the subset.",
             .buttons = {"&Keep Categories", "&Remove Categories", "Cancel"},
             .mark = desktop::Mark::Question},
            this);
    if (answer != Cancel) removeSubset(scene_, *key, answer == Keep ? Members::Keep : Members::Remove);
}

void addViewer(Registry& registry) {
    registry.add(Pane{"viewer", Side::Left, [](const Scene& scene) { return new Viewer(scene); }});
    registry.add(addActions(), commands);
    constexpr int entries[] = {ShowViewer};
    registry.add(ViewMenu, entries);
}

}  // namespace windows
