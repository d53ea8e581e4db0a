// Currencies, exchange rates, and the currency in which measures are shown.
#include <gtest/gtest.h>

#include "dataserver/local/build/measureplan.h"
#include "dataserver/local/read/tests/readscube.h"
#include "platform/stream/stream.h"

namespace local::testing {
namespace {

// Currency ids and measure ids are separate: the first two name currencies, the last two extra
// measures that lie clear of those in ReadsCube.
constexpr QmdsId Dollar = 1, Euro = 2, Spread = 1110, Pieces = 1111;

// A euro is worth 2 dollars in 2024 and 3 in 2025. Two measures can't be shown in it.
void addMoney(CubeBuild& build) {
    // Two codes share the id Euro, so there are three entries but only two currencies. The fifth
    // value is the option that a measure gets when its currency is set without one: 1 for Euro.
    const QmdsCurrency currencies[] = {
        {"USD", Dollar, 0, 0, 2, "Dollar"}, {"EUR", Euro, 0, 0, 1, "Euro"}, {"FRA", Euro, 0, 0, 1, "Euro in France"}};
    for (const auto& currency : currencies)
        build.done(qmdsmvInsertCurrency(build.driver(), build.connection(), &currency));
    build.done(qmdsmvSetDefaultCurrency(build.driver(), build.connection(), Dollar));
    // The later year is inserted first, so a list that starts with 2024 shows that rates are
    // ordered by period and not by insertion.
    for (const QmdsExchangeRate& rate : {QmdsExchangeRate{Year2025, Euro, 3}, QmdsExchangeRate{Year2024, Euro, 2}})
        build.done(qmdsmvInsertExchangeRate(build.driver(), build.connection(), &rate));
    // A variance can't be converted by a rate, and the measure after it is marked as not being
    // money; each is refused with its own error.
    build.measure(Spread, qmds::RollupKind::SampleVariance);
    build.measure(Pieces, qmds::RollupKind::Sum, 0, 0, NotMoney);
}

// Both outputs start at 77, a value no test expects, so a call that leaves one untouched is
// noticed.
std::pair<QmdsId, int> shownIn(ReadsCube& cube, QmdsId measure) {
    QmdsId currency = 77;
    std::uint16_t option = 77;
    EXPECT_EQ(cube.errorOf(qmdsmvGetDisplayCurrency2, measure, &currency, &option), Error::None);
    return {currency, option};
}

TEST(Currencies, AreListedWithTheirRatesByPeriod) {
    ReadsCube cube(addMoney);
    QmdsCurrency currencies[4];
    QmdsId standard = 0, countries[4];
    std::uint16_t count = 0;
    // The code was stored as "EUR"; currency codes are found whatever their case.
    EXPECT_EQ(cube.errorOf(qmdsmvGetCurrency, "eur", &currencies[0]), Error::None);
    EXPECT_STREQ(currencies[0].name, "Euro");
    EXPECT_EQ(cube.errorOf(qmdsmvGetDefaultCurrency, &standard), Error::None);
    EXPECT_EQ(standard, Dollar);
    EXPECT_EQ(cube.errorOf(qmdsmvGetCurrencyList, currencies, 4, &count), Error::None);
    EXPECT_EQ(count, 3);
    EXPECT_STREQ(currencies[2].code, "FRA");
    // The array has room for four and the list has three entries, so a zero entry ends it.
    EXPECT_EQ(currencies[3].id, 0u);
    EXPECT_EQ(cube.errorOf(qmdsmvGetCountryList, 0, countries, 4, &count), Error::None);
    EXPECT_EQ(count, 3);
    EXPECT_EQ(cube.errorOf(qmdsmvGetCountryList, Euro, countries, 4, &count), Error::None);
    EXPECT_EQ(count, 2);
    // Each slot holds the letters of a code and not a number: "EUR" and its closing zero fill the
    // four bytes of one id.
    EXPECT_STREQ(reinterpret_cast<const char*>(countries), "EUR");

    QmdsExchangeRate rates[3];
    // A null array with capacity 0 asks for the count alone.
    EXPECT_EQ(cube.errorOf(qmdsmvGetExchangeRateList, Euro, nullptr, 0, &count), Error::None);
    EXPECT_EQ(count, 2);
    EXPECT_EQ(cube.errorOf(qmdsmvGetExchangeRateList, Euro, rates, 3, &count), Error::None);
    EXPECT_EQ(count, 2);
    const std::pair<QmdsId, double> expected[] = {{Year2024, 2}, {Year2025, 3}, {0, 0}};
    for (int i = 0; i < 3; ++i) EXPECT_EQ(std::pair(rates[i].category, rates[i].rate), expected[i]);
}

// Settings travel as a message: 11 measure currency, 12 option, 201.
TEST(Currencies, OfSeveralMeasuresAreSetAtOnce) {
    enum Token : unsigned { Measure = 11, Option = 12, Done = 81, LeftOver = 82, End = 201 };
    // Settings are applied in order up to the first that is refused, and the earlier ones stay: in
    // "a variance" Sales is already in Euro when Spread fails, while in "no money" Pieces fails
    // first and Sales is never reached. An option belongs to the measure before it, so Sales gets
    // 5 and Costs 0, and an option with no measure before it changes nothing. Spread in Dollar
    // passes because that is the default currency and needs no conversion.
    const struct {
        const char* name;
        std::vector<std::uint32_t> settings;  // tokens and numbers
        Error error;
        std::uint32_t leftOver;
        std::pair<QmdsId, int> sales, costs;
    } cases[] = {
        {"two", {Measure, Sales, Euro, Option, 5, Measure, Costs, Euro}, Error::None, 0, {Euro, 5}, {Euro, 0}},
        {"none", {Option, 5}, Error::None, 0, {0, 0}, {0, 0}},
        {"a variance", {Measure, Sales, Euro, Measure, Spread, Euro}, Error::NotConvertible, Spread, {Euro, 0}, {0, 0}},
        {"a variance as stored", {Measure, Spread, Dollar, Measure, Sales, Euro}, Error::None, 0, {Euro, 0}, {0, 0}},
        {"no money", {Measure, Pieces, Euro, Measure, Sales, Euro}, Error::MeasureNotMoney, Pieces, {0, 0}, {0, 0}},
        {"no currency", {Measure, Sales, 9}, Error::NameNotFound, Sales, {0, 0}, {0, 0}},
        {"nonsense", {Done}, Error::StreamDamaged, 0, {0, 0}, {0, 0}},
    };
    ReadsCube cube(addMoney);
    for (const auto& [name, settings, error, leftOver, sales, costs] : cases) {
        // All cases share one cube, so the display currencies of the case before are cleared
        // first.
        for (const QmdsId measure : {Sales, Costs})
            EXPECT_EQ(cube.errorOf(qmdsmvSetDisplayCurrency, measure, 0u), Error::None);
        platform::StreamWriter message(19, 1);
        for (std::size_t i = 0; i < settings.size(); ++i) {
            const auto token = settings[i];
            message.putToken(token);
            // The inner loop moves i past the numbers of a token, so the outer one lands on tokens
            // only. In {11, Sales, Euro, 12, 5} it stops at indexes 0 and 3.
            for (unsigned numbers = token == Measure ? 2 : token == Option ? 1 : 0; numbers > 0; --numbers)
                message.putUnsigned(settings[++i]);
        }
        message.close();
        std::uint8_t* answer = nullptr;
        EXPECT_EQ(cube.errorOf(qmdsmvSetDisplayCurrencyEx, message.bytes().data(), &answer), error) << name;
        // An answer is expected after a failure too, since it names the measure that was refused.
        ASSERT_NE(answer, nullptr);
        auto told = platform::StreamReader::fromPointer(answer);
        std::free(answer);
        EXPECT_EQ(told.checkHeader(20, 1), platform::StreamStatus::Ok);
        std::uint32_t number = 0;
        // The refused measure comes before the closing Done, which is followed by 1 whether or not
        // the settings succeeded.
        if (leftOver != 0) {
            EXPECT_EQ(told.getToken(), LeftOver) << name;
            told.getUnsigned(number);
            EXPECT_EQ(number, leftOver) << name;
        }
        EXPECT_EQ(told.getToken(), Done) << name;
        told.getUnsigned(number);
        EXPECT_EQ(number, 1u);
        EXPECT_EQ(told.getToken(), End);
        EXPECT_EQ(shownIn(cube, Sales), sales) << name;
        EXPECT_EQ(shownIn(cube, Costs), costs) << name;
    }
    EXPECT_EQ(cube.errorOf(qmdsmvSetDisplayCurrencyEx, nullptr, nullptr), Error::StreamDamaged);
    // Without an option in the call, Euro's own 1 from addMoney is used, unlike the 0 that the
    // message leaves for Costs.
    EXPECT_EQ(cube.errorOf(qmdsmvSetDisplayCurrency, Sales, Euro), Error::None);
    EXPECT_EQ(shownIn(cube, Sales), std::pair(Euro, 1)) << "the currency's own option";
}

TEST(Currencies, FollowChangesOfRatesAndPeriods) {
    constexpr QmdsId Later = 203;
    const NewPath path;
    // The cube is built as dynamic because rates and links are changed below, after the commit.
    CubeBuild build(CubeBuild::Dynamic{}, *path);
    void* const driver = build.driver();
    const QmdsConnection cube = build.connection();
    build.dimension(CubeBuild::Measures, CubeBuild::AllMeasures, qmds::FlagMeasure);
    build.dimension(Years, Always, qmds::FlagTimeDimension);
    for (const QmdsId period : {Year2024, Year2025}) build.category(period, Years, Always);
    build.category(Later, Years, Always);
    build.measure(Sales, qmds::RollupKind::Sum);
    for (const QmdsCurrency& currency :
         {QmdsCurrency{"USD", Dollar, 0, 0, 2, "Dollar"}, {"EUR", Euro, 0, 0, 2, "Euro"}})
        build.done(qmdsmvInsertCurrency(driver, cube, &currency));
    build.done(qmdsmvSetDefaultCurrency(driver, cube, Dollar));
    for (const QmdsId period : std::vector<QmdsId>{Year2024, Year2025, Later}) {
        const QmdsExchangeRate rate{period, Euro, 2};
        build.done(qmdsmvInsertExchangeRate(driver, cube, &rate));
        build.row({period}, {QmdsValue::int32(10)});
    }
    build.commit();
    build.done(qmdsmvSetDisplayCurrency(driver, cube, Sales, Euro));
    const auto amount = [&](QmdsId period) {
        // A zero ends the list of ids that names a cell.
        const QmdsId cell[] = {Sales, period, 0};
        QmdsValue value{};
        build.done(qmdsmvQuery(driver, cube, cell, &value));
        return qmds::unpack(value).toDouble();
    };
    // Three periods of 10 at rate 2 make 60. With the last one at rate 5 it is 20 + 20 + 50 = 90,
    // so the total has to be worked out anew when a rate changes.
    EXPECT_EQ(amount(Always), 60);
    const QmdsExchangeRate rate{Later, Euro, 5};
    build.done(qmdsmvUpdateExchangeRate(driver, cube, &rate));
    EXPECT_EQ(amount(Always), 90);
    // Two periods share a rate until the third joins them.
    const auto move = [&](QmdsId period) {
        // The new link is made before the old one is deleted, so the period is never without a
        // parent.
        build.done(qmdsmvInsertDrill(driver, cube, Folder, period, 0));
        build.done(qmdsmvDeleteDrill(driver, cube, Always, period, 0));
    };
    build.category(Folder, Years, Always);
    move(Year2024);
    move(Year2025);
    // Both periods have rate 2, so 20 + 20 is 40. The third brings rate 5 and 50 more, and a
    // single rate for the whole folder would no longer give 90.
    EXPECT_EQ(amount(Folder), 40);
    move(Later);
    EXPECT_EQ(amount(Folder), 90);
}

}  // namespace
}  // namespace local::testing
