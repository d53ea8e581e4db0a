// Named sets of categories, for calculations.
#pragma once

#include "builder/engine/dimension/category.h"

namespace engine {

// Declares the record that collects categories under a label for a calculation definition, and the
// functions that edit and read it. A set reaches its categories through a chain of small member
// records: the set holds the head of the chain, and each member refers to one item object. Callers
// pass a set and a Ref<Category> and leave the member records to these functions.
struct ItemObject;

struct CategorySetMember {
    Ref<ItemObject> category;
    Links<CategorySetMember> links;
    ROOT_RECORD(CategorySetMember, category, links)
};
struct CategorySet : Object {
    Tag label;
    Ref<ItemObject> item;
    Ref<CategorySetMember> members;
    Ref<CalculationDefinition> owner;
    std::uint32_t value = 0;
    Links<CategorySet> links;
    RECORD(CategorySet, Object, label, item, members, owner, value, links)
};
// The links lie in the member record itself, so one record can stand in one set's list at a time.
inline constexpr List membersOf{&CategorySet::members, &CategorySetMember::links};

Ref<CategorySet> CategorySetCreate(Ref<CalculationDefinition> owner, std::string_view label, std::uint32_t value,
                                   ObjectId id = 0);
void CategorySetDelete(Ref<CategorySet> set);
void CategorySetAddCategory(Ref<CategorySet> set, Ref<Category> category);  // once
void CategorySetRemoveCategory(Ref<CategorySet> set, Ref<Category> category);
bool CategorySetFindCategory(Ref<CategorySet> set, Ref<Category> category);
Ref<Category> CategorySetNextCategory(Ref<CategorySet> set, Ref<Category> previous);
void CategorySetMoveCategory(Ref<CategorySet> set, Ref<Category> category, unsigned position);
void CategorySetSetLabel(Ref<CategorySet> set, std::string_view label);
std::string CategorySetGetLabel(Ref<CategorySet> set);
Ref<ItemObject> CategorySetGetItmObj(Ref<CategorySet> set);
Ref<CalculationDefinition> CategorySetCalcDef(Ref<CategorySet> set);

}  // namespace engine
