/*
 * Tests sets of calculated columns from definition to served value, and the loading of programs.
 * Prices plays the source, and SalesColumns defines columns that depend on each other. The usual
 * order is to add columns, set their programs, prepare, compute and then ask for values; a packed
 * result can take the place of computing. The last test damages a saved program many times and
 * runs whatever still loads.
 */
#include "builder/engine/expr/calc/columns.h"

#include <gtest/gtest.h>

#include <random>

#include "builder/language/outcome.h"

namespace calc {
namespace {

using enum TokenCode;
using enum ValueType;

// A source with two columns: prices as texts, of which "x" is no number and "" is missing, and the same as names.
class Prices : public RowSource {
  public:
    explicit Prices(std::vector<std::string> rows) : rows_(std::move(rows)) {}

    // The number of the column is ignored: both inputs are served from the same rows.
    void read(std::uint16_t, std::size_t first, std::span<double> numbers, std::span<Status> states) override {
        for (std::size_t row = 0; row < numbers.size(); ++row)
            numbers[row] = ParseSourceNumber(rows_[first + row], 0, states[row]);
    }
    // No date column is added as an input, so a call is an error.
    void read(std::uint16_t, std::size_t, std::span<calc::Date>, std::span<Status>) override { FAIL(); }
    void read(std::uint16_t, std::size_t first, std::span<std::string_view> texts, std::span<Status> states,
              Surroundings& memory) override {
        for (std::size_t row = 0; row < texts.size(); ++row) {
            // The joined text is a temporary, so it has to be kept in the memory of the caller.
            // Its trailing blanks are there to be dropped: the results expect "<10>" without them.
            texts[row] = memory.keep("<" + rows_[first + row] + ">  ").value;
            states[row] = rows_[first + row].empty() ? Status::Null : Status::Ok;
        }
    }

  private:
    std::vector<std::string> rows_;
};

// Members are initialised in the order they are declared, so the set exists before columns are
// added to it. The date given to it is what Today returns.
struct SalesColumns {
    ColumnSet set{20040305};
    std::uint16_t price = set.addInput(Number), name = set.addInput(Text);
    std::uint16_t total = set.addCalculated("Total", Number), tax = set.addCalculated("Tax", Number);
    std::uint16_t mark = set.addCalculated("Mark", Text), day = set.addCalculated("Day", ValueType::Date);

    // Total = price + tax, where tax, which is defined later, is price / 5. Mark = name. Day = today.
    SalesColumns() {
        // For a price of 10 this is 10 + 10 / 5 = 12. It comes out only if prepare has tax
        // computed before total.
        set.setProgram(total, *Program::make({{Item, Number, price}, {Item, Number, tax}, {Plus, Number}}, {}));
        set.setProgram(tax, *Program::make({{Item, Number, price}, {TokenCode::Constant, Number, 0}, {Divide, Number}},
                                           {{Number, 5, {}}}));
        set.setProgram(mark, *Program::make({{Item, Text, name}}, {}));
        set.setProgram(day, *Program::make({{Today}}, {}));
        // EXPECT, because the ASSERT macros return from the function and can't stand in a
        // constructor.
        EXPECT_EQ(set.prepare(), MessageId::None);
    }
};

// All that a column serves in one line: "12 mark 20040305", or its statuses.
std::string served(const SalesColumns& columns, std::size_t row) {
    // Each value is followed by its status: 0 for good, 1 for wrong, -1 for missing.
    Status total{}, mark{}, day{};
    const double number = columns.set.number(columns.total, row, 0, total);
    const std::string text = columns.set.text(columns.mark, row, mark);
    const std::uint32_t date = columns.set.date(columns.day, row, 0, day);
    return numberText(number) + '/' + std::to_string(int(total)) + ' ' + text + '/' + std::to_string(int(mark)) + ' ' +
           std::to_string(date) + '/' + std::to_string(int(day));
}

TEST(Columns, AreComputedForEachRow) {
    SalesColumns columns;
    // Three rows more than a block, so that a second, short block is computed. The missing price
    // lies in that one, the wrong price in the first.
    std::vector<std::string> rows(BlockRows + 3, "10");
    rows[1] = "x";
    rows[BlockRows + 1] = "";
    Prices source(rows);
    columns.set.compute(source, rows.size());
    const auto expectResults = [&](const SalesColumns& found) {
        EXPECT_EQ(served(found, 0), "12/0 <10>/0 20040305/0");
        // Mark and day don't use the price, yet they are wrong in this row too.
        EXPECT_EQ(served(found, 1), "0/1 /1 0/1");  // one bad input, and the next row is clean
        EXPECT_EQ(served(found, 2), "12/0 <10>/0 20040305/0");
        // Unlike a wrong input, a missing one leaves the day alone, which doesn't depend on it.
        EXPECT_EQ(served(found, BlockRows + 1), "0/-1 /-1 20040305/0");
        EXPECT_EQ(served(found, BlockRows + 2), "12/0 <10>/0 20040305/0");
    };
    expectResults(columns);

    const std::vector<std::byte> packed = columns.set.pack();
    // Has the same definitions but computes nothing: its values come from the packed bytes alone.
    SalesColumns other;
    EXPECT_TRUE(other.set.unpack(packed, rows.size()));
    expectResults(other);
    // Bytes for another number of rows are refused, and so are bytes that end too early.
    EXPECT_FALSE(other.set.unpack(packed, rows.size() + 1));
    EXPECT_FALSE(other.set.unpack(std::span(packed).first(packed.size() - 1), rows.size()));
}

TEST(Columns, ArePackedOnTheirBoundaries) {
    ColumnSet set(20040305);
    const std::uint16_t text = set.addCalculated("Text", Text), number = set.addCalculated("Number", Number);
    set.setProgram(text, *Program::make({{TokenCode::Constant, Text, 0}}, {{Text, 0, "A  "}}));
    set.setProgram(number, *Program::make({{TokenCode::Constant, Number, 0}}, {{Number, 1, {}}}));
    ASSERT_EQ(set.prepare(), MessageId::None);
    Prices source({});
    set.compute(source, 1);
    // Two flags, length and "A", then the number at 8.
    const std::vector<std::byte> packed = set.pack();
    // The blanks after "A" are not packed, so the length at 2 is 1. Flags, length and letter take
    // 5 bytes, and 3 more fill up to the boundary at 8. The number 1 is 0x3FF0000000000000 as a
    // double; its highest byte, 0x3F, comes last.
    ASSERT_EQ(packed.size(), 16u);
    EXPECT_EQ(packed[2], std::byte{1});
    EXPECT_EQ(packed[4], std::byte{'A'});
    EXPECT_EQ(packed[15], std::byte{0x3F});
}

TEST(Columns, ServeValuesAsTheyAreWanted) {
    ColumnSet set(20040305);
    const std::uint16_t text = set.addCalculated("Text", Text), number = set.addCalculated("Number", Number);
    set.setProgram(text, *Program::make({{TokenCode::Constant, Text, 0}}, {{Text, 0, "12.5"}}));
    set.setProgram(number, *Program::make({{TokenCode::Constant, Number, 0}}, {{Number, 40000.75, {}}}));
    ASSERT_EQ(set.prepare(), MessageId::None);
    Prices source({});
    set.compute(source, 1);
    Status status{};
    // With one decimal wanted, the number comes as a whole count of tenths: 12.5 gives 125.
    EXPECT_EQ(set.number(text, 0, 1, status), 125);
    EXPECT_EQ(set.text(number, 0, status), "40000.75");
    // The fraction is cut off, not rounded, which would give 40001.
    EXPECT_EQ(set.integer(number, 0, 0, -2147483648, 2147483647, status), 40000);
    EXPECT_EQ(status, Status::Ok);
    // 40000 is more than 32767: the result is 0 and the status tells of the error.
    EXPECT_EQ(set.integer(number, 0, 0, -32768, 32767, status), 0);
    EXPECT_EQ(status, Status::Error);
}

// Each column reads the other, so there is no order to compute them in. The message has to name a
// column of the circle.
TEST(Columns, ThatNeedThemselvesAreRefused) {
    ColumnSet set(20040305);
    const std::uint16_t first = set.addCalculated("First", Number), second = set.addCalculated("Second", Number);
    set.setProgram(first, *Program::make({{Item, Number, second}}, {}));
    set.setProgram(second, *Program::make({{Item, Number, first}}, {}));
    const language::Outcome error = set.prepare();
    EXPECT_EQ(error, MessageId::ColumnNotCalculable);
    EXPECT_NE(error.text().find("First"), std::string::npos);
}

TEST(Programs, ThatAreDamagedAreRefused) {
    // If "text column 0 equals a" then 2, else the larger of column 1 and itself. The program has
    // constants of both sizes, a list and a truth value, and its stack reaches four: the truth
    // value, 2 and both arguments of Max.
    const Program program = *Program::make({{Item, Text, 0},
                                            {TokenCode::Constant, Text, 0},
                                            {Equal, Text},
                                            {TokenCode::Constant, Number, 1},
                                            {Item, Number, 1},
                                            {Item, Number, 1},
                                            {Max, Number, 2},
                                            {If, Number}},
                                           {{Text, 0, "a"}, {Number, 2, {}}});
    const std::vector<std::byte> saved = program.save();
    ASSERT_TRUE(Program::load(saved));
    for (std::size_t size = 0; size < saved.size(); ++size) EXPECT_FALSE(Program::load(std::span(saved).first(size)));

    // What is accepted all the same can be run.
    std::mt19937 random(1);
    Surroundings around;
    // Texts are the largest values, so the buffer is long enough even when a damaged program reads
    // the column as another type.
    std::vector<std::string_view> values(BlockRows, "text");
    std::vector<std::uint8_t> marks(BlockRows);
    for (int i = 0; i < 20000; ++i) {
        std::vector<std::byte> damaged = saved;
        // Overwrites one to three bytes. About half of the new values are drawn from below 90, the
        // others from the whole range of a byte.
        for (unsigned hits = 1 + random() % 3; hits > 0; --hits)
            damaged[random() % damaged.size()] = std::byte(random() % (random() % 2 ? 256 : 90));
        const std::optional<Program> loaded = Program::load(damaged);
        if (!loaded) continue;
        // As many columns as the lower 15 bits of an operand can number, for both kinds, so each
        // Item finds one. They all share one buffer.
        const std::vector<Values> columns(CalculatedColumn, {values.data(), marks.data()});
        // The result isn't compared: the run only has to come to its end.
        Evaluator(*loaded).run(columns, columns, 4, around);
    }
}

}  // namespace
}  // namespace calc
