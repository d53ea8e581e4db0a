/*
 * Keeps the calculations of calculated categories and, in the other direction, who names an object
 * in a calculation. Both lists sit in the CalculationBlock side record, so an object can have a
 * block because it is calculated, because it is named, or both. Setting a calculation checks it if
 * asked, releases the old one and registers the new one's operands; dropping it forgets them
 * again. The two directions must change together, since the checks on becoming calculated and the
 * cleanup of a departing category rely on the list of users.
 */
#include "builder/engine/dimension/calculated.h"

#include <set>

#include "builder/engine/dimension/categoryset.h"
#include "builder/engine/dimension/treeedit.h"
#include "builder/engine/expr/calculation.h"
#include "platform/result.h"

namespace engine {
namespace {

// Null categories and those without the side data flag give no block, so the accessors below need
// no checks of their own.
Ref<CalculationBlock> blockOf(Ref<Category> category) {
    return category && category->flags.hasSideData ? sideRecordOf<CalculationBlock>(category->id)
                                                   : Ref<CalculationBlock>();
}

// ---- What a calculation names

bool canEvaluateItem(Ref<Item> item);

// Tokens without an item, which name nothing, don't stand in the way. A missing calculation or
// expression can't be evaluated.
bool canEvaluateAll(Ref<Calculation> calculation) {
    if (!calculation || !calculation->expression) return false;
    for (Ref<ExpressionToken> token : tokensOf.of(calculation->expression))
        if (token->item && !canEvaluateItem(token->item)) return false;
    return true;
}

// Follows references to their target and descends into nested calculations. An operand that is a
// calculated category is tested for being clipped, but its own calculation is not examined here.
bool canEvaluateItem(Ref<Item> item) {
    while (const Ref<ItemReference> reference = as<ItemReference>(item)) item = reference->target;
    if (const Ref<Calculation> inner = as<Calculation>(item)) return canEvaluateAll(inner);
    // An item goes with its object.
    const Ref<ItemObject> operand = as<ItemObject>(item);
    const Ref<Object> object = operand ? ItmObjObject(operand) : Ref<Object>();
    return object && !CategoryClipped(as<Category>(object));
}

// None for a missing token, for one without an item and for an item that stands for something
// other than a category.
Ref<Category> categoryOf(Ref<ExpressionToken> token) {
    Ref<Item> item = token ? token->item : Ref<Item>();
    while (const Ref<ItemReference> reference = as<ItemReference>(item)) item = reference->target;
    const Ref<ItemObject> operand = as<ItemObject>(item);
    return operand ? as<Category>(ItmObjObject(operand)) : Ref<Category>();
}

// Directly or through the calculations of other categories.
bool names(Ref<Calculation> calculation, Ref<Category> category) {
    // Remembers the operands already visited. If B and C name each other, the second arrival at B
    // returns false and the search for another category ends instead of running in circles.
    std::set<Number> seen;
    const std::function<bool(Ref<Object>)> visit = [&](Ref<Object> operand) {
        // Compared before the operand is recorded, so the category is recognised on first sight.
        if (operand == Ref<Object>(category)) return true;
        return seen.insert(operand.number).second && anyOperand(CategoryExpVal(as<Category>(operand)), visit);
    };
    return anyOperand(calculation, visit);
}

// Functions that compare two categories: both must lie in one level, or for a share one below the other.
bool comparesWell(Ref<Expression> expression, Ref<ExpressionToken> function) {
    const auto code = static_cast<TokenCode>(function->code);
    const bool share = code == TokenCode::Share;
    if (!share && code != TokenCode::Change && code != TokenCode::PercentGrowth) return true;
    Ref<ExpressionToken> token = function;
    // Stays at null once the tokens run out, so a function cut short yields missing operands
    // rather than a step past the end.
    const auto next = [&] { return token = token ? tokensOf.next(expression, token) : token; };
    next();  // the parenthesis
    const Ref<Category> first = categoryOf(next());
    next();  // the comma
    const Ref<Category> second = categoryOf(next());
    // The rule is about two categories; where an operand is something else, there is nothing to
    // compare and the function passes.
    if (!first || !second) return true;
    // Share accepts either order, the part before the whole or after it. Change and PercentGrowth
    // need both categories at the same level.
    return share ? CategoryIsDescendentOf(first, second) || CategoryIsDescendentOf(second, first)
                 : first->level == second->level;
}

void dropCalculations(Ref<Category> category, Ref<CalculationBlock> block) {
    for (Ref<ObjectCalculation> entry : calculationsOf.of(block)) {
        // The operands are read from the calculation, so they must be forgotten before CalcRemove
        // disposes of it. The block itself stays, because it may still list who names this
        // category.
        forgetOperands(category, entry->calculation);
        CalcRemove(entry->calculation);
        calculationsOf.remove(block, entry);
        drop(entry);
    }
}

}  // namespace

// ---- Who names an object

void addUser(Ref<Object> object, Ref<Object> user) {
    const Ref<CalculationBlock> block = makeSideRecord<CalculationBlock>(object->id);
    // A user is listed once, however often its calculation names the object: A / (A + B) adds one
    // reference to A and one to B.
    for (Ref<ObjectReference> reference : calculationReferencesOf.of(block))
        if (reference->object == user->id) return;
    const Ref<ObjectReference> reference = make<ObjectReference>();
    edit(reference).object = user->id;
    calculationReferencesOf.addLast(block, reference);
}

void removeUser(Ref<Object> object, Ref<Object> user) {
    const Ref<CalculationBlock> block = sideRecordOf<CalculationBlock>(object->id);
    if (!block) return;
    for (Ref<ObjectReference> reference : calculationReferencesOf.of(block)) {
        if (reference->object != user->id) continue;
        calculationReferencesOf.remove(block, reference);
        drop(reference);
    }
    // The block also holds the object's own calculation, so losing the last user is not enough to
    // drop it.
    if (!block->references && !block->calculations) dropSideRecord<CalculationBlock>(object->id);
}

void registerOperands(Ref<Object> user, Ref<Calculation> calculation) {
    anyOperand(calculation, [user](Ref<Object> operand) {
        addUser(operand, user);
        // False keeps anyOperand going, so that it reaches the remaining operands too.
        return false;
    });
}

void forgetOperands(Ref<Object> user, Ref<Calculation> calculation) {
    anyOperand(calculation, [user](Ref<Object> operand) {
        removeUser(operand, user);
        return false;
    });
}

// Users can also be category sets; the cast skips those and the first calculated category is
// returned.
Ref<Category> CategoryRefCalcCat(Ref<Category> category) {
    if (const Ref<CalculationBlock> block = blockOf(category))
        for (Ref<ObjectReference> reference : calculationReferencesOf.of(block))
            if (const Ref<Category> calculated = as<Category>(UniqueObject(reference->object))) return calculated;
    return {};
}

Ref<Category> CategoryRefCalcCatSuppressed(Ref<Calculation> calculation) {
    Ref<Category> suppressed;
    anyOperand(calculation, [&suppressed](Ref<Object> operand) {
        const Ref<Category> category = as<Category>(operand);
        if (CategorySuppressed(category)) suppressed = category;
        // True ends the walk at the first suppressed operand, which is then the result.
        return bool(suppressed);
    });
    return suppressed;
}

// ---- The calculation of a category

Ref<ObjectCalculation> CategoryNextCalculation(Ref<Category> category, Ref<ObjectCalculation> previous) {
    // A null `previous` starts at the first entry, which is how CategoryExpVal asks for it.
    const Ref<CalculationBlock> block = blockOf(category);
    return block ? calculationsOf.next(block, previous) : Ref<ObjectCalculation>();
}
Ref<Calculation> CalculationExpVal(Ref<ObjectCalculation> entry) {
    return entry ? entry->calculation : Ref<Calculation>();
}
Ref<CalculationDefinition> CalculationCalcDef(Ref<ObjectCalculation> entry) {
    return entry ? as<CalculationDefinition>(UniqueObject(entry->owner)) : Ref<CalculationDefinition>();
}
Ref<Calculation> CategoryExpVal(Ref<Category> category) {
    return CalculationExpVal(CategoryNextCalculation(category, {}));
}
Ref<CalculationDefinition> CategoryContainer(Ref<Category> category) {
    const Ref<CalculationBlock> block = blockOf(category);
    return block ? as<CalculationDefinition>(block->owner) : Ref<CalculationDefinition>();
}
std::string CategoryCalculatedGetFormat(Ref<Category> category) {
    const Ref<CalculationBlock> block = blockOf(category);
    return block ? block->format.str() : std::string();
}
void CategoryCalculatedSetFormat(Ref<Category> category, std::string_view format) {
    // The format lives in the block, so for a category without one the call has no effect. A
    // change is noted only when the text really differs.
    if (const Ref<CalculationBlock> block = blockOf(category))
        if (TagUpdate(edit(block).format, format)) noteChanged(category);
}

bool canEvaluate(Ref<Dimension>, Ref<Category> category) {
    return canEvaluateAll(CategoryExpVal(category));
}

Outcome CategoryCanChangeCalculated(Ref<Category> category) {
    // A calculated category can have no children, and one that others already name can't turn into
    // a calculated one.
    if (CategoryKidCount(category) != 0) return fail(MessageId::ParentToCalculated);
    const Ref<CalculationBlock> block = blockOf(category);
    return block && block->references ? fail(MessageId::CategoryNamedInDefinition) : MessageId::None;
}

bool CategoryCanChangeCalculation(Ref<Category> category) {
    return CategoryIsCalculated(category) && !CategoryContainer(category);
}

Outcome CalcVerification(Ref<Dimension> dimension, Ref<Calculation> calculation, Ref<Object> object) {
    // Null when the object is a calculation definition, which has the stricter rules below.
    const Ref<Category> category = as<Category>(object);
    const auto refuse = [&] {
        return fail(MessageId::CalculationDefinitionInvalid,
                    category ? CategoryGetLabelOrCode(category) : object->name.str());
    };
    if (!calculation || !calculation->expression) return MessageId::None;
    for (Ref<ExpressionToken> token : tokensOf.of(calculation->expression)) {
        const Ref<Category> operand = categoryOf(token);
        // Operands must be categories of this same dimension, and a drill is not a value that can
        // be calculated with.
        if (operand && (operand->dimension != dimension || operand->kind == CategoryKind::Drill)) return refuse();
        // A definition may not name calculated categories, whereas the calculation of a single
        // category may.
        if (operand && !category && operand->flags.calculated) return refuse();
        if (!comparesWell(calculation->expression, token)) return refuse();
    }
    // Refuses loops. If B is calculated from A, then A can't be calculated from B, nor directly
    // from itself.
    return category && names(calculation, category) ? refuse() : MessageId::None;
}

Outcome CategorySetExpVal(Ref<Category> category, Ref<CalculationDefinition> definition, Ref<Calculation> calculation,
                          bool check) {
    return allOrNothing([=]() -> Outcome {
        if (calculation && check) {
            // Needed just for the step from ordinary to calculated. A category that is calculated
            // already may be named by others and still get a new calculation.
            if (!category->flags.calculated) TRY(CategoryCanChangeCalculated(category));
            TRY(CalcVerification(category->dimension, calculation, category));
        }
        if (const Ref<CalculationBlock> old = blockOf(category)) {
            // Handing over the calculation it already has must stop here, since dropCalculations
            // would otherwise dispose of the very object about to be stored.
            if (CategoryExpVal(category) == calculation) return MessageId::None;
            dropCalculations(category, old);
        }
        if (category->flags.calculated != bool(calculation)) edit(category).flags.calculated = bool(calculation);
        noteChanged(category);
        repaintCategories();
        // With null the work is done: the old calculation is gone and the flag is cleared.
        if (!calculation) return MessageId::None;

        const Ref<CalculationBlock> block = makeSideRecord<CalculationBlock>(category->id);
        // The definition stands in the block for CategoryContainer, and by its id in the entry for
        // CalculationCalcDef.
        edit(block).owner = definition;
        const Ref<ObjectCalculation> entry = make<ObjectCalculation>();
        edit(entry).object = category->id;
        edit(entry).owner = ObjectUniqueId(definition);
        edit(entry).calculation = calculation;
        calculationsOf.addLast(block, entry);
        registerOperands(category, calculation);
        return MessageId::None;
    });
}

Outcome CategoryReplaceCalculation(Ref<Category> category, Ref<Calculation> calculation) {
    // Keeps the definition that made the category and skips verification, so the caller answers
    // for the new calculation being valid.
    return CategorySetExpVal(category, CategoryContainer(category), calculation, false);
}

Outcome CalculationSetExpVal(Ref<ObjectCalculation> entry, Ref<Calculation> calculation) {
    const Ref<Category> category = as<Category>(UniqueObject(entry->object));
    // Removing goes through CategorySetExpVal, which also clears the calculated flag.
    if (!calculation) return CategorySetExpVal(category, {}, {});
    return allOrNothing([=] {
        const Ref<Calculation> old = entry->calculation;
        if (old == calculation) return MessageId::None;
        // Forget before registering. If the old and new calculations both name A, registering
        // first would find the category already listed with A, and forgetting would then strike it
        // out.
        forgetOperands(category, old);
        CalcRemove(old);
        edit(entry).calculation = calculation;
        registerOperands(category, calculation);
        noteChanged(category);
        return MessageId::None;
    });
}

// The category is about to go.
void releaseCalculations(Ref<Category> category) {
    const Ref<CalculationBlock> block = blockOf(category);
    if (!block) return;
    // The definition lists the categories it made. The entry for this one leaves both the global
    // register and the definition's list before it is dropped.
    if (const Ref<CalculationDefinition> definition = CategoryContainer(category))
        for (Ref<CategoryReference> reference : referencesOf.of(definition))
            if (ItmObjObjectId(reference->category) == category->id) {
                categoryReferences.remove(reference);
                referencesOf.remove(definition, reference);
                drop(reference);
            }
    dropCalculations(category, block);
    for (Ref<ObjectReference> reference : calculationReferencesOf.of(block)) {
        // Sets that contain the category lose it; users that are calculated categories are passed
        // over here.
        if (const Ref<CategorySet> set = as<CategorySet>(UniqueObject(reference->object)))
            CategorySetRemoveCategory(set, category);
    }
    // Looked up afresh, because the block may be gone by now: with the calculations dropped,
    // removeUser discards it along with the last reference.
    if (const Ref<CalculationBlock> left = blockOf(category)) {
        // Clears what references are left, such as those of calculated categories, so that the
        // block can go with the category.
        while (const Ref<ObjectReference> reference = calculationReferencesOf.first(left)) {
            calculationReferencesOf.remove(left, reference);
            drop(reference);
        }
        dropSideRecord<CalculationBlock>(category->id);
    }
}

}  // namespace engine
