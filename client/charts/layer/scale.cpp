/*
 * Finds round ends and steps for an axis and turns values into places along it. roundScale() first
 * lets widen() adjust the ends, then compares steps by means of countSteps(); typedScale() keeps
 * the given ends apart from their order. The resulting AxisScale holds its two ends and the number
 * of lines between them, from which the other methods work.
 */
#include "client/charts/layer/scale.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

namespace charts {

namespace {

constexpr double Largest = 1e300;  // so that the distance between two values is a number, too
constexpr int MostDecimals = 15;

// Counts the ends of the steps, one more than the steps: 0 to 10 by 2 gives 6. The 0.001 keeps a
// rounding error from adding a step.
int countSteps(double least, double most, double step) {
    const double lower = step * std::floor(least / step + 0.001), upper = step * std::ceil(most / step - 0.001);
    return static_cast<int>(std::floor((upper - lower) / step + 1.5));
}

void widen(double& least, double& most, bool fromZero) {
    const double distance = most - least;
    // Practically equal ends would leave no distance to divide: 5 and 5 become 0 to 5, two zeros
    // become -1 to 1.
    if (distance <= std::numeric_limits<double>::epsilon() * std::max(std::abs(least), std::abs(most))) {
        if (most > 0)
            least = 0;
        else if (most < 0)
            most = 0;
        else
            least = -1, most = 1;
        return;
    }
    if (fromZero) {
        if (least > 0) least = 0;
        if (most < 0) most = 0;
        return;
    }
    if (distance <= std::abs(most) / 100) {
        most *= most < 0 ? 0.99 : 1.01;
        least *= least <= 0 ? 1.05 : 0.95;
    }
    // Zero is taken in when it is near compared with the distance: 10 to 30 starts at 0, 10 to 29
    // does not.
    if (least > 0 && most - least >= 2 * least) least = 0;
    if (most < 0 && most - least >= 2 * std::abs(most)) most = 0;
}

}  // namespace

double AxisScale::place(double value) const {
    // Halved first, because the difference of two huge ends could overflow. Values outside the
    // scale give less than 0 or more than 1.
    return most > least ? (value / 2 - least / 2) / (most / 2 - least / 2) : 0.0;
}

double AxisScale::share(double value) const {
    return std::clamp(place(value), 0.0, 1.0);
}

double AxisScale::base() const {
    // Zero, or the end nearest to it: 5 for a scale from 5 to 10.
    return std::clamp(0.0, least, std::max(least, most));
}

int AxisScale::decimals() const {
    const double size = std::abs(step());
    if (!(size > 0) || !std::isfinite(size)) return 0;
    const int digits = std::max(0, -static_cast<int>(std::floor(std::log10(size))));
    // Steps such as 0.25 need one more; a third is never whole.
    for (int decimals = digits; decimals <= std::min(digits + 2, MostDecimals); ++decimals) {
        // For 0.25, one decimal gives 2.5 and two give 25, so the answer is 2.
        const double shifted = size * std::pow(10, decimals);
        if (std::abs(shifted - std::round(shifted)) < 1e-6 * shifted) return decimals;
    }
    return std::min(digits + 1, MostDecimals);
}

void Range::add(double value) {
    if (!std::isfinite(value)) return;
    least = isEmpty_ ? value : std::min(least, value);
    most = isEmpty_ ? value : std::max(most, value);
    isEmpty_ = false;
}

AxisScale roundScale(double least, double most, int steps, bool fromZero) {
    least = std::clamp(least, -Largest, Largest);
    most = std::clamp(most, -Largest, Largest);
    widen(least, most, fromZero);
    // For 0 to 87 in 5 steps, 17.4 gives a base of 10. Steps of 10, 20, 50 and 100 count 10, 6, 3
    // and 2, so 20 is nearest: 0 to 100 with 4 lines between.
    const double base = std::pow(10, std::floor(std::log10((most - least) / steps)));
    if (!(base > 0)) return {0, 1, steps - 2};  // smaller than any step can be
    double step = base;
    int nearest = std::numeric_limits<int>::max();
    for (const int multiplier : {1, 2, 5, 10}) {
        const int away = std::abs(countSteps(least, most, multiplier * base) - steps);
        if (away < nearest) nearest = away, step = multiplier * base;
    }
    const double lower = std::floor(least / step + 1e-9), upper = std::ceil(most / step - 1e-9);
    return {lower * step, upper * step, std::max(0, static_cast<int>(upper - lower) - 1)};
}

AxisScale typedScale(double one, double other, int lines) {
    // Equal ends are moved apart: 5 and 5 become 5 to 10.
    if (one == other) other = one + std::max(1.0, std::abs(one));
    return {std::min(one, other), std::max(one, other), std::max(0, lines)};
}

}  // namespace charts
