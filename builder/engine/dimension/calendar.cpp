// The calendar of a drill path: how its date categories are cut into years, months and weeks.
#include "builder/engine/dimension/treeedit.h"
#include "builder/engine/expr/calc/dates.h"
#include "builder/engine/expr/calc/values.h"
#include "platform/result.h"

namespace engine {
namespace {

// Weeks and days belong to both kinds of years: where paths meet, another path may decide.
bool isLunarPath(Ref<Category> drillPath, bool askOthers) {
    // The walk starts at the path's first level, and the first level whose date function fits just
    // one kind of year settles the answer. A path that has neither such a level nor a joining date
    // level is not lunar.
    for (Ref<Level> level; (level = DrillNextLevel(drillPath, level));) {
        if (const calc::YearKind kind = calc::yearKind(level->dateFunction); kind != calc::YearKind::Any)
            return kind == calc::YearKind::Lunar;
        if (level->dateFunction == DateFunction::None || !LevelJoiningLevel(level)) continue;
        // A date level where paths meet ends the walk. The other paths through it are asked with
        // askOthers off, so two undecided paths can't go on asking each other.
        if (askOthers)
            for (Ref<DrillMembership> place : membershipsOf.of(level)) {
                const Ref<Category> other = place->drillPath;
                // Paths with the same first level, this one among them, are passed over. So is a
                // path whose dates begin only at the shared level, since it has no date level
                // above it to decide by.
                if (DrillFirstLevel(other) != DrillFirstLevel(drillPath) && DrillFirstDateLevel(other) != level &&
                    isLunarPath(other, false))
                    return true;
            }
        return false;
    }
    return false;
}

bool hasDates(Ref<Category> drillPath) {
    for (Ref<Level> level; (level = DrillNextLevel(drillPath, level));)
        if (level->dateFunction != DateFunction::None && level->categories) return true;
    return false;
}

// A lunar year has no partial weeks, a calendar year no extra ones.
DrillDateSettings effective(DrillDateSettings settings) {
    if (settings.lunar)
        settings.partialWeek = PartialWeek::Ignore;
    else
        settings.extraWeek = ExtraWeek::None;
    return settings;
}

// The lunar flag is left out because it isn't stored: DrillIsLunar works it out from the levels.
bool differs(Ref<DrillPart> part, const DrillDateSettings& settings) {
    return part->yearStart != settings.yearStart || part->partialWeek != settings.partialWeek ||
           part->extraWeek != settings.extraWeek || part->weekStart != settings.weekStart;
}

template <class Value>
Value get(Ref<Category> drillPath, Value DrillPart::*field, Value otherwise) {
    const Ref<DrillPart> part = drillPart(drillPath);
    return part ? (*part).*field : otherwise;
}
// Gives the value before.
template <class Value>
Value set(Ref<Category> drillPath, Value DrillPart::*field, Value value) {
    const Ref<DrillPart> part = drillPart(drillPath);
    // Without a part, get hands back value itself, so before equals value and the edit below,
    // which needs a part, isn't reached.
    const Value before = get(drillPath, field, value);
    if (before != value) {
        edit(part).*field = value;
        noteChanged(drillPath);
    }
    return before;
}

}  // namespace

std::uint32_t thisYearsFirstDay() {
    // A date is a number such as 20240517: dividing and multiplying by 10000 leaves 20240000, and
    // 101 makes it 20240101.
    return calc::today() / 10000 * 10000 + 101;
}

std::uint8_t DrillCalendar(Ref<Category> drillPath) {
    return get(drillPath, &DrillPart::calendar, std::uint8_t{1});
}
std::uint8_t DrillSetCalendar(Ref<Category> drillPath, std::uint8_t type) {
    // A type outside 1 to 6 changes nothing and gives 1, not the type in force.
    return type < 1 || type > 6 ? std::uint8_t{1} : set(drillPath, &DrillPart::calendar, type);
}
std::uint8_t DrillWeekStart(Ref<Category> drillPath) {
    return get(drillPath, &DrillPart::weekStart, std::uint8_t{0});
}
std::uint8_t DrillSetWeekStart(Ref<Category> drillPath, std::uint8_t day) {
    return day > 6 ? DrillWeekStart(drillPath) : set(drillPath, &DrillPart::weekStart, day);
}
PartialWeek DrillWeekSpan(Ref<Category> drillPath) {
    return get(drillPath, &DrillPart::partialWeek, PartialWeek::Split);
}
PartialWeek DrillSetWeekSpan(Ref<Category> drillPath, PartialWeek rule) {
    return set(drillPath, &DrillPart::partialWeek, rule);
}
ExtraWeek DrillWeekAdd(Ref<Category> drillPath) {
    return get(drillPath, &DrillPart::extraWeek, ExtraWeek::None);
}
ExtraWeek DrillSetWeekAdd(Ref<Category> drillPath, ExtraWeek rule) {
    const bool known = rule >= ExtraWeek::None && rule <= ExtraWeek::OneOrMore;
    return known ? set(drillPath, &DrillPart::extraWeek, rule) : ExtraWeek::None;
}
std::uint32_t DrillYearStartDay(Ref<Category> drillPath) {
    return get(drillPath, &DrillPart::yearStart, thisYearsFirstDay());
}
std::uint32_t DrillSetYearStartDay(Ref<Category> drillPath, std::uint32_t date) {
    return set(drillPath, &DrillPart::yearStart, date);
}

bool DrillIsLunar(Ref<Category> drillPath) {
    return drillPart(drillPath) && drillPath->dimension->time && isLunarPath(drillPath, true);
}

std::uint32_t DrillLowDate(Ref<Category> drillPath) {
    if (!drillPart(drillPath)) return 0;
    // The path's own date counts only when it has a joining level for which LevelDrill names
    // another path.
    const Ref<Level> joining = DrillJoiningLevel(drillPath);
    return !joining || LevelDrill(joining) == drillPath ? drillPath->dimension->earliestDate
                                                        : drillPart(drillPath)->earliestDate;
}

void DrillUpdateDateRange(Ref<Category> drillPath) {
    const Ref<Dimension> dimension = drillPath->dimension;
    if (!dimension->time) return;
    const Ref<Level> joining = DrillJoiningLevel(drillPath);
    const Ref<Level> level = joining ? joining : RootLeafLevel(CategoryRoot(drillPath));
    std::uint32_t earliest = 0, latest = 0;
    if (level && level->dateFunction != DateFunction::None)
        for (Ref<Category> category : categoriesOf.of(level)) {
            // The first dated category gives the earliest date and the last one the latest.
            // Nothing is compared, so this relies on the level's categories being in date order:
            // 20200101, 0, 20220101 gives 20200101 and 20220101.
            if (category->date == 0) continue;
            if (earliest == 0) earliest = category->date;
            latest = category->date;
        }
    if (earliest == 0) earliest = dimension->earliestDate;
    if (latest == 0) latest = dimension->latestDate;
    const Ref<DrillPart> part = drillPart(drillPath);
    // A stored earliest date of 0 means not yet set and needs its own test, as it would otherwise
    // count as earlier than the date found. For the latest date, 0 simply loses the comparison.
    if (part->earliestDate == 0 || part->earliestDate > earliest) edit(part).earliestDate = earliest;
    if (part->latestDate < latest) edit(part).latestDate = latest;
}

DrillDateSettings drillDateSettings(Ref<Category> drillPath) {
    return {.yearStart = DrillYearStartDay(drillPath),
            .partialWeek = DrillWeekSpan(drillPath),
            .extraWeek = DrillWeekAdd(drillPath),
            .weekStart = DrillWeekStart(drillPath),
            .lunar = DrillIsLunar(drillPath)};
}

Outcome DrillDateVerify(Ref<Category> drillPath, const DrillDateSettings& settings) {
    const Ref<DrillPart> part = drillPart(drillPath);
    if (!part) return MessageId::None;
    if (calc::IsInvalidDate(settings.yearStart)) return fail(MessageId::DateInvalid);
    // The comparison uses the adjusted settings, so an extra week rule given for a calendar year
    // doesn't bring up the question by itself: DrillDateUpdate would drop it anyway.
    if (differs(part, effective(settings)) && hasDates(drillPath) &&
        Message_PutMessage(MessageId::TimeChangesRemoveCategories, drillPath) == Answer::Cancel) {
        Message_PutMessage(MessageId::DateAttributesUnchanged, drillPath);
        return fail(MessageId::Cancelled);
    }
    // The weekday is matched only when both starts change at once in a lunar year; changing one
    // alone passes. With a new weekStart of 1, calc::weekday must give 1 for the new year start.
    const bool moved = part->yearStart != settings.yearStart && part->weekStart != settings.weekStart;
    return settings.lunar && moved && calc::weekday(settings.yearStart) != settings.weekStart
               ? fail(MessageId::YearAndWeekStartDiffer)
               : MessageId::None;
}

Outcome DrillDateUpdate(Ref<Category> drillPath, const DrillDateSettings& given) {
    if (!drillPart(drillPath)) return MessageId::None;
    return allOrNothing([&]() -> Outcome {
        DrillDateSettings settings = effective(given);
        const Ref<DrillPart> part = drillPart(drillPath);
        // A new calendar year start such as 20240415 is cut back to 20240401 with a message, while
        // a start equal to the stored one is left alone. The cut comes before differs, so if it
        // brings back the stored date and nothing else changed, no dates are deleted.
        if (!settings.lunar && settings.yearStart != part->yearStart && settings.yearStart % 100 != 1) {
            Message_PutMessage(MessageId::YearStartDayIgnored, drillPath);
            settings.yearStart = settings.yearStart / 100 * 100 + 1;
        }
        if (differs(part, settings)) {
            DrillPart& fields = edit(part);
            fields.yearStart = settings.yearStart;
            fields.partialWeek = settings.partialWeek;
            fields.extraWeek = settings.extraWeek;
            fields.weekStart = settings.weekStart;
            noteChanged(drillPath);
            // Paths can share levels, so LevelDeleteDates runs for the levels of all paths under
            // the same parent, not just this one's. The first failure ends both loops and goes to
            // allOrNothing.
            if (hasDates(drillPath))
                for (Ref<Category> path; (path = RootNextMapDrill(CategoryParent(drillPath), path));)
                    for (Ref<Level> level; (level = DrillNextLevel(path, level));) TRY(LevelDeleteDates(level));
        }
        // Comes after the deletion so that it reads the categories that are left, and runs even
        // when no setting changed.
        DrillUpdateDateRange(drillPath);
        return MessageId::None;
    });
}

Outcome DrillDateOk(Ref<Category> drillPath, const DrillDateSettings& settings) {
    const Outcome error = DrillDateVerify(drillPath, settings);
    return error == MessageId::None ? DrillDateUpdate(drillPath, settings) : error;
}

}  // namespace engine
