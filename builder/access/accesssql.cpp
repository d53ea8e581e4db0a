#include "builder/access/accesssql.h"

#include <algorithm>
#include <charconv>
#include <chrono>
#include <cmath>

#include "platform/text/text.h"

namespace tables {
namespace {

constexpr std::int64_t DaysTo1970 = 25569;

// ---- Expressions

enum class TokenKind : std::uint8_t { Blank, Word, Name, Text, Date, Number, Sign };
struct Token {
    TokenKind kind;
    std::string_view text;
};

bool isWordByte(char byte) {
    return std::isalnum(static_cast<unsigned char>(byte)) || byte == '_' || static_cast<unsigned char>(byte) >= 0x80;
}

class Scanner {
  public:
    explicit Scanner(std::string_view text) : rest_(text) {}
    bool atEnd() const { return rest_.empty(); }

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
        while (at < rest_.size() && (rest_[at] != end || (at + 1 < rest_.size() && rest_[at + 1] == end && end != '#')))
            at += rest_[at] == end ? 2 : 1;
        return take(kind, std::min(at + 1, rest_.size()));
    }
    std::string_view rest_;
};

std::string dateNumber(std::string_view token) {
    int numbers[3] = {};
    std::size_t count = 0;
    bool yearFirst = false;
    for (std::size_t at = 1; at < token.size() && count < 3;) {
        const auto [end, error] = std::from_chars(token.begin() + at, token.end(), numbers[count]);
        if (error == std::errc{}) {
            if (count == 0) yearFirst = end - (token.begin() + at) == 4;
            ++count;
        }
        at = static_cast<std::size_t>(end - token.begin()) + 1;
    }
    const Date date =
        yearFirst ? dateOf(numbers[0], numbers[1], numbers[2]) : dateOf(numbers[2], numbers[0], numbers[1]);
    return count == 3 && date.isValid ? std::to_string(dayOf(date)) : "\"not a date: " + std::string(token) + "\"";
}

// Joins texts with &, which binds less than arithmetic and more than comparisons: its operands are what stands between
// two of them, or between one and the end of the comparison's side.
class Translator {
  public:
    explicit Translator(std::string_view text) : scanner_(text) {}

    std::string level() {
        std::string done;
        std::vector<std::string> operands(1);
        const auto endSide = [&] {
            if (operands.size() == 1) {
                done += operands[0];
            } else {
                done += " (";
                for (std::size_t i = 0; i < operands.size(); ++i)
                    done += (i ? "||TextOf(" : "TextOf(") + operands[i] + ")";
                done += ") ";
            }
            operands.assign(1, {});
        };
        while (!scanner_.atEnd()) {
            const Token token = scanner_.next();
            if (token.text == "(") {
                operands.back() += "(" + level() + ")";
            } else if (token.text == ")") {
                break;
            } else if (token.text == "&") {
                operands.emplace_back();
            } else if (endsSide(token)) {
                endSide();
                done += written(token);
            } else {
                operands.back() += written(token);
            }
        }
        endSide();
        return done;
    }

  private:
    static bool endsSide(const Token& token) {
        constexpr std::string_view Words[] = {"AND",    "OR",   "NOT",   "LIKE",     "IN",  "BETWEEN", "IS",    "AS",
                                              "SELECT", "FROM", "WHERE", "GROUP",    "BY",  "HAVING",  "ORDER", "UNION",
                                              "ALL",    "ON",   "JOIN",  "DISTINCT", "ASC", "DESC"};
        if (token.kind == TokenKind::Sign)
            return std::string_view(",=<>;").find(token.text[0]) != std::string_view::npos;
        return token.kind == TokenKind::Word && std::ranges::any_of(Words, [&token](std::string_view word) {
                   return platform::equalIgnoringCase(word, token.text);
               });
    }
    static std::string written(const Token& token) {
        if (token.kind == TokenKind::Date) return dateNumber(token.text);
        if (token.kind == TokenKind::Text && token.text[0] == '"') return textLiteral(token.text);
        if (token.text == "!") return ".";
        if (token.text == "/") return "*1.0/";
        if (token.text == ";") return " ";
        constexpr std::pair<std::string_view, std::string_view> Words[] = {
            {"True", "-1"}, {"False", "0"}, {"Mod", "%"}, {"DistinctRow", " "}};
        for (const auto& [word, sql] : Words)
            if (token.kind == TokenKind::Word && platform::equalIgnoringCase(word, token.text)) return std::string(sql);
        return std::string(token.text);
    }
    static std::string textLiteral(std::string_view token) {
        std::string text = "'";
        for (std::size_t at = 1; at + 1 < token.size(); ++at) {
            text += token[at];
            if (token[at] == '\'') text += '\'';
            if (token[at] == '"') ++at;  // it stands there twice
        }
        return text + "'";
    }

    Scanner scanner_;
};

// ---- Statements

enum Part {
    TypePart = 1,
    ParameterPart,
    OptionsPart,
    SourcePart = 5,
    ColumnPart,
    JoinPart,
    WherePart,
    GroupPart,
    HavingPart,
    OrderPart
};
enum QueryType { Select = 1, Crosstab = 6, DataDefinition, PassThrough, Union };
enum Option { AllColumns = 1, Distinct = 2, DistinctRow = 8, Top = 16, Percent = 32 };

std::string named(const std::string& name) {
    return "[" + name + "]";
}

class StatementBuilder {
  public:
    explicit StatementBuilder(const std::vector<QueryRow>& rows) : rows_(rows) {}

    Result<SelectStatement> build() {
        const QueryRow* const type = first(TypePart);
        const int kind = type ? type->flag : Select;
        if (first(ParameterPart)) return platform::fail(std::string("The query asks for parameters."));
        if (kind == Union) return unionOf();
        if (kind == Crosstab) return platform::fail(std::string("Cross-tab queries can't be read."));
        if (kind != Select)
            return platform::fail(std::string("The query changes data; only those that select can be read."));
        return select();
    }

  private:
    const QueryRow* first(int part) const {
        const auto row = std::ranges::find(rows_, part, &QueryRow::part);
        return row == rows_.end() ? nullptr : &*row;
    }
    // All rows of a part, one after the other.
    template <class Write>
    std::string all(int part, std::string_view begin, std::string_view between, Write write) const {
        std::string text;
        for (const QueryRow& row : rows_)
            if (row.part == part) text.append(text.empty() ? begin : between).append(write(row));
        return text;
    }

    Result<SelectStatement> unionOf() const {
        const QueryRow* const options = first(OptionsPart);
        const bool dropsEqual = options && (options->flag & Distinct);
        return SelectStatement{all(SourcePart, "", dropsEqual ? " UNION " : " UNION ALL ",
                                   [](const QueryRow& row) { return translate(row.expression); })};
    }

    Result<SelectStatement> select() const {
        const QueryRow* const options = first(OptionsPart);
        const int flags = options ? options->flag : 0;
        if (flags & Percent) return platform::fail(std::string("Queries for a percentage of rows can't be read."));
        SelectStatement statement;
        if (flags & Top)
            std::from_chars(options->name1.data(), options->name1.data() + options->name1.size(), statement.top);

        const auto expression = [](const QueryRow& row) { return translate(row.expression); };
        std::string columns = all(ColumnPart, "", ", ", [&](const QueryRow& row) {
            return translate(row.expression) + (row.name1.empty() ? std::string() : " AS " + named(row.name1));
        });
        if ((flags & AllColumns) || columns.empty()) columns += columns.empty() ? "*" : ", *";
        const std::string order = all(OrderPart, " ORDER BY ", ", ", [&](const QueryRow& row) {
            return translate(row.expression) + (row.name1.starts_with('D') ? " DESC" : "");
        });
        if (statement.top) {
            columns += all(OrderPart, ", ", ", ", expression);
            statement.orderColumns = static_cast<std::size_t>(std::ranges::count(rows_, OrderPart, &QueryRow::part));
        }
        statement.sql = std::string("SELECT ") + (flags & (Distinct | DistinctRow) ? "DISTINCT " : "") + columns +
                        from() + all(WherePart, " WHERE ", " AND ", expression) +
                        all(GroupPart, " GROUP BY ", ", ", expression) +
                        all(HavingPart, " HAVING ", " AND ", expression) + order;
        return statement;
    }

    // Tables are joined one after the other; those that no join names stand beside them.
    std::string from() const {
        struct Source {
            std::string name, text;
            bool isUsed = false;
        };
        std::vector<Source> sources;
        for (const QueryRow& row : rows_)
            if (row.part == SourcePart) {
                const std::string& name = row.name2.empty() ? row.name1 : row.name2;
                const std::string table =
                    row.expression.empty() ? named(row.name1) : "(" + translate(row.expression) + ")";
                sources.push_back({name, row.name2.empty() ? table : table + " AS " + named(row.name2)});
            }
        const auto find = [&sources](const std::string& name) -> Source* {
            const auto source = std::ranges::find_if(
                sources, [&name](const Source& one) { return platform::equalIgnoringCase(one.name, name); });
            return source == sources.end() ? nullptr : &*source;
        };

        std::vector<const QueryRow*> joins;
        for (const QueryRow& row : rows_)
            if (row.part == JoinPart) joins.push_back(&row);
        std::string text;
        while (!joins.empty()) {
            // One that goes on from what is joined already, else the first.
            auto next = std::ranges::find_if(joins, [&](const QueryRow* join) {
                return (find(join->name1) && find(join->name1)->isUsed) ||
                       (find(join->name2) && find(join->name2)->isUsed);
            });
            if (next == joins.end()) next = joins.begin();
            const QueryRow join = **next;
            // Further conditions between the same two.
            std::string condition;
            std::erase_if(joins, [&](const QueryRow* other) {
                const bool same = other->name1 == join.name1 && other->name2 == join.name2;
                if (same) condition += (condition.empty() ? "(" : " AND (") + translate(other->expression) + ")";
                return same;
            });
            Source *left = find(join.name1), *right = find(join.name2);
            if (!left || !right) continue;
            constexpr const char* Kinds[] = {" INNER JOIN ", " LEFT JOIN ", " RIGHT JOIN "};
            int kind = std::clamp(join.flag, 1, 3) - 1;
            if (right->isUsed && !left->isUsed) {
                std::swap(left, right);
                kind = kind == 0 ? 0 : 3 - kind;
            }
            if (!left->isUsed) text += (text.empty() ? "" : ", ") + left->text;
            text += Kinds[kind] + right->text + " ON " + condition;
            left->isUsed = right->isUsed = true;
        }
        for (const Source& source : sources)
            if (!source.isUsed) text += (text.empty() ? "" : ", ") + source.text;
        return text.empty() ? text : " FROM " + text;
    }

    const std::vector<QueryRow>& rows_;
};

}  // namespace

std::int64_t dayOf(const Date& date) {
    const std::chrono::year_month_day day{std::chrono::year(date.number / 10000),
                                          std::chrono::month(static_cast<unsigned>(date.number / 100 % 100)),
                                          std::chrono::day(static_cast<unsigned>(date.number % 100))};
    return std::chrono::sys_days(day).time_since_epoch().count() + DaysTo1970;
}

Date dateOfAccess(double day) {
    return std::fabs(day) < 1e7 ? dateOfDay(static_cast<std::int64_t>(std::floor(day)) - DaysTo1970) : Date{0, false};
}

std::string translate(std::string_view accessSql) {
    return Translator(accessSql).level();
}

Result<SelectStatement> selectOf(const std::vector<QueryRow>& rows) {
    return StatementBuilder(rows).build();
}

}  // namespace tables
