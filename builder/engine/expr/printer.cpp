/*
 * Builds the text by appending one part per call, each with a blank behind it, so the result ends
 * in a blank too. Constants and names are quoted on the way.
 */
#include "builder/engine/expr/printer.h"

namespace engine {
namespace {

std::string quoted(std::string_view text, char quote) {
    std::string result(1, quote);
    for (const char c : text) {
        // A quote inside is doubled: a"b becomes "a""b".
        if (c == quote) result += c;
        result += c;
    }
    return result += quote;
}

}  // namespace

void ExpressionPrinter::put(std::string_view part) {
    if (settings_.print) text.append(part).append(" ");
}

void ExpressionPrinter::wrapInIsnull(std::size_t begin) {
    text.insert(begin, "isnull ( ");
    put(")");
}

void ExpressionPrinter::print(const PlainToken& token, bool insideWord) {
    if (!settings_.print) return;
    if (token.code == TokenCode::Constant) {
        const bool bare = token.kind == ValueKind::Number || token.kind == ValueKind::Date;
        put(bare ? token.text : quoted(token.text, '\''));
    } else if (token.code == TokenCode::Item) {
        const bool plain = isForCubes() || settings_.mode == PrintMode::Plain;
        // Behind a written "level (" the name must stand alone, or the word would appear twice.
        const bool asLevel = plain && token.kind == ValueKind::Level && !insideWord;
        if (asLevel) {
            put(calc::textOf(TokenCode::Level, true));
            put("(");
        }
        put(quoted(token.text, '"'));
        if (asLevel) put(")");
    } else {
        // Cubes get NotEqual for Unequal, and display words are never used for them.
        const TokenCode shown = isForCubes() && token.code == TokenCode::Unequal ? TokenCode::NotEqual : token.code;
        put(calc::textOf(shown, settings_.displayWords && !isForCubes()));
    }
}

}  // namespace engine
