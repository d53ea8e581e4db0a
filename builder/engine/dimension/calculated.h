// What categories and levels have from calculations, measures and other categories: the calculation of a calculated
// category, how measures are allocated below them, and whose values they share.
#pragma once

#include "builder/engine/dimension/level.h"

namespace engine {

struct Calculation;
struct CalculationDefinition;
struct Expression;

// ---- Calculated categories

Ref<Calculation> CategoryNextCalculation(Ref<Category> category, Ref<Calculation> previous);
Ref<Expression> CategoryExpVal(Ref<Category> category);
Ref<CalculationDefinition> CategoryContainer(Ref<Category> category);
std::string CategoryCalculatedGetFormat(Ref<Category> category);
void CategoryCalculatedSetFormat(Ref<Category> category, std::string_view format);
MessageId CategorySetExpVal(Ref<Category> category, Ref<CalculationDefinition> definition, Ref<Expression> expression,
                            bool check = true);
MessageId CategoryReplaceCalculation(Ref<Category> category, Ref<Expression> expression);
MessageId CategoryCanChangeCalculated(Ref<Category> category);
MessageId CategoryCanChangeCalculation(Ref<Category> category);
MessageId CalcVerification(Ref<Dimension> dimension, Ref<Expression> expression, Ref<Category> category);
// Whether the dimension can work it out: what it names exists and none of it is filtered.
bool canEvaluate(Ref<Dimension> dimension, Ref<Category> category);
// A calculated category that refers to this one; and one that does although this one is suppressed.
Ref<Category> CategoryRefCalcCat(Ref<Category> category);
Ref<Category> CategoryRefCalcCatSuppressed(Ref<Category> category);

// ---- Allocation of measures

enum class AllocationType : std::uint8_t { Undefined, Default, None, Constant, Allocate };

MessageId CategorySetAllocation(Ref<Category> category, Ref<Measure> measure, Ref<Measure> by, AllocationType type);
void CategoryRemoveAllocation(Ref<Category> category, Ref<Measure> measure);
AllocationType CategoryAllocationType(Ref<Category> category, Ref<Measure> measure);
Ref<Measure> CategoryAllocationAlloMeasure(Ref<Category> category, Ref<Measure> measure);
bool CategoryCanAllocate(Ref<Category> category);
bool CategoryCanAllocateMeasure(Ref<Category> category, Ref<Measure> measure);
bool CategoryCanAllocateByMeasure(Ref<Category> category, Ref<Measure> measure);

MessageId LevelSetAllocation(Ref<Level> level, Ref<Measure> measure, Ref<Measure> by, AllocationType type);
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
MessageId CategoryEditShareCategory(Ref<Category> category, Ref<Dimension> dimension, Ref<Category> share);
MessageId CategorySetShareCategory(Ref<Category> category, Ref<Category> share);
MessageId CategorySetShareLevel(Ref<Category> category, Ref<Level> level);
MessageId LevelSetShareCategory(Ref<Level> level, Ref<Category> share);
MessageId LevelSetShareLevel(Ref<Level> level, Ref<Level> other);
// By the id of a category or level; 0 ends it.
MessageId setShare(Ref<Category> category, ObjectId share);
MessageId setShare(Ref<Level> level, ObjectId share);
// A new category of a level takes over what the level shares.
MessageId inheritShare(Ref<Category> category);

}  // namespace engine
