// Drill paths: the ways down from a root, each with its own calendar; and the roots that hold them.
#pragma once

#include "builder/engine/dimension/category.h"
#include "builder/engine/expr/calc/datekinds.h"

namespace engine {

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
    Links<DrillPart> inRoot;
    RECORD(DrillPart, ParentPart, primary, calendar, partialWeek, extraWeek, weekStart, yearStart, earliestDate,
           latestDate, firstLevel, inRoot)
};

// The part of a category of kind Root.
struct RootPart : ParentPart {
    Ref<DrillPart> drillPaths;
    Links<RootPart> inDimension;
    RECORD(RootPart, ParentPart, drillPaths, inDimension)
};
inline constexpr List rootsOf{&Dimension::roots, &RootPart::inDimension};
inline constexpr List drillPathsOf{&RootPart::drillPaths, &DrillPart::inRoot};

inline Ref<DrillPart> drillPart(Ref<Category> category) {
    return category ? as<DrillPart>(category->part) : Ref<DrillPart>();
}
inline Ref<RootPart> rootPart(Ref<Category> category) {
    return category ? as<RootPart>(category->part) : Ref<RootPart>();
}

// ---- Drill paths

Ref<Level> DrillNextLevel(Ref<Category> drillPath, Ref<Level> previous);  // from top to bottom
Ref<Level> DrillFirstLevel(Ref<Category> drillPath);
Ref<Level> DrillLastLevel(Ref<Category> drillPath);
Ref<Level> DrillFirstDateLevel(Ref<Category> drillPath);
Ref<Level> DrillJoiningLevel(Ref<Category> drillPath);  // the first that lies on other paths too
bool DrillPrimary(Ref<Category> drillPath);

Outcome DrillCanCreate(Ref<Category> parent, Ref<Level> level);
// `level` is where the new path meets the others, `position` the drill path that it is placed before. Null with the
// session's error.
Ref<Category> DrillCreate(ObjectId id, Ref<Category> parent, Ref<Level> level = {}, Ref<Category> position = {},
                          bool keepNames = false);
Ref<Category> DrillMapCreate(ObjectId id, Ref<Category> parent, Ref<Level> level, Ref<Category> other);
void DrillSetJoiningLevel(Ref<Category> drillPath, Ref<Level> level);
Outcome DrillSetPrimary(Ref<Category> drillPath);
Outcome DrillDelete(Ref<Category> drillPath);
// How package sources know it: the dimension's name, with its own when there are others beside it.
std::string drillLabel(Ref<Category> drillPath);

// ---- The calendar of a drill path

std::uint8_t DrillCalendar(Ref<Category> drillPath);
std::uint8_t DrillSetCalendar(Ref<Category> drillPath, std::uint8_t type);  // gives the one before; 1 when refused
std::uint8_t DrillWeekStart(Ref<Category> drillPath);
PartialWeek DrillWeekSpan(Ref<Category> drillPath);
ExtraWeek DrillWeekAdd(Ref<Category> drillPath);
std::uint32_t DrillYearStartDay(Ref<Category> drillPath);
bool DrillIsLunar(Ref<Category> drillPath);
std::uint32_t DrillLowDate(Ref<Category> drillPath);
// For the text model; each gives the value before.
std::uint8_t DrillSetWeekStart(Ref<Category> drillPath, std::uint8_t day);
ExtraWeek DrillSetWeekAdd(Ref<Category> drillPath, ExtraWeek rule);
PartialWeek DrillSetWeekSpan(Ref<Category> drillPath, PartialWeek rule);
std::uint32_t DrillSetYearStartDay(Ref<Category> drillPath, std::uint32_t date);
// The dates that the path's date categories cover; before dates are generated.
void DrillUpdateDateRange(Ref<Category> drillPath);

struct DrillDateSettings {
    std::uint32_t yearStart = 0;  // YYYYMMDD
    PartialWeek partialWeek = PartialWeek::Split;
    ExtraWeek extraWeek = ExtraWeek::None;
    std::uint8_t weekStart = 0;
    bool lunar = false;
};
DrillDateSettings drillDateSettings(Ref<Category> drillPath);
Outcome DrillDateVerify(Ref<Category> drillPath, const DrillDateSettings& settings);
Outcome DrillDateUpdate(Ref<Category> drillPath, const DrillDateSettings& settings);
Outcome DrillDateOk(Ref<Category> drillPath, const DrillDateSettings& settings);

// ---- Roots

Ref<CategoryLink> RootNextDrillRef(Ref<Category> root, Ref<CategoryLink> previous);
Ref<Category> RootFirstDrill(Ref<Category> root);
std::uint32_t RootDrillCount(Ref<Category> root);
Ref<Category> RootNextMapDrill(Ref<Category> root, Ref<Category> previous);  // in the order of the map
Ref<Category> RootPrimaryDrill(Ref<Category> root);
Ref<Level> RootLeafLevel(Ref<Category> root);
std::uint32_t RootDepth(Ref<Category> root);
Ref<Level> RootCommonLevel(Ref<Category> root);  // the first that all of its paths share
// Adds a lowest level, made new when none is given.
Ref<Level> RootCreateLeafLevel(Ref<Category> root, Ref<Level> level = {});
Outcome RootLinkDrill(Ref<Category> root, Ref<Category> drillPath, Ref<Category> before, Ref<Level> level);
void RootLinkMapDrill(Ref<Category> root, Ref<Category> drillPath);
void RootUnlinkMapDrill(Ref<Category> root, Ref<Category> drillPath);
void RootClearMapDrills(Ref<Category> root);
CategoryKind RootLinkSpecial(Ref<Category> root, Ref<Category> special, Ref<Category> before, Outcome& error);
Ref<Category> RootCreate(Ref<Category> parent, Ref<Dimension> dimension, std::string_view name);
Outcome RootDelete(Ref<Category> root);
void RootNameMapDrills(Ref<Category> root);
// Ends a sub-dimension. Null with the session's error.
Ref<Category> RootChangeToCategory(Ref<Category> root);

}  // namespace engine
