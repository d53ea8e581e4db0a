/*
 * Works out which periods a relative time, such as a running total or a to-date sum, stands for at
 * the current period. A PeriodLine lays the periods of one level out in time order, so that
 * offsets become steps between places. RelativePeriods finds the place of the current period on
 * such a line, shifts it first by context and then by target offset, and collects the members that
 * end there. Nowhere and null categories pass through the lookups as "no such period" and end as
 * an empty result. Lines and their holders are cached, so they describe the tree as it was when
 * they were first asked for.
 */
#include "builder/engine/dimension/periodline.h"

#include <algorithm>

#include "builder/engine/dimension/dategeneration.h"
#include "builder/engine/dimension/timedimension.h"
#include "builder/engine/dimension/tree.h"

namespace engine {
namespace {

constexpr unsigned LastUsedState = 2;  // later generation states: not used by the last build

// What fails here is absent from the line altogether: steps pass over it without counting it, and
// find() gives Nowhere for it.
bool counts(Ref<Category> category) {
    const std::string_view value = category->sourceValue.view();
    return CategoryPrimary(category) && !category->flags.calculated && !CategoryClipped(category) && value != "0" &&
           value != "99991232" && value != "99999999";
}

// The category itself or the one above it at this level.
Ref<Category> atLevel(Ref<Category> category, Ref<Level> level, Ref<Category> drillPath) {
    while (category && category->level != level) category = CategoryMom(category, drillPath);
    // Null when the walk passes the top without meeting the level, as it does for a category that
    // starts above it.
    return category;
}

bool isCalendar(DateFunction function) {
    return calc::yearKind(function) == calc::YearKind::Calendar;
}

// As far from a date as one context period lies from another.
std::uint32_t movedAlong(std::uint32_t date, Ref<Category> from, Ref<Category> to) {
    // Counting in days keeps the distance from the context's start: with contexts from 20240101
    // and 20230102, 364 days apart, 20240110 becomes 20230111.
    if (!isCalendar(from->level->dateFunction))
        return calc::DateAddDays(date, calc::dayNumber(to->date) - calc::dayNumber(from->date));
    const auto months = [](std::uint32_t day) { return day / 10000 * 12 + day / 100 % 100 - 1; };
    // Months are counted through from year 0, and adding before subtracting keeps the unsigned sum
    // from wrapping. From 20240301 to 20240201, the date 20240331 gives month 24289, which is 2024
    // with remainder 1, so February.
    const std::uint32_t month = months(date) + months(to->date) - months(from->date);
    const std::uint32_t first = month / 12 * 10000 + (month % 12 + 1) * 100 + 1;
    // The day is cut to the length of the new month: 31 becomes 29 in February 2024, giving
    // 20240229.
    return first - 1 + std::min(date % 100, calc::daysInMonth(first));
}

}  // namespace

// A level without a date function takes its order from the tree below the drill path; other levels
// are sorted by date.
PeriodLine::PeriodLine(Ref<Level> level, Ref<Category> drillPath) : drillPath_(drillPath) {
    if (level->dateFunction == DateFunction::None) {
        TreeWalk walk(drillPath);
        while (const Ref<Category> category = walk.next()) {
            if (category->level != level) continue;
            walk.skipChildren();
            if (counts(category)) periods_.push_back(category);
        }
        return;
    }
    // Categories without a date are left out, as they would sort before all others and upset the
    // search in firstFrom().
    for (Ref<Category> category : categoriesOf.of(level))
        if (counts(category) && category->date != 0) periods_.push_back(category);
    std::ranges::stable_sort(periods_, {}, [](Ref<Category> category) { return category->date; });
}

PeriodLine::Place PeriodLine::find(Ref<Category> period) const {
    const auto found = std::ranges::find(periods_, period);
    return found == periods_.end() ? Nowhere : found - periods_.begin();
}

// A binary search, which relies on the date order that the constructor gives to levels with a date
// function.
PeriodLine::Place PeriodLine::firstFrom(std::uint32_t date) const {
    return std::ranges::lower_bound(periods_, date, {}, [](Ref<Category> category) { return category->date; }) -
           periods_.begin();
}

PeriodLine::Place PeriodLine::latestIn(Range range) const {
    // The comparison sees the place before it is lowered, so a range from 4 to 7 is tried as 6, 5,
    // 4.
    for (Place place = range.end; place-- > range.begin;)
        if ((*this)[place]->flags.generation <= LastUsedState) return place;
    // When the last build used none of them, the last period of the range has to do.
    return range.begin == range.end ? Nowhere : range.end - 1;
}

PeriodLine::Place PeriodLine::moved(Place from, int by) const {
    const int step = by < 0 ? -1 : 1;
    while (by != 0) {
        from += step;
        if (from < 0 || from >= count()) return Nowhere;
        // With place 4 suppressed, moving from 5 by -2 passes 4 uncounted, counts 3 and ends at 2.
        // A move by 0 returns the start even if that is suppressed.
        if (!CategorySuppressed((*this)[from])) by -= step;
    }
    return from;
}

const std::vector<Ref<Category>>& PeriodLine::holders(Ref<Level> higher) const {
    // The list runs parallel to periods_, with null where a period has nothing above it at that
    // level. It is filled once for each higher level.
    const auto [entry, added] = holders_.try_emplace(higher.number);
    if (added)
        for (const Ref<Category> period : periods_) entry->second.push_back(atLevel(period, higher, drillPath_));
    return entry->second;
}

PeriodLine::Range PeriodLine::within(Ref<Category> period) const {
    const std::vector<Ref<Category>>& all = holders(period->level);
    const auto first = std::ranges::find(all, period);
    // The backward search stops at the first match. For holders A A B B B and period B, first is 2
    // and last.base() is 5, giving the range 2 to 5. A period that is not found gives an empty
    // range at the end.
    const auto last = std::find(all.rbegin(), std::make_reverse_iterator(first), period);
    return {first - all.begin(), last.base() - all.begin()};
}

const PeriodLine& RelativePeriods::line(Ref<Level> level, Ref<Category> drillPath) {
    // Map entries stay where they are, so a line held by a caller survives the making of another,
    // as inContext() needs.
    return lines_.try_emplace({level.number, drillPath.number}, level, drillPath).first->second;
}

PeriodLine::Place RelativePeriods::start(const TimeSpan& span, const PeriodLine& line) {
    const Ref<Category> current = dimension_->currentPeriod;
    if (!current) return PeriodLine::Nowhere;
    // The current period lies at or below the target level here. Otherwise it may lie above it,
    // and the latest period inside it is taken.
    if (const Ref<Category> holder = atLevel(current, span.target, span.drillPath)) return line.find(holder);
    if (const PeriodLine::Place below = line.latestIn(line.within(current)); below != PeriodLine::Nowhere) return below;
    // On another drill path: the two meet further down.
    Ref<Category> lowest = latestDescendant(current, true);
    if (lowest == current) lowest = latestDescendant(current, false);
    return line.find(atLevel(lowest, span.target, span.drillPath));
}

// The period that lies in the wanted context as the start lies in its own.
RelativePeriods::Target RelativePeriods::inContext(const TimeSpan& span, const PeriodLine& line,
                                                   PeriodLine::Place start) {
    const Ref<Category> from = atLevel(line[start], span.context, span.drillPath);
    const PeriodLine& contexts = this->line(span.context, span.drillPath);
    const PeriodLine::Place old = contexts.find(from);
    const PeriodLine::Place wanted =
        old == PeriodLine::Nowhere ? PeriodLine::Nowhere : contexts.moved(old, span.contextOffset);
    if (wanted == PeriodLine::Nowhere) return {};
    const Ref<Category> to = contexts[wanted];
    const PeriodLine::Range range = line.within(to);
    if (range.begin == range.end) return {};

    // Without dates the position within the context decides. The third period of one context maps
    // to the third of the other, or to its last, marked missing, if that has only two.
    if (from->date == 0 || to->date == 0 || line[start]->date == 0) {
        const PeriodLine::Place place = range.begin + start - line.within(from).begin;
        return place < range.end ? Target{place} : Target{range.end - 1, true};
    }
    std::uint32_t date = movedAlong(line[start]->date, from, to);
    // Years, quarters and months begin on the same days in each context.
    if (!isCalendar(span.target->dateFunction))
        date = calc::Calendar(calendarSettings(span.drillPath)).period(span.target->dateFunction, date).code;
    // An exact date is wanted. If the range is 10 to 20 and the search gives 14 without a match,
    // 13 is returned as missing; a result of 10 or less leaves nothing before it in the context.
    const PeriodLine::Place place = line.firstFrom(date);
    if (place == line.count() || line[place]->date != date)
        return place > range.begin ? Target{std::min(place, range.end) - 1, true} : Target{};
    // A week that lies in two contexts belongs to one of them.
    return {std::clamp(place, range.begin, range.end - 1)};
}

RelativePeriods::Target RelativePeriods::target(const TimeSpan& span, const PeriodLine& line) {
    Target target{start(span, line)};
    if (target.place == PeriodLine::Nowhere) return target;
    if (span.context && span.contextOffset != 0) target = inContext(span, line, target.place);
    // The target offset is counted from the shifted place, and a missing mark from the context
    // step is kept.
    if (target.place != PeriodLine::Nowhere) target.place = line.moved(target.place, span.targetOffset);
    return target;
}

std::vector<Ref<Category>> RelativePeriods::members(const TimeSpan& given) {
    TimeSpan span = given;
    if (!span.target) span.target = DimensionCurrentTimeLevel(dimension_);
    if (!span.target) return {};
    const PeriodLine& line = this->line(span.target, span.drillPath);
    const auto [last, missing] = target(span, line);
    if (last == PeriodLine::Nowhere) return {};

    std::vector<Ref<Category>> members;
    if (span.aggregate == TimeAggregate::Single) {
        // A single period that is missing shows nothing, while to-date and running spans still end
        // at the last period before it.
        if (!missing) members.push_back(line[last]);
    } else if (span.aggregate == TimeAggregate::ToDate) {
        // Without a to-date level the span starts at the beginning of the line. With one whose
        // range is 12 to 24 and last at 14, the members are 12, 13 and 14, suppressed ones
        // included.
        PeriodLine::Place first = 0;
        if (span.toDate) {
            const Ref<Category> period = atLevel(line[last], span.toDate, span.drillPath);
            first = period ? line.within(period).begin : last;
        }
        for (PeriodLine::Place place = first; place <= last; ++place) members.push_back(line[place]);
    } else if (span.aggregate == TimeAggregate::Running) {
        // Collected backwards, then reversed into time order. Suppressed periods before the last
        // are skipped, and the start of the line may leave fewer than asked for.
        for (PeriodLine::Place place = last; place != PeriodLine::Nowhere && members.size() < span.runningPeriods;
             place = line.moved(place, -1))
            members.push_back(line[place]);
        std::ranges::reverse(members);
    }
    return members;
}

Ref<Category> RelativePeriods::namesake(const TimeSpan& span, const TimeSpan& group) {
    TimeSpan at = span;
    if (!at.target) at.target = DimensionCurrentTimeLevel(dimension_);
    if (!at.target) return {};
    const PeriodLine& line = this->line(at.target, at.drillPath);
    if (group.context) {
        const PeriodLine& contexts = this->line(group.context, at.drillPath);
        // The current period is found on the target line first and then raised to the context
        // level, where the span's context offset is applied.
        const PeriodLine::Place now = start(at, line);
        const PeriodLine::Place own =
            now == PeriodLine::Nowhere ? now : contexts.find(atLevel(line[now], group.context, at.drillPath));
        const PeriodLine::Place place = own == PeriodLine::Nowhere ? own : contexts.moved(own, span.contextOffset);
        return place == PeriodLine::Nowhere ? Ref<Category>() : contexts[place];
    }
    const PeriodLine::Place place = target(at, line).place;
    if (place == PeriodLine::Nowhere) return {};
    return group.toDate ? atLevel(line[place], group.toDate, at.drillPath) : line[place];
}

}  // namespace engine
