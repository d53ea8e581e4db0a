// Looking at a report's figures from another side: drilling, swapping, hiding, totals, shares, layers.
#include <algorithm>

#include "client/formats/formateditor.h"
#include "client/grid/axiswords.h"
#include "client/page/actions/edits.h"
#include "client/page/actions/reportactions.h"
#include "client/page/layerstrip.h"
#include "client/page/page.h"

namespace actions {
namespace {

using grid::AxisId;
using grid::Directions;
using grid::ValueMode;
using support::TextId;

// As the active display has them: a pie has slices where a crosstab has columns.
const grid::AxisWords& words(const Scene& scene) {
    // No display need be active; the words of a crosstab then serve.
    const page::Frame* active = scene.page.active();
    return grid::wordsOf(active != nullptr ? active->vocabulary() : grid::AxisVocabulary::Crosstab);
}
ActionState named(ActionState state, TextId caption) {
    state.caption = support::text(caption);
    return state;
}

// ---- Drilling

// The current row and column; without these, the layer.
std::vector<grid::Place> currentPlaces(const Scene& scene) {
    // A current cell gives two places, a heading one. The layer is added only if both axes gave
    // nothing and there are layers, so the list may also be empty, and then no drilling is
    // possible.
    const grid::Grid& grid = scene.report.grid();
    std::vector<grid::Place> places;
    for (const AxisId id : {AxisId::Rows, AxisId::Columns})
        if (const grid::Place place = grid.current(id); place.position != grid::NoPosition) places.push_back(place);
    if (places.empty() && grid.axis(AxisId::Layers).count() > 0) places.push_back(grid.current(AxisId::Layers));
    return places;
}

template <bool isDown>
bool canDrillAt(const Scene& scene, grid::Place place) {
    const grid::Editor& edit = scene.report.grid().edit();
    return isDown ? edit.canDrillDown(place) : edit.canDrillUp(place);
}
// One place that can be drilled is enough; drill skips the others.
template <bool isDown>
ActionState canDrill(const Scene& scene) {
    return std::ranges::any_of(currentPlaces(scene),
                               [&](grid::Place place) { return canDrillAt<isDown>(scene, place); });
}
template <bool isDown>
void drill(const Scene& scene) {
    change(scene, isDown ? grid::UndoText::DrillDown : grid::UndoText::DrillUp, [&](grid::Editor& edit) {
        // Stays NoTarget if no place can be drilled, and change then leaves no undo step behind.
        grid::Outcome outcome = grid::Outcome::NoTarget;
        // The places are read once, before the first drill. For a cell whose row can be drilled
        // and whose column can't, only the row changes. If both can, they share one undo step, and
        // a failure at the second leaves the change unfinished for both.
        for (const grid::Place place : currentPlaces(scene))
            if (canDrillAt<isDown>(scene, place))
                if ((outcome = isDown ? edit.drillDown(place) : edit.drillUp(place)) != grid::Outcome::Done) break;
        return outcome;
    });
}

// ---- The dimension line

}  // namespace

// Stands between two unnamed namespaces so that code elsewhere can call it. Ordinary dimensions
// and the active measure place go through the editor; any other place for measures is set on the
// line directly.
void showOnLine(const Scene& scene, std::size_t place, const cube::Category& category) {
    grid::Grid& grid = scene.report.grid();
    cube::DimensionLine& line = grid.cube().line();
    // Choosing what is already shown must not add an undo step.
    if (line.shown(place) == category) return;
    if (!line.dimension(place).isMeasures() || place == line.activeMeasurePlace()) {
        change(scene, grid::UndoText::Filter, [&](grid::Editor& edit) { return edit.choose(category.id()); });
        return;
    }
    // Such a place takes a measure, so the category is replaced by the first measure found for it;
    // if there is none, nothing changes.
    const cube::Category measure = grid.cube().firstMeasure(category.id());
    if (!measure) return;
    // Written out by hand because the line is changed past the editor. The change has to be open
    // before the line is altered, and touch marks the grid's values as affected, which no editor
    // does here.
    grid::Change change(grid, grid::UndoText::Filter);
    line.choose(place, measure);
    grid.touch(grid::Grid::Touched::Values);
    change.done();
}

namespace {

// ---- Swapping and sorting

template <AxisId a, AxisId b>
void swap(const Scene& scene) {
    change(scene, grid::UndoText::Swap, [](grid::Editor& edit) { return edit.swapAxes(a, b); });
}
template <AxisId a, AxisId b, std::size_t pair>
ActionState canSwap(const Scene& scene) {
    // In an Explorer report both axes need members; in a Reporter report one is enough. With rows
    // filled and layers empty, only the Reporter report can swap them. The pair number picks the
    // caption and has to fit the two axes named with it in the table.
    const bool hasA = axis(scene, a).count() > 0, hasB = axis(scene, b).count() > 0;
    return named(isExplorer(scene) ? hasA && hasB : hasA || hasB, words(scene).pairs[pair]);
}

bool isSorted(const grid::Axis& axis) {
    return axis.count() > 0 && axis.content().sort.by != grid::SortBy::Nothing;
}
void sortAgain(const Scene& scene) {
    // All sorted axes are sorted in one undo step. Axes without members or without a sort order
    // are passed over, by the same test that enables the command.
    change(scene, grid::UndoText::Sort, [&](grid::Editor& edit) {
        for (const AxisId id : grid::allAxes)
            if (isSorted(axis(scene, id))) edit.sortAgain(id);
        return grid::Outcome::Done;
    });
}
ActionState canSortAgain(const Scene& scene) {
    return std::ranges::any_of(grid::allAxes, [&](AxisId id) { return isSorted(axis(scene, id)); });
}

// ---- Hiding

formats::FormatEditor formatEditor(const Scene& scene) {
    return {scene.report.grid(), scene.report.formats()};
}
void hideSelected(const Scene& scene) {
    // Has to come before the clearing, since it reads the selection.
    formatEditor(scene).hide(scene.page.selection().members());
    scene.page.selection().clear();  // the next command would delete or calculate with what nobody sees
}
void hideUnselected(const Scene& scene) {
    formatEditor(scene).hideOthers(scene.page.selection());
}
ActionState hasSelection(const Scene& scene) {
    return !scene.page.selection().isEmpty();
}
void hideAboveLowest(const Scene& scene) {
    formatEditor(scene).hideAboveLowest();
}
// Needs a Reporter report with at least one group, on any axis, of more than one level; with
// single levels there is nothing above the lowest.
ActionState canHideAboveLowest(const Scene& scene) {
    const auto isOutline = [](const grid::Group& group) { return group.levelCount() > 1; };
    return !isExplorer(scene) && std::ranges::any_of(grid::allAxes, [&](AxisId id) {
        return std::ranges::any_of(axis(scene, id).content().blocks,
                                   [&](const grid::Block& block) { return std::ranges::any_of(block, isOutline); });
    });
}
void unhide(const Scene& scene) {
    formatEditor(scene).unhideAll();
}
ActionState hasHidden(const Scene& scene) {
    return std::ranges::any_of(grid::allAxes, [&](AxisId id) { return axis(scene, id).hasHidden(); });
}

// ---- Zero suppression and 80/20

constexpr std::size_t wordFor(Directions directions) {
    // Turns a direction into an index by its distance from Both: Both gives 0, the next enumerator
    // 1. The captions must therefore stand in the order of the enumerators, and a value before
    // Both would wrap round to a huge index.
    return static_cast<std::size_t>(directions) - static_cast<std::size_t>(Directions::Both);
}

template <Directions directions>
void suppress(const Scene& scene) {
    // Read before the change because it decides both the undo text and the new value. Choosing the
    // ticked direction switches suppression off; choosing another replaces it, so with Rows on,
    // Both leads to Both and not to None.
    const bool isOn = scene.report.grid().settings().suppress == directions;
    changeSettings(scene, isOn ? grid::UndoText::ClearZeroSuppression : grid::UndoText::ZeroSuppression,
                   [&](grid::Settings& settings) { settings.suppress = isOn ? Directions::None : directions; });
}
template <Directions directions>
ActionState suppresses(const Scene& scene) {
    return named(ticked(scene.report.grid().settings().suppress == directions),
                 words(scene).suppressions[wordFor(directions)]);
}

template <Directions directions>
void showShares(const Scene& scene) {
    changeSettings(scene, grid::UndoText::Shares, [](grid::Settings& settings) {
        // Toggles as suppress does: the same direction again means None, another one takes its
        // place.
        settings.shares = settings.shares == directions ? Directions::None : directions;
    });
}
template <Directions directions>
ActionState showsShares(const Scene& scene) {
    // Shares need an Explorer report without nesting: at most one level on every axis, as read at
    // position 0. An empty axis doesn't stand in the way if it reports no levels. The tick is
    // independent of this and can show on a disabled command.
    const bool canShow = isExplorer(scene) && std::ranges::all_of(grid::allAxes, [&](AxisId id) {
                             return axis(scene, id).levels(0, grid::List::Actual) <= 1;
                         });
    return named(ticked(scene.report.grid().settings().shares == directions, canShow),
                 words(scene).suppressions[wordFor(directions)]);
}

// ---- Summaries

constexpr std::uint8_t summaryBits[] = {grid::Settings::OnRows, grid::Settings::OnColumns, grid::Settings::OnLayers};

bool hasSummary(const Scene& scene, AxisId id) {
    // The bits are looked up by the number of the axis, so summaryBits has to keep the order of
    // AxisId.
    return scene.report.grid().settings().showSummary & summaryBits[static_cast<std::size_t>(id)];
}
// A chart may leave out the totals that a crosstab beside it shows.
std::optional<bool> ownSummary(const Scene& scene, AxisId id) {
    // Empty means that no display is active or that the active one has no say of its own; the
    // grid's setting then decides alone.
    const page::Frame* active = scene.page.active();
    return active != nullptr ? active->showsTotals(id) : std::nullopt;
}
// Totals are seen only if both the grid and the display want them. A display with a setting of its
// own is switched by itself, so that turning totals off in a chart leaves them in the crosstab
// beside it; otherwise the grid's setting is flipped.
template <AxisId id>
void toggleSummary(const Scene& scene) {
    if (const std::optional<bool> own = ownSummary(scene, id)) {
        grid::Change change(scene.report.grid(), grid::UndoText::ShowSummaries);
        // On unless totals are seen now. If the display wants them but the grid has none, the
        // result is on, and the next line switches the grid on too. If both have them, only the
        // display is switched off.
        const bool isOn = !*own || !hasSummary(scene, id);
        if (isOn && !hasSummary(scene, id)) scene.report.grid().edit().showSummary(id, true);
        // There is an active display here, because ownSummary gives a value only from one.
        scene.page.active()->showTotals(id, isOn);
        return change.done();
    }
    change(scene, grid::UndoText::ShowSummaries,
           [&](grid::Editor& edit) { return edit.showSummary(id, !hasSummary(scene, id)); });
}
template <AxisId id>
ActionState showsSummary(const Scene& scene) {
    // A display without a setting of its own counts as willing, so the grid's bit alone decides.
    const bool isShown = hasSummary(scene, id) && ownSummary(scene, id).value_or(true);
    return named(ticked(isShown, isExplorer(scene) && axis(scene, id).count() > 0),
                 words(scene).menu[static_cast<std::size_t>(id)]);
}

// The level of headings that is current, and whether its summaries are hidden.
struct CurrentLevel {
    grid::Place place{};
    bool isHidden = false;
};
// Gives a level only in an Explorer report with a single current heading on rows or columns. A
// cell yields two places and so has no level, and neither has a position that belongs to no group.
std::optional<CurrentLevel> currentLevel(const Scene& scene) {
    const std::vector<grid::Place> places = currentPlaces(scene);
    if (!isExplorer(scene) || places.size() != 1 || places[0].axis == AxisId::Layers) return {};
    const grid::Axis& on = axis(scene, places[0].axis);
    const grid::Axis::Home home = on.home(places[0].position, places[0].level);
    if (!home) return {};
    // Place counts levels across the nested groups, while a group's list starts at its own
    // innermost level. With place level 3 and innermost level 1, entry 2 is meant.
    const std::size_t level = places[0].level - on.innermostLevel(home.block, home.group);
    const auto& levels = on.group(home).levels;
    // The group's list may be shorter than its levels; a level without an entry counts as not
    // hidden.
    return CurrentLevel{places[0], level < levels.size() && levels[level].summaryHidden};
}
void toggleLevelSummary(const Scene& scene) {
    const auto level = currentLevel(scene);
    if (!level) return;
    change(scene, grid::UndoText::ShowSummaries, [&](grid::Editor& edit) {
        // The last argument is whether to show, so passing isHidden turns the present state round.
        return edit.showSummary(level->place.axis, level->place.level, level->isHidden);
    });
}
ActionState showsLevelSummary(const Scene& scene) {
    const auto level = currentLevel(scene);
    ActionState state(level.has_value());
    // The caption says what the command will do, in place of a tick. Without a current level it
    // reads "Hide" and is disabled.
    state.caption = level && level->isHidden ? "Show &Summaries at this Level" : "Hide &Summaries at this Level";
    return state;
}

// ---- Values as

template <ValueMode mode>
void showValuesAs(const Scene& scene) {
    // Not a toggle: choosing the present mode leaves the settings equal, and changeSettings then
    // makes no undo step.
    changeSettings(scene, grid::UndoText::ShowValuesAs, [](grid::Settings& settings) { settings.valueMode = mode; });
}
template <ValueMode mode>
ActionState showsValuesAs(const Scene& scene) {
    // Must keep the order of the shares in AxisWords, because the place found here is the index
    // there: ColumnTotal is at 1 and takes the caption at 1. Values isn't listed and so gets no
    // caption here. Within this function the name hides the function named.
    constexpr ValueMode named[] = {ValueMode::RowTotal,    ValueMode::ColumnTotal,    ValueMode::LayerTotal,
                                   ValueMode::RowSubtotal, ValueMode::ColumnSubtotal, ValueMode::GrandTotal};
    const auto isNested = [&](AxisId id) { return axis(scene, id).levels(0, grid::List::Actual) > 1; };
    // The axes look crossed but aren't: subtotals down a column come from groups of rows, so they
    // need nested rows, and row subtotals need nested columns.
    const bool canShow = (mode != ValueMode::ColumnSubtotal || isNested(AxisId::Rows)) &&
                         (mode != ValueMode::RowSubtotal || isNested(AxisId::Columns));
    ActionState state = ticked(scene.report.grid().settings().valueMode == mode, canShow);
    const auto* name = std::ranges::find(named, mode);
    if (name != std::end(named)) state.caption = support::text(words(scene).shares[name - named]);
    return state;
}

// ---- Layers

template <int by>
void moveLayer(const Scene& scene) {
    page::LayerStrip strip(scene.page);
    // The sum isn't limited here. At layer 0 a step back asks for -1, so the ends are left to
    // LayerStrip.
    strip.show(strip.layer() + by);
}
ActionState hasOtherLayers(const Scene& scene) {
    return axis(scene, AxisId::Layers).count() > 1;
}

// ---- The report as a whole

std::optional<grid::MemberRef> onlyCalculation(const Scene& scene) {
    // Exactly one selected member, and that a calculated one; anything else gives an empty result,
    // which disables the command and makes overridePrecedence return at once.
    const grid::Selection& selection = scene.page.selection();
    if (selection.count() != 1) return {};
    const grid::MemberRef member = selection.members().front();
    if (axis(scene, member.axis).kind(member.member) != grid::MemberKind::Calculated) return {};
    return member;
}
void overridePrecedence(const Scene& scene) {
    const auto member = onlyCalculation(scene);
    if (!member) return;
    const bool isRaised = axis(scene, member->axis).own(member->member).precedence;
    change(scene, grid::UndoText::Precedence,
           [&](grid::Editor& edit) { return edit.setPrecedence(*member, !isRaised); });
}
ActionState overridesPrecedence(const Scene& scene) {
    const auto member = onlyCalculation(scene);
    return ticked(member && axis(scene, member->axis).own(member->member).precedence, member.has_value());
}

grid::Mode otherMode(const Scene& scene) {
    return isExplorer(scene) ? grid::Mode::Reporter : grid::Mode::Explorer;
}
void changeMode(const Scene& scene) {
    scene.report.setMode(otherMode(scene));
}
ActionState canChangeMode(const Scene& scene) {
    // Asks about the mode that would be switched to, and the caption names that mode too.
    return named(scene.report.canSetMode(otherMode(scene)),
                 isExplorer(scene) ? TextId::ChangeToReporter : TextId::ChangeToExplorer);
}

void getDataNow(const Scene& scene) {
    scene.report.grid().fetchNow();
}
// Fetching by hand is offered only while automatic fetching is off.
ActionState waitsForData(const Scene& scene) {
    return !scene.report.grid().settings().automaticData;
}
void getDataAutomatically(const Scene& scene) {
    changeSettings(scene, grid::UndoText::None, [](grid::Settings& settings) { settings.automaticData ^= true; });
}
ActionState getsDataAutomatically(const Scene& scene) {
    // Switching needs members on both rows and columns; the tick shows the setting even while that
    // is not so.
    return ticked(scene.report.grid().settings().automaticData,
                  axis(scene, AxisId::Rows).count() > 0 && axis(scene, AxisId::Columns).count() > 0);
}

constexpr AxisId Rows = AxisId::Rows, Columns = AxisId::Columns, Layers = AxisId::Layers;
// The function that acts and the one that tells its state must have the same template arguments in
// a row, or the tick and caption would speak of another setting than the one changed.
constexpr Action all[] = {
    {DrillDown, drill<true>, canDrill<true>},
    {DrillUp, drill<false>, canDrill<false>},
    {SwapRowsAndColumns, swap<Rows, Columns>, canSwap<Rows, Columns, 0>},
    {SwapRowsAndLayers, swap<Rows, Layers>, canSwap<Rows, Layers, 1>},
    {SwapColumnsAndLayers, swap<Columns, Layers>, canSwap<Columns, Layers, 2>},
    {SortAgain, sortAgain, canSortAgain},
    {HideSelected, hideSelected, hasSelection},
    {HideUnselected, hideUnselected, hasSelection},
    {HideAboveLowest, hideAboveLowest, canHideAboveLowest},
    {Unhide, unhide, hasHidden},
    {SuppressBoth, suppress<Directions::Both>, suppresses<Directions::Both>},
    {SuppressRows, suppress<Directions::Rows>, suppresses<Directions::Rows>},
    {SuppressColumns, suppress<Directions::Columns>, suppresses<Directions::Columns>},
    {SharesOfBoth, showShares<Directions::Both>, showsShares<Directions::Both>},
    {SharesOfRows, showShares<Directions::Rows>, showsShares<Directions::Rows>},
    {SharesOfColumns, showShares<Directions::Columns>, showsShares<Directions::Columns>},
    {SummaryOfRows, toggleSummary<Rows>, showsSummary<Rows>},
    {SummaryOfColumns, toggleSummary<Columns>, showsSummary<Columns>},
    {SummaryOfLayers, toggleSummary<Layers>, showsSummary<Layers>},
    {SummariesAtLevel, toggleLevelSummary, showsLevelSummary},
    {ShowValues, showValuesAs<ValueMode::Values>, showsValuesAs<ValueMode::Values>},
    {ShowRowTotals, showValuesAs<ValueMode::RowTotal>, showsValuesAs<ValueMode::RowTotal>},
    {ShowColumnTotals, showValuesAs<ValueMode::ColumnTotal>, showsValuesAs<ValueMode::ColumnTotal>},
    {ShowLayerTotals, showValuesAs<ValueMode::LayerTotal>, showsValuesAs<ValueMode::LayerTotal>},
    {ShowGrandTotals, showValuesAs<ValueMode::GrandTotal>, showsValuesAs<ValueMode::GrandTotal>},
    {ShowRowSubtotals, showValuesAs<ValueMode::RowSubtotal>, showsValuesAs<ValueMode::RowSubtotal>},
    {ShowColumnSubtotals, showValuesAs<ValueMode::ColumnSubtotal>, showsValuesAs<ValueMode::ColumnSubtotal>},
    {PreviousLayer, moveLayer<-1>, hasOtherLayers},
    {NextLayer, moveLayer<1>, hasOtherLayers},
    {OverridePrecedence, overridePrecedence, overridesPrecedence},
    {ChangeMode, changeMode, canChangeMode},
    {GetDataNow, getDataNow, waitsForData},
    {GetDataAutomatically, getDataAutomatically, getsDataAutomatically},
};

}  // namespace

std::span<const Action> exploreActions() {
    return all;
}

}  // namespace actions
