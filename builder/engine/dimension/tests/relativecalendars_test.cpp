// Relative times and their groups, in calendars of all kinds, against a plain calculation over the periods there are.
#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>
#include <random>

#include "builder/engine/dimension/special.h"
#include "builder/engine/dimension/tests/datedimension.h"

namespace engine {
namespace {

using std::chrono::day;
using std::chrono::sys_days;
using std::chrono::year_month;
using enum DateFunction;
using Periods = std::vector<Ref<Category>>;

// Dates are packed as year, month and day in one number: 20240630 / 10000 is 2024, and 20240630 /
// 100 % 100 is 6. The last two digits, 30, are left to dayOf.
year_month monthOf(std::uint32_t date) {
    return std::chrono::year(int(date / 10000)) / std::chrono::month(date / 100 % 100);
}
sys_days dayOf(std::uint32_t date) {
    return monthOf(date) / day(date % 100);
}

// Sorting by date makes neighbours in the list neighbours in time. The offsets in moved and the
// early break in members rely on that.
Periods periodsOf(Ref<Level> level) {
    Periods periods;
    for (Ref<Category> one : categoriesOf.of(level)) periods.push_back(one);
    std::ranges::sort(periods, {}, [](Ref<Category> one) { return one->date; });
    return periods;
}
// Gives the period itself if it is already on the level, and nothing if the climb ends without
// meeting it, as when today is a year and a month is wanted.
Ref<Category> above(Ref<Category> period, Ref<Level> level) {
    while (period && period->level != level) period = CategoryParent(period);
    return period;
}
// The period must not be empty, as its level is read at once. A move past either end gives nothing
// and is not held at the edge: from place 3, a move by -4 leads to -1.
Ref<Category> moved(Ref<Category> from, int by) {
    const Periods line = periodsOf(from->level);
    const auto place = std::ranges::find(line, from) - line.begin() + by;
    return place < 0 || place >= std::ssize(line) ? Ref<Category>() : line[std::size_t(place)];
}
// An empty link asks for the first child, and an empty answer ends the loop. The order is that of
// the links, not sorted here, so comparing codes checks the order too.
Periods children(Ref<Category> parent) {
    Periods children;
    for (Ref<CategoryLink> link; (link = ParentNextKidRef(parent, link));) children.push_back(link->child);
    return children;
}
std::string codes(const Periods& periods) {
    std::string text;
    for (const Ref<Category> one : periods) text += ' ' + CategoryGetCode(one);
    return text;
}

// The plain calculation that the engine's results are held against. It works out the last period
// from today, moves it by context and then by target, and gathers the periods that lead up to it.
struct Span {
    Ref<Level> target, context, toDate;
    int targetOffset, contextOffset, running;  // running 0: to date, or of all time

    // If today is longer than a target period, the last target period within it counts: for a year
    // and months, the last month of that year.
    Ref<Category> start(Ref<Category> today) const {
        if (const Ref<Category> period = above(today, target)) return period;
        Ref<Category> last;
        for (const Ref<Category> one : periodsOf(target))
            if (above(one, today->level) == today) last = one;
        return last;
    }

    // Of another context the period with the date that lies there as the start's lies in its own.
    Ref<Category> inContext(Ref<Category> start, bool& missing) const {
        const Ref<Category> from = above(start, context), to = moved(from, contextOffset);
        if (!to) return {};
        // For contexts such as weeks and lunar periods, the distance in days from the context's
        // start is kept.
        sys_days wanted = dayOf(start->date) + (dayOf(to->date) - dayOf(from->date));
        if (context->dateFunction == Year || context->dateFunction == Quarter || context->dateFunction == Month) {
            // Calendar contexts move by whole months and keep the day, cut to the month's length.
            // From 20240331 one month back, the smaller of 31 and 29 gives 20240229.
            const year_month there = monthOf(start->date) + (monthOf(to->date) - monthOf(from->date));
            wanted = there / std::min(day(start->date % 100), (there / std::chrono::last).day());
        }
        const Periods line = periodsOf(target);
        Ref<Category> found, first;
        for (const Ref<Category> one : line) {
            if (above(one, context) != to) continue;
            if (!first) first = one;
            // The line is in time order, so the last assignment leaves the latest period in the
            // new context that starts on or before the wanted date.
            if (dayOf(one->date) <= wanted) found = one;
        }
        // The last period is taken to be as long as the one before it, so the line needs at least
        // two. With days ending at 20240630, the end is 20240701.
        const sys_days end = dayOf(line.back()->date) + (dayOf(line.back()->date) - dayOf(line.end()[-2]->date));
        missing = wanted < dayOf(line.front()->date) || wanted >= end;
        // If the calendar covers the wanted date but no period in the context has started by then,
        // the context's first one is used.
        return found || missing ? found : first;
    }

    Periods members(Ref<Category> today) const {
        bool missing = false;
        Ref<Category> last = start(today);
        if (last && contextOffset != 0) last = inContext(last, missing);
        if (last) last = moved(last, targetOffset);
        // A date outside the calendar leaves a single period empty, while to-date and running
        // spans still go on with the period found.
        if (!last || (missing && running == 1)) return {};
        Periods members;
        for (const Ref<Category> one : periodsOf(target)) {
            if (running != 0 || !toDate || above(one, toDate) == above(last, toDate)) members.push_back(one);
            if (one == last) break;
        }
        // Only the latest ones stay: of five gathered with running 3, the first two go. Near the
        // start of the calendar there may be fewer than asked for.
        if (running != 0 && std::ssize(members) > running) members.erase(members.begin(), members.end() - running);
        return members;
    }
};

struct Calendar {
    const char* name;
    Dates dates;
    // GoogleTest finds this by argument lookup and prints the name in place of the raw bytes.
    friend void PrintTo(const Calendar& calendar, std::ostream* out) { *out << calendar.name; }
};

class RelativeTimesIn : public testing::TestWithParam<Calendar> {
  protected:
    RelativeTimesIn() {
        for (Ref<Level> one; (one = DrillNextLevel(path, one));) levels.push_back(one);
    }

    TestModel model;
    Ref<Dimension> time = makeDateDimension(model.host, GetParam().dates);
    Ref<Category> path = RootPrimaryDrill(time->root);
    std::vector<Ref<Level>> levels;
};

TEST_P(RelativeTimesIn, HaveThePeriodsOfAPlainCalculation) {
    // The fixed seed and the plain remainder repeat the same runs each time; the standard
    // distributions may differ between libraries.
    std::mt19937 random(11);
    const auto below = [&random](std::size_t limit) { return int(random() % limit); };
    const auto any = [&](const auto& all) { return all[std::size_t(below(all.size()))]; };
    const auto name = [](Ref<Level> level) { return level ? LevelGetQualifiedName(level) : std::string(); };
    // One special category serves all runs, so each run also changes it from the settings before.
    const Ref<Category> special = SpecialCreate(0, time->root);
    for (int run = 0; run < 150; ++run) {
        const auto kind = static_cast<TimeAggregate>(2 + below(5));
        const bool isToDate = kind == TimeAggregate::ToDate || kind == TimeAggregate::ToDateGroup;
        const bool isGroup = kind == TimeAggregate::ToDateGroup || kind == TimeAggregate::RunningGroup;
        // Braces evaluate from left to right, which keeps the draws in order. Target offsets run
        // from -4 to 1, context offsets from -2 to 1, running lengths from 2 to 21.
        Span span{any(levels), any(levels), any(levels), below(6) - 4, below(4) - 2, isToDate ? 0 : 2 + below(20)};
        if (kind == TimeAggregate::Single) span.running = 1;
        // A context counts only if its time rank is below the target's. Its offset is cleared
        // first, because the next line drops the context by that offset.
        if (span.context->timeRank >= span.target->timeRank) span.contextOffset = 0;
        if (span.contextOffset == 0) span.context = {};
        if (!isToDate || span.toDate->timeRank >= span.target->timeRank) span.toDate = {};
        SpecialSettings settings = specialSettings(special);
        settings.time = {.aggregate = kind,
                         .runningPeriods = std::uint16_t(span.running > 1 ? span.running : 0),
                         .targetOffset = std::int16_t(span.targetOffset),
                         .contextOffset = std::int16_t(span.contextOffset),
                         .targetLevel = name(span.target),
                         .toDateLevel = name(span.toDate),
                         .contextLevel = name(span.context),
                         .drillPath = path};
        if (SpecialOk(special, settings) == MessageId::ContextLevelInvalid) continue;  // shorter than the to-date level
        const Ref<Category> today = any(periodsOf(any(levels)));
        ASSERT_EQ(DimensionSetCurrentPeriod(time, today), MessageId::None);
        SCOPED_TRACE("today " + CategoryGetCode(today) + ", kind " + std::to_string(int(kind)) + ", " +
                     name(span.target) + ' ' + std::to_string(span.targetOffset) + ", context " + name(span.context) +
                     ' ' + std::to_string(span.contextOffset) + ", to date " + name(span.toDate) + ", running " +
                     std::to_string(span.running));
        if (!isGroup) {
            ASSERT_EQ(codes(children(special)), codes(span.members(today)));
            continue;
        }
        // One for each context, or else each target, from the stored one to now.
        std::string expected, found;
        // A reference into span, so members sees each step. A stored -3 gives four groups, -3 to
        // 0; a stored 1 gives two, 0 and 1.
        int& offset = span.context ? span.contextOffset : span.targetOffset;
        const int stored = offset;
        for (offset = std::min(stored, 0); offset <= std::max(stored, 0); ++offset) {
            const Periods members = span.members(today);
            if (members.empty()) continue;
            const Ref<Category> named = span.context  ? moved(above(span.start(today), span.context), offset)
                                        : span.toDate ? above(members.back(), span.toDate)
                                                      : members.back();
            expected += CategoryGetLabel(named) + (isToDate ? " To-Date:" : ":") + codes(members) + '\n';
        }
        // Groups without members are skipped here just as above, so only filled ones are compared,
        // in order.
        for (const Ref<Category> child : children(special))
            if (const Periods members = children(child); !members.empty())
                found += CategoryGetLabel(child) + ':' + codes(members) + '\n';
        ASSERT_EQ(found, expected);
    }
}

// The ranges cut years at their ends: fiscal years start in April, but the dates begin in
// November. The lunar range holds 157 weeks, one more than three years of 52.
INSTANTIATE_TEST_SUITE_P(
    Calendars, RelativeTimesIn,
    testing::Values(Calendar{"FiscalYears", {{Year, Quarter, Month, Day}, 20221101, 20240630, {.yearStart = 20230401}}},
                    Calendar{"WholeWeeks",
                             {{Year, Month, Week},
                              20230101,
                              20241231,
                              {.yearStart = 20230101, .partialWeek = PartialWeek::Largest, .weekStart = 1}}},
                    Calendar{"SplitWeeks", {{Year, Month, Week, Day}, 20230601, 20240531}},
                    Calendar{
                        "LunarYears",
                        {{LunarYear, LunarQuarter, LunarMonth445, Week},
                         20230129,
                         20260131,
                         {.yearStart = 20230129, .extraWeek = ExtraWeek::FourOrMore, .weekStart = 0, .lunar = true}}}),
    [](const auto& info) { return std::string(info.param.name); });

}  // namespace
}  // namespace engine
