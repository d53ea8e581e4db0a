// Relative times against a plain calculation over the days of a calendar, with random gaps and days off.
#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>
#include <map>
#include <random>

#include "builder/engine/dimension/special.h"
#include "builder/engine/dimension/tests/datedimension.h"
#include "builder/engine/session/changescope.h"

namespace engine {
namespace {

using std::chrono::day;
using std::chrono::last;
using std::chrono::months;
using std::chrono::sys_days;
using std::chrono::year_month;
using std::chrono::year_month_day;

// Gives the form in which the days' key names are read back in the test: 5 March 2024 becomes
// 20240000 + 3 * 100 + 5 = 20240305. Sorting such numbers sorts the dates.
int number(year_month_day date) {
    return int(date.year()) * 10000 + int(unsigned(date.month()) * 100 + unsigned(date.day()));
}

struct Unit {
    const char* level;
    int months;
};
// The entry with 0 months makes one period of the whole calendar, so a to-date total over it
// begins at the first day that there is.
constexpr Unit Units[] = {{"", 0}, {"Year", 12}, {"Quarter", 3}, {"Month", 1}};

// Which year, quarter or month a date lies in.
int periodOf(year_month_day date, const Unit& unit) {
    // Months are counted on through the years from 0, so the division cuts where periods begin:
    // April to June 2024 are 24291 to 24293 and give quarter 8097, July gives 8098. Zero months
    // must be caught first, or it would divide by zero.
    return unit.months == 0 ? 0 : (int(date.year()) * 12 + int(unsigned(date.month())) - 1) / unit.months;
}

// The days left in the dimension, in ascending order, which the binary search in members() relies
// on. Deleted days are absent; suppressed ones are there but marked off.
struct Days {
    struct One {
        year_month_day date;
        bool off;
    };
    std::vector<One> days;  // that there are

    // Goes by working days: days off are stepped over without being counted, so two steps from a
    // Friday before a free weekend reach Tuesday. Zero steps stay in place even on a day off, and
    // -1 means that the calendar ended first.
    std::ptrdiff_t moved(std::ptrdiff_t at, int by) const {
        for (const int step = by < 0 ? -1 : 1; by != 0;) {
            at += step;
            if (at < 0 || at >= std::ssize(days)) return -1;
            if (!days[std::size_t(at)].off) by -= step;
        }
        return at;
    }

    std::vector<int> members(year_month_day today, const RelativeTimeSettings& time, const Unit& context,
                             const Unit& toDate) const {
        // The context offset moves by whole periods, so a quarter back is three months. The day is
        // then cut to the length of the month reached: from 31 March 2024 one month back is 29
        // February.
        const year_month moved = year_month{today.year(), today.month()} + months(context.months * time.contextOffset);
        const year_month_day wanted = moved / std::min(today.day(), (moved / last).day());
        if (periodOf(wanted, context) > periodOf(days.back().date, context)) return {};
        // The last day that there is, up to the wanted one, in its context.
        auto at = std::ranges::upper_bound(days, wanted, {}, &One::date) - days.begin() - 1;
        // Without a day up to the wanted one in the same period there is no result. If 1 March was
        // deleted, the search finds a day in February, which must not stand in for March.
        if (at < 0 || periodOf(days[std::size_t(at)].date, context) != periodOf(wanted, context)) return {};
        const bool missing = days[std::size_t(at)].date != wanted;
        // The target offset counts from the day that was found, after the context has been
        // applied.
        at = this->moved(at, time.targetOffset);
        if (at < 0 || (missing && time.aggregate == TimeAggregate::Single)) return {};

        std::vector<int> members{number(days[std::size_t(at)].date)};
        if (time.aggregate == TimeAggregate::ToDate)
            for (auto before = at; before-- > 0 && periodOf(days[std::size_t(before)].date, toDate) ==
                                                       periodOf(days[std::size_t(at)].date, toDate);)
                members.push_back(number(days[std::size_t(before)].date));
        // The end day counts as the first period even if it is off; the others are working days.
        // At the start of the calendar the total is just shorter.
        if (time.aggregate == TimeAggregate::Running)
            while (members.size() < time.runningPeriods && (at = this->moved(at, -1)) >= 0)
                members.push_back(number(days[std::size_t(at)].date));
        std::ranges::reverse(members);
        return members;
    }
};

TEST(RelativeTimes, HaveThePeriodsOfAPlainCalculation) {
    TestModel model;
    using enum DateFunction;
    const Ref<Dimension> time = makeDateDimension(model.host, {{Year, Quarter, Month, Day}, 20221101, 20240331});
    const Ref<Category> path = RootPrimaryDrill(time->root);

    std::map<int, Ref<Category>> categories;  // a quarter has the code of its first day, which then gets another one
    for (Ref<Category> one : categoriesOf.of(level(time, "Day"))) categories[std::stoi(CategoryGetKeyName(one))] = one;

    // The fixed seed and a plain remainder give the same numbers with each standard library, so a
    // failing run can be repeated. The standard distributions don't promise that.
    std::mt19937 random(7);
    const auto below = [&random](int limit) { return int(random() % unsigned(limit)); };
    Days calendar;
    {
        ChangeScope scope;
        for (sys_days date = year_month_day(std::chrono::year(2022), std::chrono::month(11), day(1));
             date <= sys_days(year_month_day(std::chrono::year(2024), std::chrono::month(3), day(31)));
             date += std::chrono::days(1)) {
            const Ref<Category> category = categories.at(number(date));
            // About one day in ten is deleted and one in ten suppressed. Only the latter enters
            // the calendar, as a day off.
            const int fate = below(10);
            if (fate == 0) {
                ASSERT_EQ(CategoryDelete(category), MessageId::None);
                continue;
            }
            if (fate == 1) {
                ASSERT_EQ(CategorySetSuppressed(category, true), MessageId::None);
            }
            calendar.days.push_back({date, fate == 1});
        }
        ASSERT_EQ(scope.finish(), MessageId::None);
    }

    // One special serves all runs, so each new setting also has to clear away the members of the
    // one before.
    const Ref<Category> special = SpecialCreate(0, time->root);
    for (int run = 0; run < 600; ++run) {
        const year_month_day today = calendar.days[std::size_t(below(int(calendar.days.size())))].date;
        const Unit &context = Units[below(4)], &toDate = Units[below(4)];
        // Half of the target offsets are 0 on purpose, the rest lie from -4 to 4; context offsets
        // run from -3 to 1, so that both ends of the calendar are crossed.
        RelativeTimeSettings wanted{.aggregate = std::array{TimeAggregate::Single, TimeAggregate::ToDate,
                                                            TimeAggregate::Running}[std::size_t(below(3))],
                                    .targetOffset = std::int16_t(below(2) * (below(9) - 4)),
                                    .contextOffset = std::int16_t(context.months == 0 ? 0 : below(5) - 3),
                                    .targetLevel = "Day",
                                    .contextLevel = context.level,
                                    .drillPath = path};
        if (wanted.aggregate == TimeAggregate::ToDate) wanted.toDateLevel = toDate.level;
        if (wanted.aggregate == TimeAggregate::Running) wanted.runningPeriods = std::uint16_t(1 + below(40));
        SpecialSettings all = specialSettings(special);
        all.time = wanted;
        const Outcome error = SpecialOk(special, all);
        if (error == MessageId::ContextLevelInvalid) continue;  // a longer to-date period than the context
        ASSERT_EQ(error, MessageId::None);
        ASSERT_EQ(DimensionSetCurrentPeriod(time, categories.at(number(today))), MessageId::None);
        std::vector<int> members;
        for (Ref<CategoryLink> link; (link = ParentNextKidRef(special, link));)
            members.push_back(std::stoi(CategoryGetKeyName(link->child)));
        // Compares the order of the members too, oldest first. A context without an offset is left
        // out, as the engine ignores it.
        ASSERT_EQ(members, calendar.members(today, wanted, wanted.contextOffset == 0 ? Units[0] : context, toDate))
            << "today " << number(today) << ", kind " << int(wanted.aggregate) << ", target " << wanted.targetOffset
            << ", context " << wanted.contextOffset << ' ' << context.level << ", to date " << toDate.level
            << ", running " << wanted.runningPeriods;
    }
}

}  // namespace
}  // namespace engine
