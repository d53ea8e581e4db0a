// The date wizard: which questions follow from which answers, and the calendar that comes out.
#include "builder/windows/dialogs/datewizard/datewizard.h"

#include <set>

#include <QDate>
#include <QDateEdit>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>

#include "builder/windows/tests/builderfixture.h"
#include "desktop/text.h"

namespace windows {
namespace {

using namespace desktop;

// A word of each question, as the wizard asks them one after the other.
std::vector<std::string> asked(DateChoices choices) {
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
    using enum DateFunction;
    int combinations = 0;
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
                    const bool lunarQuarter = plan.quarters && (plan.years ? lunarYear : quarter == LunarQuarter);
                    const bool free = !plan.years && !plan.quarters;
                    EXPECT_EQ(asks(choices, "type of month"), plan.months && (free || lunarYear || lunarQuarter));
                    settleKinds(choices);
                    EXPECT_FALSE(plan.months && (lunarYear || lunarQuarter) && plan.month == Month);
                    EXPECT_FALSE(plan.months && lunarQuarter && plan.month == LunarMonth);
                    const bool lunarMonth = plan.months && plan.month != Month;
                    EXPECT_EQ(asks(choices, "first day of your week"),
                              plan.weeks || lunarYear || lunarQuarter || lunarMonth);
                    // At most one question for weeks that lie in two periods, and one for a further week.
                    EXPECT_EQ(asks(choices, "spans a month"), plan.weeks && plan.months && !lunarMonth);
                    EXPECT_EQ(asks(choices, "added to a year"), lunarYear);
                    EXPECT_EQ(asks(choices, "added to a quarter"), !lunarYear && lunarQuarter);
                    EXPECT_EQ(asks(choices, "added to a month"), !lunarYear && !lunarQuarter && lunarMonth);
                }
    EXPECT_EQ(combinations, 640);
}

// Days are put into periods one by one, by a calendar of Qt's.
struct Period {
    DateFunction function;
    std::function<std::string(const QDate&)> of;
};

int weekOf(const QDate& day, int weekStart) {  // counted from a Sunday long ago
    return static_cast<int>((day.toJulianDay() + 1 - weekStart) / 7);
}

TEST(DateWizard, MakesTheCalendarThatWasChosen) {
    using enum DateFunction;
    const QDate lunarStart(2023, 1, 2);  // a Monday
    const auto lunarDay = [=](const QDate& day) { return static_cast<int>(lunarStart.daysTo(day)); };
    const auto number = [](auto... parts) { return ((std::to_string(parts) + " ") + ...); };
    const Period year{Year, [=](const QDate& day) { return number(day.year()); }};
    const Period quarter{Quarter, [=](const QDate& day) { return number(day.year(), (day.month() - 1) / 3); }};
    const Period month{Month, [=](const QDate& day) { return number(day.year(), day.month()); }};
    // Weeks are split where a month ends.
    const Period week{Week, [=](const QDate& day) { return number(day.year(), day.month(), weekOf(day, 0)); }};
    const Period day{Day, [=](const QDate& day) { return number(day.toJulianDay()); }};
    const Period lunarYear{LunarYear, [=](const QDate& day) { return number(lunarDay(day) / 364); }};
    const Period lunarQuarter{LunarQuarter, [=](const QDate& day) { return number(lunarDay(day) / 91); }};
    const Period pattern445{LunarMonth445, [=](const QDate& day) {
                                return number(lunarDay(day) / 91, std::min(lunarDay(day) % 91 / 28, 2));
                            }};
    const Period fourWeeks{LunarMonth, [=](const QDate& day) { return number(lunarDay(day) / 28); }};

    const std::vector<Period> calendars[] = {
        {year, quarter, month},      {year, month, week, day},   {quarter, day}, {lunarYear, lunarQuarter, pattern445},
        {lunarYear, fourWeeks, day}, {lunarQuarter, pattern445},
    };
    Builder builder;
    builder.openShop();
    int count = 0;
    for (const std::vector<Period>& periods : calendars) {
        SCOPED_TRACE(count);
        DateChoices choices;
        DateDimensionPlan& plan = choices.plan;
        plan = {.name = "Calendar " + std::to_string(count++),
                .column = "Date",
                .years = false,
                .quarters = false,
                .months = false};
        for (const Period& period : periods) {
            const DateFunction function = period.function;
            if (function <= LunarYear)
                plan.years = true, plan.year = function;
            else if (function <= LunarQuarter)
                plan.quarters = true, plan.quarter = function;
            else if (function <= LunarMonth544)
                plan.months = true, plan.month = function;
            else
                (function == Week ? plan.weeks : plan.days) = true;
        }
        const bool lunar = choices.isLunar();
        plan.yearStart = lunar ? 20230102 : 20230101;
        plan.weekStart = lunar;
        plan.extraWeek = ExtraWeek::None;
        settleKinds(choices);
        const LwDimension made = createDateDimension(builder.model(), plan);
        // A year and a quarter.
        const QDate first = lunar ? lunarStart : QDate(2023, 1, 1);
        const QDate last = lunar ? lunarStart.addDays(364 + 91 - 1) : QDate(2024, 3, 31);
        generateDates(made, first.toString("yyyyMMdd").toUInt(), last.toString("yyyyMMdd").toUInt());
        ASSERT_EQ(made.levels().count(), periods.size());
        for (std::size_t i = 0; i < periods.size(); ++i) {
            std::set<std::string> expected;
            for (QDate day = first; day <= last; day = day.addDays(1)) expected.insert(periods[i].of(day));
            const LwLevel level = made.levels()[i];
            EXPECT_EQ(Edit<LwLevel>(level)->period.function, periods[i].function);
            EXPECT_EQ(level.categories().count(), expected.size()) << level.name();
        }
    }
}

TEST(DateWizard, MakesATimeDimensionWithArrowsAndEnter) {
    Builder builder;
    builder.openShop();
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
    EXPECT_GE(made.levels()[1].categories().count(), 13u);
    test::choose(Undo);
    EXPECT_FALSE(builder.model().dimensions().find("Years"));
}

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
