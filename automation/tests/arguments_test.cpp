/*
 * Runs one table of values through argument for the supported types and compares each outcome with
 * the expected one, where {} means no value.
 */
#include "automation/arguments.h"

#include <gtest/gtest.h>

namespace automation {
namespace {

TEST(Arguments, TakeOnlyWhatStandsForThem) {
    // 70'000 is beyond the 32'767 of std::int16_t but fits std::int32_t; 2 to the power of 40 fits
    // neither, yet is exact as a double. For 0, truth must be false, not missing.
    const struct {
        Value given;
        std::optional<double> number;
        std::optional<std::int16_t> small;
        std::optional<std::int32_t> whole;
        std::optional<bool> truth;
        std::optional<std::string> text;
    } cases[] = {
        {{}, {}, {}, {}, {}, {}},
        {7, 7.0, 7, 7, true, {}},
        {0, 0.0, 0, 0, false, {}},
        {70'000, 70'000.0, {}, 70'000, true, {}},
        {std::int64_t{1} << 40, 1099511627776.0, {}, {}, true, {}},
        {2.5, 2.5, {}, {}, {}, {}},
        {true, {}, {}, {}, true, {}},
        {"7", {}, {}, {}, {}, "7"},
        {Object(), {}, {}, {}, {}, {}},
    };
    for (const auto& each : cases) {
        // Shows the index of the row when an expectation fails.
        SCOPED_TRACE(&each - cases);
        EXPECT_EQ(argument<double>(each.given), each.number);
        EXPECT_EQ(argument<std::int16_t>(each.given), each.small);
        EXPECT_EQ(argument<std::int32_t>(each.given), each.whole);
        EXPECT_EQ(argument<bool>(each.given), each.truth);
        EXPECT_EQ(argument<std::string>(each.given), each.text);
        // Compares only whether there is an object, not which one.
        EXPECT_EQ(argument<Object>(each.given).has_value(), each.given.as<Object>() != nullptr);
    }
}

}  // namespace
}  // namespace automation
