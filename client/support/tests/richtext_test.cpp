/*
 * Checks how RichTextScanner splits rich text into groups, words and text, and how it reads the
 * tables of colours and fonts. A scanner moves forward only through next and the two table
 * readers, so each test follows the text from left to right. The last test covers the text helpers
 * of matching.h.
 */
#include "client/support/texts/richtext.h"

#include <gmock/gmock.h>

#include "client/support/texts/matching.h"

namespace support {
namespace {

using testing::ElementsAre;
using Kind = RichTextScanner::Kind;

// Texts as they are, words with "\", groups as "{" and "}".
std::string tokensOf(std::string_view text) {
    std::string all;
    for (RichTextScanner scanner(text); scanner.next();) {
        if (scanner.kind() == Kind::GroupBegins) all += "{";
        if (scanner.kind() == Kind::GroupEnds) all += "}";
        if (scanner.kind() == Kind::Text) all += "[" + scanner.text() + "]";
        if (scanner.kind() != Kind::Word) continue;
        // A word without a number differs from one with 0, as in \b and \b0.
        all += "\\" + scanner.text() + (scanner.number() ? std::to_string(*scanner.number()) : "");
    }
    return all;
}

TEST(RichText, IsReadWordByWord) {
    // One space after a word belongs to the word, so of the two after \b0 one stays as text. Line
    // breaks vanish, escaped braces are text, and a group that starts with \* is skipped together
    // with its closing brace. A \' without two hex digits is dropped, and the "z" after it stays.
    const std::pair<const char*, const char*> cases[] = {
        {R"({\rtf1\b Sales\b0  of \{2024\}})", R"({\rtf1\b[Sales]\b0[ of {2024}]})"},
        {R"(\li-360\'c4\'d6 \'80)", "\\li-360[ÄÖ €]"},
        {R"({\*\generator {x\}} y;}after)", "{[after]"},
        {"a\r\nb\\par\r\nc", "[ab]\\par[c]"},
        {"open {\\'z", "[open ]{[z]"},
        {"\\", "\\"},
        {"{\\*{", "{"},
    };
    for (const auto& [text, tokens] : cases) EXPECT_EQ(tokensOf(text), tokens) << text;
}

TEST(RichText, HasTablesOfColoursAndFonts) {
    RichTextScanner scanner(
        R"({\colortbl\red1\green2\blue3;;}{\fonttbl{\f0\fswiss\fcharset238 Arial;}{\f1\FMODERN Code;}}x)");
    // Steps over the brace and the table's word, after which readColours takes the rest up to the
    // closing brace; the same goes for the fonts.
    scanner.next(), scanner.next();
    // Red is the lowest byte: 1, 2, 3 give 0x030201. An entry without a colour still takes its
    // place in the list.
    EXPECT_THAT(scanner.readColours(), ElementsAre(0x030201, std::nullopt));
    scanner.next(), scanner.next();
    const std::vector<RichTextFont> fonts = scanner.readFonts();
    ASSERT_EQ(fonts.size(), 2);
    EXPECT_EQ(std::tie(fonts[0].name, fonts[0].characterSet, fonts[0].family), std::make_tuple("Arial", 238, 32));
    EXPECT_EQ(std::tie(fonts[1].name, fonts[1].characterSet, fonts[1].family), std::make_tuple("Code", 0, 48));
    ASSERT_TRUE(scanner.next());
    EXPECT_EQ(scanner.text(), "x");
}

TEST(Matching, LooksAtEndsAndReplaces) {
    EXPECT_TRUE(beginsWith("Sales", "sal", false) && endsWith("Sales", "ES", false));
    EXPECT_FALSE(beginsWith("Sales", "sal") || endsWith("Sales", "") || endsWith("es", "Sales"));
    // The first "aa" becomes "a", and the third "a" follows it untouched. The new pair "aa" isn't
    // replaced again.
    EXPECT_EQ(replaceAll("aaa b aa", "aa", "a"), "aa b a");
    EXPECT_EQ(replaceAll("a", "", "b"), "a");
}

}  // namespace
}  // namespace support
