/*
 * Checks how files with separators are split into rows and fields, in two ways. Small tests give a
 * text and the rows expected of it, and also cover character sets, UTF-16, the number of fields
 * and the limits of length. The last test makes long random texts and compares the reader with
 * PlainParser, a second, slow implementation of the same rules. Most tests go through rowsOf(),
 * which joins the fields of a row with "|" and gives a failure as a text among the rows.
 */
#include <gmock/gmock.h>

#include <random>

#include "builder/engine/sources/read/delimitedreader.h"
#include "builder/engine/sources/read/tests/sourcefiles.h"
#include "builder/language/codepages.h"
#include "platform/tests/settingsfolder.h"

namespace engine {
namespace {

using testing::ElementsAre;
using Rows = std::vector<std::string>;

// `rows` has the form of rowsOf(), so an empty field shows as two bars side by side, and empty
// fields at the end of a row don't show at all.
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

// The case "Dos" reads 0x81 as ü because of CharacterType::Oem, and expects it as C3 BC.
constexpr std::string_view DosText{"\x81,a\n", 4};
constexpr auto Multibyte = CharacterType::Multibyte;

// Literals are split behind \x1A and \xBF because a hex escape would swallow a following a to f.
// Lines with nothing but blanks give no row, while "," gives one with an empty field. In
// "LinesInQuotes" the quote before p finds its end before q, where no separator follows, so 2,"p
// stays a row of one line and the next line begins a row of its own.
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
                    RecordCase{"LinesInQuotes",
                               "a,b,c\n1,\"x\ny, \"\"z\"\"\r\n\" ,\r\n2,\"p\n4,\"q\n\"\"\",5\n",
                               {"a|b|c", "1|x\ny, \"z\"\r\n", "2|\"p", "4|q\n\"|5"}},
                    RecordCase{"LinesInQuotesOfHeadings", "a,\"b\nc\"\n1,2\n", {"a|b\nc", "1|2"}},
                    RecordCase{"OpenQuotesAreText",
                               "a,b\n\"5 inches,1\nx,2\n\"6 inches,3\n",
                               {"a|b", "\"5 inches|1", "x|2", "\"6 inches|3"}},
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

// Texts that don't tell their characters have those of the user's region, also at night, when nobody is there.
TEST(DelimitedReader, ReadsCharactersAsTheRegionHasThem) {
    const platform::SettingsFolder settings;
    const SourceFiles files;
    // Łódź in Windows-1250; in Windows-1252 the same bytes would be £ódŸ. The d is written as \x64
    // because a plain d would become part of the escape before it.
    const SourceSpec polish{.kind = SourceType::Delimited, .path = files.write("polish", "\xA3\xF3\x64\x9F\n")};
    ::unsetenv("LC_ALL");
    ::setenv("LC_CTYPE", "pl_PL.UTF-8", 1);
    // Keeps the code pages while LC_CTYPE says Polish. LC_ALL had to go first, since it overrides
    // LC_CTYPE.
    language::keepCodePages();
    ::setenv("LC_CTYPE", "C", 1);
    // The second call, now with the locale "C", must not replace what the first one kept.
    language::keepCodePages();
    EXPECT_THAT(rowsOf(polish), ElementsAre("Łódź"));
    ::unsetenv("LC_CTYPE");
}

TEST(DelimitedReader, NamesUtf16ThatItCantRead) {
    const SourceFiles files;
    // Little and big endian, first with a byte order mark and then without. The lengths are given
    // because the texts hold zero bytes, where a plain literal would end.
    for (const std::string_view text : {std::string_view("\xFF\xFE\x41\0", 4), std::string_view("\xFE\xFF\0\x41", 4),
                                        std::string_view("A\0;\0", 4), std::string_view("\0A\0;", 4)})
        EXPECT_THAT(rowsOf({.kind = SourceType::Delimited, .path = files.write("wide", text)}),
                    ElementsAre(testing::HasSubstr("UTF-16")));
}

// Without names the first row tells how many fields there are, also when it has nothing in the last one.
TEST(DelimitedReader, CountsFieldsOfTheFirstRow) {
    // A separator at the end of the line opens one more field, so "a,b," has three, even if only
    // blanks follow.
    const std::pair<std::string_view, std::size_t> files[] = {
        {"a,b,\nc,d,e\n", 3}, {"a, 'b' , \n", 3}, {"a,b\n", 2}, {"a\n", 1}, {",,\n", 3}};
    for (const auto& [text, fields] : files) {
        const SourceFiles folder;
        // Declared after the folder, so the reader is gone before the folder is.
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
    // A text keeps 3999 bytes at most, and the field behind it is still found.
    EXPECT_THAT(rowsOf(spec), ElementsAre(longText.substr(0, 3999) + "|b"));

    std::string row = "a\n";
    // 20 fields of 5001 bytes with their commas make 100,020 bytes, more than a row may have. The
    // row before it still arrives, and the message counts rows from 1.
    for (int field = 0; field < 20; ++field) row += longText + ",";
    spec.path = files.write("longer", row + "\n");
    EXPECT_THAT(rowsOf(spec), ElementsAre("a", testing::HasSubstr("Row 2 is longer than 65535 bytes")));
}

// The rules for a record once more, byte by byte and without any haste.
class PlainParser {
  public:
    // A blank as separator counts once however often it is repeated, except for multibyte
    // characters, where "a  b" has an empty field in the middle.
    PlainParser(CharacterType characters, char separator) : separator_(separator) {
        const bool isMultibyte = characters == CharacterType::Multibyte;
        // The length is given because the zero byte belongs to the set. The vertical tab is a
        // blank only in the other set.
        blanks_ = isMultibyte ? std::string(" \t\f\r\0", 5) : " \t\v\f\r";
        runsSeparate_ = !isMultibyte && separator == ' ';
    }

    // A row that begins with a line, with all lines that its quotes hold.
    struct Row {
        std::string text;
        // `lines` tells the caller how far to go on, and `fields` is what it compares with the
        // first row.
        std::size_t lines = 1, fields = 0;
    };
    Row line(const std::string& line) const { return {withoutReturn(line), 1, countFields(line)}; }
    // Adds lines as long as a double quote is open. If the file ends first, or something other
    // than a separator follows the closing quote, the quote was just text and the first line alone
    // is the row.
    Row row(const std::vector<std::string>& lines, std::size_t at) const {
        const Row one = line(lines[at]);
        // Where runs of blanks separate, quotes hold no line ends.
        if (runsSeparate_) return one;
        Row row{lines[at]};
        // Looks again after each quote that was closed, since the lines added may open another:
        // a,"b / c","d / e" takes three lines.
        for (std::size_t open; (open = openQuote(withoutReturn(row.text))) != row.text.npos;) {
            std::size_t close;
            while ((close = closingQuote(row.text, open)) == row.text.npos) {
                if (at + row.lines == lines.size()) return one;
                row.text += '\n' + lines[at + row.lines++];
            }
            // A carriage return is a blank too, so a quote that closes right before CR LF passes.
            while (++close < row.text.size() && isBlank(row.text[close])) {
            }
            if (close < row.text.size() && row.text[close] != separator_) return one;
        }
        row.text = withoutReturn(row.text);
        row.fields = countFields(row.text);
        return row;
    }
    std::size_t countFields(const std::string& line) const {
        const std::size_t count = fields(line).size();
        // fields() leaves out an empty field at the end, so one more field is added and taken off
        // again. "a,b," becomes "a,b,,x" with four fields, which makes three.
        return count == 0 ? 0 : fields(line + separator_ + 'x').size() - 1;
    }

    // Gets a copy of the line and eats it from the front until nothing is left.
    std::vector<std::string> fields(std::string line) const {
        std::vector<std::string> fields;
        for (;;) {
            while (!line.empty() && isBlank(line[0])) line.erase(0, 1);
            if (line.empty()) return fields;
            fields.push_back(takeField(line));
        }
    }

  private:
    static std::string withoutReturn(std::string line) {
        if (line.ends_with('\r')) line.pop_back();
        return line;
    }
    // Where the first field begins that a double quote opens and nothing closes.
    std::size_t openQuote(const std::string& row) const {
        for (std::string rest = row;;) {
            while (!rest.empty() && isBlank(rest[0])) rest.erase(0, 1);
            if (rest.empty()) return row.npos;
            // `rest` is the end of `row`, so the difference in size is the place of the quote.
            if (rest[0] == '"' && closingQuote(rest, 0) == rest.npos) return row.size() - rest.size();
            takeField(rest);
        }
    }
    // Two quotes in a row stand for one and are stepped over: in "p""q" the quote at 2 is skipped
    // and the one at 5 closes. At the end of the text substr() gives an empty string, which counts
    // as closing.
    static std::size_t closingQuote(const std::string& text, std::size_t open) {
        for (std::size_t close = open + 1; (close = text.find('"', close)) != text.npos; close += 2)
            if (text.substr(close + 1, 1) != "\"") return close;
        return text.npos;
    }

    // A tab that separates is no blank, or empty fields would vanish. Only where runs separate is
    // the separator itself a blank.
    bool isBlank(char byte) const {
        return (runsSeparate_ || byte != separator_) && blanks_.find(byte) != blanks_.npos;
    }

    // Takes a field and its separator off the line.
    std::string takeField(std::string& line) const {
        std::size_t end = 0;
        // Both kinds of quotes can enclose a field, but only double quotes hold line ends, as
        // openQuote() looks for no others.
        if (line[0] == '"' || line[0] == '\'') {
            std::string text;
            std::size_t close = 1;
            while (close < line.size() && (line[close] != line[0] || line.substr(close + 1, 1) == line.substr(0, 1))) {
                text += line[close];
                close += line[close] == line[0] ? 2 : 1;
            }
            std::size_t next = close + 1;
            while (next < line.size() && isBlank(line[next])) ++next;
            // Behind the closing quote there must be the end, a separator or, where runs separate,
            // at least one blank. Otherwise the quotes are part of the text.
            const bool isWhole = next >= line.size() || line[next] == separator_ || (runsSeparate_ && next > close + 1);
            if (close < line.size() && isWhole) {
                // With runs the blanks up to `next` are the separator and are gone already; else
                // one byte more is taken.
                line.erase(0, next + (runsSeparate_ ? 0 : 1));
                return text;
            }
            // One that stands where a field would begin closes nothing.
            std::size_t before = std::min(close, line.size());
            while (before > 1 && isBlank(line[before - 1])) --before;
            // In 'a,5, 'b the second quote follows a comma, so the field ends at the first comma
            // and is 'a. In "a" b the quote follows a letter, so the search for the separator goes
            // on from there.
            end = close < line.size() && line[before - 1] != separator_ ? close : 0;
        }
        while (end < line.size() && !(runsSeparate_ ? isBlank(line[end]) : line[end] == separator_)) ++end;
        std::string text = line.substr(0, end);
        line.erase(0, end + 1);
        // For a text of nothing but blanks npos + 1 is 0, and the whole text goes.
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
    // A fixed seed gives the same texts in every run, so a failure can be repeated.
    std::mt19937 random(7);
    for (const char separator : {',', '\t', ' ', '\xA7'})
        for (const CharacterType characters : {CharacterType::Ansi, CharacterType::Multibyte, CharacterType::Oem}) {
            const TextDecoder decoder(characters);
            const PlainParser parser(characters, decoder.separator(separator));
            std::string text, buffer;
            const int size = separator == ',' ? 1'200'000 : 100'000;  // the first is more than a piece
            std::vector<std::string> lines(1);
            for (int i = 0; i < size; ++i) {
                // Weighted towards separators, quotes and line ends. C3 BC may come together as ü
                // or apart as bytes that are no UTF-8.
                constexpr std::string_view Bytes = "abcdefgh012345,,,\t  \"'\r\n\n\xC3\xBC\xA7\xF5";
                const char byte = i + 1 < size ? Bytes[random() % Bytes.size()] : '\n';
                text += byte;
                if (byte == '\n')
                    lines.emplace_back();
                else
                    lines.back() += byte;
            }
            // The last byte is always a line end, which left an empty line too many.
            lines.pop_back();
            Rows expected;
            std::size_t fieldCount = 0;
            for (std::size_t at = 0; at < lines.size();) {
                const std::size_t own = parser.countFields(lines[at]);
                PlainParser::Row row = parser.row(lines, at);
                if (fieldCount == 0 && own > 0) {
                    const std::size_t next = at + row.lines;
                    // The first row with fields decides how many there are. If its quotes span
                    // lines, that is believed only when the line behind it has the same number of
                    // fields; otherwise its first line alone counts.
                    const bool goesOn =
                        row.lines > 1 && next < lines.size() && parser.countFields(lines[next]) == row.fields;
                    fieldCount = goesOn ? row.fields : own;
                }
                // A later row may span lines only with exactly that number of fields. If not, just
                // its first line is taken, and the next one is parsed as a row of its own.
                if (row.lines > 1 && row.fields != fieldCount) row = parser.line(lines[at]);
                at += row.lines;
                std::string& found = expected.emplace_back();
                const std::vector<std::string> fields = parser.fields(row.text);
                for (const std::string& field : fields)
                    found.append(&field == &fields[0] ? "" : "|").append(decoder.decode(field, buffer));
                // Blank lines give no row.
                if (fields.empty()) expected.pop_back();
            }
            const SourceSpec spec{.kind = SourceType::Delimited,
                                  .path = files.write("any", text),
                                  .characters = characters,
                                  .separator = separator};
            // Small blocks and large ones must give the same rows.
            ASSERT_EQ(rowsOf(spec, {.rows = 1000}), expected);
            ASSERT_EQ(rowsOf(spec, {.allAtHand = true}), expected);
        }
}

}  // namespace
}  // namespace engine
