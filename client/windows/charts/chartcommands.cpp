/*
 * Turns the table of chart displays into menu commands. Each display gets two command numbers,
 * AddDisplay and ChangeDisplay plus its index in charts::allDisplays(), and addCharts() registers
 * them beside the fixed commands for nested charts and 3-D bars. An action pairs a function that
 * acts with one that tells whether it is enabled or ticked, so the acting functions count on the
 * active frame that their state function requires. Edits of the page go through changePage(),
 * which makes each of them one step for undo.
 */
#include "client/windows/charts/chartcommands.h"

#include <array>
#include <utility>

#include <QGuiApplication>

#include "client/charts/chartframe.h"
#include "client/charts/displays.h"
#include "client/page/actions/edits.h"
#include "client/page/page.h"
#include "client/report/preferences.h"
#include "client/windows/report/reportcommands.h"
#include "desktop/dialogs/ask.h"

namespace windows {
namespace {

using actions::Action;
using actions::ActionState;
using actions::Scene;
using charts::ChartFrame;
using support::TextId;

// Has to equal the length of charts::allDisplays(): the actions are made for this many indices at
// compile time, the commands from the list itself at run time. The numbers leave room for 20,
// since AddDisplay + 20 is already ChangeDisplay.
constexpr std::size_t DisplayCount = 17;

const charts::Display& display(std::size_t index) {
    return charts::allDisplays()[index];
}

// A change of the page alone is a step for undo, too.
template <class Edit>
void changePage(const Scene& scene, TextId undo, TextId redo, Edit&& edit) {
    // Has to begin before the edit and end after it, so that the change encloses what edit() does
    // to the page.
    grid::Change change(scene.report.grid(), {undo, redo});
    edit();
    change.done();
}

// Asks before only a part of the report would be seen.
bool isWanted(const Scene& scene, const charts::Display& display) {
    // The preferences are read only for a display that does not fit.
    if (charts::fits(scene.page, display) || !report::Preferences::read().asksAboutLargeCharts) return true;
    // Button 0 is Yes; every other answer leaves the page as it is.
    return desktop::ask({.text = std::string(support::text(TextId::ChartShowsOnlyPart)), .buttons = {"&Yes", "&No"}}) ==
           0;
}

// ---- Displays

void add(const Scene& scene, const charts::Display& display) {
    if (!isWanted(scene, display)) return;
    changePage(scene, TextId::UndoAddDisplay, TextId::RedoAddDisplay, [&] { charts::add(scene.page, display); });
}
template <std::size_t index>
void add(const Scene& scene) {
    add(scene, display(index));
}
template <std::size_t index>
ActionState canAdd(const Scene& scene) {
    return charts::canShow(scene.page, display(index));
}

// With Ctrl held the other one stays.
template <std::size_t index>
void change(const Scene& scene) {
    // add() asks isWanted() itself, so the question has not been put yet on this path.
    if (QGuiApplication::keyboardModifiers() & Qt::ControlModifier) return add(scene, display(index));
    page::Frame& active = *scene.page.active();
    // Displays are compared by address, not by content. Choosing the one already shown ends here,
    // without a question or a step for undo.
    if (charts::displayOf(active) == &display(index) || !isWanted(scene, display(index))) return;
    changePage(scene, TextId::UndoChangeDisplay, TextId::RedoChangeDisplay,
               [&] { charts::change(scene.page, active, display(index)); });
}
template <std::size_t index>
ActionState canChange(const Scene& scene) {
    const page::Frame* active = scene.page.active();
    const charts::Display* shown = active != nullptr ? charts::displayOf(*active) : nullptr;
    // Ticked for the display now shown. Enabled only if the active frame has a display, which is
    // what lets change() dereference active().
    return actions::ticked(shown == &display(index), shown != nullptr && charts::canShow(scene.page, display(index)));
}

// ---- Nested charts, and 3-D bars

ChartFrame* chart(const Scene& scene) {
    // Null both without an active frame and when that frame is no chart, since the cast passes
    // null on.
    return dynamic_cast<ChartFrame*>(scene.page.active());
}

void nest(const Scene& scene) {
    // Read once from the active chart and then given to all charts: if it is nested and another is
    // not, both end up not nested.
    const bool isNested = chart(scene)->isNested();
    changePage(scene, TextId::UndoNestedCharts, TextId::RedoNestedCharts, [&] {
        for (const auto& frame : scene.page.frames())
            if (auto* each = dynamic_cast<ChartFrame*>(frame.get())) each->setNested(!isNested);
    });
}
ActionState isNested(const Scene& scene) {
    const ChartFrame* active = chart(scene);
    return actions::ticked(active && active->isNested(),
                           active && actions::isExplorer(scene) && active->chartKind().canBeNested);
}

// Acts on the active chart alone, unlike nest().
template <ChartFrame::Fading which>
void fade(const Scene& scene) {
    changePage(scene, TextId::UndoBarTransparency, TextId::RedoBarTransparency, [&] { chart(scene)->fade(which); });
}
ActionState hasField(const Scene& scene) {
    return chart(scene) && chart(scene)->chartKind().kind == charts::Kind::Bar3D;
}
// Fading by selection needs something selected. Removing all transparency does not, so that action
// goes with hasField() instead.
ActionState canFade(const Scene& scene) {
    return hasField(scene).isEnabled && !scene.page.selection().isEmpty();
}

// ---- Tables

template <std::size_t... index>
std::array<Action, 2 * DisplayCount> displayActions(std::index_sequence<index...>) {
    // Both packs expand over the same indices: index 3 gives the actions 8023 and 8043. The
    // template argument fixes the display in the function itself, so an action need not carry it.
    return {Action{AddDisplay + int(index), add<index>, canAdd<index>}...,
            Action{ChangeDisplay + int(index), change<index>, canChange<index>}...};
}

constexpr Action otherActions[] = {
    {ShowNestedCharts, nest, isNested},
    {MakeBarsTransparent, fade<ChartFrame::Fading::Selected>, canFade},
    {MakeBarsOpaque, fade<ChartFrame::Fading::NotSelected>, canFade},
    {RemoveTransparency, fade<ChartFrame::Fading::None>, hasField},
};
constexpr desktop::Command otherCommands[] = {
    {AddDisplayMenu, "&Add Display"},
    {ChangeDisplayMenu, "&Change Display"},
    {BarsMenu, "3-D &Bars"},
    {ShowNestedCharts, "Nested C&harts", "Shows a chart for each group of rows and columns.\nNested charts", "",
     "nested-charts"},
    {MakeBarsTransparent, "&Make bars transparent",
     "Lets others be seen through the selected bars.\nMake bars transparent", "", "bars-transparent"},
    {MakeBarsOpaque, "Make bars &opaque", "Lets nothing be seen through the selected bars.\nMake bars opaque", "",
     "bars-opaque"},
    {RemoveTransparency, "&Remove all transparency", "Lets nothing be seen through any bar.\nRemove all transparency",
     "", "bars-all-opaque"},
};

}  // namespace

void addCharts(Registry& registry) {
    charts::registerKinds();
    // Built at the first call and kept until the program ends.
    static const auto actions = displayActions(std::make_index_sequence<DisplayCount>());
    std::vector<desktop::Command> commands;
    std::vector<int> adding, changing;
    for (const charts::Display& each : charts::allDisplays()) {
        // The size before this display's numbers are pushed is its place in the table, 0 for the
        // first. It has to match the index used in displayActions().
        const int index = static_cast<int>(adding.size());
        commands.push_back({AddDisplay + index, each.caption, "Adds a display of this kind.", "", each.icon});
        commands.push_back({ChangeDisplay + index, each.caption,
                            "Shows the active display in this way. With Ctrl held it adds one.", "", each.icon});
        adding.push_back(AddDisplay + index);
        changing.push_back(ChangeDisplay + index);
    }
    registry.add(actions, commands);
    registry.add(otherActions, otherCommands);
    registry.add(AddDisplayMenu, adding);
    registry.add(ChangeDisplayMenu, changing);
    // The casts make this a vector of int like the two lists above; the bare enumerators would
    // give a vector of ChartCommand.
    registry.add(BarsMenu, std::vector{int(MakeBarsTransparent), int(MakeBarsOpaque), int(RemoveTransparency)});
}

}  // namespace windows
