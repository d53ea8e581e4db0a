// Currencies and rates from a source, into the model and on into a cube.
#include <gmock/gmock.h>

#include "builder/engine/build/tests/buildmodel.h"
#include "builder/engine/model/currency.h"

namespace engine {
namespace {

// Two decimals matter to the tests below, since converted amounts are compared as rounded text,
// without trailing zeros: 48.90 reads "48.9".
void makeRevenueInMoney() {
    MeasureSettings money;
    money.isCurrency = true;
    money.storage = MeasureStorage::Float64;
    money.decimals = 2;
    makeMeasure("Revenue", "Revenue", money);
}

TEST(Currencies, ComeFromASourceAndGoIntoTheCube) {
    BuildModel build;
    build.source("Sales", {"Date", "Revenue"}, "Date,Revenue\n2023-01-10,10\n2024-01-10,20\n");
    // Among the rows are two for CHF in 2024, one for the base currency, one with no country code,
    // and two for GBP that cannot be used: one has a negative rate, the other a date beyond the
    // last year of the dimension. The yen rows carry a code that the model does not know yet.
    build.source("Rates", {"Day", "Country", "Name", "Rate"},
                 "Day,Country,Name,Rate\n2023-05-05,CHF,Franc,2\n2024-05-05,CHF,Franc,4\n2024-05-05,GBP,Pound,-1\n"
                 "2024-05-05,USD,Dollar,1\n2024-05-05,,Crown,3\n2031-01-01,GBP,Pound,3\n2024-01-01,CHF,Franc,5\n"
                 "2023-01-01,JPY,Yen,8\n2024-01-01,JPY,Yen,9\n");
    const Ref<Dimension> dates = makeDates("Dates", "Date", {DateFunction::Year}, 20230101, 20241231);
    const Ref<Level> years = level(dates, "Year");
    ASSERT_EQ(LevelSetUnique(years, true), MessageId::None);
    makeRevenueInMoney();
    makeCube("Sales", build.cubePath());
    // The base currency needs dates.
    ASSERT_EQ(ILActPopulateAll(), MessageId::None);
    Outcome error = MessageId::None;
    const Ref<CurrencyTable> table = ApplicationCreateCurrencyTable(CurrencyTableKind::Base, 0, error);
    ASSERT_EQ(error, MessageId::None) << error.text();
    ASSERT_EQ(CurrencyTableOk(table, {}), MessageId::None);
    const Ref<Currency> base = CurrencyTblGetDefaultCurrency(table);
    CurrencySettings dollar = currencySettings(base);
    dollar.countryCode = "USD";
    dollar.label = "Dollar";
    ASSERT_EQ(CurrencyOk(base, dollar), MessageId::None) << session().error.text();
    // Only the label "Yen" can tie this currency to the rows of the source, as it has no country
    // code here.
    const Ref<Currency> yen = CurrencyCreate();  // known by its name alone until now
    ASSERT_EQ(CurrencyOk(yen, {.label = "Yen", .dateLevel = years}), MessageId::None) << session().error.text();
    for (const auto& [role, column] : {std::pair{AssociationRole::CurrencyDate, "Day"},
                                       {AssociationRole::CountryCode, "Country"},
                                       {AssociationRole::Label, "Name"},
                                       {AssociationRole::Rate, "Rate"}})
        AssociationSetObjectReferenceName(AssociationCreate(0, table, AssociationType::Column, role), column);

    // Messages from populating are dropped first, so what is looked up below was told by this
    // build.
    build.model.host.shown.clear();
    ASSERT_EQ(ILActBuildCubes(), MessageId::None) << session().error.text();
    const Ref<Currency> franc = CurrencyFindCurrencyByCntryCode("CHF");
    ASSERT_TRUE(franc);
    EXPECT_EQ(CurrencyGetConversionRatebyDate(franc, category(dates, "2023"))->rate, 2);
    // Of 4 and 5, both for 2024, the rate from the later row stands, although its day is the
    // earlier one.
    EXPECT_EQ(CurrencyGetConversionRatebyDate(franc, category(dates, "2024"))->rate, 5);
    // Neither GBP row was usable, so no currency was made for it; these are the two incomplete
    // rows counted below.
    EXPECT_FALSE(CurrencyFindCurrencyByCntryCode("GBP"));
    // The rows found the existing yen by its label and gave it their code, instead of making a
    // second currency.
    EXPECT_EQ(CurrencyFindCurrencyByCntryCode("JPY"), yen);
    EXPECT_FALSE(build.model.host.saw(MessageId::DataSourceFeedsNoDimension));
    const auto told = [&](MessageId message) { return build.model.host.textOf(message); };
    EXPECT_THAT(told(MessageId::CurrencyRowsOfDefaultCurrency), testing::HasSubstr("total of 1 rows"));
    EXPECT_THAT(told(MessageId::CurrencyRowsWithoutCountryCode), testing::HasSubstr("total of 1 rows"));
    EXPECT_THAT(told(MessageId::CurrencyRowsIncomplete), testing::HasSubstr("total of 2 rows"));

    BuiltCube cube(build.cubePath());
    // Before a display currency is chosen the cube answers in the base currency: 10 + 20.
    EXPECT_EQ(cube.cell("Revenue"), "30");
    QmdsMeasure revenue;
    ASSERT_EQ(qmdsFindMeasure(cube.connection(), "Revenue", &revenue), 0);
    ASSERT_EQ(qmdsSetDisplayCurrency(cube.connection(), revenue.id, franc->id), 0);
    // Each year is converted at its own rate before the total is made: 10 * 2 + 20 * 5 = 120. One
    // rate for both years would give 60 or 150.
    EXPECT_EQ(cube.cell("Revenue"), "120");
}

// A mark has one rate to the euro, which itself has another one each month.
TEST(Currencies, OfTheEuroFollowItsRate) {
    const BuildModel build;
    build.source("Sales", {"Date", "Revenue"}, "Date,Revenue\n2023-01-10,100\n2023-02-10,100\n2024-01-10,100\n");
    const Ref<Dimension> dates =
        makeDates("Dates", "Date", {DateFunction::Year, DateFunction::Month}, 20230101, 20241231);
    const Ref<Level> months = level(dates, "Month");
    ASSERT_EQ(LevelSetUnique(months, true), MessageId::None);
    makeRevenueInMoney();
    makeCube("Sales", build.cubePath());
    ASSERT_EQ(ILActPopulateAll(), MessageId::None);
    Outcome error = MessageId::None;
    const Ref<Currency> dollar =
        CurrencyTblGetDefaultCurrency(ApplicationCreateCurrencyTable(CurrencyTableKind::Base, 0, error));
    // The settings are read, changed and handed back whole, so what is not touched here keeps its
    // value.
    CurrencySettings settings = currencySettings(dollar);
    settings.countryCode = "USD";
    ASSERT_EQ(CurrencyOk(dollar, settings), MessageId::None) << session().error.text();
    ASSERT_TRUE(ApplicationCreateCurrencyTable(CurrencyTableKind::Euro, 0, error)) << error.text();
    const Ref<Currency> mark = CurrencyCreate();
    ASSERT_EQ(
        CurrencyOk(mark,
                   {.countryCode = "DEM", .inMonetaryUnion = true, .unionEntryDate = "19990101", .dateLevel = months}),
        MessageId::None)
        << session().error.text();
    // Both currencies need months as their date level, and their default rates filled in, before
    // the loop below looks up a rate by month and sets it.
    ASSERT_EQ(CurrencySetDateLvlId(dollar, months), MessageId::None);
    for (const Ref<Currency> currency : {dollar, mark})
        ASSERT_EQ(PopDefaultCurrencyRate(currency, false, true, false), MessageId::None);
    // Rates are amounts for one euro: the dollar moves from 2 to 4 to 5, while the mark stays at
    // 1.95583 in each month.
    for (const auto& [month, dollars] : {std::pair{"202301", 2.0}, {"202302", 4.0}, {"202401", 5.0}})
        for (const auto& [currency, rate] : {std::pair{dollar, dollars}, {mark, 1.95583}})
            ASSERT_EQ(ConversionRateSetRate(CurrencyGetConversionRatebyDate(currency, category(dates, month)), rate),
                      MessageId::None)
                << session().error.text();
    ASSERT_EQ(ILActBuildCubes(), MessageId::None) << session().error.text();
    BuiltCube cube(build.cubePath());
    QmdsMeasure revenue;
    ASSERT_EQ(qmdsFindMeasure(cube.connection(), "Revenue", &revenue), 0);
    ASSERT_EQ(qmdsSetDisplayCurrency(cube.connection(), revenue.id, mark->id), 0);
    // Dollars are divided by their own rate and multiplied by that of the mark: 100 / 4 * 1.95583
    // = 48.89575, rounded to 48.90.
    EXPECT_EQ(cube.cell("Revenue", {{"Dates", "202302"}}), "48.9");
    EXPECT_EQ(cube.cell("Revenue", {{"Dates", "2023"}}), "146.69");
    // Months are rounded before they are added: 97.79 + 48.90 + 39.12 = 185.81. Adding the
    // unrounded amounts would give 185.80385 and so 185.80, which makes this figure sensitive to
    // where the rounding happens.
    EXPECT_EQ(cube.cell("Revenue"), "185.81");
}

}  // namespace
}  // namespace engine
