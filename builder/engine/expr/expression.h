// Calculations: the token lists of expressions, and the items that bind tokens to objects of the model.
#pragma once

#include "builder/engine/expr/calc/sourcekinds.h"
#include "builder/engine/expr/walk.h"

namespace engine {

struct Dimension;

enum class ItemKind : std::uint8_t { Column, Calculation, Measure, Reference, Category, Level, CategorySet };

// What a token can stand for.
struct Item {
    ItemKind kind = ItemKind::Column;
    ValueKind valueKind = ValueKind::Null;
    ROOT_RECORD(Item, kind, valueKind)
};

// An object as an operand. Made when the object is first used in an expression.
struct ItemObject : Item {
    ObjectId object = 0;
    Tag name;
    Tag code;
    RECORD(ItemObject, Item, object, name, code)
};
inline const Index<ItemObject> itemObjects([](Ref<ItemObject> item) { return Key(0, item->object); });

struct ItemReference : Item {
    ObjectId id = 0;
    Ref<Item> target;
    RECORD(ItemReference, Item, id, target)
};
// What stands at the end of a chain of references.
Ref<Item> behindReferences(Ref<Item> item);

// The item of an object, made when it is missing. Null for objects that no expression can name.
Ref<ItemObject> itemOf(Ref<Object> object);
// Drops it with its object.
void dropItemOf(ObjectId object);

// What an object is as an operand, also before an expression names it.
ValueKind operandKind(Ref<Object> object);

// What the values of a column are; Null when its class doesn't tell.
ValueKind valueKindOf(DataClass dataClass);

ItemKind ItemType(Ref<Item> item);
std::string ItemGetIdent(Ref<Item> item);      // the name behind references
std::string ItemGetIdentCode(Ref<Item> item);  // a category's code
void ItemSetIdent(Ref<ItemObject> item, std::string_view name, std::string_view code = {});
ValueKind ItmObjExpType(Ref<ItemObject> item);
void ItmObjSetExpType(Ref<ItemObject> item, ValueKind kind);
Ref<Object> ItmObjObject(Ref<ItemObject> item);
ObjectId ItmObjObjectId(Ref<ItemObject> item);
// A reference with an id of its own; 0 draws one.
Ref<ItemReference> ItmRefCreate(ObjectId id, Ref<Item> target);

// One word of an expression. Owns its text, and its item when that is a calculation or a reference; never an object.
struct ExpressionToken {
    TokenCode code = TokenCode::None;
    ValueKind kind = ValueKind::Null;  // of a literal or object; else as the last check found it
    std::uint16_t allowedKinds = 0;    // by the last check: which kinds may stand here (a mask),
    std::uint32_t expected = 0;        // and which words, or what is wrong (Expected)
    Text text;                         // of a literal; numbers with "."
    Ref<Item> item;
    std::int32_t begin = 0, length = 0;  // in the typed text
    Links<ExpressionToken> links;
    ROOT_RECORD(ExpressionToken, code, kind, allowedKinds, expected, text, item, begin, length, links)
};

struct Expression {
    Text text;
    Ref<ExpressionToken> tokens;  // a complete list ends with an End token
    ROOT_RECORD(Expression, text, tokens)
};
inline constexpr List tokensOf{&Expression::tokens, &ExpressionToken::links};

// `valueKind` is what the last check returned; Null: not valid.
struct Calculation : Item {
    bool checked = true;
    Text source;   // as entered
    Text working;  // a copy to work on
    Ref<Expression> expression;
    RECORD(Calculation, Item, checked, source, working, expression)
};

struct CategorySet;

// A category that a calculation definition names, by the name of its key.
struct CategoryReference {
    Ref<Object> definition;
    Ref<ItemObject> category;
    Tag keyName;
    Links<CategoryReference> links;
    ROOT_RECORD(CategoryReference, definition, category, keyName, links)
};
inline const Index<CategoryReference> categoryReferences([](Ref<CategoryReference> reference) {
    return Key(reference->definition, reference->keyName);
});

// Calculated categories of a dimension, made by one expression.
struct CalculationDefinition : Object {
    bool group = true;
    Ref<Dimension> dimension;
    Ref<Calculation> calculation;
    Ref<CategoryReference> categories;
    Ref<CategorySet> sets;
    Links<CalculationDefinition> links;
    RECORD(CalculationDefinition, Object, group, dimension, calculation, categories, sets, links)
};
inline constexpr List referencesOf{&CalculationDefinition::categories, &CategoryReference::links};

}  // namespace engine
