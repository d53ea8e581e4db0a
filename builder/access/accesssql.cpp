/*
 * Builds one SQLite statement from the rows that a query is kept in. The builder copies the rows
 * and picks them by their part. For a cross-tab it first takes the rows of value and heading out,
 * asks the database for the headings and makes a column of each. Beside every column it keeps the
 * terms of its expression, which become the sample statements that tell dates from other values. A
 * union skips all this and just strings its sources together.
 */
#include "builder/access/accesssql.h"

#include <algorithm>
#include <charconv>
#include <utility>

#include "builder/access/accessdates.h"
#include "builder/access/accessexpression.h"
#include "builder/access/accessfunctions.h"
#include "platform/text/text.h"

namespace tables {
namespace {

// ---- The columns that have dates

constexpr std::string_view AnyDate = "(SELECT aDate FROM AccessSample)";

struct Term {
    std::string sql;
    int sign;
};

// The parts of a sum, each as a plain column if one is of the same kind.
void addTerms(std::string_view expression, int sign, std::vector<Term>& terms);

void addTerm(std::string_view term, int sign, std::vector<Term>& terms) {
    term = platform::trim(term);
    // Without a bracket the whole term is the name, as find() gives npos. A term in bare brackets
    // has an empty name and is opened like Min or Nz: (a - b) with sign -1 gives a with -1 and b
    // with 1.
    const std::string_view name = platform::trim(term.substr(0, term.find('('))), inner = inParentheses(term);
    const bool isCall = !inner.empty() && split(term, ")").size() == 2;
    // IIf(c, a, b) is judged by a, or by b when a is Null, since a plain Null tells nothing about
    // the type. Switch and Choose go the same way.
    const std::vector<std::string_view> arguments = isCall ? split(inner, ",") : std::vector<std::string_view>();
    const bool isDate =
        term.starts_with('#') || isOneOf(name, {"Date", "Now", "CDate", "DateValue", "DateSerial", "DateAdd"});
    // These calls make a date without needing a column, so the date column of the sample table
    // stands for them.
    if (isDate)
        terms.push_back({std::string(AnyDate), sign});
    else if (isCall && isOneOf(name, {"", "Min", "Max", "First", "Last", "Nz"}))
        addTerms(arguments[0], sign, terms);
    else if (isCall && isOneOf(name, {"IIf", "Switch", "Choose"}) && arguments.size() > 1)
        addTerms(arguments[isOneOf(platform::trim(arguments[1]), {"Null"}) ? arguments.size() - 1 : 1], sign, terms);
    else
        terms.push_back({translate(term), sign});
}

// In a + b - c the pieces between plus signs are a and b - c. The first term of a piece keeps the
// sign and those behind a minus get the opposite, so a and b have 1 and c has -1. For -x the term
// before the minus is empty and skipped, yet x still gets -1.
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
    // Compared with QueryRow::part, so the numbers must stay: 4 is left out, and JoinPart to
    // OrderPart run from 7 to 11.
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
// Bits in the flag of the options row, which can be set together: 48 is Top with Percent.
enum Option { AllColumns = 1, Distinct = 2, DistinctRow = 8, Top = 16, Percent = 32 };

std::string named(const std::string& name) {
    return "[" + name + "]";
}

// Works on its own copy of the rows because cross-tabs erase some of them. It serves for one
// build(), which appends to the columns held here.
class StatementBuilder {
  public:
    StatementBuilder(std::vector<QueryRow> rows, const ValuesOf& valuesOf)
        : rows_(std::move(rows)), valuesOf_(valuesOf) {}

    Result<SelectStatement> build() {
        const QueryRow* const type = first(TypePart);
        // A query without a type row counts as a plain selection.
        const int kind = type ? type->flag : Select;
        if (first(ParameterPart)) return platform::fail(std::string("The query asks for parameters."));
        if (kind == Union) return unionOf();
        if (kind != Select && kind != Crosstab)
            return platform::fail(std::string("The query changes data; only those that select can be read."));
        // Has to come before the loop: rows of heading and value that were still in rows_ would
        // become columns of their own.
        if (kind == Crosstab) TRY(spreadColumns());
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

    // The pointer leads into rows_ and is void once spreadColumns() has erased rows; build() has
    // read the type by then.
    const QueryRow* first(int part) const {
        const auto row = std::ranges::find(rows_, part, &QueryRow::part);
        return row == rows_.end() ? nullptr : &*row;
    }
    // All rows of a part, one after the other.
    template <class Write>
    std::string all(int part, std::string_view begin, std::string_view between, Write write) const {
        std::string text;
        // With no row of the part the text stays empty, so the keyword in `begin` is left out too.
        // Two conditions a and b give " WHERE a AND b".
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
        // The expression of each source row is a whole SELECT here. Samples stay empty, so nothing
        // is told about dates.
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
        // The copies above must be made first. The grouping by the heading goes too, or each
        // heading would get a result row of its own instead of a column.
        std::erase_if(rows_, [](const QueryRow& row) {
            return (row.part == ColumnPart && row.flag != RowHeading) ||
                   (row.part == GroupPart && row.flag == ColumnHeading);
        });
        // The headings can be listed: x In ("Jan", "Feb").
        const std::vector<std::string_view> parts = split(heading.expression, "In");
        const std::string by = translate(parts[0]);
        // Same tables and conditions as the query itself, so that headings come from the rows it
        // reads; sorted, as they set the order of the columns.
        std::string headings = "SELECT DISTINCT " + by + from() + all(WherePart, " WHERE ", " AND ") + " ORDER BY 1";
        // A list replaces the search: it sets the order and gives a column even to headings that
        // no row has. Two entries make "VALUES (a),(b)".
        if (parts.size() > 1) {
            headings = "VALUES ";
            for (const std::string_view listed : split(inParentheses(parts[1]), ","))
                headings += (headings.ends_with(' ') ? "(" : ",(") + translate(listed) + ")";
        }
        const auto values = TRY(valuesOf_(headings));
        for (const Value& of : values) {
            // IS instead of = lets a heading of NULL match its rows. The CASE leaves a cell
            // without rows NULL, where a count would give 0.
            const std::string filter = " FILTER (WHERE (" + by + ") IS " + literal(of) + ")";
            spread_.push_back({"CASE WHEN Count(*)" + filter + " THEN " + translate(value.expression, filter) +
                                   " END AS " + named(isNull(of) ? "<>" : textOf(of)),
                               termsOf(value.expression)});
        }
        return true;
    }
    static std::string literal(const Value& value) {
        if (const auto* text = std::get_if<std::string>(&value)) return quoted(*text);
        // Dates are written as their day number, not as text.
        if (const auto* date = std::get_if<Date>(&value)) return std::to_string(dayOf(*date));
        if (isNull(value)) return "NULL";
        char text[32];
        return {text, std::to_chars(std::begin(text), std::end(text), numberOf(value)).ptr};
    }

    Result<SelectStatement> select() const {
        const QueryRow* const options = first(OptionsPart);
        const int flags = options ? options->flag : 0;
        SelectStatement statement;
        // The number is text in name1: "25" with Percent asks for a quarter of the rows. Text that
        // is no number leaves top at 0, which means all. The SQL gets no LIMIT; cutting is left to
        // whoever runs it.
        if (flags & Top) {
            std::from_chars(options->name1.data(), options->name1.data() + options->name1.size(), statement.top);
            statement.topIsPercentage = flags & Percent;
        }
        std::string columns;
        for (std::size_t i = 0; i < columns_.size(); ++i) {
            columns += (i ? ", " : "") + columns_[i].sql;
            // One sample per term, with the same FROM so that its names resolve. Conditions and
            // grouping are left out, as they don't change the type of a column.
            for (const Term& term : columns_[i].terms)
                statement.samples.push_back({i, term.sign, "SELECT " + term.sql + from()});
        }
        // The star goes behind the named columns, so index i in the samples stays the place of the
        // result column.
        if ((flags & AllColumns) || columns.empty()) columns += columns.empty() ? "*" : ", *";
        const std::string order = all(OrderPart, " ORDER BY ", ", ", [&](const QueryRow& row) {
            return translate(row.expression) + (row.name1.starts_with('D') ? " DESC" : "");
        });
        // Added behind everything else, and counted, so that the reader can tell these columns
        // from the query's own and drop them.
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
            // Joins refer to a source by its alias if it has one, so that becomes its name: table
            // Orders with alias o is found as o and written "[Orders] AS [o]".
            const std::string table = row.expression.empty() ? named(row.name1) : "(" + translate(row.expression) + ")";
            if (row.name2.empty())
                sources.push_back({row.name1, table});
            else
                sources.push_back({row.name2, table + " AS " + named(row.name2)});
        }
        return sources;
    }
    // The pointer leads into the vector, which must not grow while it is in use.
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
        // A copy, because the erasing below moves what `next` points to. Kind and names are those
        // of the first row found.
        QueryRow join = **next;
        join.expression.clear();
        // The chosen join matches itself and is removed as well, so each call shortens the list
        // and the loop in from() ends. Two conditions become "(a) AND (b)".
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
            // A join that names an unknown source is dropped; takeJoin() has already removed it
            // from the list.
            if (!left || !right) continue;
            // Flags outside the range are pulled to its ends, which keeps the index into Kinds
            // valid: 0 becomes an inner join.
            int kind = std::clamp<int>(join.flag, Inner, Right);
            // The new table has to stand on the right of what is joined already. Swapping sides
            // turns the direction too: a LEFT JOIN b, with b there already, is written as b RIGHT
            // JOIN a.
            if (right->isUsed && !left->isUsed) {
                std::swap(left, right);
                if (kind != Inner) kind = kind == Left ? Right : Left;
            }
            // Neither table is there yet, so a new group of joins starts behind a comma.
            if (!left->isUsed) text += (text.empty() ? "" : ", ") + left->text;
            text += Kinds[kind] + right->text + " ON " + join.expression;
            left->isUsed = right->isUsed = true;
        }
        for (const Source& source : sources)
            if (!source.isUsed) text += (text.empty() ? "" : ", ") + source.text;
        // Without tables there is no FROM at all, as in a query that just computes a value.
        return text.empty() ? text : " FROM " + text;
    }

    std::vector<QueryRow> rows_;
    // A reference: the caller's function must outlive the builder, which selectOf() ensures by
    // building within one expression.
    const ValuesOf& valuesOf_;
    std::vector<Column> columns_, spread_;
};

}  // namespace

Result<SelectStatement> selectOf(const std::vector<QueryRow>& rows, const ValuesOf& valuesOf) {
    return StatementBuilder(rows, valuesOf).build();
}

}  // namespace tables
