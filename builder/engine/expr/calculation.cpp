#include "builder/engine/expr/calculation.h"

#include <set>

#include "builder/engine/model/measure.h"
#include "builder/engine/model/source.h"

namespace engine {
namespace {

Ref<Calculation> calculationOf(Ref<Object> object) {
    if (const Ref<Measure> measure = as<Measure>(object)) return measure->calculation;
    if (const Ref<Column> column = as<Column>(object)) return column->calculation;
    return {};
}

void removeOwnItem(Ref<Item> item) {
    if (const Ref<Calculation> inner = as<Calculation>(item)) {
        CalcRemove(inner);
    } else if (const Ref<ItemReference> reference = as<ItemReference>(item)) {
        removeOwnItem(reference->target);
        drop(reference);
    }
}

Ref<Item> cloneOwnItem(Ref<Item> item) {
    if (const Ref<Calculation> inner = as<Calculation>(item)) return CalcClone(inner);
    if (const Ref<ItemReference> reference = as<ItemReference>(item))
        return ItmRefCreate(0, cloneOwnItem(reference->target));
    return item;
}

bool sameItem(Ref<Item> a, Ref<Item> b) {
    if (a == b) return true;
    if (!a || !b) return false;
    const Ref<ItemReference> first = as<ItemReference>(a), second = as<ItemReference>(b);
    if (first && second) return sameItem(first->target, second->target);
    const Ref<Calculation> inner = as<Calculation>(a), other = as<Calculation>(b);
    return inner && other && sameCalculation(inner, other);
}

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

Ref<Calculation> CalcClone(Ref<Calculation> calculation) {
    if (!calculation) return {};
    const Ref<Calculation> copy = CalcCreate(calculation->source.str());
    Calculation& fields = edit(copy);
    fields.checked = calculation->checked;
    fields.valueKind = calculation->valueKind;
    setText(fields.working, calculation->working.str());
    if (!calculation->expression) return copy;
    const Ref<Expression> expression = make<Expression>();
    fields.expression = expression;
    setText(edit(expression).text, calculation->expression->text.str());
    for (Ref<ExpressionToken> token : tokensOf.of(calculation->expression)) {
        const Ref<ExpressionToken> twin = make<ExpressionToken>();
        ExpressionToken& to = edit(twin);
        to.code = token->code;
        to.kind = token->kind;
        to.allowedKinds = token->allowedKinds;
        to.expected = token->expected;
        to.begin = token->begin;
        to.end = token->end;
        setText(to.text, token->text.str());
        to.item = cloneOwnItem(token->item);
        tokensOf.addLast(expression, twin);
    }
    return copy;
}

void CalcRemove(Ref<Calculation> calculation) {
    if (!calculation) return;
    if (const Ref<Expression> expression = calculation->expression) {
        while (const Ref<ExpressionToken> token = tokensOf.first(expression)) {
            removeOwnItem(token->item);
            tokensOf.remove(expression, token);
            drop(token);
        }
        drop(expression);
    }
    drop(calculation);
}

bool sameCalculation(Ref<Calculation> a, Ref<Calculation> b) {
    if (a == b) return true;
    if (!a || !b) return false;
    Ref<ExpressionToken> first, second;
    const auto next = [](Ref<Calculation> calculation, Ref<ExpressionToken> token) {
        return calculation->expression ? tokensOf.next(calculation->expression, token) : Ref<ExpressionToken>();
    };
    for (;;) {
        first = next(a, first);
        second = next(b, second);
        if (!first || !second) return !first && !second;
        if (first->code != second->code || first->text.view() != second->text.view() ||
            !sameItem(first->item, second->item))
            return false;
    }
}

bool anyOperand(Ref<Calculation> calculation, const std::function<bool(Ref<Object>)>& visit) {
    if (!calculation || !calculation->expression) return false;
    for (Ref<ExpressionToken> token : tokensOf.of(calculation->expression))
        if (token->item && anyItem(token->item, visit)) return true;
    return false;
}

bool refersTo(Ref<Calculation> calculation, Ref<Object> object) {
    std::set<Number> seen;  // a model that was read can hold circles
    const std::function<bool(Ref<Object>)> visit = [&](Ref<Object> operand) {
        return operand == object || (seen.insert(operand.number).second && anyOperand(calculationOf(operand), visit));
    };
    return object && anyOperand(calculation, visit);
}

}  // namespace engine
