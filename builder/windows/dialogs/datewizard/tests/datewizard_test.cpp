// The date wizard: which questions follow from which answers, and the calendar that comes out.
#include "builder/windows/dialogs/datewizard/datewizard.h"

#include <set>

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
