// Named sets of categories, for calculations.
#pragma once

#include "builder/engine/dimension/category.h"

namespace engine {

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
inline constexpr List membersOf{&CategorySet::members, &CategorySetMember::links};

}  // namespace engine
