/*
 * Checks how delimited text is split into rows and fields, through files that the reader really
 * opens. The first tests compare short texts with rows written by hand; the last takes random text
 * and compares the reader with LineParser, line by line. Rows are compared as strings with "|"
 * between the fields.
 */
#include <gmock/gmock.h>

#include <random>

#include "builder/engine/da/read/delimitedreader.h"
#include "builder/engine/da/read/tests/sourcefiles.h"

namespace engine {
namespace {

using testing::ElementsAre;
using Rows = std::vector<std::string>;

// Cases that name neither separator nor characters are read with a comma and as Ansi.
struct RecordCase {
    const char* name;
    std::string_view text;
    Rows rows;
    char separator = ',';
    CharacterType characters = CharacterType::Ansi;
};

class Records : public testing::TestWithParam<RecordCase> {};

TEST_P(Records, AreTakenApart) {
    const RecordCase& with = GetParam();
    const SourceFiles files;
    const SourceSpec spec{.kind = SourceType::Delimited,
                          .path = files.write("rows", with.text),
                          .characters = with.characters,
                          .separator = with.separator};
    EXPECT_EQ(rowsOf(spec), with.rows);
}

// In the DOS code page the byte 0x81 is a u with two dots, which must come out as the UTF-8 bytes
// C3 BC.
constexpr std::string_view DosText{"\x81,a\n", 4};
constexpr auto Multibyte = CharacterType::Multibyte;

// Some rules that the cases fix: an empty field at the end is dropped, so ",a,,b," gives "|a||b",
// while "," still gives a row. Lines of blanks give none. The byte 0x1A ends the text. Quotes that
// are not closed, or have text behind them, stay as written. A run of blanks separates once in
// Ansi but each time in Multibyte. Conversion goes field by field, so one row may mix both
// encodings. Literals are split behind \x1A and \xBF because a following letter up to f would join
// the escape.
INSTANTIATE_TEST_SUITE_P(All, Records,
                         testing::Values(RecordCase{"Plain", "a,b\nc,d\n", {"a|b", "c|d"}},
                                         RecordCase{"LastLineWithoutEnd", "a,b\nc,d", {"a|b", "c|d"}},
                                         RecordCase{"EmptyLines", "\n\r\n a,b\r\n  \nc", {"a|b", "c"}},
                                         RecordCase{"EmptyFields", ",a,,b,\n,\n", {"|a||b", ""}},
                                         RecordCase{"Blanks", "  a b , c\t,d  \n", {"a b|c|d"}},
                                         RecordCase{"SingleReturns", "a\rb,c\n", {"a\rb|c"}},
                                         RecordCase{"EndMark",
                                                    "a,b\nc\x1A"
                                                    "d\ne",
                                                    {"a|b", "c"}},
                                         RecordCase{"ByteOrderMark",
                                                    "\xEF\xBB\xBF"
                                                    "a,b",
                                                    {"a|b"}},
                                         RecordCase{"Quotes", "\"a,b\",'c \"d\"' ,\"e\"\"f\"\n", {"a,b|c \"d\"|e\"f"}},
                                         RecordCase{"TextBehindQuotes", "\"a\" b ,c\n", {"\"a\" b|c"}},
                                         RecordCase{"OpenQuote", "'tis,b,c\n\"d\n", {"'tis|b|c", "\"d"}},
                                         RecordCase{"QuoteWithinText", "O'Neil,5\"\n", {"O'Neil|5\""}},
                                         RecordCase{"Tabs", "a\t\tb c \t 'd\te'\n", {"a||b c|d\te"}, '\t'},
                                         RecordCase{"BlanksSeparate", " a   b  'c d' e \n", {"a|b|c d|e"}, ' '},
                                         RecordCase{"NoSeparator", "a,b c\n", {"a,b c"}, '\0'},
                                         RecordCase{"MultibyteBlanks", "a  b\n", {"a||b"}, ' ', Multibyte},
                                         RecordCase{"MultibyteOpenQuote", "'tis,b\n", {"'tis,b"}, ',', Multibyte},
                                         RecordCase{"Utf8", "Z\xC3\xBCrich,a\n", {"Z\xC3\xBCrich|a"}},
                                         RecordCase{
                                             "Windows", "Z\xFCrich,Z\xC3\xBCrich\n", {"Z\xC3\xBCrich|Z\xC3\xBCrich"}},
                                         RecordCase{"Dos", DosText, {"\xC3\xBC|a"}, ',', CharacterType::Oem}),
                         [](const auto& test) { return test.param.name; });

TEST(DelimitedReader, CutsLongTextsAndRefusesLongRows) {
    const SourceFiles files;
    // A text of 5000 is cut to 3999 bytes, and the row still goes on with its next field.
    const std::string longText(5000, 'x');
    SourceSpec spec{.kind = SourceType::Delimited, .path = files.write("long", longText + ",b\n")};
    EXPECT_THAT(rowsOf(spec), ElementsAre(longText.substr(0, 3999) + "|b"));

    std::string row = "a\n";
    // Twenty fields of 5001 bytes with their commas make 100020, above the limit for a row. The
    // short row before it makes this one number 2; the helper then gives the message in place of
    // rows.
    for (int field = 0; field < 20; ++field) row += longText + ",";
    spec.path = files.write("longer", row + "\n");
    EXPECT_THAT(rowsOf(spec), ElementsAre(testing::HasSubstr("Row 2 is longer than 65535 bytes")));
}

// The quick pass and the careful parser read the same, wherever pieces and blocks end.
TEST(DelimitedReader, ReadsAnyTextLikeTheCarefulParser) {
    const SourceFiles files;
    // The fixed seed gives the same text in each run, so a failure can be repeated.
    std::mt19937 random(7);
    // The last separator is no ASCII character, so it also tests the way through
    // TextDecoder::separator.
    for (const char separator : {',', '\t', ' ', '\xA7'})
        for (const CharacterType characters : {CharacterType::Ansi, CharacterType::Multibyte, CharacterType::Oem}) {
            std::string text, line;
            std::vector<std::string> lines;
            const int size = separator == ',' ? 1'200'000 : 100'000;  // the first is more than a piece
            for (int i = 0; i < size; ++i) {
                // Two of the 28 bytes are line ends, so lines are about 13 bytes long and often
                // empty. C3 and BC come both as a pair, which is valid UTF-8, and alone, which is
                // not.
                constexpr std::string_view Bytes = "abcdefgh012345,,,\t  \"'\r\n\n\xC3\xBC\xA7";
                const char byte = Bytes[random() % Bytes.size()];
                text += byte;
                if (byte != '\n') {
                    line += byte;
                    continue;
                }
                // A CR right before the line end belongs to it, while others stay in the text.
                if (line.ends_with('\r')) line.pop_back();
                lines.push_back(std::exchange(line, ""));
            }
            // The parser works on the bytes of the file and needs the separator in that form; the
            // spec below gets the unconverted one.
            const LineParser parser(characters, TextDecoder(characters).separator(separator));
            Rows expected;
            RowBlock block;
            const TextDecoder decoder(characters);
            for (const std::string& each : lines) {
                block.clear();
                parser.parse(each, LongestText, block);
                // Blank lines give no row, so nothing is expected for them.
                if (block.rows() == 0) continue;
                std::string buffer;
                // Fields are decoded only after the split. The block keeps a copy because the
                // buffer is used again for the next field.
                for (Field& field : block.lastRow())
                    field = Field::of(block.keep(decoder.decode(field.view(), buffer)));
                expected.push_back(rowText(block, 0));
            }
            // What follows the last line end never went into `lines`, so it is cut from the file,
            // too.
            text.resize(text.size() - line.size());
            const SourceSpec spec{.kind = SourceType::Delimited,
                                  .path = files.write("any", text),
                                  .characters = characters,
                                  .separator = separator};
            // The small limit makes the reader stop and go on many times within one file.
            ASSERT_EQ(rowsOf(spec, {.rows = 1000}), expected);
        }
}

}  // namespace
}  // namespace engine
