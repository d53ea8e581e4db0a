/*
 * Builds the ordered table of the wizard's questions and keeps the answers in agreement with each
 * other. Every question reads and sets its value as an int through two functions, so one kind of
 * page can show them all, and its condition looks at earlier answers to decide whether it is
 * asked. settleKinds fills in kinds that follow from other answers, so it has to run before later
 * conditions are tested. settleYearStart needs the first day of the week to be chosen already.
 */
#include "builder/windows/dialogs/datewizard/datechoices.h"

namespace windows {
namespace {

using Plan = DateDimensionPlan;
using Asked = std::function<bool(const DateChoices&)>;

// The field is given as a pointer to member, so get and set work on whatever DateChoices they are
// handed and hold no state of their own.
DateQuestion yesOrNo(const char* text, bool Plan::*field) {
    return {text,
            {{"&Yes", true}, {"N&o", false}},
            [=](const DateChoices& choices) { return int{choices.plan.*field}; },
            [=](DateChoices& choices, int answer) { choices.plan.*field = answer != 0; }};
}

// Answers carry the field's values as int, and set casts them back. Each answer must therefore
// have a value that the field's type knows.
template <class Value>
DateQuestion choice(const char* text, std::vector<DateAnswer> answers, Value Plan::*field, Asked asked) {
    return {text, std::move(answers), [=](const DateChoices& choices) { return static_cast<int>(choices.plan.*field); },
            [=](DateChoices& choices, int answer) { choices.plan.*field = static_cast<Value>(answer); },
            std::move(asked)};
}

// What becomes of a week that lies in two months, quarters or years.
DateQuestion partialWeeks(const std::string& period, const char* text, Asked asked) {
    // The questions for month, quarter and year all write this one field. Their conditions exclude
    // each other, so at most one of them is asked.
    return choice(text,
                  {{"Include in f&irst " + period, int(PartialWeek::First)},
                   {"Include in &second " + period, int(PartialWeek::Last)},
                   {"Include in " + period + " containing bi&ggest part", int(PartialWeek::Largest)},
                   {"S&plit between the two", int(PartialWeek::Split)},
                   {"Split, but &do not create 1-day weeks", int(PartialWeek::SplitIfGreater)}},
                  &Plan::partialWeek, std::move(asked));
}

// The days that are left at the end of a period of whole weeks.
DateQuestion extraWeek(const std::string& period, const char* text, Asked asked) {
    std::vector<DateAnswer> answers{{"N&one, do not add extra weeks", int(ExtraWeek::None)}};
    constexpr int Fewest = 4, Most = 7;
    // The fewest days are listed first, but the values run the other way: 7 days give Seven
    // itself, 4 days give Seven + 3. This relies on the values after Seven standing for 6, 5 and 4
    // days in that order.
    for (int days = Fewest; days <= Most; ++days)
        answers.push_back({"When there are &" + std::to_string(days) + " extra days at " + period + " end",
                           int(ExtraWeek::Seven) + Most - days});
    return choice(text, std::move(answers), &Plan::extraWeek, std::move(asked));
}

// lunarMonths() is also false when no months are wanted, so the wish for months has to be tested
// separately. The same goes for quarters and years below.
bool calendarMonths(const DateChoices& choices) {
    return choices.plan.months && !choices.lunarMonths();
}
bool calendarQuarters(const DateChoices& choices) {
    return choices.plan.quarters && !choices.lunarQuarters();
}
bool calendarYears(const DateChoices& choices) {
    return choices.plan.years && !choices.lunarYears();
}

// Three months of four weeks are 12 weeks and can't fill a quarter of 13, so that answer is closed
// with lunar quarters. Calendar months fit neither lunar quarters nor lunar years.
std::vector<DateAnswer> monthKinds() {
    return {{"5-4-4 &week pattern", int(DateFunction::LunarMonth544)},
            {"4-5-4 w&eek pattern", int(DateFunction::LunarMonth454)},
            {"4-4-5 wee&k pattern", int(DateFunction::LunarMonth445)},
            {"4-week (&lunar) month", int(DateFunction::LunarMonth),
             [](const DateChoices& choices) { return !choices.lunarQuarters(); }},
            {"&Calendar month", int(DateFunction::Month),
             [](const DateChoices& choices) { return !choices.lunarYears() && !choices.lunarQuarters(); }}};
}

// Days count from Sunday as 0, in the same order as the boxes for the working days.
std::vector<DateAnswer> weekdays() {
    return {{"&Sunday", 0},   {"&Monday", 1}, {"&Tuesday", 2}, {"&Wednesday", 3},
            {"T&hursday", 4}, {"F&riday", 5}, {"S&aturday", 6}};
}

std::vector<DateQuestion> makeQuestions() {
    // The order matters: conditions refer only to answers given further up. The kind of quarter,
    // for instance, is asked only without years, because years decide it otherwise.
    std::vector<DateQuestion> questions{
        yesOrNo("Do you want years in this dimension?", &Plan::years),
        choice("Please choose the kind of years you want:",
               {{"&Calendar years of 365 (or 366) days", int(DateFunction::Year)},
                {"&Lunar years of 52 weeks", int(DateFunction::LunarYear)}},
               &Plan::year, [](const DateChoices& choices) { return choices.plan.years; }),
        yesOrNo("Do you want quarter-years in this dimension?", &Plan::quarters),
        choice("Please choose the structure of quarters for this dimension:",
               {{"&3 calendar months", int(DateFunction::Quarter)}, {"&13 weeks", int(DateFunction::LunarQuarter)}},
               &Plan::quarter, [](const DateChoices& choices) { return !choices.plan.years && choices.plan.quarters; }),
        yesOrNo("Do you want months in this dimension?", &Plan::months),
        choice("Please choose the type of month for this dimension:", monthKinds(), &Plan::month,
               [](const DateChoices& choices) {
                   // Calendar years or quarters leave only calendar months, which settleKinds sets
                   // without asking.
                   return choices.plan.months && !calendarYears(choices) && !calendarQuarters(choices);
               }),
        yesOrNo("Do you want weeks in this dimension?", &Plan::weeks),
        yesOrNo("Do you want days in this dimension?", &Plan::days),
        choice("Please choose the first day of your week:", weekdays(), &Plan::weekStart,
               [](const DateChoices& choices) { return choices.plan.weeks || choices.isLunar(); }),
        partialWeeks("month", "How should a week which spans a month boundary be treated?",
                     [](const DateChoices& choices) { return choices.plan.weeks && calendarMonths(choices); }),
        partialWeeks("quarter", "How should a week which spans a quarter boundary be treated?",
                     [](const DateChoices& choices) {
                         // Split weeks are settled for the shortest calendar period there is. With
                         // calendar months and quarters both wanted, only the question about
                         // months is asked.
                         return choices.plan.weeks && !calendarMonths(choices) && calendarQuarters(choices);
                     }),
        partialWeeks("year", "How should a week which spans a year boundary be treated?",
                     [](const DateChoices& choices) {
                         // Years get their turn only when neither months nor quarters of the
                         // calendar are there.
                         return choices.plan.weeks && !calendarMonths(choices) && !calendarQuarters(choices) &&
                                calendarYears(choices);
                     }),
        extraWeek("month", "Under what conditions should an extra week be added to a month?",
                  [](const DateChoices& choices) {
                      // Extra weeks go the other way, to the longest lunar period: lunar years
                      // first, then quarters, and months only when neither of those is lunar.
                      return !choices.lunarYears() && !choices.lunarQuarters() && choices.lunarMonths();
                  }),
        extraWeek("quarter", "Under what conditions should an extra week be added to a quarter?",
                  [](const DateChoices& choices) { return !choices.lunarYears() && choices.lunarQuarters(); }),
        extraWeek("year", "Under what conditions should an extra week be added to a year?",
                  [](const DateChoices& choices) { return choices.lunarYears(); }),
    };
    // Has to stay last, since DateQuestionPage knows the last question by its place. It is written
    // out because its field lies in DateChoices and not in the plan, where the helpers above look.
    questions.push_back({"Do you want to generate the categories now?",
                         {{"&Yes", true}, {"N&o", false}},
                         [](const DateChoices& choices) { return int{choices.generate}; },
                         [](DateChoices& choices, int answer) { choices.generate = answer != 0; }});
    return questions;
}

}  // namespace

const std::vector<DateQuestion>& dateQuestions() {
    // Made once and never changed, so pages can keep references to single questions.
    static const std::vector<DateQuestion> questions = makeQuestions();
    return questions;
}

// Works from the longest period to the shortest, since months depend on the kind of quarter that
// was just set.
void settleKinds(DateChoices& choices) {
    DateDimensionPlan& plan = choices.plan;
    if (plan.years) plan.quarter = choices.lunarYears() ? DateFunction::LunarQuarter : DateFunction::Quarter;
    // Months without years or quarters have nothing to fit, so the chosen kind stays.
    if (!plan.months || (!plan.years && !plan.quarters)) return;
    if (calendarYears(choices) || calendarQuarters(choices)) {
        plan.month = DateFunction::Month;
        return;
    }
    // 13 weeks make three months only in one of the patterns.
    if (plan.quarters && (plan.month == DateFunction::Month || plan.month == DateFunction::LunarMonth))
        plan.month = DateFunction::LunarMonth445;
    // Reached with lunar years and no quarters: a calendar month becomes one of four weeks, while
    // a chosen pattern such as LunarMonth454 is kept.
    if (plan.month == DateFunction::Month) plan.month = DateFunction::LunarMonth;
}

void settleYearStart(DateChoices& choices) {
    if (!choices.lunarYears() && !choices.lunarQuarters()) return;
    constexpr int DaysOfWeek = 7;
    std::uint32_t& day = choices.plan.yearStart;
    // Moves the day in the plan itself, one day at a time, and stops at the first that fits. A
    // week of steps bounds the search; a day that fits already isn't moved.
    for (int i = 0; i < DaysOfWeek && !canBeginYear(day, choices.plan.weekStart); ++i) day = addDays(day, 1);
}

}  // namespace windows
