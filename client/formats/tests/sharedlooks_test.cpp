/*
 * Checks the text form of looks, and that styles and exceptions shared by one report are found by
 * others. Sharing comes first; each new FormatList then fetches what is shared at that time
 * through readShared(), so a later change needs a fresh list to be seen.
 */
#include "client/formats/sharedlooks.h"

#include "client/formats/formateditor.h"
#include "client/formats/looktexts.h"
#include "client/formats/tests/looksfixture.h"

namespace formats {
namespace {

using Shared = LooksTest;

TEST(LookTexts, KeepWhatCameBeforeAnError) {
    // The value starts as given and is changed in place, so the result shows what parse() left
    // alone.
    const auto read = [](const char* text, auto value) {
        parse(text, value);
        return value;
    };
    EXPECT_EQ(textOf(Font{.weight = 700, .lines = TextLines::Under, .color = 0xFF}),
              "Arial, 700, 0, 10, 1, 0, 0, 0, 0, 0, 0, 2, 255, 0, 0");
    // The fourth number is in points: 12 points become a height of -16.
    EXPECT_EQ(read("Arial, 700, 0, 12, 0, 0, 128, 0, 0, 0, 0, 2, 255, 0, 0", Font()),
              (Font{.height = -16, .weight = 700, .characterSet = 128, .lines = TextLines::Under, .color = 0xFF}));
    EXPECT_EQ(read("Courier, 700, 1, 12", Font()),
              (Font{.face = "Courier", .height = -16, .weight = 700, .italic = true}));
    // The 4 is no alignment, so the second stays centred, and yet the 2 behind it is read.
    EXPECT_EQ(read("1, 4, 2", Alignment()), (Alignment{Align::Center, Align::Center, Align::Right}));
    EXPECT_EQ(read("20, 1, 2, 3", Pattern()), Pattern());
    EXPECT_EQ(read("5, 0, 256, 0", Pattern()), (Pattern{.style = 5}));
    EXPECT_EQ(read("5,2", NumberFormat()), (NumberFormat{NumberMask::Grouped, 2}));
    // 123 is no mask, so the mask from before stays.
    EXPECT_EQ(read("123,2", NumberFormat{NumberMask::Money}).mask, NumberMask::Money);
}

TEST_F(Shared, FoundByOtherReports) {
    const StyleDefinition loud{.font = Font{.face = "Käse", .color = 7}, .number = NumberFormat{NumberMask::Money, 3}};
    const StyleDefinition plain{.pattern = Pattern{3, 1, 2}, .alignment = Alignment{Align::Right}};
    ASSERT_TRUE(shareStyle("a, \"b\" ß", loud));
    ASSERT_TRUE(shareStyle("Plain", plain));
    const grid::PoolNumber driver = report().pool().number(salescube::Tea);
    // Chosen to be hard to write as text: commas, quotes and umlauts in names, an open end, and
    // 0.1 + 0.2, which is 0.30000000000000004 and comes back equal only if all its digits are
    // kept.
    const ExceptionRule rule{
        .name = "Größe, \"XL\"",
        .where = ExceptionRule::Where::Rows,
        .ranges = {{"a, \"b\" ß", false, 0.1 + 0.2, 1e20}, {"Plain", false, -ExceptionRange::Open, 0}},
        .driver = driver};
    ASSERT_TRUE(shareException({.name = "First", .ranges = {{"Plain"}}}, report()));
    ASSERT_TRUE(shareException(rule, report()));

    FormatList other(sales());
    readShared(other, report());
    EXPECT_EQ(other.definition(other.findStyle("a, \"b\" ß")), loud);
    // Shared as "Plain": names are found whatever their case.
    EXPECT_EQ(other.definition(other.findStyle("plain")), plain);
    ASSERT_EQ(other.rules().size(), 2u);
    EXPECT_EQ(other.rules()[1], rule);

    ASSERT_TRUE(stopSharingException("First"));
    // Removing the style from this list also ends its sharing, as the third list shows.
    ASSERT_TRUE(FormatEditor(report(), other).removeStyle(other.findStyle("a, \"b\" ß")));
    EXPECT_FALSE(isSharedException("First"));
    FormatList third(sales());
    readShared(third, report());
    EXPECT_EQ(third.findStyle("a, \"b\" ß"), 0);
    EXPECT_NE(third.findStyle("Plain"), 0);
    ASSERT_EQ(third.rules().size(), 1u);
    // The rule comes back unchanged, though one of its ranges names the style that was just
    // removed.
    EXPECT_EQ(third.rules()[0], rule);
}

}  // namespace
}  // namespace formats
