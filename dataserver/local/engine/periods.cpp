// Cells along time: measures that behave differently there than elsewhere, and amounts of money that each period
// converts at a rate of its own.
#include <algorithm>
#include <cmath>
#include <unordered_set>

#include "dataserver/local/context.h"
#include "dataserver/local/engine/dispatcher.h"
#include "dataserver/local/engine/rollupgroups.h"
#include "dataserver/util/arithmetic.h"
#include "dataserver/util/summary.h"

namespace local {
namespace {

using qmds::Number;
using qmds::RollupKind;
using qmds::State;

constexpr std::uint32_t MissingPeriodsDontCount = 0x8000, NotMoney = 0x1000;  // flags of a measure

// value x weight of one period, for an average.
Number weigh(const Number& value, const Number& weight) {
    if (!value.present()) return value;
    if (weight.present()) return qmds::multiply(value, weight);
    return weight.state == State::Missing ? Number::ofInteger(0) : Number::absent(weight.state);
}

}  // namespace

// The periods without others below them, each once, that lie at or below all coordinates of the time dimension.
Result<Dispatcher::Periods> Dispatcher::leafPeriods(const CellRequest& request, std::size_t time) {
    std::vector<Coordinate> asked;
    std::vector<std::uint32_t> ids;
    for (const Coordinate& one : request.coordinates) {
        if (one.dimension != time) continue;
        asked.push_back(one);
        ids.push_back(one.id());
    }
    Periods& known = leafPeriods_[ids];
    if (!known) {
        auto found = findLeafPeriods(asked);
        if (!found) return failed(found);
        known = std::make_shared<const std::vector<Coordinate>>(std::move(*found));
    }
    return known;
}

Result<std::vector<Coordinate>> Dispatcher::findLeafPeriods(const std::vector<Coordinate>& asked) {
    std::vector<Coordinate> leaves;
    if (asked.empty()) return leaves;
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
        if (!period->isLeaf()) {
            auto below = cube_.links.children(period->category, Link::Main);
            if (!below) return failed(below);
            open.insert(open.end(), below->rbegin(), below->rend());
            continue;
        }
        bool inAll = true;
        for (std::size_t i = 1; i < asked.size(); ++i) {
            auto covered = covers(cube_, asked[i], *period);
            if (!covered) return failed(covered);
            inAll &= *covered;
        }
        if (inAll) leaves.push_back(std::move(*period));
    }
    return leaves;
}

Result<bool> Dispatcher::rowsAreAtLeafPeriods(std::size_t time) {
    if (rowsAreAtLeafPeriods_) return *rowsAreAtLeafPeriods_;
    auto categories = stored_.categoriesWithRows(cube_.dimensions[time].id);
    if (!categories) return failed(categories);
    for (const std::uint32_t id : *categories) {
        auto category = cube_.categories.get(id);
        if (!category) return failed(category);
        if (category->children != 0) return *(rowsAreAtLeafPeriods_ = false);
    }
    return *(rowsAreAtLeafPeriods_ = true);
}

// The sum of the periods is that of all their rows, so an average needs no look at each. Nothing: it isn't so here.
Result<std::optional<Number>> Dispatcher::averageOfRows(const CellRequest& request, std::size_t time,
                                                        std::size_t periods) {
    const MeasureEntry& measure = measureOf(request);
    if (measure.rollup != static_cast<std::uint16_t>(RollupKind::Sum) || isCalculatedFromTotals(measure) ||
        (measure.flags & MissingPeriodsDontCount) || request.currency != 0 || cube_.main.storedAllocations != 0)
        return std::optional<Number>();
    auto atLeaves = rowsAreAtLeafPeriods(time);
    if (!atLeaves) return failed(atLeaves);
    auto query = rowsOf(request);
    if (!*atLeaves || !query) return std::optional<Number>();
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
    return std::optional(sum.present() ? qmds::divide(sum, Number::ofInteger(static_cast<std::int64_t>(periods)))
                                       : sum);
}

Result<Number> Dispatcher::overPeriods(const CellRequest& request, std::size_t time, RollupKind kind) {
    auto leaves = leafPeriods(request, time);
    if (!leaves) return failed(leaves);
    const std::vector<Coordinate>& periods = **leaves;
    if (kind == RollupKind::Average) {
        auto quick = averageOfRows(request, time, periods.size());
        if (!quick) return failed(quick);
        if (*quick) return **quick;
    }
    const MeasureEntry& measure = measureOf(request);
    CellRequest cell = request;
    std::erase_if(cell.coordinates, [time](const Coordinate& one) { return one.dimension == time; });
    cell.coordinates.emplace_back();

    const bool average = kind == RollupKind::Average, weighted = kind == RollupKind::WeightedAverage;
    const std::size_t weight = weighted ? cube_.measures.indexOf(measure.weight) : 0;
    if (weight == cube_.measures.size()) return fail(Error::NotFound, Location::Measure, measure.weight);
    qmds::Summary total(average || weighted ? RollupKind::Sum : kind), weights(RollupKind::Sum);
    std::int64_t counted = 0;
    for (const Coordinate& period : periods) {
        cell.coordinates.back() = period;
        auto value = compute(cell, false);
        if (!value) return value;
        if (value->state == State::Missing && (measure.flags & MissingPeriodsDontCount) && !wanted_) continue;
        ++counted;
        if (!weighted) {
            total.add(*value);
            continue;
        }
        CellRequest other = cell;
        other.measure = weight;
        other.currency = 0;
        auto its = compute(other, false);
        if (!its) return its;
        weights.add(*its);
        total.add(weigh(*value, *its));
    }
    if (!total.number().present()) return total.number();
    if (average) return qmds::divide(total.number(), Number::ofInteger(counted));
    if (!weighted) return total.number();
    const Number& divisor = weights.number();
    if (divisor.present()) return qmds::divide(total.number(), divisor);
    const bool missing = divisor.state == State::Missing;
    return Number::absent(missing && !(measure.flags & qmds::FlagMissing) ? State::DivisionByZero : divisor.state);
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
    if (asked->isGroup) {
        auto found = periodOfGroup(request, time, kind);
        if (!found) return failed(found);
        period = *found;
    }
    if (period == 0) return false;
    auto found = coordinateOf(cube_, period);
    if (!found) return failed(found);
    *asked = *found;
    return true;
}

// The members of a group have no order of their own; the whole time dimension has.
Result<std::uint32_t> Dispatcher::periodOfGroup(const CellRequest& request, std::size_t time, RollupKind kind) {
    auto members = leafPeriods(request, time);
    if (!members) return failed(members);
    const auto isMember = [&](std::uint32_t id) {
        return std::ranges::find(**members, id, &Coordinate::id) != (*members)->end();
    };
    if (kind == RollupKind::CurrentPeriod) return isMember(cube_.main.currentPeriod) ? cube_.main.currentPeriod : 0;
    auto root = coordinateOf(cube_, cube_.dimensions[time].root);
    if (!root) return failed(root);
    CellRequest whole;
    whole.coordinates.push_back(*root);
    auto all = leafPeriods(whole, time);
    if (!all) return failed(all);
    std::vector<std::uint32_t> ids;
    for (const Coordinate& one : **all) ids.push_back(one.id());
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
    auto periods = leafPeriods(cell, *time);
    if (!periods) return failed(periods);
    for (const Coordinate& period : **periods) {
        *asked = period;
        LOCAL_TRY(convertBelow(cell, *time, path, total));
    }
    return total;
}

// Adds a period: as a whole when it has a rate, else by the periods below it.
Result<> Dispatcher::convertBelow(const CellRequest& request, std::size_t time, std::vector<std::uint32_t>& path,
                                  Parts& total) {
    CellRequest cell = request;
    Coordinate& period = *cell.on(time);
    const std::uint32_t id = period.id();
    if (period.isCalculated() || std::ranges::find(path, id) != path.end()) return {};
    auto rate = rateOf(id, request.currency, period.isLeaf());
    if (!rate) return failed(rate);
    if (!*rate && !period.isLeaf()) {
        auto below = cube_.links.children(period.category, Link::Main);
        if (!below) return failed(below);
        path.push_back(id);
        for (const std::uint32_t child : *below) {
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
    const MeasureEntry& measure = measureOf(request);
    if (*rate && (*parts)[0].present()) {
        auto amount = convert((*parts)[0], id, request.currency, **rate, measure);
        if (!amount) return failed(amount);
        (*parts)[0] = *amount;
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

// Negative rates lead through the reference currency.
Result<Number> Dispatcher::convert(const Number& amount, std::uint32_t period, std::uint32_t currency, double rate,
                                   const MeasureRecord& measure) {
    if (rate == 0) return Number::absent(State::Missing);
    const auto round = [](double number) { return std::floor(number + 0.5); };
    double value = amount.toDouble();
    auto entry = cube_.currencies.primary(currency);
    if (!entry) return failed(entry);
    if ((*entry)->flags & qmds::CurrencyIsEuro) return qmds::realResult(round(value / std::fabs(rate) * 100) / 100);
    if (rate < 0) {
        const auto& table = cube_.currencies.table();
        const auto reference = std::ranges::find_if(
            table, [](const CurrencyEntry& one) { return one.isPrimary() && (one.flags & qmds::CurrencyIsEuro); });
        if (reference == table.end()) return fail(Error::ReferenceRateMissing, Location::ExchangeRate, period);
        auto its = cube_.exchangeRates.get(period, reference->number);
        if (!its) return fail(Error::ReferenceRateMissing, Location::ExchangeRate, period);
        if (its->rate == 0) return Number::absent(State::DivisionByZero);
        value = round(value / std::fabs(its->rate) * 1000) * 0.001;
    }
    const bool ownDecimals = ((*entry)->flags & qmds::CurrencyOverride) != 0;
    const double unit = qmds::powerOfTen(ownDecimals ? (*entry)->decimals : measure.decimals);
    return qmds::realResult(round(unit * value * std::fabs(rate)) / unit);
}

}  // namespace local
