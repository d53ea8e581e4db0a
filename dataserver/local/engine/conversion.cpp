/*
 * Converts amounts of money into an asked currency period by period, as each period can have its
 * own rate. parts() goes down from the asked period until one has a rate or no values below it;
 * the stored amount is then fetched without a currency, converted and added to the walk's total.
 * Amounts without a rate of their own take the mean rate of the periods below. Mean rates and the
 * knowledge of which periods overlap are kept for later cells.
 */
#include "dataserver/local/engine/conversion.h"

#include <algorithm>
#include <cmath>
#include <unordered_set>

#include "dataserver/local/context.h"
#include "dataserver/local/engine/allocations.h"
#include "dataserver/util/arithmetic.h"

namespace local {

using qmds::Number;
using qmds::State;

// The way from the asked period down.
struct Conversion::Walk {
    const PartsOf& stored;
    ValueParts total = missingParts();
    std::vector<std::uint32_t> path{};
};

bool Conversion::concerns(const CellRequest& request) const {
    const auto& columns = measures_.columnsOf(request.measure);
    const bool money = !columns.empty() && !(cube_.measures[request.measure].flags & NotMoney) &&
                       (columns[0].stored == Stored::Value || columns[0].stored == Stored::Product);
    // Currency 0 asks for amounts as stored; add() sets it to fetch what it then converts.
    return money && request.currency != 0 && request.currency != cube_.main.defaultCurrency;
}

Result<ValueParts> Conversion::parts(const CellRequest& request, const PartsOf& stored) {
    TRY(cube_.exchangeRates.derive(request.currency));  // anew, if periods or rates have changed
    const auto time = timeDimension(cube_);
    CellRequest cell = request;
    // Points into `cell`, so writing a period there changes the cell that add() gets.
    Coordinate* const asked = time ? cell.on(*time) : nullptr;
    if (!asked) return fail(Error::NoTimeCategory, Location::Query);
    Walk walk{.stored = stored};
    // Going down step by step would count a period twice if it hangs below in two ways, so
    // overlapping and special ones take the list further down.
    if (!asked->isSpecial() && !TRY(overlapsBelow(asked->category))) {
        TRY(add(cell, walk));
        return walk.total;
    }
    // Each period below is taken once.
    auto periods = TRY(periods_.of(cell, *time, Periods::Use::Amounts));
    for (const auto* some : {&periods->leaves, &periods->summaries})
        for (const Coordinate& period : *some) {
            *asked = period;
            TRY(add(cell, walk));
        }
    return walk.total;
}

// Whether some period hangs below in two ways. The members of special categories always may.
Result<bool> Conversion::overlapsBelow(const CategoryRecord& period) {
    if (period.children == 0) return false;
    if (const auto known = overlaps_.find(period.id); known != overlaps_.end()) return known->second;
    bool overlaps = false;
    std::unordered_set<std::uint32_t> seen;
    // If 1 has the children 2 and 3, and both have 4, then 4 is entered under 3 and found again
    // under 2: an overlap. A loop ends the search the same way.
    for (std::vector<std::uint32_t> open{period.id}; !open.empty() && !overlaps;) {
        const auto category = TRY(cube_.categories.get(open.back()));
        open.pop_back();
        for (const std::uint32_t child : TRY(cube_.links.children(category, Link::Main))) {
            overlaps |= !seen.insert(child).second;
            open.push_back(child);
        }
    }
    return overlaps_[period.id] = overlaps;
}

// Adds a period: as a whole when it has a rate or no values below it, else by the periods below and its own rows.
Result<> Conversion::add(const CellRequest& request, Walk& walk) {
    CellRequest cell = request;
    const Coordinate whole = *cell.on(*timeDimension(cube_));
    // The path holds only the periods above this one, not all visited. It stops loops, but not a
    // second way to the same period, which overlapsBelow looks for.
    if (whole.isCalculated() || std::ranges::find(walk.path, whole.id()) != walk.path.end()) return {};
    const MeasureEntry& measure = cube_.measures[request.measure];
    auto rate = TRY(rateOf(whole.id(), request.currency, whole.category.children == 0));
    auto below = TRY(rate || whole.isLeaf() ? Below::Missing : valuesBelow(cube_, measure.id, whole.id()));
    if (below == Below::Own || below == Below::Shared) return addBelow(cell, whole, below == Below::Own, walk);
    cell.currency = 0;
    auto parts = TRY(walk.stored(cell));
    // Only the first part is converted; the others are added as they come. An amount that isn't
    // present keeps its state.
    Number& amount = parts.front();
    if (amount.present()) {
        amount = TRY(rate ? convert(amount, whole.id(), request.currency, *rate, measure)
                          : convertAtMean(amount, whole, request.currency, measure));
    }
    measures_.add(measure, walk.total, parts);
    return {};
}

Result<> Conversion::addBelow(CellRequest& cell, const Coordinate& whole, bool own, Walk& walk) {
    // Refers into `cell`. Each child replaces it whole, so the ownRows set for the period itself
    // doesn't carry over.
    Coordinate& period = *cell.on(*timeDimension(cube_));
    auto filed = TRY(own ? periods_.hasRows(whole) : false);
    period.ownRows = true;
    // Must come before the period joins the path, or add() would take it for a loop and leave its
    // own rows out.
    if (filed) TRY(add(cell, walk));
    auto children = TRY(cube_.links.children(whole.category, Link::Main));
    walk.path.push_back(whole.id());
    for (const std::uint32_t child : children) {
        period = TRY(coordinateOf(cube_, child));
        TRY(add(cell, walk));
    }
    walk.path.pop_back();
    return {};
}

// The rate at which a period is converted as a whole. A currency's general rate counts where no periods are below, and
// a negative one needs that of the reference currency beside it.
Result<std::optional<double>> Conversion::rateOf(std::uint32_t period, std::uint32_t currency, bool isLeaf) {
    const auto rate = TRY(ifPresent(cube_.exchangeRates.get(period, currency)));
    if (!rate || (rate->isDefault && !isLeaf)) return std::optional<double>();
    const CurrencyEntry* reference = referenceCurrency();
    // The inner call asks for the reference currency itself, so it goes no deeper. A quarter with
    // rate -2 but no reference rate counts as having none, and add() looks at the periods below. A
    // leaf skips this test, and convert() fails if the reference rate is missing.
    if (!isLeaf && rate->rate < 0 && reference && reference->number != currency) {
        const auto other = TRY(rateOf(period, reference->number, false));
        if (!other) return other;
    }
    return std::optional<double>(rate->rate);
}

// The currency through which negative rates lead; null when there is none.
const CurrencyEntry* Conversion::referenceCurrency() const {
    const auto& table = cube_.currencies.table();
    const auto reference = std::ranges::find_if(
        table, [](const CurrencyEntry& one) { return one.isPrimary() && (one.flags & qmds::CurrencyIsEuro); });
    return reference == table.end() ? nullptr : &*reference;
}

Result<double> Conversion::referenceRate(std::uint32_t period) {
    const CurrencyEntry* reference = referenceCurrency();
    if (!reference) return fail(Error::ReferenceRateMissing, Location::ExchangeRate, period);
    // Any failure to get the rate is reported as a missing reference rate.
    auto rate = cube_.exchangeRates.get(period, reference->number);
    if (!rate) return fail(Error::ReferenceRateMissing, Location::ExchangeRate, period);
    return std::fabs(rate->rate);
}

namespace {

double rounded(double number) {
    // Halves go up, also below zero: 2.5 gives 3, but -2.5 gives -2.
    return std::floor(number + 0.5);
}

// How many of the smallest kept steps make one: 2 decimals give 100. Amounts are multiplied by it,
// rounded and divided by it again.
double unitOf(const CurrencyEntry& currency, const MeasureRecord& measure) {
    constexpr double ReferenceUnit = 100;
    if (currency.flags & qmds::CurrencyIsEuro) return ReferenceUnit;
    return qmds::powerOfTen(currency.flags & qmds::CurrencyOverride ? currency.decimals : measure.decimals);
}

}  // namespace

Result<Number> Conversion::convert(const Number& amount, std::uint32_t period, std::uint32_t currency, double rate,
                                   const MeasureRecord& measure) {
    if (rate == 0) return Number::absent(State::Missing);
    auto entry = TRY(cube_.currencies.primary(currency));
    const double unit = unitOf(*entry, measure);
    double value = amount.toDouble();
    // The reference currency divides by its rate: 100 at rate 3 gives 33.33. It comes before the
    // test for negative rates, as its own sign doesn't matter.
    if (entry->flags & qmds::CurrencyIsEuro) return qmds::realResult(rounded(value / std::fabs(rate) * unit) / unit);
    if (rate < 0) {
        auto reference = TRY(referenceRate(period));
        if (reference == 0) return Number::absent(State::DivisionByZero);
        // The amount in the reference currency is rounded to three decimals before the second
        // step. An amount of 1 with reference rate 3 and rate -100 becomes 0.333 and then 33.30,
        // not 33.33.
        value = rounded(value / reference * 1000) * 0.001;
    }
    return qmds::realResult(rounded(unit * value * std::fabs(rate)) / unit);
}

// For amounts that belong to no single period below. Where no period has a rate they stay as they are, like those of a
// period without one.
Result<Number> Conversion::convertAtMean(const Number& amount, const Coordinate& period, std::uint32_t currency,
                                         const MeasureRecord& measure) {
    if (period.category.children == 0) return amount;
    auto entry = TRY(cube_.currencies.primary(currency));
    const std::pair key{period.id(), currency};
    auto known = meanRates_.find(key);
    if (known == meanRates_.end()) {
        auto mean = TRY(meanRate(period, *entry));
        known = meanRates_.emplace(key, mean).first;
    }
    if (known->second == 0) return Number::absent(State::Missing);
    const double unit = unitOf(*entry, measure);
    // meanRate has already turned divisions into factors, so this multiplies for the reference
    // currency too.
    return qmds::realResult(rounded(unit * amount.toDouble() * known->second) / unit);
}

// By what an amount is multiplied; 0 when the periods have no rates but 0.
Result<double> Conversion::meanRate(const Coordinate& summary, const CurrencyEntry& currency) {
    Coordinate whole = summary;
    // Own rows have no periods below them, so the mean is taken over those of the whole period.
    whole.ownRows = false;
    auto periods = TRY(periods_.below(whole));
    double sum = 0;
    std::size_t counted = 0;
    for (const Coordinate& period : periods.leaves) {
        auto rate = TRY(rateOf(period.id(), currency.number, true));
        // A period without a rate counts as 1, one with rate 0 not at all. Rates of 2, none and 0
        // give (2 + 1) / 2 = 1.5, each period weighing the same whatever its amounts.
        double factor = std::fabs(rate.value_or(1));
        if (factor == 0) continue;
        if (currency.flags & qmds::CurrencyIsEuro) {
            // Turned over before summing: rates 2 and 4 give the mean of 0.5 and 0.25, which is
            // 0.375.
            factor = 1 / factor;
        } else if (rate.value_or(1) < 0) {
            auto reference = TRY(referenceRate(period.id()));
            factor /= reference;
        }
        sum += factor;
        ++counted;
    }
    // Also 0 when there are no leaves; convertAtMean makes that a missing value.
    return counted == 0 ? 0 : sum / static_cast<double>(counted);
}

}  // namespace local
