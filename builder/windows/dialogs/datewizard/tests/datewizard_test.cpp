// The date wizard: which questions follow from which answers, and the calendar that comes out.
#include "builder/windows/dialogs/datewizard/datewizard.h"

#include <algorithm>
#include <fstream>
#include <map>
#include <optional>
#include <set>

#include <QDate>
#include <QDateEdit>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>

#include "builder/modelaccess/testhost/testmodel.h"
#include "builder/windows/tests/builderfixture.h"
#include "dataserver/util/value.h"
#include "desktop/text.h"

namespace windows {
namespace {

using namespace desktop;

using enum DateFunction;

// A word of each question, as the wizard asks them one after the other.
std::vector<std::string> asked(DateChoices choices) {
    // The choices come by value, since settling changes them and the caller's must stay as they
    // were. They are settled before each question, so that its condition sees kinds that fit
    // together. A question without a condition is asked in any case.
    std::vector<std::string> words;
    for (const DateQuestion& question : dateQuestions()) {
        settleKinds(choices);
        if (!question.asked || question.asked(choices)) words.push_back(question.text);
    }
    return words;
}

bool asks(const DateChoices& choices, std::string_view part) {
    for (const std::string& text : asked(choices))
        if (text.find(part) != text.npos) return true;
    return false;
}

// All combinations of periods and kinds, against the rules as they are told.
TEST(DateWizard, AsksWhatTheAnswersLeaveOpen) {
    int combinations = 0;
    // The five low bits of periods switch the five periods on or off: 5 is binary 00101 and gives
    // years and months. With 2 kinds of years, 2 of quarters and 5 of months that makes 32 * 2 * 2
    // * 5 = 640 cases.
    for (int periods = 0; periods < 1 << 5; ++periods)
        for (const DateFunction year : {Year, LunarYear})
            for (const DateFunction quarter : {Quarter, LunarQuarter})
                for (const DateFunction month : {Month, LunarMonth, LunarMonth445, LunarMonth454, LunarMonth544}) {
                    DateChoices choices;
                    DateDimensionPlan& plan = choices.plan;
                    plan = {.years = bool(periods & 1),
                            .quarters = bool(periods & 2),
                            .months = bool(periods & 4),
                            .weeks = bool(periods & 8),
                            .days = bool(periods & 16),
                            .year = year,
                            .quarter = quarter,
                            .month = month};
                    ++combinations;
                    SCOPED_TRACE(combinations);
                    EXPECT_EQ(asks(choices, "kind of years"), plan.years);
                    EXPECT_EQ(asks(choices, "structure of quarters"), !plan.years && plan.quarters);
                    const bool lunarYear = plan.years && year == LunarYear;
                    // Years decide the kind of the quarters below them; the quarter's own kind
                    // counts only where there are no years.
                    const bool lunarQuarter = plan.quarters && (plan.years ? lunarYear : quarter == LunarQuarter);
                    const bool free = !plan.years && !plan.quarters;
                    // Calendar years or quarters leave just the calendar month, so the question is
                    // left out there.
                    EXPECT_EQ(asks(choices, "type of month"), plan.months && (free || lunarYear || lunarQuarter));
                    // The calls above settled copies. From here on the choices themselves are
                    // settled, and plan, being a reference into them, shows the result.
                    settleKinds(choices);
                    EXPECT_FALSE(plan.months && (lunarYear || lunarQuarter) && plan.month == Month);
                    // A lunar quarter has 13 weeks, which months of 4 weeks cannot fill evenly, so
                    // one of the patterns with a 5-week month has to take their place.
                    EXPECT_FALSE(plan.months && lunarQuarter && plan.month == LunarMonth);
                    // This has to be worked out after settling, which may have replaced a calendar
                    // month by a lunar one.
                    const bool lunarMonth = plan.months && plan.month != Month;
                    EXPECT_EQ(asks(choices, "first day of your week"),
                              plan.weeks || lunarYear || lunarQuarter || lunarMonth);
                    // At most one question for weeks that lie in two periods, and one for a further week.
                    EXPECT_EQ(asks(choices, "spans a month"), plan.weeks && plan.months && !lunarMonth);
                    // The further week goes to the longest lunar period in the plan: the year,
                    // else the quarter, else the month. The three conditions exclude each other,
                    // so no combination expects two of these questions.
                    EXPECT_EQ(asks(choices, "added to a year"), lunarYear);
                    EXPECT_EQ(asks(choices, "added to a quarter"), !lunarYear && lunarQuarter);
                    EXPECT_EQ(asks(choices, "added to a month"), !lunarYear && !lunarQuarter && lunarMonth);
                }
    EXPECT_EQ(combinations, 640);
}

// The same calendars by other means: each day is put into its period by itself.

const QDate LunarStart(2023, 1, 2);  // a Monday

// The space after each number keeps the keys apart: 1 and 11 give "1 11 ", while 11 and 1 give "11
// 1 ". Without it both would be "111".
std::string text(auto... parts) {
    return ((std::to_string(parts) + " ") + ...);
}
// How many periods of so many days lie before the one that the day is in.
int lunar(const QDate& day, int days) {
    const int since = static_cast<int>(LunarStart.daysTo(day));
    // Division in C++ rounds towards zero, which would put the days just before the start into
    // period 0. The second branch rounds down instead: with 7 days, -1 and -7 both give -1, and -8
    // gives -1 - 7 / 7 = -2.
    return since >= 0 ? since / days : -1 - (-1 - since) / days;
}

// Gives a key that is equal for two days exactly when they share a period. The keys are compared
// with each other and counted, but not with the names or codes in the model.
std::string periodOf(DateFunction function, const QDate& day) {
    constexpr int Week = 7, LongMonth = 4 * Week, LunarQuarterDays = 13 * Week, LunarYearDays = 52 * Week;
    switch (function) {
        case Year:
            return text(day.year());
        case Quarter:
            return text(day.year(), (day.month() - 1) / 3);
        case Month:
            return text(day.year(), day.month());
        case DateFunction::Week:  // begins on Sunday, and is split where a month ends
            // Adding 1 to the Julian day makes Sundays divisible by 7: Sunday, 1 January 2023, is
            // day 2459946, and 2459947 / 7 is 351421 without a remainder. The Saturday before
            // gives 351420. Year and month in the key do the splitting at a month's end.
            return text(day.year(), day.month(), (day.toJulianDay() + 1) / Week);
        case Day:
            return text(day.toJulianDay());
        case LunarYear:
            return text(lunar(day, LunarYearDays));
        case LunarQuarter:
            return text(lunar(day, LunarQuarterDays));
        case LunarMonth:
            return text(lunar(day, LongMonth));
        default: {  // 4-4-5
            const int quarter = lunar(day, LunarQuarterDays);
            const int inQuarter = static_cast<int>(LunarStart.daysTo(day)) - quarter * LunarQuarterDays;
            // Days 0 to 27 are month 0, days 28 to 55 month 1, and days 56 to 90 month 2. The last
            // week, from day 84, would come out as 3 and is drawn back to 2 by the minimum.
            return text(quarter, std::min(inQuarter / LongMonth, 2));
        }
    }
}

LwDimension make(const LwModel& model, const std::string& name, const std::vector<DateFunction>& functions) {
    DateChoices choices;
    DateDimensionPlan& plan = choices.plan;
    plan = {.name = name, .column = "Date", .years = false, .quarters = false, .months = false};
    for (const DateFunction function : functions) {
        // The comparisons rest on the order of the enumerators: kinds of years come first, then
        // quarters, then months, with weeks and days behind them. A new kind in the wrong place
        // would end up in the wrong period.
        if (function <= LunarYear)
            plan.years = true, plan.year = function;
        else if (function <= LunarQuarter)
            plan.quarters = true, plan.quarter = function;
        else if (function <= LunarMonth544)
            plan.months = true, plan.month = function;
        else
            (function == Week ? plan.weeks : plan.days) = true;
    }
    // The start has to agree with periodOf(): lunar periods count from Monday, 2 January 2023, and
    // calendar weeks begin on Sunday. isLunar() looks at the choices, so the periods must be
    // filled in before. The bool becomes 1 for Monday and 0 for Sunday.
    plan.yearStart = choices.isLunar() ? 20230102 : 20230101;
    plan.weekStart = choices.isLunar();
    // periodOf() counts lunar years of exactly 364 days, so a further week would shift all later
    // periods against it.
    plan.extraWeek = ExtraWeek::None;
    settleKinds(choices);
    return createDateDimension(model, plan);
}

TEST(DateWizard, MakesTheCalendarThatWasChosen) {
    const std::vector<DateFunction> calendars[] = {
        {Year, Quarter, Month},
        {Year, Month, Week, Day},
        {Quarter, Day},
        {LunarYear, LunarQuarter, LunarMonth445},
        {LunarYear, LunarMonth, Day},
        {LunarQuarter, LunarMonth445},
    };
    Builder builder;
    builder.openShop();
    int count = 0;
    for (const std::vector<DateFunction>& functions : calendars) {
        SCOPED_TRACE(count);
        const LwDimension made = make(builder.model(), "Calendar " + std::to_string(count++), functions);
        // One lunar year and one lunar quarter, 455 days, from 2 January 2023 to 31 March 2024.
        // This crosses the end of a year in both kinds of calendar, so periods that wrongly run
        // together or split at that point change the counts.
        constexpr int Days = 364 + 91;
        generateDates(made, 20230102, LunarStart.addDays(Days - 1).toString("yyyyMMdd").toUInt());
        ASSERT_EQ(made.levels().count(), functions.size());
        for (std::size_t i = 0; i < functions.size(); ++i) {
            std::set<std::string> expected;
            // The set keeps one key for each period, so its size is the number of categories the
            // level should have. For lunar years, quarters and 4-4-5 months that is 2, 5 and 15.
            for (int day = 0; day < Days; ++day) expected.insert(periodOf(functions[i], LunarStart.addDays(day)));
            EXPECT_EQ(Edit<LwLevel>(made.levels()[i])->period.function, functions[i]);
            EXPECT_EQ(made.levels()[i].categories().count(), expected.size()) << made.levels()[i].name();
        }
    }
}

// None: the cube leaves the category out, as it has no rows.
std::optional<double> revenueOf(QmdsConnection cube, const LwDimension& dimension, const std::string& code) {
    QmdsMeasure revenue{};
    QmdsDimension found{};
    QmdsCategory category{};
    EXPECT_EQ(qmdsFindMeasure(cube, "Revenue", &revenue), 0);
    EXPECT_EQ(qmdsFindDimension(cube, dimension.name().c_str(), &found), 0);
    // A category that the cube does not know is no failure here, unlike the measure and the
    // dimension, which have to be found.
    if (qmdsFindCategory(cube, found.id, code.c_str(), &category) != 0) return {};
    // The query gets no count along with the array; the 0 closes the list of ids.
    const QmdsId place[] = {revenue.id, category.id, 0};
    QmdsValue value;
    EXPECT_EQ(qmdsQuery(cube, place, &value), 0);
    // The value is read only after the flush, and until then it must stay alive, since the query
    // holds its address.
    EXPECT_EQ(qmdsFlushQueries(cube), 0);
    return qmds::isPresent(value.state) ? std::optional(qmds::unpack(value).toDouble()) : std::nullopt;
}

TEST(DateWizard, GivesCubesTheRightTotals) {
    const std::vector<DateFunction> calendars[] = {{Year, Month, Week}, {LunarYear, LunarQuarter, LunarMonth445}};
    Builder builder;
    builder.openShop();
    std::vector<LwDimension> made;
    for (const auto& functions : calendars)
        made.push_back(make(builder.model(), "Calendar " + std::to_string(made.size()), functions));
    // The answer is laid ready before the call that raises the message, as createCubes() would
    // otherwise wait for somebody to press the button.
    test::answer("OK");  // there are more weeks in a year than the builder likes
    builder.document.createCubes();
    const QmdsConnection cube = openCube(builder.file("shop.mdc"));
    ASSERT_NE(cube, QmdsConnection{});
    std::vector<std::pair<QDate, double>> sales;
    std::ifstream rows(builder.file("sales.csv"));
    std::string row;
    // The first getline takes the line of headings away, so that the loop starts with the first
    // sale.
    for (std::getline(rows, row); std::getline(rows, row);)
        sales.emplace_back(QDate::fromString(qt(row.substr(0, 10)), Qt::ISODate),
                           std::atof(row.substr(row.rfind(',') + 1).c_str()));
    for (std::size_t i = 0; i < made.size(); ++i)
        for (std::size_t level = 0; level < calendars[i].size(); ++level) {
            std::map<std::string, double> sums;
            // Sales from before the lunar start are put into periods too, with negative numbers,
            // which is why lunar() has to round down.
            for (const auto& [day, revenue] : sales) sums[periodOf(calendars[i][level], day)] += revenue;
            std::vector<double> expected, found;
            for (const auto& [period, sum] : sums) expected.push_back(sum);
            for (const LwCategory& category : made[i].levels()[level].categories())
                if (const auto sum = revenueOf(cube, made[i], Edit<LwCategory>(category)->code)) found.push_back(*sum);
            // Nothing ties a category's code to a key of periodOf(), so the totals are paired by
            // size: both lists are sorted and compared place by place.
            std::ranges::sort(expected);
            std::ranges::sort(found);
            // This has to be an ASSERT: the loop below uses one index for both lists and would run
            // past the shorter one.
            ASSERT_EQ(found.size(), expected.size()) << made[i].levels()[level].name();
            for (std::size_t each = 0; each < found.size(); ++each) EXPECT_NEAR(found[each], expected[each], 0.005);
        }
    qmdsClose(cube);
}

TEST(DateWizard, MakesATimeDimensionWithArrowsAndEnter) {
    Builder builder;
    builder.openShop();
    // The steps are registered here and run while the wizard is open, which happens in the
    // choose() further down.
    test::onDialog([&](QWidget& wizard) {
        EXPECT_FALSE(test::find("Next").isEnabled());
        test::type("Dates");
        test::answer("OK");
        test::key("Return");  // the shop has one of this name
        test::enter("Name", "Years");
        test::checkWindow(wizard);
        test::key("Return");
        test::checkWindow(wizard);
        EXPECT_EQ(utf8(test::find<QLineEdit>("Source column").text()), "Date");  // the only one of dates
        // canFinish() wants a name and a source column. The name is there by now, so emptying the
        // column has to disable Finish, and filling it in again has to bring it back.
        test::enter("Source column", "");
        EXPECT_FALSE(test::find("Finish").isEnabled());
        test::enter("Source column", "Date");
        EXPECT_TRUE(test::find("Finish").isEnabled());
        test::key("Return");  // years
        test::checkWindow(wizard);
        test::key("Return");  // their kind
        test::key("Down");
        test::key("Return");  // lunar years: quarters
        test::key("Down");
        test::key("Return");  // none: months
        test::key("Return");  // their kind
        test::checkWindow(wizard);
        // The lunar years chosen before rule out calendar months, so that choice is shown but
        // cannot be taken.
        EXPECT_FALSE(test::find("Calendar month").isEnabled());
        test::press("4-week (lunar) month");
        test::key("Return");  // weeks
        test::key("Return");  // days
        test::key("Return");  // the week's first day
        test::press("Monday");
        test::key("Return");  // a further week
        test::key("Return");  // the year's first day
        test::checkWindow(wizard);
        test::key("Return");  // dates at once
        test::press("Yes");
        // commit() sees that dates are wanted while another page is open, so it turns to the range
        // and returns false. The second Finish, from the range page, makes the dimension.
        test::press("Finish");  // the range is still open
        test::checkWindow(wizard);
        test::enter("Starting", "20230101");
        EXPECT_EQ(utf8(test::find<QDateEdit>("Starting").text()), "20230101");
        test::enter("Ending", "20231231");
        EXPECT_EQ(utf8(test::find<QDateEdit>("Ending").text()), "20231231");
        test::press("Finish");
    });
    test::choose(DateWizard);
    const LwDimension made = builder.model().dimensions().find("Years");
    ASSERT_TRUE(made);
    std::vector<DateFunction> functions;
    for (const LwLevel& level : made.levels()) functions.push_back(Edit<LwLevel>(level)->period.function);
    EXPECT_EQ(functions, (std::vector{DateFunction::LunarYear, DateFunction::LunarMonth}));
    // 2023 has 365 days, and 365 / 28 is a little over 13. A month that is merely touched at
    // either end adds one more, hence a lower bound and no exact number.
    EXPECT_GE(made.levels()[1].categories().count(), 13u);
    // One Undo has to take back the dimension and its dates together, because commit() puts both
    // into a single step.
    test::choose(Undo);
    EXPECT_FALSE(builder.model().dimensions().find("Years"));
}

// The answers given up to Esc live in the wizard's choices alone. The unchanged flag and the
// shop's three dimensions show that none of them reached the model.
TEST(DateWizard, LeavesNothingBehindWhenItIsCancelled) {
    Builder builder;
    builder.openShop();
    test::onDialog([&](QWidget&) {
        test::type("Years");
        test::key("Return");
        test::key("Down");
        test::key("Return");
        test::key("Esc");
    });
    test::choose(DateWizard);
    EXPECT_FALSE(builder.model().isChanged());
    EXPECT_EQ(builder.model().dimensions().count(), 3u);
}

}  // namespace
}  // namespace windows
