#include "client/formats/numberformat.h"

#include <limits>

#include <gtest/gtest.h>

#include "client/formats/font.h"
#include "client/formats/numberwriter.h"

namespace formats {
namespace {

std::string textIn(const char* region, NumberFormat format, double value) {
    return NumberWriter(*support::Region::find(region), format).text(QmdsValue::float64(value));
}

TEST(NumberFormat, ReadsWhatCubesTell) {
    const struct {
        const char* text;
        int mask, decimals;
    } cases[] = {
        {"#,##0.00", 6, 0}, {"0.0~2", 3, 2},     {"0.00E+00", 17, 0}, {"$#,##0~2", 9, 2}, {"General", 1, 0},
        {"11110~2", 5, 2},  {"11110%~1", 47, 1}, {"0%~x", 11, 0},     {"0~", 2, 0},
    };
    for (const auto& [text, mask, decimals] : cases) {
        const auto format = parseCubeFormat(text);
        ASSERT_TRUE(format) << text;
        EXPECT_EQ(static_cast<int>(format->mask), mask) << text;
        EXPECT_EQ(format->decimals, decimals) << text;
    }
    for (const char* text : {"", "1111", "11", "#,##0 EUR", "~"}) EXPECT_FALSE(parseCubeFormat(text)) << text;
}

TEST(NumberFormat, CountsDecimals) {
    const std::pair<double, int> cases[] = {{1.5, 1},        {1500, 0},  {0, 0},     {0.125, 3},       {1.0 / 3, 9},
                                            {-0.1 - 0.2, 1}, {1e-12, 9}, {1e300, 0}, {123456789.25, 2}};
    for (const auto& [value, decimals] : cases) EXPECT_EQ(countDecimals(value), decimals) << value;
}

TEST(NumberFormat, FollowsTheRegion) {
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
    EXPECT_EQ(textIn("en-US", {NumberMask::GroupedPercent, 1}, 12.3456), "1,234.6%");
    EXPECT_EQ(textIn("en-US", {NumberMask::GroupedMoney, 2}, 1234.5), "$1,234.50");
}

TEST(NumberFormat, LeavesBlankWhatItIsTold) {
    const auto text = [](std::uint8_t blank, const QmdsValue& value) {
        return NumberWriter(support::Region::none(), {.blank = blank}).text(value);
    };
    const auto zero = QmdsValue::int32(0), missing = QmdsValue::absent(qmds::State::Missing),
               divided = QmdsValue::absent(qmds::State::DivisionByZero);
    EXPECT_EQ(text(0, zero) + text(0, missing) + text(0, divided), "0na/0");
    EXPECT_EQ(text(NumberFormat::WhenZero, zero) + text(NumberFormat::WhenMissing, missing) +
                  text(NumberFormat::WhenDividedByZero, divided),
              "");
    EXPECT_EQ(text(NumberFormat::WhenZero, divided), "/0");
}

TEST(Font, HasPoints) {
    Font font;
    EXPECT_EQ(font.points(), 10);
    for (const int points : {6, 8, 9, 11, 12, 14, 36, 72}) {
        font.setPoints(points);
        EXPECT_EQ(font.points(), points);
    }
    EXPECT_EQ(font.height, -96);
}

}  // namespace
}  // namespace formats
