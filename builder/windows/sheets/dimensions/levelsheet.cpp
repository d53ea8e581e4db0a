/*
 * Tells where a level lies, gives levels their names, titles, commands and pages, and sets what
 * follows from a date function. The pages get the place from placeOf() and pass its isFirst on to
 * chooseDateFunction(), so both have to agree on what a first level is.
 */
#include "builder/windows/sheets/dimensions/levelsheet.h"

#include "builder/modelaccess/calendar.h"
#include "builder/windows/sheets/dimensions/levelpages.h"
#include "builder/windows/sheets/shared/allocationpage.h"
#include "builder/windows/sheets/shared/texts.h"
#include "builder/windows/views/map/levelcommands.h"

namespace windows {
namespace {

bool isFirstLevel(const LwLevel& level) {
    // Only the first of the level's drill paths counts. A null path gives false before its levels
    // are asked for.
    const LwDrillDown path = level.drillDowns()[0];
    return path && path.levels()[0] == level;
}

bool isInTime(EditedObject& edited) {
    return placeOf(dynamic_cast<EditCopy<LwLevel>&>(edited).edit).dimension.kind() == ObjectType::DateDimension;
}

}  // namespace

LevelPlace placeOf(const Edit<LwLevel>& copy) {
    const LwObject place = copy.place();
    // A level that is to be added to a path is first only if the path has no levels yet.
    if (const auto path = place.as<LwDrillDown>()) return {path.dimension(), {path}, path.levels().empty()};
    const auto level = place.as<LwLevel>();  // itself, or the one before which it will come
    // A new level that will come before the first one therefore counts as first itself, and takes
    // over all paths of that neighbour.
    return {level.dimension(), level.drillDowns().all(), isFirstLevel(level)};
}

std::string LevelKind::name(const LwObject&) const {
    return textOf(MessageId::KindLevel);
}
std::string LevelKind::emptyName(const LwObject&) const {
    return textOf(MessageId::PlaceholderFromColumn);
}
std::string LevelKind::titleText(const LwObject& level, TitleText text) const {
    if (text == TitleText::Code) return {};
    return LwLevel(level).columnName(text == TitleText::ShortName ? AssociationRole::Tag : AssociationRole::Label);
}
std::span<const ObjectHandler> LevelKind::commands() const {
    return levelCommands();
}
std::unique_ptr<EditedObject> LevelKind::copy(Edit<LwLevel> edit) const {
    return std::make_unique<PlaceCopy<LwLevel>>(std::move(edit));
}

std::vector<PageMaker> LevelKind::pages(const LwObject&) const {
    return {page<LevelSourcePage>("Source", 196), page<LevelGeneralPage>("General", 197),
            page<LevelTimePage>("Time", 195, isInTime), page<LevelOrderPage>("Order By", 198), allocationPage()};
}

void chooseDateFunction(LevelSettings& level, DateFunction function, bool isFirst) {
    const bool isPeriod = function > DateFunction::None;
    level.period = {.function = function,
                    .generation = !isPeriod ? DateGeneration::None
                                  : isFirst ? DateGeneration::Need
                                            : DateGeneration::All,
                    .labelFormat = isPeriod ? defaultDateFormat(function) : std::string(),
                    .timeRank = defaultTimeRank(function)};
    // These three are set for every function, None included, over whatever the Source and General
    // pages have stored.
    level.unique = true;
    level.uniqueMove = false;
    level.inclusion = Inclusion::Generate;
}

}  // namespace windows
