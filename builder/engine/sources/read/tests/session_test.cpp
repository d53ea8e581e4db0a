/*
 * Checks reading through SourceSession and the ColumnReaders that take typed values from its
 * current row. The tests open a small file, step with nextRow() and ask for values, whose status
 * tells null and error apart. Other tests cover rows made from arrays of months, fields of fixed
 * width, portable dictionaries and files that can't be opened. Random files of fixed width are
 * compared with plainRows(), a simple second implementation.
 */
#include <gmock/gmock.h>

#include <random>

#include "builder/engine/sources/read/portabledictionary.h"
#include "builder/engine/sources/read/tests/sourcefiles.h"

namespace engine {
namespace {

// `source` must stand before `error`, because members are initialized in this order and the
// outcome comes from opening the source.
struct Open {
    explicit Open(const SourceSpec& spec) : error(source.open(spec, makeReader(spec.kind))) {}
    SourceSession source;
    Outcome error;
    bool newRecord = false;
};

TEST(SourceSession, GivesValuesOfRows) {
    const SourceFiles files;
    Open open({.kind = SourceType::DelimitedWithNames,
               .path = files.write("sales", "Date,Product,Revenue,Note\n31/12/99,Nuts,1.234,5\n1/2/2005,,x\n"),
               .separator = ',',
               .thousands = '.',
               .decimalPoint = ','});
    // `none` has no slot, so it reads as null in any row. With '.' for thousands and ',' for
    // decimals, "1.234" is 1234, and scale 2 makes it 123400.
    const ColumnReader date(open.source, {.slot = 0, .format = DateInput::Dmy}), product(open.source, {.slot = 1}),
        revenue(open.source, {.slot = 2, .scale = 2}), none(open.source, {});
    Status status;
    ASSERT_TRUE(open.source.nextRow(open.newRecord, open.error));
    EXPECT_EQ(date.date(status, open.error), 19991231u);
    EXPECT_EQ(product.text(status), "Nuts");
    EXPECT_EQ(revenue.number(status), 123400);
    none.number(status);
    EXPECT_EQ(status, Status::Null);

    ASSERT_TRUE(open.source.nextRow(open.newRecord, open.error));
    // Day comes first, so 1/2/2005 is the first of February.
    EXPECT_EQ(date.date(status, open.error), 20050201u);
    EXPECT_EQ(product.text(status), "");
    EXPECT_EQ(status, Status::Null);
    EXPECT_EQ(revenue.number(status), 0);
    // "x" is no number: the value is 0, and only the status tells it from a real zero. The empty
    // product before it is null, not an error.
    EXPECT_EQ(status, Status::Error);

    EXPECT_FALSE(open.source.nextRow(open.newRecord, open.error));
    // Asking again behind the last row is allowed and still no error.
    EXPECT_FALSE(open.source.nextRow(open.newRecord, open.error));
    EXPECT_EQ(open.error, MessageId::None);
}

TEST(SourceSession, MakesARowOfEachMonth) {
    const SourceFiles files;
    // One date and the values 0 to 11; each of the two lines gives twelve rows.
    std::string text = "19990131";
    for (int month = 0; month < 12; ++month) text += "," + std::to_string(month);
    Open open({.kind = SourceType::Delimited,
               .path = files.write("months", text + "\n" + text),
               .arraySize = 12,
               .arrayStartMonth = 7});
    // The stride moves the value one slot on with each row of a record, while the date stays at
    // slot 0.
    const ColumnReader date(open.source, {.slot = 0}), value(open.source, {.slot = 1, .stride = 1});
    std::vector<std::uint32_t> dates;
    Status status;
    for (int row = 0; open.source.nextRow(open.newRecord, open.error); ++row) {
        EXPECT_EQ(open.newRecord, row % 12 == 0);
        EXPECT_EQ(value.number(status), row % 12);
        dates.push_back(date.date(status, open.error));
    }
    ASSERT_EQ(dates.size(), 24u);
    // The year of the date begins in July, so the first row is July 1999 and the seventh January
    // 2000. Day 31 comes back as 28.
    EXPECT_EQ(dates[0], 19990728u);
    EXPECT_EQ(dates[6], 20000128u);
}

TEST(SourceSession, CutsFieldsOfFixedWidth) {
    const SourceFiles files;
    // Three ways to write the same rows. Widths count characters, so ü takes one place, be it two
    // bytes of UTF-8 or the single byte FC. The empty first line gives no row, and the short last
    // row has no number, which is null.
    struct {
        SourceType kind;
        const char* text;
    } const cases[] = {{SourceType::FixedText, "\nab  12\r\nüd  7\ncd\n"},
                       {SourceType::FixedTextWithoutLineEnds, "ab  12üd  7 cd"},
                       {SourceType::FixedText, "ab  12\n\xFC\x64  7\ncd"}};
    for (const auto& with : cases) {
        Open open({.kind = with.kind, .path = files.write("fixed", with.text), .columns = {{0, 4}, {4, 2}}});
        const ColumnReader name(open.source, {.slot = 0, .width = 4}), number(open.source, {.slot = 4, .width = 2});
        Status status;
        ASSERT_TRUE(open.source.nextRow(open.newRecord, open.error));
        EXPECT_EQ(name.text(status), "ab");
        EXPECT_EQ(number.number(status), 12);
        ASSERT_TRUE(open.source.nextRow(open.newRecord, open.error));
        EXPECT_EQ(name.text(status), "üd");
        EXPECT_EQ(number.number(status), 7);
        ASSERT_TRUE(open.source.nextRow(open.newRecord, open.error));
        EXPECT_EQ(name.text(status), "cd");
        EXPECT_EQ(number.text(status), "");
        EXPECT_EQ(status, Status::Null);
        EXPECT_FALSE(open.source.nextRow(open.newRecord, open.error));
    }
}

// Rows of fixed width as the rules have them: Ctrl-Z ends the file, CR LF is one line end, and characters are counted.
std::vector<std::string> plainRows(std::string text, SourceType kind, std::size_t characters) {
    // Without a Ctrl-Z the position is the size of the text, and nothing is erased.
    text.erase(std::min(text.find('\x1A'), text.size()));
    // Stepping on after each match takes just one CR per line end, so of CR CR LF the first CR
    // stays.
    for (std::size_t at = 0; (at = text.find("\r\n", at)) != text.npos; ++at) text.erase(at, 1);
    std::vector<std::string> rows;
    for (std::size_t at = 0; at < text.size(); at += rows.back().size()) {
        std::size_t length = 0;
        for (std::size_t i = 0; i < characters && at + length < text.size(); ++i) {
            // A byte that begins no valid UTF-8 counts as a character of its own.
            const std::size_t size = platform::characterLength(text, at + length);
            length += platform::validUtf8(text.substr(at + length, size)) ? size : 1;
        }
        // With line ends the row is the whole line, however long it is, and the count above
        // doesn't matter.
        if (kind == SourceType::FixedText) length = std::min(text.find('\n', at), text.size()) - at;
        rows.push_back(text.substr(at, length));
        // Steps over the line end, which isn't part of the row.
        if (kind == SourceType::FixedText) ++at;
    }
    std::erase(rows, "");
    return rows;
}

TEST(SourceSession, ReadsAnyFileOfFixedWidth) {
    const SourceFiles files;
    std::mt19937 random(11);
    for (int i = 0; i < 60; ++i) {
        std::string text;
        const std::size_t size = i == 0 ? 1'200'000 : random() % 3000;  // the first is more than a piece
        // Three of four bytes are from 32 to 255, the others a blank or part of a line end. None
        // is Ctrl-Z, so that comes only from the line below.
        while (text.size() < size)
            text += random() % 4 ? static_cast<char>(32 + random() % 224) : "\r\n \n"[random() % 4];
        if (i % 10 == 1) text += "\x1A and more\n";
        for (const SourceType kind : {SourceType::FixedText, SourceType::FixedTextWithoutLineEnds}) {
            // From 1 to 50, so that a record has 5 to 54 characters.
            const auto width = static_cast<std::uint32_t>(1 + random() % 50);
            const SourceSpec spec{.kind = kind, .path = files.write("any", text), .columns = {{0, 4}, {4, width}}};
            ASSERT_EQ(rowsOf(spec), plainRows(text, kind, 4 + width));
        }
    }
}

// Whatever a dictionary says, no element lies outside a record.
TEST(PortableDictionary, MayHoldAnything) {
    const SourceFiles files;
    std::mt19937 random(11);
    // Pieces of the dictionary's language mixed with numbers that are too large or negative and
    // with stray signs.
    constexpr const char* Words[] = {"Element ", "Heading ", "Input ", "Record ", "Datatype ", "Portable ",
                                     "Zoned ",   "9999999 ", "-3 ",    "& ",      "^ ",        "\"\n"};
    for (int i = 0; i < 100; ++i) {
        std::string dictionary;
        for (unsigned length = random() % 30; length > 0; --length) dictionary += Words[random() % std::size(Words)];
        std::vector<FieldDescription> elements;
        // Whether the dictionary is accepted doesn't matter here, only where the elements lie that
        // it gave.
        readPortableDictionary(files.write("any.psd", dictionary), elements);
        for (const FieldDescription& element : elements) EXPECT_LE(element.offset + element.width, 65535u);
    }
}

TEST(SourceSession, TellsWhyAFileCannotBeRead) {
    const SourceFiles files;
    const Open missing({.kind = SourceType::Delimited, .path = files.path("missing")});
    EXPECT_EQ(missing.error, MessageId::CannotOpenFile);
    // The message holds the path and the reason that the system gave.
    EXPECT_THAT(language::Message(missing.error).text, testing::HasSubstr("/missing. No such"));
    // A directory counts as a file that can't be opened, while an empty file, even one that should
    // have names, opens without error.
    EXPECT_EQ(Open({.kind = SourceType::FixedText, .path = "/"}).error, MessageId::CannotOpenFile);
    EXPECT_EQ(Open({.kind = SourceType::DelimitedWithNames, .path = files.write("empty", "")}).error, MessageId::None);
}

}  // namespace
}  // namespace engine
