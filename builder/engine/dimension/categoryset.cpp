/*
 * Keeps ordered sets of categories that belong to a calculation definition. A member holds the
 * item of its category, and the category in turn lists the set as a user, so adding and removing
 * must always change both sides. Changes to the members are announced with noteChanged once the
 * list is in its new state.
 */
#include "builder/engine/dimension/categoryset.h"

#include "builder/engine/dimension/calculated.h"
#include "builder/engine/dimension/treeedit.h"
#include "builder/engine/expr/expression.h"

namespace engine {
namespace {

// Compares object ids through the items and takes null for either argument, so callers needn't
// test first. It goes through the whole list.
Ref<CategorySetMember> memberOf(Ref<CategorySet> set, Ref<Category> category) {
    if (set && category)
        for (Ref<CategorySetMember> member : membersOf.of(set))
            if (ItmObjObjectId(member->category) == category->id) return member;
    return {};
}

// The category is told, so that its deletion finds the set.
Ref<CategorySetMember> newMember(Ref<CategorySet> set, Ref<Category> category) {
    const Ref<CategorySetMember> member = make<CategorySetMember>();
    edit(member).category = itemOf(category);
    addUser(category, set);
    return member;
}

}  // namespace

Ref<CategorySet> CategorySetCreate(Ref<CalculationDefinition> owner, std::string_view label, std::uint32_t value,
                                   ObjectId id) {
    const Ref<CategorySet> set = createObject<CategorySet>(ObjectType::CategorySet, id, label);
    if (!set) return {};
    CategorySet& fields = edit(set);
    fields.owner = owner;
    fields.value = value;
    fields.item = itemOf(set);
    // Must follow the item, because the label is passed on to it as its identifier.
    CategorySetSetLabel(set, label);
    return set;
}

void CategorySetDelete(Ref<CategorySet> set) {
    if (!set) return;
    while (const Ref<CategorySetMember> member = membersOf.first(set)) {
        // The item may no longer lead to a category; then there is no user entry to take back, but
        // the member still goes.
        if (const Ref<Category> category = as<Category>(ItmObjObject(member->category))) removeUser(category, set);
        membersOf.remove(set, member);
        drop(member);
    }
    // Announced while the set still exists, and its side record is dropped while its id can still
    // be read.
    noteDeleted(set);
    dropSideRecord<CalculationBlock>(set->id);
    deleteObject(set);
}

void CategorySetAddCategory(Ref<CategorySet> set, Ref<Category> category) {
    // A category is in a set at most once. CategorySetNextCategory relies on that, as it finds its
    // place by the category.
    if (!set || !category || memberOf(set, category)) return;
    membersOf.addLast(set, newMember(set, category));
    noteChanged(set);
}

void CategorySetRemoveCategory(Ref<CategorySet> set, Ref<Category> category) {
    const Ref<CategorySetMember> member = memberOf(set, category);
    if (!member) return;
    membersOf.remove(set, member);
    drop(member);
    removeUser(category, set);
    noteChanged(set);
}

bool CategorySetFindCategory(Ref<CategorySet> set, Ref<Category> category) {
    return bool(memberOf(set, category));
}

// Null gives the first member. A category that is not in the set ends the walk, so a loop that
// removes members must fetch the next one before removing.
Ref<Category> CategorySetNextCategory(Ref<CategorySet> set, Ref<Category> previous) {
    const Ref<CategorySetMember> before = memberOf(set, previous);
    if (!set || (previous && !before)) return {};
    const Ref<CategorySetMember> member = membersOf.next(set, before);
    return member ? as<Category>(ItmObjObject(member->category)) : Ref<Category>();
}

void CategorySetMoveCategory(Ref<CategorySet> set, Ref<Category> category, unsigned position) {
    const Ref<CategorySetMember> member = memberOf(set, category);
    if (!member) return;
    // The member is taken out first, so the position counts among the remaining ones. The user
    // entry stays, as the set still holds the category.
    membersOf.remove(set, member);
    addAt(membersOf, set, member, position);
    ChangeScope::repaint(VisualKind::DimensionSheet, Paint::NameChanged);
    noteChanged(set);
}

// The label is kept in the set and in its item, and both must change together.
void CategorySetSetLabel(Ref<CategorySet> set, std::string_view label) {
    if (!set) return;
    changeName(set, &CategorySet::label, label);
    ItemSetIdent(set->item, label);
}
std::string CategorySetGetLabel(Ref<CategorySet> set) {
    return set ? set->label.str() : std::string();
}
Ref<ItemObject> CategorySetGetItmObj(Ref<CategorySet> set) {
    return set ? set->item : Ref<ItemObject>();
}
Ref<CalculationDefinition> CategorySetCalcDef(Ref<CategorySet> set) {
    return set ? set->owner : Ref<CalculationDefinition>();
}

}  // namespace engine
