/*
 * Turns the formulas of a model file into calculations and writes them back. readExpression
 * gathers the tokens as pieces without looking any name up, so a formula may name objects that are
 * not there yet. Later isKnown can tell whether its names have objects, and makeCalculation
 * resolves them in the reader's context of that moment and builds the token chain.
 * checkCalculation then refuses a chain that is wrong in itself, but not one that has a name still
 * unresolved. The owner's type, kept with the pieces, decides which kinds of objects a name can
 * mean.
 */
#include "builder/engine/text/expressions.h"

#include <array>
#include <charconv>
#include <limits>

#include "builder/engine/expr/walk.h"
#include "builder/engine/session/batchlog.h"
#include "builder/engine/session/message.h"

namespace engine {
namespace {

using Piece = ExpressionText::Piece;

// Everything that is neither text nor date counts as a number, so Integer and Real end as the same
// kind.
ValueKind kindOf(TokenKind kind) {
    return kind == TokenKind::Text ? ValueKind::Char : kind == TokenKind::Date ? ValueKind::Date : ValueKind::Number;
}

// ---- References

// What an expression of an object can name, in the order in which a name is looked up. Behind "catset" and "level" only
// one kind makes sense.
std::span<const Target> targetsOf(const ExpressionText& expression, std::size_t place) {
    // Static, because the spans that are returned point into these arrays.
    static constexpr Target Measures[] = {Target::Measure}, Columns[] = {Target::Column},
                            Sets[] = {Target::CategorySet}, Levels[] = {Target::Level},
                            Categories[] = {Target::Category, Target::CategorySet, Target::Level};
    if (expression.owner == ObjectType::Measure) return Measures;
    if (expression.owner == ObjectType::Column) return Columns;
    constexpr std::size_t WordAndBracket = 2;
    // The deciding word stands two pieces ahead of the name, with the bracket between. For a name
    // at place 2 that is piece 0; at places 0 and 1 there is no room for it.
    const TokenCode word = place < WordAndBracket ? TokenCode::None : expression.pieces[place - WordAndBracket].code;
    if (word == TokenCode::Catset) return Sets;
    return word == TokenCode::Level ? std::span<const Target>(Levels) : Categories;
}

// The first kind that has the name wins, so with the general list a category hides a set or level
// of the same name.
Ref<Object> findNamed(std::string_view name, std::span<const Target> targets, const TextContext& context) {
    Reference reference;
    reference.name = name;
    for (const Target target : targets) {
        bool wrongType = false;
        if (const Ref<Object> found = findReference(reference, target, context, wrongType)) return found;
    }
    return {};
}

// Behind the name may stand the kind and the id, or a level's drill path.
Ref<Object> findObject(std::string_view text, std::span<const Target> targets, const TextContext& context) {
    // The whole text is tried first, so a name that itself contains an @ is found before anything
    // is cut off.
    if (const Ref<Object> found = findNamed(text, targets, context)) return found;

    const std::size_t last = text.rfind('@');
    if (last == std::string_view::npos) return {};
    ObjectId id = 0;
    const char* const end = text.data() + text.size();
    // Holds when the digits reach the end of the text. For `Sales@123` the id 123 is tried first,
    // under each kind in turn, and then the name `Sales`.
    if (std::from_chars(text.data() + last + 1, end, id).ptr == end) {
        Reference reference;
        reference.id = id;
        for (const Target target : targets) {
            bool wrongType = false;
            if (const Ref<Object> found = findReference(reference, target, context, wrongType)) return found;
        }
        // The cut also serves the search below: with the id gone, the mark of the kind is the last
        // part.
        text = text.substr(0, last);
        if (const Ref<Object> found = findNamed(text, targets, context)) return found;
    }
    const struct {
        MessageId word;
        Target target;
    } Kinds[] = {{MessageId::KeywordCategory, Target::Category},
                 {MessageId::KeywordSet, Target::CategorySet},
                 {MessageId::KeywordLevels, Target::Level}};
    for (const auto& [word, target] : Kinds) {
        // The marks are words of the language resources, so they match texts written in the
        // language in use.
        const std::string mark = "@" + language::LoadStringT(word);
        const std::size_t at = text.rfind(mark);
        if (at == std::string_view::npos) continue;
        const std::string_view rest = text.substr(at + mark.size());
        const std::string drill = "@" + language::LoadStringT(MessageId::KeywordDrill) + "@";
        // A copy, so that the drill path narrows this one lookup and not those that follow. The
        // path's own name is sought in the caller's context.
        TextContext onPath = context;
        if (rest.starts_with(drill))
            onPath.drillPath =
                as<Category>(findNamed(rest.substr(drill.size()), std::array{Target::DrillPath}, context));
        if (const Ref<Object> found = findNamed(text.substr(0, at), std::array{target}, onPath)) return found;
    }
    return {};
}

// Logs the name and goes on: an unknown name does not stop the reading of the model.
void reportUnknown(Reader& reader, const ExpressionText& expression, const std::string& name) {
    const Message message(MessageId::ImportModelError, reader.scanner().name(), expression.line, name);
    BatchLogFile_LogMessage(message.text, message.level);
}

}  // namespace

// ---- Reading

bool ExpressionText::add(const TextToken& token, std::uint64_t origin) {
    // Positions count from the start of the expression. The smaller value is subtracted because
    // both are unsigned: a token at 10 with origin 12 gives 0 instead of a huge number.
    const auto begin = static_cast<std::int32_t>(token.begin - std::min(token.begin, origin));
    const auto length = static_cast<std::int32_t>(token.end - token.begin);
    if (token.kind == TokenKind::Text) {
        Piece* const before = pieces.empty() ? nullptr : &pieces.back();
        // A doubled quote inside a text arrives as two tokens that touch. For `"a""b"` the first
        // has begin 0 and length 3, the second begin 3, so they become one piece with the text a"b
        // and length 6. With a blank between them they stay two.
        if (before && before->quote == token.quote && before->begin + before->length == begin) {
            before->text += token.quote + token.text;
            before->length += length;
            return true;
        }
        // Double quotes enclose the name of an object; a text in other quotes is a constant.
        const bool reference = token.quote == '"';
        pieces.push_back({reference ? TokenCode::Item : TokenCode::Constant,
                          reference ? ValueKind::Null : ValueKind::Char, token.text, begin, length, token.quote});
    } else if (token.function != TokenCode::None) {
        pieces.push_back({token.function, ValueKind::Null, {}, begin, length});
    } else if (token.kind == TokenKind::Integer || token.kind == TokenKind::Real || token.kind == TokenKind::Date) {
        pieces.push_back({TokenCode::Constant, kindOf(token.kind), token.text, begin, length});
    } else {
        // The token belongs to no expression. The caller leaves it unread for the statement around
        // it.
        return false;
    }
    return true;
}

// Looked up anew at each call, so the answer can change while the model grows.
Ref<Object> ExpressionText::objectAt(std::size_t place, const TextContext& context) const {
    return findObject(pieces[place].text, targetsOf(*this, place), context);
}

void readExpression(Reader& reader, ExpressionText& expression) {
    // Switched on before the first peek and off after the last, as it changes how the scanner
    // forms tokens.
    reader.scanner().setInExpression(true);
    expression.given = true;
    expression.pieces.clear();
    const std::uint64_t origin = reader.lastEnd() + 1;  // behind the blank
    expression.line = reader.peek().line;
    while (expression.add(reader.peek(), origin)) reader.take();
    reader.scanner().setInExpression(false);
}

// True for an expression without names, too. Only names are checked, not whether the expression
// makes sense.
bool isKnown(Reader& reader, const ExpressionText& expression) {
    for (std::size_t place = 0; place < expression.pieces.size(); ++place)
        if (expression.pieces[place].code == TokenCode::Item && !expression.objectAt(place, reader.context))
            return false;
    return true;
}

void append(Ref<Calculation> calculation, const Piece& piece, Ref<Object> object) {
    // A name that stands for nothing yet is kept: the file that is saved has it again.
    const bool named = piece.code == TokenCode::Constant || (piece.code == TokenCode::Item && !object);
    // A name that was found goes in as its object without text; constants have nothing but their
    // text.
    const Ref<ExpressionToken> token =
        ExpTokCreate(piece.code, piece.kind, itemOf(object), named ? piece.text : std::string());
    ExpressionToken& fields = edit(token);
    fields.begin = piece.begin;
    fields.length = piece.length;
    CalculationAppend(calculation, token);
}
void appendEnd(Ref<Calculation> calculation) {
    const Ref<ExpressionToken> end = ExpTokCreate(TokenCode::End);
    // The largest position there is, so the end lies behind every piece however long the
    // expression.
    edit(end).begin = std::numeric_limits<std::int32_t>::max();
    CalculationAppend(calculation, end);
}

// Gives no calculation for an expression that was not told or has no pieces. Unknown names are
// logged, and their tokens go in without an object.
Ref<Calculation> makeCalculation(Reader& reader, const ExpressionText& expression) {
    if (!expression.given || expression.pieces.empty()) return {};
    const Ref<Calculation> calculation = CalcCreate();
    for (std::size_t place = 0; place < expression.pieces.size(); ++place) {
        const Piece& piece = expression.pieces[place];
        const bool isName = piece.code == TokenCode::Item;
        const Ref<Object> object = isName ? expression.objectAt(place, reader.context) : Ref<Object>();
        if (isName && !object) reportUnknown(reader, expression, piece.text);
        append(calculation, piece, object);
    }
    appendEnd(calculation);
    // The source text is printed from the finished tokens, not copied from the file, so it shows
    // the words and names as the model has them. Blanks that the printing leaves at the end are
    // cut off.
    std::string text = CalculationGetExpressionText(calculation, expression.owner, {.displayWords = true});
    while (text.ends_with(' ')) text.pop_back();
    setText(edit(calculation).source, text);
    return calculation;
}

// A check that yields Null means failure. The tokens are then searched for the first one marked
// wrong, to name it in the message.
void checkCalculation(Reader& reader, Ref<Calculation> calculation, ObjectType context, const std::string& owner,
                      ValueKind result) {
    if (!calculation || CalculationCheck(calculation, context, result) != ValueKind::Null) return;
    // The kind of a column's value may have changed since its calculation was made.
    const std::uint32_t errors = context == ObjectType::Column ? SyntaxError : SyntaxError | KindError;
    Ref<ExpressionToken> wrong;
    for (Ref<ExpressionToken> token; (token = CalculationNextToken(calculation, token));) {
        // An unresolved name makes errors elsewhere doubtful, so nothing is refused then. This is
        // why the loop goes on after the first wrong token: such a name may still follow.
        if (token->code == TokenCode::Item && !token->item) return;
        if (!wrong && (token->expected & errors) != 0) wrong = token;
    }
    if (!wrong) return;
    // Tokens without text of their own, such as operators, are named by the word for their code.
    const std::string word = wrong->text ? wrong->text.str() : std::string(calc::textOf(wrong->code, true));
    reader.refuse({MessageId::ImportWrongCalculation, owner, word});
}

// ---- Writing

void writeExpression(Writer& writer, Keyword keyword, const ExpressionText& expression) {
    // What is written is the calculation in the model, not the pieces that were read; without one
    // the keyword is left out as well.
    if (!expression.known) return;
    writer.word(keyword);
    writer.verbatim(CalculationGetExpressionText(
        expression.known, expression.owner,
        {.mode = writer.withIds ? PrintMode::WithIds : PrintMode::WithNames, .codes = true}));
}

}  // namespace engine
