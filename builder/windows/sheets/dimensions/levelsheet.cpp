#include "builder/windows/sheets/dimensions/levelsheet.h"

#include "builder/modelaccess/calendar.h"
#include "builder/windows/kinds.h"
#include "builder/windows/sheets/dimensions/levelpages.h"
#include "builder/windows/sheets/shared/texts.h"

namespace windows {
namespace {

bool isFirstLevel(const LwLevel& level) {
    const LwDrillDown path = level.drillDowns()[0];
    return path && path.levels()[0] == level;
}

bool isInTime(EditedObject& edited) {
    return dynamic_cast<LevelCopy&>(edited).dimension.kind() == ObjectType::DateDimension;
}

}  // namespace

LevelCopy::LevelCopy(const LwLevel& level)
    : LevelCopy(Edit<LwLevel>(level), level.dimension(), level.drillDowns().all(), isFirstLevel(level)) {}

LevelCopy::LevelCopy(Edit<LwLevel> copy, const LwDimension& dimension, std::vector<LwDrillDown> drillDowns,
                     bool isFirst)
    : EditCopy(std::move(copy)), dimension(dimension), drillDowns(std::move(drillDowns)), isFirst(isFirst) {}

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
std::unique_ptr<EditedObject> LevelKind::edit(const LwObject& level) const {
    return std::make_unique<LevelCopy>(level.as<LwLevel>());
}

std::vector<PageMaker> LevelKind::pages(const LwObject&) const {
    return {levelPage<LevelSourcePage>("Source", 196), levelPage<LevelGeneralPage>("General", 197),
            levelPage<LevelTimePage>("Time", 195, isInTime), levelPage<LevelOrderPage>("Order By", 198)};
}

void chooseDateFunction(LevelSettings& level, DateFunction function, bool isFirst) {
    const bool isPeriod = function > DateFunction::None;
    level.period = {.function = function,
                    .generation = !isPeriod ? DateGeneration::None
                                  : isFirst ? DateGeneration::Need
                                            : DateGeneration::All,
                    .labelFormat = isPeriod ? defaultDateFormat(function) : std::string(),
                    .timeRank = defaultTimeRank(function)};
    level.unique = true;
    level.uniqueMove = false;
    level.inclusion = Inclusion::Generate;
}

void addDimensionSheets(Registry& registry) {
    static const LevelKind level;
    registry.add(ObjectType::Level, level);
    registry.add(ObjectType::DateLevel, level);
}

}  // namespace windows
