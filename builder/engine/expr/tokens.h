// Expressions as the model keeps them: lists of tokens, made by the text reader and the editor, never read from text
// here.
#pragma once

#include <functional>

#include "builder/engine/expr/expression.h"

namespace engine {

Ref<Expression> ExprCreate(std::string_view text = {});
// With copies of the calculations inside it.
Ref<Expression> ExprClone(Ref<Expression> expression);
// With the tokens of the calculations inside it, between parentheses, in their place; and one End token.
Ref<Expression> ExprDeepClone(Ref<Expression> expression);
void ExprRemove(Ref<Expression> expression);          // with its tokens
void ExprShallowDestroy(Ref<Expression> expression);  // its tokens stay
bool sameExpression(Ref<Expression> a, Ref<Expression> b);

Ref<ExpressionToken> ExpTokCreate(TokenCode code, ValueKind kind = ValueKind::Null, Ref<Item> item = {},
                                  std::string_view text = {});
Ref<ExpressionToken> ExpTokClone(Ref<ExpressionToken> token);
// With its text, and its item when that is a calculation or a reference. The token lies in no list any more.
void ExpTokRemove(Ref<ExpressionToken> token);

// All take null, which has nothing.
std::uint32_t TokenExpected(Ref<ExpressionToken> token);
Ref<Object> TokenObject(Ref<ExpressionToken> token);  // that its item finally leads to
// Whether an item is the object, or a calculation that names it.
bool ExprRefersTo(Ref<Item> item, Ref<Object> object);

struct PrintSettings {
    PrintMode mode = PrintMode::Plain;
    bool codes = false;  // categories by their codes, not by their labels
    bool displayWords = false;
    // What an object is called in a cube; without it its code or name.
    std::function<std::string(Ref<Object>)> cubeName{};
};

// Checks an expression and returns the kind of its value; Null when it is wrong or of another class than `result`:
// Date, Char, or anything else for a number. `context` is whose expression it is: Category, Dimension (a calculation
// definition), Column or Measure. The tokens are marked for the editor.
ValueKind parseComputation(Ref<Expression> expression, ObjectType context, ValueKind result = ValueKind::Number);
// Prints it, each part followed by a blank, wrong or not.
std::string printExpression(Ref<Expression> expression, ObjectType context, const PrintSettings& settings,
                            ValueKind* kind = nullptr);

// The tokens without the store. `owners` gets the record behind each one; none for the parentheses around an inner
// calculation.
std::vector<PlainToken> plainTokens(Ref<Expression> expression, const PrintSettings& settings = {},
                                    std::vector<Ref<ExpressionToken>>* owners = nullptr);

}  // namespace engine
