#include "client/grid/refresh.h"

#include <algorithm>

#include "client/grid/gridstate.h"
#include "client/grid/ordering.h"
#include "client/grid/suppression.h"

namespace grid {

namespace {

// Without a second level there are no subtotals: they become totals.
void settleValueMode(GridState& state) {
    ValueMode& mode = state.settings.valueMode;
    if (mode == ValueMode::RowSubtotal && state.axis(AxisId::Columns).mostLevels() < 2) mode = ValueMode::RowTotal;
    if (mode == ValueMode::ColumnSubtotal && state.axis(AxisId::Rows).mostLevels() < 2) mode = ValueMode::ColumnTotal;
}

void settlePlace(GridState& state, AxisId axis) {
    Position& position = state.currentOn(axis).position;
    if (axis == AxisId::Layers) position = std::max(position, 0);  // one layer is always shown
    position = std::min(position, state.axis(axis).count() - 1);
}

bool mustSort(const GridState& state, AxisId id, bool otherValues) {
    const SortSettings& sort = state.axis(id).content().sort;
    if (state.sortAsked[static_cast<std::size_t>(id)]) return true;
    if (sort.by == SortBy::Nothing || !sort.repeats) return false;
    if (state.effects.has(membersOf(id))) return true;
    if (sort.by == SortBy::Label) return state.effects.has(Effect::Order);
    return otherValues || (state.effects & anyMembers);
}

bool isSortedByOrdinals(const GridState& state, AxisId id) {
    const SortSettings& sort = state.axis(id).content().sort;
    return sort.by == SortBy::Value && state.pool.isExpression(sort.decider) &&
           state.calculations->facts(sort.decider).has(ExpressionFacts::HasRank);
}

void sort(GridState& state, AxisId id, bool otherValues) {
    if (!mustSort(state, id, otherValues)) return;
    state.goOn();
    if (isSortedByOrdinals(state, id)) state.ranking.refresh();
    sortAxis(state, id);
    state.calculations->forget();  // running totals in the order before
}

// What ranks and values hide, together on each axis.
void hide(GridState& state) {
    Suppression suppression(state);
    std::array<Suppression::Result, 2> results;
    if (suppression.hasConditions()) results = suppression.run();
    for (const AxisId id : {AxisId::Rows, AxisId::Columns}) {
        Axis& axis = state.axis(id);
        auto& [marks, gathered] = results[static_cast<std::size_t>(id)];
        const std::vector<bool>& ranked = state.ranking.hidden(id);
        if (!ranked.empty()) marks.resize(ranked.size());
        for (std::size_t position = 0; position < ranked.size(); ++position)
            if (ranked[position]) marks[position] |= HideReason::Ranked;
        if (marks.empty() != !axis.marks() || !marks.empty())
            axis.setMarks(marks.empty() ? nullptr : std::make_shared<std::vector<HideReasons>>(std::move(marks)));
        if (gathered != axis.gathered()) axis.setGathered(std::move(gathered));
    }
}

// Calculations and "Other", which may be made of members that came, went or moved.
bool holdsDerived(const GridState& state) {
    return std::ranges::any_of(state.axes, [](const Axis& axis) {
        bool isHolding = axis.gathered() != nullptr;
        axis.forEachCalculated([&](const Axis::Home&) { isHolding = true; });
        return isHolding;
    });
}

}  // namespace

bool refresh(GridState& state) {
    const Effects effects = state.effects;
    state.isDataAsked = false;
    const ValueMode mode = state.settings.valueMode;
    settleValueMode(state);
    // First the layer whose cells decide about order and hiding: others may have been sorted or hidden before it.
    sort(state, AxisId::Layers, false);
    settlePlace(state, AxisId::Layers);
    const bool otherValues = (effects & (Effects(Effect::Filter) | Effect::Values | Effect::Layer)) ||
                             state.currentLayer() != state.layerBefore;
    for (const AxisId id : {AxisId::Rows, AxisId::Columns}) sort(state, id, otherValues);
    if (otherValues || (effects & (anyMembers | Effect::Ranks | Effect::Order | Effect::Conditions))) {
        state.goOn();
        state.ranking.refresh();
    }
    if (otherValues || (effects & (movingMembers | Effect::Conditions)) ||
        (effects.has(Effect::Looks) && state.formats != nullptr)) {
        state.goOn();
        hide(state);
    }
    if (state.formats != nullptr) state.formats->prepare();
    for (const AxisId axis : allAxes) settlePlace(state, axis);
    // Members of Reporter reports may have got others over them, which are part of what their cells are.
    return mode != state.settings.valueMode || (state.mode == Mode::Reporter && (effects & anyMembers)) ||
           ((effects & (anyMembers | Effect::Order | Effect::Conditions)) && holdsDerived(state)) ||
           (effects & (Effects(Effect::Filter) | Effect::Values | Effect::Ranks | Effect::Mode));
}

}  // namespace grid
