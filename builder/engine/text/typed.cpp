/*
 * Turns the text of an expression into words with faults, kinds and expectations, and stores such
 * a reading as the tokens of a calculation. A TypedReader cuts the text into pieces, makes one
 * word of each piece while it looks names up in the model, and then walks over all words together
 * to judge places and kinds. readTyped hands out that reading and leaves the model as it was.
 * ProcessExpressionBuf takes the same reading, turns back at words that can't be read before it
 * touches the calculation, and only then replaces the tokens.
 */
#include "builder/engine/text/typed.h"

#include "builder/engine/dimension/tree.h"
#include "builder/engine/expr/calc/values.h"
#include "builder/engine/expr/calculationdefinition.h"
#include "builder/engine/expr/walk.h"
#include "builder/engine/text/expressions.h"
#include "platform/result.h"

namespace engine {
namespace {

using Piece = ExpressionText::Piece;

// The parent is a dimension or a query, so at most one of the two casts finds something. The id is
// passed on as a definition only where the owner is a dimension, since only then does it belong to
// one.
TextContext contextOf(const TypedExpression& expression) {
    TextContext context;
    const Ref<Object> parent = UniqueObject(expression.parent);
    context.dimension = as<Dimension>(parent);
    context.query = as<Query>(parent);
    if (expression.owner == ObjectType::Dimension) context.definition = expression.id;
    return context;
}

// Codes of categories and the names that expressions print for levels are given once. Labels and other names can
// repeat, and nobody could know which one is meant.
bool isAmbiguous(Ref<Object> object, std::string_view name) {
    // A name equal to the code is settled without a search, even if other categories have it as
    // their label. With code 100 and label North, "100" returns at once, while "North" walks the
    // whole tree for a second North.
    if (const Ref<Category> category = as<Category>(object)) {
        if (category->name.view() == name || category->label.view() != name) return false;
        TreeWalk walk(category->dimension->root);
        for (Ref<Category> other; (other = walk.next());)
            if (other != category && other->label == category->label) return true;
    } else if (const Ref<Level> level = as<Level>(object)) {
        // Only a name that differs from the printed one needs the search, which stays within the
        // level's own dimension.
        if (LevelGetItmObjName(level) == name) return false;
        for (Ref<Level> other : modelLevels.of(session().application))
            if (other != level && other->dimension == level->dimension && LevelGetEffectiveName(other) == name)
                return true;
    }
    return false;
}

// Numbers must parse and dates must be real ones in the order year, month, day. Literals of other
// kinds pass unchecked.
bool isValue(const Piece& literal) {
    if (literal.kind == ValueKind::Number) {
        calc::Status status{};
        calc::ParseSourceNumber(literal.text, 0, status, calc::NumberSeparators{});
        return status == calc::Status::Ok;
    }
    bool wrong = false;
    return literal.kind != ValueKind::Date ||
           (!calc::IsInvalidDate(calc::ParseDateText(literal.text, "YMD", wrong)) && !wrong);
}

// Only columns are computed here; all others by cubes, which know fewer words.
bool canCompute(ObjectType owner, TokenCode code) {
    // A code without a known role fails, except None: add() has given such a word its own fault
    // already.
    const calc::Word& word = calc::word(code);
    if (word.role == calc::Role::Unknown) return code == TokenCode::None;
    return owner == ObjectType::Column || word.inCubes || word.role == calc::Role::Structure;
}

class TypedReader {
  public:
    TypedReader(const TypedExpression& expression, KnownNames& known)
        : typed_(expression), known_(known), context_(contextOf(expression)) {}

    // The order matters: a name is read by the piece two places before it, and the walk needs all
    // words with the end behind them. The result is moved out, so a reader serves for one call.
    TypedReading read() {
        cut();
        for (std::size_t place = 0; place < text_.pieces.size(); ++place) add(place);
        reading_.words.push_back({.begin = typed_.text.size(), .code = TokenCode::End});
        check();
        return std::move(reading_);
    }

  private:
    void cut() {
        text_.owner = typed_.owner;
        Scanner scanner(typed_.text, {});
        scanner.readTyped();
        TextToken token;
        for (scanner.read(token); token.kind != TokenKind::End; scanner.read(token)) {
            // What the token list doesn't accept becomes a piece without a code instead of ending
            // the reading, so later words are still read and keep their true positions. The quote
            // is kept only for unreadable tokens; add() tells an open quote from an unknown word
            // by it.
            if (text_.add(token, 0)) continue;
            const char quote = token.kind == TokenKind::Unreadable ? token.quote : char{0};
            text_.pieces.push_back({TokenCode::None, ValueKind::Null, token.text,
                                    static_cast<std::int32_t>(token.begin),
                                    static_cast<std::int32_t>(token.end - token.begin), quote});
        }
    }

    void add(std::size_t place) {
        const Piece& piece = text_.pieces[place];
        TypedWord word{.begin = static_cast<std::size_t>(piece.begin),
                       .length = static_cast<std::size_t>(piece.length),
                       .code = piece.code,
                       .kind = piece.kind,
                       .text = piece.text};
        if (piece.code == TokenCode::None) {
            word.fault = piece.quote ? Fault::OpenQuote : Fault::UnknownWord;
        } else if (piece.code == TokenCode::Constant && !isValue(piece)) {
            word.fault = Fault::UnknownWord;
        } else if (piece.code == TokenCode::Item) {
            // Ambiguity is asked first, because an ambiguous name does have an object. The word
            // doesn't get that object, so nobody takes the first match for the one that was meant.
            const NamedObject& named = nameAt(place);
            if (named.ambiguous || !named.object)
                word.fault = named.ambiguous ? Fault::AmbiguousName : Fault::UnknownName;
            else
                word.object = named.object;
            word.kind = operandKind(word.object);
        }
        reading_.words.push_back(std::move(word));
    }

    const NamedObject& nameAt(std::size_t place) {
        // The word before it tells what a name may stand for.
        constexpr std::size_t WordAndBracket = 2;
        const TokenCode word = place < WordAndBracket ? TokenCode::None : text_.pieces[place - WordAndBracket].code;
        const std::string& name = text_.pieces[place].text;
        // The word before is part of the key, since the same name may stand for something else
        // after another word. The returned reference outlasts later insertions, as an
        // unordered_map doesn't move its elements.
        const auto [known, isNew] = known_.try_emplace(name + static_cast<char>(word));
        if (isNew) {
            const Ref<Object> object = text_.objectAt(place, context_);
            known->second = {object, isAmbiguous(object, name)};
        }
        return known->second;
    }

    // Where words must stand, and which kinds go together. One that has a fault already makes no others.
    void check() {
        std::vector<PlainToken> tokens;
        for (const TypedWord& word : reading_.words) {
            // An unclosed quote takes part in the walk as an item, so the words after it are
            // judged as if a name stood there.
            const bool isName = word.fault == Fault::OpenQuote;
            tokens.push_back({isName ? TokenCode::Item : word.code, word.kind});
        }
        const ValueKind kind = walk(tokens, {.context = typed_.owner, .result = typed_.result}).kind;
        bool good = kind != ValueKind::Null;
        for (std::size_t i = 0; i < tokens.size(); ++i) {
            TypedWord& word = reading_.words[i];
            // The two error marks are taken out of what the caller sees; faultOf still gets them
            // from the token.
            word.expected = tokens[i].expected & ~(SyntaxError | KindError);
            word.allowed = tokens[i].allowed;
            if (typed_.owner != ObjectType::Column) word.expected &= ~ExpectNot;
            if (word.fault == Fault::None) word.fault = faultOf(word, tokens[i].expected);
            good = good && word.fault == Fault::None;
        }
        // The kind is handed out only if no word has a fault. A kind found by the walk alone isn't
        // enough, as a name may be ambiguous in a well-formed expression.
        if (good) reading_.kind = kind;
    }

    // A wrong place outranks a wrong kind when a word has both marks.
    Fault faultOf(const TypedWord& word, std::uint32_t marks) const {
        if (marks & SyntaxError || !canCompute(typed_.owner, word.code)) return Fault::Misplaced;
        return marks & KindError ? Fault::WrongKind : Fault::None;
    }

    const TypedExpression& typed_;
    KnownNames& known_;
    TextContext context_;
    ExpressionText text_;
    TypedReading reading_;
};

// What can't even be read.
Outcome unreadable(const TypedWord& word) {
    // Misplaced words and wrong kinds fall through to None: they can be read, so the calculation
    // is stored with them and the checks report them.
    switch (word.fault) {
        case Fault::UnknownName:
        case Fault::AmbiguousName:
            return fail(MessageId::ImportModelError, "", 1, word.text);
        case Fault::UnknownWord:
        case Fault::OpenQuote:
            return fail(MessageId::ImportTypeOrSyntaxError, "", 1);
        default:
            return MessageId::None;
    }
}

}  // namespace

// Without a map from the caller, names are remembered for this one expression only.
TypedReading readTyped(const TypedExpression& expression, KnownNames* known) {
    KnownNames fresh;
    return TypedReader(expression, known ? *known : fresh).read();
}

Outcome ProcessExpressionBuf(Ref<Calculation> calculation, const TypedExpression& expression, bool& understood) {
    const TypedReading reading = readTyped(expression);
    understood = false;
    // This runs before the first edit, so an unreadable word leaves the old expression of the
    // calculation in place.
    for (const TypedWord& word : reading.words) TRY(unreadable(word));
    understood = true;
    // The calculation lets go of its old expression before that is removed, so it never points to
    // a removed one.
    if (const Ref<Expression> old = calculation->expression) {
        edit(calculation).expression = {};
        ExprRemove(old);
    }
    setText(edit(calculation).source, expression.text);
    for (const TypedWord& word : reading.words) {
        // The end is no token of the text; appendEnd closes the list instead.
        if (word.code == TokenCode::End) break;
        append(calculation,
               {word.code, word.kind, word.text, static_cast<std::int32_t>(word.begin),
                static_cast<std::int32_t>(word.length)},
               word.object);
    }
    appendEnd(calculation);
    CalculationCheck(calculation, expression.owner, expression.result);
    // The reading has the last word: if it found a fault, a kind that CalculationCheck arrived at
    // is taken back.
    if (reading.kind == ValueKind::Null && calculation->valueKind != ValueKind::Null)
        edit(calculation).valueKind = ValueKind::Null;
    // By now the tokens are stored and `understood` is true, so this failure reports a word the
    // owner can't compute, not a text that couldn't be read.
    for (const TypedWord& word : reading.words)
        if (!canCompute(expression.owner, word.code))
            return fail(MessageId::FunctionNotValid, " (" + std::string(calc::textOf(word.code, true)) + ")");
    return MessageId::None;
}

}  // namespace engine
