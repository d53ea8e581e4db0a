/*
 * Settles in a fixed order how a cell is computed. compute() has the request prepared, gives way
 * to a calculated category, then to the measure's rule along time, then to a calculated measure,
 * and only what is left is read from stored rows, converted if need be, and finished by the
 * measure. Where a step puts another cell in place of this one, compute() calls itself once more
 * with the time step switched off. collect() takes the same path just to note queries, and
 * forget() drops what earlier cells left behind.
 */
#include "dataserver/local/engine/dispatcher.h"

#include <algorithm>

#include "dataserver/local/context.h"
#include "dataserver/util/summary.h"

namespace local {
namespace {

using qmds::Number;
using qmds::RollupKind;
using qmds::State;

// Which calculated category comes first when nobody has said so: by what kind of calculation it is. This
// driver writes only the kinds of CalculationClass (build/compiler.h); cubes made elsewhere have the others, too.
std::uint32_t orderOfKind(std::uint32_t kind) {
    // The results share one scale with the positions in the client's list, and governing() takes
    // the smallest. A category listed at position 3 thus comes before an unlisted one of kind 64,
    // which stands at 200.
    switch (kind) {
        case 64:
        case 128:
        case 256:
            return 200;
        case 8:
        case 16:
        case 1024:
        case 2048:
        case 8192:
        case 16384:
            return 300;
        case 32:
        case 4096:
            return 400;
        case 512:
            return 500;
        default:
            return 0;
    }
}

}  // namespace

const MeasureEntry& Dispatcher::measureOf(const CellRequest& request) const {
    return cube_.measures[request.measure];
}

// The result points into the request's own coordinates, so it holds only as long as these stay as
// they are.
const Coordinate* Dispatcher::governing(const CellRequest& request) const {
    const auto& order = cube_.state<CalculationOrder>().categories;
    const Coordinate* first = nullptr;
    std::uint32_t best = 0;
    for (const Coordinate& one : request.coordinates) {
        if (!one.isCalculated()) continue;
        const auto listed = std::ranges::find(order, one.id());
        const std::uint32_t place = listed != order.end() ? static_cast<std::uint32_t>(listed - order.begin())
                                                          : orderOfKind(one.category.calculationClass());
        // On a tie the earlier coordinate stays. The test of first is needed because best means
        // nothing until one has been found.
        if (first && place >= best) continue;
        first = &one;
        best = place;
    }
    return first;
}

void Dispatcher::forget() {
    programs_.clear();
    periods_.forget();
    conversion_.forget();
    measures_.forget();
    // These results were computed with the programs dropped above, so they have to go together.
    calculated_.clear();
}

Result<> Dispatcher::collect(const CellRequest& request, std::vector<RowQuery>& wanted) {
    NotedRows rows(wanted);
    auto computed = compute(request, rows);
    return computed ? Result<>() : failed(computed);
}

Result<Number> Dispatcher::compute(CellRequest request, bool alongTime) {
    auto ready = TRY(prepare(cube_, request));
    if (!ready) return Number::absent(State::Missing);
    if (const Coordinate* calculated = governing(request)) return calculatedCategory(request, *calculated);

    const MeasureEntry& measure = measureOf(request);
    const auto time = timeDimension(cube_);
    const Coordinate* const period = time ? request.on(*time) : nullptr;
    if (alongTime && time && !(period && period->ownRows)) {
        const auto rollup = qmds::timeRollup(measure.timeRollup, measure.rollup);
        if (!rollup && !isCalculatedFromTotals(measure))
            return fail(Error::InvalidTimeRollup, Location::Query, measure.id);
        // The comparison relies on the period kinds lying side by side in RollupKind.
        if (rollup && rollup->kind >= RollupKind::FirstPeriod && rollup->kind <= RollupKind::CurrentPeriod) {
            auto replaced = TRY(periods_.replace(request, *time, rollup->kind));
            // The time step is off in the second call, or the period just chosen would be replaced
            // again.
            return replaced ? compute(std::move(request), false) : Number::absent(State::Missing);
        }
        if (rollup && !rollup->same) return overPeriods(request, *time, rollup->kind);
    }
    // This comes after the time step, so a calculated measure with a time rule of its own is
    // evaluated for the periods and not once for their total.
    if (isCalculatedFromTotals(measure)) return calculatedMeasure(request);
    CellRequest stored = request;
    // Without a currency the parts stay as stored; the request itself keeps its currency for the
    // conversion.
    stored.currency = 0;
    auto parts = conversion_.concerns(request)
                     ? conversion_.parts(request, [this](const CellRequest& period) { return allocated(period); })
                     : allocated(stored);
    if (!parts) return failed(parts);
    const Number value = measures_.finish(measure, *parts);
    const bool isMissing = value.state == State::Missing || value.state == NotRead;
    // Only a measure that isn't rolled up, and has no value here, goes on to look for another cell
    // that can stand in.
    if (measure.rollup != static_cast<std::uint16_t>(RollupKind::None) || !isMissing) return value;
    auto replaced = TRY(replaceByOnlyMembers(request));
    return replaced ? compute(std::move(request), false) : value;
}

}  // namespace local
