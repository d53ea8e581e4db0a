// Dimensions, and what only those of time have.
#include <bit>

#include "builder/automation/allocations.h"
#include "builder/automation/calendars.h"
#include "builder/automation/items.h"
#include "builder/automation/lists.h"
#include "builder/modelaccess/calendar.h"
#include "builder/modelaccess/runs.h"

namespace loomauto {
namespace {

// ---- Categories by their codes

LwCategory findCategory(const LwDimension& dimension, const std::string& code) {
    const LwCategory found = dimension.findCategory(code);
    // Has three outcomes: an unknown code gives an empty category, a code of another kind of
    // category is an error, and a regular category is returned.
    if (found && found.kind() != ObjectType::Category) throw Trouble(Problem::Gone, "FindCategoryByCatCode");
    return found;
}

LwCategory defaultCategory(const Object& self) {
    const std::string code = sessionOf(self).settings<LwDimension>(self)->defaultCategory;
    // The settings hold a code and not a category, so it is looked up on each call. An empty code
    // means that there is no default and skips the search. A code that is no longer found gives an
    // empty category too.
    return code.empty() ? LwCategory() : findCategory(handleOf<LwDimension>(self), code);
}

void setDefaultCategory(const Object& self, const RegularCategory& category) {
    Session& session = sessionOf(self);
    // The category is opened only to read its code. The update follows in the same call, so the
    // script need not call Update for this.
    session.edit<LwDimension>(self)->defaultCategory = Edit<LwCategory>(LwCategory(category))->code;
    session.update(self);
}

// ---- What all dimensions have

void cleanOne(const LwDimension& dimension, std::uint32_t date) {
    // The run belongs to the model, which is the parent of the dimension; the options confine it
    // to this dimension and date.
    cleanHouse(LwModel(dimension.parent()), {.dimension = dimension, .date = date});
}

// All that lwDimension has, and the base of lwDateDimension, which adds the rows of time.
Members dimensionRows() {
    Members rows = item();
    for (const Members& more : {
             deletes(),
             moves(),
             associates<LwDimension>(),
             allocation(),
             fields<LwDimension>({"Name", "Description", "ExcludeAutoPartition", "NewCatsLocked"}),
             reads("CategoryCount", &LwDimension::categoryCount),
             reads("SpecialCategoryCount", &LwDimension::specialCount),
             list("DrillDowns", classes::drillDowns),
             list("Views", classes::views),
             list("DimensionLevels", classes::dimensionLevels),
             list("Categories", classes::childCategories),
             list("Associations", classes::associations),
             list("CalculationDefinitions", classes::calculationDefinitions),
             calls("CleanHouse", cleanOne),
             calls("FindCategoryByCatCode", findCategory),
             calls("GetDefaultCategory", defaultCategory),
             calls("SetDefaultCategory", setDefaultCategory),
         })
        join(rows, more);
    return rows;
}

// ---- Time

bool isWorkingDay(const Object& self, int flag) {
    // The flag becomes a bit position, and the shift binds tighter than the &. With workDays
    // 0111110 in binary, weekday 1 gives 011111 & 1, so true; weekday 0 gives 0, so false.
    return sessionOf(self).settings<LwDimension>(self)->calendar.workDays >> weekdayOf(flag, "WorkingDay") & 1;
}
void setWorkingDay(const Object& self, int flag, bool works) {
    setWeekday(sessionOf(self).edit<LwDimension>(self)->calendar.workDays, weekdayOf(flag, "WorkingDay"), works);
}

LwCategory period(const LwDimension& dimension) {
    return currentPeriod(dimension);
}
void setPeriod(const Object& self, const RegularCategory& period) {
    // The current period can be set only while the settings say that it is kept by hand, so
    // scripts must turn on ManualCurrentPeriod first. Otherwise the call fails as Fixed.
    if (!sessionOf(self).settings<LwDimension>(self)->calendar.manualPeriod)
        throw Trouble(Problem::Fixed, "CurrentPeriod::Category");
    setCurrentPeriod(handleOf<LwDimension>(self), LwCategory(period));
}

constexpr DateGeneration Chosen = DateGeneration::Default;  // of years, which always have their dates as needed

// Looks in order of precedence: a choice waiting in the draft, then the default if the dimension
// is new, then the levels of the model.
DateGeneration generationOf(const Object& self, std::size_t period) {
    Session& session = sessionOf(self);
    // Years and unknown periods answer Default without an error. The test also guards the index
    // into the draft's generation below.
    if (period == 0 || period >= DraftOf<LwDimension>::Periods) return Chosen;
    // Checks that there is a draft before asking for it, so that merely reading does not call for
    // one. A draft without a choice for this period falls through to the next source.
    if (session.hasDraft(self))
        if (const auto chosen = session.draft<LwDimension>(self).generation[period]) return *chosen;
    if (session.isNew(self)) return defaultGeneration(period);
    // The first level whose function belongs to the period decides; later levels of the same
    // period are not looked at.
    for (const LwLevel& level : handleOf<LwDimension>(self).levels())
        if (const LevelPeriod found = Edit<LwLevel>(level)->period; periodOf(found.function) == period)
            return found.generation;
    // No level has this period, so no dates are generated for it.
    return DateGeneration::None;
}
void setGeneration(const Object& self, std::size_t period, int generation) {
    if (generation < static_cast<int>(DateGeneration::Default) || generation > static_cast<int>(DateGeneration::None))
        throw Trouble(Problem::WrongProperty, "GenerateTimePeriod");
    // The choice goes into the draft, where generationOf finds it first. Years and periods out of
    // range are ignored without an error: after setting period 0 it still reads as Default. A
    // wrong generation is refused above, even for those.
    if (period != 0 && period < DraftOf<LwDimension>::Periods)
        sessionOf(self).draft<LwDimension>(self).generation[period] = static_cast<DateGeneration>(generation);
}

Object add(const Object& owner, std::optional<int> type) {
    Session& session = sessionOf(owner);
    // Type 3 gives a date dimension; 2 or no type gives a plain one. Any other number, such as 4,
    // ends up compared with 2 and is refused as WrongValue.
    const Class& wanted = type == classes::dateDimension().number() ? classes::dateDimension() : classes::dimension();
    if (type && *type != wanted.number()) throw Trouble(Problem::WrongValue, "Type");
    Edit<LwDimension> edit = session.model().newDimension();
    // Comparing addresses is enough because each class is a single static object. The mark must be
    // set before the edit is moved into the session on the next line.
    edit->time = &wanted == &classes::dateDimension();
    return session.add(wanted, std::move(edit), owner);
}

}  // namespace

const Class& classes::dimensions() {
    static const Class made{"lwDimensions",
                            44,
                            {
                                collectionByType(membersOf<ObjectType::Dimension>),
                                removes(membersOf<ObjectType::Dimension>),
                                addsByType(add),
                            }};
    return made;
}

const Class& classes::dimension() {
    static const Class made{"lwDimension", 2, {dimensionRows()}};
    return made;
}

const Class& classes::dateDimension() {
    static const Class made{
        "lwDateDimension",
        3,
        {dimensionRows()},
        {
            fields<LwDimension>({"EarliestDate", "LatestDate", "ManualCurrentPeriod", "WorkingDays"}),
            indexed("WorkingDay", isWorkingDay, setWorkingDay),
            indexed("GenerateTimePeriod", generationOf, setGeneration),
            property("CurrentPeriod", period, setPeriod, {.arguments = {"CurrentPeriod::Category"}}),
            calls("GenerateDateCategories",
                  [](const LwDimension& dimension, std::uint32_t from, std::uint32_t to) {
                      generateDates(dimension, from, to);
                  },
                  {.failure = "Generate Date Categories"}),
        }};
    return made;
}

}  // namespace loomauto
