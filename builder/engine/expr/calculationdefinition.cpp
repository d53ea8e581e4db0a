/*
 * Manages the calculation definitions of a dimension: their names, their calculations, the
 * references to categories made from them, and their category sets. Replacing a calculation or
 * removing a definition runs inside allOrNothing and follows a fixed order: the made categories
 * are deleted first, then the operands of the old calculation are forgotten, and only then is that
 * calculation removed. References to categories are kept both in the definition's list and in
 * categoryReferences, so adding and removing have to touch both.
 */
#include "builder/engine/expr/calculationdefinition.h"

#include "builder/engine/dimension/calculated.h"
#include "builder/engine/dimension/treeedit.h"
#include "builder/engine/session/family.h"
#include "platform/result.h"

namespace engine {
namespace {

const FamilyRow definitions{{
    .types = {ObjectType::CalculationDefinition},
    .setName = [](Ref<Object> object,
                  std::string_view name) { CalcDefSetName(as<CalculationDefinition>(object), name); },
    .checkName =
        [](Ref<Object> owner, Ref<Object> object, std::string_view name) {
            // The owner is the dimension within which the name must be free.
            return CalcDefEditName(as<CalculationDefinition>(object), as<Dimension>(owner), name);
        },
}};

const FamilyRow sets{{
    .types = {ObjectType::CategorySet},
    .name = [](Ref<Object> object) { return CategorySetGetLabel(as<CategorySet>(object)); },
    .setName = [](Ref<Object> object, std::string_view name) { CategorySetSetLabel(as<CategorySet>(object), name); },
}};

// Under which name a definition knows a category that it made.
std::string keyNameOf(Ref<Category> category) {
    // A special category goes straight to its own name; others do so only when their key name is
    // empty.
    const std::string value = category->kind == CategoryKind::Special ? std::string() : CategoryGetKeyName(category);
    return value.empty() ? category->name.str() : value;
}

Ref<CategoryReference> referenceTo(Ref<CalculationDefinition> definition, Ref<Category> category) {
    // The reference holds an item for the category, not the category itself, so the two are
    // matched by object id.
    for (Ref<CategoryReference> reference : referencesOf.of(definition))
        if (ItmObjObjectId(reference->category) == category->id) return reference;
    return {};
}

}  // namespace

std::string CalcDefGetName(Ref<CalculationDefinition> definition) {
    return definition ? definition->name.str() : std::string();
}
Ref<Dimension> CalcDefDim(Ref<CalculationDefinition> definition) {
    return definition ? definition->dimension : Ref<Dimension>();
}
Ref<Calculation> CalcDefExpVal(Ref<CalculationDefinition> definition) {
    return definition ? definition->calculation : Ref<Calculation>();
}
bool CalcDefGroup(Ref<CalculationDefinition> definition) {
    // No definition counts as grouped, and below as one that can be grouped, while the functions
    // above give empty values for it.
    return !definition || definition->group;
}
bool CalcDefCanGroup(Ref<CalculationDefinition> definition) {
    return !definition || !definition->categories;
}

// Compares the name exactly as it is given; CalcDefEditName normalizes it before it asks.
Ref<CalculationDefinition> CalcDefFindByName(Ref<Dimension> dimension, std::string_view name) {
    if (dimension)
        for (Ref<CalculationDefinition> definition : definitionsOf.of(dimension))
            if (definition->name.view() == name) return definition;
    return {};
}

Outcome CalcDefEditName(Ref<CalculationDefinition> definition, Ref<Dimension> dimension, std::string_view name) {
    const std::string wanted = NormalizeName(name);
    if (wanted.empty()) return fail(MessageId::CalculationNameNeeded);
    const Ref<CalculationDefinition> other = CalcDefFindByName(dimension, wanted);
    // A definition may keep its own name. For a null definition, as before one is created, any
    // match counts as taken.
    return other && other != definition ? fail(MessageId::CalculationNameTaken) : MessageId::None;
}

void CalcDefSetName(Ref<CalculationDefinition> definition, std::string_view name) {
    changeName(definition, &CalculationDefinition::name, name);
}

Outcome CalcDefOk(Ref<CalculationDefinition> definition, std::string_view name, bool group) {
    const Outcome error = CalcDefEditName(definition, definition->dimension, name);
    if (error == MessageId::None) CalcDefSetName(definition, name);
    // Stored whatever the check of the name gave; the outcome speaks of the name alone.
    change(definition, &CalculationDefinition::group, group);
    return error;
}

Outcome CalcDefSetExpVal(Ref<CalculationDefinition> definition, Ref<Calculation> calculation) {
    const Ref<Calculation> old = definition->calculation;
    // Needed before the comparison below: a calculation is the same as itself, and the branch for
    // equal ones would remove the one in use.
    if (calculation == old) return MessageId::None;
    return allOrNothing([=]() -> Outcome {
        // The message keeps its id, but its parameter becomes the name of the definition.
        if (const Outcome error = CalcVerification(definition->dimension, calculation, definition);
            error != MessageId::None)
            return Outcome(error.id(), definition->name.view());
        // With equal expressions the old calculation stays, along with the categories made from
        // it. The new one is removed, so the caller must not use it after success.
        if (calculation && old && sameCalculation(calculation, old)) {
            CalcRemove(calculation);
            return MessageId::None;
        }
        TRY(CalcDefPurgeCalculations(definition));
        // Reads the old calculation, so it has to come before CalcRemove. A null `old` is tested
        // only here, because CalcRemove accepts null.
        if (old) forgetOperands(definition, old);
        CalcRemove(old);
        change(definition, &CalculationDefinition::calculation, calculation);
        if (calculation) registerOperands(definition, calculation);
        return MessageId::None;
    });
}

// ---- Categories

void CalcDefAddCategory(Ref<CalculationDefinition> definition, Ref<Category> category) {
    const Ref<CategoryReference> reference = make<CategoryReference>();
    CategoryReference& fields = edit(reference);
    fields.definition = definition;
    fields.category = itemOf(category);
    // The name is taken over at this moment, so the reference has it without asking the category
    // again.
    setTag(fields.keyName, keyNameOf(category));
    categoryReferences.add(reference);
    referencesOf.addLast(definition, reference);
}

bool CalcDefRemoveCategory(Ref<CalculationDefinition> definition, Ref<Category> category) {
    const Ref<CategoryReference> reference = referenceTo(definition, category);
    if (!reference) return false;
    // Out of both lists before it is dropped, so that neither is left with a reference that is
    // gone.
    categoryReferences.remove(reference);
    referencesOf.remove(definition, reference);
    drop(reference);
    return true;
}

Ref<CategoryReference> CalcDefNextCategoryRef(Ref<CalculationDefinition> definition, Ref<CategoryReference> previous) {
    return definition ? referencesOf.next(definition, previous) : Ref<CategoryReference>();
}

Outcome CalcDefPurgeCalculations(Ref<CalculationDefinition> definition, Ref<Category> category) {
    std::vector<ObjectId> made;
    // Without a category all are meant. The ids are collected before anything is deleted, so that
    // no deletion happens while the list of references is being walked.
    for (Ref<CategoryReference> reference : referencesOf.of(definition))
        if (!category || ItmObjObjectId(reference->category) == category->id)
            made.push_back(ItmObjObjectId(reference->category));
    return allOrNothing([&made]() -> Outcome {
        const SuppressUpdates quiet;
        // Looks each id up afresh and skips those that no longer lead to a category, for instance
        // when an earlier deletion took it along.
        for (const ObjectId id : made)
            if (const Ref<Category> calculated = as<Category>(UniqueObject(id))) TRY(CategoryDelete(calculated));
        return MessageId::None;
    });
}

// ---- Sets

Ref<CategorySet> CalcDefMakeCategorySet(Ref<CalculationDefinition> definition, std::string_view label, ObjectId id) {
    // Stays 0 for a set with a label; only sets without one are numbered.
    std::uint32_t number = 0;
    std::string name(label);
    if (name.empty()) {
        const auto isTaken = [&] {
            for (Ref<CategorySet> set : setsOf.of(definition))
                if (set->value == number) return true;
            return false;
        };
        // Takes the lowest free number from 1 up: with sets of value 1 and 3, the new one gets 2,
        // and its name ends in 2.
        for (number = 1; isTaken();) ++number;
        name = language::LoadStringT(MessageId::SetName) + " " + std::to_string(number);
    }
    // The set isn't in the definition's list yet, so isTaken doesn't see its number until
    // CalcDefCategorySetAddToList has been called.
    return CategorySetCreate(definition, name, number, id);
}

Ref<CategorySet> CalcDefAddCategorySet(Ref<CalculationDefinition> definition, std::string_view label, ObjectId id) {
    const Ref<CategorySet> set = CalcDefMakeCategorySet(definition, label, id);
    if (set) CalcDefCategorySetAddToList(definition, set);
    return set;
}

Ref<CategorySet> CalcDefNextCategorySet(Ref<CalculationDefinition> definition, Ref<CategorySet> previous) {
    return definition ? setsOf.next(definition, previous) : Ref<CategorySet>();
}

bool CalcDefFindCategorySet(Ref<CalculationDefinition> definition, Ref<CategorySet> set) {
    for (Ref<CategorySet> own : setsOf.of(definition))
        if (own == set) return true;
    return false;
}

void CalcDefCategorySetAddToList(Ref<CalculationDefinition> definition, Ref<CategorySet> set) {
    setsOf.addLast(definition, set);
}

// Only takes the set out of the list; the set itself lives on, unlike with
// CalcDefRemoveCategorySet.
void CalcDefUnlinkCategorySet(Ref<CalculationDefinition> definition, Ref<CategorySet> set) {
    if (CalcDefFindCategorySet(definition, set)) setsOf.remove(definition, set);
}

void CalcDefRemoveCategorySet(Ref<CalculationDefinition> definition, Ref<CategorySet> set) {
    // A set that isn't in this definition's list is left untouched, neither unlinked nor deleted.
    if (!CalcDefFindCategorySet(definition, set)) return;
    setsOf.remove(definition, set);
    CategorySetDelete(set);
}

// ---- In their dimension

Ref<CalculationDefinition> DimensionAddCalcDef(ObjectId id, Ref<Dimension> dimension) {
    if (!dimension) return {};
    // The caller gets null here as well as for a missing dimension, but only this case reports a
    // message.
    if (ApplicationHasVirtualCube()) {
        fail(MessageId::NoCalculationsWithPartitionedCube);
        return {};
    }
    const Ref<CalculationDefinition> definition =
        createObject<CalculationDefinition>(ObjectType::CalculationDefinition, id);
    if (!definition) return {};
    edit(definition).dimension = dimension;
    definitionsOf.addLast(dimension, definition);
    noteChanged(definition);
    return definition;
}

Outcome DimensionRemoveCalcDef(Ref<CalculationDefinition> definition) {
    if (!definition) return MessageId::None;
    return allOrNothing([=]() -> Outcome {
        TRY(CalcDefPurgeCalculations(definition));
        if (const Ref<Calculation> calculation = definition->calculation) {
            forgetOperands(definition, calculation);
            // Cleared before the calculation is removed, so that the definition doesn't point to
            // something dropped.
            edit(definition).calculation = {};
            CalcRemove(calculation);
        }
        // Asks for the first set each time, since every pass takes that one out of the list; going
        // on from a deleted set wouldn't work.
        while (const Ref<CategorySet> set = CalcDefNextCategorySet(definition, {}))
            CalcDefRemoveCategorySet(definition, set);
        // Needs the dimension that the definition holds, so it comes before deleteObject.
        definitionsOf.remove(definition->dimension, definition);
        noteDeleted(definition);
        deleteObject(definition);
        return MessageId::None;
    });
}

Outcome DimensionRemoveCalcDefAll(Ref<Dimension> dimension) {
    // Starts again at the first definition after each removal. An error ends the loop at once; the
    // removals are separate allOrNothing steps, with none around the whole loop here.
    while (const Ref<CalculationDefinition> definition = DimensionNextCalcDef(dimension, {}))
        TRY(DimensionRemoveCalcDef(definition));
    return MessageId::None;
}

}  // namespace engine
