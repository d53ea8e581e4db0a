// The classes of objects that scripts see, each in the file of its family.
#pragma once

#include <span>

#include "automation/class.h"
#include "builder/modelaccess/object.h"

namespace loomauto {

using automation::Class;

namespace classes {

const Class& application();
const Class& association();
const Class& associations();
const Class& attribute();
const Class& attributes();
const Class& calculationDefinition();
const Class& calculationDefinitions();
const Class& category();
const Class& categorySet();
const Class& categorySets();
const Class& childCategories();
const Class& childCube();
const Class& childCubes();
const Class& column();
const Class& columns();
const Class& crosstabSource();
const Class& cube();
const Class& cubeGroup();
const Class& cubeUsers();
const Class& cubes();
const Class& currencies();
const Class& currency();
const Class& currencyRate();
const Class& currencyRates();
const Class& currencyTable();
const Class& currencyTables();
const Class& databaseSource();
const Class& dateDimension();
const Class& dateDrillDown();
const Class& dateLevel();
const Class& dateWizard();
const Class& definitionSource();
const Class& dimension();
const Class& dimensionLevels();
const Class& dimensions();
const Class& drillDown();
const Class& drillDowns();
const Class& enumerator();
const Class& fileSource();
const Class& filter();
const Class& filters();
const Class& folder();
const Class& folders();
const Class& level();
const Class& levelCategories();
const Class& levelDrillDowns();
const Class& levels();
const Class& measure();
const Class& measures();
const Class& model();
const Class& name();
const Class& names();
const Class& packageItem();
const Class& packageQueries();
const Class& packageQuery();
const Class& packageSource();
const Class& parentCategories();
const Class& report();
const Class& reports();
const Class& setCategories();
const Class& signOn();
const Class& signOns();
const Class& sources();
const Class& specialCategory();
const Class& suspendedModel();
const Class& suspendedModels();
const Class& userClass();
const Class& userClasses();
const Class& view();
const Class& views();

}  // namespace classes

using ClassOf = const Class& (*)();
std::span<const ClassOf> allClasses();

// The class of an object of the model; null when it has none.
const Class* classOf(const modelaccess::LwObject& object);
// As what kind of object a class is counted in lists; None when it is none of the model's.
modelaccess::ObjectType kindOf(int classNumber);
// The number of the class that scripts call so: "lwMeasure". None when no class has the name.
std::optional<int> numberOf(std::string_view className);
// How messages name a class; some have no name.
std::string_view shownName(const Class& type);

}  // namespace loomauto
