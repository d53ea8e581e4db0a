// Expressions as people type them.
//
// One reading serves the editor, which marks what is wrong in it, and the calculation that is stored: the two never
// disagree. It knows expressions only, whatever stands in the text, and changes nothing.
#pragma once

#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "builder/engine/expr/expected.h"
#include "builder/engine/session/session.h"

namespace engine {

struct Calculation;

// Whose expression it is. `owner`: Category, Dimension (a calculation definition), Column or Measure; `parent`: its
// dimension or query.
struct TypedExpression {
    ObjectType owner{};
    ObjectId id = 0, parent = 0;
    std::string_view text{};
    ValueKind result = ValueKind::Number;
};

struct TypedWord {
    std::size_t begin = 0, length = 0;  // bytes
    TokenCode code = TokenCode::None;   // None: it can't be read
    ValueKind kind = ValueKind::Null;   // of a literal or object
    std::string text{};                 // the same without quotes
    Ref<Object> object{};               // that it names
    Fault fault = Fault::None;
    std::uint32_t expected = 0;  // what may stand here,
    KindMask allowed = 0;        // and of which kinds
};

struct TypedReading {
    std::vector<TypedWord> words{};    // the last one stands for the end
    ValueKind kind = ValueKind::Null;  // of its value; Null: something is wrong
};

// What names stand for. Good until the model changes.
struct NamedObject {
    Ref<Object> object{};
    bool ambiguous = false;
};
using KnownNames = std::unordered_map<std::string, NamedObject>;

TypedReading readTyped(const TypedExpression& expression, KnownNames* known = nullptr);

// Compiles what the user typed into a calculation, whose tokens it replaces. `understood`: the text could be read,
// whatever the checks say. The kind of the value stays with the calculation.
Outcome ProcessExpressionBuf(Ref<Calculation> calculation, const TypedExpression& expression, bool& understood);

}  // namespace engine
