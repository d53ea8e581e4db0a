#include "dataserver/local/engine/dispatcher.h"

#include <algorithm>

#include "dataserver/local/context.h"
#include "dataserver/util/arithmetic.h"
#include "dataserver/util/summary.h"

namespace local {
namespace {

using qmds::Number;
using qmds::RollupKind;
using qmds::State;

RollupKind rollupOf(const MeasureRecord& measure) {
    return static_cast<RollupKind>(measure.rollup);
}

bool isVariance(RollupKind rollup) {
    return rollup >= RollupKind::SampleVariance && rollup <= RollupKind::PopulationDeviation;
}

// Which calculated category comes first when nobody has said so: by what kind of calculation it is.
std::uint32_t orderOfKind(std::uint32_t kind) {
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

// Without any rows a cube may have cells that were stored one by one.
bool holdsSingleCells(const CubeConnection& cube) {
    return cube.partitions.empty() && !cube.virtualCube;
}

// From the sums of values and squares. Integers are exact, so that equal values have no variance.
Number variance(const Number& sum, const Number& count, const Number& squares, std::int64_t divisor) {
    if (divisor <= 0) return Number::absent(State::DivisionByZero);
    const auto rows = static_cast<double>(count.integer);
    double spread;
    constexpr std::int64_t MostExact = std::int64_t{1} << 62;
    if (qmds::integers(sum, squares) && squares.decimals == 2 * sum.decimals && std::abs(sum.integer) < MostExact) {
        const __int128 exact =
            static_cast<__int128>(squares.integer) * count.integer - static_cast<__int128>(sum.integer) * sum.integer;
        spread = static_cast<double>(exact) / qmds::powerOfTen(squares.decimals);
    } else {
        spread = std::max(squares.toDouble() * rows - sum.toDouble() * sum.toDouble(), 0.0);
    }
    return qmds::realResult(spread / rows / static_cast<double>(divisor));
}

}  // namespace

bool needsDetails(const MeasureRecord& measure) {
    const RollupKind rollup = rollupOf(measure);
    return rollup == RollupKind::Average || isVariance(rollup) || rollup == RollupKind::CategoryCount ||
           (measure.flags & qmds::FlagRollupBefore) != 0;
}

Fold foldOf(const ValueColumn& column) {
    if (column.rollup == RollupKind::Minimum) return Fold::Smallest;
    return column.rollup == RollupKind::Maximum ? Fold::Largest : Fold::Sum;
}

bool Dispatcher::isPlain(std::size_t place) const {
    const MeasureEntry& measure = cube_.measures[place];
    if (holdsSingleCells(cube_) || isCalculatedFromTotals(measure) || rollupOf(measure) == RollupKind::CategoryCount ||
        cube_.main.storedAllocations != 0 ||
        (measure.displayCurrency != 0 && measure.displayCurrency != cube_.main.defaultCurrency))
        return false;
    return !timeDimension(cube_) || isAlikeInTime(measure);
}

const MeasureEntry& Dispatcher::measureOf(const CellRequest& request) const {
    return cube_.measures[request.measure];
}

const Coordinate* Dispatcher::governing(const CellRequest& request) const {
    const auto& order = cube_.state<CalculationOrder>().categories;
    const Coordinate* first = nullptr;
    std::uint32_t best = 0;
    for (const Coordinate& one : request.coordinates) {
        if (!one.isCalculated()) continue;
        const auto listed = std::ranges::find(order, one.id());
        const std::uint32_t place = listed != order.end() ? static_cast<std::uint32_t>(listed - order.begin())
                                                          : orderOfKind(one.category.firstPeriod);
        if (first && place >= best) continue;
        first = &one;
        best = place;
    }
    return first;
}

void Dispatcher::forget() {
    programs_.clear();
    periods_.clear();
    meanRates_.clear();
    periodsWithRows_.reset();
    columns_.clear();
    calculated_.clear();
}

Result<> Dispatcher::collect(const CellRequest& request, std::vector<RowQuery>& wanted) {
    wanted_ = &wanted;
    auto computed = compute(request);
    wanted_ = nullptr;
    calculated_.clear();
    return computed ? Result<>() : failed(computed);
}

Result<Number> Dispatcher::compute(CellRequest request, bool alongTime) {
    auto ready = prepare(cube_, request);
    if (!ready) return failed(ready);
    if (!*ready) return Number::absent(State::Missing);
    if (const Coordinate* calculated = governing(request)) return calculatedCategory(request, *calculated);

    const MeasureEntry& measure = measureOf(request);
    const auto time = timeDimension(cube_);
    const Coordinate* const period = time ? request.on(*time) : nullptr;
    if (alongTime && time && !(period && period->ownRows)) {
        const auto rollup = qmds::timeRollup(measure.timeRollup, measure.rollup);
        if (!rollup && !isCalculatedFromTotals(measure))
            return fail(Error::InvalidTimeRollup, Location::Query, measure.id);
        if (rollup && rollup->kind >= RollupKind::FirstPeriod && rollup->kind <= RollupKind::CurrentPeriod) {
            auto replaced = replacePeriod(request, *time, rollup->kind);
            if (!replaced) return failed(replaced);
            return *replaced ? compute(std::move(request), false) : Number::absent(State::Missing);
        }
        if (rollup && !rollup->same) return overPeriods(request, *time, rollup->kind);
    }
    if (isCalculatedFromTotals(measure)) return calculatedMeasure(request);
    auto parts = converted(request);
    if (!parts) return failed(parts);
    const Number value = finish(measure, *parts);
    if (rollupOf(measure) != RollupKind::None || value.state != State::Missing) return value;
    auto replaced = replaceByOnlyMembers(request);
    if (!replaced) return failed(replaced);
    return *replaced ? compute(std::move(request), false) : value;
}

const std::vector<ValueColumn>& Dispatcher::columnsOf(std::size_t measure) {
    const auto [place, isNew] = columns_.try_emplace(measure);
    if (isNew) {
        const MeasureEntry& entry = cube_.measures[measure];
        const bool weighted = rollupOf(entry) == RollupKind::WeightedAverage;
        place->second = local::columnsOf(entry, weighted ? cube_.measures.find(entry.weight) : nullptr);
    }
    return place->second;
}

// Everything but the column. Nothing: no row lies at all of the coordinates.
std::optional<RowQuery> Dispatcher::rowsOf(const CellRequest& request) const {
    const MeasureEntry& measure = measureOf(request);
    RowQuery query;
    query.ownRows = rollupOf(measure) == RollupKind::None;
    const bool special =
        std::ranges::any_of(request.coordinates, [](const Coordinate& one) { return one.isSpecial() && !one.isGroup; });
    for (const Coordinate& one : request.coordinates)
        if (one.ownRows && !query.ownRows) query.filedAt = one.id();
    if (cube_.partitions.size() == 1) {
        query.partition = cube_.partitions[0].number;
    } else if (needsDetails(measure) || stored_.isMasked() || query.filedAt != 0) {
        query.partition = RowQuery::AllDetails;
    } else if (!(query.ownRows && special)) {  // such rows are kept in partition 0
        const auto partition = partitionOf(request.coordinates);
        if (!partition) return std::nullopt;
        query.partition = *partition;
    }
    for (const Coordinate& one : request.coordinates)
        // All rows hang below the root.
        if (query.ownRows || one.ownRows || one.id() != cube_.dimensions[one.dimension].root)
            query.categories.push_back(one.id());
    std::ranges::sort(query.categories);
    return query;
}

Result<Dispatcher::Parts> Dispatcher::fromRows(const CellRequest& request) {
    const MeasureEntry& measure = measureOf(request);
    Parts parts;
    parts.fill(Number::absent(State::Missing));
    if (holdsSingleCells(cube_) && !wanted_) {
        std::vector<std::uint32_t> ids{measure.id};
        for (const Coordinate& one : request.coordinates) ids.push_back(one.id());
        auto cell = stored_.cell(std::move(ids));
        if (!cell) return failed(cell);
        parts[0] = *cell;
        // Where nothing is, there are no categories to count.
        if (rollupOf(measure) == RollupKind::CategoryCount && cell->state == State::Missing)
            parts[0] = Number::ofInteger(0);
        return parts;
    }
    auto rows = rowsOf(request);
    if (!rows) return parts;
    RowQuery& query = *rows;
    const auto& columns = columnsOf(request.measure);
    for (std::size_t i = 0; i < columns.size() && i < parts.size(); ++i) {
        query.column = columns[i].owner;
        query.fold = foldOf(columns[i]);
        if (rollupOf(measure) == RollupKind::CategoryCount) {
            if (wanted_) continue;
            auto count = stored_.countCategories(query);
            if (!count) return failed(count);
            const auto failed = static_cast<State>(count->failed);
            parts[i] = failed == State::Zero ? Number::ofInteger(static_cast<std::int64_t>(count->rows))
                                             : Number::absent(failed);
            continue;
        }
        if (wanted_) {
            wanted_->push_back(query);
            continue;
        }
        auto total = stored_.total(query);
        if (!total) return failed(total);
        parts[i] = total->number(query.fold, columns[i].decimals);
    }
    return parts;
}

void Dispatcher::addParts(const MeasureRecord& measure, Parts& total, const Parts& more) const {
    for (std::size_t i = 0; i < total.size(); ++i) {
        const bool extreme = i == 0 && (rollupOf(measure) < RollupKind::Average);
        qmds::Summary summary(extreme ? rollupOf(measure) : RollupKind::Sum);
        summary.add(total[i]);
        summary.add(more[i]);
        total[i] = summary.number();
    }
}

Number Dispatcher::finish(const MeasureRecord& measure, const Parts& parts) const {
    const RollupKind rollup = rollupOf(measure);
    const auto& [value, count, squares] = parts;
    if (rollup < RollupKind::Average || rollup > RollupKind::PopulationDeviation || !value.present()) return value;
    if (holdsSingleCells(cube_)) return value;  // it was stored as a whole
    if (!count.present()) return Number::absent(count.state);
    if (!isVariance(rollup)) return qmds::divide(value, count);
    if (!squares.present()) return Number::absent(squares.state);
    const bool sample = rollup == RollupKind::SampleVariance || rollup == RollupKind::SampleDeviation;
    const Number result = variance(value, count, squares, count.integer - sample);
    const bool deviation = rollup == RollupKind::SampleDeviation || rollup == RollupKind::PopulationDeviation;
    return deviation && result.present() ? Number::ofReal(std::sqrt(result.real)) : result;
}

}  // namespace local
