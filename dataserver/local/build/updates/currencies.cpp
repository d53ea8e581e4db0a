// Currencies and their exchange rates.
#include <algorithm>
#include <cstring>

#include "dataserver/local/build/treepass.h"
#include "dataserver/local/build/updates/objects.h"
#include "dataserver/local/operation.h"

// Keeps the currencies of a cube and their exchange rates. A currency entry is found by its code,
// while rates belong to its number, which several codes may share; so rates go only with the last
// code. A rate is stored for a category and a currency, with category 0 for one that holds in all
// periods. Inserting a rate checks first whether it may stand there; updates and deletions go
// straight to the stored rates. Each successful change of a rate marks the conversion as pending,
// and the commit does the rest.
#define QMDS_DRIVER_PREFIX qmdsmv
#include "dataserver/api/driverexports.h"

using namespace local;

namespace {

// Currencies with one of these flags may have a rate under category 0.
constexpr std::uint16_t HasDefaultRate = qmds::CurrencyIsEuro | qmds::CurrencyEuroTriangulated;

CurrencyRecord currencyOf(const QmdsCurrency& from) {
    CurrencyRecord currency;
    // The length is bounded by the field, as a code that fills it completely has no closing zero.
    currency.code = Currencies::codeOf({from.code, ::strnlen(from.code, sizeof from.code)});
    currency.number = from.id;
    currency.flags = from.flags;
    currency.decimals = from.decimals;
    // Takes at most one byte less than the caller's field holds, whether or not a zero ends the
    // name.
    std::memcpy(currency.name, from.name, ::strnlen(from.name, sizeof from.name - 1));
    return currency;
}

// A rate belongs to a single period, or to a currency that has one for all.
Result<> checkRate(CubeConnection& cube, const QmdsExchangeRate& rate) {
    const auto currency = TRY(cube.currencies.primary(rate.currency));
    // This answer stands only for category 0. With a period given it is overwritten below, so the
    // flags neither help nor hinder there.
    bool allowed = (currency->flags & HasDefaultRate) != 0;
    if (rate.category != 0) {
        // An unknown period isn't passed on as a failed lookup; it leaves no dimension and ends as
        // a refused rate. The period must also have no children of either kind: a month with 30
        // days below it is refused, a day with nothing below it is accepted.
        const auto period = TRY(ifPresent(cube.categories.get(rate.category)));
        const DimensionEntry* dimension = period ? cube.dimensions.find(period->dimension) : nullptr;
        allowed = dimension && (dimension->flags & qmds::FlagTimeDimension) &&
                  period->children + period->alternateChildren == 0;
    }
    return allowed ? Result<>() : fail(Error::ExchangeRateRefused, Location::Currency, rate.category);
}

// The commit works out the rates of summary periods from those of the periods below them.
Result<> thenDerive(CubeConnection& cube, Result<>&& changed) {
    // A failed change is handed back as it came, without asking the commit for work.
    if (changed) cube.pending |= Pending::PrepareConversion;
    return std::move(changed);
}

// All that there are, whatever was counted: older programs took derived rates for a period's own.
Result<> removeRates(CubeConnection& cube, std::uint32_t currency) {
    // A rate that isn't there is no error in this or the next removal, since most periods needn't
    // have one.
    TRY(ifPresent(cube.exchangeRates.removeDerived(0, currency)));  // its own
    // Without a time dimension there are no periods to go through, and only the rate under
    // category 0 is removed.
    if (const auto time = timeDimension(cube))
        for (const CategoryRecord& period : TRY(categoriesOf(cube, cube.dimensions[*time])))
            TRY(ifPresent(cube.exchangeRates.removeDerived(period.id, currency)));
    return cube.exchangeRates.noneLeft(currency);
}

}  // namespace

extern "C" {

QmdsStatus qmdsmvInsertCurrency(void* driver, QmdsConnection connection, const QmdsCurrency* record) {
    return update(driver, connection, Location::Currency,
                  [&](CubeConnection& cube) { return cube.currencies.insert(currencyOf(*record)); });
}

QmdsStatus qmdsmvUpdateCurrency(void* driver, QmdsConnection connection, const QmdsCurrency* record) {
    return update(driver, connection, Location::Currency, [&](CubeConnection& cube) {
        CurrencyRecord currency = currencyOf(*record);
        // The rate comes in the field named related. Only an update takes it; currencyOf doesn't,
        // so an insertion passes none on.
        currency.rate = record->related;
        return cube.currencies.update(currency);
    });
}

QmdsStatus qmdsmvDeleteCurrency(void* driver, QmdsConnection connection, const char* code) {
    return update(driver, connection, Location::Currency, [&](CubeConnection& cube) -> Result<> {
        const CurrencyEntry* entry = cube.currencies.find(Currencies::codeOf(code ? code : ""));
        if (!entry) return fail(Error::NotFound, Location::Currency);
        // Copied out, since the entry itself is removed at the end while both values are needed
        // until then.
        const std::uint32_t key = entry->code, number = entry->number;
        // The last code of a currency takes its rates along.
        if (std::ranges::count(cube.currencies.table(), number, &CurrencyEntry::number) == 1) {
            // With two codes for number 3, deleting the first leaves the rates and the default
            // alone; deleting the second finds a count of 1 and clears both.
            TRY(removeRates(cube, number));
            if (cube.main.defaultCurrency == number) cube.main.defaultCurrency = 0;
        }
        auto removed = cube.currencies.remove(key);
        return removed ? Result<>() : failed(removed);
    });
}

QmdsStatus qmdsmvSetDefaultCurrency(void* driver, QmdsConnection connection, QmdsId currency) {
    return update(driver, connection, Location::Currency, [&](CubeConnection& cube) -> Result<> {
        // Only asks whether the currency exists; an unknown number fails here and the default
        // stays as it was.
        TRY(cube.currencies.primary(currency));
        cube.main.defaultCurrency = currency;
        return {};
    });
}

QmdsStatus qmdsmvInsertExchangeRate(void* driver, QmdsConnection connection, const QmdsExchangeRate* record) {
    return update(driver, connection, Location::Currency, [&](CubeConnection& cube) -> Result<> {
        // Comes before the insertion, so a refused rate is neither stored nor marks the conversion
        // as pending.
        TRY(checkRate(cube, *record));
        return thenDerive(cube, cube.exchangeRates.insert({record->category, record->currency, record->rate}));
    });
}

QmdsStatus qmdsmvUpdateExchangeRate(void* driver, QmdsConnection connection, const QmdsExchangeRate* record) {
    return update(driver, connection, Location::ExchangeRate, [&](CubeConnection& cube) {
        return thenDerive(cube, cube.exchangeRates.update({record->category, record->currency, record->rate}));
    });
}

QmdsStatus qmdsmvDeleteExchangeRate(void* driver, QmdsConnection connection, QmdsId currency, QmdsId category) {
    return update(driver, connection, Location::ExchangeRate, [&](CubeConnection& cube) {
        // The arguments change places: callers give the currency first, the rates are looked up by
        // category first.
        return thenDerive(cube, cube.exchangeRates.remove(category, currency));
    });
}

}  // extern "C"
