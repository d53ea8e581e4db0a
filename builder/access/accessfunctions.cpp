/*
 * Answers the calls that SQLite makes while it runs translated queries. addFunctions registers the
 * rows of two constant tables on a connection and gives SQLite a pointer to each row, so a few
 * shared callbacks serve them all. A plain call passes through call, which turns the arguments
 * into Values, settles nulls, runs the row's compute and hands back a value or an error. An
 * aggregate gathers its group in a Seen on the heap, row by row, until endGroup computes from it
 * and frees it. Tests answer -1 for true and 0 for false.
 */
#include "builder/access/accessfunctions.h"

#include <sqlite3.h>

#include <algorithm>
#include <chrono>
#include <cmath>

#include "builder/access/accessdates.h"
#include "builder/access/bytes.h"
#include "platform/pattern/pattern.h"
#include "platform/text/text.h"

namespace tables {

// Numbers are taken directly; whatever else the Value holds, a date or a null included, goes
// through its text. Callers that must tell null from a number have to ask isNull first.
double numberOf(const Value& value) {
    if (const auto* whole = std::get_if<std::int64_t>(&value)) return static_cast<double>(*whole);
    if (const auto* real = std::get_if<double>(&value)) return *real;
    return numberIn(textOf(value));
}

namespace {

using Arguments = std::vector<Value>;
const Value Null;

// Some characters of a text, counted from 0.
std::string characters(const std::string& text, double from, double count) {
    // index counts characters while at counts bytes. From "abcd" with from 1 and count 2, index 0
    // is passed over, 1 and 2 are taken, and the loop ends with "bc". A range that reaches past
    // the end gives what is there.
    std::string found;
    std::size_t at = 0;
    for (double index = 0; at < text.size() && index < from + count; ++index) {
        const std::size_t length = platform::characterLength(text, at);
        if (index >= from) found.append(text, at, length);
        at += length;
    }
    return found;
}

// Turns the wildcards into a regular expression for the whole text: "A#-*" becomes
// "A[0-9]\-[\s\S]*". An expression that doesn't compile matches nothing.
bool like(const std::string& text, const std::string& wildcards) {
    std::string expression;
    for (std::size_t at = 0; at < wildcards.size(); ++at) {
        const char byte = wildcards[at];
        if (byte == '*') {
            expression += "[\\s\\S]*";
        } else if (byte == '?') {
            expression += "[\\s\\S]";
        } else if (byte == '#') {
            expression += "[0-9]";
        } else if (const std::size_t end = wildcards.find(']', at); byte == '[' && end != wildcards.npos) {
            // The set is taken over as it stands, ranges included; only a leading "!" changes, so
            // "[!a-c]" becomes "[^a-c]".
            std::string set = wildcards.substr(at, end - at + 1);
            if (set.size() > 2 && set[1] == '!') set[1] = '^';
            expression += set;
            at = end;
        } else {
            // A "[" that is never closed ends up here too and stands for itself. Without the
            // backslash, a dot or a plus would act as an operator.
            if (std::ispunct(static_cast<unsigned char>(byte))) expression += '\\';
            expression += byte;
        }
    }
    const auto pattern = platform::Pattern::compile(expression, platform::PatternAtStart | platform::PatternAtEnd);
    return pattern && pattern->matches(text);
}

// Scales, rounds to a whole number and scales back. nearbyint follows the current rounding mode,
// whose default gives 2 for 2.5 and 4 for 3.5.
double rounded(double number, double decimals) {  // halves to the even neighbour
    const double unit = std::pow(10, decimals);
    return std::nearbyint(number * unit) / unit;
}

// from counts characters from 1, but find works in bytes, so the start is converted to bytes and
// the match back to characters. Looking for "an" in "Banana" from 3 starts at byte 2, finds byte 3
// and gives 4. Not found is 0.
Value placeIn(const std::string& text, const std::string& part, double from) {
    const std::size_t start = characters(text, 0, from - 1).size();
    const std::size_t place = platform::toLower(text).find(platform::toLower(part), start);
    return place == text.npos ? 0.0 : static_cast<double>(platform::characterCount(text.substr(0, place))) + 1;
}

std::string replaced(const std::string& text, const std::string& part, const std::string& with) {
    const std::string low = platform::toLower(text), word = platform::toLower(part);
    // Places found in low are used to cut text, which needs both to have the same length;
    // otherwise the text stays as it is. An empty part would be found at the same place again and
    // again, and the loop wouldn't end.
    if (word.empty() || low.size() != text.size()) return text;
    std::string result;
    std::size_t at = 0;
    // The search goes on behind each match in the original text, so what was put in isn't searched
    // again.
    for (std::size_t found; (found = low.find(word, at)) != low.npos; at = found + word.size())
        result.append(text, at, found - at).append(with);
    return result.append(text, at);
}

// Local time as one number: whole days from dayOf and the time as a fraction of a day, so 18:00
// adds 64800 / 86400 = 0.75.
double now() {
    using namespace std::chrono;
    const std::time_t time = system_clock::to_time_t(system_clock::now());
    std::tm here{};
    localtime_r(&time, &here);
    constexpr double SecondsOfDay = 86400;
    return static_cast<double>(dayOf(dateOf(here.tm_year + 1900, here.tm_mon + 1, here.tm_mday))) +
           (here.tm_hour * 3600 + here.tm_min * 60 + here.tm_sec) / SecondsOfDay;
}

Result<Value> dateFrom(const Arguments& a) {
    const Result<double> day = dayIn(a[0]);
    return day ? Result<Value>(*day) : platform::fail(day.error());
}

// + joins texts.
Result<Value> sum(const Arguments& a) {
    // "1" and "2" give "12", but "1" and 2 give 3, as one number among them is enough for adding.
    const bool areTexts = std::holds_alternative<std::string>(a[0]) && std::holds_alternative<std::string>(a[1]);
    return areTexts ? Value(textOf(a[0]) + textOf(a[1])) : Value(numberOf(a[0]) + numberOf(a[1]));
}

// Rows may share a name if they differ in the number of arguments, because SQLite chooses by both.
// Without takesNull, a null argument makes the result null and compute isn't called, so compute
// can count on having values.
struct Function {
    const char* name;
    int arguments;
    bool takesNull;
    Result<Value> (*compute)(const Arguments&);
};
constexpr int AnyNumber = -1;  // of arguments
// Like takes the pattern first and the text second, the order in which SQLite passes the operands
// of its operator.
constexpr Function Functions[] = {
    {"TextOf", 1, true, [](const Arguments& a) -> Result<Value> { return textOf(a[0]); }},
    {"Plus", 2, false, sum},
    {"Like", 2, false,
     [](const Arguments& a) -> Result<Value> { return like(textOf(a[1]), textOf(a[0])) ? -1.0 : 0.0; }},
    {"IsNull", 1, true, [](const Arguments& a) -> Result<Value> { return isNull(a[0]) ? -1.0 : 0.0; }},
    {"Nz", 1, true, [](const Arguments& a) -> Result<Value> { return isNull(a[0]) ? Value(std::string()) : a[0]; }},
    {"Nz", 2, true, [](const Arguments& a) -> Result<Value> { return isNull(a[0]) ? a[1] : a[0]; }},
    {"IIf", 3, true,
     [](const Arguments& a) -> Result<Value> { return !isNull(a[0]) && numberOf(a[0]) != 0 ? a[1] : a[2]; }},

    {"Switch", AnyNumber, true,
     [](const Arguments& a) -> Result<Value> {
         // Conditions and values come in pairs, and the first condition that is neither null nor 0
         // wins. A last condition without a value is ignored.
         for (std::size_t i = 0; i + 1 < a.size(); i += 2)
             if (!isNull(a[i]) && numberOf(a[i]) != 0) return a[i + 1];
         return Null;
     }},
    {"Choose", AnyNumber, true,
     [](const Arguments& a) -> Result<Value> {
         // a[0] is the index itself, so choice 1 is a[1] and no offset is needed: 2.7 becomes 2
         // and picks a[2]. Below 1 or beyond the last choice the result is null.
         const double index = a.empty() ? 0 : std::floor(numberOf(a[0]));
         return index >= 1 && index < static_cast<double>(a.size()) ? a[static_cast<std::size_t>(index)] : Null;
     }},

    {"Left", 2, false, [](const Arguments& a) -> Result<Value> { return characters(textOf(a[0]), 0, numberOf(a[1])); }},
    {"Right", 2, false,
     [](const Arguments& a) -> Result<Value> {
         const std::string text = textOf(a[0]);
         const auto length = static_cast<double>(platform::characterCount(text));
         // For "abcde" and 2 the start is 5 - 2 = 3, which gives "de". Asking for more than there
         // is would make the start negative and cut the piece short, since characters stops at
         // start plus count; max prevents that.
         return characters(text, std::max(length - numberOf(a[1]), 0.0), length);
     }},
    {"Mid", 2, false,
     [](const Arguments& a) -> Result<Value> { return characters(textOf(a[0]), numberOf(a[1]) - 1, 1e9); }},
    {"Mid", 3, false,
     [](const Arguments& a) -> Result<Value> { return characters(textOf(a[0]), numberOf(a[1]) - 1, numberOf(a[2])); }},
    {"InStr", 2, false, [](const Arguments& a) -> Result<Value> { return placeIn(textOf(a[0]), textOf(a[1]), 1); }},
    {"InStr", 3, false,
     [](const Arguments& a) -> Result<Value> { return placeIn(textOf(a[1]), textOf(a[2]), numberOf(a[0])); }},
    {"Len", 1, false,
     [](const Arguments& a) -> Result<Value> { return static_cast<double>(platform::characterCount(textOf(a[0]))); }},
    {"Trim", 1, false, [](const Arguments& a) -> Result<Value> { return std::string(platform::trim(textOf(a[0]))); }},
    {"LTrim", 1, false,
     [](const Arguments& a) -> Result<Value> {
         const std::string text = textOf(a[0]);
         // For a text of nothing but blanks the search gives npos, with which substr would throw;
         // min makes it the size, and the result is empty.
         return text.substr(std::min(text.find_first_not_of(' '), text.size()));
     }},
    {"RTrim", 1, false,
     [](const Arguments& a) -> Result<Value> { return std::string(withoutBlanksBehind(textOf(a[0]))); }},
    {"Replace", 3, false,
     [](const Arguments& a) -> Result<Value> { return replaced(textOf(a[0]), textOf(a[1]), textOf(a[2])); }},
    {"Format", 2, false, [](const Arguments& a) -> Result<Value> { return formatted(a[0], textOf(a[1])); }},
    {"UCase", 1, false, [](const Arguments& a) -> Result<Value> { return platform::toUpper(textOf(a[0])); }},
    {"LCase", 1, false, [](const Arguments& a) -> Result<Value> { return platform::toLower(textOf(a[0])); }},
    {"CStr", 1, false, [](const Arguments& a) -> Result<Value> { return textOf(a[0]); }},

    {"Val", 1, false, [](const Arguments& a) -> Result<Value> { return numberOf(a[0]); }},
    {"CDbl", 1, false, [](const Arguments& a) -> Result<Value> { return numberOf(a[0]); }},
    {"CCur", 1, false, [](const Arguments& a) -> Result<Value> { return rounded(numberOf(a[0]), 4); }},
    {"CInt", 1, false, [](const Arguments& a) -> Result<Value> { return rounded(numberOf(a[0]), 0); }},
    {"CLng", 1, false, [](const Arguments& a) -> Result<Value> { return rounded(numberOf(a[0]), 0); }},
    {"Round", 1, false, [](const Arguments& a) -> Result<Value> { return rounded(numberOf(a[0]), 0); }},
    {"Round", 2, false, [](const Arguments& a) -> Result<Value> { return rounded(numberOf(a[0]), numberOf(a[1])); }},
    {"Int", 1, false, [](const Arguments& a) -> Result<Value> { return std::floor(numberOf(a[0])); }},
    {"Fix", 1, false, [](const Arguments& a) -> Result<Value> { return std::trunc(numberOf(a[0])); }},
    {"Sgn", 1, false,
     [](const Arguments& a) -> Result<Value> { return double((numberOf(a[0]) > 0) - (numberOf(a[0]) < 0)); }},
    {"Abs", 1, false, [](const Arguments& a) -> Result<Value> { return std::fabs(numberOf(a[0])); }},

    {"Date", 0, false, [](const Arguments&) -> Result<Value> { return std::floor(now()); }},
    {"Now", 0, false, [](const Arguments&) -> Result<Value> { return now(); }},
    {"CDate", 1, false, dateFrom},
    {"DateValue", 1, false, dateFrom},
    {"DateSerial", 3, false,
     [](const Arguments& a) -> Result<Value> { return daySerial(numberOf(a[0]), numberOf(a[1]), numberOf(a[2])); }},
    {"DateAdd", 3, false, [](const Arguments& a) { return dateAdd(textOf(a[0]), std::trunc(numberOf(a[1])), a[2]); }},
    {"DateDiff", 3, false, [](const Arguments& a) { return dateDifference(textOf(a[0]), a[1], a[2]); }},
    {"DateDiff", 4, false,
     [](const Arguments& a) { return dateDifference(textOf(a[0]), a[1], a[2], WeekRule::of(numberOf(a[3]))); }},
    {"DateDiff", 5, false,
     [](const Arguments& a) {
         return dateDifference(textOf(a[0]), a[1], a[2], WeekRule::of(numberOf(a[3]), numberOf(a[4])));
     }},
    {"DatePart", 2, false, [](const Arguments& a) { return datePart(textOf(a[0]), a[1]); }},
    {"DatePart", 3, false,
     [](const Arguments& a) { return datePart(textOf(a[0]), a[1], WeekRule::of(numberOf(a[2]))); }},
    {"DatePart", 4, false,
     [](const Arguments& a) { return datePart(textOf(a[0]), a[1], WeekRule::of(numberOf(a[2]), numberOf(a[3]))); }},
    {"Weekday", 1, false, [](const Arguments& a) { return datePart("w", a[0]); }},
    {"Weekday", 2, false, [](const Arguments& a) { return datePart("w", a[0], WeekRule::of(numberOf(a[1]))); }},
    {"Year", 1, false, [](const Arguments& a) { return datePart("yyyy", a[0]); }},
    {"Month", 1, false, [](const Arguments& a) { return datePart("m", a[0]); }},
    {"Day", 1, false, [](const Arguments& a) { return datePart("d", a[0]); }},
};

// What a group's rows have of a value.
struct Seen {
    // Mean and squares are updated with each value, so a group's values needn't be kept. count
    // leaves out nulls.
    double count = 0, mean = 0, squares = 0;  // squares of the distances from the mean, added up
    Value first{}, last{};

    void add(const Value& value) {
        // first stays open until a value arrives that isn't null, whereas last takes each row's
        // value, null or not.
        if (count == 0 && isNull(first)) first = value;
        last = value;
        if (isNull(value)) return;
        // With 2, 4 and 6 the mean goes 2, 3, 4 and squares 0, 2, 8. A value adds its distance
        // from the old mean times that from the new one, so mean has to change between the two.
        const double distance = numberOf(value) - mean;
        mean += distance / ++count;
        squares += distance * (numberOf(value) - mean);
    }
    // left is 1 for a sample and 0 for a whole population: squares of 8 over three values give 8 /
    // 2 = 4 or 8 / 3. Too few values give null instead of a division by zero.
    Value variance(double left) const { return count > left ? Value(squares / (count - left)) : Value(); }
};
Value rootOf(const Value& value) {
    return isNull(value) ? value : Value(std::sqrt(numberOf(value)));
}

struct Aggregate {
    const char* name;
    Value (*compute)(const Seen&);
};
constexpr Aggregate Aggregates[] = {
    {"First", [](const Seen& seen) { return seen.first; }},
    {"Last", [](const Seen& seen) { return seen.last; }},
    {"Var", [](const Seen& seen) { return seen.variance(1); }},
    {"VarP", [](const Seen& seen) { return seen.variance(0); }},
    {"StDev", [](const Seen& seen) { return rootOf(seen.variance(1)); }},
    {"StDevP", [](const Seen& seen) { return rootOf(seen.variance(0)); }},
};

// ---- Between them and SQLite

Value valueOf(sqlite3_value* value) {
    switch (sqlite3_value_type(value)) {
        case SQLITE_NULL:
            return {};
        case SQLITE_TEXT:
            return std::string(reinterpret_cast<const char*>(sqlite3_value_text(value)),
                               static_cast<std::size_t>(sqlite3_value_bytes(value)));
        default:
            // Whole numbers become doubles too, so compute gets only nulls, texts and doubles.
            return sqlite3_value_double(value);
    }
}

// SQLITE_TRANSIENT makes SQLite copy the text at once; the Value it lies in is gone soon after.
void give(sqlite3_context* context, const Value& value) {
    if (const auto* text = std::get_if<std::string>(&value))
        sqlite3_result_text(context, text->data(), static_cast<int>(text->size()), SQLITE_TRANSIENT);
    else if (isNull(value))
        sqlite3_result_null(context);
    else
        sqlite3_result_double(context, numberOf(value));
}

void call(sqlite3_context* context, int count, sqlite3_value** values) {
    const auto& function = *static_cast<const Function*>(sqlite3_user_data(context));
    const Arguments arguments = [&] {
        Arguments all;
        std::transform(values, values + count, std::back_inserter(all), valueOf);
        return all;
    }();
    const bool isUnknown = !function.takesNull && std::ranges::any_of(arguments, isNull);
    const Result<Value> result = isUnknown ? Null : function.compute(arguments);
    if (result)
        give(context, *result);
    else
        sqlite3_result_error(context, result.error().c_str(), -1);
}

void addRow(sqlite3_context* context, int, sqlite3_value** values) {
    // SQLite supplies zeroed memory for each group and frees it without running destructors. So it
    // holds just a pointer to the Seen, and a null pointer there marks the group's first row.
    auto** const seen = static_cast<Seen**>(sqlite3_aggregate_context(context, sizeof(Seen*)));
    if (!seen) return sqlite3_result_error_nomem(context);
    if (!*seen) *seen = new Seen;
    (*seen)->add(valueOf(values[0]));
}
void endGroup(sqlite3_context* context) {
    // With size 0 nothing is allocated: a group without rows has no place, no result is set, and
    // SQLite takes that as null. The unique_ptr frees what addRow made.
    auto** const place = static_cast<Seen**>(sqlite3_aggregate_context(context, 0));
    const std::unique_ptr<Seen> seen(place ? *place : nullptr);
    if (seen) give(context, static_cast<const Aggregate*>(sqlite3_user_data(context))->compute(*seen));
}

// Texts that differ only in case count as equal, so comparing, grouping and sorting with this
// collation treat "Abc" and "ABC" as one value.
int compareTexts(void*, int sizeA, const void* a, int sizeB, const void* b) {
    return platform::compareIgnoringCase({static_cast<const char*>(a), static_cast<std::size_t>(sizeA)},
                                         {static_cast<const char*>(b), static_cast<std::size_t>(sizeB)});
}

template <class Row>
void* dataOf(const Row& row) {
    return const_cast<Row*>(&row);  // it comes back as it is
}

}  // namespace

// Has to run before tables that use the collation are made and before translated statements are
// prepared. The table rows live as long as the program, so the pointers to them stay valid and
// need no destructor.
void addFunctions(sqlite3* database) {
    constexpr int Flags = SQLITE_UTF8 | SQLITE_DETERMINISTIC;
    for (const Function& row : Functions)
        sqlite3_create_function_v2(database, (FunctionPrefix + row.name).c_str(), row.arguments, Flags, dataOf(row),
                                   call, nullptr, nullptr, nullptr);
    for (const Aggregate& row : Aggregates)
        sqlite3_create_function_v2(database, (FunctionPrefix + row.name).c_str(), 1, Flags, dataOf(row), nullptr,
                                   addRow, endGroup, nullptr);
    // The operator LIKE is a call of this one.
    const auto* const like = std::ranges::find(Functions, std::string_view("Like"), &Function::name);
    // This replaces the operator for the whole connection: its patterns are then written with *
    // and ? instead of % and _.
    sqlite3_create_function_v2(database, "like", 2, Flags, dataOf(*like), call, nullptr, nullptr, nullptr);
    sqlite3_create_collation(database, TextOrder, SQLITE_UTF8, nullptr, compareTexts);
}

}  // namespace tables
