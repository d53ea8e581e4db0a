// Relative times: what period a special category of a time dimension stands for.
#pragma once

#include "builder/engine/dimension/category.h"

namespace engine {

struct RelativeTime {
    ObjectId special = 0;
    TimeAggregate aggregate = TimeAggregate::None;
    std::int16_t targetOffset = 0;  // in periods from the current one, which is 0
    std::int16_t contextOffset = 0;
    std::uint16_t runningPeriods = 0;
    Ref<Level> targetLevel;
    Ref<Level> contextLevel;  // only with a context offset
    Ref<Level> toDateLevel;   // none: all time
    Ref<Category> drillPath;
    Links<RelativeTime> links;
    ROOT_RECORD(RelativeTime, special, aggregate, targetOffset, contextOffset, runningPeriods, targetLevel,
                contextLevel, toDateLevel, drillPath, links)
};
inline constexpr List relativeTimesOf{&Dimension::relativeTimes, &RelativeTime::links};
inline const Index<RelativeTime> relativeTimes([](Ref<RelativeTime> time) { return Key(0, time->special); });

struct RelativeTimeSettings {
    TimeAggregate aggregate = TimeAggregate::None;
    std::uint16_t runningPeriods = 0;
    std::int16_t targetOffset = 0;
    std::int16_t contextOffset = 0;
    std::string targetLevel{}, toDateLevel{}, contextLevel{};  // names
    Ref<Category> drillPath{};                                 // none: the primary one
};
struct SpecialSettings {
    std::string code{}, label{}, description{};
    ObjectId share = 0;
    Inclusion inclusion = Inclusion::Default;
    bool rollup = true;  // its members add up
    bool reverseSign = false;
    RelativeTimeSettings time{};
};

// ---- Specials and their members. Positions are the sibling to be placed before; none: last.

Ref<Category> SpecialCreate(ObjectId id, Ref<Category> parent, Ref<Category> position = {});
Ref<Category> SpecialCreateUnder(Ref<Category> parent, Ref<Category> position, ObjectId id);
SpecialSettings specialSettings(Ref<Category> special);
// Whether its members may stop adding up: not those of a share category.
Outcome SpecialVerifyRollup(Ref<Category> special, bool rollup);
Outcome SpecialVerify(Ref<Category> special, const SpecialSettings& settings);
Outcome SpecialUpdate(Ref<Category> special, const SpecialSettings& settings);
Outcome SpecialOk(Ref<Category> special, const SpecialSettings& settings);
Outcome SpecialDelete(Ref<Category> special);
Outcome SpecialLinkSpecial(Ref<Category> child, Ref<Category> parent, Ref<Category> position = {});
Outcome SpecialLinkPrimary(Ref<Category> special, Ref<Category> member, Ref<Category> position = {});
void SpecialRemovePrimary(Ref<Category> special, Ref<Category> member);
Outcome SpecialMovePrimary(Ref<Category> from, Ref<Category> to, Ref<Category> member, Ref<Category> position = {});
Outcome SpecialRelinkPrimary(Ref<Category> special, Ref<Category> member);

bool SpecialRollup(Ref<Category> special);
bool SpecialIsRelativeGroup(Ref<Category> special);
bool SpecialIsTransient(Ref<Category> special);  // the engine makes and replaces it itself
// For builds: the state after marking, or the inclusion in the cube in hand; -1 when the user stops.
int SpecialMarkUsed(Ref<Category> special);
int SpecialSetCubeInclusion(Ref<Category> special, unsigned viewIndex, int optimize, bool force);

// ---- Its relative time

TimeAggregate SpecialAggregate(Ref<Category> special);
std::int16_t SpecialTargetOffset(Ref<Category> special);
std::int16_t SpecialContextOffset(Ref<Category> special);
std::uint16_t SpecialRunningPeriods(Ref<Category> special);
Ref<Level> SpecialTargetLevel(Ref<Category> special);
Ref<Level> SpecialContextLevel(Ref<Category> special);
Ref<Level> SpecialToDateLevel(Ref<Category> special);
Ref<Category> SpecialTimeDrill(Ref<Category> special);
std::string SpecialGetToDateLevelName(Ref<Category> special);
Ref<Category> TimeCategory(Ref<RelativeTime> time);

Outcome TimeVerify(Ref<Category> special, const RelativeTimeSettings& settings);
Ref<RelativeTime> TimeCreate(Ref<Category> special);
void TimeUpdate(Ref<RelativeTime> time, const RelativeTimeSettings& settings);
void TimeDelete(Ref<RelativeTime> time);
bool TimeSettingsDiffer(Ref<RelativeTime> time, const RelativeTimeSettings& settings);

}  // namespace engine
