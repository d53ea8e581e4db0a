// Calculation definitions of dimensions, and their sets of categories. Both are in the model at once, so that
// expressions can name them.
#include "builder/automation/items.h"
#include "builder/automation/lists.h"
#include "builder/language/messages.h"

namespace loomauto {
namespace {

// Gives true or throws, but never false: a script learns what is wrong with the expression from
// the error.
bool isValid(const Object& self) {
    const Edit<LwCalcDef> edit = sessionOf(self).settings<LwCalcDef>(self);
    LwExpression(edit).verify(edit->expression);  // throws why not
    return true;
}

Object addDefinition(const Object& owner) {
    const LwDimension dimension = handleOf<LwDimension>(owner);
    const std::string first = language::LoadStringT(MessageId::NewEntry);
    std::string name = first;
    // Tries the plain name, then numbers from 2 on, until one is free. If "New" and "New 2" are
    // taken, the result is "New 3"; if "New" and "New 3" are, it is "New 2", as gaps get filled.
    for (int i = 2; dimension.calculations().find(name); ++i) name = first + " " + std::to_string(i);
    // The definition is added under the name just found free, so nothing may add another between
    // the search and this step. The session then makes the object that the script gets.
    return sessionOf(owner).object(dimension.addCalculation(name));
}

// The owner has to be a calculation definition. Unlike there, no free name is looked for; addSet
// gets none.
Object addSet(const Object& owner) {
    return sessionOf(owner).object(handleOf<LwCalcDef>(owner).addSet());
}

}  // namespace

const Class& classes::calculationDefinitions() {
    static const Class made{"lwCalculationDefinitions",
                            62,
                            {
                                collection(membersOf<ObjectType::CalculationDefinition>),
                                removes(membersOf<ObjectType::CalculationDefinition>),
                                adds(addDefinition),
                            }};
    return made;
}

// The definition's sets hang on it as a list of their own, whose Add reaches back to this
// definition as its owner.
const Class& classes::calculationDefinition() {
    static const Class made{"lwCalculationDefinition",
                            32,
                            {item(), deletes()},
                            {
                                fields<LwCalcDef>({"Name", "Description", "Group", "ExpressionText"}),
                                reads("IsExpressionValid", isValid),
                                list("CategorySets", categorySets),
                            }};
    return made;
}

const Class& classes::categorySets() {
    static const Class made{"lwCategorySets",
                            63,
                            {
                                collection(membersOf<ObjectType::CategorySet>),
                                removes(membersOf<ObjectType::CategorySet>),
                                adds(addSet),
                            }};
    return made;
}

// Name and Label are two rows over one setting, so writing either changes what both read.
const Class& classes::categorySet() {
    static const Class made{"lwCategorySet",
                            33,
                            {item(), deletes()},
                            {
                                fields<LwCategorySet>({"Label", "Description"}),
                                field<LwCategorySet>("Name", {.setting = "Label"}),
                                list("Categories", setCategories),
                            }};
    return made;
}

}  // namespace loomauto
