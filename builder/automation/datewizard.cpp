// Makes a whole time dimension from a few settings. Nothing is in the model before CreateDateDimension.
#include "builder/automation/calendars.h"
#include "builder/automation/items.h"
#include "builder/automation/lists.h"
#include "builder/modelaccess/calendar.h"

namespace loomauto {
namespace {

// The state behind one wizard object. The setters only fill the plan, and made stays empty until
// create has run, which is how create knows whether there is still work to do.
struct DateWizard {
    Object model;
    DateDimensionPlan plan{};
    LwDimension made{};

    LwDimension create() {
        // The plan is used once. Later calls return the same dimension, even when settings of the
        // plan were changed in between.
        if (!made) made = createDateDimension(sessionOf(model).model(), plan);
        // When the dimension has been deleted since, the call fails with Gone. As made stays set,
        // the wizard does not build a second one.
        if (!made.exists()) throw Trouble(Problem::Gone);
        return made;
    }
};

template <class T>
Members writesPlan(const std::string& name, T DateDimensionPlan::*part) {
    // The pointer to a member picks the field of the plan, so one template serves all plain
    // settings. Values are stored as they come, without a check.
    return writes(name, [part](DateWizard* wizard, T value) { wizard->plan.*part = value; });
}

// Kinds of years, quarters and months are those that their levels have.
Members writesKind(const std::string& name, DateFunction DateDimensionPlan::*part, std::size_t period) {
    return writes(name, [=](DateWizard* wizard, int kind) {
        const auto function = static_cast<DateFunction>(kind);
        // The range is tested first, so periodOf is asked only about functions between None and
        // Day. A function of months given to YearType has period 2 instead of 0 and is refused
        // under the name YearType.
        if (kind <= static_cast<int>(DateFunction::None) || kind > static_cast<int>(DateFunction::Day) ||
            periodOf(function) != period)
            throw Trouble(Problem::WrongProperty, name);
        wizard->plan.*part = function;
    });
}

void setSpan(DateWizard* wizard, int span) {
    // A number out of range is an error here and leaves the plan alone, whereas setAdd quietly
    // falls back to None.
    if (span < static_cast<int>(PartialWeek::First) || span > static_cast<int>(PartialWeek::Ignore))
        throw Trouble(Problem::WrongProperty, "WeekSpan");
    wizard->plan.partialWeek = static_cast<PartialWeek>(span);
}

// Others than the first five stand for none.
void setAdd(DateWizard* wizard, int add) {
    const bool known = add >= static_cast<int>(ExtraWeek::None) && add <= static_cast<int>(ExtraWeek::FourOrMore);
    wizard->plan.extraWeek = known ? static_cast<ExtraWeek>(add) : ExtraWeek::None;
}

void enable(DateWizard* wizard, std::size_t period, bool enabled) {
    // The order of this table is the numbering of periods: 0 years, 1 quarters, 2 months, 3 weeks,
    // 4 days. A period of 5 or more changes nothing and is no error.
    constexpr bool DateDimensionPlan::*Periods[] = {&DateDimensionPlan::years, &DateDimensionPlan::quarters,
                                                    &DateDimensionPlan::months, &DateDimensionPlan::weeks,
                                                    &DateDimensionPlan::days};
    if (period < std::size(Periods)) wizard->plan.*Periods[period] = enabled;
}

void bind(const Object& self, const Object& reference, int role, const Optional& context) {
    const Association column = associationWith(self, reference, role, context);
    // Only the label of the column goes into the plan; the association itself is not kept.
    sessionOf(self).state<DateWizard>(self)->plan.column = column.label;
}

}  // namespace

Object dateWizard(const Object& model) {
    (void)sessionOf(model).record(model);  // it must be open
    // The wizard starts with an empty plan and lives in the session. The bind function fetches it
    // with state, while the other methods are handed a pointer to it.
    return sessionOf(model).keep(classes::dateWizard(), DateWizard{model});
}

const Class& classes::dateWizard() {
    using Plan = DateDimensionPlan;
    static const Class made{
        "lwDateWizard",
        35,
        {basics(), releases()},
        {
            reads("Parent", [](DateWizard* wizard) { return wizard->model; }),
            writesPlan("DimensionName", &Plan::name),
            writesPlan("EarliestDate", &Plan::earliestDate),
            writesPlan("LatestDate", &Plan::latestDate),
            writesPlan("YearStartDay", &Plan::yearStart),
            writesPlan("WeekStartDay", &Plan::weekStart),
            writesPlan("WorkingDays", &Plan::workDays),
            writesKind("YearType", &Plan::year, 0),
            writesKind("QuarterType", &Plan::quarter, 1),
            writesKind("MonthType", &Plan::month, 2),
            writes("WeekSpan", setSpan),
            writes("WeekAdd", setAdd),
            writes("GenerateDates", [](DateWizard*, bool) {}),  // these are made by GenerateDateCategories alone
            calls("SetEnableTimePeriod", enable),
            calls("SetWorkingDay",
                  [](DateWizard* wizard, int flag, bool works) {
                      // Changes one day in the same workDays that WorkingDays writes whole, so a
                      // script must set WorkingDays first or lose its single days.
                      setWeekday(wizard->plan.workDays, weekdayOf(flag, "WorkingDay"), works);
                  }),
            calls("DimensionAssociateWith", bind),
            calls("CreateDateDimension", &DateWizard::create, {.failure = "Build"}),
        }};
    return made;
}

}  // namespace loomauto
