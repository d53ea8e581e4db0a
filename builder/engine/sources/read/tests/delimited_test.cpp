#include <gmock/gmock.h>

#include <random>

#include "builder/engine/sources/read/delimitedreader.h"
#include "builder/engine/sources/read/tests/sourcefiles.h"

namespace engine {
namespace {

using testing::ElementsAre;
using Rows = std::vector<std::string>;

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

constexpr std::string_view DosText{"\x81,a\n", 4};
constexpr auto Multibyte = CharacterType::Multibyte;

INSTANTIATE_TEST_SUITE_P(
    All, Records,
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
                    RecordCase{"OpenQuote", "'tis,b,c\n\"d\n'a,5, 'b,c\n", {"'tis|b|c", "\"d", "'a|5|'b|c"}},
                    RecordCase{"QuoteWithinText", "O'Neil,5\"\n", {"O'Neil|5\""}},
                    RecordCase{"Tabs", "a\t\tb c \t 'd\te'\n's\tf\n", {"a||b c|d\te", "'s|f"}, '\t'},
                    RecordCase{"BlanksSeparate", " a   b  'c d' e \n", {"a|b|c d|e"}, ' '},
                    RecordCase{"NoSeparator", "a,b c\n", {"a,b c"}, '\0'},
                    RecordCase{"MultibyteBlanks", "a  b\n", {"a||b"}, ' ', Multibyte},
                    RecordCase{"MultibyteOpenQuote", "'tis,b\n", {"'tis|b"}, ',', Multibyte},
                    RecordCase{"Utf8", "Z\xC3\xBCrich,a\n", {"Z\xC3\xBCrich|a"}},
                    RecordCase{"Windows", "Z\xFCrich,Z\xC3\xBCrich\n", {"Z\xC3\xBCrich|Z\xC3\xBCrich"}},
                    RecordCase{"Dos", DosText, {"\xC3\xBC|a"}, ',', CharacterType::Oem}),
    [](const auto& test) { return test.param.name; });

// Without names the first row tells how many fields there are, also when it has nothing in the last one.
TEST(DelimitedReader, CountsFieldsOfTheFirstRow) {
    const std::pair<std::string_view, std::size_t> files[] = {
        {"a,b,\nc,d,e\n", 3}, {"a, 'b' , \n", 3}, {"a,b\n", 2}, {"a\n", 1}, {",,\n", 3}};
    for (const auto& [text, fields] : files) {
        const SourceFiles folder;
        DelimitedReader reader;
        ASSERT_EQ(reader.open({.kind = SourceType::Delimited, .path = folder.write("rows", text)}), MessageId::None);
        std::vector<FieldDescription> found;
        ASSERT_EQ(reader.describe(found), MessageId::None);
        EXPECT_EQ(found.size(), fields) << text;
    }
}

TEST(DelimitedReader, CutsLongTextsAndRefusesLongRows) {
    const SourceFiles files;
    const std::string longText(5000, 'x');
    SourceSpec spec{.kind = SourceType::Delimited, .path = files.write("long", longText + ",b\n")};
    EXPECT_THAT(rowsOf(spec), ElementsAre(longText.substr(0, 3999) + "|b"));

    std::string row = "a\n";
    for (int field = 0; field < 20; ++field) row += longText + ",";
    spec.path = files.write("longer", row + "\n");
    EXPECT_THAT(rowsOf(spec), ElementsAre("a", testing::HasSubstr("Row 2 is longer than 65535 bytes")));
}

// The rules for a record once more, byte by byte and without any haste.
class PlainParser {
  public:
    PlainParser(CharacterType characters, char separator) : separator_(separator) {
        const bool isMultibyte = characters == CharacterType::Multibyte;
        blanks_ = isMultibyte ? std::string(" \t\f\r\0", 5) : " \t\v\f\r";
        runsSeparate_ = !isMultibyte && separator == ' ';
    }

    std::vector<std::string> fields(std::string line) const {
        std::vector<std::string> fields;
        for (;;) {
            while (!line.empty() && isBlank(line[0])) line.erase(0, 1);
            if (line.empty()) return fields;
            fields.push_back(takeField(line));
        }
    }

  private:
    bool isBlank(char byte) const {
        return (runsSeparate_ || byte != separator_) && blanks_.find(byte) != blanks_.npos;
    }

    // Takes a field and its separator off the line.
    std::string takeField(std::string& line) const {
        std::size_t end = 0;
        if (line[0] == '"' || line[0] == '\'') {
            std::string text;
            std::size_t close = 1;
            while (close < line.size() && (line[close] != line[0] || line.substr(close + 1, 1) == line.substr(0, 1))) {
                text += line[close];
                close += line[close] == line[0] ? 2 : 1;
            }
            std::size_t next = close + 1;
            while (next < line.size() && isBlank(line[next])) ++next;
            const bool isWhole = next >= line.size() || line[next] == separator_ || (runsSeparate_ && next > close + 1);
            if (close < line.size() && isWhole) {
                line.erase(0, next + (runsSeparate_ ? 0 : 1));
                return text;
            }
            // One that stands where a field would begin closes nothing.
            std::size_t before = std::min(close, line.size());
            while (before > 1 && isBlank(line[before - 1])) --before;
            end = close < line.size() && line[before - 1] != separator_ ? close : 0;
        }
        while (end < line.size() && !(runsSeparate_ ? isBlank(line[end]) : line[end] == separator_)) ++end;
        std::string text = line.substr(0, end);
        line.erase(0, end + 1);
        text.erase(text.find_last_not_of(" \t") + 1);
        return text;
    }

    std::string blanks_;
    bool runsSeparate_;
    char separator_;
};

// Also where pieces, parts and blocks end within a line.
TEST(DelimitedReader, ReadsAnyTextByTheRules) {
    const SourceFiles files;
    std::mt19937 random(7);
    for (const char separator : {',', '\t', ' ', '\xA7'})
        for (const CharacterType characters : {CharacterType::Ansi, CharacterType::Multibyte, CharacterType::Oem}) {
            const TextDecoder decoder(characters);
            const PlainParser parser(characters, decoder.separator(separator));
            std::string text, line, buffer;
            Rows expected;
            const int size = separator == ',' ? 1'200'000 : 100'000;  // the first is more than a piece
            for (int i = 0; i < size; ++i) {
                constexpr std::string_view Bytes = "abcdefgh012345,,,\t  \"'\r\n\n\xC3\xBC\xA7\xF5";
                const char byte = i + 1 < size ? Bytes[random() % Bytes.size()] : '\n';
                text += byte;
                if (byte != '\n') {
                    line += byte;
                    continue;
                }
                if (line.ends_with('\r')) line.pop_back();
                std::string row;
                const std::vector<std::string> fields = parser.fields(std::exchange(line, ""));
                for (const std::string& field : fields)
                    row.append(row.empty() && &field == &fields[0] ? "" : "|").append(decoder.decode(field, buffer));
                if (!fields.empty()) expected.push_back(row);
            }
            const SourceSpec spec{.kind = SourceType::Delimited,
                                  .path = files.write("any", text),
                                  .characters = characters,
                                  .separator = separator};
            ASSERT_EQ(rowsOf(spec, {.rows = 1000}), expected);
            ASSERT_EQ(rowsOf(spec, {.allAtHand = true}), expected);
        }
}

}  // namespace
}  // namespace engine
