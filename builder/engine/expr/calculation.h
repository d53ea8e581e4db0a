// Calculations: an expression with the text that was typed for it, as categories, columns, measures and calculation
// definitions have them.
#pragma once

#include "builder/engine/expr/tokens.h"

namespace engine {

Ref<Calculation> CalcCreate(std::string_view text = {});
Ref<Calculation> CalcClone(Ref<Calculation> calculation);
// With its tokens and the calculations inside it. The objects that it names stay.
void CalcRemove(Ref<Calculation> calculation);
// Whether two have the same tokens; two without any are equal, none and one are not.
bool sameCalculation(Ref<Calculation> a, Ref<Calculation> b);

Ref<Expression> CalculationExpression(Ref<Calculation> calculation);
// The tokens one by one: the first for null, null after the last.
Ref<ExpressionToken> CalculationNextToken(Ref<Calculation> calculation, Ref<ExpressionToken> previous);
Ref<ExpressionToken> CalculationNextObjectToken(Ref<Calculation> calculation, Ref<ExpressionToken> previous);
void CalculationAppend(Ref<Calculation> calculation, Ref<ExpressionToken> token);
Ref<ExpressionToken> CalculationReplace(Ref<Calculation> calculation, Ref<ExpressionToken> old,
                                        Ref<ExpressionToken> token);

// Checks the expression and keeps the kind of its value with the calculation; Null when it is wrong.
ValueKind CalculationCheck(Ref<Calculation> calculation, ObjectType context, ValueKind result = ValueKind::Number);
std::string CalculationGetExpressionText(Ref<Calculation> calculation, ObjectType context,
                                         const PrintSettings& settings = {});

// The token at a place of the typed text, and what may stand behind it.
struct TokenAt {
    Ref<ExpressionToken> token;  // none before the first
    std::int32_t begin = 0, length = 0;
    std::uint32_t expected = 0;
    KindMask allowed = 0;
};
TokenAt CalculationFindTokenByPos(Ref<Calculation> calculation, std::int32_t position);

// How the value is shown when nobody says otherwise.
std::string CalculationGetDefaultFormat(Ref<Calculation> calculation);
// The first word that cubes can't compute; null when there is none.
Ref<ExpressionToken> firstUnknownToCubes(Ref<Calculation> calculation);

// Visits the objects that a calculation names, also in calculations inside it, until one gives true. Gives that.
bool anyOperand(Ref<Calculation> calculation, const std::function<bool(Ref<Object>)>& visit);
// Whether it names an object, directly or through the calculations of measures and columns that it names.
bool refersTo(Ref<Calculation> calculation, Ref<Object> object);

}  // namespace engine
