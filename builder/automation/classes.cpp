/*
 * Ties the classes that scripts see to the kinds of objects in the model, and looks them up in
 * both directions. classOf leads from an object to its class, kindOf from a class number back to a
 * kind; numberOf and shownName translate between names and numbers or classes. The tables hold
 * functions rather than classes, so setting them up makes no class. Cubes are settled apart from
 * the tables, because one kind stands for three classes.
 */
#include "builder/automation/classes.h"

#include <algorithm>

#include "builder/modelaccess/cube.h"

namespace loomauto {
namespace {

using modelaccess::ObjectType;

// What allClasses hands out and numberOf searches. A new class has to be entered here, or scripts
// can't name it even if its number is in range.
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
    classes::childCube,
    classes::childCubes,
    classes::column,
    classes::columns,
    classes::crosstabSource,
    classes::cube,
    classes::cubeGroup,
    classes::cubeUsers,
    classes::cubes,
    classes::currencies,
    classes::currency,
    classes::currencyRate,
    classes::currencyRates,
    classes::currencyTable,
    classes::currencyTables,
    classes::databaseSource,
    classes::dateDimension,
    classes::dateDrillDown,
    classes::dateLevel,
    classes::dateWizard,
    classes::definitionSource,
    classes::dimension,
    classes::dimensionLevels,
    classes::dimensions,
    classes::drillDown,
    classes::drillDowns,
    classes::enumerator,
    classes::fileSource,
    classes::filter,
    classes::filters,
    classes::folder,
    classes::folders,
    classes::level,
    classes::levelCategories,
    classes::levelDrillDowns,
    classes::levels,
    classes::measure,
    classes::measures,
    classes::model,
    classes::name,
    classes::names,
    classes::packageItem,
    classes::packageQueries,
    classes::packageQuery,
    classes::packageSource,
    classes::parentCategories,
    classes::report,
    classes::reports,
    classes::setCategories,
    classes::signOn,
    classes::signOns,
    classes::sources,
    classes::specialCategory,
    classes::suspendedModel,
    classes::suspendedModels,
    classes::userClass,
    classes::userClasses,
    classes::view,
    classes::views,
};

// Where a class stands for several kinds, lists count the first.
constexpr struct {
    // No kind has more than one row, so classOf can take the first match. A class may have
    // several, and then the order of the rows decides what kindOf gives.
    ObjectType kind;
    ClassOf type;
} Kinds[] = {
    {ObjectType::Association, classes::association},
    {ObjectType::Attribute, classes::attribute},
    {ObjectType::CalculatedColumn, classes::column},
    {ObjectType::CalculatedMeasure, classes::measure},
    {ObjectType::CalculationDefinition, classes::calculationDefinition},
    {ObjectType::Category, classes::category},
    {ObjectType::CategorySet, classes::categorySet},
    {ObjectType::Column, classes::column},
    {ObjectType::CrosstabQuery, classes::crosstabSource},
    {ObjectType::Cube, classes::cube},  // or one of the others, see classOf
    {ObjectType::Currency, classes::currency},
    {ObjectType::CurrencyRate, classes::currencyRate},
    {ObjectType::CurrencyTable, classes::currencyTable},
    {ObjectType::DatabaseQuery, classes::databaseSource},
    {ObjectType::DateDimension, classes::dateDimension},
    {ObjectType::DateDrillDown, classes::dateDrillDown},
    {ObjectType::DateLevel, classes::dateLevel},
    {ObjectType::DefinitionQuery, classes::definitionSource},
    {ObjectType::Dimension, classes::dimension},
    {ObjectType::DrillDown, classes::drillDown},
    {ObjectType::FileQuery, classes::fileSource},
    {ObjectType::Filter, classes::filter},
    {ObjectType::Level, classes::level},
    {ObjectType::Measure, classes::measure},
    {ObjectType::Model, classes::model},
    {ObjectType::PackageQuery, classes::packageQuery},
    {ObjectType::PackageSource, classes::packageSource},
    {ObjectType::RelativeTimeCategory, classes::specialCategory},
    {ObjectType::SignOn, classes::signOn},
    {ObjectType::SpecialCategory, classes::specialCategory},
    {ObjectType::UserClass, classes::userClass},
    {ObjectType::View, classes::view},
};

// Classes that scripts can name. Their numbers go up to this one; those of lists come behind.
constexpr int LastNamed = 33;
constexpr int DateDrillDown = 5;  // the one among them without a name

// The application with 0 is left out, and so are lists such as lwChildCategories with 38.
// lwCategorySet with 33 is the last that counts, so a new class to be named above that needs a
// higher LastNamed.
bool isNamed(const Class& type) {
    return type.number() > 0 && type.number() <= LastNamed && type.number() != DateDrillDown;
}

}  // namespace

std::span<const ClassOf> allClasses() {
    return All;
}

const Class* classOf(const modelaccess::LwObject& object) {
    if (object.kind() == ObjectType::Cube) {
        const modelaccess::LwCube cube(object);
        // Whether the cube is a group is asked first, so one that is a group counts as that even
        // if it lies in another. Of the rest, those with a group are child cubes.
        return cube.isGroup() ? &classes::cubeGroup() : cube.group() ? &classes::childCube() : &classes::cube();
    }
    const auto found = std::ranges::find(Kinds, object.kind(), [](const auto& row) { return row.kind; });
    // A kind without a row gives a null pointer, which callers have to check for.
    return found == std::end(Kinds) ? nullptr : &found->type();
}

ObjectType kindOf(int classNumber) {
    // These two classes have no row in Kinds, as its row for cubes names the plain class. Without
    // this step their numbers would give None.
    if (classNumber == classes::cubeGroup().number() || classNumber == classes::childCube().number())
        return ObjectType::Cube;
    // The first row with the number wins: 14, the number of lwSpecialCategory, gives
    // RelativeTimeCategory, whose row comes before that of SpecialCategory. Moving rows can
    // therefore change the result.
    for (const auto& [kind, type] : Kinds)
        if (type().number() == classNumber) return kind;
    // Numbers that belong to no kind end here, such as 38 of a list.
    return ObjectType::None;
}

// The name has to match exactly, in upper and lower case too: "lwCategory" gives 13, "lwcategory"
// nothing. "Application" and the names of lists give nothing either, as isNamed rules them out.
std::optional<int> numberOf(std::string_view className) {
    for (const ClassOf type : All)
        if (isNamed(type()) && type().name() == className) return type().number();
    return {};
}

// Empty for the same classes that numberOf doesn't find, so a name shown here can be given back
// there.
std::string_view shownName(const Class& type) {
    return isNamed(type) ? std::string_view(type.name()) : std::string_view();
}

}  // namespace loomauto
