// Drill paths: the ways down from a root, each with its own calendar; and the roots that hold them.
#pragma once

#include "builder/engine/dimension/category.h"

namespace engine {

enum class PartialWeek : std::uint8_t { None, First, Last, Largest, Split, SplitIfGreater, Ignore };
enum class ExtraWeek : std::uint8_t {
    Undefined,
    None,
    Seven,
    SixOrMore,
    FiveOrMore,
    FourOrMore,
    ThreeOrMore,
    TwoOrMore,
    OneOrMore
};

// The part of a category of kind Drill.
struct DrillPart : ParentPart {
    bool primary = false;  // of its root
    std::uint8_t calendar = 1;
    PartialWeek partialWeek = PartialWeek::Split;
    ExtraWeek extraWeek = ExtraWeek::None;
    std::uint8_t weekStart = 0;                      // 0 is Sunday
    std::uint32_t yearStart = 0;                     // YYYYMMDD
    std::uint32_t earliestDate = 0, latestDate = 0;  // that the path's date categories cover
    Ref<Level> firstLevel;
    Ref<Level> keyLevel;  // the first that is a key level
    Links<DrillPart> inRoot;
    RECORD(DrillPart, ParentPart, primary, calendar, partialWeek, extraWeek, weekStart, yearStart, earliestDate,
           latestDate, firstLevel, keyLevel, inRoot)
};

// The part of a category of kind Root.
struct RootPart : ParentPart {
    Ref<DrillPart> drillPaths;
    Links<RootPart> inDimension;
    RECORD(RootPart, ParentPart, drillPaths, inDimension)
};
inline constexpr List rootsOf{&Dimension::roots, &RootPart::inDimension};
inline constexpr List drillPathsOf{&RootPart::drillPaths, &DrillPart::inRoot};

}  // namespace engine
