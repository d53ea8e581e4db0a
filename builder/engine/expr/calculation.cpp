/*
 * Makes, copies, edits, checks and searches calculations, which hold a source text, a working text
 * and an expression with a list of tokens. A new calculation has no expression until a token is
 * appended, so most readers go through CalculationNextToken, which treats a missing calculation or
 * expression as one without tokens. anyOperand and anyItem call each other to get through
 * calculations nested in tokens, and refersTo adds to that the calculations of the measures and
 * columns it meets.
 */
#include "builder/engine/expr/calculation.h"

#include <set>

#include "builder/engine/model/measure.h"
#include "builder/engine/model/source.h"
#include "builder/language/outcome.h"

namespace engine {
namespace {

// Empty for objects other than measures and columns, which ends the descent of refersTo at them.
Ref<Calculation> calculationOf(Ref<Object> object) {
    if (const Ref<Measure> measure = as<Measure>(object)) return measure->calculation;
    if (const Ref<Column> column = as<Column>(object)) return column->calculation;
    return {};
}

// Follows references to their last target. An object there is shown to the visitor; a calculation
// is searched in turn; for anything else the cast gives null and anyOperand answers false.
bool anyItem(Ref<Item> item, const std::function<bool(Ref<Object>)>& visit) {
    while (const Ref<ItemReference> reference = as<ItemReference>(item)) item = reference->target;
    if (const Ref<ItemObject> operand = as<ItemObject>(item)) {
        const Ref<Object> object = ItmObjObject(operand);
        return object && visit(object);
    }
    return anyOperand(as<Calculation>(item), visit);
}

}  // namespace

Ref<Calculation> CalcCreate(std::string_view text) {
    const Ref<Calculation> calculation = make<Calculation>();
    Calculation& fields = edit(calculation);
    fields.kind = ItemKind::Calculation;
    setText(fields.source, text);
    setText(fields.working, text);
    return calculation;
}

// The copy gets an expression of its own, so that either calculation can be changed or removed
// without the other.
Ref<Calculation> CalcClone(Ref<Calculation> calculation) {
    if (!calculation) return {};
    const Ref<Calculation> copy = CalcCreate(calculation->source.str());
    Calculation& fields = edit(copy);
    fields.checked = calculation->checked;
    fields.valueKind = calculation->valueKind;
    // CalcCreate has put the source text here as well; the working text can differ from it.
    setText(fields.working, calculation->working.str());
    fields.expression = ExprClone(calculation->expression);
    return copy;
}

void CalcRemove(Ref<Calculation> calculation) {
    if (!calculation) return;
    ExprRemove(calculation->expression);
    drop(calculation);
}

// Only the expressions are compared: two calculations with different typed texts or value kinds
// can still be the same.
bool sameCalculation(Ref<Calculation> a, Ref<Calculation> b) {
    return a == b || (a && b && sameExpression(a->expression, b->expression));
}

// ---- Tokens

Ref<Expression> CalculationExpression(Ref<Calculation> calculation) {
    return calculation ? calculation->expression : Ref<Expression>();
}

Ref<ExpressionToken> CalculationNextToken(Ref<Calculation> calculation, Ref<ExpressionToken> previous) {
    const Ref<Expression> expression = CalculationExpression(calculation);
    return expression ? tokensOf.next(expression, previous) : Ref<ExpressionToken>();
}

// The search starts behind `previous`, so passing each result back in gives all item tokens in
// order.
Ref<ExpressionToken> CalculationNextObjectToken(Ref<Calculation> calculation, Ref<ExpressionToken> previous) {
    Ref<ExpressionToken> token = CalculationNextToken(calculation, previous);
    while (token && token->code != TokenCode::Item) token = CalculationNextToken(calculation, token);
    return token;
}

void CalculationAppend(Ref<Calculation> calculation, Ref<ExpressionToken> token) {
    if (!calculation->expression) edit(calculation).expression = ExprCreate();
    tokensOf.addLast(calculation->expression, token);
}

Ref<ExpressionToken> CalculationReplace(Ref<Calculation> calculation, Ref<ExpressionToken> old,
                                        Ref<ExpressionToken> token) {
    // The new token goes in while the old one is still in the list, since the old one marks the
    // place. Only then is the old one unlinked and removed. The calculation must have an
    // expression that holds `old`.
    tokensOf.addAfter(calculation->expression, old, token);
    tokensOf.remove(calculation->expression, old);
    ExpTokRemove(old);
    return token;
}

// ---- Check and text

ValueKind CalculationCheck(Ref<Calculation> calculation, ObjectType context, ValueKind result) {
    if (!calculation) return ValueKind::Null;
    const ValueKind kind = parseComputation(calculation->expression, context, result);
    // A check that finds the same kind again makes no edit.
    if (calculation->valueKind != kind) edit(calculation).valueKind = kind;
    return kind;
}

std::string CalculationGetExpressionText(Ref<Calculation> calculation, ObjectType context,
                                         const PrintSettings& settings) {
    const Ref<Expression> expression = CalculationExpression(calculation);
    return expression ? printExpression(expression, context, settings) : std::string();
}

TokenAt CalculationFindTokenByPos(Ref<Calculation> calculation, std::int32_t position) {
    Ref<ExpressionToken> token, next = CalculationNextToken(calculation, {});
    // Stops at the first token that doesn't begin before the position, which needs tokens in the
    // order of the text. With tokens beginning at 0 and 4, position 4 finds the first and takes
    // what is expected from the second; position 5 finds the second, and `expected` and `allowed`
    // stay 0 as nothing follows.
    while (next && next->begin < position) {
        token = next;
        next = CalculationNextToken(calculation, token);
    }
    TokenAt found{.token = token};
    if (token) {
        found.begin = token->begin;
        found.length = token->length;
    }
    if (next) {
        found.expected = next->expected;
        found.allowed = next->allowedKinds;
    }
    return found;
}

std::string CalculationGetDefaultFormat(Ref<Calculation> calculation) {
    // The first token with a case of its own decides: where Max stands before Share, Share is not
    // reached. The break under default leaves only the switch, so the loop goes on to the next
    // token.
    for (Ref<ExpressionToken> token; (token = CalculationNextToken(calculation, token));) {
        switch (token->code) {
            case TokenCode::Accumulate:
            case TokenCode::AccumulatePercentOfBase:
            case TokenCode::Average:
            case TokenCode::Max:
            case TokenCode::Min:
            case TokenCode::Change:
                return language::LoadStringT(MessageId::FormatPrefixShort);
            case TokenCode::PercentGrowth:
                return language::LoadStringT(MessageId::FormatMarkB);
            case TokenCode::Share:
                return language::LoadStringT(MessageId::FormatMarkA);
            default:
                break;
        }
    }
    return language::LoadStringT(MessageId::FormatPrefixShort);
}

// Goes depth first in the order of the tokens, so the result can belong to a calculation nested in
// this one. Calculations of the measures and columns that are named are not looked into.
Ref<ExpressionToken> firstUnknownToCubes(Ref<Calculation> calculation) {
    for (Ref<ExpressionToken> token; (token = CalculationNextToken(calculation, token));) {
        if (!calc::word(token->code).inCubes) return token;
        Ref<Item> item = token->item;
        while (const Ref<ItemReference> reference = as<ItemReference>(item)) item = reference->target;
        if (const Ref<ExpressionToken> inner = firstUnknownToCubes(as<Calculation>(item))) return inner;
    }
    return {};
}

// ---- What it names

bool anyOperand(Ref<Calculation> calculation, const std::function<bool(Ref<Object>)>& visit) {
    if (!calculation || !calculation->expression) return false;
    for (Ref<ExpressionToken> token : tokensOf.of(calculation->expression))
        if (token->item && anyItem(token->item, visit)) return true;
    return false;
}

bool refersTo(Ref<Calculation> calculation, Ref<Object> object) {
    std::set<Number> seen;  // a model that was read can hold circles
    // An object is entered in `seen` before its calculation is searched, so each is searched at
    // most once. If B names A and A names B, a search from A for C goes to B, to A and to B again,
    // where the insert fails and the answer is false.
    const std::function<bool(Ref<Object>)> visit = [&](Ref<Object> operand) {
        return operand == object || (seen.insert(operand.number).second && anyOperand(calculationOf(operand), visit));
    };
    return object && anyOperand(calculation, visit);
}

}  // namespace engine
