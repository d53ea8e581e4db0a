// Calculations as text, in both directions. Only this library includes it.
#pragma once

#include "builder/engine/expr/calculation.h"
#include "builder/engine/text/typed.h"

namespace modelaccess {

using language::MessageId;
using language::Outcome;

// As it can be typed again; empty for none.
std::string expressionText(engine::Ref<engine::Calculation> calculation, engine::ObjectType context);
// That of a measure, category, calculation definition or column.
std::string expressionText(engine::Ref<engine::Object> owner);

// Whose calculation a text is, as the reader of expressions wants to know it.
engine::TypedExpression typedFor(engine::Ref<engine::Object> owner, std::string_view text);
// What a column's calculation is to give.
engine::ValueKind resultOf(engine::DataClass dataClass, engine::ColumnStorage storage);

// Makes the calculation that an object is to have: refused when it can't be read, doesn't fit, or leads back to the
// object itself. It is the caller's; none for an empty text.
Outcome makeCalculation(engine::Ref<engine::Object> owner, const engine::TypedExpression& typed,
                        engine::Ref<engine::Calculation>& made);
inline Outcome makeCalculation(engine::Ref<engine::Object> owner, std::string_view text,
                               engine::Ref<engine::Calculation>& made) {
    return makeCalculation(owner, typedFor(owner, text), made);
}

}  // namespace modelaccess
