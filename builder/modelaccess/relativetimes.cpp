// Relative times to choose from.
#include "builder/engine/dimension/drillpath.h"
#include "builder/engine/dimension/timedimension.h"
#include "builder/modelaccess/calendar.h"
#include "builder/modelaccess/operation.h"
#include "platform/text/text.h"

namespace modelaccess {

using engine::Ref;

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

namespace {

// "Month" within a sentence is a "month", but "FY" stays.
std::string within(const std::string& name) {
    const std::string small = platform::toLower(name);
    return name.size() > 1 && name.ends_with(std::string_view(small).substr(1)) ? small : name;
}

}  // namespace

std::vector<PredefinedTime> predefinedTimes(const LwDimension& dimension, const LwDrillDown& drillDown) {
    std::vector<PredefinedTime> times{{.name = "None"}};
    const std::vector<LwLevel> levels = periodLevels(dimension, drillDown);
    if (levels.empty()) return times;
    const LwLevel current = levels.front();
    const std::string period = within(current.name());
    const std::vector<LwLevel> above(levels.begin() + 1, levels.end());
    const auto add = [&](std::string name, RelativeTime time) {
        time.drillDown = drillDown;
        times.push_back({std::move(name), time});
    };

    add("Current " + period, {.aggregate = TimeAggregate::Single, .targetLevel = current});
    for (const LwLevel& level : above)
        add(level.name() + " to date",
            {.aggregate = TimeAggregate::ToDate, .targetLevel = current, .toDateLevel = level});
    add(language::LoadStringT(MessageId::Life) + " to date",
        {.aggregate = TimeAggregate::ToDate, .targetLevel = current});
    for (const LwLevel& level : above)
        add(level.name() + " to date, with last " + within(level.name()), {.aggregate = TimeAggregate::ToDateGroup,
                                                                           .contextOffset = -1,
                                                                           .targetLevel = current,
                                                                           .toDateLevel = level,
                                                                           .contextLevel = level});
    for (const LwLevel& level : levels)
        add("Last " + within(level.name()),
            {.aggregate = TimeAggregate::Single, .targetOffset = -1, .targetLevel = level});
    for (const LwLevel& level : above)
        add("Same " + period + " last " + within(level.name()),
            {.aggregate = TimeAggregate::Single, .contextOffset = -1, .contextLevel = level});
    for (const LwLevel& level : above)
        add("Last " + within(level.name()) + " to date", {.aggregate = TimeAggregate::ToDate,
                                                          .contextOffset = -1,
                                                          .targetLevel = current,
                                                          .toDateLevel = level,
                                                          .contextLevel = level});
    return times;
}

std::size_t findTime(const std::vector<PredefinedTime>& times, const RelativeTime& time) {
    if (time.aggregate == TimeAggregate::None || times.size() < 2) return 0;
    const LwLevel current = times[1].time.targetLevel;
    // On another drill path levels of the same rank stand for each other. No target is the current level.
    const auto rank = [](const LwLevel& level) -> std::uint16_t {
        if (!level) return 0;
        const auto record = recordOf<engine::Level>(level);
        const std::uint16_t given = engine::LevelTimeRank(record);
        return given != 0 ? given : defaultTimeRank(record->dateFunction);
    };
    const auto target = [&](const RelativeTime& one) { return rank(one.targetLevel ? one.targetLevel : current); };
    for (std::size_t place = 1; place < times.size(); ++place) {
        const RelativeTime& known = times[place].time;
        if (known.aggregate == time.aggregate && known.targetOffset == time.targetOffset &&
            known.contextOffset == time.contextOffset && known.runningPeriods == time.runningPeriods &&
            target(known) == target(time) && rank(known.toDateLevel) == rank(time.toDateLevel) &&
            (time.contextOffset == 0 || rank(known.contextLevel) == rank(time.contextLevel)))
            return place;
    }
    return times.size();
}

}  // namespace modelaccess
