/*
 * Folds values into running totals, decides how a measure's rollup goes together with its time
 * state, and sorts lists of values with their old positions and ties. Totals and ranking work on
 * unpacked numbers and rely on the same compare, which also orders the states that are no numbers.
 */
#include "dataserver/util/summary.h"

#include <algorithm>
#include <numeric>
#include <vector>

#include "dataserver/util/arithmetic.h"

namespace qmds {
namespace {

bool isOneOf(std::uint16_t kind, std::uint16_t first, std::uint16_t last) {
    return first <= kind && kind <= last;
}

// Expects two present numbers; add deals with the other states before it calls this. On a tie the
// extremes keep the total.
Number fold(RollupKind kind, const Number& total, const Number& value) {
    switch (kind) {
        case RollupKind::Minimum:
        case RollupKind::All:
            return compare(value, total) < 0 ? value : total;
        case RollupKind::Maximum:
        case RollupKind::Any:
            return compare(value, total) > 0 ? value : total;
        case RollupKind::CategoryCount:
            return value;
        default:
            return add(total, value);
    }
}

}  // namespace

bool Summary::add(const Number& value) {
    if (isMissing(value.state)) return false;
    // The value itself is the result when the total is missing, or when its state is at least as
    // high as the total's and one of them is no number.
    Number next = value;
    if (value.present() && total_.present())
        next = fold(kind_, total_, value);
    else if (!isMissing(total_.state) && total_.state > value.state)
        next = total_;
    // A total that holds a missing value counted as zero says so.
    next.flags = (total_.flags | value.flags) & ValueFromMissing;
    // A new flag counts as a change too: adding a zero that came from a missing value leaves the
    // sum alone but returns true.
    const bool changed = compare(next, total_) != 0 || next.flags != total_.flags;
    total_ = next;
    return changed;
}

bool isRollupKind(std::uint16_t kind) {
    return isOneOf(kind, 0, 6) || isOneOf(kind, 10, 15) ||
           kind == static_cast<std::uint16_t>(RollupKind::CategoryCount);
}

// `same` turns false only where time folds by another kind than the measure: time state Sum with
// rollup Average gives Sum and false.
std::optional<TimeRollup> timeRollup(std::uint16_t timeState, std::uint16_t rollup) {
    const auto state = static_cast<RollupKind>(timeState);
    const auto kind = static_cast<RollupKind>(rollup);
    const auto when = [](bool allowed, RollupKind result, bool same = true) {
        return allowed ? std::optional<TimeRollup>({result, same}) : std::nullopt;
    };
    // Must come before the switch, whose period cases accept any rollup and would let
    // CategoryCount through.
    if (kind == RollupKind::CategoryCount) return when(state == kind || state == RollupKind::LikeMeasure, kind);
    switch (state) {
        case RollupKind::None:
            // A time state of None still lets a Sum measure sum along time, as the result is the
            // measure's kind.
            return when(kind == RollupKind::None || kind == RollupKind::Sum, kind);
        case RollupKind::LikeMeasure:
            return when(true, kind);
        case RollupKind::Sum:
        case RollupKind::Minimum:
        case RollupKind::Maximum:
        case RollupKind::Average:
        case RollupKind::WeightedAverage:
            return when(isOneOf(rollup, 1, 7) || isOneOf(rollup, 10, 15), state, state == kind);
        case RollupKind::FirstPeriod:
        case RollupKind::LastPeriod:
        case RollupKind::CurrentPeriod:
            return when(true, state);
        default:
            return when(state == kind, state);
    }
}

// Ascending, 5 7 5 becomes 5 5 7 with positions 0 2 1 and ties 0 1 0. With Order::None nothing is
// written, not even positions or ties. Where given, both must be as long as `values`.
void rank(std::span<QmdsValue> values, Order order, std::span<std::uint32_t> positions, std::span<std::uint8_t> ties) {
    if (order == Order::None) return;
    struct Place {
        Number number;
        std::uint32_t position;
    };
    std::vector<Place> places(values.size());
    for (std::uint32_t i = 0; i < places.size(); ++i) places[i] = {unpack(values[i]), i};
    const bool ascending = order == Order::Ascending;
    // Descending order swaps the comparison instead of reversing the result, which would also
    // reverse equal values.
    std::stable_sort(places.begin(), places.end(), [ascending](const Place& a, const Place& b) {
        // What is no number comes last in both orders.
        const bool forwards = ascending || !a.number.present() || !b.number.present();
        const int difference = compare(a.number, b.number);
        return forwards ? difference < 0 : difference > 0;
    });

    // `values` is overwritten from its front while later places still need the old contents, hence
    // the copy.
    const std::vector<QmdsValue> before(values.begin(), values.end());
    for (std::size_t i = 0; i < places.size(); ++i) {
        values[i] = before[places[i].position];
        if (!positions.empty()) positions[i] = places[i].position;
        if (!ties.empty()) ties[i] = i > 0 && compare(places[i - 1].number, places[i].number) == 0;
    }
}

}  // namespace qmds
