/*
 * Turns stored rows into the value of a measure. A measure is read as up to three parts, the
 * value, a count and a sum of squares, each from a column of its own. rowsOf() says which rows a
 * request needs, read() gets a total for each column, and add() joins the parts of several reads.
 * finish() comes last and makes averages, variances and deviations of them; this can't be undone,
 * so parts must be added up before it.
 */
#include "dataserver/local/engine/measurerows.h"

#include <algorithm>
#include <cmath>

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

// Relies on the order of RollupKind: the variances and deviations stand together between these
// two.
bool isVariance(RollupKind rollup) {
    return rollup >= RollupKind::SampleVariance && rollup <= RollupKind::PopulationDeviation;
}

// Without any rows a cube may have cells that were stored one by one.
bool holdsSingleCells(const CubeConnection& cube) {
    return cube.partitions.empty() && !cube.virtualCube;
}

// From the sums of values and squares. Integers are exact, so that equal values have no variance.
Number variance(const Number& sum, const Number& count, const Number& squares, std::int64_t divisor) {
    // Reached by a sample of one row, where the divisor is 1 - 1 = 0.
    if (divisor <= 0) return Number::absent(State::DivisionByZero);
    const auto rows = static_cast<double>(count.integer);
    double spread;
    constexpr std::int64_t MostExact = std::int64_t{1} << 62;
    if (qmds::integers(sum, squares) && squares.decimals == 2 * sum.decimals && std::abs(sum.integer) < MostExact) {
        // Rows times squares less the square of the sum. Values 1 and 3 give 10 * 2 - 4 * 4 = 4;
        // divided by 2 rows and by 2 again that is a variance of 1, or 2 for a sample. Below 2^62
        // the square of the sum fits into 128 bits, and the doubled decimals put both products on
        // one scale.
        const __int128 exact =
            static_cast<__int128>(squares.integer) * count.integer - static_cast<__int128>(sum.integer) * sum.integer;
        spread = static_cast<double>(exact) / qmds::powerOfTen(squares.decimals);
    } else {
        // Rounding can take the difference a little below 0, and a deviation would then have no
        // root.
        spread = std::max(squares.toDouble() * rows - sum.toDouble() * sum.toDouble(), 0.0);
    }
    return qmds::realResult(spread / rows / static_cast<double>(divisor));
}

}  // namespace

// With several partitions, rowsOf() asks for AllDetails for these measures and doesn't look for a
// partition that fits.
bool needsDetails(const MeasureRecord& measure) {
    const RollupKind rollup = rollupOf(measure);
    return rollup == RollupKind::Average || isVariance(rollup) || rollup == RollupKind::CategoryCount ||
           (measure.flags & qmds::FlagRollupBefore) != 0;
}

// Counts and squares are added up like sums; just the two extremes need another fold.
Fold foldOf(const ValueColumn& column) {
    if (column.rollup == RollupKind::Minimum) return Fold::Smallest;
    return column.rollup == RollupKind::Maximum ? Fold::Largest : Fold::Sum;
}

// Missing is not 0: a column without rows keeps this state, and finish() passes it on.
ValueParts missingParts() {
    ValueParts parts;
    parts.fill(Number::absent(State::Missing));
    return parts;
}

bool MeasureRows::isPlain(std::size_t place) const {
    const MeasureEntry& measure = cube_.measures[place];
    // Each of these needs more than a total of rows. A display currency of 0 or the default one is
    // no hindrance.
    if (holdsSingleCells(cube_) || isCalculatedFromTotals(measure) || rollupOf(measure) == RollupKind::CategoryCount ||
        cube_.main.storedAllocations != 0 ||
        (measure.displayCurrency != 0 && measure.displayCurrency != cube_.main.defaultCurrency))
        return false;
    return !timeDimension(cube_) || isAlikeInTime(measure);
}

const std::vector<ValueColumn>& MeasureRows::columnsOf(std::size_t measure) {
    const auto [place, isNew] = columns_.try_emplace(measure);
    if (isNew) {
        const MeasureEntry& entry = cube_.measures[measure];
        // The weight is looked up for weighted averages alone; the other kinds are given none.
        const bool weighted = rollupOf(entry) == RollupKind::WeightedAverage;
        place->second = local::columnsOf(entry, weighted ? cube_.measures.find(entry.weight()) : nullptr);
    }
    return place->second;
}

// Everything but the column. Nothing: no row lies at all of the coordinates.
std::optional<RowQuery> MeasureRows::rowsOf(const CellRequest& request) const {
    const MeasureEntry& measure = cube_.measures[request.measure];
    RowQuery query;
    query.ownRows = rollupOf(measure) == RollupKind::None;
    const bool special =
        std::ranges::any_of(request.coordinates, [](const Coordinate& one) { return one.isSpecial() && !one.isGroup; });
    // If several coordinates ask for their own rows, the last one is kept. A measure that reads
    // its own rows anyway needs no such mark.
    for (const Coordinate& one : request.coordinates)
        if (one.ownRows && !query.ownRows) query.filedAt = one.id();
    // With one partition there is nothing to choose. Otherwise the cases that need details come
    // first, and partitionOf() is asked for the rest.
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
    // Sorted, so that the order of the coordinates makes no difference to the query.
    std::ranges::sort(query.categories);
    return query;
}

Result<ValueParts> MeasureRows::read(const CellRequest& request, RowSource& rows) {
    const MeasureEntry& measure = cube_.measures[request.measure];
    const bool countsCategories = rollupOf(measure) == RollupKind::CategoryCount;
    ValueParts parts = missingParts();
    if (holdsSingleCells(cube_)) {
        // The cell is looked up by the measure and then its coordinates in the order of the
        // request. Its value fills the first part; finish() gives that back unchanged.
        std::vector<std::uint32_t> ids{measure.id};
        for (const Coordinate& one : request.coordinates) ids.push_back(one.id());
        auto cell = TRY(rows.cell(std::move(ids)));
        // Where nothing is, there are no categories to count.
        parts[0] = countsCategories && cell.state == State::Missing ? Number::ofInteger(0) : cell;
        return parts;
    }
    auto query = rowsOf(request);
    // No rows lie there, so all parts stay Missing, which is not an error.
    if (!query) return parts;
    const auto& columns = columnsOf(request.measure);
    for (std::size_t i = 0; i < columns.size() && i < parts.size(); ++i) {
        query->column = columns[i].owner;
        query->fold = foldOf(columns[i]);
        // For a count of categories the number of rows found is the value, and failed holds a
        // state if it isn't 0.
        auto total = TRY(countsCategories ? rows.countCategories(*query) : rows.total(*query));
        if (!countsCategories)
            parts[i] = total.number(query->fold, columns[i].decimals);
        else
            parts[i] = total.failed == 0 ? Number::ofInteger(static_cast<std::int64_t>(total.rows))
                                         : Number::absent(static_cast<State>(total.failed));
    }
    return parts;
}

void MeasureRows::add(const MeasureRecord& measure, ValueParts& total, const ValueParts& more) const {
    for (std::size_t i = 0; i < total.size(); ++i) {
        // The first part follows the measure, so maxima of 5 and 8 give 8. Counts and squares are
        // summed, as are the values of averages: 10 of 2 rows and 20 of 3 become 30 of 5, and
        // finish() gives 6, not the mean of 5 and 6.67.
        const bool extreme = i == 0 && (rollupOf(measure) < RollupKind::Average);
        qmds::Summary summary(extreme ? rollupOf(measure) : RollupKind::Sum);
        summary.add(total[i]);
        summary.add(more[i]);
        total[i] = summary.number();
    }
}

Number MeasureRows::finish(const MeasureRecord& measure, const ValueParts& parts) const {
    const RollupKind rollup = rollupOf(measure);
    const auto& [value, count, squares] = parts;
    // Kinds outside this range have their value in the first part already. An absent value keeps
    // its own state.
    if (rollup < RollupKind::Average || rollup > RollupKind::PopulationDeviation || !value.present()) return value;
    if (holdsSingleCells(cube_)) return value;  // it was stored as a whole
    if (!count.present()) return Number::absent(count.state);
    if (!isVariance(rollup)) return qmds::divide(value, count);
    if (!squares.present()) return Number::absent(squares.state);
    const bool sample = rollup == RollupKind::SampleVariance || rollup == RollupKind::SampleDeviation;
    // sample counts as 1 here: 5 rows are divided by 4 for a sample and by 5 for a population.
    const Number result = variance(value, count, squares, count.integer - sample);
    const bool deviation = rollup == RollupKind::SampleDeviation || rollup == RollupKind::PopulationDeviation;
    return deviation && result.present() ? Number::ofReal(std::sqrt(result.real)) : result;
}

}  // namespace local
