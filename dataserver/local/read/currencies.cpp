// Reads of currencies, exchange rates and the currency in which measures are shown.
#include <algorithm>

#include "dataserver/local/engine/cellrequest.h"
#include "dataserver/local/operation.h"
#include "dataserver/local/read/answers.h"
#include "dataserver/local/read/tree.h"
#include "dataserver/local/read/visibility.h"

// Answers questions about money from tables that the open cube holds, without altering them. Reads
// of currencies, countries and display currencies look straight into the currency and measure
// tables. Rates come from rateOf, and for a list ratesByPeriod walks the time dimension and asks
// rateOf for one period after another. The work is done in lambdas that operation runs with the
// cube of the connection. TRY leaves such a lambda early with the error, so a failed lookup ends
// the read before a result is handed over.
#define QMDS_DRIVER_PREFIX qmdsmv
#include "dataserver/api/driverexports.h"

namespace local {
namespace {

Result<QmdsExchangeRate> rateOf(CubeConnection& cube, std::uint32_t period, std::uint32_t currency) {
    auto rate = TRY(cube.exchangeRates.get(period, currency));
    return QmdsExchangeRate{period, currency, rate.rate};
}

// Those of single periods, in the order of the time dimension's tree.
Result<std::vector<QmdsExchangeRate>> ratesByPeriod(CubeConnection& cube, std::uint32_t currency) {
    std::vector<QmdsExchangeRate> rates;
    // Beside passes over what lies below a period, Further goes on into it. A hidden period thus
    // takes its whole subtree out of the list.
    const auto collect = [&](const CategoryRecord& period, std::uint32_t) -> Result<Next> {
        if (period.flags & qmds::FlagHidden) return Next::Beside;
        // The stored number of children also counts those the user can't see, so it is taken
        // afresh. A quarter whose three months are out of view gets 0 here and is treated as a
        // single period, with a rate of its own.
        auto shown = TRY(asShown(cube, period));
        if (shown.children > 0) return Next::Further;
        auto visible = TRY(isVisible(cube, period));
        if (!visible) return Next::Further;
        // A period without a rate is left out. Another kind of failure ends the whole list.
        auto rate = TRY(ifPresent(rateOf(cube, period.id, currency)));
        if (rate) rates.push_back(*rate);
        return Next::Further;
    };
    // A cube without a time dimension gives an empty list, not an error. The walk keeps to main
    // links, so alternate parents don't bring a period in a second time.
    if (const auto time = timeDimension(cube))
        TRY(walkTree(cube, cube.dimensions[*time].root, Direction::Down, {Link::Main}, collect));
    return rates;
}

}  // namespace
}  // namespace local

using namespace local;

extern "C" {

QmdsStatus qmdsmvGetCurrency(void* driver, QmdsConnection connection, const char* code, QmdsCurrency* record) {
    return operation(driver, connection, Location::Currency, [&](CubeConnection& cube) -> Result<> {
        // A null code is looked up as an empty one. The table is searched by the number that
        // codeOf makes of the text.
        const CurrencyEntry* found = cube.currencies.find(Currencies::codeOf(code ? code : ""));
        if (!found) return fail(Error::NameNotFound, Location::Currency);
        *record = startOf<QmdsCurrency>(static_cast<const CurrencyRecord&>(*found));
        return {};
    });
}

QmdsStatus qmdsmvGetCurrencyList(void* driver, QmdsConnection connection, QmdsCurrency* records, std::uint16_t capacity,
                                 std::uint16_t* count) {
    return operation(driver, connection, Location::Currency, [&](CubeConnection& cube) -> Result<> {
        std::vector<QmdsCurrency> currencies;
        for (const CurrencyEntry& entry : cube.currencies.table())
            currencies.push_back(startOf<QmdsCurrency>(static_cast<const CurrencyRecord&>(entry)));
        answerList(currencies, records, capacity, count);
        return {};
    });
}

// A country is its code, as a number.
QmdsStatus qmdsmvGetCountryList(void* driver, QmdsConnection connection, QmdsId currency, QmdsId* ids,
                                std::uint16_t capacity, std::uint16_t* count) {
    return operation(driver, connection, Location::Currency, [&](CubeConnection& cube) -> Result<> {
        std::vector<QmdsId> countries;
        // Currency 0 takes the countries of the whole table. For another number the loop goes on
        // after a match, so two entries with the same currency number give two countries.
        for (const CurrencyEntry& entry : cube.currencies.table())
            if (currency == 0 || entry.number == currency) countries.push_back(entry.code);
        answerList(countries, ids, capacity, count);
        return {};
    });
}

QmdsStatus qmdsmvGetDefaultCurrency(void* driver, QmdsConnection connection, QmdsId* currency) {
    return operation(driver, connection, Location::Currency, [&](CubeConnection& cube) -> Result<> {
        if (!currency) return fail(Error::InvalidArgument, Location::Currency);
        *currency = cube.main.defaultCurrency;
        return {};
    });
}

QmdsStatus qmdsmvGetDisplayCurrency2(void* driver, QmdsConnection connection, QmdsId measure, QmdsId* currency,
                                     std::uint16_t* option) {
    return operation(driver, connection, Location::Currency, [&](CubeConnection& cube) -> Result<> {
        const MeasureEntry* found = cube.measures.find(measure);
        if (!found) return fail(Error::NameNotFound, Location::Measure, measure);
        // An unknown or hidden measure is reported before a missing pointer.
        if (!found->visible) return fail(Error::NotVisible, Location::Measure, measure);
        if (!currency) return fail(Error::InvalidArgument, Location::Currency);
        *currency = found->displayCurrency;
        // May be null, which qmdsmvGetDisplayCurrency relies on.
        if (option) *option = found->currencyOption;
        return {};
    });
}

QmdsStatus qmdsmvGetDisplayCurrency(void* driver, QmdsConnection connection, QmdsId measure, QmdsId* currency) {
    return qmdsmvGetDisplayCurrency2(driver, connection, measure, currency, nullptr);
}

QmdsStatus qmdsmvGetExchangeRate(void* driver, QmdsConnection connection, QmdsId category, QmdsId currency,
                                 QmdsExchangeRate* record) {
    return failedIfNotFound(
        operation(driver, connection, Location::ExchangeRate, [&](CubeConnection& cube) -> Result<> {
            // The rate is read before the pointer is checked, so a missing rate is the error that
            // the caller sees first.
            auto rate = TRY(rateOf(cube, category, currency));
            if (!record) return fail(Error::InvalidArgument, Location::ExchangeRate);
            *record = rate;
            return {};
        }));
}

QmdsStatus qmdsmvGetExchangeRateList(void* driver, QmdsConnection connection, QmdsId currency,
                                     QmdsExchangeRate* records, std::uint16_t capacity, std::uint16_t* count) {
    return operation(driver, connection, Location::ExchangeRate, [&](CubeConnection& cube) -> Result<> {
        if (!records || capacity == 0) {
            // Without room for records the caller gets just a number. It is the one kept in the
            // currency's entry, so no periods are walked and visibility plays no part in it. A
            // currency that can't be found fails here even if no count is wanted.
            auto entry = TRY(cube.currencies.primary(currency));
            // Capped because the answer has 16 bits: 70000 rates are given as 65535, where a bare
            // cast would give 4464.
            if (count) *count = static_cast<std::uint16_t>(std::min<std::uint32_t>(entry->rates, UINT16_MAX));
            return {};
        }
        auto rates = TRY(ratesByPeriod(cube, currency));
        answerList(rates, records, capacity, count);
        return {};
    });
}

}  // extern "C"
