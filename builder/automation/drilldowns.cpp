// Drill paths, and the calendars of those of time dimensions.
#include "builder/automation/calendars.h"
#include "builder/automation/items.h"
#include "builder/automation/lists.h"

namespace loomauto {
namespace {

// Shared by lwDrillDown and lwDateDrillDown, which adds the calendar.
Members drillDownRows() {
    Members rows = item();
    for (const Members& more : {
             deletes(),
             fields<LwDrillDown>({"Name", "IsPrimary", "DrillCode", "ShortName", "DrillInclusion"}),
             field<LwDrillDown>("ConvergenceLevel", {.detail = "JoinLevel"}),
             list("Levels", classes::levels),
             list("Categories", classes::childCategories),
         })
        join(rows, more);
    return rows;
}

void deleteDateDrillDown(const Object& self) {
    // Borrows the ordinary row of deletes() and relies on the deletion being its first row. The
    // rows are made once and kept for later calls.
    static const Members rows = deletes();
    try {
        rows.front().call(self, {});
    } catch (const LwError&) {
        // Any LwError of the deletion reaches the script as NotAllowed, without its own message;
        // other exceptions pass unchanged.
        throw Trouble(Problem::NotAllowed);
    }
}

int weekStart(const Object& self) {
    // Scripts see a flag while the settings hold a weekday number: a stored 2 reads as 1 << 2,
    // which is 4. The setter goes the other way through weekdayOf.
    return 1 << sessionOf(self).settings<LwDrillDown>(self)->calendar.weekStart;
}
void setWeekStart(const Object& self, int flag) {
    constexpr unsigned LastWeekday = 6;
    const unsigned weekday = weekdayOf(flag, "WeekStart");
    // Weekdays run from 0 to 6. Anything above is refused before the number is narrowed to eight
    // bits and stored.
    if (weekday > LastWeekday) throw Trouble(Problem::WrongValue, "WeekStart");
    sessionOf(self).edit<LwDrillDown>(self)->calendar.weekStart = static_cast<std::uint8_t>(weekday);
}

}  // namespace

const Class& classes::drillDowns() {
    static const Class made{
        "lwDrillDowns",
        45,
        {collectionByType(membersOf<ObjectType::DrillDown>), removes(membersOf<ObjectType::DrillDown>)}};
    return made;
}

// Lists the drill paths of a level without the row that removes them, which lwDrillDowns has.
const Class& classes::levelDrillDowns() {
    static const Class made{"lwLevelDrillDowns", 45, {collection(membersOf<ObjectType::DrillDown>)}};
    return made;
}

const Class& classes::drillDown() {
    static const Class made{"lwDrillDown", 4, {drillDownRows()}};
    return made;
}

// Its own Delete stands beside the one from drillDownRows, so that a refused deletion is reported
// as NotAllowed.
const Class& classes::dateDrillDown() {
    static const Class made{"lwDateDrillDown",
                            5,
                            {drillDownRows()},
                            {
                                fields<LwDrillDown>({"YearStartDay", "WeekSpan", "WeekAdd", "Lunar"}),
                                property("WeekStart", weekStart, setWeekStart),
                                calls("Delete", deleteDateDrillDown),
                            }};
    return made;
}

}  // namespace loomauto
