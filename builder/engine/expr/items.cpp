/*
 * Gives the model's objects a form that expressions can point to: one item per object, found again
 * by the object's id in itemObjects. itemOf returns the known item or builds one with kinds
 * derived from the object's type, while operandKind answers for the value kind alone and stores
 * nothing. References wrap items, and a name or code is read from the item at the end of their
 * chain.
 */
#include <optional>

#include "builder/engine/expr/expression.h"
#include "builder/engine/model/source.h"

namespace engine {
namespace {

struct Kinds {
    ItemKind item;
    ValueKind value;
};

// Types without a case give none, and itemOf then makes no item. A column whose data class says
// nothing still gets an item, with the value kind Null.
std::optional<Kinds> kindsOf(Ref<Object> object) {
    switch (object->type) {
        case ObjectType::Column:
            return Kinds{ItemKind::Column, valueKindOf(as<Column>(object)->dataClass)};
        case ObjectType::Measure:
            return Kinds{ItemKind::Measure, ValueKind::Number};
        case ObjectType::Category:
            return Kinds{ItemKind::Category, ValueKind::Category};
        case ObjectType::Level:
            return Kinds{ItemKind::Level, ValueKind::Level};
        case ObjectType::CategorySet:
            return Kinds{ItemKind::CategorySet, ValueKind::CategorySet};
        default:
            return {};
    }
}

}  // namespace

// Goes through references to references until something else is reached. The chain must not lead
// back to itself, or the loop wouldn't end.
Ref<Item> behindReferences(Ref<Item> item) {
    while (const Ref<ItemReference> reference = as<ItemReference>(item)) item = reference->target;
    return item;
}

ValueKind valueKindOf(DataClass dataClass) {
    switch (dataClass) {
        case DataClass::Quantity:
            return ValueKind::Number;
        case DataClass::Date:
            return ValueKind::Date;
        case DataClass::Description:
            return ValueKind::Char;
        default:
            return ValueKind::Null;
    }
}

Ref<ItemObject> itemOf(Ref<Object> object) {
    if (!object) return {};
    // A known item comes back as it stands, with the names and kinds it got before; nothing is
    // derived anew.
    if (const Ref<ItemObject> known = itemObjects.find({0, object->id})) return known;
    const auto kinds = kindsOf(object);
    if (!kinds) return {};
    const Ref<ItemObject> item = make<ItemObject>();
    ItemObject& fields = edit(item);
    fields.kind = kinds->item;
    fields.valueKind = kinds->value;
    fields.object = object->id;
    ItemSetIdent(item, ObjectGetNameEx(object), object->type == ObjectType::Category ? object->name.view() : "");
    itemObjects.add(item);
    markSideData(object->id);
    return item;
}

// Asks the known item first, so a kind set by ItmObjSetExpType wins over the one that the object's
// type would give.
ValueKind operandKind(Ref<Object> object) {
    if (!object) return ValueKind::Null;
    if (const Ref<ItemObject> known = itemObjects.find({0, object->id})) return known->valueKind;
    const auto kinds = kindsOf(object);
    return kinds ? kinds->value : ValueKind::Null;
}

void dropItemOf(ObjectId object) {
    if (const Ref<ItemObject> item = itemObjects.find({0, object})) {
        itemObjects.remove(item);
        drop(item);
    }
}

ItemKind ItemType(Ref<Item> item) {
    return item->kind;
}

// Empty when the chain ends at something that isn't an item object, such as a calculation.
std::string ItemGetIdent(Ref<Item> item) {
    const Ref<ItemObject> object = as<ItemObject>(behindReferences(item));
    return object ? object->name.str() : std::string();
}
std::string ItemGetIdentCode(Ref<Item> item) {
    const Ref<ItemObject> object = as<ItemObject>(behindReferences(item));
    return object ? object->code.str() : std::string();
}
void ItemSetIdent(Ref<ItemObject> item, std::string_view name, std::string_view code) {
    TagUpdate(edit(item).name, name);
    TagUpdate(edit(item).code, code);
}

ValueKind ItmObjExpType(Ref<ItemObject> item) {
    return item->valueKind;
}
void ItmObjSetExpType(Ref<ItemObject> item, ValueKind kind) {
    if (item->valueKind != kind) edit(item).valueKind = kind;
}
Ref<Object> ItmObjObject(Ref<ItemObject> item) {
    return UniqueObject(item->object);
}
ObjectId ItmObjObjectId(Ref<ItemObject> item) {
    return item->object;
}

// An id of 0 asks for a new one; if there is none to be had, no reference is made. The target must
// exist, since its value kind is copied here and doesn't follow later changes.
Ref<ItemReference> ItmRefCreate(ObjectId id, Ref<Item> target) {
    if (id == 0) id = ObjectCreateUniqueId();
    if (id == 0) return {};
    const Ref<ItemReference> reference = make<ItemReference>();
    ItemReference& fields = edit(reference);
    fields.kind = ItemKind::Reference;
    fields.valueKind = target->valueKind;
    fields.id = id;
    fields.target = target;
    return reference;
}

}  // namespace engine
