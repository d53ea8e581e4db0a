/*
 * Turns weekday flags and date functions into bit numbers and period numbers, and writes a drafted
 * dimension into the model. DimensionDraft::update() either updates the dimension as it is or has
 * createWithLevels build a new time dimension from its source column. It then goes through the
 * levels and gives them the generation that the draft asks for. periodOf, defaultGeneration and
 * the draft's `generation` count periods alike, so their order must stay the same. The changes to
 * the model lie between the savepoint and its keep().
 */
#include "builder/automation/calendars.h"

#include <algorithm>
#include <bit>

#include "builder/modelaccess/calendar.h"
#include "builder/modelaccess/savepoint.h"

namespace loomauto {

unsigned weekdayOf(int flag, const char* detail) {
    if (flag == 0) throw Trouble(Problem::WrongValue, detail);
    // Counts the zeros below the lowest bit that is set: 1 gives 0, 4 gives 2, and 6, which is
    // Monday and Tuesday, gives 1. A flag of 0 has no such bit and is refused above.
    return static_cast<unsigned>(std::countr_zero(static_cast<unsigned>(flag)));
}

void setWeekday(std::uint32_t& days, unsigned weekday, bool works) {
    constexpr unsigned DaysOfWeek = 7;
    // A flag whose lowest bit is 128 or more ends up here as 7 or above and is ignored without an
    // error. Otherwise one bit changes: with days 62, Monday to Friday, adding Saturday gives 126
    // and taking Monday away gives 60.
    if (weekday >= DaysOfWeek) return;
    const std::uint32_t bit = 1u << weekday;
    days = works ? days | bit : days & ~bit;
}

std::size_t periodOf(DateFunction function) {
    // Holds the last function of each period, so lower_bound finds the first period that reaches
    // as far as `function`. It has to follow the order of the enumeration. A function behind Day
    // gives 5, so update() checks the result before using it as an index.
    constexpr DateFunction Last[] = {DateFunction::LunarYear, DateFunction::LunarQuarter, DateFunction::LunarMonth544,
                                     DateFunction::Week, DateFunction::Day};
    return static_cast<std::size_t>(std::ranges::lower_bound(Last, function) - Last);
}

DateGeneration defaultGeneration(std::size_t period) {
    constexpr DateGeneration Defaults[] = {DateGeneration::Need, DateGeneration::All, DateGeneration::All,
                                           DateGeneration::None, DateGeneration::None};
    // There is no check here: the period has to be 0 to 4.
    return Defaults[period];
}

namespace {

using DimensionDraft = DraftOf<LwDimension>;

// A new time dimension that is bound to a column gets its levels at once.
LwDimension createWithLevels(const DimensionDraft& draft, const Association& column) {
    const DimensionSettings& settings = *draft.edit;
    // What the draft says of a period goes before the default. If it says nothing, quarters and
    // months are made, weeks and days are not.
    const auto has = [&](std::size_t period) {
        return draft.generation[period].value_or(defaultGeneration(period)) != DateGeneration::None;
    };
    const LwDimension made = createDateDimension(LwModel(draft.edit.place()),
                                                 {.name = settings.name,
                                                  .column = column.reference.empty() ? column.label : column.reference,
                                                  .earliestDate = settings.calendar.earliestDate,
                                                  .latestDate = settings.calendar.latestDate,
                                                  .workDays = settings.calendar.workDays,
                                                  .quarters = has(1),
                                                  .months = has(2),
                                                  .weeks = has(3),
                                                  .days = has(4)});
    // These settings aren't among those given to createDateDimension, so a second edit brings them
    // over. A further setting that bound dimensions should keep has to be added here.
    Edit<LwDimension> others(made);
    others->description = settings.description;
    others->newCategoriesLocked = settings.newCategoriesLocked;
    others->excludeAutoPartition = settings.excludeAutoPartition;
    others->calendar.manualPeriod = settings.calendar.manualPeriod;
    return others.update();
}

}  // namespace

LwObject DimensionDraft::update() {
    const auto column = std::ranges::find(edit->associations, AssociationRole::Source, &Association::role);
    // Levels are made only for a time dimension that isn't in the model yet and has a source
    // column. An existing one is just updated.
    const bool getsLevels = !edit.object() && edit->time && column != edit->associations.end();
    Edit<LwDimension> tried = edit;
    const LwObject place = edit.place();
    // The place is the model itself or an object directly below it.
    Savepoint savepoint(place.kind() == ObjectType::Model ? LwModel(place) : LwModel(place.parent()));
    const LwDimension made = getsLevels ? createWithLevels(*this, *column) : tried.update();
    for (const LwLevel& level : made.levels().all()) {
        Edit<LwLevel> period(level);
        const std::size_t place = periodOf(period->period.function);
        // Levels without a known period, and those of which the draft says nothing, stay as they
        // are.
        if (place >= Periods || !generation[place]) continue;
        period->period.generation = *generation[place];
        period.update();
    }
    // Reached only if the dimension and its levels all went through; an exception before it leaves
    // the savepoint without keep().
    savepoint.keep();
    return made;
}

}  // namespace loomauto
