/*
 * Rewrites Access SQL as SQLite SQL in one pass from left to right, without a syntax tree. Scanner
 * cuts the text into tokens, and Translator::level goes through them, calling itself for what lies
 * in parentheses. What stands between commas, comparisons and keywords is gathered in a Side,
 * which turns + and & into function calls according to how they bind. split uses the same Scanner,
 * so quotes and brackets hide a sign from it just as they do from the translation.
 */
#include "builder/access/accessexpression.h"

#include <algorithm>
#include <utility>

#include "builder/access/accessdates.h"
#include "builder/access/accessfunctions.h"
#include "platform/text/text.h"

namespace tables {
namespace {

enum class TokenKind : std::uint8_t { Blank, Word, Name, Text, Date, Number, Sign };
// The text includes its quotes, brackets or # signs. It is a view into the scanned text, which has
// to outlive the token.
struct Token {
    TokenKind kind;
    std::string_view text;
};

// $ belongs to names such as Left$, and bytes from 0x80 keep words with letters outside ASCII in
// one piece. The casts are needed because isalnum is undefined for negative values.
bool isWordByte(char byte) {
    return std::isalnum(static_cast<unsigned char>(byte)) || byte == '_' || byte == '$' ||
           static_cast<unsigned char>(byte) >= 0x80;
}

class Scanner {
  public:
    explicit Scanner(std::string_view text) : rest_(text) {}
    bool atEnd() const { return rest_.empty(); }
    // Whether parentheses open next.
    bool opens() const {
        // Just looks ahead; call takes the blanks and the parenthesis itself.
        const std::size_t at = rest_.find_first_not_of(" \t\r\n");
        return at != rest_.npos && rest_[at] == '(';
    }

    // Mustn't be called at the end, as it reads the first byte unchecked. Signs come one at a
    // time, so <= is two tokens and 1.5 is three; they join up again because level writes them out
    // in order.
    Token next() {
        const char first = rest_[0];
        if (std::isspace(static_cast<unsigned char>(first))) return take(TokenKind::Blank, 1);
        if (first == '"' || first == '\'') return takeQuoted(TokenKind::Text, first);
        if (first == '[') return takeQuoted(TokenKind::Name, ']');
        if (first == '#') return takeQuoted(TokenKind::Date, '#');
        std::size_t length = 1;
        while (length < rest_.size() && isWordByte(first) && (isWordByte(rest_[length]))) ++length;
        const bool isNumber = std::isdigit(static_cast<unsigned char>(first));
        return take(isNumber ? TokenKind::Number : isWordByte(first) ? TokenKind::Word : TokenKind::Sign, length);
    }

  private:
    Token take(TokenKind kind, std::size_t length) {
        const Token token{kind, rest_.substr(0, length)};
        rest_.remove_prefix(length);
        return token;
    }
    // A closing character that is written twice belongs to the text.
    Token takeQuoted(TokenKind kind, char end) {
        std::size_t at = 1;
        // A # has no doubled form, so the next one ends the date. For the others a doubled one is
        // stepped over by two, which makes "a""b" a single token. Without a closing character the
        // token runs to the end.
        while (at < rest_.size() && (rest_[at] != end || (at + 1 < rest_.size() && rest_[at + 1] == end && end != '#')))
            at += rest_[at] == end ? 2 : 1;
        return take(kind, std::min(at + 1, rest_.size()));
    }
    std::string_view rest_;
};

std::string dateNumber(std::string_view token) {
    // The # in front is cut off; the one behind doesn't matter, as dateIn stops after three
    // numbers. #12/24/2003# becomes 37979.
    const Date date = dateIn(token.substr(1));
    return date.isValid ? std::to_string(dayOf(date)) : "\"not a date: " + std::string(token) + "\"";
}

// One side of a comparison, or an argument. "&" joins texts and binds less than + and -, which bind less than all else.
class Side {
  public:
    void add(std::string_view text, bool isOperator) {
        term_ += text;
        // Blanks leave hasOperand_ as it was. After an operator it is false, so the minus in a *
        // -b is taken for a sign and not for a subtraction.
        if (text.find_first_not_of(" \t\r\n") != text.npos) hasOperand_ = !isOperator;
    }
    bool hasOperand() const { return hasOperand_; }
    // Moves the term into the sum with the sign that stood before it, and keeps the given sign for
    // the next one. a - b + c grows from "a" to "a - b" and then to a Plus call with "a - b" and
    // "c", so it groups from the left.
    void endTerm(char sign) {
        if (sign_ == '+')
            sum_ = FunctionPrefix + "Plus(" + sum_ + "," + term_ + ")";
        else
            sum_ += (sign_ == '-' ? " - " : "") + term_;
        term_.clear();
        sign_ = sign;
        hasOperand_ = false;
    }
    // The finished sum becomes the argument of one TextOf call, so "a" & 1 + 2 joins the text a
    // with the text of the whole sum.
    void endText() {
        endTerm(0);
        texts_ += (texts_.empty() ? "" : "||") + FunctionPrefix + "TextOf(" + std::exchange(sum_, {}) + ")";
    }
    std::string take() {
        if (texts_.empty())
            endTerm(0);
        else
            endText();
        // The source's own blanks are inside the TextOf calls by now, so new ones keep the join
        // apart from keywords next to it.
        const std::string text = texts_.empty() ? sum_ : " (" + texts_ + ") ";
        *this = {};
        return text;
    }

  private:
    std::string texts_, sum_, term_;
    char sign_ = 0;  // before the term
    bool hasOperand_ = false;
};

class Translator {
  public:
    // `filter` goes behind every function that sums up rows.
    Translator(std::string_view text, std::string_view filter) : scanner_(text), filter_(filter) {}

    // Translates up to the parenthesis that closes this level, or to the end. That parenthesis is
    // taken but not written, so callers write both. The order of the tests matters: keywords come
    // before calls, or IN (...) and AND (...) would be taken for functions.
    std::string level() {
        std::string done;
        Side side;
        bool isMember = false;  // what comes next is a table's column
        while (!scanner_.atEnd()) {
            const Token token = scanner_.next();
            // Behind "." or "!" a word is a column even if it reads like a constant, so t.No stays
            // as it is.
            const std::string_view constant = std::exchange(isMember, token.text == "." || token.text == "!")
                                                  ? std::string_view()
                                                  : constantOf(token, side.hasOperand());
            if (!constant.empty()) {
                side.add(constant, false);
                continue;
            }
            if (token.text == ")") break;
            if (token.text == "(")
                side.add("(" + level() + ")", false);
            else if (token.text == "&")
                side.endText();
            else if ((token.text == "+" || token.text == "-") && side.hasOperand())
                side.endTerm(token.text[0]);
            else if (endsSide(token))
                done += side.take() + written(token);
            else if (token.kind == TokenKind::Word && scanner_.opens())
                side.add(call(token.text), false);
            else
                side.add(written(token), isOperator(token));
        }
        return done + side.take();
    }

  private:
    std::string call(std::string_view name) {
        // Relies on opens() having been true, so that a parenthesis is sure to come; the loop
        // drops the blanks before it.
        while (scanner_.next().text != "(") {
        }
        if (name.ends_with('$')) name.remove_suffix(1);  // Left$ is Left
        // These five keep their names, while other functions get FunctionPrefix. The filter goes
        // to both sorts of summing functions, right behind the closing parenthesis.
        const bool isCommon = isOneOf(name, {"Sum", "Avg", "Min", "Max", "Count"});
        const bool sumsUp = isCommon || isOneOf(name, {"First", "Last", "Var", "VarP", "StDev", "StDevP"});
        return (isCommon ? "" : FunctionPrefix) + std::string(name) + "(" + level() + ")" +
               std::string(sumsUp ? filter_ : "");
    }
    static bool isOperator(const Token& token) {
        return (token.kind == TokenKind::Sign &&
                std::string_view("*/\\^").find(token.text[0]) != std::string_view::npos) ||
               (token.kind == TokenKind::Word && isOneOf(token.text, {"Mod"}));
    }
    static bool endsSide(const Token& token) {
        if (token.kind == TokenKind::Sign)
            return std::string_view(",=<>;").find(token.text[0]) != std::string_view::npos;
        // Bare words alone count as keywords: [Order] is a Name and stays part of its side.
        return token.kind == TokenKind::Word &&
               isOneOf(token.text, {"AND",    "OR",   "NOT",   "LIKE",     "IN",  "BETWEEN", "IS",    "AS",
                                    "SELECT", "FROM", "WHERE", "GROUP",    "BY",  "HAVING",  "ORDER", "UNION",
                                    "ALL",    "ON",   "JOIN",  "DISTINCT", "ASC", "DESC",    "EXISTS"});
    }
    // "On" is a value where one can stand, and else belongs to a join.
    static std::string_view constantOf(const Token& token, bool hasOperand) {
        if (token.kind != TokenKind::Word) return {};
        // In JOIN t ON the t is already an operand, so ON is left to endsSide. In x = On the side
        // is still empty, and the word becomes -1.
        if (isOneOf(token.text, {"True", "Yes"}) || (!hasOperand && isOneOf(token.text, {"On"}))) return "-1";
        return isOneOf(token.text, {"False", "No", "Off"}) ? "0" : "";
    }
    static std::string written(const Token& token) {
        if (token.kind == TokenKind::Date) return dateNumber(token.text);
        // Texts in single quotes are already written as SQL wants them and pass unchanged.
        if (token.kind == TokenKind::Text && token.text[0] == '"') return textLiteral(token.text);
        if (token.text == "!") return ".";
        // SQLite drops the fraction when it divides two integers: 1/2 would be 0, but 1*1.0/2 is
        // 0.5.
        if (token.text == "/") return "*1.0/";
        if (token.text == ";") return " ";
        constexpr std::pair<std::string_view, std::string_view> Words[] = {{"Mod", "%"}, {"DistinctRow", " "}};
        for (const auto& [word, sql] : Words)
            if (token.kind == TokenKind::Word && platform::equalIgnoringCase(word, token.text)) return std::string(sql);
        return std::string(token.text);
    }
    static std::string textLiteral(std::string_view token) {
        std::string text;
        // Leaves out the outer quotes and makes one of each doubled pair, so "say ""hi""" becomes
        // 'say "hi"'.
        for (std::size_t at = 1; at + 1 < token.size(); ++at) {
            text += token[at];
            if (token[at] == '"') ++at;  // it stands there twice
        }
        return quoted(text);
    }

    Scanner scanner_;
    std::string_view filter_;
};

}  // namespace

std::string quoted(std::string_view text) {
    std::string sql = "'";
    // A single quote within the text is doubled, or it would end the literal: it's becomes
    // 'it''s'.
    for (const char byte : text) sql.append(byte == '\'' ? 2 : 1, byte);
    return sql + "'";
}

bool isOneOf(std::string_view word, std::initializer_list<std::string_view> words) {
    return std::ranges::any_of(words, [word](std::string_view one) { return platform::equalIgnoringCase(one, word); });
}

std::string translate(std::string_view accessSql, std::string_view filter) {
    return Translator(accessSql, filter).level();
}

// The sign has to be one whole token: a single character or a word such as AND, in whatever case.
// Splitting a, f(b, c), "x,y" at the comma gives three parts, as one comma lies at depth 1 and
// another inside a quoted token. The parts are untrimmed views into the text; an empty text gives
// one empty part.
std::vector<std::string_view> split(std::string_view text, std::string_view sign) {
    std::vector<std::string_view> parts;
    int depth = 0;
    std::size_t start = 0, at = 0;
    for (Scanner scanner(text); !scanner.atEnd();) {
        const Token token = scanner.next();
        at += token.text.size();
        if (token.text == "(") ++depth;
        if (token.text == ")") --depth;
        if (depth != 0 || !platform::equalIgnoringCase(token.text, sign)) continue;
        // at already lies behind the sign, so the sign's length is taken off again.
        parts.push_back(text.substr(start, at - token.text.size() - start));
        start = at;
    }
    parts.push_back(text.substr(start));
    return parts;
}

std::string_view inParentheses(std::string_view text) {
    text = platform::trim(text);
    // Reaches from the first parenthesis to the last character, so inner ones stay: Sum(f(x))
    // gives f(x).
    const std::size_t open = text.find('(');
    return open != text.npos && text.ends_with(')') ? text.substr(open + 1, text.size() - open - 2)
                                                    : std::string_view();
}

}  // namespace tables
