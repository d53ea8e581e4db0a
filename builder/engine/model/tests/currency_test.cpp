/*
 * Checks currencies, their tables and the conversion rates they hold for dates. The fixture builds
 * a time dimension with the years 1998 to 2000, and rates hang on those categories. A currency
 * takes its dates from its date level, and its entry into the monetary union decides whether a
 * rate belongs to the base or the euro table. The tests compare rates through ratesOf, which
 * writes a currency's whole list as one line of text.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "builder/engine/dimension/dategeneration.h"
#include "builder/engine/dimension/tests/testdimension.h"
#include "builder/engine/model/tests/testsource.h"

namespace engine {
namespace {

class CurrencyTest : public testing::Test {
  protected:
    // The order matters: the level must be unique before a currency may use it, and its date
    // function has to be set before the years are generated.
    CurrencyTest() {
        time = makeDimension("Time", {"Year"});
        DimensionSettings settings = dimensionSettings(time);
        settings.time = true;
        EXPECT_EQ(DimensionOk(time, settings), MessageId::None);
        year = level(time, "Year");
        edit(year).dateFunction = DateFunction::Year;
        EXPECT_EQ(LevelSetUnique(year, true), MessageId::None);
        makeYears();
    }
    Ref<Category> path() const { return RootPrimaryDrill(time->root); }
    // Generates one category for each year from 1998 to 2000. It is called again after the dates
    // have been deleted.
    void makeYears() const { EXPECT_EQ(generateDates(path(), year, 19980101, 20001231, path()), MessageId::None); }
    // The currency uses the year level. One in the union enters on 1 January 1999, so 1998 lies
    // before its entry.
    Ref<Currency> add(std::string_view code, bool inUnion = false) const {
        const Ref<Currency> currency = CurrencyCreate();
        EXPECT_EQ(CurrencyOk(currency, {.countryCode = std::string(code),
                                        .inMonetaryUnion = inUnion,
                                        .unionEntryDate = inUnion ? "19990101" : "",
                                        .dateLevel = year}),
                  MessageId::None);
        return currency;
    }
    // Gives the table that exists if there is already one of this kind, so a test can call it just
    // to fetch the table.
    static Ref<CurrencyTable> table(CurrencyTableKind kind) {
        Outcome error;
        return ApplicationCreateCurrencyTable(kind, 0, error);
    }
    // "1998=1b 1999=1e": each date's rate, and whether it counts in the base or the euro table.
    static std::string ratesOf(Ref<Currency> currency) {
        std::string told;
        for (Ref<ConversionRate> rate; (rate = CurrencyNextConvRate(currency, rate));) {
            double value = 0;
            ConversionRateGetRate(rate, value);
            if (!told.empty()) told += ' ';
            // Rates are written in rounded hundredths to keep floating-point noise out of the
            // comparison: 1.2 in the base table becomes "1998=120b".
            told +=
                CategoryGetKeyName(as<Category>(UniqueObject(ConversionRateGetDateUId(rate)))) + '=' +
                std::to_string(std::lround(value * 100)) +
                (ApplicationGetCurrencyTableType(ConversionRateGetTableType(rate)) == CurrencyTableKind::Euro ? 'e'
                                                                                                              : 'b');
        }
        return told;
    }

    TestModel model;
    Ref<Dimension> time;
    Ref<Level> year;
};

TEST_F(CurrencyTest, RefusalsHaveTheirMessageAndChangeNothing) {
    const Ref<Currency> franc = add("FRA", true), yen = add("JPN");
    // This level is not unique, which the last case needs.
    const Ref<Level> month = LevelCreateAfterInDrill(0, path());
    const struct {
        CurrencySettings settings;
        Outcome error;
    } Cases[] = {
        {{}, MessageId::CurrencyLabelOrCodeNeeded},
        {{.countryCode = "fra"}, MessageId::CountryCodeTaken},
        {{.countryCode = "FRAnce"}, MessageId::CountryCodeTaken},
        {{.countryCode = "USA", .decimals = 10}, MessageId::CurrencyDecimalsInvalid},
        {{.countryCode = "USA", .inMonetaryUnion = true}, MessageId::UnionEntryDateNeeded},
        {{.countryCode = "USA", .dateLevel = month}, MessageId::CurrencyLevelNotUnique},
    };
    // The cases all go to yen. "fra" and "FRAnce" both clash with FRA, since only the first three
    // letters count and their case does not.
    for (const auto& c : Cases) EXPECT_EQ(CurrencyOk(yen, c.settings), c.error) << c.settings.countryCode;
    // The rule holds from the other side too: a level that currencies use cannot stop being
    // unique.
    EXPECT_EQ(LevelSetUnique(year, false), MessageId::CurrencyLevelNotUnique);
    EXPECT_EQ(CurrencySetLabel(franc, "Franc"), MessageId::None);
    EXPECT_EQ(CurrencySetLabel(yen, "Franc"), MessageId::CurrencyLabelTaken);
    EXPECT_EQ(CurrencyFindCurrencyByCntryCode("JPNese"), yen);
    // The decimals follow from the country code. JPN has none, while the unknown QQQ gets the
    // symbol * and two decimals, checked together as "*2".
    EXPECT_EQ(CurrencyGetDecimal(yen), 0u);
    EXPECT_EQ(CurrencySetCountryCode(yen, "QQQ"), MessageId::None);
    std::string symbol;
    CurrencyGetSymbol(yen, symbol);
    EXPECT_EQ(symbol + std::to_string(CurrencyGetDecimal(yen)), "*2");

    const Ref<CurrencyTable> base = table(CurrencyTableKind::Base);
    EXPECT_EQ(table(CurrencyTableKind::Base), base);
    Outcome error;
    // A table may be created without a kind, but CurrencyTableOk does not accept it that way, and
    // until it has one there is no default currency.
    const Ref<CurrencyTable> other = ApplicationCreateCurrencyTable(CurrencyTableKind::None, 0, error);
    EXPECT_EQ(CurrencyTableOk(other, {.kind = CurrencyTableKind::None}), MessageId::CurrencyTableTypeInvalid);
    EXPECT_EQ(CurrencyTableOk(other, {.kind = CurrencyTableKind::Base}), MessageId::CurrencyTableTypeTaken);
    EXPECT_EQ(CurrencyTableOk(other, {.name = base->name.str(), .kind = CurrencyTableKind::Euro}),
              MessageId::CurrencyTableNameTaken);
    EXPECT_FALSE(CurrencyTblGetDefaultCurrency(other));
    EXPECT_EQ(CurrencyTableOk(other, {.kind = CurrencyTableKind::Euro}), MessageId::None);
    EXPECT_TRUE(CurrencyIsEuroBase(CurrencyFindCurrencyByCntryCode("eur")));
}

TEST_F(CurrencyTest, EachDateGetsARateInItsTable) {
    const Ref<Currency> yen = add("JPN"), mark = add("DEU", true);
    const Ref<Currency> standard = CurrencyTblGetDefaultCurrency(table(CurrencyTableKind::Base));
    // Fills in the default rates and returns the resulting list.
    const auto fill = [](Ref<Currency> currency) {
        EXPECT_EQ(PopDefaultCurrencyRate(currency, false, true, false), MessageId::None);
        return ratesOf(currency);
    };
    EXPECT_EQ(fill(yen), "1998=100b 1999=100b 2000=100b");
    // The default currency has no date level yet and so gets no rates; it gets them once the level
    // is set below.
    EXPECT_EQ(fill(standard), "");
    // From here on mark can split its rates: 1998 stays in the base table, and the years from its
    // entry in 1999 go to the euro table.
    table(CurrencyTableKind::Euro);
    EXPECT_EQ(fill(mark), "1998=100b 1999=100e 2000=100e");
    CurrencySetDateLvlId(standard, year);
    EXPECT_EQ(fill(standard), "1998=0b 1999=100b 2000=100b");

    const NewRate real{.date = category(time, "1998"), .rate = 2};
    EXPECT_EQ(CurrencyAddConvRate(standard, real), MessageId::DefaultCurrencyRateFixed);
    // Replaces the rate that 1998 already has, so the list still holds three.
    EXPECT_EQ(CurrencyAddConvRate(yen, real), MessageId::None);
    EXPECT_EQ(ConversionRateSetRate(CurrencyGetConversionRatebyDate(yen, category(time, "1999")), -2),
              MessageId::ConversionRateInvalid);
    EXPECT_EQ(ratesOf(yen), "1998=200b 1999=100b 2000=100b");
    // Puts the typed rate of 2 back to 1; the others were 1 already.
    EXPECT_EQ(CurrencyResetRates(yen, false), MessageId::None);
    EXPECT_EQ(ratesOf(yen), "1998=100b 1999=100b 2000=100b");
}

TEST_F(CurrencyTest, TypedRatesSurviveNewDates) {
    const Ref<Currency> yen = add("JPN");
    // Entered out of order on purpose: the list must come out sorted by date.
    ASSERT_EQ(CurrencyAddConvRate(yen, {.date = category(time, "1999"), .rate = 1.5}), MessageId::None);
    ASSERT_EQ(CurrencyAddConvRate(yen, {.date = category(time, "1998"), .rate = 1.2}), MessageId::None);
    // Deletes the categories that the rates refer to. The years made next are new objects, and
    // synchronizing has to join the old rates to them.
    ASSERT_EQ(LevelDeleteDates(year), MessageId::None);
    ASSERT_FALSE(category(time, "1999"));
    makeYears();
    ASSERT_EQ(ConversionRateSynchronizeByDates(true), MessageId::None);
    // With true, a date without a rate gets one of -1, so 2000 appears as -100. With false, as
    // below, that entry goes and the typed rates stay.
    EXPECT_EQ(ratesOf(yen), "1998=120b 1999=150b 2000=-100b");
    ASSERT_EQ(ConversionRateSynchronizeByDates(false), MessageId::None);
    EXPECT_EQ(ratesOf(yen), "1998=120b 1999=150b");
    // The rate is also found through the new category, not just listed.
    EXPECT_TRUE(CurrencyGetConversionRatebyDate(yen, category(time, "1999")));
}

}  // namespace
}  // namespace engine
