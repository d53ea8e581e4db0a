#include "builder/automation/classes.h"

#include <algorithm>

#include "builder/modelaccess/cube.h"

namespace loomauto {
namespace {

using modelaccess::ObjectType;

constexpr ClassOf All[] = {
    classes::application,
    classes::association,
    classes::associations,
    classes::attribute,
    classes::attributes,
    classes::calculationDefinition,
    classes::calculationDefinitions,
    classes::category,
    classes::categorySet,
    classes::categorySets,
    classes::childCategories,
    classes::dateDimension,
    classes::dateDrillDown,
    classes::dateLevel,
    classes::dateWizard,
    classes::dimension,
    classes::dimensionLevels,
    classes::dimensions,
    classes::drillDown,
    classes::drillDowns,
    classes::enumerator,
    classes::level,
    classes::levelCategories,
    classes::levelDrillDowns,
    classes::levels,
    classes::measure,
    classes::measures,
    classes::model,
    classes::name,
    classes::names,
    classes::parentCategories,
    classes::setCategories,
    classes::specialCategory,
    classes::suspendedModel,
    classes::suspendedModels,
};

// Where a class stands for several kinds, lists count the first.
constexpr struct {
    ObjectType kind;
    ClassOf type;
} Kinds[] = {
    {ObjectType::Association, classes::association},
    {ObjectType::Attribute, classes::attribute},
    {ObjectType::CalculationDefinition, classes::calculationDefinition},
    {ObjectType::Category, classes::category},
    {ObjectType::CategorySet, classes::categorySet},
    {ObjectType::DateDimension, classes::dateDimension},
    {ObjectType::DateDrillDown, classes::dateDrillDown},
    {ObjectType::DateLevel, classes::dateLevel},
    {ObjectType::Dimension, classes::dimension},
    {ObjectType::DrillDown, classes::drillDown},
    {ObjectType::Level, classes::level},
    {ObjectType::Model, classes::model},
    {ObjectType::RelativeTimeCategory, classes::specialCategory},
    {ObjectType::SpecialCategory, classes::specialCategory},
    {ObjectType::Measure, classes::measure},
    {ObjectType::CalculatedMeasure, classes::measure},
};

// Classes that scripts can name. Their numbers go up to this one; those of lists come behind.
constexpr int LastNamed = 33;
constexpr int DateDrillDown = 5;  // the one among them without a name

bool isNamed(const Class& type) {
    return type.number() > 0 && type.number() <= LastNamed && type.number() != DateDrillDown;
}

}  // namespace

std::span<const ClassOf> allClasses() {
    return All;
}

const Class* classOf(const modelaccess::LwObject& object) {
    const auto found = std::ranges::find(Kinds, object.kind(), [](const auto& row) { return row.kind; });
    return found == std::end(Kinds) ? nullptr : &found->type();
}

ObjectType kindOf(int classNumber) {
    for (const auto& [kind, type] : Kinds)
        if (type().number() == classNumber) return kind;
    return ObjectType::None;
}

std::optional<int> numberOf(std::string_view className) {
    for (const ClassOf type : All)
        if (isNamed(type()) && type().name() == className) return type().number();
    return {};
}

std::string_view shownName(const Class& type) {
    return isNamed(type) ? std::string_view(type.name()) : std::string_view();
}

}  // namespace loomauto
