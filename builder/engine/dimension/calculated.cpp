#include "builder/engine/dimension/calculated.h"

#include "builder/engine/dimension/categoryset.h"
#include "builder/engine/dimension/treeedit.h"
#include "builder/engine/expr/expression.h"

namespace engine {

// ---- Calculated categories

Ref<Calculation> CategoryNextCalculation(Ref<Category> category, Ref<Calculation> previous) {
    const Ref<CalculationBlock> block =
        category && category->flags.hasSideData ? sideRecordOf<CalculationBlock>(category->id) : Ref<CalculationBlock>();
    if (!block) return {};
    bool found = !previous;
    for (Ref<ObjectCalculation> entry : calculationsOf.of(block)) {
        if (found) return entry->calculation;
        found = entry->calculation == previous;
    }
    return {};
}

Ref<Category> CategoryRefCalcCat(Ref<Category> category) {
    if (!category->flags.hasSideData) return {};
    if (const Ref<CalculationBlock> block = sideRecordOf<CalculationBlock>(category->id))
        for (Ref<ObjectReference> reference : calculationReferencesOf.of(block))
            if (const Ref<Category> calculated = as<Category>(UniqueObject(reference->object))) return calculated;
    return {};
}

namespace {

bool canEvaluateItem(Ref<Item> item);

bool canEvaluateAll(Ref<Calculation> calculation) {
    if (!calculation || !calculation->expression) return false;
    for (Ref<ExpressionToken> token : tokensOf.of(calculation->expression))
        if (token->item && !canEvaluateItem(token->item)) return false;
    return true;
}

bool canEvaluateItem(Ref<Item> item) {
    while (const Ref<ItemReference> reference = as<ItemReference>(item)) item = reference->target;
    if (const Ref<Calculation> inner = as<Calculation>(item)) return canEvaluateAll(inner);
    // An item goes with its object.
    const Ref<ItemObject> operand = as<ItemObject>(item);
    const Ref<Object> object = operand ? ItmObjObject(operand) : Ref<Object>();
    return object && !CategoryClipped(as<Category>(object));
}

}  // namespace

bool canEvaluate(Ref<Dimension>, Ref<Category> category) {
    const Ref<Calculation> calculation = CategoryNextCalculation(category, {});
    return canEvaluateAll(calculation);
}

void removeAllocations(ObjectId object) {
    if (const Ref<AllocationBlock> block = sideRecordOf<AllocationBlock>(object)) {
        for (Ref<Allocation> allocation : allocationsOf.of(block)) {
            allocationsOf.remove(block, allocation);
            drop(allocation);
        }
        dropSideRecord<AllocationBlock>(object);
    }
}

// What can't have an allocation at all.
bool LevelCanAllocateMeasure(Ref<Level> level, Ref<Measure> measure) {
    return level && measure && !measure->calculation && !measure->folder;
}
bool CategoryCanAllocateMeasure(Ref<Category> category, Ref<Measure> measure) {
    return category && measure && !measure->calculation && !measure->folder;
}

// ---- Share

Ref<Category> CategoryShare(Ref<Category> category) {
    if (!category || !category->flags.hasSideData) return {};
    const Ref<Share> share = sideRecordOf<Share>(category->id);
    return share ? as<Category>(UniqueObject(share->with)) : Ref<Category>();
}

MessageId CategoryEditShareCategory(Ref<Category> category, Ref<Dimension> dimension, Ref<Category> share) {
    if (!share || share == category || share->dimension != dimension || share->kind != CategoryKind::Special)
        return fail(MessageId::ShareCategoryInvalid);
    return share->flags.rollup ? MessageId::None : fail(MessageId::ShareCategoryWithoutRollup);
}

namespace {

// The category at this level above one, itself included.
Ref<Category> ancestorAt(Ref<Category> category, Ref<Level> level) {
    if (category->level == level) return category;
    for (Ref<CategoryLink> link : parentsOf.of(category))
        if (const Ref<Category> found = ancestorAt(link->parent, level)) return found;
    return {};
}

void storeShare(Ref<Object> object, ObjectId with) {
    if (with == 0)
        dropSideRecord<Share>(object->id);
    else
        edit(makeSideRecord<Share>(object->id)).with = with;
    noteChanged(object);
}

}  // namespace

MessageId CategorySetShareCategory(Ref<Category> category, Ref<Category> share) {
    if (share == CategoryShare(category)) return MessageId::None;
    storeShare(category, ObjectUniqueId(share));
    if (share && !share->flags.shareTarget) edit(share).flags.shareTarget = 1;
    return MessageId::None;
}

MessageId CategorySetShareLevel(Ref<Category> category, Ref<Level> level) {
    const Ref<Category> share = ancestorAt(category, level);
    return share && share != category ? CategorySetShareCategory(category, share)
                                      : fail(MessageId::ShareLevelNotAncestor);
}

MessageId LevelSetShareCategory(Ref<Level> level, Ref<Category> share) {
    if (share && share->dimension != level->dimension) return fail(MessageId::ShareLevelNotInDimension);
    for (Ref<Category> category : categoriesOf.of(level)) CategorySetShareCategory(category, share);
    storeShare(level, ObjectUniqueId(share));
    return MessageId::None;
}

MessageId LevelSetShareLevel(Ref<Level> level, Ref<Level> other) {
    for (Ref<Category> category : categoriesOf.of(level))
        if (const MessageId error = CategorySetShareLevel(category, other); error != MessageId::None) return error;
    storeShare(level, other->id);
    return MessageId::None;
}

MessageId setShare(Ref<Category> category, ObjectId share) {
    const Ref<Object> object = UniqueObject(share);
    if (const Ref<Level> level = as<Level>(object)) return CategorySetShareLevel(category, level);
    return CategorySetShareCategory(category, as<Category>(object));
}

MessageId setShare(Ref<Level> level, ObjectId share) {
    const Ref<Object> object = UniqueObject(share);
    if (const Ref<Level> other = as<Level>(object)) return LevelSetShareLevel(level, other);
    return LevelSetShareCategory(level, as<Category>(object));
}

MessageId inheritShare(Ref<Category> category) {
    const ObjectId share = LevelShareUniqueId(category->level);
    return share == 0 ? MessageId::None : setShare(category, share);
}

// ---- Calculation definitions

void releaseCalculations(Ref<Category> category) {
    dropSideRecord<CalculationBlock>(category->id);
}

MessageId DimensionRemoveCalcDef(Ref<CalculationDefinition> definition) {
    constexpr List definitionsOf{&Dimension::calculationDefinitions, &CalculationDefinition::links};
    definitionsOf.remove(definition->dimension, definition);
    noteDeleted(definition);
    deleteObject(definition);
    return MessageId::None;
}

MessageId DimensionRemoveCalcDefAll(Ref<Dimension> dimension) {
    while (const Ref<CalculationDefinition> definition = DimensionNextCalcDef(dimension, {}))
        if (const MessageId error = DimensionRemoveCalcDef(definition); error != MessageId::None) return error;
    return MessageId::None;
}

// ---- Allocation

bool LevelCanAllocate(Ref<Level> level) {
    return level && level->next && !modelMeasures.empty(session().application);
}

}  // namespace engine
