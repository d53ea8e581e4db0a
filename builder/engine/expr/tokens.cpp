/*
 * Makes, copies, compares and removes the token lists of expressions, and connects them with
 * walk(), which knows nothing of the store. For checking and printing, Flattener turns a list into
 * plain tokens, putting calculations that lie inside it between parentheses. parseComputation()
 * then writes kinds and marks back to the stored tokens, while printExpression() leaves these
 * alone and returns the text. Tokens own the calculations and references they hold, but not the
 * items of objects, and copying and removing both follow that rule.
 */
#include "builder/engine/expr/tokens.h"

#include "builder/engine/dimension/drillpath.h"
#include "builder/engine/dimension/level.h"
#include "builder/engine/expr/calculation.h"
#include "builder/language/outcome.h"

namespace engine {
namespace {

// Follows references down to what they lead to and removes calculations and the references
// themselves. Any other item is left alone, since further tokens may use it.
void removeOwned(Ref<Item> item) {
    if (const Ref<Calculation> inner = as<Calculation>(item)) {
        CalcRemove(inner);
    } else if (const Ref<ItemReference> reference = as<ItemReference>(item)) {
        removeOwned(reference->target);
        drop(reference);
    }
}

// The counterpart of removeOwned(): what that one removes must be copied here. Otherwise two
// tokens would share a calculation, and removing one token would take it from the other.
Ref<Item> cloneOwned(Ref<Item> item) {
    if (const Ref<Calculation> inner = as<Calculation>(item)) return CalcClone(inner);
    if (const Ref<ItemReference> reference = as<ItemReference>(item))
        return ItmRefCreate(0, cloneOwned(reference->target));
    return item;
}

bool sameItem(Ref<Item> first, Ref<Item> second) {
    first = behindReferences(first);
    second = behindReferences(second);
    const Ref<Calculation> inner = as<Calculation>(first), other = as<Calculation>(second);
    // Two calculations are the same when their contents are, since each copy has records of its
    // own. Anything else must be the very same item.
    return inner && other ? sameCalculation(inner, other) : first == second;
}

void append(Ref<Expression> to, TokenCode code) {
    tokensOf.addLast(to, ExpTokCreate(code));
}

// Copies tokens, with those of inner calculations in their place.
void appendFlat(Ref<Expression> to, Ref<Expression> from) {
    if (!from) return;
    for (Ref<ExpressionToken> token : tokensOf.of(from)) {
        // The End of an inner calculation must not land in the middle of the copy, so no End is
        // copied at all. ExprDeepClone() adds the one that closes the whole: n * [m + 1] becomes n
        // * ( m + 1 ) End.
        if (token->code == TokenCode::End) break;
        if (const Ref<Calculation> inner = as<Calculation>(behindReferences(token->item))) {
            append(to, TokenCode::Open);
            appendFlat(to, inner->expression);
            append(to, TokenCode::Close);
        } else {
            tokensOf.addLast(to, ExpTokClone(token));
        }
    }
}

}  // namespace

// ---- Records

Ref<Expression> ExprCreate(std::string_view text) {
    const Ref<Expression> expression = make<Expression>();
    setText(edit(expression).text, text);
    return expression;
}

Ref<Expression> ExprClone(Ref<Expression> expression) {
    if (!expression) return {};
    const Ref<Expression> copy = ExprCreate(expression->text.str());
    for (Ref<ExpressionToken> token : tokensOf.of(expression)) tokensOf.addLast(copy, ExpTokClone(token));
    return copy;
}

Ref<Expression> ExprDeepClone(Ref<Expression> expression) {
    if (!expression) return {};
    const Ref<Expression> copy = ExprCreate(expression->text.str());
    appendFlat(copy, expression);
    append(copy, TokenCode::End);
    return copy;
}

void ExprRemove(Ref<Expression> expression) {
    if (!expression) return;
    for (Ref<ExpressionToken> token : tokensOf.of(expression)) {
        // Out of the list first: ExpTokRemove() drops the record, and the list must not lead to it
        // any more.
        tokensOf.remove(expression, token);
        ExpTokRemove(token);
    }
    drop(expression);
}

// Just unlinks the tokens. Whoever still wants to use or remove them must hold them already,
// because no list leads to them afterwards.
void ExprShallowDestroy(Ref<Expression> expression) {
    if (!expression) return;
    for (Ref<ExpressionToken> token : tokensOf.of(expression)) tokensOf.remove(expression, token);
    drop(expression);
}

// Compares code, text and item in step. Kinds, marks and places don't count, so a checked
// expression equals an unchecked one. A null expression equals one without tokens, but an End
// token counts: a list with it differs from the same list without it.
bool sameExpression(Ref<Expression> a, Ref<Expression> b) {
    Ref<ExpressionToken> first, second;
    const auto next = [](Ref<Expression> expression, Ref<ExpressionToken> token) {
        return expression ? tokensOf.next(expression, token) : Ref<ExpressionToken>();
    };
    for (;;) {
        // Starting with no token, next() gives the first one.
        first = next(a, first);
        second = next(b, second);
        if (!first || !second) return !first && !second;
        if (first->code != second->code || first->text.view() != second->text.view() ||
            !sameItem(first->item, second->item))
            return false;
    }
}

Ref<ExpressionToken> ExpTokCreate(TokenCode code, ValueKind kind, Ref<Item> item, std::string_view text) {
    const Ref<ExpressionToken> token = make<ExpressionToken>();
    ExpressionToken& fields = edit(token);
    fields.code = code;
    fields.kind = kind;
    fields.item = item;
    setText(fields.text, text);
    return token;
}

Ref<ExpressionToken> ExpTokClone(Ref<ExpressionToken> token) {
    const Ref<ExpressionToken> copy =
        ExpTokCreate(token->code, token->kind, cloneOwned(token->item), token->text.str());
    // Marks and places go along, so the copy needs no new check to be shown like its model.
    ExpressionToken& fields = edit(copy);
    fields.allowedKinds = token->allowedKinds;
    fields.expected = token->expected;
    fields.begin = token->begin;
    fields.length = token->length;
    return copy;
}

void ExpTokRemove(Ref<ExpressionToken> token) {
    if (!token) return;
    removeOwned(token->item);
    drop(token);
}

std::uint32_t TokenExpected(Ref<ExpressionToken> token) {
    return token ? token->expected : 0;
}

Ref<Object> TokenObject(Ref<ExpressionToken> token) {
    const Ref<ItemObject> item = token ? as<ItemObject>(behindReferences(token->item)) : Ref<ItemObject>();
    return item ? ItmObjObject(item) : Ref<Object>();
}

bool ExprRefersTo(Ref<Item> item, Ref<Object> object) {
    // Without an object the answer is yes, whatever the item is.
    if (!object) return true;
    item = behindReferences(item);
    if (const Ref<ItemObject> operand = as<ItemObject>(item)) return operand->object == object->id;
    return anyOperand(as<Calculation>(item), [object](Ref<Object> operand) { return operand == object; });
}

// ---- Checking and printing

namespace {

// How a reference is written. In model files kind and id or name tell which object is meant.
std::string nameOf(Ref<ItemObject> item, Ref<Object> object, const PrintSettings& settings) {
    // A cube's own name is used as it is, without any of the additions below.
    if (settings.mode == PrintMode::Cube && settings.cubeName && object) return settings.cubeName(object);
    // In a cube categories always go by their codes, whatever settings.codes says.
    const bool byCode = settings.codes || settings.mode == PrintMode::Cube;
    std::string name = object && object->type != ObjectType::Level ? ObjectGetNameEx(object) : ItemGetIdent(item);
    if (object && object->type == ObjectType::Category && byCode) name = object->name.str();
    // The other modes are done here. In model files parts follow, each behind an "@": with ids a
    // category becomes name@keyword@id, with names just name@keyword.
    if (settings.mode != PrintMode::WithIds && settings.mode != PrintMode::WithNames) return name;

    const auto add = [&name](std::string_view part) { name.append("@").append(part); };
    switch (item->kind) {
        case ItemKind::Category:
            add(language::LoadStringT(MessageId::KeywordCategory));
            break;
        case ItemKind::CategorySet:
            add(language::LoadStringT(MessageId::KeywordSet));
            break;
        case ItemKind::Level:
            add(language::LoadStringT(MessageId::KeywordLevels));
            // With ids the number added last tells which level is meant. With names the drill path
            // has to do that.
            if (settings.mode != PrintMode::WithNames) break;
            add(language::LoadStringT(MessageId::KeywordDrill));
            add(CategoryGetLabelOrCode(LevelDrill(as<Level>(object))));
            break;
        default:
            break;
    }
    if (settings.mode == PrintMode::WithIds) add(std::to_string(item->object));
    return name;
}

// Lays a list and the calculations inside it out as one row of plain tokens. It serves for one
// expression, since tokens() moves the result out.
class Flattener {
  public:
    Flattener(const PrintSettings& settings, std::vector<Ref<ExpressionToken>>* owners)
        : settings_(settings), owners_(owners) {}

    std::vector<PlainToken> tokens(Ref<Expression> expression) {
        const Ref<ExpressionToken> end = add(expression);
        // One End closes the row, even when the expression is null or its list has none; then it
        // has no owner.
        put({TokenCode::End}, end);
        return std::move(tokens_);
    }

  private:
    void put(PlainToken token, Ref<ExpressionToken> owner = {}) {
        tokens_.push_back(std::move(token));
        // Both lists grow here and nowhere else, so owners[i] belongs to tokens[i]. Where there is
        // no record a null owner keeps the places in step.
        if (owners_) owners_->push_back(owner);
    }

    // Gives the End token, which the caller places.
    Ref<ExpressionToken> add(Ref<Expression> expression) {
        if (!expression) return {};
        for (Ref<ExpressionToken> token : tokensOf.of(expression)) {
            if (token->code == TokenCode::End) return token;
            const Ref<Item> item = behindReferences(token->item);
            if (const Ref<Calculation> inner = as<Calculation>(item)) {
                put({TokenCode::Open});
                // The End of the inner list, which add() gives back, is dropped.
                add(inner->expression);
                put({TokenCode::Close});
                continue;
            }
            PlainToken plain{token->code, token->kind, token->text.str()};
            if (const Ref<ItemObject> operand = as<ItemObject>(item)) {
                const Ref<Object> object = ItmObjObject(operand);
                // The kind comes from the object's item and not from the token, where
                // parseComputation() may have left the outcome of an earlier check.
                plain.kind = operand->valueKind;
                plain.text = nameOf(operand, object, settings_);
                plain.missing = !object;
            } else if (token->code == TokenCode::Item) {
                // An item token that leads to neither an object nor a calculation counts as
                // missing, which the walk marks as a kind error.
                plain.missing = true;
            } else if (token->code != TokenCode::Constant) {
                // Signs and words start without a kind, because the stored one is the result of an
                // earlier check. A constant keeps its own.
                plain.kind = ValueKind::Null;
            }
            put(std::move(plain), token);
        }
        return {};
    }

    const PrintSettings& settings_;
    std::vector<Ref<ExpressionToken>>* owners_;
    std::vector<PlainToken> tokens_;
};

}  // namespace

std::vector<PlainToken> plainTokens(Ref<Expression> expression, const PrintSettings& settings,
                                    std::vector<Ref<ExpressionToken>>* owners) {
    return Flattener(settings, owners).tokens(expression);
}

// Works on plain tokens and carries the results back by place. That holds because walk() changes
// tokens but neither adds nor removes any.
ValueKind parseComputation(Ref<Expression> expression, ObjectType context, ValueKind result) {
    if (!expression) return ValueKind::Null;
    std::vector<Ref<ExpressionToken>> owners;
    std::vector<PlainToken> tokens = plainTokens(expression, {}, &owners);
    const Walked walked = walk(tokens, {.context = context, .result = result});
    for (std::size_t i = 0; i < tokens.size(); ++i) {
        const Ref<ExpressionToken> token = owners[i];
        const PlainToken& found = tokens[i];
        // Passes over the parentheses around inner calculations, which have no record, and opens
        // just those tokens for editing in which something changed.
        if (!token ||
            (token->expected == found.expected && token->allowedKinds == found.allowed && token->kind == found.kind))
            continue;
        ExpressionToken& fields = edit(token);
        fields.expected = found.expected;
        fields.allowedKinds = found.allowed;
        // For a sign or function this is the kind of its result, not of its operands.
        fields.kind = found.kind;
    }
    return walked.kind;
}

std::string printExpression(Ref<Expression> expression, ObjectType context, const PrintSettings& settings,
                            ValueKind* kind) {
    // Without owners nothing is carried back, so printing leaves the marks in the model as they
    // were.
    std::vector<PlainToken> tokens = plainTokens(expression, settings);
    Walked walked =
        walk(tokens, {.context = context, .print = true, .mode = settings.mode, .displayWords = settings.displayWords});
    if (kind) *kind = walked.kind;
    return std::move(walked.text);
}

}  // namespace engine
