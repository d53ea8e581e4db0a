/*
 * Checks the scales that roundScale() makes, first against known results, then by rules that must
 * hold for numbers at the limits of a double.
 */
#include <cmath>

#include <gtest/gtest.h>

#include "client/charts/layer/scale.h"

namespace charts {
namespace {

TEST(ScaleTest, EndsAndStepsAreRound) {
    struct Case {
        double least, most;
        int steps;
        bool fromZero;
        AxisScale expected;
        int decimals;
    };
    // The last number in the braces counts the lines between the ends: 0 to 60000 with 5 lines has
    // steps of 10000.
    const Case cases[] = {
        {20651, 58112, 6, true, {0, 60000, 5}, 0},
        {41, 196012, 6, true, {0, 200000, 3}, 0},
        {-3400, 12400, 6, true, {-5000, 15000, 3}, 0},
        {-9, -3, 6, true, {-10, 0, 4}, 0},
        {315, 510, 6, false, {300, 550, 4}, 0},
        {0, 0, 6, true, {-1, 1, 3}, 1},
        {7, 7, 6, true, {0, 8, 3}, 0},
        {0, 0.0009, 6, true, {0, 0.001, 4}, 4},
    };
    for (const Case& each : cases) {
        const AxisScale scale = roundScale(each.least, each.most, each.steps, each.fromZero);
        EXPECT_NEAR(scale.least, each.expected.least, 1e-9) << each.most;
        EXPECT_NEAR(scale.most, each.expected.most, 1e-9) << each.most;
        EXPECT_EQ(scale.lines, each.expected.lines) << each.most;
        EXPECT_EQ(scale.decimals(), each.decimals) << each.most;
    }
}

TEST(ScaleTest, TakesInWhateverNumbersThereAre) {
    const double numbers[] = {-1.7e308, -1e300, -5, -1e-300, 0, 1e-320, 3, 1e15, 1e15 + 1, 1.7e308};
    for (const double one : numbers)
        for (const double other : numbers) {
            // The lesser number goes first; pairs of equal numbers stay in.
            if (other < one) continue;
            for (const bool fromZero : {false, true}) {
                const AxisScale scale = roundScale(one, other, 6, fromZero);
                // Holds for equal numbers too, so that share() has a span to divide by.
                EXPECT_LT(scale.least, scale.most) << one << " " << other;
                EXPECT_GE(scale.lines, 0);
                EXPECT_LT(scale.lines, 20);
                // From -1.7e308 to 1.7e308 is more than a double holds; such an overflow would
                // show here.
                EXPECT_TRUE(std::isfinite(scale.share(one)) && std::isfinite(scale.step()));
                // Not strictly less, as close neighbours may share a place.
                EXPECT_LE(scale.share(one), scale.share(other));
            }
        }
}

}  // namespace
}  // namespace charts
