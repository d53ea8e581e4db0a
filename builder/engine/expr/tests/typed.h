// Expressions as tests write them: words and signs between blanks, 'texts', 2004-03-05, and "names" of objects.
#pragma once

#include <cctype>
#include <map>

#include "builder/engine/expr/calculation.h"

namespace engine::typed {

// Numbers, texts, dates, a column that says nothing of its kind; categories, a set and a level.
inline const std::map<std::string, ValueKind, std::less<>> Names{
    {"n", ValueKind::Number},        {"m", ValueKind::Number},    {"t", ValueKind::Char},
    {"u", ValueKind::Char},          {"d", ValueKind::Date},      {"e", ValueKind::Date},
    {"x", ValueKind::Null},          {"A", ValueKind::Category},  {"B", ValueKind::Category},
    {"Set", ValueKind::CategorySet}, {"Region", ValueKind::Level}};

// Tries the signs first, then quoted words, digits, the Names above and last the words of the
// expression language. A word needs at least one character, since word[0] is read; tokens() passes
// no shorter one.
inline PlainToken tokenOf(std::string_view word) {
    using enum TokenCode;
    static const std::map<std::string_view, TokenCode> signs{
        {"+", Plus},          {"-", Minus}, {"*", Times},      {"/", Divide},    {"^", Power},
        {"(", Open},          {")", Close}, {",", Comma},      {"=", Equal},     {">", Greater},
        {">=", GreaterEqual}, {"<", Less},  {"<=", LessEqual}, {"<>", NotEqual}, {"!=", Unequal}};
    if (const auto sign = signs.find(word); sign != signs.end()) return {sign->second};
    if (word[0] == '\'' || word[0] == '"') {
        std::string text(word.substr(1, word.size() - 2));
        // Makes a doubled quote a single one: in O''Neil the first quote is found at 1 and erased,
        // and ++at steps over the one that stays, so that it is not erased too.
        for (std::size_t at = 0; (at = text.find(word[0], at)) != text.npos; ++at) text.erase(at, 1);
        if (word[0] == '\'') return {Constant, ValueKind::Char, text};
        const auto name = Names.find(text);
        return {Item, name == Names.end() ? ValueKind::Null : name->second, text};
    }
    // A hyphen makes it a date: 2004-03-05 is one, 1.5 is a number.
    if (std::isdigit(static_cast<unsigned char>(word[0])))
        return {Constant, word.find('-') == word.npos ? ValueKind::Number : ValueKind::Date, std::string(word)};
    if (const auto name = Names.find(word); name != Names.end()) return {Item, name->second, name->first};
    const TokenCode known = calc::ExprTokenLookup(word);
    // A word that is in neither table becomes an item of kind Null, as an object whose kind is not
    // known.
    return known == None ? PlainToken{Item, ValueKind::Null, std::string(word)} : PlainToken{known};
}

inline std::vector<PlainToken> tokens(std::string_view text) {
    std::vector<PlainToken> tokens;
    for (std::size_t at = 0; at < text.size();) {
        if (text[at] == ' ') {
            ++at;
            continue;
        }
        std::size_t end = at + 1;
        if (text[at] == '\'' || text[at] == '"') {
            // A doubled quote belongs to the text, so the scan steps over both. Behind the last
            // character substr() gives an empty view, which equals no quote, and the loop ends.
            while (end < text.size() && (text[end] != text[at] || text.substr(end + 1, 1) == text.substr(at, 1)))
                end += text[end] == text[at] ? 2 : 1;
            ++end;
        } else {
            // Only a blank ends such a word: "(n" would be one word, not a parenthesis and a name.
            end = std::min(text.find(' ', at), text.size());
        }
        tokens.push_back(tokenOf(text.substr(at, end - at)));
        at = end;
    }
    // End is a token with a place of its own, so that a test can name an error at the end: in "(
    // n" it is the third.
    tokens.push_back({TokenCode::End});
    return tokens;
}

// The same as a calculation of the model, with places in the text. `objects` tells what a name stands for.
inline Ref<Calculation> calculation(std::string_view text,
                                    const std::function<Ref<Object>(std::string_view)>& objects) {
    const Ref<Calculation> calculation = CalcCreate(text);
    std::int32_t begin = 0;
    for (const PlainToken& plain : tokens(text)) {
        const Ref<Item> item = plain.code == TokenCode::Item ? Ref<Item>(itemOf(objects(plain.text))) : Ref<Item>();
        const Ref<ExpressionToken> token =
            ExpTokCreate(plain.code, plain.kind, item, plain.code == TokenCode::Constant ? plain.text : "");
        // Places count tokens, not characters: "n + m" gets 0, 1 and 2, and its End token 3.
        edit(token).begin = begin++;
        edit(token).length = 1;
        CalculationAppend(calculation, token);
    }
    return calculation;
}

}  // namespace engine::typed
