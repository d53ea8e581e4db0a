/*
 * Checks numbers on their way in and out: the format texts of cubes, the writing of values by
 * region, and the reading of typed numbers. Most tests are tables of cases run through one loop,
 * with the input put behind each check so that a failure names its case. Two short tests at the
 * end cover the brightness of palettes and the size of fonts.
 */
#include "client/formats/numberformat.h"

#include <cmath>
#include <limits>

#include <gtest/gtest.h>

#include "client/formats/font.h"
#include "client/formats/numberwriter.h"
#include "client/formats/palette.h"
#include "client/formats/typednumber.h"

namespace formats {
namespace {

// The region must be one that find() knows, for its result is dereferenced unchecked.
std::string textIn(const char* region, NumberFormat format, double value) {
    return NumberWriter(*support::Region::find(region), format).text(QmdsValue::float64(value));
}

TEST(NumberFormat, ReadsWhatCubesTell) {
    // What follows "~" overrules the decimals in the picture: "0.0~2" has 2 and not 1. Without a
    // digit there, as in "0%~x" or "0~", the decimals are 0 and the text is still accepted.
    const struct {
        const char* text;
        int mask, decimals;
    } cases[] = {
        {"#,##0.00", 6, 2}, {"0.0~2", 3, 2},     {"0.00E+00", 17, 2}, {"$#,##0~2", 9, 2}, {"General", 1, 0},
        {"11110~2", 5, 2},  {"11110%~1", 47, 1}, {"0%~x", 11, 0},     {"0~", 2, 0},
    };
    for (const auto& [text, mask, decimals] : cases) {
        const auto format = parseCubeFormat(text);
        // ASSERT, since the lines below dereference the format.
        ASSERT_TRUE(format) << text;
        EXPECT_EQ(static_cast<int>(format->mask), mask) << text;
        EXPECT_EQ(format->decimals, decimals) << text;
    }
    for (const char* text : {"", "1111", "11", "#,##0 EUR", "~"}) EXPECT_FALSE(parseCubeFormat(text)) << text;
}

TEST(NumberFormat, CountsDecimals) {
    // Noise of binary fractions doesn't count: -0.1 - 0.2 is -0.30000000000000004 and still has 1
    // decimal. The count ends at 9, which is what a third and 1e-12 get.
    const std::pair<double, int> cases[] = {{1.5, 1},        {1500, 0},  {0, 0},     {0.125, 3},       {1.0 / 3, 9},
                                            {-0.1 - 0.2, 1}, {1e-12, 9}, {1e300, 0}, {123456789.25, 2}};
    for (const auto& [value, decimals] : cases) EXPECT_EQ(countDecimals(value), decimals) << value;
}

TEST(NumberFormat, FollowsTheRegion) {
    // One value, -1234567.5, in three regions. Mask 25 shows thousands, so -1234.5675 becomes
    // -1,234.6K; mask 39 shows millions, so 1.2345675 becomes M1.235 with the sign in front. India
    // groups by two digits after the first three, which shows in 12,34,567 but not in 1,234.
    const struct {
        NumberFormat format;
        const char *english, *german, *indian;
    } cases[] = {
        {{NumberMask::Grouped, 2}, "-1,234,567.50", "-1.234.567,50", "-12,34,567.50"},
        {{NumberMask::General}, "-1234567.5", "-1234567,5", "-1234567.5"},
        {{NumberMask::Plain}, "-1234568", "-1234568", "-1234568"},
        {{static_cast<NumberMask>(25), 1}, "-1,234.6K", "-1.234,6K", "-1,234.6K"},
        {{static_cast<NumberMask>(39), 3}, "-M1.235", "-M1,235", "-M1.235"},
        {{NumberMask::Scientific, 2}, "-1.23E+06", "-1,23E+06", "-1.23E+06"},
    };
    for (const auto& [format, english, german, indian] : cases) {
        EXPECT_EQ(textIn("en-US", format, -1234567.5), english);
        EXPECT_EQ(textIn("de-DE", format, -1234567.5), german);
        EXPECT_EQ(textIn("en-IN", format, -1234567.5), indian);
    }
    // Percentages are multiplied by 100 before they are rounded: 12.3456 becomes 1234.56 and then
    // 1,234.6.
    EXPECT_EQ(textIn("en-US", {NumberMask::GroupedPercent, 1}, 12.3456), "1,234.6%");
    EXPECT_EQ(textIn("en-US", {NumberMask::GroupedMoney, 2}, 1234.5), "$1,234.50");
}

TEST(NumberFormat, ShowsItsMasksInLists) {
    const support::Region german = *support::Region::find("de-DE"), english = *support::Region::find("en-US");
    // Lists show the thousands sign of the region, so German has "#.##0". The scientific mask
    // keeps its point even there.
    EXPECT_EQ(textOf(NumberMask::Grouped, german) + " " + textOf(NumberMask::GroupedPercent, english), "#.##0 #,##0%");
    EXPECT_EQ(textOf(NumberMask::GroupedMoney, english) + " " + textOf(static_cast<NumberMask>(39), english),
              "$#,##0 M0");
    EXPECT_EQ(textOf(NumberMask::General, german) + " " + textOf(NumberMask::Scientific, german), "General 0.0E+00");
}

TEST(NumberFormat, LeavesBlankWhatItIsTold) {
    // The writer has no region, so the texts for missing values and divisions by zero don't come
    // from one.
    const auto text = [](std::uint8_t blank, const QmdsValue& value) {
        return NumberWriter(support::Region::none(), {.blank = blank}).text(value);
    };
    const auto zero = QmdsValue::int32(0), missing = QmdsValue::absent(qmds::State::Missing),
               divided = QmdsValue::absent(qmds::State::DivisionByZero);
    EXPECT_EQ(text(0, zero) + text(0, missing) + text(0, divided), "0na/0");
    // The three texts are joined, so the result is empty only if every flag blanks its own case.
    EXPECT_EQ(text(NumberFormat::WhenZero, zero) + text(NumberFormat::WhenMissing, missing) +
                  text(NumberFormat::WhenDividedByZero, divided),
              "");
    // A flag leaves the other cases alone: a division by zero isn't a zero.
    EXPECT_EQ(text(NumberFormat::WhenZero, divided), "/0");
}

TEST(TypedNumber, FollowsTheRegion) {
    // The last field stays empty where the typed grouping is the region's own. Otherwise it holds
    // the number as the region writes it: "1,2,3" is read as 123, and German "1.5" as 15, because
    // the point parts thousands there.
    const struct {
        const char *region, *text;
        double value;
        const char* meant = "";
    } cases[] = {
        {"en-US", "1,234.5", 1234.5},    {"en-US", "-12", -12},
        {"en-US", "(12)", -12},          {"en-US", "007", 7},
        {"en-US", "1,2,3", 123, "123"},  {"en-US", ".5", 0.5},
        {"de-DE", "1.234,50", 1234.5},   {"de-DE", "1.5", 15, "15"},
        {"fr-FR", "1 234,5", 1234.5},    {"fr-FR", "1\u00A0234,5", 1234.5},
        {"de-CH", "1'234.5", 1234.5},    {"de-CH", "1\u2019234.5", 1234.5},
        {"en-IN", "12,34,567", 1234567},
    };
    for (const auto& [region, text, value, meant] : cases) {
        const auto typed = parseNumber(text, *support::Region::find(region));
        ASSERT_TRUE(typed) << text;
        EXPECT_EQ(typed->value, value) << text;
        EXPECT_EQ(typed->meant, meant) << text;
    }
    const support::Region english = *support::Region::find("en-US");
    // After one sign is taken off, each of these has no digit left or holds something besides
    // digits and a single decimal mark. "--1" loses its first minus and fails on the second.
    for (const char* text : {"", "nan", "inf", "0x10", "1e5", "1.2.3", "--1", "(12", "12)", "-", ".", "$5", "1-2"})
        EXPECT_FALSE(parseNumber(text, english)) << text;
    // Refused for its length, before any conversion.
    EXPECT_FALSE(parseNumber(std::string(400, '9'), english));
    EXPECT_EQ(parseMoney("$12.34", english), 12.34);
    // The sign stands before the currency here, and the euro sign below stands behind its number;
    // both places are accepted.
    EXPECT_EQ(parseMoney("-$1,200", english), -1200);
    EXPECT_EQ(parseMoney("12,34 €", *support::Region::find("de-DE")), 12.34);
}

TEST(Palettes, TellNeighboursApart) {
    // Palette 0 isn't held to this rule; the count starts at 1.
    for (int number = 1; number < PaletteCount; ++number)
        for (std::size_t i = 1; i < palette(number).size(); ++i) {
            // Brightness as the eye weighs it. The three weights add up to 1, so the result keeps
            // the scale of the colour parts, and neighbours must lie more than 12 apart on it.
            const auto light = [&](std::size_t place) {
                const Color color = palette(number)[place];
                return 0.2126 * redOf(color) + 0.7152 * greenOf(color) + 0.0722 * blueOf(color);
            };
            EXPECT_GT(std::abs(light(i) - light(i - 1)), 12) << number << ' ' << i;
        }
}

TEST(Font, HasPoints) {
    Font font;
    EXPECT_EQ(font.points(), 10);
    // What setPoints() takes must come back unchanged from points(), though the font keeps a
    // height and not the points.
    for (const int points : {6, 8, 9, 11, 12, 14, 36, 72}) {
        font.setPoints(points);
        EXPECT_EQ(font.points(), points);
    }
    // The loop ended with 72 points, and 72 * 96 / 72 is 96, kept as a negative height.
    EXPECT_EQ(font.height, -96);
}

}  // namespace
}  // namespace formats
