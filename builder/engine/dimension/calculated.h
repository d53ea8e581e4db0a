// What categories and levels have from calculations, measures and other categories: the calculation of a calculated
// category, how measures are allocated below them, and whose values they share.
#pragma once

#include "builder/engine/dimension/level.h"

namespace engine {

struct Calculation;
struct CalculationDefinition;

// ---- Calculated categories

Ref<ObjectCalculation> CategoryNextCalculation(Ref<Category> category, Ref<ObjectCalculation> previous);
Ref<Calculation> CalculationExpVal(Ref<ObjectCalculation> entry);
Ref<CalculationDefinition> CalculationCalcDef(Ref<ObjectCalculation> entry);  // none for those made by hand
// Puts another calculation in its place, unchecked.
Outcome CalculationSetExpVal(Ref<ObjectCalculation> entry, Ref<Calculation> calculation);
Ref<Calculation> CategoryExpVal(Ref<Category> category);               // the first
Ref<CalculationDefinition> CategoryContainer(Ref<Category> category);  // that made it; none for those made by hand
std::string CategoryCalculatedGetFormat(Ref<Category> category);
void CategoryCalculatedSetFormat(Ref<Category> category, std::string_view format);
// Gives a category its calculation, which it owns from then on; null makes it an ordinary one again. When it fails,
// the calculation stays the caller's.
Outcome CategorySetExpVal(Ref<Category> category, Ref<CalculationDefinition> definition, Ref<Calculation> calculation,
                          bool check = true);
Outcome CategoryReplaceCalculation(Ref<Category> category, Ref<Calculation> calculation);
Outcome CategoryCanChangeCalculated(Ref<Category> category);  // whether it can become a calculated one
bool CategoryCanChangeCalculation(Ref<Category> category);    // not when a definition made it
// Whether `object`, a category or a calculation definition of the dimension, can have this calculation.
Outcome CalcVerification(Ref<Dimension> dimension, Ref<Calculation> calculation, Ref<Object> object);
// Whether the dimension can work it out: what it names exists and none of it is filtered.
bool canEvaluate(Ref<Dimension> dimension, Ref<Category> category);
Ref<Category> CategoryRefCalcCat(Ref<Category> category);                  // a calculated category that names this one
Ref<Category> CategoryRefCalcCatSuppressed(Ref<Calculation> calculation);  // a suppressed category that it names
// Tells the objects that a calculation names by whom they are named, or no longer.
void registerOperands(Ref<Object> user, Ref<Calculation> calculation);
void forgetOperands(Ref<Object> user, Ref<Calculation> calculation);
void addUser(Ref<Object> object, Ref<Object> user);  // the same for one object
void removeUser(Ref<Object> object, Ref<Object> user);

// ---- Allocation of measures

Outcome CategorySetAllocation(Ref<Category> category, Ref<Measure> measure, Ref<Measure> by, AllocationType type);
void CategoryRemoveAllocation(Ref<Category> category, Ref<Measure> measure);
AllocationType CategoryAllocationType(Ref<Category> category, Ref<Measure> measure);
Ref<Measure> CategoryAllocationAlloMeasure(Ref<Category> category, Ref<Measure> measure);
bool CategoryCanAllocate(Ref<Category> category);
bool CategoryCanAllocateMeasure(Ref<Category> category, Ref<Measure> measure);
bool CategoryCanAllocateByMeasure(Ref<Category> category, Ref<Measure> measure);

Outcome LevelSetAllocation(Ref<Level> level, Ref<Measure> measure, Ref<Measure> by, AllocationType type);
AllocationType LevelAllocationType(Ref<Level> level, Ref<Measure> measure);
Ref<Measure> LevelAllocationAlloMeasure(Ref<Level> level, Ref<Measure> measure);
bool LevelCanAllocate(Ref<Level> level);
bool LevelCanAllocateMeasure(Ref<Level> level, Ref<Measure> measure);
bool LevelCanAllocateByMeasure(Ref<Level> level, Ref<Measure> measure);
// 0: the measure can't be allocated to the level, 2: its data enters here, 4: it can be allocated down to here.
int LevelDomainHilite(Ref<Level> level, Ref<Measure> measure);
// With the object that has them.
void removeAllocations(ObjectId object);

// ---- Share

Ref<Category> CategoryShare(Ref<Category> category);  // the one whose values it shows
Outcome CategoryEditShareCategory(Ref<Category> category, Ref<Dimension> dimension, Ref<Category> share);
Outcome CategorySetShareCategory(Ref<Category> category, Ref<Category> share);
Outcome CategorySetShareLevel(Ref<Category> category, Ref<Level> level);
Outcome LevelSetShareCategory(Ref<Level> level, Ref<Category> share);
Outcome LevelSetShareLevel(Ref<Level> level, Ref<Level> other);
// By the id of a category or level; 0 ends it.
Outcome setShare(Ref<Category> category, ObjectId share);
Outcome setShare(Ref<Level> level, ObjectId share);
// A new category of a level takes over what the level shares.
Outcome inheritShare(Ref<Category> category);

}  // namespace engine
