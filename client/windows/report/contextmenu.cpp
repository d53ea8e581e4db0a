/*
 * Builds the context menu of a report and the two drill menus from the current state. The context
 * menu is a list of command numbers, chosen by what was hit and extended by those commands that
 * are enabled just now. The drill menus are made of finished entries, whose captions are category
 * names and whose functions change the grid as one undoable step. Both drill lists start from the
 * same current places.
 */
#include "client/windows/report/contextmenu.h"

#include <algorithm>
#include <set>

#include "client/cube/cube.h"
#include "client/page/actions/edits.h"
#include "client/page/actions/reportactions.h"
#include "client/windows/calculate/calculationcommands.h"
#include "client/windows/report/reportcommands.h"
#include "desktop/commands/commands.h"

namespace windows {
namespace {

using desktop::MenuEntry;
using desktop::Separator;
using grid::AxisId;

constexpr std::size_t ShownChildren = 7;  // of each category below "Drill Down"

// The current row and column; without these, the layer.
std::vector<grid::Place> currentPlaces(const grid::Grid& grid) {
    std::vector<grid::Place> places;
    for (const AxisId id : {AxisId::Rows, AxisId::Columns})
        if (grid.current(id).position != grid::NoPosition) places.push_back(grid.current(id));
    // The layer is added without a test, so the list has at least one place.
    if (places.empty()) places.push_back(grid.current(AxisId::Layers));
    return places;
}

// In a menu "&" marks a key.
std::string plain(std::string text) {
    // Steps over both signs, or the search would find the same one forever: "R&D" becomes "R&&D",
    // and the search goes on at "D".
    for (std::size_t at = 0; (at = text.find('&', at)) != std::string::npos; at += 2) text.insert(at, "&");
    return text;
}

MenuEntry childEntry(std::string name) {
    // The function does nothing and the state is off, as the entry is for reading; the blanks
    // indent it below its parent.
    return {.caption = "      " + plain(std::move(name)), .run = [] {}, .state = false};
}

}  // namespace

std::vector<int> contextMenu(const page::Hit& hit, const desktop::Commands& commands) {
    std::vector<int> ids;
    if (hit.place.axis == AxisId::Layers && hit.what == page::Hit::What::Content) {
        ids = {RenameLabel,
               Separator,
               DrillUpMenu,
               DrillDownMenu,
               Separator,
               actions::NextLayer,
               actions::PreviousLayer,
               GoToLayer,
               Separator,
               actions::DeleteCurrentLayer,
               actions::DeleteAllLayers};
    } else {
        ids = {Copy,     Paste,           Separator, DrillUpMenu, DrillDownMenu,   Separator, SortBySelection,
               HideHere, actions::Unhide, Separator, RenameLabel, ShowExplanation, DeleteHere};
    }
    bool isFirst = true;
    // These appear when they apply, while the lists above stay whole whatever the state of their
    // commands. The separator comes with the first enabled one, so that none is left dangling at
    // the end.
    for (const int id : {int{RankReport}, int{RankAgain}, int{actions::DeleteRank}, int{actions::DeleteCalculation},
                         int{actions::OverridePrecedence}, int{actions::SelectSubset}, int{actions::BreakSubset}})
        if (commands.state(id).enabled) {
            if (std::exchange(isFirst, false)) ids.push_back(Separator);
            ids.push_back(id);
        }
    return ids;
}

std::vector<MenuEntry> drillUpEntries(const actions::Scene& scene) {
    grid::Grid& grid = scene.report.grid();
    std::vector<MenuEntry> entries;
    for (const grid::Place place : currentPlaces(grid)) {
        const std::vector<QmdsId> parents = grid.edit().targets(place);
        std::set<std::string> names;
        for (const QmdsId parent : parents) names.insert(grid.cube().category(parent).label());
        // Equal labels fall together in the set: two parents both named "Total" give one name for
        // two parents. Then the parents at this place are captioned by their first path, and a
        // category without paths keeps its label.
        const bool isAmbiguous = names.size() < parents.size();
        for (const QmdsId parent : parents) {
            const cube::Category category = grid.cube().category(parent);
            const std::vector<std::string> paths = category.paths();
            entries.push_back({.caption = plain(isAmbiguous && !paths.empty() ? paths.front() : category.label()),
                               .run = [scene, place, parent] {
                                   actions::change(scene, grid::UndoText::DrillUp,
                                                   [&](grid::Editor& edit) { return edit.drillUp(place, parent); });
                               }});
        }
    }
    return entries;
}

std::vector<MenuEntry> drillDownEntries(const actions::Scene& scene) {
    grid::Grid& grid = scene.report.grid();
    std::vector<MenuEntry> entries;
    // A place that can be drilled along both paths gets two entries with the same caption; the
    // children below tell them apart.
    for (const grid::Place place : currentPlaces(grid))
        for (const grid::Path path : {grid::Path::Main, grid::Path::Alternate}) {
            if (!grid.edit().canDrillDown(place, path)) continue;
            const grid::Axis& axis = grid.axis(place.axis);
            const grid::MemberId member = axis.at(place.position, place.level);
            entries.push_back({.caption = plain(axis.label(member)), .run = [scene, place, path] {
                                   actions::change(scene, grid::UndoText::DrillDown,
                                                   [&](grid::Editor& edit) { return edit.drillDown(place, path); });
                               }});
            // Read along the path that the entry above would drill, so the preview fits the
            // result.
            const cube::Categories children = grid.cube().category(axis.category(member)).children(path);
            // Seven children are shown in full; with nine, seven are followed by "...".
            for (std::size_t i = 0; i < std::min(children.size(), ShownChildren); ++i)
                entries.push_back(childEntry(children[i].label()));
            if (children.size() > ShownChildren) entries.push_back(childEntry("..."));
        }
    return entries;
}

}  // namespace windows
