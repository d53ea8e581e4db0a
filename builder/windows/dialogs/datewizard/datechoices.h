// What the date wizard asks, and what follows from the answers. No widget.
//
// The questions are a table: the text, the choices, the field that takes the answer, and when it is asked.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "builder/modelaccess/calendar.h"
#include "builder/windows/sheets/shared/elementfield.h"

namespace windows {

struct DateChoices {
    DateDimensionPlan plan{};
    SourceElement source{};
    bool generate = false;  // the categories of a range at once
    std::uint32_t from = 0, to = 0;

    // Whether periods of this kind are wanted that aren't those of the calendar.
    bool lunarYears() const { return plan.years && plan.year != DateFunction::Year; }
    bool lunarQuarters() const { return plan.quarters && plan.quarter != DateFunction::Quarter; }
    bool lunarMonths() const { return plan.months && plan.month != DateFunction::Month; }
    bool isLunar() const { return lunarYears() || lunarQuarters() || lunarMonths(); }
};

// Quarters follow the years, and months both, where only one kind fits.
void settleKinds(DateChoices& choices);
// The first day from the chosen one on with which such a year can begin.
void settleYearStart(DateChoices& choices);

struct DateAnswer {
    std::string text;
    int value;
    std::function<bool(const DateChoices&)> possible{};  // none: always
};

struct DateQuestion {
    const char* text;
    std::vector<DateAnswer> answers;
    std::function<int(const DateChoices&)> get;
    std::function<void(DateChoices&, int)> set;
    std::function<bool(const DateChoices&)> asked{};  // none: always
};
// In their order. Before the last one people choose the year's first day and the working days.
const std::vector<DateQuestion>& dateQuestions();

}  // namespace windows
