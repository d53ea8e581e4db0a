// Time dimensions: made in one step, filled with dates, and what their formats can be.
#include "builder/modelaccess/calendar.h"

#include <algorithm>

#include "builder/engine/dimension/drillpath.h"
#include "builder/engine/dimension/timedimension.h"
#include "builder/engine/expr/calc/dates.h"
#include "builder/engine/model/association.h"
#include "builder/modelaccess/datesof.h"
#include "builder/modelaccess/model.h"
#include "builder/modelaccess/operation.h"
#include "builder/modelaccess/ownedlists.h"

namespace modelaccess {

using engine::Category;
using engine::Dimension;
using engine::Ref;

std::uint32_t defaultYearStart() {
    return engine::DrillYearStartDay({});
}

// ---- A dimension in one step

namespace {

// What the engine wants for a plan.
struct DateLevels {
    // Function and generation for each slot; handed to the engine when the levels are made.
    engine::DatePattern pattern{};
    // Stored on the drill path before any level is made.
    engine::DrillDateSettings calendar{};
};

// Only periods that become levels count. A plan with a lunar quarter but with quarters switched
// off is not lunar. Weeks and days have just one kind here and so play no part.
bool isLunar(const DateDimensionPlan& plan) {
    return (plan.years && plan.year != DateFunction::Year) ||
           (plan.quarters && plan.quarter != DateFunction::Quarter) ||
           (plan.months && plan.month != DateFunction::Month);
}

// The first level gets its dates as they are needed, those below it all that lie in them.
DateLevels levelsOf(const DateDimensionPlan& plan) {
    // The rows have to stand in the order of the engine's slots, since the index of a row is used
    // directly as the slot in the pattern.
    const std::pair<bool, DateFunction> periods[engine::DateSlots] = {{plan.years, plan.year},
                                                                      {plan.quarters, plan.quarter},
                                                                      {plan.months, plan.month},
                                                                      {plan.weeks, DateFunction::Week},
                                                                      {plan.days, DateFunction::Day}};
    DateLevels levels;
    bool first = true;
    for (std::size_t slot = 0; slot < engine::DateSlots; ++slot) {
        const auto [wanted, function] = periods[slot];
        levels.pattern.functions[slot] = wanted ? function : DateFunction::None;
        // The exchange runs only for a wanted period, so the first wanted one gets Need and clears
        // the flag for the rest. With years, weeks and days off but quarters and months on, the
        // slots become None, Need, All, None, None.
        levels.pattern.generation[slot] = !wanted                       ? DateGeneration::None
                                          : std::exchange(first, false) ? DateGeneration::Need
                                                                        : DateGeneration::All;
    }
    const bool lunar = isLunar(plan);
    // Just one of the two week rules is passed on. A lunar year ignores partial weeks and uses the
    // extra week, a calendar year does the reverse, whatever the plan holds for the other.
    levels.calendar = {.yearStart = plan.yearStart,
                       .partialWeek = lunar ? PartialWeek::Ignore : plan.partialWeek,
                       .extraWeek = lunar ? plan.extraWeek : ExtraWeek::None,
                       .weekStart = plan.weekStart,
                       .lunar = lunar};
    constexpr int DaysOfWeek = 7;
    // A lunar year has to begin on the first day of a week, so the start moves forward until it
    // does; within seven days one is found. With weeks from Sunday, 20240101 is a Monday and
    // becomes 20240107 after six steps. A calendar year keeps the start of the plan.
    for (int day = 0; lunar && day < DaysOfWeek && !canBeginYear(levels.calendar.yearStart, plan.weekStart); ++day)
        levels.calendar.yearStart = addDays(levels.calendar.yearStart, 1);
    return levels;
}

// The dimension is created and linked before it gets its associations and settings. The first
// error is carried along and skips the later storing steps. The reference is set as soon as the
// dimension exists, even when a later step fails.
Outcome makeDimension(const DateDimensionPlan& plan, const Association& dates, Ref<Dimension>& made) {
    made = engine::DimensionCreate();
    if (!made) return engine::session().error;
    Outcome error = engine::DimensionListLink(made);
    if (error == MessageId::None) error = setAssociations(made, {dates});
    // Starts from the settings the dimension already has, so that storing them back changes only
    // the five fields that the plan decides.
    engine::DimensionSettings settings = engine::dimensionSettings(made);
    settings.name = plan.name;
    settings.time = true;
    settings.earliestDate = plan.earliestDate;
    settings.latestDate = plan.latestDate;
    return error == MessageId::None ? engine::DimensionOk(made, settings) : error;
}

// A plan without a column is refused before anything is made. After that the order matters:
// dimension, calendar of the drill path, levels, and last the removal of the column, which the
// levels need while they are made.
Outcome create(const DateDimensionPlan& plan, const Association& dates, Ref<Dimension>& made) {
    if (dates.label.empty() && dates.reference.empty()) return MessageId::TimeDimensionColumnNeeded;
    TRY(makeDimension(plan, dates, made));
    engine::DimSetWeekDays(made, plan.workDays);
    const DateLevels levels = levelsOf(plan);
    const Ref<Category> path = engine::RootFirstDrill(engine::DimensionRoot(made));
    // DimensionDateLevels gets the path but not the calendar, so the calendar has to be on the
    // path by then.
    TRY(engine::DrillDateOk(path, levels.calendar));

    // The column feeds the levels; the dimension has it only until they are there.
    const Ref<engine::Association> column = engine::DimensionNextAssociation(made, {});
    const Outcome error =
        engine::DimensionDateLevels(made, column, plan.earliestDate, plan.latestDate, levels.pattern, path, false);
    if (error == MessageId::None) engine::DimensionRemoveAssociation(made, column);
    return error;
}

}  // namespace

LwDimension createDateDimension(const LwModel& model, const DateDimensionPlan& plan) {
    // A plan names its column by label alone; the other overload also takes an association with a
    // reference.
    return createDateDimension(model, plan, {.label = plan.column});
}
LwDimension createDateDimension(const LwModel& model, const DateDimensionPlan& plan, const Association& dates) {
    Record::of(model);
    Ref<Dimension> made;
    // All steps run as one operation, and the dimension comes out through the captured reference.
    operate([&] { return create(plan, dates, made); }, Touches::Categories);
    return handleOf<LwDimension>(made);
}

// ---- Its dates

static Ref<Dimension> timeDimension(const LwDimension& dimension) {
    // The gate for what only time dimensions can do: others raise OperationNotAllowed before an
    // operation is begun.
    const Ref<Dimension> record = recordOf<Dimension>(dimension);
    if (!engine::DimensionTime(record)) raise(MessageId::OperationNotAllowed);
    return record;
}

void generateDates(const LwDimension& dimension, std::uint32_t from, std::uint32_t to) {
    const Ref<Dimension> record = timeDimension(dimension);
    // The range goes to the engine as it is, including the two zeros that stand for no range.
    operate([&] { return engine::DimensionGenerateDates(record, from, to); }, Touches::Categories);
}

void generateDates(const LwModel& model, std::uint32_t from, std::uint32_t to) {
    Record::of(model);
    // One operation covers all dimensions. Those that are not time dimensions are passed over, and
    // the first error ends the walk, so later dimensions are not reached.
    const auto all = [&]() -> Outcome {
        for (Ref<Dimension> dimension; (dimension = engine::DimensionNextDimension(dimension));)
            if (engine::DimensionTime(dimension)) TRY(engine::DimensionGenerateDates(dimension, from, to));
        return MessageId::None;
    };
    operate(all, Touches::Categories);
}

// What is left out is filled in from the top: first the path, then the level from that path. The
// level therefore follows a drill path that the caller chose, not the primary one.
void createRelativeTimes(const LwDimension& dimension, const LwDrillDown& drillDown, const LwLevel& level) {
    const Ref<Dimension> record = timeDimension(dimension);
    Ref<Category> path = recordOrNone<Category>(drillDown);
    if (!path) path = engine::RootFirstDrill(engine::DimensionRoot(record));
    Ref<engine::Level> first = recordOrNone<engine::Level>(level);
    if (!first) first = engine::DrillFirstLevel(path);
    // A path without levels is no error; there is nothing to make relative times from, and no
    // operation is started.
    if (!first) return;
    // Checked after the defaults are in, so one test covers both given and found records.
    if (path->dimension != record || first->dimension != record) raise(MessageId::OnlyWithinDimension);
    // The engine wants somewhere to report this, but nothing here reads it.
    bool completed = false;
    operate([&] { return engine::DimensionGenerateTimeSpecials(record, path, first, completed); }, Touches::Categories);
}

LwCategory currentPeriod(const LwDimension& dimension) {
    // Unlike setCurrentPeriod(), reading does not ask whether this is a time dimension.
    return handleOf<LwCategory>(engine::DimensionCurrentPeriod(recordOf<Dimension>(dimension)));
}
void setCurrentPeriod(const LwDimension& dimension, const LwCategory& period) {
    const Ref<Dimension> record = timeDimension(dimension);
    const Ref<Category> category = recordOf<Category>(period);
    operate([&] { return engine::DimensionSetCurrentPeriod(record, category); }, Touches::Categories);
}

// ---- Dates and their formats

std::uint32_t addDays(std::uint32_t date, int days) {
    return calc::DateAddDays(date, days);
}
bool canBeginYear(std::uint32_t date, std::uint8_t weekStart) {
    // Needed by the call only; the answer lies in the message it returns. verifyYearStart() makes
    // the same call but raises that message instead of turning it into a bool.
    unsigned found = 0;
    return calc::DateVerifyYearStartDay(date, weekStart, found) == MessageId::None;
}
void verifyYearStart(std::uint32_t date, std::uint8_t weekStart) {
    unsigned found = 0;
    check(calc::DateVerifyYearStartDay(date, weekStart, found));
}

std::uint16_t defaultTimeRank(DateFunction function) {
    // Ranks go by slot: 10 for a year, 20 for a quarter, 30 for a month, 40 for a week and 50 for
    // a day. A function outside the range of date functions gets 0, and is caught before slotOf()
    // sees it.
    constexpr std::uint16_t Step = 10;
    if (function <= DateFunction::None || function > DateFunction::Day) return 0;
    return static_cast<std::uint16_t>((engine::slotOf(function) + 1) * Step);
}
std::string defaultDateFormat(DateFunction function) {
    return calc::ExternalDateFormat(calc::GetDefaultDateFrmtString(function));
}

std::string dateSample(std::string& format) {
    // With 20 as the day and 11 as the month, the sample shows which of the two comes first.
    constexpr std::uint32_t SampleDate = 19961120;
    // Done on the caller's string before it is read. When the format turns out to be invalid, the
    // quotes have already been replaced.
    std::replace(format.begin(), format.end(), '\'', '"');
    const auto known = calc::InternalDateFormat(format);
    if (!known) raise(MessageId::DateFormatInvalid);
    // The caller gets the format back as the engine understood it, so text and sample agree.
    format = calc::ExternalDateFormat(*known);
    return calc::FormatDate(SampleDate, *known);
}

namespace {

// Only these letters of a region's date, with one separator between two parts.
std::string onlyWith(std::string_view letters, std::string_view format) {
    // The first separator found serves for the whole result; a format with none of the three gets
    // a space.
    const auto place = format.find_first_of("/-.");
    const char separator = place == format.npos ? ' ' : format[place];
    std::string kept;
    for (const char letter : format) {
        if (letters.find(letter) == letters.npos) continue;
        // Half the position in the letters is the number of the pair, so large and small forms of
        // a letter count as the same part. With "YyMm", "dd/MM/yyyy" gives "MM/yyyy": both d are
        // skipped, the second M is in the pair of the first, and the y is in another. The last
        // kept character is always a letter, as a separator is at once followed by one.
        if (!kept.empty() && letters.find(letter) / 2 != letters.find(kept.back()) / 2) kept += separator;
        kept += letter;
    }
    return kept;
}

}  // namespace

LabelFormats labelFormats(DateFunction function, std::string_view shortDate, std::string_view longDate) {
    constexpr std::string_view Keys[engine::DateSlots] = {"Yrfmt1", "Qtrfmt1", "Monfmt1", "Weekfmt1", "Dayfmt1"};
    // Without a date function there is no slot, and so no key or standard; the region's formats
    // are returned untouched.
    if (function <= DateFunction::None || function > DateFunction::Day)
        return {.shortDate = std::string(shortDate), .longDate = std::string(longDate)};
    const engine::DateSlot slot = engine::slotOf(function);
    LabelFormats formats{.key = std::string(Keys[slot]), .standard = defaultDateFormat(function)};
    // The letters stand in pairs, small and large: year, quarter, month, day and week.
    const std::string letters = language::LoadStringT(MessageId::DateLetters);
    // The quarter's pair at 2 is not needed. The string must have at least four characters, or
    // substr throws.
    const std::string year = letters.substr(0, 2), month = letters.substr(4, 2);
    // Both are put into the letters of the user's language first, because onlyWith() compares them
    // with letters from that language.
    const std::string shown = calc::ExternalDateFormat(shortDate), spelled = calc::ExternalDateFormat(longDate);
    // Quarters and weeks match none of the three cases and leave both region formats empty; a year
    // fills only the short one.
    if (slot == engine::YearSlot) formats.shortDate = onlyWith(year, shown);
    if (slot == engine::MonthSlot) {
        formats.shortDate = onlyWith(year + month, shown);
        formats.longDate = onlyWith(year + month, spelled);
    }
    if (slot == engine::DaySlot) {
        formats.shortDate = shown;
        formats.longDate = spelled;
    }
    return formats;
}

}  // namespace modelaccess
