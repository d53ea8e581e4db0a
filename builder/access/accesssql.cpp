#include "builder/access/accesssql.h"

#include <algorithm>
#include <charconv>
#include <chrono>
#include <cmath>
#include <utility>

#include "builder/access/accessfunctions.h"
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
    return std::isalnum(static_cast<unsigned char>(byte)) || byte == '_' || byte == '$' ||
           static_cast<unsigned char>(byte) >= 0x80;
}

class Scanner {
  public:
    explicit Scanner(std::string_view text) : rest_(text) {}
    bool atEnd() const { return rest_.empty(); }
    // Whether parentheses open next.
    bool opens() const {
        const std::size_t at = rest_.find_first_not_of(" \t\r\n");
        return at != rest_.npos && rest_[at] == '(';
    }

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

std::string quoted(std::string_view text) {
    std::string sql = "'";
    for (const char byte : text) sql.append(byte == '\'' ? 2 : 1, byte);
    return sql + "'";
}

std::string dateNumber(std::string_view token) {
    const Date date = dateIn(token.substr(1));
    return date.isValid ? std::to_string(dayOf(date)) : "\"not a date: " + std::string(token) + "\"";
}

bool isOneOf(std::string_view word, std::initializer_list<std::string_view> words) {
    return std::ranges::any_of(words, [word](std::string_view one) { return platform::equalIgnoringCase(one, word); });
}

// One side of a comparison, or an argument. "&" joins texts and binds less than + and -, which bind less than all else.
class Side {
  public:
    void add(std::string_view text, bool isOperator) {
        term_ += text;
        if (text.find_first_not_of(" \t\r\n") != text.npos) hasOperand_ = !isOperator;
    }
    bool hasOperand() const { return hasOperand_; }
    void endTerm(char sign) {
        if (sign_ == '+')
            sum_ = FunctionPrefix + "Plus(" + sum_ + "," + term_ + ")";
        else
            sum_ += (sign_ == '-' ? " - " : "") + term_;
        term_.clear();
        sign_ = sign;
        hasOperand_ = false;
    }
    void endText() {
        endTerm(0);
        texts_ += (texts_.empty() ? "" : "||") + FunctionPrefix + "TextOf(" + std::exchange(sum_, {}) + ")";
    }
    std::string take() {
        if (texts_.empty())
            endTerm(0);
        else
            endText();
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

    std::string level() {
        std::string done;
        Side side;
        bool isMember = false;  // what comes next is a table's column
        while (!scanner_.atEnd()) {
            const Token token = scanner_.next();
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
        while (scanner_.next().text != "(") {
        }
        if (name.ends_with('$')) name.remove_suffix(1);  // Left$ is Left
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
        return token.kind == TokenKind::Word &&
               isOneOf(token.text, {"AND",    "OR",   "NOT",   "LIKE",     "IN",  "BETWEEN", "IS",    "AS",
                                    "SELECT", "FROM", "WHERE", "GROUP",    "BY",  "HAVING",  "ORDER", "UNION",
                                    "ALL",    "ON",   "JOIN",  "DISTINCT", "ASC", "DESC",    "EXISTS"});
    }
    // "On" is a value where one can stand, and else belongs to a join.
    static std::string_view constantOf(const Token& token, bool hasOperand) {
        if (token.kind != TokenKind::Word) return {};
        if (isOneOf(token.text, {"True", "Yes"}) || (!hasOperand && isOneOf(token.text, {"On"}))) return "-1";
        return isOneOf(token.text, {"False", "No", "Off"}) ? "0" : "";
    }
    static std::string written(const Token& token) {
        if (token.kind == TokenKind::Date) return dateNumber(token.text);
        if (token.kind == TokenKind::Text && token.text[0] == '"') return textLiteral(token.text);
        if (token.text == "!") return ".";
        if (token.text == "/") return "*1.0/";
        if (token.text == ";") return " ";
        constexpr std::pair<std::string_view, std::string_view> Words[] = {{"Mod", "%"}, {"DistinctRow", " "}};
        for (const auto& [word, sql] : Words)
            if (token.kind == TokenKind::Word && platform::equalIgnoringCase(word, token.text)) return std::string(sql);
        return std::string(token.text);
    }
    static std::string textLiteral(std::string_view token) {
        std::string text;
        for (std::size_t at = 1; at + 1 < token.size(); ++at) {
            text += token[at];
            if (token[at] == '"') ++at;  // it stands there twice
        }
        return quoted(text);
    }

    Scanner scanner_;
    std::string_view filter_;
};

// Splits at a sign outside parentheses, as often as it stands there.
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
        parts.push_back(text.substr(start, at - token.text.size() - start));
        start = at;
    }
    parts.push_back(text.substr(start));
    return parts;
}

// What lies in the parentheses that end an expression; empty when it ends in none.
std::string_view inParentheses(std::string_view text) {
    text = platform::trim(text);
    const std::size_t open = text.find('(');
    return open != text.npos && text.ends_with(')') ? text.substr(open + 1, text.size() - open - 2)
                                                    : std::string_view();
}

constexpr std::string_view AnyDate = "(SELECT aDate FROM AccessSample)";

struct Term {
    std::string sql;
    int sign;
};

// The parts of a sum, each as a plain column if one is of the same kind.
void addTerms(std::string_view expression, int sign, std::vector<Term>& terms);

void addTerm(std::string_view term, int sign, std::vector<Term>& terms) {
    term = platform::trim(term);
    const std::string_view name = platform::trim(term.substr(0, term.find('('))), inner = inParentheses(term);
    const bool isCall = !inner.empty() && split(term, ")").size() == 2;
    const std::vector<std::string_view> arguments = isCall ? split(inner, ",") : std::vector<std::string_view>();
    const bool isDate =
        term.starts_with('#') || isOneOf(name, {"Date", "Now", "CDate", "DateValue", "DateSerial", "DateAdd"});
    if (isDate)
        terms.push_back({std::string(AnyDate), sign});
    else if (isCall && isOneOf(name, {"", "Min", "Max", "First", "Last", "Nz"}))
        addTerms(arguments[0], sign, terms);
    else if (isCall && isOneOf(name, {"IIf", "Switch", "Choose"}) && arguments.size() > 1)
        addTerms(arguments[isOneOf(platform::trim(arguments[1]), {"Null"}) ? arguments.size() - 1 : 1], sign, terms);
    else
        terms.push_back({translate(term), sign});
}

void addTerms(std::string_view expression, int sign, std::vector<Term>& terms) {
    for (const std::string_view sum : split(expression, "+")) {
        int own = sign;
        for (const std::string_view term : split(sum, "-")) {
            if (!platform::trim(term).empty()) addTerm(term, own, terms);
            own = -sign;
        }
    }
}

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
enum CrosstabColumn { ColumnHeading = 1, RowHeading };  // flags; that of the value is 0
enum Option { AllColumns = 1, Distinct = 2, DistinctRow = 8, Top = 16, Percent = 32 };

std::string named(const std::string& name) {
    return "[" + name + "]";
}

class StatementBuilder {
  public:
    StatementBuilder(std::vector<QueryRow> rows, const ValuesOf& valuesOf)
        : rows_(std::move(rows)), valuesOf_(valuesOf) {}

    Result<SelectStatement> build() {
        const QueryRow* const type = first(TypePart);
        const int kind = type ? type->flag : Select;
        if (first(ParameterPart)) return platform::fail(std::string("The query asks for parameters."));
        if (kind == Union) return unionOf();
        if (kind != Select && kind != Crosstab)
            return platform::fail(std::string("The query changes data; only those that select can be read."));
        if (kind == Crosstab)
            if (const auto made = spreadColumns(); !made) return platform::fail(made.error());
        for (const QueryRow& row : rows_)
            if (row.part == ColumnPart) addColumn(row.expression, row.name1);
        columns_.insert(columns_.end(), spread_.begin(), spread_.end());
        return select();
    }

  private:
    struct Column {
        std::string sql;
        std::vector<Term> terms;
    };
    static std::vector<Term> termsOf(std::string_view expression) {
        std::vector<Term> terms;
        addTerms(expression, 1, terms);
        return terms;
    }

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
    std::string all(int part, std::string_view begin, std::string_view between) const {
        return all(part, begin, between, [](const QueryRow& row) { return translate(row.expression); });
    }

    Result<SelectStatement> unionOf() const {
        const QueryRow* const options = first(OptionsPart);
        const bool dropsEqual = options && (options->flag & Distinct);
        return SelectStatement{all(SourcePart, "", dropsEqual ? " UNION " : " UNION ALL ")};
    }

    void addColumn(const std::string& expression, const std::string& name) {
        columns_.push_back(
            {translate(expression) + (name.empty() ? std::string() : " AS " + named(name)), termsOf(expression)});
    }

    // A cross-tab has a column for each value of its heading, named after it. Takes the rows of value and heading away.
    Result<bool> spreadColumns() {
        QueryRow heading, value;
        for (const QueryRow& row : rows_)
            if (row.part == ColumnPart && row.flag != RowHeading) (row.flag == ColumnHeading ? heading : value) = row;
        std::erase_if(rows_, [](const QueryRow& row) {
            return (row.part == ColumnPart && row.flag != RowHeading) ||
                   (row.part == GroupPart && row.flag == ColumnHeading);
        });
        // The headings can be listed: x In ("Jan", "Feb").
        const std::vector<std::string_view> parts = split(heading.expression, "In");
        const std::string by = translate(parts[0]);
        std::string headings = "SELECT DISTINCT " + by + from() + all(WherePart, " WHERE ", " AND ") + " ORDER BY 1";
        if (parts.size() > 1) {
            headings = "VALUES ";
            for (const std::string_view listed : split(inParentheses(parts[1]), ","))
                headings += (headings.ends_with(' ') ? "(" : ",(") + translate(listed) + ")";
        }
        const auto values = valuesOf_(headings);
        if (!values) return platform::fail(values.error());
        for (const Value& of : *values) {
            const std::string filter = " FILTER (WHERE (" + by + ") IS " + literal(of) + ")";
            spread_.push_back({"CASE WHEN Count(*)" + filter + " THEN " + translate(value.expression, filter) +
                                   " END AS " + named(isNull(of) ? "<>" : textOf(of)),
                               termsOf(value.expression)});
        }
        return true;
    }
    static std::string literal(const Value& value) {
        if (const auto* text = std::get_if<std::string>(&value)) return quoted(*text);
        if (const auto* date = std::get_if<Date>(&value)) return std::to_string(dayOf(*date));
        if (isNull(value)) return "NULL";
        char text[32];
        return {text, std::to_chars(std::begin(text), std::end(text), numberOf(value)).ptr};
    }

    Result<SelectStatement> select() const {
        const QueryRow* const options = first(OptionsPart);
        const int flags = options ? options->flag : 0;
        SelectStatement statement;
        if (flags & Top) {
            std::from_chars(options->name1.data(), options->name1.data() + options->name1.size(), statement.top);
            statement.topIsPercentage = flags & Percent;
        }
        std::string columns;
        for (std::size_t i = 0; i < columns_.size(); ++i) {
            columns += (i ? ", " : "") + columns_[i].sql;
            for (const Term& term : columns_[i].terms)
                statement.samples.push_back({i, term.sign, "SELECT " + term.sql + from()});
        }
        if ((flags & AllColumns) || columns.empty()) columns += columns.empty() ? "*" : ", *";
        const std::string order = all(OrderPart, " ORDER BY ", ", ", [&](const QueryRow& row) {
            return translate(row.expression) + (row.name1.starts_with('D') ? " DESC" : "");
        });
        if (statement.top) {
            columns += all(OrderPart, ", ", ", ");
            statement.orderColumns = static_cast<std::size_t>(std::ranges::count(rows_, OrderPart, &QueryRow::part));
        }
        statement.sql = std::string("SELECT ") + (flags & (Distinct | DistinctRow) ? "DISTINCT " : "") + columns +
                        from() + all(WherePart, " WHERE ", " AND ") + all(GroupPart, " GROUP BY ", ", ") +
                        all(HavingPart, " HAVING ", " AND ") + order;
        return statement;
    }

    struct Source {
        std::string name, text;
        bool isUsed = false;
    };
    std::vector<Source> sources() const {
        std::vector<Source> sources;
        for (const QueryRow& row : rows_) {
            if (row.part != SourcePart) continue;
            const std::string table = row.expression.empty() ? named(row.name1) : "(" + translate(row.expression) + ")";
            if (row.name2.empty())
                sources.push_back({row.name1, table});
            else
                sources.push_back({row.name2, table + " AS " + named(row.name2)});
        }
        return sources;
    }
    static Source* find(std::vector<Source>& sources, const std::string& name) {
        const auto source = std::ranges::find_if(
            sources, [&name](const Source& one) { return platform::equalIgnoringCase(one.name, name); });
        return source == sources.end() ? nullptr : &*source;
    }

    // One that goes on from what is joined already, else the first; with all conditions between the same two tables.
    static QueryRow takeJoin(std::vector<const QueryRow*>& joins, std::vector<Source>& sources) {
        const auto isUsed = [&sources](const std::string& name) {
            const Source* const source = find(sources, name);
            return source && source->isUsed;
        };
        auto next = std::ranges::find_if(
            joins, [&isUsed](const QueryRow* join) { return isUsed(join->name1) || isUsed(join->name2); });
        if (next == joins.end()) next = joins.begin();
        QueryRow join = **next;
        join.expression.clear();
        std::erase_if(joins, [&join](const QueryRow* other) {
            const bool same = other->name1 == join.name1 && other->name2 == join.name2;
            if (same)
                join.expression += (join.expression.empty() ? "(" : " AND (") + translate(other->expression) + ")";
            return same;
        });
        return join;
    }

    // Tables are joined one after the other; those that no join names stand beside them.
    std::string from() const {
        enum JoinKind { Inner = 1, Left, Right };
        constexpr const char* Kinds[] = {"", " INNER JOIN ", " LEFT JOIN ", " RIGHT JOIN "};
        std::vector<Source> sources = this->sources();
        std::vector<const QueryRow*> joins;
        for (const QueryRow& row : rows_)
            if (row.part == JoinPart) joins.push_back(&row);
        std::string text;
        while (!joins.empty()) {
            const QueryRow join = takeJoin(joins, sources);
            Source *left = find(sources, join.name1), *right = find(sources, join.name2);
            if (!left || !right) continue;
            int kind = std::clamp<int>(join.flag, Inner, Right);
            if (right->isUsed && !left->isUsed) {
                std::swap(left, right);
                if (kind != Inner) kind = kind == Left ? Right : Left;
            }
            if (!left->isUsed) text += (text.empty() ? "" : ", ") + left->text;
            text += Kinds[kind] + right->text + " ON " + join.expression;
            left->isUsed = right->isUsed = true;
        }
        for (const Source& source : sources)
            if (!source.isUsed) text += (text.empty() ? "" : ", ") + source.text;
        return text.empty() ? text : " FROM " + text;
    }

    std::vector<QueryRow> rows_;
    const ValuesOf& valuesOf_;
    std::vector<Column> columns_, spread_;
};

}  // namespace

int fullYear(int year) {
    constexpr int LastOf2000 = 29;
    return year < 0 || year >= 100 ? year : year + (year <= LastOf2000 ? 2000 : 1900);
}

Date dateIn(std::string_view text) {
    int numbers[3] = {};
    std::size_t count = 0;
    bool yearFirst = false;
    for (std::size_t at = 0; at < text.size() && count < 3;) {
        const auto [end, error] = std::from_chars(text.begin() + at, text.end(), numbers[count]);
        if (error == std::errc{}) {
            if (count == 0) yearFirst = end - (text.begin() + at) == 4;
            ++count;
        }
        at = static_cast<std::size_t>(end - text.begin()) + 1;
    }
    if (count < 3) return NoDate;
    return yearFirst ? dateOf(numbers[0], numbers[1], numbers[2])
                     : dateOf(fullYear(numbers[2]), numbers[0], numbers[1]);
}

std::int64_t dayOf(const Date& date) {
    const std::chrono::year_month_day day{std::chrono::year(date.number / 10000),
                                          std::chrono::month(static_cast<unsigned>(date.number / 100 % 100)),
                                          std::chrono::day(static_cast<unsigned>(date.number % 100))};
    return std::chrono::sys_days(day).time_since_epoch().count() + DaysTo1970;
}

Date dateOfAccess(double day) {
    // The time of day is added also to days before the first.
    return std::fabs(day) < 1e7 ? dateOfDay(static_cast<std::int64_t>(day) - DaysTo1970) : NoDate;
}

std::string translate(std::string_view accessSql, std::string_view filter) {
    return Translator(accessSql, filter).level();
}

Result<SelectStatement> selectOf(const std::vector<QueryRow>& rows, const ValuesOf& valuesOf) {
    return StatementBuilder(rows, valuesOf).build();
}

}  // namespace tables
