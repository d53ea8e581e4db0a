/*
 * Checks the currency table and the exchange rates that hang on it. The first part runs a list of
 * changes against one cube and compares the whole table as text after each, both in memory and
 * loaded again. The second part builds a small tree of periods and checks how rates pass up to
 * parents, are borrowed from the currency itself, and are tested for completeness. The steps of
 * the list depend on each other, so a new one belongs at the end unless the tables after it are
 * adapted.
 */
#include <gmock/gmock.h>

#include "dataserver/local/tests/testcube.h"

namespace local::testing {
namespace {

// Each row changes the table that the rows before have left. The table is written as code:number for a primary code,
// with its rate behind a "/", and code=primary for an alias.
struct Step {
    char action;  // i insert, u update, r remove
    const char* code;
    // Removing looks at the code alone and ignores both.
    std::uint32_t number, rate;
    std::string table;
    Error error = Error::None;
};

// Among codes with the same number, the one that stands first in the table is primary and holds
// the rate. A rate given while joining a number already in use is dropped: DEM comes with 99, yet
// 1/10 shows when EUR leaves. When a primary code goes, the next one with its number takes over
// number and rate, as FRF does with 2/21 after US. A refused step leaves the table as it was.
const Step steps[] = {
    {'i', "eur", 1, 10, "EUR:1/10"},
    {'i', "us", 2, 20, "EUR:1/10 US :2/20"},
    {'i', "DEM", 1, 99, "EUR:1/10 US :2/20 DEM=EUR"},
    {'i', "frf", 1, 0, "EUR:1/10 US :2/20 DEM=EUR FRF=EUR"},
    {'i', "EUR", 5, 0, "EUR:1/10 US :2/20 DEM=EUR FRF=EUR", Error::AlreadyPresent},
    {'u', "gbp", 1, 0, "EUR:1/10 US :2/20 DEM=EUR FRF=EUR", Error::NotFound},
    {'u', "us", 2, 21, "EUR:1/10 US :2/21 DEM=EUR FRF=EUR"},
    {'u', "dem", 1, 11, "EUR:1/10 US :2/21 DEM=EUR FRF=EUR"},  // an alias has no rate
    {'u', "frf", 2, 77, "EUR:1/10 US :2/21 DEM=EUR FRF=US "},  // joins one that came first
    {'u', "eur", 3, 77, "EUR:3/0 US :2/21 DEM:1/10 FRF=US "},  // leaves its rate behind
    {'u', "eur", 1, 77, "EUR:1/10 US :2/21 DEM=EUR FRF=US "},  // joins one that came later, and leads
    {'r', "us", 0, 0, "EUR:1/10 DEM=EUR FRF:2/21"},
    {'r', "dem", 0, 0, "EUR:1/10 FRF:2/21"},
    {'r', "eur", 0, 0, "FRF:2/21"},
    {'r', "eur", 0, 0, "FRF:2/21", Error::NotFound},
    {'r', "frf", 0, 0, ""},
};

// The letters lie in the first three bytes of the number in memory; shorter codes are filled with
// a space, so "us" comes back as "US ".
std::string codeText(std::uint32_t code) {
    return std::string(reinterpret_cast<const char*>(&code), 3);
}

// Entries are written in table order, so the comparison also catches a code that has changed its
// place.
std::string tableText(Currencies& currencies) {
    std::string text;
    for (const CurrencyEntry& entry : currencies.table()) {
        text += text.empty() ? "" : " ";
        text += codeText(entry.code);
        text += entry.isPrimary() ? ":" + std::to_string(entry.number) + "/" + std::to_string(entry.rate)
                                  : "=" + codeText(entry.aliasOf);
    }
    return text;
}

CurrencyRecord currency(const char* code, std::uint32_t number, std::uint32_t rate = 0, std::uint16_t flags = 0) {
    CurrencyRecord record;
    record.code = Currencies::codeOf(code);
    record.number = number;
    record.rate = rate;
    record.flags = flags;
    return record;
}

TEST(Currencies, ShareANumber) {
    const CubePath path;
    OpenedCube cube(*path);
    for (const Step& step : steps) {
        SCOPED_TRACE("step " + std::to_string(&step - steps));
        const CurrencyRecord record = currency(step.code, step.number, step.rate);
        const Error error = step.action == 'i'   ? errorOf(cube->currencies.insert(record))
                            : step.action == 'u' ? errorOf(cube->currencies.update(record))
                                                 : errorOf(cube->currencies.remove(record.code));
        EXPECT_EQ(error, step.error);
        EXPECT_EQ(tableText(cube->currencies), step.table);
        cube.commit();
        // Loading replaces what is in memory, so the next step starts from the stored table and an
        // error in storing can't hide.
        ASSERT_DONE(cube->currencies.load());
        EXPECT_EQ(tableText(cube->currencies), step.table) << "as stored";
    }
}

TEST(Currencies, HandBackWhatTheLastCodeLeaves) {
    DynamicCube cube;
    ASSERT_DONE(cube->currencies.insert(currency("EUR", 7, 3, 4)));
    ASSERT_DONE(cube->currencies.insert(currency("DEM", 7)));
    // DEM still uses number 7, so nothing is handed back yet and the number is 0.
    EXPECT_EQ(cube->currencies.remove(Currencies::codeOf("EUR"))->number, 0u);
    const auto left = cube->currencies.remove(Currencies::codeOf("DEM"));
    EXPECT_EQ(left->number, 7u);
    // The rate came with EUR and passed to DEM, which was inserted without one.
    EXPECT_EQ(left->rate, 3u);
}

// A year with two quarters, three months below them, and a calculated category.
class Periods : public ::testing::Test {
  protected:
    void SetUp() override {
        // EUR has number 1 and is the default, so the tests give rates to number 2, USD.
        cube->main.defaultCurrency = 1;
        DimensionEntry dimension;
        dimension.id = 1;
        dimension.flags = qmds::FlagTimeDimension;
        dimension.root = 1;
        cube->dimensions.append(dimension);
        // Pairs of category and parent, 0 for the root. Parents stand before their children, so
        // both ends of a link exist when it is added.
        const std::pair<std::uint32_t, std::uint32_t> parents[] = {{1, 0},  {2, 1},  {3, 1}, {21, 2},
                                                                   {22, 2}, {31, 3}, {9, 1}};
        for (const auto& [id, parent] : parents) {
            CategoryRecord category;
            category.id = id;
            category.dimension = 1;
            if (id == 9) category.flags = qmds::FlagCalculated;
            ASSERT_DONE(cube->categories.insert(category));
            if (parent) ASSERT_DONE(cube->links.add(parent, id, Link::Main));
        }
        ASSERT_DONE(cube->currencies.insert(currency("EUR", 1)));
        ASSERT_DONE(cube->currencies.insert(currency("USD", 2)));
    }

    void setRate(std::uint32_t period, double rate) {
        auto set = cube->exchangeRates.insert({period, 2, rate});
        // The cases of a test share one cube, so from the second case on the rate is already there
        // and has to be updated.
        if (!set) set = cube->exchangeRates.update({period, 2, rate});
        ASSERT_DONE(set);
    }
    // 0: none
    double rate(std::uint32_t period) {
        const auto found = cube->exchangeRates.get(period, 2);
        return found ? found->rate : 0;
    }

    DynamicCube cube;
};

TEST_F(Periods, GetTheRateThatAllBelowThemShare) {
    struct {
        double january, february, april;
        double first, second, year;  // 0: no rate
    } const cases[] = {
        {2.5, 2.5, 2.5, 2.5, 2.5, 2.5}, {2, 3, 3, 0, 3, 0}, {2, -2, 2, 0, 2, 0}, {4, 4, 2, 4, 2, 0}, {3, 3, 3, 3, 3, 3},
    };
    // With months 2, 3 and 3 the first quarter gets no rate, the second gets 3, and the year gets
    // none because its months differ. The quarter had 2.5 from the case before, so deriving must
    // also take away rates that no longer hold.
    for (const auto& test : cases) {
        setRate(21, test.january);
        setRate(22, test.february);
        setRate(31, test.april);
        ASSERT_DONE(cube->exchangeRates.derive(2));
        EXPECT_EQ(rate(2), test.first);
        EXPECT_EQ(rate(3), test.second);
        EXPECT_EQ(rate(1), test.year);
        // The calculated category gets no rate, and its lack of one doesn't keep the year from
        // getting 2.5 in the first case.
        EXPECT_EQ(rate(9), 0);
    }
}

TEST_F(Periods, BorrowTheCurrencysOwnRate) {
    EXPECT_EQ(errorOf(cube->exchangeRates.get(21, 2)), Error::NotFound);
    // Period 0 holds the rate of the currency itself, which belongs to no category.
    ASSERT_DONE(cube->exchangeRates.insert({0, 2, 1.5}));
    EXPECT_EQ(errorOf(cube->exchangeRates.get(21, 2)), Error::NotFound) << "the currency doesn't allow it";
    (*cube->currencies.primary(2))->flags = qmds::CurrencyIsEuro;
    EXPECT_EQ(rate(21), 1.5);
    // A borrowed rate can be read but isn't stored under the period, so there is nothing to change
    // or remove until one is inserted.
    EXPECT_EQ(errorOf(cube->exchangeRates.update({21, 2, 3})), Error::NotFound);
    EXPECT_EQ(errorOf(cube->exchangeRates.remove(21, 2)), Error::NotFound);
    ASSERT_DONE(cube->exchangeRates.insert({21, 2, 3}));
    EXPECT_EQ(rate(21), 3);
    // The rate inserted for 21 hides the borrowed one there only; its neighbour goes on borrowing.
    EXPECT_EQ(rate(22), 1.5);
}

TEST_F(Periods, AreCountedAgainstTheCurrencies) {
    ASSERT_DONE(cube->currencies.insert(currency("GBP", 3)));
    // A cube without any rates is accepted. Once USD has one, GBP needs one too, while the default
    // currency EUR does without.
    ASSERT_DONE(cube->exchangeRates.check());
    ASSERT_DONE(cube->exchangeRates.insert({21, 2, 1}));
    EXPECT_EQ(errorOf(cube->exchangeRates.check()), Error::ExchangeRatesIncomplete);
    ASSERT_DONE(cube->exchangeRates.insert({21, 3, 1}));
    ASSERT_DONE(cube->exchangeRates.check());
    // No currency has the number 8.
    cube->main.defaultCurrency = 8;
    EXPECT_EQ(errorOf(cube->exchangeRates.check()), Error::NoDefaultCurrency);
}

}  // namespace
}  // namespace local::testing
