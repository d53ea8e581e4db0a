/*
 * Checks where fitText breaks a text into lines and how elided shortens one, on a surface where
 * widths are plain counts of characters.
 */
#include "client/formats/fittext.h"

#include <vector>

#include <gmock/gmock.h>

#include "client/formats/look.h"
#include "platform/text/text.h"

namespace formats {
namespace {

// Every character is one wide. Notes what is set.
class FixedSurface : public TextSurface {
  public:
    // Changes only the topmost font; keep() puts a copy on top and restore() drops it again.
    void setFont(const Font& font) override { fonts.back() = font; }
    void setTextColor(Color color) override { fonts.back().color = color; }
    void setPattern(const Pattern& pattern) override { style = pattern.style; }
    void keep() override { fonts.push_back(fonts.back()); }
    void restore() override { fonts.pop_back(); }
    int textWidth(std::string_view text) const override { return static_cast<int>(platform::characterCount(text)); }
    bool isPaper() const override { return false; }

    // Starts with one default font, since back() needs an element before the first keep().
    std::vector<Font> fonts{1};
    int style = 0;
};

// Each round takes off what was skipped and what was shown, so the loop ends only because fitText
// takes something every time, even at width 0. Lines after the first skip their leading blanks
// whatever was asked for.
std::vector<std::string> lines(std::string_view text, int width, LeadingBlanks blanks) {
    std::vector<std::string> lines;
    while (!text.empty()) {
        const FittedLine line = fitText(FixedSurface(), text, width, blanks);
        lines.emplace_back(text.substr(line.skipped, line.size));
        text.remove_prefix(line.skipped + line.size);
        blanks = LeadingBlanks::Skipped;
    }
    return lines;
}

TEST(FitText, BreaksWhereReadersExpectIt) {
    using testing::ElementsAre;
    const auto skipped = LeadingBlanks::Skipped, kept = LeadingBlanks::Kept;
    EXPECT_THAT(lines("  abc def", 5, skipped), ElementsAre("abc ", "def"));
    EXPECT_THAT(lines("  abc def", 7, kept), ElementsAre("  abc ", "def"));
    // One blank stays at the end of the line, and the other two are skipped at the start of the
    // next.
    EXPECT_THAT(lines("one   two", 6, skipped), ElementsAre("one ", "two"));
    EXPECT_THAT(lines("Donaudampfschiff", 6, skipped), ElementsAre("Donaud", "ampfsc", "hiff"));
    EXPECT_THAT(lines("cross-selling", 8, skipped), ElementsAre("cross-", "selling"));
    EXPECT_THAT(lines("äöü", 1, skipped), ElementsAre("ä", "ö", "ü"));
    EXPECT_THAT(lines("日本語のテキスト", 4, skipped), ElementsAre("日本語の", "テキス", "ト"));
    EXPECT_THAT(lines("x", 0, skipped), ElementsAre("x"));
}

TEST(FitText, ShowsWhereATextIsCut) {
    EXPECT_EQ(elided(FixedSurface(), "Drinks", 6), "Drinks");
    // The ellipsis counts in the width: 8 leaves room for "Drinks" and a blank, and the blank is
    // dropped.
    EXPECT_EQ(elided(FixedSurface(), "Drinks and food", 8), "Drinks…");
    EXPECT_EQ(elided(FixedSurface(), "Käsekuchen", 4), "Käs…");
    // Even without room the ellipsis is kept.
    EXPECT_EQ(elided(FixedSurface(), "Drinks", 0), "…");
}

}  // namespace
}  // namespace formats
