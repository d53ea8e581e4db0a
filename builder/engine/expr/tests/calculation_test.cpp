// What expressions compute, from the typed text to the values of rows.
#include <gtest/gtest.h>

#include "builder/engine/expr/calc/columns.h"
#include "builder/engine/expr/compiler.h"
#include "builder/engine/expr/tests/typed.h"

namespace engine {
namespace {

using calc::Status;
using calc::ValueType;

// One row in which each column may be missing: n = 7.5, m = -2, t = "One two ", u = "o", d = 2004-03-31, e =
// 2001-12-31, x = "12".
class Row : public calc::RowSource {
  public:
    // The name at each index belongs to the input column with that index. The callback in value()
    // appends a name whenever it adds an input, and the two must stay in step, because the read
    // functions know a column only by its number.
    std::vector<std::string> names;
    // The letters of the columns without a value, in one string: "nm" leaves out both n and m.
    // This works because each name is a single letter.
    std::string missing;

    // Fills only the first place of each span, which is enough because value() computes one row.
    void read(std::uint16_t input, std::size_t, std::span<double> numbers, std::span<Status> states) override {
        // Names other than n and m read as 12, the number in x. With the text "12" below, x can
        // serve as either: "x * 2" gives 24 and "left ( x , 1 )" gives 1.
        numbers[0] = names[input] == "n" ? 7.5 : names[input] == "m" ? -2 : 12;
        states[0] = stateOf(input);
    }
    void read(std::uint16_t input, std::size_t, std::span<calc::Date> dates, std::span<Status> states) override {
        dates[0] = calc::Date(names[input] == "d" ? 20040331 : 20011231);
        states[0] = stateOf(input);
    }
    void read(std::uint16_t input, std::size_t, std::span<std::string_view> texts, std::span<Status> states,
              calc::Surroundings&) override {
        // The blank at the end of t is there on purpose: "t + u" keeps it, while the comparison
        // with 'One two' holds without it.
        texts[0] = names[input] == "t" ? "One two " : names[input] == "u" ? "o" : "12";
        states[0] = stateOf(input);
    }

  private:
    Status stateOf(std::uint16_t input) const {
        // A missing column still delivers its usual value, so a calculation that ignored the
        // status would show up with a wrong result.
        return missing.find(names[input]) == missing.npos ? Status::Ok : Status::Null;
    }
};

// The value as text, "null" or "error"; "refused" when the expression can't be compiled.
std::string value(std::string_view text, const std::string& missing = "") {
    // Tries a number, then a date, then a text, and keeps the first that can be both walked and
    // compiled. The cases therefore needn't name the type of their result.
    for (const auto& [kind, type] : {std::pair(ValueKind::Number, ValueType::Number),
                                     {ValueKind::Date, ValueType::Date},
                                     {ValueKind::Char, ValueType::Text}}) {
        // Typed anew for each type, so that every walk starts from fresh tokens.
        std::vector<PlainToken> tokens = typed::tokens(text);
        const Walked walked = walk(tokens, {.result = kind});
        if (walked.kind == ValueKind::Null) continue;
        // This is the day that "today" gives, and the one up to which "age" counts.
        calc::ColumnSet columns(20050410);
        Row row;
        row.missing = missing;
        // Called for a token that needs a column, with the type in which the program wants to read
        // it.
        const auto program = compile(tokens, walked, type, [&](std::size_t token, ValueType input) {
            row.names.push_back(tokens[token].text);
            return std::optional(columns.addInput(input));
        });
        if (!program) continue;
        const std::uint16_t result = columns.addCalculated("result", type);
        columns.setProgram(result, *program);
        // The columns are prepared after the program is set and before anything is computed.
        EXPECT_EQ(columns.prepare(), MessageId::None);
        columns.compute(row, 1);
        Status status{};
        const std::string found = columns.text(result, 0, status);
        return status == Status::Ok ? found : status == Status::Null ? "null" : "error";
    }
    return "refused";
}

// Without a third entry no column is missing.
struct Case {
    std::string_view text;
    std::string_view value;
    const char* missing = "";
};

// Powers group from the right, 2 ^ (3 ^ 2) = 512, and a sign binds tighter than a power, so - 2 ^
// 2 is 4. A missing operand comes before an error: n / 0 is an error, but null without n. An
// unknown condition takes the else branch, yet "or" holds if one side is true: without n, "n > 0
// or m < 0" still gives 1.
TEST(Calculations, GiveWhatTheirWordsMean) {
    // Averages skip what is missing: without m, (7.5 + 0.5) / 2 = 4. Integer division cuts towards
    // zero, so -7 by 2 gives -3 and leaves -1. Halves round away from zero, so 2.5 and -2.5 cancel
    // out and 1.01 remains. Text functions count characters, not bytes: 'Größe' has 5. Ages are
    // written as years, months and days: from 2004-03-31 to 2005-04-10 is 1 year, 0 months and 10
    // days, thus 10010. A month counts only when its day is reached, so March 31 to April 30 is 0
    // months.
    for (const Case& one : std::initializer_list<Case>{
             // Operators
             {"n + m * 2", "3.5"},
             {"2 ^ 3 ^ 2", "512"},
             {"- 2 ^ 2", "4"},
             {"2 * 3 ^ 2 - 10 / 4", "15.5"},
             {"( n + m ) * 2", "11"},
             {"t + u", "One two o"},
             {"d + 1", "20040401"},
             {"1 + d", "20040401"},
             {"d - 31", "20040229"},
             {"d - e", "821"},
             {"n / 0", "error"},
             {"m ^ 0.5", "error"},
             {"1E300 * 1E300", "error"},
             {"n / 0", "null", "n"},
             {"n + m", "null", "m"},
             {"x * 2", "24"},
             {"left ( x , 1 )", "1"},
             // Conditions
             {"if ( n > m ) then ( 1 ) else ( 2 )", "1"},
             {"if ( n > m ) then ( 1 ) else ( 2 )", "2", "n"},
             {"if ( n > m ) then ( 1 ) else ( NULL )", "null", "n"},
             {"if ( n = 7.5 ) then ( t ) else ( u )", "One two"},
             {"if ( m <> 0 ) then ( n / m ) else ( n / 0 )", "-3.75"},
             {"if ( n / 0 > 1 ) then ( 1 ) else ( 2 )", "error"},
             {"if ( not n < m and m <= - 2 ) then ( 1 ) else ( 2 )", "1"},
             {"if ( n < 0 and m > 0 ) then ( 1 ) else ( 2 )", "2", "n"},
             {"if ( n > 0 or m < 0 ) then ( 1 ) else ( 2 )", "1", "n"},
             {"if ( not ( n > 0 and m < 0 ) ) then ( 1 ) else ( 2 )", "2", "n"},
             {"if ( n isnull ) then ( 0 ) else ( n )", "0", "n"},
             {"if ( x isnull ) then ( 0 ) else ( 1 )", "1"},
             {"if ( t = 'One two' ) then ( 1 ) else ( 2 )", "1"},
             {"if ( t >= 'One u' ) then ( 1 ) else ( 2 )", "2"},
             {"if ( d != e ) then ( d ) else ( e )", "20040331"},
             {"if ( d > 2004-03-30 ) then ( 1 ) else ( 2 )", "1"},
             {"if ( d - e > 100 ) then ( 1 ) else ( 2 )", "1"},
             // Numbers
             {"absolute ( m )", "2"},
             {"ceiling ( n ) + floor ( n )", "15"},
             {"sqrt ( 6.25 )", "2.5"},
             {"sqrt ( m )", "error"},
             {"average ( n , m , 0.5 )", "2"},
             {"average ( n , m , 0.5 )", "4", "m"},
             {"max ( n , m ) - min ( n , m )", "9.5"},
             {"max ( n , m )", "null", "nm"},
             {"integer-divide ( - 7 , 2 )", "-3"},
             {"mod ( - 7 , 2 )", "-1"},
             {"mod ( 7 , 0 )", "error"},
             {"percent ( n , m )", "-3.75"},
             {"round-near ( 2.5 , 0 ) + round-near ( - 2.5 , 0 ) + round-near ( 1.005 , 2 )", "1.01"},
             {"round-up ( 1.1 , 1 )", "1.1"},
             {"round-up ( - 1.25 , 1 )", "-1.2"},
             {"round-down ( - 1.25 , 1 )", "-1.3"},
             {"round-zero ( - 1.25 , 1 )", "-1.2"},
             {"round-near ( 1250 , - 2 )", "1300"},
             // Texts
             {"first-word ( t ) + upper ( u ) + lower ( t )", "OneOone two"},
             {"'<' + trim-trailing ( t ) + trim-leading ( '  a' ) + '>'", "<One twoa>"},
             {"left ( t , 3 ) + right ( 'across' , 2 )", "Oness"},
             {"substring ( 'across' , 2 , 3 )", "cro"},
             {"substring ( 'across' , - 1 , 3 ) + substring ( 'across' , 6 , 9 )", "as"},
             {"char-length ( 'Größe' )", "5"},
             {"reverse ( 'Größe' )", "eßörG"},
             {"position ( 'ö' , 'Größe' ) + position ( 'x' , t )", "3"},
             {"pack ( '  a   b ' ) + '|' + spread ( 'abc' )", "a b|a b c"},
             {"substitute ( 'banana' , 'abno' )", "bbobob"},
             {"number-to-string ( n ) + '!'", "7.5!"},
             {"string-to-number ( '1.5E3-' )", "-1500"},
             {"string-to-number ( t )", "error"},
             {"string-to-number ( '' )", "null"},
             // Dates
             {"today", "20050410"},
             {"add-days ( d , 1 )", "20040401"},
             {"add-months ( d , - 1 )", "20040229"},
             {"add-years ( 2004-02-29 , 1 )", "20050228"},
             {"add-years ( d , 9000 )", "error"},
             {"year ( d ) * 10000 + month ( d ) * 100 + day ( d )", "20040331"},
             {"first-of-month ( d )", "20040301"},
             {"last-of-month ( 2004-02-01 )", "20040229"},
             {"date-to-days-from-1900 ( 1900-01-31 )", "31"},
             {"days-from-1900-to-datetime ( 32 )", "19000201"},
             {"days-to-end-of-month ( d ) + days-to-end-of-month ( 2004-02-27 )", "2"},
             {"months-between ( e , d )", "27"},
             {"months-between ( d , 2004-04-30 )", "0"},
             {"years-between ( d , e )", "-2"},
             {"age ( d )", "10010"},
             {"year-of-ymd-interval ( age ( d ) ) * 100 + month-of-ymd-interval ( age ( e ) )", "103"},
             {"srdate-to-date ( 9912 , 20 )", "19991201"},
             {"srdate-to-date ( 20041131 , 20 )", "error"},
         })
        EXPECT_EQ(value(one.text, one.missing), one.value) << one.text << " without " << one.missing;
}

// "refused" means that none of the three result types led to a program, so no row was read. The
// last text fails by its date: even in the leap year 2004, February has no 30th day.
TEST(Calculations, RefuseWhatRowsDontHave) {
    for (const char* text : {"average ( A , B )", "share ( A , B )", "time-to-zero ( d )", "2004-02-30 + 1"})
        EXPECT_EQ(value(text), "refused") << text;
}

TEST(Calculations, ThatMakeTooLongTextsAreWrong) {
    // The quotes belong to the typed text only; the value has 2000 characters.
    const std::string half = "'" + std::string(2000, 'a') + "'";
    EXPECT_EQ(value("char-length ( " + half + " + " + half + " )"), "4000");
    // One character more than the 4000 above. The expression still compiles, and the length shows
    // as an error in the row's value rather than as a refusal.
    EXPECT_EQ(value(half + " + " + half + " + 'a'"), "error");
}

}  // namespace
}  // namespace engine
