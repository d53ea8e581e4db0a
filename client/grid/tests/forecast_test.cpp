#include "client/grid/forecast.h"

#include <limits>

#include <gmock/gmock.h>

namespace grid {
namespace {

using testing::DoubleNear;
using testing::Pointwise;

std::vector<double> next(ForecastMethod method, const std::vector<double>& history, std::size_t count = 2) {
    std::vector<double> future(count);
    return project(method, history, future) ? future : std::vector<double>{};
}

// The expected numbers were worked out apart from this code, by hand and with a calculator.
TEST(Forecast, GoesOnAsTheHistoryDid) {
    const struct {
        ForecastMethod method;
        std::vector<double> history, future;
    } cases[] = {
        {ForecastMethod::Trend, {3, 5, 4, 8}, {8.5, 9.9}},
        {ForecastMethod::Trend, {7}, {7, 7}},
        {ForecastMethod::Growth, {2, 4, 8}, {16, 32}},
        {ForecastMethod::Growth, {10, 30, 20}, {36.342411856642792, 51.395931737}},
        {ForecastMethod::Autoregression, {1, 3, 7, 15}, {31, 63}},
        {ForecastMethod::Autoregression, {5, 5, 5}, {5, 5}},
    };
    for (const auto& [method, history, future] : cases)
        EXPECT_THAT(next(method, history), Pointwise(DoubleNear(1e-5), future)) << static_cast<int>(method);
}

TEST(Forecast, SaysWhenItCannotTell) {
    EXPECT_TRUE(next(ForecastMethod::Trend, {}).empty());
    EXPECT_TRUE(next(ForecastMethod::Growth, {1, 0, 2}).empty());
    EXPECT_TRUE(next(ForecastMethod::Growth, {1, 1e300}, 40).empty());
    EXPECT_TRUE(next(ForecastMethod::Autoregression, {1, 2}).empty());
    EXPECT_TRUE(next(ForecastMethod::Trend, {1, std::numeric_limits<double>::infinity()}).empty());
}

TEST(Forecast, ExpectsEachPointFromItsNeighbour) {
    // Doubling and adding one on the way forwards, the reverse of it on the way back: every point is as expected.
    EXPECT_THAT(fitted(std::vector<double>{1, 3, 7, 15, 31}), Pointwise(DoubleNear(1e-9), {1, 3, 7, 15, 31}));
    EXPECT_THAT(fitted(std::vector<double>{4, 9}), Pointwise(DoubleNear(0), {0, 0}));
}

}  // namespace
}  // namespace grid
