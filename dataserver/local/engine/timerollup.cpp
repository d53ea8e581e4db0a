// Measures that behave differently along time than elsewhere: their periods are computed one by one.
#include <algorithm>
#include <utility>

#include "dataserver/local/context.h"
#include "dataserver/local/engine/dispatcher.h"
#include "dataserver/util/arithmetic.h"
#include "dataserver/util/summary.h"

namespace local {
namespace {

using qmds::Number;
using qmds::RollupKind;
using qmds::State;

// value x weight of one period, for an average.
Number weigh(const Number& value, const Number& weight) {
    if (!value.present()) return value;
    if (weight.present()) return qmds::multiply(value, weight);
    return weight.state == State::Missing ? Number::ofInteger(0) : Number::absent(weight.state);
}

Number averageOf(const Number& sum, std::size_t periods) {
    return qmds::divide(sum, Number::ofInteger(static_cast<std::int64_t>(std::max<std::size_t>(periods, 1))));
}

// Whether totals are sums of their parts. What some of a period's rows have then says nothing about the period.
bool addsUp(const MeasureRecord& measure) {
    const auto rollup = static_cast<RollupKind>(measure.rollup);
    return !isCalculatedFromTotals(measure) &&
           (rollup == RollupKind::Sum || rollup == RollupKind::Count || rollup == RollupKind::CountNonZero);
}

}  // namespace

// The sum of the periods is that of all their rows, so an average needs no look at each. Nothing: it isn't so here.
Result<std::optional<Number>> Dispatcher::averageOfRows(const CellRequest& request, std::size_t periods) {
    const MeasureEntry& measure = measureOf(request);
    if (measure.rollup != static_cast<std::uint16_t>(RollupKind::Sum) || isCalculatedFromTotals(measure) ||
        (measure.flags & MissingPeriodsDontCount) || request.currency != 0 || cube_.main.storedAllocations != 0)
        return std::optional<Number>();
    auto query = measures_.rowsOf(request);
    if (!query) return std::optional<Number>();
    const ValueColumn& column = measures_.columnsOf(request.measure).front();
    query->column = column.owner;
    auto total = TRY(rows_->total(*query));
    const Number sum = total.number(Fold::Sum, column.decimals);
    // One period that failed spoils the average, a row that failed may not.
    if (total.failed != 0 && sum.state != NotRead) return std::optional<Number>();
    return std::optional(sum.present() ? averageOf(sum, periods) : sum);
}

// What a measure has in each of many periods, by one pass over the cell's rows. Nothing: it takes more than rows.
Result<std::optional<std::vector<Number>>> Dispatcher::valuesAt(const CellRequest& request, std::size_t time,
                                                                const std::vector<Coordinate>& periods) {
    constexpr std::size_t Many = 24;
    const MeasureEntry& measure = measureOf(request);
    const std::optional<std::vector<Number>> none;
    if (periods.size() < Many || cube_.partitions.size() != 1 || cube_.virtualCube || isCalculatedFromTotals(measure) ||
        cube_.main.storedAllocations != 0 || request.currency != 0 ||
        std::ranges::any_of(periods, &Coordinate::ownRows))
        return none;
    std::vector<std::uint32_t> cell(cube_.dimensions.size());
    for (const Coordinate& one : request.coordinates) {
        if (one.dimension == time || one.id() == cube_.dimensions[one.dimension].root) continue;
        if (std::exchange(cell[one.dimension], one.id()) != 0) return none;
    }
    CellGroup group;
    group.partition = cube_.partitions[0].number;
    group.dimensions = cell.size();
    for (const Coordinate& period : periods) {
        cell[time] = period.id();
        group.categories.insert(group.categories.end(), cell.begin(), cell.end());
    }
    std::vector<ValueParts> parts(periods.size());
    const auto& columns = measures_.columnsOf(request.measure);
    for (std::size_t column = 0; column < columns.size(); ++column) {
        group.column = columns[column].owner;
        group.fold = foldOf(columns[column]);
        TRY(rows_->totals(group));
        for (std::size_t i = 0; i < parts.size(); ++i)
            parts[i][column] = group.totals[i].number(group.fold, columns[column].decimals);
    }
    std::vector<Number> values;
    for (const ValueParts& one : parts) values.push_back(measures_.finish(measure, one));
    return values;
}

namespace {

// What periods add up to along time.
class PeriodTotal {
  public:
    PeriodTotal(const MeasureRecord& measure, RollupKind kind)
        : measure_(measure), kind_(kind), total_(kind < RollupKind::Average ? kind : RollupKind::Sum) {}

    bool isWeighted() const { return kind_ == RollupKind::WeightedAverage; }
    bool isMissing() const { return total_.number().state == State::Missing || total_.number().state == NotRead; }

    // `counts`: as one of the periods that an average is over.
    void add(const Number& value, bool counts) {
        total_.add(value);
        counted_ += counts;
    }
    void addWeighted(const Number& value, const Number& weight) {
        total_.add(weigh(value, weight));
        weights_.add(weight);
    }

    Number number() const {
        const Number& total = total_.number();
        if (!total.present() || kind_ < RollupKind::Average) return total;
        if (!isWeighted()) return averageOf(total, counted_);
        const Number& weights = weights_.number();
        if (weights.present()) return qmds::divide(total, weights);
        const bool isZero = weights.state == State::Missing && !(measure_.flags & qmds::FlagMissing);
        return Number::absent(isZero ? State::DivisionByZero : weights.state);
    }

  private:
    const MeasureRecord& measure_;
    RollupKind kind_;
    qmds::Summary total_, weights_{RollupKind::Sum};
    std::size_t counted_ = 0;
};

}  // namespace

Result<Number> Dispatcher::overPeriods(const CellRequest& request, std::size_t time, RollupKind kind) {
    auto found = TRY(periods_.of(request, time, Periods::Use::Values));
    const Periods::Found& periods = *found;
    if (kind == RollupKind::Average) {
        auto quick = TRY(averageOfRows(request, periods.leaves.size()));
        if (quick) return *quick;
    }
    auto known = TRY(valuesAt(request, time, periods.leaves));

    const MeasureEntry& measure = measureOf(request);
    PeriodTotal total(measure, kind);
    CellRequest cell = request;
    std::erase_if(cell.coordinates, [time](const Coordinate& one) { return one.dimension == time; });
    cell.coordinates.emplace_back();
    const bool partial = addsUp(measure);
    const bool extreme = kind == RollupKind::Minimum || kind == RollupKind::Maximum;
    // Sums take each row once. All else needs the whole value of a period, with the rows that removed ones left to it.
    const bool byRows = partial && !extreme && !total.isWeighted();
    const auto add = [&](const Coordinate& period, const Number* its, bool isLeaf) -> Result<> {
        cell.coordinates.back() = period;
        if (isLeaf && !byRows) cell.coordinates.back().ownRows = false;
        auto value = TRY(its ? *its : compute(cell, false));
        const bool passedOver = !isLeaf || (measure.flags & MissingPeriodsDontCount);
        bool isNothing = value.state == State::Missing;
        // A calculation over nothing but missing values is none of a period that only other cells have rows for.
        if (!isNothing && !isLeaf && (value.flags & qmds::ValueFromMissing)) isNothing = !TRY(hasStoredValues(cell));
        // What removed periods left to it is added by itself, but makes it count as a period.
        if (isNothing && isLeaf && cell.coordinates.back().ownRows) {
            cell.coordinates.back().ownRows = false;
            isNothing = TRY(compute(cell, false)).state == State::Missing;
        }
        if (isNothing && passedOver) return {};
        if (!total.isWeighted()) {
            total.add(value, isLeaf || !partial);
            return {};
        }
        CellRequest other = cell;
        other.measure = cube_.measures.indexOf(measure.weight());
        other.currency = 0;
        if (other.measure == cube_.measures.size()) return fail(Error::NotFound, Location::Measure, measure.weight());
        auto weight = TRY(compute(other, false));
        total.addWeighted(value, weight);
        return {};
    };
    for (std::size_t i = 0; i < periods.leaves.size(); ++i)
        TRY(add(periods.leaves[i], known ? &(*known)[i] : nullptr, true));
    // dispatcher.h tells what becomes of rows that belong to no single period.
    if (!partial || !extreme || total.isMissing())
        for (const Coordinate& period : periods.summaries)
            if (byRows || !periods.ofLeaves.contains(period.id())) TRY(add(period, nullptr, false));
    return total.number();
}

}  // namespace local
