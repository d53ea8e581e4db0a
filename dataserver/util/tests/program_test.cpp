// Calculations, written by hand, and the values that they must give.
#include "dataserver/util/program.h"

#include <gtest/gtest.h>

#include <random>
#include <string>

#include "dataserver/util/tests/programbytes.h"

namespace qmds {
namespace {

using enum Opcode;

// "5", "125/2" with decimals, "2.5f" for a FLOAT64, "'text'", "state 3", "error 49".
std::string show(const Outcome& outcome) {
    const QmdsValue& value = outcome.value;
    // ResultStands passes like None, so a run that ends with it is shown by its value and not by
    // an error number.
    if (outcome.status != Error::None && outcome.status != Error::ResultStands)
        return "error " + std::to_string(static_cast<int>(outcome.status));
    // The state is looked at before the type, because a value that is missing or failed has no
    // number to print. It shows as the number of its state, "state 2" for Missing.
    if (value.state != State::Number) return "state " + std::to_string(static_cast<int>(value.state));
    char text[64];
    // The trailing f keeps the types apart: 13 prints as "13" from an INT32 and as "13f" from a
    // FLOAT64, so an expected string pins the type of a result as well as its number. What is
    // neither Text nor Int32 is read with asFloat64 and gets the f too.
    switch (value.type) {
        case ValueType::Text:
            return "'" + std::string(outcome.text) + "'";
        case ValueType::Int32:
            // The integer is shown unscaled with its decimals behind the slash, so 12.50 reads
            // "1250/2". Without decimals the format has one placeholder, and printf ignores the
            // argument left over.
            std::snprintf(text, sizeof text, value.decimals == 0 ? "%d" : "%d/%d", value.asInt32(), value.decimals);
            return text;
        default:
            std::snprintf(text, sizeof text, "%.10gf", value.asFloat64());
            return text;
    }
}

// Decodes a program, runs it and shows the outcome. A refusal by the decoder and an error of the
// run read alike, so an expected "error 54" doesn't tell which of the two steps found it.
std::string run(const Bytes& bytes, const Inputs& inputs = {}) {
    const auto program = Program::decode(bytes, Kind::Expression);
    if (!program) return "error " + std::to_string(static_cast<int>(program.error()));
    static Evaluator evaluator;  // one for all: nothing may stay from run to run
    return show(evaluator.run(*program, inputs));
}

// One entry of a table. The name only identifies the entry when it fails; the expected string is
// compared with the whole text that run gives.
struct Case {
    const char* name;
    Bytes bytes;
    const char* expected;
};

// Count is deduced from the braced list, so a table can stand directly in the call. The cases run
// in the order written and with the same inputs. That matters once the inputs hold registers,
// because a later case then finds what an earlier one stored.
template <std::size_t Count>
void check(const Case (&cases)[Count], const Inputs& inputs = {}) {
    for (const Case& one : cases) EXPECT_EQ(run(one.bytes, inputs), one.expected) << one.name;
}

const QmdsValue Price = QmdsValue::int32(1250, 2);  // 12.50

TEST(Evaluator, Calculates) {
    // The decimals and bits are filled on purpose: a stored zero must count as plain 0 whatever
    // they hold. If its 3 decimals took part, 0 + 3 would show as "3000/3" and not as "3".
    const QmdsValue zero{State::Zero, 0, ValueType::None, 3, 99};
    // Fits a 64-bit sign and magnitude, but twice this number is about -1.8e19, beyond 2^63, so
    // the sum has to become a FLOAT64.
    const QmdsValue huge{State::Number, 0, ValueType::Sint64, 0, QmeI64::of(-9'000'000'000'000'000'001).bits};
    // Holds the bits of 2.5 together with 9 decimals, which mean nothing for a FLOAT64: adding 1
    // must give 3.5.
    const QmdsValue clientNumber{State::Number, 0, ValueType::Float64, 9, std::bit_cast<std::uint64_t>(2.5)};
    // Sums bring both numbers to the larger decimals: 12.50 + 3 is 1250 + 300 = "1550/2". Products
    // multiply the integers and add the decimals: 1250 * 15 is 18750 with 2 + 1 = 3. Decimals of 5
    // + 5 = 10 are more than 9, so that product turns into a FLOAT64. The type is settled only at
    // the end, so 4000000000 - 2000000000 is an INT32 again. Growth divides by the magnitude of
    // the first value: from -40 to 50 it is 90 / 40 = 2.25.
    check({
        {"add", code(2, 3, Add), "5"},
        {"a stored zero is 0", code(zero, 3, Add), "3"},
        {"decimals never scale a FLOAT64", code(clientNumber, 1, Add), "3.5f"},
        {"sums keep the larger decimals", code(Price, 3, Add), "1550/2"},
        {"differences too", code(3, Price, Subtract), "-950/2"},
        {"products add their decimals", code(Price, QmdsValue::int32(15, 1), Multiply), "18750/3"},
        {"more than 9 decimals", code(QmdsValue::int32(3, 5), QmdsValue::int32(2, 5), Multiply), "6e-10f"},
        {"mixed types", code(Price, 0.5, Add), "13f"},
        {"too large for INT32", code(2000000000, 2000000000, Add), "4000000000f"},
        {"exact between the steps", code(2000000000, 2000000000, Add, 2000000000, Subtract), "2000000000"},
        {"too large for 64 bits", code(huge, huge, Add), "-1.8e+19f"},
        {"divide", code(Price, 5, Divide), "2.5f"},
        {"share", code(1, 4, Share), "0.25f"},
        {"divide by zero", code(5, 0, Divide), "state 3"},
        {"remainder of zero", code(5, 0, Modulus), "state 3"},
        {"overflow", code(1e300, 1e300, Multiply), "state 4"},
        {"power", code(2, 10, Power), "1024f"},
        {"power without a real value", code(-8, 0.5, Power), "state 6"},
        {"infinite power", code(0, -1, Power), "state 4"},
        {"remainder has the sign of the first", code(-7, 3, Modulus), "-1"},
        {"remainder of decimals", code(Price, 5, Modulus), "250/2"},
        {"min", code(Price, 12, Min), "12"},
        {"max", code(Price, 12, Max), "1250/2"},
        {"int towards 0", code(QmdsValue::int32(-1299, 2), WholePart), "-12"},
        {"int of a FLOAT64", code(-12.9, WholePart), "-12"},
        {"negate", code(Price, Negate), "-1250/2"},
        {"magnitude", code(-2.5, Magnitude), "2.5f"},
        {"change", code(40, 50, Change), "10"},
        {"growth", code(40, 50, PercentGrowth), "0.25f"},
        {"growth from a loss", code(-40, 50, PercentGrowth), "2.25f"},
        {"growth from nothing", code(0, 50, PercentGrowth), "state 3"},
        {"swap", code(1, 2, Swap, Subtract), "1"},
        {"nothing", code(), "state 11"},
        {"noop", code(Noop, 7, Noop), "7"},
    });
}

// A state other than Number travels through calculations, and the higher one wins: Missing (2)
// with Denied (5) gives 5. And and Or look past it only when the other side settles the answer, so
// missing And 0 is 0 while missing And 1 stays missing.
TEST(Evaluator, DecidesWithMissingValues) {
    const State missing = State::Missing;
    // IgnoreNulls, NullsAreZero and NullPrevails act on the instructions after them. In "from here
    // on", 5 + missing is already missing when NullsAreZero comes, and only then does missing + 1
    // give 1. IgnoreNulls lets a sum or difference go on with the value present, so missing - 5 is
    // -5, but a quotient needs both. Texts compare character by character, which puts "10" before
    // "9".
    check({
        {"less", code(1, 2, Less), "1"},
        {"equal in value", code(Price, 12.5, Equal), "1"},
        {"not equal", code(Price, 12.5, NotEqual), "0"},
        {"less or equal", code(3, 2, LessOrEqual), "0"},
        {"greater or equal", code(3, 3, GreaterOrEqual), "1"},
        {"greater than missing", code(3, missing, Greater), "state 2"},
        {"texts as texts", code("10", "9", Less), "1"},
        {"a text is no number", code("10", 1, Add), "state 8"},
        {"and", code(2, 0.5, And), "1"},
        {"false decides", code(missing, 0, And), "0"},
        {"true doesn't", code(missing, 1, And), "state 2"},
        {"true decides", code(1, State::Denied, Or), "1"},
        {"false doesn't", code(0, missing, Or), "state 2"},
        {"not", code(0, Not), "1"},
        {"not missing", code(missing, Not), "state 2"},
        {"is null", code(PushMissing, IsNull), "1"},
        {"zero is not null", code(0, IsNull), "0"},
        {"an error is not null", code(1, 0, Divide, IsNull), "0"},
        {"iff", code(1, 10, 20, Choose), "10"},
        {"a missing condition is not true", code(missing, 10, 20, Choose), "20"},
        {"only the chosen value counts", code(1, 10, State::Denied, Choose), "10"},
        {"state of a value", code(missing, PushState), "2"},
        {"the higher state wins", code(missing, State::Denied, Add), "state 5"},
        {"missing makes missing", code(5, missing, Add), "state 2"},
        {"left out", code(IgnoreNulls, 5, missing, Add), "5"},
        {"left out in front", code(IgnoreNulls, missing, 5, Subtract), "-5"},
        {"no ratio without both", code(IgnoreNulls, 5, missing, Divide), "state 2"},
        {"errors are never left out", code(IgnoreNulls, 5, State::Denied, Add), "state 5"},
        {"counts as zero", code(NullsAreZero, 5, missing, Multiply), "0"},
        {"division by missing as zero", code(NullsAreZero, 5, missing, Divide), "state 3"},
        {"from here on", code(5, missing, Add, NullsAreZero, 1, Add), "1"},
        {"prevails again", code(NullsAreZero, NullPrevails, 5, missing, Add), "state 2"},
        {"division by zero as missing", code(IgnoreDivideByZero, 5, 0, Divide), "state 2"},
    });
}

// The way in which clients write an average: a counter below the running sum.
template <class... Arguments>
Bytes countedAverage(const Arguments&... arguments) {
    // For 1, 2 and 6 the counter ends at 3 and the sum above it at 9. Each argument is added
    // before its IncrementCounter, so that the sum is again the one value above the counter when
    // it is raised.
    Bytes bytes = part(OpenCounter, 0.0);
    (bytes << ... << part(arguments, Add, IncrementCounter));
    // Divide takes the lower value as the dividend. The sum lies on top, so it must first change
    // places with the counter: 9 / 3, not 3 / 9.
    return bytes << Swap << Divide;
}

// ArgumentsBegin marks where a list starts, and the list instruction takes the values back to the
// nearest mark. So the inner average of 4 and 8 is 6, the maximum of 2 and 6 is 6, and the 10
// below both lists is left for 10 - 6 = 4.
TEST(Evaluator, AveragesListsAndCounters) {
    const State missing = State::Missing;
    // Missing values leave the count of an average as well as its sum: 3 and 6 give 9 / 2 = 4.5,
    // but with NullsAreZero 9 / 3 = 3. An even median is the mean of the middle two: of 1, 3, 4, 9
    // it is 3.5. Arithmetic on a counter makes a plain number of it, so a later IncrementCounter
    // finds none and fails with 49.
    check({
        {"minimum", code(ArgumentsBegin, 3, missing, Price, 1.5, ListMin), "1.5f"},
        {"maximum", code(ArgumentsBegin, 3, missing, Price, ListMax), "1250/2"},
        {"average of the present", code(ArgumentsBegin, 3, missing, 6, ListAverage), "4.5f"},
        {"missing as zero", code(NullsAreZero, ArgumentsBegin, 3, missing, 6, ListAverage), "3f"},
        {"missing prevails", code(NullPrevails, ArgumentsBegin, 3, missing, 6, ListAverage), "state 2"},
        {"errors prevail", code(ArgumentsBegin, 3, part(1, 0, Divide), ListMin), "state 3"},
        {"nothing present", code(ArgumentsBegin, missing, ListAverage), "state 2"},
        {"odd median", code(ArgumentsBegin, 9, 1, 3, ListMedian), "3"},
        {"even median", code(ArgumentsBegin, 9, 1, 3, 4, ListMedian), "3.5f"},
        {"nested lists", code(10, ArgumentsBegin, 2, part(ArgumentsBegin, 4, 8, ListAverage), ListMax, Subtract), "4f"},
        {"list never begun", code(3, ListMin), "error 49"},
        {"counted average", code(countedAverage(1, 2, 6)), "3f"},
        {"nested averages", code(countedAverage(1, countedAverage(2, 4), 8)), "4f"},
        {"counter", code(OpenCounter, IncrementCounter, IncrementCounter, DecrementCounter, LoadCounter, Add), "2"},
        {"counter back to zero", code(OpenCounter, IncrementCounter, ZeroCounter), "0"},
        {"a counter that was used is closed", code(OpenCounter, 5, Add, IncrementCounter), "error 49"},
        {"no counter", code(5, IncrementCounter), "error 49"},
    });
}

TEST(Evaluator, JumpsToPositionsCountedFromOne) {
    // The target must stay a 16-bit operand, since the 3 bytes of a jump enter into the positions
    // computed below.
    const auto jump = [](Opcode opcode, std::int16_t target) { return with(opcode, target); };
    // A pushed number takes 15 bytes, a jump 3: the 8 lies at 37, the end at 52.
    const auto either = [&](auto condition) { return code(condition, jump(JumpUnless, 37), 7, jump(Jump, 52), 8); };
    // Thirty thousand steps a hundred thousand times would take 20 seconds for one cell.
    Bytes longLoop = part(OpenCounter);
    // IncrementCounter has no operand and so fills the loop byte by byte. The jump goes back to
    // position 2, just behind OpenCounter, so the counter is opened once and a round is some
    // thirty thousand steps.
    longLoop.resize(30000, static_cast<std::uint8_t>(IncrementCounter));
    // Position 2 is the first IncrementCounter. JumpUnless takes the result of the comparison off
    // the stack, so nothing piles up from round to round and the counter itself remains as the
    // result.
    const Bytes countToFive = code(OpenCounter, IncrementCounter, LoadCounter, 5, GreaterOrEqual, jump(JumpUnless, 2));
    // Endless programs must end in an error, 48 when they only take steps and 83 when each round
    // also keeps something more, be it a number, an open list or a copy of a text. In the last
    // case the text takes 1 + 2000 + 1 = 2002 bytes and the first StoreValue 2, so 2005 is the
    // LoadValue, and the loop copies the text without pushing it anew. A jump to 3 lands in the
    // operand of the jump itself and is refused.
    check({
        {"true goes on", either(1), "7"},
        {"zero jumps", either(0), "8"},
        {"missing jumps", either(State::Missing), "8"},
        {"back until a counter is 5", countToFive, "5"},
        {"out of the program", code(jump(Jump, 90)), "error 54"},
        {"before the program", code(jump(Jump, 0)), "error 54"},
        {"into an operand", code(jump(Jump, 3)), "error 54"},
        {"for ever", code(jump(Jump, 1)), "error 48"},
        {"for ever, with a growing stack", code(1, jump(Jump, 1)), "error 83"},
        {"for ever, in a long loop", code(longLoop, jump(Jump, 2)), "error 48"},
        {"for ever, with lists that nobody ends", code(ArgumentsBegin, jump(Jump, 1)), "error 83"},
        {"for ever, with copies of a text",
         code(std::string(2000, 'a').c_str(), with(StoreValue, std::uint8_t{1}), with(LoadValue, std::uint8_t{1}),
              with(StoreValue, std::uint8_t{1}), jump(Jump, 2005)),
         "error 83"},
    });
}

TEST(Evaluator, TakesWhatItIsGiven) {
    const QmdsValue measures[] = {QmdsValue::int32(6), Price, QmdsValue::absent(State::Missing)};
    const char texts[] = "New York\0Boston";
    // The numbers of text operands are offsets into texts. "New York" and its terminator fill 0 to
    // 8, so 9 is the start of "Boston"; 1000 lies outside the buffer and has to give a state
    // instead of a read.
    const QmdsValue operands[] = {
        QmdsValue::int32(40), {State::Number, 0, ValueType::Text, 0, 9}, {State::Number, 0, ValueType::Text, 0, 1000}};
    // The third member is the pointer to the registers; null means that no registers are shared
    // here.
    const Inputs inputs{measures, operands, nullptr, {texts, sizeof texts}};
    const Bytes cityText = part(with(PushCategoryText, std::uint32_t{7}).put(TextKind::Label));
    // Query and PushCategoryText each take the next operand, in the order of the program. That is
    // why cases begin with a Query: it uses up the 40, and cityText then gets the offset 9. A
    // second cityText gets the 1000, and a fourth Query finds nothing left. For Match the pattern
    // lies on top of the text, so "a.c", "abc" need the Swap.
    check(
        {
            {"measures", code(measure(0), measure(1), Multiply), "7500/2"},
            {"a missing measure", code(measure(0), measure(2), Add), "state 2"},
            {"no such measure", code(measure(3)), "error 57"},
            {"a queried cell", code(with(Domain, std::uint32_t{5}), Query, measure(0), Subtract), "34"},
            {"a category's text", code(Query, cityText), "'Boston'"},
            {"a text outside its buffer", code(Query, cityText, cityText), "state 8"},
            {"more operands than given", code(Query, Query, Query, Query), "error 57"},
            {"pattern", code(Query, cityText, "^bo.*n$", with(Match, std::uint8_t{0})), "1"},
            {"its case matters", code(Query, cityText, "^bo", with(Match, std::uint8_t{1})), "0"},
            {"mismatch", code(Query, cityText, "York", with(Mismatch, std::uint8_t{2})), "1"},
            {"a pattern that isn't constant", code("a.c", "abc", Swap, with(Match, std::uint8_t{0})), "1"},
            {"pattern options", code("a", "a", with(Match, std::uint8_t{16})), "error 162"},
        },
        inputs);
}

// The cases build on each other through the one Registers object: 200 can't be loaded at first,
// then Price is stored there, then another program loads it. Changing their order changes the
// results.
TEST(Evaluator, KeepsRegistersForTheNextProgram) {
    Registers registers;
    const Inputs inputs{{}, {}, &registers, {}};
    const auto store = [](std::uint8_t number) { return with(StoreValue, number); };
    const auto load = [](std::uint8_t number) { return with(LoadValue, number); };
    // StoreValue takes its value off the stack, so a program that only stores ends as an empty
    // one, with state 11. MarkCurrentValue leaves it there: 4 * 2 is still 8, while the next
    // program reads the 4. A loaded text must not change when its register is overwritten, hence
    // 'old' after "new" was stored.
    check(
        {
            {"never stored", code(load(200)), "error 164"},
            {"stored, nothing left", code(Price, store(200)), "state 11"},
            {"loaded", code(load(200)), "1250/2"},
            {"current value stays on the stack", code(4, MarkCurrentValue, 2, Multiply), "8"},
            {"current value", code(UseCurrentValue), "4"},
            {"a text outlives its register", code("old", store(1), load(1), "new", store(1)), "'old'"},
            {"the current value is marked, not stored", code(4, store(0)), "error 162"},
        },
        inputs);
    EXPECT_EQ(registers.text(1), "new");
    EXPECT_EQ(run(code(load(200))), "error 164") << "without registers, each run has its own";
}

TEST(Evaluator, TellsWhichConditionsHold) {
    const auto condition = [](std::uint8_t number) { return with(Condition, number); };
    // Each Condition takes the truth value before it and sets the bit of its own number. With 15
    // the range from 10 to 20 holds and sets bit 3, with -5 only the second test holds and sets
    // bit 31, and with 30 neither does.
    const auto program = Program::decode(
        code(UseCurrentValue, 10, GreaterOrEqual, UseCurrentValue, 20, LessOrEqual, And, condition(3),  //
             UseCurrentValue, 0, Less, condition(31)),
        Kind::Filter);
    ASSERT_TRUE(program);
    Evaluator evaluator;
    for (const auto& [value, expected] : {std::pair{15, 1u << 3}, {-5, 1u << 31}, {30, 0u}}) {
        Registers registers;
        // What UseCurrentValue reads can be stored from outside before the run. Fresh registers
        // for each value keep one round from reading the number of another.
        registers.store(Registers::CurrentValue, QmdsValue::int32(value));
        EXPECT_EQ(evaluator.run(*program, {{}, {}, &registers, {}}).conditions, expected) << value;
    }
    // One bit per condition in 32 bits makes 31 the highest number, so 32 is refused when the
    // program is decoded.
    EXPECT_EQ(Program::decode(code(1, condition(32)), Kind::Filter).error(), Error::ZeroOperand);
}

// Programs over measures take short ways of their own; these must give what the plain instructions give.
TEST(Evaluator, ComputesWithMeasuresAsWithNumbers) {
    // Values at the edges of the number types: near the end of INT32, with 9 and with 40 decimals,
    // a FLOAT64 whose double overflows, a stored zero with leftover bits, a number with a flag
    // set, 2^62, whose double no longer fits 63 bits, and a type made by a cast.
    const QmdsValue values[] = {QmdsValue::int32(7),
                                QmdsValue::int32(-2147483647, 2),
                                QmdsValue::int32(5, 9),
                                QmdsValue::int32(3, 40),
                                QmdsValue::float64(1e308),
                                {State::Zero, 0, ValueType::None, 0, 5},
                                {State::Number, 0x80, ValueType::Int32, 1, 12},
                                {State::Number, 0, ValueType::Sint64, 0, QmeI64::of(std::int64_t{1} << 62).bits},
                                {State::Number, 0, static_cast<ValueType>(9), 0, 5},
                                QmdsValue::absent(State::Missing)};
    for (const QmdsValue& a : values)
        for (const QmdsValue& b : values)
            for (const Opcode opcode : {Add, Subtract, Multiply}) {
                const QmdsValue measures[] = {a, b};
                // The second program pushes b before a and swaps them, so both compute a with b in
                // the same order, which Subtract depends on. The 1 at the bottom takes no part;
                // the result is the value on top.
                EXPECT_EQ(run(code(measure(0), measure(1), opcode), {.measures = measures}),
                          run(code(1, b, a, Swap, opcode)))
                    << static_cast<int>(opcode);
            }
}

TEST(Program, ListsItsOperandsInOrder) {
    const auto id = [](std::uint32_t number) { return number; };
    const Bytes bytes = code(with(Domain, id(11)), with(RollupGroup, id(12)), with(RollupGroup, id(13)), EndRollupGroup,
                             Query, Query, Add, with(PushMeasureId, id(14)), Add);
    // The number behind End must not be read: length() has to equal bytes.size(), without the 15
    // bytes of the 99.
    const auto program = Program::decode(part(bytes, 99), Kind::CalculatedQuery);
    ASSERT_TRUE(program);
    EXPECT_EQ(program->length(), bytes.size());
    ASSERT_EQ(program->operands().size(), 3u);
    // The domain parts belong to the Query that follows them and are used up by it, so the second
    // Query has none. EndRollupGroup carries no number and is listed with 0, which keeps the
    // grouping visible.
    EXPECT_EQ(program->operands()[0].domain,
              (std::vector<DomainPart>{{Domain, 11}, {RollupGroup, 12}, {RollupGroup, 13}, {EndRollupGroup, 0}}));
    EXPECT_TRUE(program->operands()[1].domain.empty());
    EXPECT_EQ(program->operands()[2].id, 14u);
    EXPECT_FALSE(program->isSingleQuery());
    EXPECT_TRUE(Program::decode(code(with(Domain, id(11)), Query), Kind::CalculatedQuery)->isSingleQuery());
}

TEST(Program, RefusesWhatItsKindMayNotHold) {
    const Bytes categoryId = code(with(PushCategoryId, std::uint32_t{1}));
    EXPECT_TRUE(Program::decode(categoryId, Kind::CategoryCalculation));
    EXPECT_EQ(Program::decode(categoryId, Kind::CalculatedQuery).error(), Error::InvalidInstruction);
    // part leaves out the End that code adds, and a program without it is malformed.
    EXPECT_EQ(Program::decode(part(1, 2, Add), Kind::Expression).error(), Error::MalformedExpression);
    EXPECT_EQ(run(code(1, Opcode{60})), "error 48") << "read, but can't be run";
    // The measures are 12.50 and 5, and 12.50 / 5 is 2.5. The array behind the list lives until
    // the end of the whole expression, so it has to be written in the same statement as the run.
    EXPECT_EQ(show(Evaluator().run(*Program::fromHex("15000015010005"
                                                     "01",
                                                     Kind::MeasureCalculation),
                                   {.measures = std::initializer_list<QmdsValue>{Price, QmdsValue::int32(5)}})),
              "2.5f");
    EXPECT_FALSE(Program::fromHex("1g01", Kind::MeasureCalculation));
}

// Any bytes are read and run to an end, and never touch what isn't theirs.
TEST(Program, SurvivesRandomBytes) {
    // The fixed seed makes the same programs on each run, so a failure can be repeated.
    std::mt19937 random(20);
    const QmdsValue values[] = {QmdsValue::int32(6), Price, QmdsValue::absent(State::Missing),
                                QmdsValue::float64(-1e300)};
    const char texts[] = "one\0two";
    Registers registers;
    Evaluator evaluator;
    // Opcodes that the evaluator knows come often, so that programs get somewhere.
    std::vector<std::uint8_t> known;
    for (int opcode = 0; opcode < 256; ++opcode)
        if (opcodeInfo(static_cast<std::uint8_t>(opcode)).allowedIn(Kind::Expression))
            known.push_back(static_cast<std::uint8_t>(opcode));
    int finished = 0;
    for (int round = 0; round < 30000; ++round) {
        Bytes bytes;
        for (int i = static_cast<int>(random() % 24); i > 0; --i) {
            // A quarter of the pieces are numbers, a quarter texts and half bare opcodes. An
            // opcode that wants an operand gets none here and takes the bytes that come next,
            // whatever they are.
            switch (random() % 4) {
                case 0:
                    bytes << values[random() % std::size(values)];
                    break;
                case 1:
                    bytes << (random() % 2 == 0 ? "a.*" : "two");
                    break;
                default:
                    bytes.push_back(known[random() % known.size()]);
            }
            // A byte below 40 and a 0 can serve as a two-byte operand, low byte first, that is
            // small enough to be a jump target or the index of a measure.
            if (random() % 4 == 0) bytes.push_back(static_cast<std::uint8_t>(random() % 40)), bytes.push_back(0);
        }
        const auto program = Program::decode(code(bytes), Kind::Expression);
        if (!program) continue;
        // Evaluator and registers are shared by the rounds, so a program also meets what earlier
        // ones stored. The same four values serve as measures and as operands.
        const Outcome outcome = evaluator.run(*program, {values, values, &registers, {texts, sizeof texts}});
        finished += outcome.status == Error::None;
    }
    // Without this the test would also pass if the decoder refused every program and nothing was
    // ever run.
    EXPECT_GT(finished, 1000);
}

}  // namespace
}  // namespace qmds
