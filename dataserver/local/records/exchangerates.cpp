/*
 * Keeps exchange rates as cache records keyed by period and currency; period 0 holds the rate that
 * a currency has for itself. Reads go through stored(), which asks the cache, then the virtual
 * cube or the file. insert(), update() and remove() also pass through count(), which adjusts the
 * totals and marks the currency's derived rates as out of date. derive() walks the time dimension
 * from the bottom up and files its results through settle(), which leaves the totals alone.
 */
#include "dataserver/local/records/exchangerates.h"

#include <unordered_map>
#include <utility>
#include <vector>

#include "dataserver/local/context.h"
#include "dataserver/local/virtual/virtualcube.h"

namespace local {

using cubestore::StorageOps;
using Origin = RecordCache::Origin;

namespace {

// With either flag a currency may do with its period 0 rate, so get() falls back on that and
// check() can't expect a rate for each period.
constexpr std::uint16_t OwnRates = qmds::CurrencyIsEuro | qmds::CurrencyEuroTriangulated;

}  // namespace

Result<ExchangeRateRecord> ExchangeRates::stored(std::uint32_t period, std::uint32_t currency) {
    ExchangeRateRecord record{period, currency, 0};
    if (auto cached = cube_.context.cache.find(CacheKind::ExchangeRate, cube_, &record))
        return cached.as<ExchangeRateRecord>();
    if (cube_.isDynamic() || cube_.main.storedExchangeRates == 0)
        return fail(Error::NotFound, Location::ExchangeRate, period);
    if (cube_.virtualCube) return cube_.virtualCube->exchangeRate(period, currency);
    TRY(cube_.file.call(&StorageOps::GetExchangeRate, Location::ExchangeRate, record));
    TRY(cube_.context.cache.put(CacheKind::ExchangeRate, cube_, &record, {}, Origin::Stored));
    return record;
}

Result<ExchangeRates::Rate> ExchangeRates::get(std::uint32_t period, std::uint32_t currency) {
    auto own = stored(period, currency);
    if (own) return Rate{own->rate, false};
    // Only NotFound leads to the fallback; a failed read is passed on. Period 0 stops here, since
    // the fallback would look up the same record again.
    if (!own.error().notFound() || period == 0) return failed(own);
    auto entry = cube_.currencies.primary(currency);
    if (!entry || !((*entry)->flags & OwnRates)) return failed(own);
    auto general = TRY(stored(0, currency));
    return Rate{general.rate, true};
}

// Keeps the counts right, and lets the rates of summary periods be worked out anew.
Result<> ExchangeRates::count(std::uint32_t currency, int change) {
    auto entry = TRY(cube_.currencies.primary(currency));
    // A negative change works through unsigned wraparound: -1 becomes 4294967295, and 5 +
    // 4294967295 gives 4. A change of 0 leaves the totals and only marks the entry.
    entry->rates += static_cast<std::uint32_t>(change);
    entry->ratesDerived = false;
    entry->state.changed = true;
    cube_.main.storedExchangeRates += static_cast<std::uint32_t>(change);
    cube_.pending |= Pending::Currencies;
    return {};
}

Result<> ExchangeRates::insert(const ExchangeRateRecord& rate) {
    auto present = stored(rate.category, rate.currency);
    if (present) return fail(Error::AlreadyPresent, Location::ExchangeRate, rate.category);
    if (!present.error().notFound()) return failed(present);
    TRY(count(rate.currency, 1));
    TRY(cube_.context.cache.put(CacheKind::ExchangeRate, cube_, &rate, {}, Origin::New));
    return {};
}

Result<> ExchangeRates::update(const ExchangeRateRecord& rate) {
    // Uses stored() and not get(): a period that merely falls back on the currency's own rate has
    // no record to change, so it gives NotFound.
    TRY(stored(rate.category, rate.currency));
    TRY(count(rate.currency, 0));
    TRY(cube_.context.cache.put(CacheKind::ExchangeRate, cube_, &rate, {}, Origin::Changed));
    return {};
}

Result<> ExchangeRates::removeDerived(std::uint32_t period, std::uint32_t currency) {
    const ExchangeRateRecord record{period, currency, 0};
    if (cube_.virtualCube) cube_.virtualCube->removeExchangeRate(period, currency);
    if (!cube_.context.cache.remove(CacheKind::ExchangeRate, cube_, &record) || !cube_.isStored()) return {};
    return cube_.file.call(&StorageOps::DeleteExchangeRate, Location::ExchangeRate, record);
}

Result<> ExchangeRates::noneLeft(std::uint32_t currency) {
    const auto entry = TRY(cube_.currencies.primary(currency));
    // With entry->rates at 12 this counts -12, which brings the entry to 0 and takes 12 off the
    // cube's total. removeDerived() itself counts nothing.
    return count(currency, -static_cast<int>(entry->rates));
}

Result<> ExchangeRates::remove(std::uint32_t period, std::uint32_t currency) {
    TRY(stored(period, currency));
    TRY(removeDerived(period, currency));
    return count(currency, -1);
}

Result<> ExchangeRates::check() {
    auto& table = cube_.currencies.table();
    if (table.empty() || cube_.main.storedExchangeRates == 0) return {};
    if (!cube_.currencies.primary(cube_.main.defaultCurrency))
        return fail(Error::NoDefaultCurrency, Location::Currency);
    // With three primary codes, 24 rates pass because 24 % 2 is 0, and 25 fail. With one primary
    // code the test for more than 1 keeps the divisor from being 0.
    std::uint32_t currencies = 0;
    for (const CurrencyEntry& entry : table) {
        if (!entry.isPrimary()) continue;
        if (entry.flags & OwnRates) return {};
        ++currencies;
    }
    // Every period has a rate for each currency but the default one.
    if (currencies > 1 && cube_.main.storedExchangeRates % (currencies - 1) != 0)
        return fail(Error::ExchangeRatesIncomplete, Location::Currency);
    return {};
}

namespace {

// What the periods below a period say about its rate.
enum class Kind : std::uint8_t {
    Unknown,  // nothing: counts as 1 above
    Own,
    Uniform,  // all below have the same
    Mean,     // they differ: a number, but none to store
    None,     // calculated categories only
    Mixed,    // positive and negative ones
};

struct Node {
    bool done = false;
    Kind kind = Kind::Unknown;
    double rate = 0;
    std::vector<std::uint32_t> children;  // by main links
};
using Nodes = std::unordered_map<std::uint32_t, Node>;

// Children with 2 and 2 give Uniform 2; 2 and 3 give Mean 2.5; 2 and -1 give Mixed. A child of
// kind Unknown enters as 1, so 2 and Unknown give Mean 1.5.
void deriveFromChildren(Node& node, const Nodes& nodes) {
    std::size_t counted = 0, summed = 0;
    double first = 0, sum = 0;
    bool uniform = true, positive = false, negative = false;
    for (const std::uint32_t id : node.children) {
        const Node& child = nodes.at(id);
        if (!child.done || child.kind == Kind::None) continue;  // not done: a damaged cube's loop
        if (child.kind == Kind::Mixed) {
            node.kind = Kind::Mixed;
            return;
        }
        const double rate = child.kind == Kind::Unknown ? 1 : child.rate;
        if (counted++ == 0) first = rate;
        // A Mean child rules out Uniform even if its number equals the others, because the periods
        // below it differ.
        uniform &= rate == first && child.kind != Kind::Mean;
        positive |= rate > 0;
        negative |= rate < 0;
        if (rate != 0) {
            sum += rate;
            ++summed;
        }
    }
    if (counted == 0) {
        node.kind = Kind::None;
    } else if (positive && negative) {
        node.kind = Kind::Mixed;
    } else if (uniform) {
        node.kind = Kind::Uniform;
        node.rate = first;
    } else {
        node.kind = Kind::Mean;
        // The divisor can't be 0 here: rates that are all 0 count as uniform unless a Mean child
        // is among them, and a mean of nonzero rates with one sign isn't 0.
        node.rate = sum / static_cast<double>(summed);
    }
}

}  // namespace

Result<> ExchangeRates::settle(std::uint32_t period, std::uint32_t currency, std::optional<double> rate) {
    auto before = TRY(ifPresent(stored(period, currency)));
    if (!rate) return before ? removeDerived(period, currency) : Result<>();
    if (before && before->rate == *rate) return {};
    // This bypasses count(), which would add to the totals or clear ratesDerived in the middle of
    // a derivation.
    const ExchangeRateRecord record{period, currency, *rate};
    TRY(cube_.context.cache.put(CacheKind::ExchangeRate, cube_, &record, {}, before ? Origin::Changed : Origin::New));
    return {};
}

Result<> ExchangeRates::derive(std::uint32_t currency) {
    if (currency == 0) return {};
    auto entry = TRY(cube_.currencies.primary(currency));
    if (entry->ratesDerived) return {};
    const auto time = timeDimension(cube_);
    if (!time) return {};

    // Each category comes up twice: it opens its children, and when these are done it is worked out from them.
    const WriteInProgress guard(cube_);
    Nodes nodes;
    // An id stays on the stack beneath its children until its second turn. For root 1 with
    // children 2 and 3 the stack grows from 1 to 1, 2, 3; both children are finished before 1
    // comes up again.
    for (std::vector<std::uint32_t> open{cube_.dimensions[*time].root}; !open.empty();) {
        const std::uint32_t id = open.back();
        const auto [place, isNew] = nodes.try_emplace(id);
        Node& node = place->second;
        if (isNew) {
            auto category = TRY(cube_.categories.get(id));
            if (category.flags & qmds::FlagCalculated) {
                node.kind = Kind::None;
                node.done = true;
                continue;
            }
            // Alternate children are opened so that they get their rates too, but only main
            // children count towards this category.
            for (const Link link : {Link::Alternate, Link::Main}) {
                auto children = TRY(cube_.links.children(category, link));
                open.insert(open.end(), children.begin(), children.end());
                if (link == Link::Main) node.children = std::move(children);
            }
            continue;
        }
        open.pop_back();
        if (std::exchange(node.done, true)) continue;
        if (!node.children.empty()) {
            deriveFromChildren(node, nodes);
            TRY(settle(id, currency, node.kind == Kind::Uniform ? std::optional(node.rate) : std::nullopt));
        } else if (const auto own = TRY(ifPresent(get(id, currency)))) {
            node.kind = Kind::Own;
            node.rate = own->rate;
        }
    }
    // Set only after the whole walk, so that a call after a failed one starts over.
    entry->ratesDerived = true;
    return {};
}

}  // namespace local
