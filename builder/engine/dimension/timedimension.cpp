/*
 * Turns a date pattern into levels, fills them with date categories, and derives relative times
 * such as current, last and to-date periods. Levels are mostly handled through an array indexed by
 * date slot, running from year to day. Both entry points that generate dates check the calendars
 * and have a large estimate confirmed before they create anything, all within allOrNothing. The
 * estimated count then feeds a DateCounting that lives while generateDates runs. Separate
 * functions move the current period forward and rewrite labels.
 */
#include "builder/engine/dimension/timedimension.h"

#include "builder/engine/dimension/dateestimate.h"
#include "builder/engine/dimension/dategeneration.h"
#include "builder/engine/dimension/special.h"
#include "builder/engine/dimension/treeedit.h"
#include "builder/engine/expr/calc/values.h"
#include "platform/result.h"

namespace engine {
namespace {

using language::LoadStringT;

// A level without a date function goes with the one above it.
std::array<Ref<Level>, DateSlots> levelsBySlot(Ref<Category> drillPath, Ref<Level> first) {
    // A later level replaces an earlier one in the same slot. With Year, a level without a
    // function and Month, the year slot ends up holding the second level. Levels before the first
    // date function also fall into the year slot, because the walk starts there.
    std::array<Ref<Level>, DateSlots> levels{};
    DateSlot slot = YearSlot;
    for (Ref<Level> level = first ? first : DrillFirstLevel(drillPath); level; level = level->next) {
        slot = level->dateFunction == DateFunction::None ? slot : slotOf(level->dateFunction);
        levels[slot] = level;
    }
    return levels;
}

// Up to and including 1000 categories nobody is asked; from 1001 on, only the answer Yes lets the
// operation go ahead.
bool agreesToMany(Ref<Dimension> dimension, std::uint32_t categories) {
    constexpr std::uint32_t Many = 1000;
    if (categories <= Many) return true;
    return Message_PutMessage({MessageId::ManyDateCategoriesPossible, std::to_string(categories)}, dimension,
                              Answer::Yes) == Answer::Yes;
}

// ---- Which calendars go together

// Of all its functions; refuses plain and lunar ones together.
Outcome yearKindOf(std::span<const DateFunction> functions, calc::YearKind& kind) {
    // Functions of kind Any leave the result alone. The first specific kind is kept, and a later
    // one that differs ends the check, so an empty or wholly neutral list gives Any.
    kind = calc::YearKind::Any;
    for (const DateFunction function : functions) {
        const calc::YearKind own = calc::yearKind(function);
        if (own == calc::YearKind::Any) continue;
        if (kind != calc::YearKind::Any && kind != own) return MessageId::DateLevelsNotAllowed;
        kind = own;
    }
    return MessageId::None;
}

Outcome checkLunarStart(Ref<Category> drillPath) {
    unsigned found = 0;
    return calc::DateVerifyYearStartDay(DrillYearStartDay(drillPath), DrillWeekStart(drillPath), found);
}

// Whether the periods of two paths can meet at a level.
Outcome checkMeeting(Ref<Level> level, Ref<Category> path, Ref<Category> other) {
    const bool sameWeeks = DrillWeekAdd(path) == DrillWeekAdd(other) && DrillWeekSpan(path) == DrillWeekSpan(other) &&
                           DrillWeekStart(path) == DrillWeekStart(other);
    // A year level fails this test for any two paths, a day level passes whatever the weeks, and
    // the slots between need equal week settings: a shared month level is refused if the weeks
    // start on different days.
    const DateSlot slot = slotOf(level->dateFunction);
    const bool apart = slot == YearSlot || (slot != DaySlot && !sameWeeks);
    if (apart && level->dateFunction != DateFunction::None) {
        return Outcome(MessageId::ConvergenceLevelInvalid, LevelGetEffectiveName(level));
    }
    const Outcome error = calc::checkYearStarts(level->dateFunction, DrillYearStartDay(path), DrillYearStartDay(other));
    if (error == MessageId::None) return error;
    return {error.id(), CategoryGetLabelOrCode(path), CategoryGetLabelOrCode(other),
            DimensionGetName(level->dimension)};
}

Outcome checkPath(Ref<Category> path) {
    std::vector<DateFunction> functions;
    for (Ref<Level> level; (level = DrillNextLevel(path, level));) functions.push_back(level->dateFunction);
    calc::YearKind kind{}, otherKind{};
    TRY(yearKindOf(functions, kind));
    if (kind == calc::YearKind::Lunar) TRY(checkLunarStart(path));
    const Ref<Level> meeting = DrillJoiningLevel(path);
    if (!meeting) return MessageId::None;
    // Each membership of the joining level stands for a path through it, this one included, hence
    // the skip. One incompatible partner is enough to refuse the path.
    for (Ref<DrillMembership> place : membershipsOf.of(meeting)) {
        const Ref<Category> other = place->drillPath;
        if (other == path) continue;
        functions.clear();
        for (Ref<Level> level; (level = DrillNextLevel(other, level));) functions.push_back(level->dateFunction);
        TRY(yearKindOf(functions, otherKind));
        // Kinds clash only when both are specific: a path of kind Any passes beside a lunar one as
        // well as a plain one.
        if (kind != otherKind && kind != calc::YearKind::Any && otherKind != calc::YearKind::Any)
            return MessageId::CalendarsMixed;
        TRY(checkMeeting(meeting, path, other));
    }
    return MessageId::None;
}

}  // namespace

// ---- Date levels

namespace {

struct DateLevelKind {
    MessageId name;
    std::uint16_t timeRank;
};
// Indexed by date slot, so the rows must stay in the order year to day. The ranks leave gaps of
// ten, the step that rankLevels also uses.
constexpr std::array<DateLevelKind, DateSlots> DateLevelKinds{{{MessageId::LevelYear, 10},
                                                               {MessageId::LevelQuarter, 20},
                                                               {MessageId::LevelMonth, 30},
                                                               {MessageId::LevelWeek, 40},
                                                               {MessageId::LevelDay, 50}}};

Outcome addColumn(Ref<Level> level, Ref<Association> column, AssociationRole role, Ref<Object> context) {
    const Ref<Association> copy = AssociationCreate(0, level, AssociationTypeOf(column), role);
    if (!copy) return session().error;
    return AssociationUpdate(
        copy, {.context = context, .reference = column->reference.str(), .label = column->label.str()}, false);
}

// Both columns are attached first. Then the settings are read from the new level, so that whatever
// is not overwritten here keeps its value, and LevelOk applies them as a whole.
Outcome makeDateLevel(Ref<Category> drillPath, Ref<Association> column, DateSlot slot, DateFunction function,
                      DateGeneration generation, Ref<Level>& made) {
    made = RootCreateLeafLevel(drillPath->dimension->root);
    if (!made) return session().error;
    TRY(addColumn(made, column, AssociationRole::Source, {}));
    TRY(addColumn(made, column, AssociationRole::OrderBy, drillPath));
    LevelSettings settings = levelSettings(made);
    settings.name = LoadStringT(DateLevelKinds[slot].name);
    settings.dateFunction = function;
    settings.dateGeneration = generation;
    settings.dateFormat = calc::InternalDateFormat(calc::GetDefaultDateFrmtString(function)).value_or("");
    settings.timeRank = DateLevelKinds[slot].timeRank;
    TRY(LevelOk(made, settings));
    constexpr std::uint8_t AsNumber = 2;
    LevelSetStoreType(made, drillPath, AsNumber);
    return MessageId::None;
}

Outcome makeDateLevels(Ref<Category> drillPath, Ref<Association> column, const DatePattern& pattern,
                       Ref<Level>& first) {
    const Switched<bool> quiet(session().datesFollow, false);
    // Each level is created as the leaf level, so the loop has to run from the coarsest slot to
    // the finest. `first` keeps the topmost level made and stays empty if there is none.
    for (const DateSlot slot : {YearSlot, QuarterSlot, MonthSlot, WeekSlot, DaySlot}) {
        const DateGeneration generation = pattern.generation[slot];
        if (generation == DateGeneration::None || generation == DateGeneration::Undefined) continue;
        Ref<Level> level;
        TRY(makeDateLevel(drillPath, column, slot, pattern.functions[slot], generation, level));
        if (!first) first = level;
    }
    return MessageId::None;
}

}  // namespace

Outcome DimensionDateLevels(Ref<Dimension> dimension, Ref<Association> column, std::uint32_t from, std::uint32_t to,
                            const DatePattern& pattern, Ref<Category> drillPath, bool generate) {
    if (!dimension) return MessageId::None;
    return allOrNothing([&]() -> Outcome {
        if (!UniqueNextAssociationFiltered(dimension->id, {}, AssociationRole::Source))
            return MessageId::TimeDimensionColumnNeeded;
        if (from == 0) from = dimension->earliestDate;
        if (to == 0) to = dimension->latestDate;
        if (calc::IsInvalidDate(from) || calc::IsInvalidDate(to)) return MessageId::DateInvalid;
        if (!drillPath) drillPath = RootPrimaryDrill(dimension->root);
        const DateEstimate expected = estimateDates(pattern.generation, from, to);
        if (!agreesToMany(dimension, expected.categories)) return MessageId::DateGenerationCancelled;
        calc::YearKind kind{};
        TRY(yearKindOf(pattern.functions, kind));
        if (kind == calc::YearKind::Lunar) TRY(checkLunarStart(drillPath));

        Ref<Level> first;
        TRY(makeDateLevels(drillPath, column, pattern, first));
        // The top level can be one that the path had before, not the first one just made, and
        // dates are generated only if that level is set to All.
        const Ref<Level> top = DrillFirstLevel(drillPath);
        if (generate && expected.generated != 0 && top && top->dateGeneration == DateGeneration::All) {
            const DateCounting counting(expected.generated);
            TRY(generateDates(drillPath, top, from, to, drillPath));
        }
        // Only the outcome matters here, not `completed`. If the pattern made no level, the empty
        // `first` lets the relative times start from the top of the path.
        bool completed = false;
        return DimensionGenerateTimeSpecials(dimension, drillPath, first, completed);
    });
}

namespace {

struct DateRange {
    std::uint32_t from, to;
    bool given;  // else it is the dimension's own
};

// What the levels of a path are set to. In a given range the first path's first level makes all dates.
GenerationBySlot generationOf(Ref<Category> path, bool allOfFirst) {
    GenerationBySlot generation{};
    const std::array<Ref<Level>, DateSlots> levels = levelsBySlot(path, {});
    for (std::size_t slot = 0; slot < DateSlots; ++slot)
        if (levels[slot]) generation[slot] = levels[slot]->dateGeneration;
    if (allOfFirst) generation[slotOf(DrillFirstLevel(path)->dateFunction)] = DateGeneration::All;
    return generation;
}

// Checks all drill paths before anything is made.
Outcome checkPaths(Ref<Dimension> dimension, const DateRange& range, std::uint32_t& expected) {
    // The question about many categories is put for each path by itself, while `expected` adds up
    // the generated counts: two paths of 800 estimated categories raise no question.
    for (Ref<Category> path; (path = RootNextMapDrill(dimension->root, path));) {
        if (!DrillFirstLevel(path)) return MessageId::NoDateLevels;
        TRY(checkPath(path));
        const bool first = path == RootNextMapDrill(dimension->root, {});
        const DateEstimate estimate =
            estimateDates(generationOf(path, first && range.given), first ? range.from : dimension->earliestDate,
                          first ? range.to : dimension->latestDate);
        if (!agreesToMany(dimension, estimate.categories)) return MessageId::DateGenerationCancelled;
        expected += estimate.generated;
    }
    return MessageId::None;
}

Outcome generatePath(Ref<Category> path, const DateRange& range) {
    const Ref<Level> first = DrillFirstLevel(path);
    if (!range.given && first->dateGeneration != DateGeneration::All) return MessageId::None;
    // The bounds are read only after DrillUpdateDateRange has run. A range that reaches beyond
    // them gets a catch-all category and is cut to the overlap: with an earliest date of 20200101
    // and a start of 20190101, generation begins at 20200101. Integer comparison works because
    // YYYYMMDD numbers sort like dates.
    DrillUpdateDateRange(path);
    const std::uint32_t earliest = path->dimension->earliestDate, latest = path->dimension->latestDate;
    Outcome error = range.from < earliest ? makeCatchAll(path, first, calc::EarlyDate) : MessageId::None;
    if (error == MessageId::None && range.to > latest) error = makeCatchAll(path, first, calc::LateDate);
    if (error != MessageId::None) return error;
    return generateDates(path, first, std::max(range.from, earliest), std::min(range.to, latest), path);
}

}  // namespace

Outcome DimensionGenerateDates(Ref<Dimension> dimension, std::uint32_t from, std::uint32_t to) {
    if (!dimension || !dimension->time) return MessageId::None;
    return allOrNothing([=]() -> Outcome {
        // One bound is enough to count as given: 20240101 and 0 make a range from that day to the
        // dimension's latest date, with `given` set.
        const DateRange range{from != 0 ? from : dimension->earliestDate, to != 0 ? to : dimension->latestDate,
                              from != 0 || to != 0};
        if (calc::IsInvalidDate(range.from) || calc::IsInvalidDate(range.to)) return MessageId::DateInvalid;
        if (range.from > range.to) return MessageId::DateRangeReversed;
        std::uint32_t expected = 0;
        TRY(checkPaths(dimension, range, expected));
        const DateCounting counting(expected);
        for (Ref<Category> path; (path = RootNextMapDrill(dimension->root, path));) TRY(generatePath(path, range));
        ApplicationFinishUserAct();
        return setRelativeTimesLater(dimension);
    });
}

// ---- Relative times

namespace {

struct TimeSpecialNames {
    MessageId current, last, toDate, priorToDate, grouped;
};
// The day row needs no to-date names: those are taken only for slots above the finest level, and
// day is the last slot.
constexpr std::array<TimeSpecialNames, DateSlots> NamesBySlot{
    {{MessageId::CurrentYear, MessageId::LastYear, MessageId::YearToDate, MessageId::PriorYearToDate,
      MessageId::YearToDateGrouped},
     {MessageId::CurrentQuarter, MessageId::LastQuarter, MessageId::QuarterToDate, MessageId::PriorQuarterToDate,
      MessageId::QuarterToDateGrouped},
     {MessageId::CurrentMonth, MessageId::LastMonth, MessageId::MonthToDate, MessageId::PriorMonthToDate,
      MessageId::MonthToDateGrouped},
     {MessageId::CurrentWeek, MessageId::LastWeek, MessageId::WeekToDate, MessageId::PriorWeekToDate,
      MessageId::WeekToDateGrouped},
     {MessageId::CurrentDay, MessageId::Yesterday, MessageId::None, MessageId::None, MessageId::None}}};

// `targetOffset` counts periods of the target level and `contextOffset` periods of the `toDate`
// level, -1 being the one before. An empty `toDate` marks a plain single period.
struct TimeSpecial {
    std::string name;
    TimeAggregate aggregate;
    std::int16_t targetOffset, contextOffset;
    Ref<Level> toDate;
};

// Ranks stand until the first level that has 0; from there on each level gets the rank before it
// plus ten, even if it had one. Ranks 15, 0 and 20 become 15, 25 and 35. The level at `last`
// itself is left out.
void rankLevels(const std::array<Ref<Level>, DateSlots>& levels, std::size_t last) {
    std::uint16_t rank = 0;
    bool renumbering = false;
    for (std::size_t slot = 0; slot < last; ++slot) {
        if (!levels[slot]) continue;
        renumbering = renumbering || levels[slot]->timeRank == 0;
        if (renumbering) LevelSetTimeRank(levels[slot], static_cast<std::uint16_t>(rank + 10));
        rank = levels[slot]->timeRank;
    }
}

Outcome makeTimeSpecial(Ref<Category> drillPath, Ref<Level> target, const TimeSpecial& wanted, bool& made) {
    const Ref<Category> special = SpecialCreate(0, drillPath->dimension->root);
    made = bool(special);
    if (!made) return session().error;
    SpecialSettings settings;
    settings.code = wanted.name;
    settings.time.aggregate = wanted.aggregate;
    settings.time.targetOffset = wanted.targetOffset;
    settings.time.contextOffset = wanted.contextOffset;
    settings.time.targetLevel = LevelGetQualifiedName(target);
    if (wanted.toDate) settings.time.toDateLevel = LevelGetQualifiedName(wanted.toDate);
    // The context offset is counted in the level the to-date period belongs to, so a prior year to
    // date steps back a year and not a month.
    if (wanted.contextOffset != 0) settings.time.contextLevel = settings.time.toDateLevel;
    settings.time.drillPath = drillPath;
    return SpecialOk(special, settings);
}

}  // namespace

Outcome DimensionGenerateTimeSpecials(Ref<Dimension> dimension, Ref<Category> drillPath, Ref<Level> firstLevel,
                                      bool& completed) {
    completed = false;
    if (!dimension) return MessageId::None;
    return allOrNothing([&]() -> Outcome {
        if (!drillPath) drillPath = RootPrimaryDrill(dimension->root);
        const std::array<Ref<Level>, DateSlots> levels = levelsBySlot(drillPath, firstLevel);
        std::size_t last = DateSlots;
        while (last > 0 && !levels[last - 1]) --last;
        // `last` is still a count here; the decrement turns it into the index of the finest level.
        // A path without levels has nothing to make and counts as completed.
        if (last-- == 0) {
            completed = true;
            return MessageId::None;
        }
        rankLevels(levels, last);

        const bool dated = dimension->time;
        // Time dimensions take fixed names by slot, others compose them from the level's name.
        // When no level has a date function, all share the year slot, so only the lowest level's
        // current and last period are made.
        const auto name = [&](MessageId ofSlot, MessageId before, Ref<Level> level, MessageId after) {
            if (dated) return LoadStringT(ofSlot);
            return LoadStringT(before) + LevelGetEffectiveName(level) + LoadStringT(after);
        };
        const Ref<Level> target = levels[last];
        const TimeSpecialNames& own = NamesBySlot[last];
        using enum TimeAggregate;
        std::vector<TimeSpecial> specials{
            {name(own.current, MessageId::CurrentPrefix, target, MessageId::None), Single, 0, 0, {}},
            {name(own.last, MessageId::LastPrefix, target, MessageId::None), Single, -1, 0, {}}};
        // Starts one slot above the target and goes up to the year. Year, Quarter and Month give
        // two month specials, three for the quarter and three for the year, eight in all.
        for (std::size_t slot = last; slot-- > 0;) {
            const Ref<Level> level = levels[slot];
            if (!level) continue;
            const TimeSpecialNames& names = NamesBySlot[slot];
            specials.push_back(
                {name(names.toDate, MessageId::None, level, MessageId::ToDateSuffix), ToDate, 0, 0, level});
            specials.push_back({name(names.priorToDate, MessageId::PriorPrefix, level, MessageId::ToDateSuffix), ToDate,
                                0, -1, level});
            specials.push_back({name(names.grouped, MessageId::None, level, MessageId::ToDateGroupedSuffix),
                                ToDateGroup, 0, -1, level});
        }
        for (const TimeSpecial& special : specials) {
            bool made = false;
            const Outcome error = makeTimeSpecial(drillPath, target, special, made);
            completed = made;
            if (error != MessageId::None) return error;
        }
        return MessageId::None;
    });
}

// ---- The current period

Ref<Level> DimensionCurrentTimeLevel(Ref<Dimension> dimension) {
    // Searches below the root when no current period is set. A result without a level gives way to
    // the lowest level of the first drill path.
    if (!dimension) return {};
    const Ref<Category> top = dimension->currentPeriod ? dimension->currentPeriod : dimension->root;
    const Ref<Category> latest = latestDescendant(top, false);
    const Ref<Level> level = CategoryLevel(latest);
    return level ? level : DrillLastLevel(RootFirstDrill(dimension->root));
}

Outcome followCurrentPeriod(Ref<Dimension> dimension, Ref<Category> latest) {
    if (!dimension->time || dimension->manualPeriods) return MessageId::None;
    if (!latest) latest = latestDescendant(dimension->root, true);
    // The look-up ends at the drill path when no period was used.
    if (!CategoryLevel(latest)) return MessageId::None;
    // A dated period only moves forward: with 20240301 set, a build that used 20240201 changes
    // nothing, and neither does a missing date on either side. For a level without a date function
    // there is no such comparison, and the latest one replaces the old.
    const Ref<Category> old = dimension->currentPeriod;
    if (old) {
        const bool dated = latest->level->dateFunction != DateFunction::None;
        if (dated && (latest->date == 0 || old->date == 0 || old->date >= latest->date)) return MessageId::None;
    }
    return DimensionSetCurrentPeriod(dimension, latest);
}

void relabelDates(Ref<Level> level) {
    if (level->dateFunction == DateFunction::None) return;
    const calc::Calendar calendar(calendarSettings(LevelDrill(level)));
    const std::string format = labelFormat(level);
    const std::uint32_t firstMonth = calendar.settings().yearStart / 100 % 100;
    for (Ref<Category> category : categoriesOf.of(level)) {
        // Works on a copy, so the stored date stays as it is. With a year that starts in April,
        // 20240101 becomes 20230401, the start of the year that ends in 2024. The unsigned term
        // wraps below zero, but the addition wraps back to the right number.
        std::uint32_t date = category->date;
        if (date == 0 || category->flags.calculated) continue;
        // A year has the number in which it ends.
        if (level->dateFunction == DateFunction::Year && firstMonth > 1) date += (firstMonth - 1) * 100 - 10000;
        CategorySetLabel(category, calendar.label(level->dateFunction, date, format));
    }
}

}  // namespace engine
