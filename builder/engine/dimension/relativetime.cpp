/*
 * Stores what a special category says about relative time and translates between two forms of it.
 * RelativeTimeSettings names its levels by text, while TimeSpan and the stored RelativeTime refer
 * to the levels themselves. TimeVerify() checks settings and reports what is wrong; TimeUpdate()
 * resolves the same names without reporting, so verification belongs before it. Times are reached
 * through two indexes, one by special category and one by dimension, which TimeCreate() and
 * TimeDelete() keep in step. The small readers give neutral values for a category that has no
 * relative time.
 */
#include "builder/engine/dimension/relativetime.h"

#include "builder/engine/dimension/timedimension.h"
#include "builder/engine/dimension/treeedit.h"

namespace engine {
namespace {

// The type is deduced from the field alone, so the fallback can be left out or converted. Callers
// need no check of their own for a null or ordinary category.
template <class Value>
Value get(Ref<Category> special, Value RelativeTime::*field, std::type_identity_t<Value> otherwise = {}) {
    const Ref<RelativeTime> time = relativeTimeOf(special);
    return time ? (*time).*field : otherwise;
}

Ref<Category> drillPathFor(Ref<Category> special, Ref<Category> given) {
    // Without a drill path given, the primary one of the category's root is used.
    return given ? given : RootPrimaryDrill(CategoryRoot(special));
}

bool isAllTime(std::string_view name) {
    // "All time" is no level but a text in the current language, and it takes the place of a level
    // name in settings.
    return name == language::LoadStringT(MessageId::AllTime);
}

// In a saved model the level may have left the drill path since.
Ref<Level> findLevel(Ref<Dimension> dimension, std::string_view name, Ref<Category> drillPath) {
    const Ref<Level> level = DimensionFindLevelByName(dimension, name, drillPath);
    // Only with batch specifications is the level also looked for outside the drill path;
    // otherwise a null result stands.
    return level || !session().batchSpecifications ? level : DimensionFindLevelByName(dimension, name);
}

// A name that matches no level becomes null here, just like an empty one. TimeVerify() is where
// the two are told apart.
TimeSpan find(Ref<Category> special, const RelativeTimeSettings& settings) {
    const Ref<Category> drillPath = drillPathFor(special, settings.drillPath);
    const auto level = [&](const std::string& name) {
        return name.empty() ? Ref<Level>() : findLevel(special->dimension, name, drillPath);
    };
    // The context level is dropped when its offset is 0, and "all time" becomes a null to-date
    // level. Settings with the same meaning thus give equal spans.
    return {.aggregate = settings.aggregate,
            .runningPeriods = settings.runningPeriods,
            .targetOffset = settings.targetOffset,
            .contextOffset = settings.contextOffset,
            .target = level(settings.targetLevel),
            .context = settings.contextOffset != 0 ? level(settings.contextLevel) : Ref<Level>(),
            .toDate = isAllTime(settings.toDateLevel) ? Ref<Level>() : level(settings.toDateLevel),
            .drillPath = drillPath};
}

}  // namespace

Ref<RelativeTime> relativeTimeOf(Ref<Category> special) {
    return special && special->kind == CategoryKind::Special ? relativeTimes.find({0, special->id})
                                                             : Ref<RelativeTime>();
}

bool isBelowRelativeTime(Ref<Category> category) {
    // Starts with the category itself, so one that has a relative time counts as below it. The
    // walk ends at the first category that is not special.
    for (; category && category->kind == CategoryKind::Special; category = CategoryParent(category))
        if (relativeTimeOf(category)) return true;
    return false;
}

Ref<Category> TimeCategory(Ref<RelativeTime> time) {
    return time ? as<Category>(UniqueObject(time->special)) : Ref<Category>();
}

// ---- What it says

TimeAggregate SpecialAggregate(Ref<Category> special) {
    return get(special, &RelativeTime::aggregate, TimeAggregate::None);
}
std::int16_t SpecialTargetOffset(Ref<Category> special) {
    return get(special, &RelativeTime::targetOffset);
}
std::int16_t SpecialContextOffset(Ref<Category> special) {
    return get(special, &RelativeTime::contextOffset);
}
std::uint16_t SpecialRunningPeriods(Ref<Category> special) {
    return get(special, &RelativeTime::runningPeriods);
}
Ref<Level> SpecialTargetLevel(Ref<Category> special) {
    return get(special, &RelativeTime::targetLevel);
}
Ref<Level> SpecialContextLevel(Ref<Category> special) {
    return get(special, &RelativeTime::contextLevel);
}
Ref<Level> SpecialToDateLevel(Ref<Category> special) {
    return get(special, &RelativeTime::toDateLevel);
}
Ref<Category> SpecialTimeDrill(Ref<Category> special) {
    return get(special, &RelativeTime::drillPath);
}
std::string SpecialGetToDateLevelName(Ref<Category> special) {
    if (const Ref<Level> level = SpecialToDateLevel(special)) return LevelGetQualifiedName(level);
    // No level means all time for a to-date aggregate, but simply no setting for the others.
    // find() turns the text back into a null level.
    return SpecialAggregate(special) == TimeAggregate::ToDate ? language::LoadStringT(MessageId::AllTime)
                                                              : std::string();
}
bool SpecialIsRelativeGroup(Ref<Category> special) {
    const TimeAggregate aggregate = SpecialAggregate(special);
    return aggregate == TimeAggregate::ToDateGroup || aggregate == TimeAggregate::RunningGroup;
}

// ---- Settings

bool hasRelativeTime(const RelativeTimeSettings& settings) {
    return settings.aggregate != TimeAggregate::None || settings.runningPeriods != 0 || settings.targetOffset != 0 ||
           settings.contextOffset != 0 || !settings.targetLevel.empty() || !settings.toDateLevel.empty() ||
           !settings.contextLevel.empty();
}

// The reverse of find(). A category without a relative time gives settings for which
// hasRelativeTime() is false.
RelativeTimeSettings relativeTimeSettings(Ref<Category> special) {
    const auto name = [](Ref<Level> level) { return level ? LevelGetQualifiedName(level) : std::string(); };
    return {.aggregate = SpecialAggregate(special),
            .runningPeriods = SpecialRunningPeriods(special),
            .targetOffset = SpecialTargetOffset(special),
            .contextOffset = SpecialContextOffset(special),
            .targetLevel = name(SpecialTargetLevel(special)),
            .toDateLevel = SpecialGetToDateLevelName(special),
            .contextLevel = name(SpecialContextLevel(special)),
            .drillPath = SpecialTimeDrill(special)};
}

// Changes no relative time. The levels are looked up only to check them, and the first problem
// found is the one returned.
Outcome TimeVerify(Ref<Category> special, const RelativeTimeSettings& settings) {
    if (!special) return fail(MessageId::RelativeTimeCategoryInvalid);
    const Ref<Dimension> dimension = special->dimension;
    const Ref<Category> drillPath = drillPathFor(special, settings.drillPath);
    const auto refuse = [special](Outcome error) {
        // Records the category in the session before failing, so that the error can be tied to it.
        session().currentMeasure = special->id;
        return fail(error);
    };
    const auto find = [&](const std::string& name, Ref<Level>& level) {
        level = name.empty() ? Ref<Level>() : findLevel(dimension, name, drillPath);
        // An empty name is valid and leaves the level null; false means that a name was given but
        // not found.
        return level || name.empty();
    };
    const auto refuseLevel = [&](MessageId message, const std::string& name) {
        return refuse({message, name, CategoryGetLabelOrCode(drillPath), DimensionGetName(dimension)});
    };
    const bool anyLevel =
        !settings.targetLevel.empty() || !settings.toDateLevel.empty() || !settings.contextLevel.empty();
    // Without an aggregate, these settings would have nothing to act on.
    if (settings.aggregate == TimeAggregate::None &&
        (settings.targetOffset != 0 || settings.runningPeriods != 0 || anyLevel))
        return refuse(MessageId::RelativeTimeWithoutType);

    Ref<Level> target, toDate, context;
    if (!find(settings.targetLevel, target)) return refuseLevel(MessageId::TargetLevelInvalid, settings.targetLevel);
    // The text for all time would fail as a level name, so it skips the search and toDate stays
    // null.
    if (!isAllTime(settings.toDateLevel) && !find(settings.toDateLevel, toDate))
        return refuseLevel(MessageId::ToDateLevelInvalid, settings.toDateLevel);
    if (!find(settings.contextLevel, context))
        return refuseLevel(MessageId::ContextLevelInvalid, settings.contextLevel);
    // The ranks of a saved model's levels may have changed since.
    const bool ranked = context && !session().batchSpecifications;
    const std::uint16_t rank = LevelTimeRank(context);
    // The target must rank above the context, and the to-date level must be the context or rank no
    // lower. With a context of rank 2, a target of rank 2 is refused and one of 3 accepted; a
    // to-date level of rank 2 passes and one of 1 does not.
    if (ranked && ((target && target->timeRank <= rank) || (toDate && toDate != context && toDate->timeRank < rank)))
        return refuseLevel(MessageId::ContextLevelInvalid, settings.contextLevel);

    // An enum can hold a number outside its named values, for instance after a cast, so the range
    // is checked as well.
    if (settings.aggregate < TimeAggregate::None || settings.aggregate > TimeAggregate::RunningGroup)
        return refuse(ProgramError(303));
    if (settings.aggregate == TimeAggregate::ToDate && settings.runningPeriods != 0)
        return refuse(MessageId::RunningPeriodsNotAllowed);
    return MessageId::None;
}

TimeSpan spanOf(Ref<RelativeTime> time) {
    return {.aggregate = time->aggregate,
            .runningPeriods = time->runningPeriods,
            .targetOffset = time->targetOffset,
            .contextOffset = time->contextOffset,
            .target = time->targetLevel,
            .context = time->contextLevel,
            .toDate = time->toDateLevel,
            .drillPath = time->drillPath};
}

void setSpan(Ref<RelativeTime> time, const TimeSpan& span) {
    // Equal spans return before edit() and noteChanged(), so setting the same values again marks
    // nothing as changed.
    if (spanOf(time) == span) return;
    RelativeTime& fields = edit(time);
    fields.aggregate = span.aggregate;
    fields.runningPeriods = span.runningPeriods;
    fields.targetOffset = span.targetOffset;
    fields.contextOffset = span.contextOffset;
    fields.targetLevel = span.target;
    fields.contextLevel = span.context;
    fields.toDateLevel = span.toDate;
    fields.drillPath = span.drillPath;
    noteChanged(TimeCategory(time));
}

Ref<RelativeTime> TimeCreate(Ref<Category> special) {
    const Ref<RelativeTime> time = make<RelativeTime>();
    // Set before the time is added, since relativeTimes is searched by the id of the special
    // category.
    edit(time).special = special->id;
    relativeTimes.add(time);
    relativeTimesOf.addLast(special->dimension, time);
    // The fields still have their initial values; setSpan() or TimeUpdate() fills them in.
    return time;
}

void TimeUpdate(Ref<RelativeTime> time, const RelativeTimeSettings& settings) {
    setSpan(time, find(TimeCategory(time), settings));
}

void TimeDelete(Ref<RelativeTime> time) {
    // Needed to find the dimension's list. The time leaves both indexes before it is dropped, so
    // neither keeps a reference to it; the category itself remains.
    const Ref<Category> special = TimeCategory(time);
    relativeTimes.remove(time);
    relativeTimesOf.remove(special->dimension, time);
    drop(time);
}

bool TimeSettingsDiffer(Ref<RelativeTime> time, const RelativeTimeSettings& settings) {
    const Ref<Category> special = TimeCategory(time);
    TimeSpan wanted = find(special, settings);
    // An empty target stands for the current time level. A time stored with that level therefore
    // does not differ from settings that leave the target out.
    if (!wanted.target) wanted.target = DimensionCurrentTimeLevel(special->dimension);
    return wanted != spanOf(time);
}

}  // namespace engine
