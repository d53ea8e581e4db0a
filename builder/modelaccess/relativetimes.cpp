// Relative times to choose from.
#include "builder/engine/dimension/drillpath.h"
#include "builder/engine/dimension/timedimension.h"
#include "builder/modelaccess/calendar.h"
#include "builder/modelaccess/operation.h"

namespace modelaccess {

using engine::Ref;

// Gives the levels from the current period upwards along one drill path, the finest first: with
// months as the current level, say month, quarter, year. Without a drill-down the primary one is
// taken. The list is empty when the dimension has no current time level.
std::vector<LwLevel> periodLevels(const LwDimension& dimension, const LwDrillDown& drillDown) {
    const auto record = recordOf<engine::Dimension>(dimension);
    Ref<engine::Category> path = recordOrNone<engine::Category>(drillDown);
    if (!path) path = engine::RootPrimaryDrill(engine::DimensionRoot(record));
    std::vector<LwLevel> levels;
    for (Ref<engine::Level> level = engine::DimensionCurrentTimeLevel(record); level;
         level = engine::LevelHigherLevel(level, path))
        levels.push_back(handleOf<LwLevel>(level));
    return levels;
}

// The order is part of the contract: findTime() counts on "None" at place 0 and the current period
// at place 1. Month, quarter and year give 14 entries: none, current, two to date, life to date,
// two groups, three last periods, two current ones in an earlier context and two earlier ones to
// date.
std::vector<PredefinedTime> predefinedTimes(const LwDimension& dimension, const LwDrillDown& drillDown) {
    using language::listEntry;
    using language::LoadStringT;
    std::vector<PredefinedTime> times{{.name = listEntry(MessageId::ListDateFunction, 0)}};  // "None"
    const std::vector<LwLevel> levels = periodLevels(dimension, drillDown);
    if (levels.empty()) return times;
    const LwLevel current = levels.front();
    const std::vector<LwLevel> above(levels.begin() + 1, levels.end());
    const auto add = [&](std::string name, RelativeTime time) {
        // The caller's drill-down is stored as it came, even when empty, and not the primary one
        // that periodLevels() used in its place.
        time.drillDown = drillDown;
        times.push_back({std::move(name), time});
    };
    const auto last = [](const LwLevel& level) { return LoadStringT(MessageId::LastPrefix) + level.name(); };
    const std::string now = LoadStringT(MessageId::CurrentPrefix) + current.name();
    const std::string toDate = LoadStringT(MessageId::ToDateSuffix);

    // Must be the first one added, since findTime() takes the current level from it.
    add(now, {.aggregate = TimeAggregate::Single, .targetLevel = current});
    for (const LwLevel& level : above)
        add(level.name() + toDate, {.aggregate = TimeAggregate::ToDate, .targetLevel = current, .toDateLevel = level});
    // Without a to-date level there is no period to start from, which sets it apart from the
    // entries before it.
    add(LoadStringT(MessageId::Life) + toDate, {.aggregate = TimeAggregate::ToDate, .targetLevel = current});
    for (const LwLevel& level : above)
        add(language::Message(MessageId::ToDateAndPrior, level.name()).text, {.aggregate = TimeAggregate::ToDateGroup,
                                                                              .contextOffset = -1,
                                                                              .targetLevel = current,
                                                                              .toDateLevel = level,
                                                                              .contextLevel = level});
    // Runs over all levels, the current one too, and moves the target itself: last month, last
    // quarter, last year.
    for (const LwLevel& level : levels)
        add(last(level), {.aggregate = TimeAggregate::Single, .targetOffset = -1, .targetLevel = level});
    // Here the context moves and not the target: this month, but in the year before. The target
    // level is left out, which findTime() reads as the current one.
    for (const LwLevel& level : above)
        add(now + ", " + last(level), {.aggregate = TimeAggregate::Single, .contextOffset = -1, .contextLevel = level});
    for (const LwLevel& level : above)
        add(last(level) + toDate, {.aggregate = TimeAggregate::ToDate,
                                   .contextOffset = -1,
                                   .targetLevel = current,
                                   .toDateLevel = level,
                                   .contextLevel = level});
    return times;
}

// Gives the place of the first entry that means the same, 0 for no relative time, and times.size()
// for one that isn't in the list. Names and drill-downs aren't compared.
std::size_t findTime(const std::vector<PredefinedTime>& times, const RelativeTime& time) {
    // A list with nothing but "None" has no place 1 to read below.
    if (time.aggregate == TimeAggregate::None || times.size() < 2) return 0;
    const LwLevel current = times[1].time.targetLevel;
    // On another drill path levels of the same rank stand for each other. No target is the current level.
    const auto rank = [](const LwLevel& level) -> std::uint16_t {
        // A missing level ranks 0, so life to date doesn't match year to date.
        if (!level) return 0;
        const auto record = recordOf<engine::Level>(level);
        // A level without a rank of its own gets the usual one of its date function.
        const std::uint16_t given = engine::LevelTimeRank(record);
        return given != 0 ? given : defaultTimeRank(record->dateFunction);
    };
    const auto target = [&](const RelativeTime& one) { return rank(one.targetLevel ? one.targetLevel : current); };
    for (std::size_t place = 1; place < times.size(); ++place) {
        const RelativeTime& known = times[place].time;
        // All offsets must agree, but the context level counts only when the context is moved;
        // with offset 0 two times match whatever context levels they name.
        if (known.aggregate == time.aggregate && known.targetOffset == time.targetOffset &&
            known.contextOffset == time.contextOffset && known.runningPeriods == time.runningPeriods &&
            target(known) == target(time) && rank(known.toDateLevel) == rank(time.toDateLevel) &&
            (time.contextOffset == 0 || rank(known.contextLevel) == rank(time.contextLevel)))
            return place;
    }
    return times.size();
}

}  // namespace modelaccess
