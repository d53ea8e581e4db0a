/*
 * Makes the categories of date levels for a range of dates by calendar arithmetic. generateDates
 * hands the range to a DateWalk, which cuts it into periods at one level, finds, shares or creates
 * the category of each, and goes down with the bounds of that period as the new range. The rules
 * for cutting come from the levels and settings of the drill path, through calendarSettings. The
 * walks share one file-wide counter, which DateCounting or DateSetCountDates resets and countDate
 * advances. makeCatchAll works beside the walk and adds single categories for dates outside the
 * periods.
 */
#include "builder/engine/dimension/dategeneration.h"

#include "builder/engine/dimension/diagram.h"
#include "builder/engine/dimension/treeedit.h"
#include "builder/engine/session/progress.h"
#include "platform/result.h"

namespace engine {
namespace {

struct DateCount {
    bool on = false;
    bool agreed = false;  // to very many
    std::uint32_t dates = 0, expected = 0;
};
DateCount counting;

// After each date: the user can stop, and is asked when there are very many.
Outcome countDate() {
    constexpr std::uint32_t BetweenPolls = 16, VeryMany = 1000;
    // The number grows even when counting is off, because the poll for a stop depends on it: it
    // comes at the 16th date, the 32nd and so on.
    if (++counting.dates % BetweenPolls == 0) {
        if (counting.on) AnimateSetCounter(1, counting.dates, counting.expected);
        if (CheckAbortRequest()) return MessageId::Cancelled;
    }
    // The question comes at date 1001 at the earliest. A yes is kept in agreed until the counter
    // is reset, so the dates after it pass without another one.
    if (!counting.on || counting.agreed || counting.dates <= VeryMany) return MessageId::None;
    if (Message_PutMessage(MessageId::ManyDateCategories, {}, Answer::Yes) != Answer::Yes)
        return MessageId::DateGenerationCancelled;
    counting.agreed = true;
    return MessageId::None;
}

// Steps down at least once, so the level itself is not returned. Levels that do not come from the
// source are skipped, and null means that there is none further down.
Ref<Level> sourceLevelBelow(Ref<Level> level) {
    do level = level->next;
    while (level && !level->fromSource);
    return level;
}

Ref<Category> findInLevel(Ref<Level> level, std::string_view code) {
    if (level->unique) return findInUniqueLevel(level, code);
    // This search covers the whole dimension, so a hit may lie at another level and then counts as
    // not found.
    const Ref<Category> found = DimensionFindCategoryByCatCode(level->dimension, code);
    return CategoryLevel(found) == level ? found : Ref<Category>();
}

void setInclusion(Ref<Category> category, bool workDay) {
    const LevelStatus status = category->level->status;
    // Only a work day at a level that is neither clipped nor suppressed keeps its inclusion. A
    // clipped level gives Filtered, work day or not; the other cases, such as a free day at an
    // ordinary level, give Suppress.
    if (status != LevelStatus::Clipped && status != LevelStatus::Suppressed && workDay) return;
    const Inclusion inclusion = status == LevelStatus::Clipped ? Inclusion::Filtered : Inclusion::Suppress;
    edit(category).flags.inclusion = static_cast<std::uint32_t>(inclusion);
}

// The category of what is no date has this code.
const std::string& codeOfNoPeriod() {
    static const std::string code = std::to_string(calc::InvalidDate);
    return code;
}

// Whether a period comes later than another one of its level, by their codes. Those are equally long, but for what
// collects early dates.
bool isLater(std::string_view code, std::string_view other) {
    // What is no date is later than nothing, not even than itself, and a real period is later than
    // it.
    if (code == codeOfNoPeriod() || other == codeOfNoPeriod()) return code != codeOfNoPeriod();
    // Text of equal length compares like numbers, so "202401" is later than "202312". With unequal
    // lengths the longer one is the larger number, where plain text order would put "9" after
    // "10".
    return code.size() != other.size() ? code.size() > other.size() : code > other;
}

// The one before which a new period belongs. Sources tell periods in any order, but relative times and rollups along
// time go by their places.
Ref<Category> nextPeriod(Ref<Category> parent, Ref<Level> level, std::string_view code) {
    Ref<Category> next;
    if (!parent->part) return next;
    // Goes backwards and remembers the earliest sibling that is still later. With 2021, 2023 and
    // 2024 there and 2022 to come, it passes 2024 and 2023, stops at 2021 and returns 2023. A
    // period later than the last one stops at once and gives null, which means the end.
    for (Ref<CategoryLink> link = childrenOf.last(parent->part); link; link = childrenOf.previous(parent->part, link)) {
        const Ref<Category> child = link->child;
        // Children of other levels and calculated ones have no place in this order, so they
        // neither stop the search nor become its result.
        if (child->level != level || child->flags.calculated) continue;
        if (!isLater(child->sourceValue.view(), code)) break;
        next = child;
    }
    return next;
}

// Fills one level after the other, depth first.
class DateWalk {
  public:
    explicit DateWalk(Ref<Category> drillPath) : drillPath_(drillPath), calendar_(calendarSettings(drillPath)) {}

    Outcome fill(Ref<Category> parent, Ref<Level> level, std::uint32_t from, std::uint32_t to) const {
        // Undefined and None stand first in DateFunction, so this turns away both kinds of level
        // without a calendar period.
        if (level->dateFunction <= DateFunction::None) return MessageId::None;
        const Ref<Level> below = sourceLevelBelow(level);
        const bool descends = below && below->dateGeneration == DateGeneration::All;
        const std::string format = labelFormat(level);
        calc::Period period;
        // The next period is sought from the day after the last one ended: after a period up to
        // 20240131 comes 20240201. That keeps periods from overlapping and ends the loop once one
        // reaches the end of the range.
        for (std::uint32_t date = from; date <= to; date = calc::DateAddDays(period.last, 1)) {
            period = calendar_.period(level->dateFunction, date, from, to);
            const std::string label = calendar_.label(level->dateFunction, period.labelDate, format);
            Ref<Category> category;
            TRY(place(parent, level, period, label, category));
            // Without a category here there is no parent for the levels below, so they are skipped
            // for this period too, and nothing is counted.
            if (!category) continue;
            TRY(countDate());
            if (!descends) continue;
            // The bounds of the period become the range below, so a child's dates stay within its
            // parent's.
            TRY(fill(category, below, period.first, period.last));
        }
        return MessageId::None;
    }

  private:
    // Finds or makes the category of a period. None when its level takes its categories from another drill path.
    Outcome place(Ref<Category> parent, Ref<Level> level, const calc::Period& period, const std::string& label,
                  Ref<Category>& category) const {
        const std::string code = std::to_string(period.code);
        // Year levels are left out even if several drill paths have them, so a year is not taken
        // over from another path.
        const bool shared = LevelDrillCount(level) > 1 && level->dateFunction != DateFunction::Year &&
                            level->dateFunction != DateFunction::LunarYear;
        // A source level is searched below this parent first, other levels as a whole. A hit
        // leaves links and label as they are.
        category = level->fromSource ? ParentFindKeyKid(keyMomOf(parent), code) : findInLevel(level, code);
        if (category) return MessageId::None;
        if (shared) {
            // Not below this parent, but perhaps made under another one. If it is nowhere, only
            // the level's own drill path may create it; the others return success with no
            // category.
            category = findInLevel(level, code);
            if (category) return share(parent, category, label);
            if (LevelDrill(level) != drillPath_) return MessageId::None;
        }
        return create(parent, level, period, code, label, category);
    }

    Outcome share(Ref<Category> parent, Ref<Category> category, const std::string& label) const {
        const bool isQuarter = category->level->dateFunction == DateFunction::Quarter ||
                               category->level->dateFunction == DateFunction::LunarQuarter;
        // The label follows the primary drill path, except for quarters, which keep the one they
        // have.
        if (DrillPrimary(drillPath_) && !isQuarter) CategorySetLabel(category, label);
        if (findLink(parent, category)) return MessageId::None;
        // What was made on another path alone hangs on this one directly. The new parent also takes the place of those
        // on other paths that it lies on.
        std::vector<Ref<CategoryLink>> replaced;
        for (Ref<CategoryLink> link : parentsOf.of(category))
            for (Ref<DrillMembership> place : membershipsOf.of(category->level)) {
                const Ref<Category> path = place->drillPath;
                // A link is replaced if it serves this drill path, or another one that the new
                // parent's level is on as well.
                if (linkOn(category, path) != link || (path != drillPath_ && !LevelOnDrill(parent->level, path)))
                    continue;
                replaced.push_back(link);
                // One link can serve several paths. Without this it would be collected again and
                // unlinked twice.
                break;
            }
        const Ref<Category> next = nextPeriod(parent, category->level, category->sourceValue.view());
        if (replaced.empty()) return ParentLinkCategory(parent, category, next);
        // One link is moved to the new parent and the surplus ones go first: of three, two are
        // unlinked and one moves.
        for (std::size_t i = 1; i < replaced.size(); ++i) unlinkNoted(replaced[i]);
        return moveLink(replaced.front(), parent, next);
    }

    Outcome create(Ref<Category> parent, Ref<Level> level, const calc::Period& period, const std::string& code,
                   const std::string& label, Ref<Category>& made) const {
        made = makeCategory({parent, level, nextPeriod(parent, level, code)}, code, code);
        if (!made) return session().error;
        Category& fields = edit(made);
        setTag(fields.label, label);
        fields.flags.splitWeek = period.partialWeek;
        // Work days matter to day levels only. For longer periods the first operand is true, and
        // the status of the level decides alone.
        setInclusion(made, level->dateFunction != DateFunction::Day ||
                               DimIsWorkDay(level->dimension, calc::weekday(period.first)));
        const Ref<CategoryLink> link = parentsOf.first(made);
        const Ref<DrillMembership> place = membershipOf(level, drillPath_);
        // A level sorted by a column gets the code as its order value. It is set before
        // keepSorted, so that the link carries it when it is sorted in.
        if (place && place->orderFrom == OrderFrom::Column) setTag(edit(link).order, code);
        keepSorted(link);
        DiagramObserver::categoryAdded(link);
        noteChanged(made);
        return MessageId::None;
    }

    Ref<Category> drillPath_;
    calc::Calendar calendar_;
};

}  // namespace

calc::CalendarSettings calendarSettings(Ref<Category> drillPath) {
    calc::CalendarSettings settings{.yearStart = DrillYearStartDay(drillPath),
                                    .weekStart = DrillWeekStart(drillPath),
                                    .partialWeek = DrillWeekSpan(drillPath),
                                    .extraWeek = DrillWeekAdd(drillPath)};
    // The test for months rests on the order of DateFunction, from Month to LunarMonth544. If two
    // levels are of one kind, the lower one's function stays; weeks and days set nothing.
    for (Ref<Level> level; (level = DrillNextLevel(drillPath, level));) {
        const DateFunction function = level->dateFunction;
        if (function == DateFunction::Year || function == DateFunction::LunarYear)
            settings.year = function;
        else if (function == DateFunction::Quarter || function == DateFunction::LunarQuarter)
            settings.quarter = function;
        else if (function >= DateFunction::Month && function <= DateFunction::LunarMonth544)
            settings.month = function;
    }
    return settings;
}

std::string labelFormat(Ref<Level> level) {
    return level->dateFormat ? level->dateFormat.str() : calc::GetDefaultDateFrmtString(level->dateFunction);
}

Outcome generateDates(Ref<Category> parent, Ref<Level> level, std::uint32_t from, std::uint32_t to,
                      Ref<Category> drillPath) {
    const Outcome error = allOrNothing([=] {
        repaintCategories();
        return DateWalk(drillPath).fill(parent, level, from, to);
    });
    if (error != MessageId::None) session().backOut = true;
    return error;
}

bool isNoPeriod(Ref<Category> category) {
    return category->level && category->level->dateFunction > DateFunction::None &&
           category->sourceValue.view() == codeOfNoPeriod();
}

Outcome makeCatchAll(Ref<Category> parent, Ref<Level> level, std::uint32_t date) {
    const std::string code = std::to_string(date);
    // A leaf has to become a parent before anything can hang below it.
    if (parent->kind == CategoryKind::Leaf) TRY(changeKind(parent, CategoryKind::Parent));
    // Makes repeated calls harmless: an existing one below this parent is kept.
    if (ParentFindKeyKid(parent, code)) return MessageId::None;
    const Ref<Category> next = nextPeriod(parent, level, code);
    // Drill paths that meet at this level have it in common.
    if (const Ref<Category> known = findInUniqueLevel(level, code))
        return linkOn(known, drillPathBelow(parent)) ? MessageId::None : ParentLinkCategory(parent, known, next);
    const Ref<Category> made = makeCategory({parent, level, next}, code, code);
    if (!made) return session().error;
    setTag(edit(made).label, calc::FormatDate(date, {}));
    keepSorted(parentsOf.first(made));
    DiagramObserver::categoryAdded(parentsOf.first(made));
    noteChanged(made);
    return MessageId::None;
}

void DateSetCountDates(bool on) {
    // Switching off also clears the count and the user's agreement, as switching on does.
    counting = {.on = on};
}

DateCounting::DateCounting(std::uint32_t expected) {
    counting = {.on = true, .expected = expected};
    AnimateSetCounter1Label(language::LoadStringT(MessageId::GeneratingDateCategories));
    AnimateSetCounter(1, 0, expected);
}

// Clears everything, the agreement included, so the next count asks again. Two of these must not
// be nested, since the end of the inner one would clear the outer one's count.
DateCounting::~DateCounting() {
    AnimateClearCounter1();
    counting = {};
}

}  // namespace engine
