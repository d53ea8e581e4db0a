// Cells along time: measures that behave differently there than elsewhere, and amounts of money that each period
// converts at a rate of its own.
#include <algorithm>
#include <cmath>
#include <unordered_set>
#include <utility>

#include "dataserver/local/access/rowmask.h"
#include "dataserver/local/context.h"
#include "dataserver/local/engine/cellpass.h"
#include "dataserver/local/engine/dispatcher.h"
#include "dataserver/local/engine/rollupgroups.h"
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

// The periods that lie at or below all coordinates of the time dimension, each once.
Result<Dispatcher::SharedPeriods> Dispatcher::periodsOf(const CellRequest& request, std::size_t time, Use use) {
    const std::uint32_t measure = use == Use::Order || cube_.main.storedAllocations == 0 ? 0 : measureOf(request).id;
    std::vector<Coordinate> asked;
    std::vector<std::uint32_t> key{measure, static_cast<std::uint32_t>(use)};
    for (const Coordinate& one : request.coordinates) {
        if (one.dimension != time) continue;
        asked.push_back(one);
        key.push_back(one.id());
    }
    SharedPeriods& known = periods_[key];
    if (!known) {
        auto found = findPeriods(measure, asked, use);
        if (!found) return failed(found);
        known = std::make_shared<const Periods>(std::move(*found));
    }
    return known;
}

// `measure` 0: any. One that is known down to some period only ends there, unless those below have values all the same.
Result<Dispatcher::Periods> Dispatcher::findPeriods(std::uint32_t measure, const std::vector<Coordinate>& asked,
                                                    Use use) {
    Periods found;
    if (asked.empty()) return found;
    const auto add = [&](std::vector<Coordinate>& to, const Coordinate& period) -> Result<> {
        for (std::size_t i = 1; i < asked.size(); ++i) {
            auto covered = covers(cube_, asked[i], period);
            if (!covered) return failed(covered);
            if (!*covered) return {};
        }
        to.push_back(period);
        return {};
    };
    std::unordered_set<std::uint32_t> seen;
    auto members = asked[0].isGroup ? membersOf(asked[0]) : std::vector{asked[0].id()};
    if (!members) return failed(members);
    std::vector<std::uint32_t> open(members->rbegin(), members->rend());
    while (!open.empty()) {
        const std::uint32_t id = open.back();
        open.pop_back();
        if (!seen.insert(id).second) continue;
        auto period = coordinateOf(cube_, id);
        if (!period) return failed(period);
        if (period->isCalculated()) continue;
        auto hidden = use == Use::Values ? isLeftOut(period->category) : false;
        if (!hidden) return failed(hidden);
        if (*hidden) continue;
        Result<Below> below = period->isLeaf() || measure == 0 ? Below::Own : valuesBelow(measure, id);
        if (!below) return failed(below);
        if (period->isLeaf() || *below == Below::Missing || (*below == Below::Same && use == Use::Amounts)) {
            LOCAL_TRY(add(found.leaves, *period));
            continue;
        }
        auto children = cube_.links.children(period->category, Link::Main);
        if (!children) return failed(children);
        open.insert(open.end(), children->rbegin(), children->rend());
        Result<bool> filed = *below == Below::Own && use != Use::Order ? hasRows(*period) : false;
        if (!filed) return failed(filed);
        period->ownRows = true;
        if (*filed) LOCAL_TRY(add(found.summaries, *period));
    }
    return found;
}

// What a user may not see is no part of an average, not even as a period without value, and no last period. But where
// hidden rows deny a total, hidden periods do so, too.
Result<bool> Dispatcher::isLeftOut(const CategoryRecord& period) {
    if (cube_.main.format & Format::CheckSelectedRows) return false;
    return hiddenRows(cube_).hides(period);
}

// Whether rows are filed at the period itself.
Result<bool> Dispatcher::hasRows(const Coordinate& period) {
    if (!periodsWithRows_) {
        auto categories = stored_.categoriesWithRows(period.category.dimension);
        if (!categories) return failed(categories);
        periodsWithRows_ = std::move(*categories);
    }
    return std::ranges::binary_search(*periodsWithRows_, period.id());
}

// The sum of the periods is that of all their rows, so an average needs no look at each. Nothing: it isn't so here.
Result<std::optional<Number>> Dispatcher::averageOfRows(const CellRequest& request, std::size_t periods) {
    const MeasureEntry& measure = measureOf(request);
    if (measure.rollup != static_cast<std::uint16_t>(RollupKind::Sum) || isCalculatedFromTotals(measure) ||
        (measure.flags & MissingPeriodsDontCount) || request.currency != 0 || cube_.main.storedAllocations != 0)
        return std::optional<Number>();
    auto query = rowsOf(request);
    if (!query) return std::optional<Number>();
    const ValueColumn& column = columnsOf(request.measure).front();
    query->column = column.owner;
    if (wanted_) {
        wanted_->push_back(std::move(*query));
        return std::optional(Number::absent(State::Missing));
    }
    auto total = stored_.total(*query);
    if (!total) return failed(total);
    // One period that failed spoils the average, a row that failed may not.
    if (total->failed != 0) return std::optional<Number>();
    const Number sum = total->number(Fold::Sum, column.decimals);
    return std::optional(sum.present() ? averageOf(sum, periods) : sum);
}

// What a measure has in each of many periods, by one pass over the cell's rows. Nothing: it takes more than rows.
Result<std::optional<std::vector<Number>>> Dispatcher::valuesAt(const CellRequest& request, std::size_t time,
                                                                const std::vector<Coordinate>& periods) {
    constexpr std::size_t Many = 24;
    const MeasureEntry& measure = measureOf(request);
    const std::optional<std::vector<Number>> none;
    if (periods.size() < Many || cube_.partitions.size() != 1 || cube_.virtualCube || isCalculatedFromTotals(measure) ||
        cube_.main.storedAllocations != 0 || request.currency != 0)
        return none;
    std::vector<std::uint32_t> cell(cube_.dimensions.size());
    for (const Coordinate& one : request.coordinates) {
        if (one.dimension == time || one.id() == cube_.dimensions[one.dimension].root) continue;
        if (std::exchange(cell[one.dimension], one.id()) != 0) return none;
    }
    std::vector<Number> values(periods.size());
    if (wanted_) return values;
    CellGroup group;
    group.partition = cube_.partitions[0].number;
    group.dimensions = cell.size();
    for (const Coordinate& period : periods) {
        cell[time] = period.id();
        group.categories.insert(group.categories.end(), cell.begin(), cell.end());
    }
    CellPass pass(cube_, stored_, [] { return true; });
    std::vector<Parts> parts(periods.size());
    const auto& columns = columnsOf(request.measure);
    for (std::size_t column = 0; column < columns.size(); ++column) {
        group.column = columns[column].owner;
        group.fold = foldOf(columns[column]);
        LOCAL_TRY(pass.run(group));
        for (std::size_t i = 0; i < parts.size(); ++i)
            parts[i][column] = group.totals[i].number(group.fold, columns[column].decimals);
    }
    for (std::size_t i = 0; i < parts.size(); ++i) values[i] = finish(measure, parts[i]);
    return values;
}

namespace {

// What periods add up to along time.
class PeriodTotal {
  public:
    PeriodTotal(const MeasureRecord& measure, RollupKind kind)
        : measure_(measure), kind_(kind), total_(kind < RollupKind::Average ? kind : RollupKind::Sum) {}

    bool isWeighted() const { return kind_ == RollupKind::WeightedAverage; }
    bool isMissing() const { return total_.number().state == State::Missing; }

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
    auto found = periodsOf(request, time, Use::Values);
    if (!found) return failed(found);
    const Periods& periods = **found;
    if (kind == RollupKind::Average) {
        auto quick = averageOfRows(request, periods.leaves.size());
        if (!quick) return failed(quick);
        if (*quick) return **quick;
    }
    auto known = valuesAt(request, time, periods.leaves);
    if (!known) return failed(known);

    const MeasureEntry& measure = measureOf(request);
    PeriodTotal total(measure, kind);
    CellRequest cell = request;
    std::erase_if(cell.coordinates, [time](const Coordinate& one) { return one.dimension == time; });
    cell.coordinates.emplace_back();
    const auto add = [&](const Coordinate& period, const Number* its, bool counts) -> Result<> {
        cell.coordinates.back() = period;
        Result<Number> value = its ? *its : compute(cell, false);
        if (!value) return failed(value);
        const bool passedOver = period.ownRows || (measure.flags & MissingPeriodsDontCount);
        // A calculation over nothing but missing values is none of a period that only other cells have rows for.
        const bool isNothing =
            value->state == State::Missing ||
            (period.ownRows && value->present() && (value->flags & qmds::ValueFromMissing) && qmds::isZero(*value));
        if (isNothing && passedOver && !wanted_) return {};
        if (!total.isWeighted()) {
            total.add(*value, counts);
            return {};
        }
        CellRequest other = cell;
        other.measure = cube_.measures.indexOf(measure.weight);
        other.currency = 0;
        if (other.measure == cube_.measures.size()) return fail(Error::NotFound, Location::Measure, measure.weight);
        auto weight = compute(other, false);
        if (!weight) return failed(weight);
        total.addWeighted(*value, *weight);
        return {};
    };
    for (std::size_t i = 0; i < periods.leaves.size(); ++i)
        LOCAL_TRY(add(periods.leaves[i], *known ? &(**known)[i] : nullptr, true));
    // dispatcher.h tells what becomes of rows that belong to no single period.
    const bool partial = addsUp(measure);
    const bool extreme = kind == RollupKind::Minimum || kind == RollupKind::Maximum;
    if (wanted_ || !partial || !extreme || total.isMissing())
        for (const Coordinate& period : periods.summaries) LOCAL_TRY(add(period, nullptr, !partial));
    return total.number();
}

// Puts the first, last or current period in the place of the one asked for. False: there is none.
Result<bool> Dispatcher::replacePeriod(CellRequest& request, std::size_t time, RollupKind kind) {
    Coordinate* const asked = request.on(time);
    if (!asked) return fail(Error::InvalidTimeRollup, Location::Query);
    if (asked->isLeaf()) return true;
    const CategoryRecord& category = asked->category;
    std::uint32_t period = kind == RollupKind::FirstPeriod  ? category.firstPeriod
                           : kind == RollupKind::LastPeriod ? category.lastPeriod
                                                            : category.currentPeriod;
    bool isKnown = !asked->isGroup && std::ranges::count(request.coordinates, time, &Coordinate::dimension) == 1;
    if (isKnown && period != 0) {
        auto record = cube_.categories.get(period);
        if (!record) return failed(record);
        auto leftOut = isLeftOut(*record);
        if (!leftOut) return failed(leftOut);
        isKnown = !*leftOut;
    }
    if (!isKnown) {
        auto found = periodOfGroup(request, time, kind);
        if (!found) return failed(found);
        period = *found;
    }
    if (period == 0) return false;
    auto found = coordinateOf(cube_, period);
    if (!found) return failed(found);
    std::erase_if(request.coordinates, [time](const Coordinate& one) { return one.dimension == time; });
    request.coordinates.push_back(std::move(*found));
    return true;
}

// What the members of a group, or several coordinates, have in common has no order of its own; the whole time dimension
// has. So with what a user may see of a period.
Result<std::uint32_t> Dispatcher::periodOfGroup(const CellRequest& request, std::size_t time, RollupKind kind) {
    auto asked = periodsOf(request, time, Use::Order);
    if (!asked) return failed(asked);
    std::unordered_set<std::uint32_t> members;
    for (const Coordinate& one : (*asked)->leaves) {
        auto leftOut = isLeftOut(one.category);
        if (!leftOut) return failed(leftOut);
        if (!*leftOut) members.insert(one.id());
    }
    const auto isMember = [&members](std::uint32_t id) { return members.contains(id); };
    if (kind == RollupKind::CurrentPeriod) return isMember(cube_.main.currentPeriod) ? cube_.main.currentPeriod : 0;
    auto root = coordinateOf(cube_, cube_.dimensions[time].root);
    if (!root) return failed(root);
    CellRequest whole;
    whole.coordinates.push_back(*root);
    auto all = periodsOf(whole, time, Use::Order);
    if (!all) return failed(all);
    std::vector<std::uint32_t> ids;
    for (const Coordinate& one : (*all)->leaves) ids.push_back(one.id());
    if (kind == RollupKind::LastPeriod) std::ranges::reverse(ids);
    const auto found = std::ranges::find_if(ids, isMember);
    return found == ids.end() ? 0 : *found;
}

// ---- Display currency

Result<Dispatcher::Parts> Dispatcher::converted(const CellRequest& request) {
    const MeasureEntry& measure = measureOf(request);
    const auto& columns = columnsOf(request.measure);
    const bool money = !columns.empty() && !(measure.flags & NotMoney) &&
                       (columns[0].stored == Stored::Value || columns[0].stored == Stored::Product);
    CellRequest cell = request;
    cell.currency = 0;
    if (request.currency == 0 || request.currency == cube_.main.defaultCurrency || !money) return allocated(cell);
    LOCAL_TRY(cube_.exchangeRates.derive(request.currency));  // anew, if periods or rates have changed

    const auto time = timeDimension(cube_);
    Coordinate* const asked = time ? cell.on(*time) : nullptr;
    if (!asked) return fail(Error::NoTimeCategory, Location::Query);
    Parts total;
    total.fill(Number::absent(State::Missing));
    cell.currency = request.currency;
    std::vector<std::uint32_t> path;
    if (!asked->isSpecial()) {
        LOCAL_TRY(convertBelow(cell, *time, path, total));
        return total;
    }
    // Its members may overlap, so each period below is taken once.
    auto periods = periodsOf(cell, *time, Use::Amounts);
    if (!periods) return failed(periods);
    for (const auto* some : {&(*periods)->leaves, &(*periods)->summaries})
        for (const Coordinate& period : *some) {
            *asked = period;
            LOCAL_TRY(convertBelow(cell, *time, path, total));
        }
    return total;
}

// Adds a period: as a whole when it has a rate or no values below it, else by the periods below and its own rows.
Result<> Dispatcher::convertBelow(const CellRequest& request, std::size_t time, std::vector<std::uint32_t>& path,
                                  Parts& total) {
    CellRequest cell = request;
    Coordinate& period = *cell.on(time);
    const Coordinate whole = period;
    if (whole.isCalculated() || std::ranges::find(path, whole.id()) != path.end()) return {};
    const MeasureEntry& measure = measureOf(request);
    auto rate = rateOf(whole.id(), request.currency, whole.isLeaf());
    if (!rate) return failed(rate);
    Result<Below> below = *rate || whole.isLeaf() ? Below::Missing : valuesBelow(measure.id, whole.id());
    if (!below) return failed(below);
    if (*below == Below::Own || *below == Below::Shared) {
        Result<bool> filed = *below == Below::Own ? hasRows(whole) : false;
        if (!filed) return failed(filed);
        period.ownRows = true;
        if (*filed) LOCAL_TRY(convertBelow(cell, time, path, total));
        auto children = cube_.links.children(whole.category, Link::Main);
        if (!children) return failed(children);
        path.push_back(whole.id());
        for (const std::uint32_t child : *children) {
            auto one = coordinateOf(cube_, child);
            if (!one) return failed(one);
            period = *one;
            LOCAL_TRY(convertBelow(cell, time, path, total));
        }
        path.pop_back();
        return {};
    }
    cell.currency = 0;
    auto parts = allocated(cell);
    if (!parts) return failed(parts);
    Number& amount = parts->front();
    if (amount.present()) {
        auto converted = *rate ? convert(amount, whole.id(), request.currency, **rate, measure)
                               : convertAtMean(amount, whole, request.currency, measure);
        if (!converted) return failed(converted);
        amount = *converted;
    }
    addParts(measure, total, *parts);
    return {};
}

// The rate at which a period is converted as a whole. A currency's general rate counts where no periods are below.
Result<std::optional<double>> Dispatcher::rateOf(std::uint32_t period, std::uint32_t currency, bool isLeaf) {
    auto rate = cube_.exchangeRates.get(period, currency);
    if (!rate && !rate.error().notFound()) return failed(rate);
    if (!rate || (rate->isDefault && !isLeaf)) return std::optional<double>();
    return std::optional<double>(rate->rate);
}

// That of the currency through which negative rates lead.
Result<double> Dispatcher::referenceRate(std::uint32_t period) {
    const auto& table = cube_.currencies.table();
    const auto reference = std::ranges::find_if(
        table, [](const CurrencyEntry& one) { return one.isPrimary() && (one.flags & qmds::CurrencyIsEuro); });
    if (reference == table.end()) return fail(Error::ReferenceRateMissing, Location::ExchangeRate, period);
    auto rate = cube_.exchangeRates.get(period, reference->number);
    if (!rate) return fail(Error::ReferenceRateMissing, Location::ExchangeRate, period);
    return std::fabs(rate->rate);
}

namespace {

double rounded(double number) {
    return std::floor(number + 0.5);
}

double unitOf(const CurrencyEntry& currency, const MeasureRecord& measure) {
    constexpr double ReferenceUnit = 100;
    if (currency.flags & qmds::CurrencyIsEuro) return ReferenceUnit;
    return qmds::powerOfTen(currency.flags & qmds::CurrencyOverride ? currency.decimals : measure.decimals);
}

}  // namespace

Result<Number> Dispatcher::convert(const Number& amount, std::uint32_t period, std::uint32_t currency, double rate,
                                   const MeasureRecord& measure) {
    if (rate == 0) return Number::absent(State::Missing);
    auto entry = cube_.currencies.primary(currency);
    if (!entry) return failed(entry);
    const double unit = unitOf(**entry, measure);
    double value = amount.toDouble();
    if ((*entry)->flags & qmds::CurrencyIsEuro) return qmds::realResult(rounded(value / std::fabs(rate) * unit) / unit);
    if (rate < 0) {
        auto reference = referenceRate(period);
        if (!reference) return failed(reference);
        if (*reference == 0) return Number::absent(State::DivisionByZero);
        value = rounded(value / *reference * 1000) * 0.001;
    }
    return qmds::realResult(rounded(unit * value * std::fabs(rate)) / unit);
}

// For amounts that belong to no single period below. Where no period has a rate they stay as they are, like those of a
// period without one.
Result<Number> Dispatcher::convertAtMean(const Number& amount, const Coordinate& period, std::uint32_t currency,
                                         const MeasureRecord& measure) {
    if (period.category.children == 0) return amount;
    auto entry = cube_.currencies.primary(currency);
    if (!entry) return failed(entry);
    const std::pair key{period.id(), currency};
    auto known = meanRates_.find(key);
    if (known == meanRates_.end()) {
        auto mean = meanRate(period, **entry);
        if (!mean) return failed(mean);
        known = meanRates_.emplace(key, *mean).first;
    }
    if (known->second == 0) return Number::absent(State::Missing);
    const double unit = unitOf(**entry, measure);
    return qmds::realResult(rounded(unit * amount.toDouble() * known->second) / unit);
}

// By what an amount is multiplied; 0 when the periods have no rates but 0.
Result<double> Dispatcher::meanRate(const Coordinate& summary, const CurrencyEntry& currency) {
    Coordinate whole = summary;
    whole.ownRows = false;
    auto periods = findPeriods(0, {whole}, Use::Order);
    if (!periods) return failed(periods);
    double sum = 0;
    std::size_t counted = 0;
    for (const Coordinate& period : periods->leaves) {
        auto rate = rateOf(period.id(), currency.number, true);
        if (!rate) return failed(rate);
        double factor = std::fabs(rate->value_or(1));
        if (factor == 0) continue;
        if (currency.flags & qmds::CurrencyIsEuro) {
            factor = 1 / factor;
        } else if (rate->value_or(1) < 0) {
            auto reference = referenceRate(period.id());
            if (!reference) return failed(reference);
            factor /= *reference;
        }
        sum += factor;
        ++counted;
    }
    return counted == 0 ? 0 : sum / static_cast<double>(counted);
}

}  // namespace local
