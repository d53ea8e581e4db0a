/*
 * Checks that a source read through another process gives what the engine reads itself, and that
 * the engine copes when that process is closed early, dies, falls silent or answers nonsense. A
 * reader is opened with a specification, gives blocks of rows until an empty one, and is closed.
 * SourceSession puts rows and calculated columns on top of such a reader. To play a faulty
 * process, the tests send signals to a real one, or enter a program of their own in the settings
 * file before the reader is opened.
 */
#include "builder/engine/sources/processreader.h"

#include <gmock/gmock.h>

#include <csignal>
#include <random>

#include "builder/engine/expr/calc/dates.h"
#include "builder/engine/sources/read/columnlist.h"
#include "builder/engine/sources/read/packedrows.h"
#include "builder/engine/sources/tests/sales.h"
#include "builder/language/installation.h"

namespace engine {
namespace {

using calc::Program;
using calc::ValueType;
using enum calc::TokenCode;

constexpr int Records = 5 * RowsOfBlock + 7;  // a message from the engine is due in between

// Day, name and the values of four quarters.
std::string quarters(int records) {
    // Every record has an empty third quarter and spaces after the name, and record 3 of each
    // hundred has an x for a number. So nulls, trimming and wrong input take both ways too.
    std::string text = "Day,Name,Q1,Q2,Q3,Q4\n";
    for (int i = 0; i < records; ++i) {
        const std::string number = std::to_string(i);
        text += "31/01/1999,\"no. " + number + "  \"," + (i % 100 == 3 ? "x" : number) + ",2,," + number + "\n";
    }
    return text;
}

// Each record gives four rows, one for each quarter. The day, the name and the four quarters fill
// slots 0 to 5, which is why there are six, and calculated columns follow from slot 6.
SourceSpec quartersSpec(const std::string& path) {
    return {.kind = SourceType::DelimitedWithNames,
            .path = path,
            .arraySize = 4,
            .arrayStartMonth = 4,
            .columns = {{.offset = 0}, {.offset = 1}, {.offset = 2}},
            .slots = 6};
}

// The value doubled, the name as it is, and the day.
CalculatedColumns calculatedColumns() {
    CalculatedColumns columns{calc::ColumnSet(calc::today()), {}};
    const std::uint16_t value = columns.set.addInput(ValueType::Number), name = columns.set.addInput(ValueType::Text),
                        day = columns.set.addInput(ValueType::Date);
    // The inputs stand in the order in which they were added to the set. The stride moves the
    // value on by one slot with each row of a record, from slot 2 to 5, while name and day stay
    // where they are.
    columns.inputs = {{.slot = 2, .stride = 1}, {.slot = 1}, {.slot = 0, .format = DateInput::Dmy}};
    // The operator follows its operands: the value is taken twice and added, so 2 gives 4.
    columns.set.setProgram(
        columns.set.addCalculated("Double", ValueType::Number),
        *Program::make({{Item, ValueType::Number, value}, {Item, ValueType::Number, value}, {Plus, ValueType::Number}},
                       {}));
    columns.set.setProgram(columns.set.addCalculated("Name", ValueType::Text),
                           *Program::make({{Item, ValueType::Text, name}}, {}));
    columns.set.setProgram(columns.set.addCalculated("Day", ValueType::Date),
                           *Program::make({{Item, ValueType::Date, day}}, {}));
    // Comes after all programs have been set, since the set is used for calculating from here on.
    EXPECT_EQ(columns.set.prepare(), MessageId::None);
    return columns;
}

struct Contents {
    std::string rows;
    Outcome error = MessageId::None;
};

// Writes a record as one line, with its rows separated by semicolons. Slots 6 to 8 are the
// calculated columns behind the six slots of the source.
Contents readAll(SourceSession& source) {
    const ColumnReader value(source, {.slot = 2, .stride = 1}), doubled(source, {.slot = 6}), name(source, {.slot = 7}),
        day(source, {.slot = 8});
    Contents contents;
    Status status{};
    Outcome wrong = MessageId::None;
    for (bool newRecord; source.nextRow(newRecord, contents.error);) {
        contents.rows += newRecord ? "\n" : ";";
        contents.rows += value.text(status);
        contents.rows += " " + std::to_string(doubled.number(status)) + " " + std::to_string(static_cast<int>(status));
        contents.rows.append(" ").append(name.text(status));
        contents.rows += " " + std::to_string(day.date(status, wrong));
    }
    return contents;
}

TEST(ProcessReader, GivesWhatTheEngineReads) {
    const Sales sales(quarters(Records), {});
    SourceSession here, there;
    ASSERT_EQ(here.open(quartersSpec(sales.path), makeReader(SourceType::DelimitedWithNames)), MessageId::None);
    here.calculate(calculatedColumns());
    ASSERT_EQ(there.open(quartersSpec(sales.path), std::make_unique<ProcessReader>()), MessageId::None);
    there.calculate(calculatedColumns());
    const Contents expected = readAll(here), found = readAll(there);
    EXPECT_EQ(found.error, MessageId::None);
    // Pins down the start of the expected rows, as two equally wrong results would also be equal.
    // The day 31/01/1999 becomes 28 April for the first quarter and 28 July for the second.
    EXPECT_THAT(expected.rows, testing::StartsWith("\n0 0.000000 0 no. 0 19990428;2 4.000000 0 no. 0 19990728; "));
    // Compared as a truth value, so a failure doesn't print both long texts.
    EXPECT_TRUE(found.rows == expected.rows);
    EXPECT_EQ(there.close(), MessageId::None);
}

TEST(ProcessReader, CanBeClosedAtAnyTime) {
    const Sales sales("", {});
    for (const int records : {0, 2, Records, 3 * Records}) {
        std::ofstream(sales.path) << quarters(records);
        // Closing is tried before the first block, in the middle and long after the end, where
        // next goes on succeeding.
        for (const int blocks : {0, 1, 4, 6, 100}) {
            ProcessReader reader;
            RowBlock block;
            ASSERT_EQ(reader.open(quartersSpec(sales.path)), MessageId::None);
            const pid_t process = reader.process();
            for (int i = 0; i < blocks; ++i) ASSERT_EQ(reader.next(block, {}), MessageId::None);
            EXPECT_EQ(reader.close(), MessageId::None) << records << " records, " << blocks << " blocks";
            // Signal 0 sends nothing and only asks whether the process exists. A dead child that
            // nobody has waited for would still be found, so -1 shows that close has waited for it
            // too.
            EXPECT_EQ(kill(process, 0), -1);
        }
    }
}

TEST(ProcessReader, TellsWhenItsProcessDies) {
    const Sales sales(quarters(3 * Records), {});
    ProcessReader reader;
    RowBlock block;
    ASSERT_EQ(reader.open(quartersSpec(sales.path)), MessageId::None);
    ASSERT_EQ(reader.next(block, {}), MessageId::None);
    kill(reader.process(), SIGKILL);
    Outcome error = MessageId::None;
    // Blocks sent before the process died may still arrive, so the error can take a few calls to
    // show.
    for (int i = 0; i < 20 && error == MessageId::None; ++i) error = reader.next(block, {});
    EXPECT_EQ(error, MessageId::PipeReadFailed);
    EXPECT_THAT(error.text(), testing::HasSubstr("The process that reads the data source has ended"));
    // The failure is told once; after it the reader behaves as at the end of the rows.
    EXPECT_EQ(reader.next(block, {}), MessageId::None);
    EXPECT_EQ(block.rows(), 0u);
}

TEST(ProcessReader, NeedsAProgramThatAnswers) {
    const Sales sales("", {});
    platform::IniFile settings(language::GetLoomwrightIniFileName());
    const SourceSpec spec{.kind = SourceType::KelvaneQuery, .name = "Sales"};
    // None of these gives the greeting that the engine waits for, and no process may be left
    // behind.
    for (const char* program : {"", "/no/such/program", "/bin/false", "/bin/cat"}) {
        ASSERT_TRUE(settings.set("Quellmark Loomwright", "LoomDAB", program));
        ProcessReader reader;
        EXPECT_EQ(reader.open(spec), MessageId::PipeNotInitialized) << program;
        EXPECT_EQ(reader.process(), -1);
    }
}

// A process that lives but says nothing: from the start, or from some moment on.
TEST(ProcessReader, GivesUpASilentProcess) {
    const Sales sales(quarters(3 * Records), {});
    platform::IniFile settings(language::GetLoomwrightIniFileName());
    const std::string silent = sales.model.file("silent");
    // exec puts sleep in the place of the shell, so ending the process leaves no child that sleeps
    // on.
    std::ofstream(silent) << "#!/bin/sh\nexec sleep 600\n";
    std::filesystem::permissions(silent, std::filesystem::perms::owner_all);
    ASSERT_TRUE(settings.set("Quellmark Loomwright", "LoomDAB", silent));
    constexpr std::chrono::milliseconds Short{300};
    EXPECT_EQ(ProcessReader(Short).open({.kind = SourceType::KelvaneQuery, .name = "Sales"}),
              MessageId::PipeNotInitialized);

    ProcessReader reader(Short);
    RowBlock block;
    // A delimited file doesn't use the program set above, so this reader starts a process that
    // does answer.
    ASSERT_EQ(reader.open(quartersSpec(sales.path)), MessageId::None);
    ASSERT_EQ(reader.next(block, {}), MessageId::None);
    const pid_t process = reader.process();
    // The stopped process still exists and keeps its pipes open, so only the time limit can tell
    // that it is silent.
    kill(process, SIGSTOP);
    Outcome error = MessageId::None;
    for (int i = 0; i < 20 && error == MessageId::None; ++i) error = reader.next(block, {});
    EXPECT_EQ(error, MessageId::PipeReadFailed);
    // The reader has ended the stopped process by itself, without a call of close.
    EXPECT_EQ(kill(process, 0), -1);

    // The user can stop the engine meanwhile, and need not wait for rows that nobody wants.
    ProcessReader other;
    ASSERT_EQ(other.open(quartersSpec(sales.path)), MessageId::None);
    kill(other.process(), SIGSTOP);
    // This reader has the usual time limit, but the request to abort ends the waiting at once.
    host().abortRequested = [](int&, int&) { return true; };
    EXPECT_EQ(other.next(block, {}), MessageId::Cancelled);
}

// Answers as a process would give them for a database with one row, with some bytes changed.
TEST(ProcessReader, TakesAnyAnswer) {
    const Sales sales("", {});
    const std::string program = sales.model.file("answers"), answers = sales.model.file("bytes");
    // The script takes the numbers of its two pipe ends from the arguments, writes the prepared
    // bytes and closes its writing end. Then it reads whatever the engine sends until the engine
    // closes the pipe, so the engine never writes to a pipe without a reader.
    std::ofstream(program) << "#!/bin/bash\nr=${1#/r=} w=${2#/w=}\ncat " << answers
                           << " >&$w\nexec {w}>&-\ncat <&$r >/dev/null\n";
    std::filesystem::permissions(program, std::filesystem::perms::owner_all);
    ASSERT_TRUE(
        platform::IniFile(language::GetLoomwrightIniFileName()).set("Quellmark Loomwright", "LoomDAB", program));

    std::string good;
    // A part is its length in four bytes, followed by the bytes themselves.
    const auto part = [&good](std::string_view bytes) {
        const auto size = static_cast<std::uint32_t>(bytes.size());
        good.append(reinterpret_cast<const char*>(&size), sizeof size).append(bytes);
    };
    const std::string ok(4, '\0'), end;
    const auto message = [&](std::initializer_list<std::string_view> parts) {
        // A part of length 0 ends the message, so an ok takes 4 + 4 + 4 = 12 bytes.
        std::ranges::for_each(parts, part), part(end);
    };
    RowBlock row;
    row.room(2)[0] = Field::of("Nuts");
    row.room(2)[1] = Field::ofInteger(7);
    row.endRow(2);
    std::vector<char> rows;
    ASSERT_TRUE(packRows(row, rows));
    // The answers are all written ahead, so their order must be that of the engine's questions.
    message({GreetingReply});
    for (int reply = 0; reply < 3; ++reply) message({ok});  // to the start, the opening and the question for columns
    message({packDescription({.name = "Name", .width = 9, .sqlType = SqlType::Char}, 2),
             packDescription({.name = "Count", .sqlType = SqlType::Integer}, 2)});
    message({ok});
    message({ok});  // to the question for rows
    message({{rows.data(), rows.size()}});
    for (int reply = 0; reply < 3; ++reply) message({ok});

    // The fixed seed gives the same changes in each run, so a failure can be repeated.
    std::mt19937 random(5);
    for (int round = 0; round < 60; ++round) {
        // Rounds make 0 to 3 changes in turn, so 15 of the 60 leave the answers as they are. The
        // first 24 bytes are never changed.
        std::string bytes = good;
        for (int change = 0; change < round % 4; ++change)
            bytes[24 + random() % (bytes.size() - 24)] = static_cast<char>(random() % 300);
        std::ofstream(answers, std::ios::binary) << bytes;
        ProcessReader reader;
        RowBlock block;
        Outcome error = reader.open({.kind = SourceType::KelvaneQuery, .name = "Sales"});
        std::size_t found = 0;
        while (error == MessageId::None && (error = reader.next(block, {})) == MessageId::None && block.rows() > 0)
            found += block.rows();
        // Only unchanged answers must give their one row. With changed ones any outcome will do,
        // as long as the reader comes to an end.
        if (round % 4 == 0) {
            EXPECT_EQ(error, MessageId::None);
            EXPECT_EQ(found, 1u);
        }
        reader.close();
    }
}

TEST(ProcessReader, ReportsFailuresAndLeavesTheRestToTheEngine) {
    // One row longer than LongestRow, which the process can't read.
    const std::string bad(LongestRow + 10, ',');
    const Sales sales("a,b\n" + bad + "\n", {});
    QuerySettings settings = querySettings(sales.query);
    settings.multiProcess = true;
    ASSERT_EQ(QueryOk(sales.query, settings), MessageId::None);
    bool newRecord;
    Outcome error;
    ASSERT_EQ(OpenDataSource("", sales.query, Processes::AsQuerySays), MessageId::None);
    EXPECT_TRUE(dynamic_cast<ProcessReader*>(&openSource().reader()));
    // The failure happens in the other process and reaches the caller as an error instead of an
    // end of the rows.
    EXPECT_FALSE(GetSourceRow(sales.query, newRecord, error));
    EXPECT_EQ(error, MessageId::DaServerReadFailed);
    CloseDataSource(sales.query);

    // A missing file gives the same message as without a process.
    EXPECT_EQ(OpenDataSource(sales.model.file("missing"), sales.query, Processes::AsQuerySays),
              MessageId::CannotOpenFile);
}

}  // namespace
}  // namespace engine
