// Keeps the members of relative times in step with the current period. What is right already stays untouched.
#include <algorithm>

#include "builder/engine/dimension/periodline.h"
#include "builder/engine/dimension/timedimension.h"
#include "builder/engine/dimension/treeedit.h"
#include "platform/result.h"

namespace engine {
namespace {

bool isGroup(const TimeSpan& span) {
    return span.aggregate == TimeAggregate::ToDateGroup || span.aggregate == TimeAggregate::RunningGroup;
}

// Removes the children for which `stays` is false.
template <class Stays>
Outcome removeChildren(Ref<Category> special, Stays&& stays) {
    // A primary child is detached from the special category, whereas any other child is erased.
    for (Ref<CategoryLink> link : childrenOf.of(special->part)) {
        const Ref<Category> child = link->child;
        if (stays(child)) continue;
        if (CategoryPrimary(child))
            SpecialRemovePrimary(special, child);
        else
            TRY(erase(child));
    }
    return MessageId::None;
}

Outcome setMembers(Ref<Category> special, const std::vector<Ref<Category>>& members) {
    std::vector<Ref<Category>> known = members;
    // The sorted copy serves the binary search; the given list keeps the time order that the
    // linking below follows.
    std::ranges::sort(known);
    const Outcome removed =
        removeChildren(special, [&](Ref<Category> child) { return std::ranges::binary_search(known, child); });
    if (removed != MessageId::None) return removed;
    // Walks children and members side by side. With children B and C and members B, C and D, the
    // first two match and only D is linked, after next has run out.
    Ref<CategoryLink> next = childrenOf.first(special->part);
    for (const Ref<Category> member : members) {
        if (next && next->child == member) {
            next = childrenOf.next(special->part, next);
            continue;
        }
        TRY(SpecialLinkPrimary(special, member, KidRefCategory(next)));
    }
    return MessageId::None;
}

// One span for each period from the stored offset to the current one, oldest first.
std::vector<TimeSpan> spansOf(const TimeSpan& group) {
    TimeSpan span = group;
    span.aggregate = group.aggregate == TimeAggregate::ToDateGroup ? TimeAggregate::ToDate : TimeAggregate::Running;
    // A reference into span, so each pass of the loop changes the copy that is then stored. A
    // group with a context varies the context offset, another one the target offset.
    std::int16_t& offset = group.context ? span.contextOffset : span.targetOffset;
    const int stored = offset;
    std::vector<TimeSpan> spans;
    // Zero is always included: a stored -2 gives -2, -1 and 0, and a stored 2 gives 0, 1 and 2.
    for (int at = std::min(stored, 0); at <= std::max(stored, 0); ++at) {
        offset = static_cast<std::int16_t>(at);
        // A span without a context offset carries no context, the same form that settings are
        // turned into. Spans are compared field by field, so a leftover context would make an
        // equal child look different.
        span.context = span.contextOffset != 0 ? group.context : Ref<Level>();
        spans.push_back(span);
    }
    return spans;
}

std::string labelOf(Ref<Category> namesake, const TimeSpan& span) {
    const std::string name = CategoryGetLabelOrCode(namesake);
    return span.aggregate == TimeAggregate::ToDate ? name + language::LoadStringT(MessageId::ToDateSuffix) : name;
}

Outcome setGroup(Ref<Category> special, const TimeSpan& group, RelativePeriods& periods) {
    std::vector<TimeSpan> spans = spansOf(group);
    // Spans that reach past the known periods have no namesake. They go before the children are
    // compared, so that children made for them are removed too.
    std::erase_if(spans, [&](const TimeSpan& span) { return !periods.namesake(span, group); });
    // A child without a relative time fits no span and is therefore removed.
    const auto fits = [](Ref<Category> child, const TimeSpan& span) {
        const Ref<RelativeTime> time = relativeTimeOf(child);
        return time && spanOf(time) == span;
    };
    const Outcome removed = removeChildren(special, [&](Ref<Category> child) {
        return std::ranges::any_of(spans, [&](const TimeSpan& span) { return fits(child, span); });
    });
    if (removed != MessageId::None) return removed;
    Ref<CategoryLink> next = childrenOf.first(special->part);
    for (const TimeSpan& span : spans) {
        Ref<Category> child;
        // Both run from oldest to newest, so a child that fits is kept and the others are created
        // in front of the next kept one.
        if (next && fits(next->child, span)) {
            child = next->child;
            next = childrenOf.next(special->part, next);
        } else {
            child = SpecialCreateUnder(special, KidRefCategory(next), 0);
            if (!child) return session().error;
            setSpan(TimeCreate(child), span);
        }
        // Done for kept children as well: their offsets stay the same, but the period these lead
        // to moves on with the current one.
        CategorySetLabel(child, labelOf(periods.namesake(span, group), span));
        TRY(setMembers(child, periods.members(span)));
    }
    return MessageId::None;
}

}  // namespace

Outcome endRelativeTimes(Ref<Level> level) {
    // Collected first, since TimeDelete() takes entries out of the list that is being read.
    std::vector<Ref<RelativeTime>> ending;
    for (Ref<RelativeTime> time : relativeTimesOf.of(level->dimension))
        if (time->targetLevel == level || time->contextLevel == level || time->toDateLevel == level)
            ending.push_back(time);
    for (const Ref<RelativeTime> time : ending) {
        if (!isA<RelativeTime>(time.number)) continue;  // it went with a group
        // Without the level, "month to date" would show all time.
        const Ref<Category> special = TimeCategory(time);
        TimeDelete(time);
        noteChanged(special);
        // Nothing stays. For a group this erases the special children, and their own times with
        // them.
        if (const Outcome error = removeChildren(special, [](Ref<Category>) { return false; });
            error != MessageId::None)
            return error;
    }
    return MessageId::None;
}

Outcome DimensionSetRelativeTimes(Ref<Dimension> dimension) {
    if (!dimension) return MessageId::None;
    return allOrNothing([dimension]() -> Outcome {
        // A copy of the list, as setting a group creates and erases times along the way.
        std::vector<Ref<RelativeTime>> times;
        for (Ref<RelativeTime> time : relativeTimesOf.of(dimension)) times.push_back(time);
        // Shared by all times of the dimension, so each line is built once per run. A new run
        // starts with fresh lines.
        RelativePeriods periods(dimension);
        for (const Ref<RelativeTime> time : times) {
            if (!isA<RelativeTime>(time.number)) continue;  // it went with a group
            const Ref<Category> special = TimeCategory(time);
            // A group looks after its own.
            if (time->aggregate == TimeAggregate::None || SpecialIsRelativeGroup(CategoryParent(special))) continue;
            const TimeSpan span = spanOf(time);
            TRY(isGroup(span) ? setGroup(special, span, periods) : setMembers(special, periods.members(span)));
        }
        return MessageId::None;
    });
}

Outcome setRelativeTimesLater(Ref<Dimension> dimension) {
    constexpr int TimesRank = 20;  // when all children are in their order
    return ChangeScope::later(TimesRank, "relative times", dimension->id, [dimension] {
        // Checked when the delayed step runs, not when it is queued: by then the dimension may be
        // gone or date generation switched off.
        const bool wanted = DateGenerates() && isA<Dimension>(dimension.number);
        return wanted ? DimensionSetRelativeTimes(dimension) : MessageId::None;
    });
}

Outcome periodsChanged(Ref<Dimension> dimension) {
    // A dimension without relative times queues nothing.
    return dimension->relativeTimes ? setRelativeTimesLater(dimension) : MessageId::None;
}

}  // namespace engine
