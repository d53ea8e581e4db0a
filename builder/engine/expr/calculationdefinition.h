// Calculation definitions: named expressions of a dimension over sets of categories and levels. From each the engine
// makes calculated categories, and keeps them in step while sets and levels change.
//
//     share ( catset ( "Set 1" ) , "East" )     for each category of the set its share in East
#pragma once

#include "builder/engine/dimension/categoryset.h"
#include "builder/engine/expr/calculation.h"

namespace engine {

inline constexpr List definitionsOf{&Dimension::calculationDefinitions, &CalculationDefinition::links};
inline constexpr List setsOf{&CalculationDefinition::sets, &CategorySet::links};

std::string CalcDefGetName(Ref<CalculationDefinition> definition);
Ref<Dimension> CalcDefDim(Ref<CalculationDefinition> definition);
Ref<Calculation> CalcDefExpVal(Ref<CalculationDefinition> definition);
bool CalcDefGroup(Ref<CalculationDefinition> definition);
bool CalcDefCanGroup(Ref<CalculationDefinition> definition);  // until it has made categories
Ref<CalculationDefinition> CalcDefFindByName(Ref<Dimension> dimension, std::string_view name);

// Whether it can have this name.
Outcome CalcDefEditName(Ref<CalculationDefinition> definition, Ref<Dimension> dimension, std::string_view name);
void CalcDefSetName(Ref<CalculationDefinition> definition, std::string_view name);
Outcome CalcDefOk(Ref<CalculationDefinition> definition, std::string_view name, bool group);
// Owns the calculation from then on, unless it fails. One with the same tokens changes nothing; any other takes the
// categories that were made from the one before.
Outcome CalcDefSetExpVal(Ref<CalculationDefinition> definition, Ref<Calculation> calculation);

// ---- The categories that were made from it

void CalcDefAddCategory(Ref<CalculationDefinition> definition, Ref<Category> category);
bool CalcDefRemoveCategory(Ref<CalculationDefinition> definition, Ref<Category> category);  // false: it has it not
Ref<CategoryReference> CalcDefNextCategoryRef(Ref<CalculationDefinition> definition, Ref<CategoryReference> previous);
// Makes them, and tells nobody when there are none to make.
Outcome generateQuietly(Ref<CalculationDefinition> definition);
// Deletes them, or only one.
Outcome CalcDefPurgeCalculations(Ref<CalculationDefinition> definition, Ref<Category> category = {});

// ---- Its sets. A set without a label is called "Set 1", by the smallest number that is free.

Ref<CategorySet> CalcDefMakeCategorySet(Ref<CalculationDefinition> definition, std::string_view label = {},
                                        ObjectId id = 0);
Ref<CategorySet> CalcDefAddCategorySet(Ref<CalculationDefinition> definition, std::string_view label = {},
                                       ObjectId id = 0);
Ref<CategorySet> CalcDefNextCategorySet(Ref<CalculationDefinition> definition, Ref<CategorySet> previous);
bool CalcDefFindCategorySet(Ref<CalculationDefinition> definition, Ref<CategorySet> set);
void CalcDefCategorySetAddToList(Ref<CalculationDefinition> definition, Ref<CategorySet> set);
void CalcDefUnlinkCategorySet(Ref<CalculationDefinition> definition, Ref<CategorySet> set);
void CalcDefRemoveCategorySet(Ref<CalculationDefinition> definition, Ref<CategorySet> set);  // and deletes it

}  // namespace engine
