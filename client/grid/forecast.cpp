/*
 * Extends a series by one of three methods, which all rest on one least-squares line: over time,
 * over time through logarithms, or from each value to the next. `project` picks the method and
 * accepts only finite results; `fitted` uses the lines of the series and of its reverse to
 * estimate points that are already there.
 */
#include "client/grid/forecast.h"

#include <algorithm>
#include <cmath>

namespace grid {

namespace {

using Values = std::span<const double>;

struct Line {
    double offset = 0, slope = 0;
    double at(double x) const { return offset + slope * x; }
};

double mean(Values values) {
    double sum = 0;
    for (const double value : values) sum += value;
    return sum / static_cast<double>(values.size());
}

// The line with the least squares. Where all x are equal it is level.
Line fitLine(Values x, Values y) {
    const double meanX = mean(x), meanY = mean(y);
    double products = 0, squares = 0;
    for (std::size_t i = 0; i < x.size(); ++i) {
        products += (x[i] - meanX) * (y[i] - meanY);
        squares += (x[i] - meanX) * (x[i] - meanX);
    }
    // Without spread in x the division would be by 0; a history of one value, 5, thus stays at 5.
    const double slope = squares == 0 ? 0 : products / squares;
    return {meanY - slope * meanX, slope};
}

void projectTrend(Values history, std::span<double> future) {
    std::vector<double> time(history.size());
    for (std::size_t i = 0; i < time.size(); ++i) time[i] = static_cast<double>(i + 1);
    const Line trend = fitLine(time, history);
    // Time counts from 1: for 2, 4, 6 the slope is 2 and the offset 0, so the next value is at 4
    // and is 8.
    for (std::size_t i = 0; i < future.size(); ++i) future[i] = trend.at(static_cast<double>(history.size() + i + 1));
}

bool projectGrowth(Values history, std::span<double> future) {
    // Written as a negation so that NaN fails, too.
    if (std::any_of(history.begin(), history.end(), [](double value) { return !(value > 0); })) return false;
    std::vector<double> logarithms(history.size());
    std::transform(history.begin(), history.end(), logarithms.begin(), [](double value) { return std::log(value); });
    projectTrend(logarithms, future);
    for (double& value : future) value = std::exp(value);
    return true;
}

constexpr std::size_t LeastForAutoregression = 3;

// From each value to the next one.
Line fitSteps(Values values) {
    return fitLine(values.first(values.size() - 1), values.subspan(1));
}

bool projectSteps(Values history, std::span<double> future) {
    if (history.size() < LeastForAutoregression) return false;
    const Line step = fitSteps(history);
    double last = history.back();
    // Each result feeds the next: after 1, 2, 4 the step doubles, which gives 8 and then 16.
    for (double& value : future) value = last = step.at(last);
    return true;
}

}  // namespace

bool project(ForecastMethod method, Values history, std::span<double> future) {
    if (history.empty()) return false;
    bool found = true;
    if (method == ForecastMethod::Trend)
        projectTrend(history, future);
    else
        found = method == ForecastMethod::Growth ? projectGrowth(history, future) : projectSteps(history, future);
    // On false `future` may already be overwritten.
    return found && std::all_of(future.begin(), future.end(), [](double value) { return std::isfinite(value); });
}

std::vector<double> fitted(Values values) {
    std::vector<double> result(values.size());
    if (values.size() < LeastForAutoregression) return result;
    const std::vector<double> reversed(values.rbegin(), values.rend());
    const Line forwards = fitSteps(values), backwards = fitSteps(reversed);
    // Of five values the first three look ahead and the last two look back, so no index leaves the
    // series.
    const std::size_t half = (values.size() + 1) / 2;
    for (std::size_t i = 0; i < values.size(); ++i)
        result[i] = i < half ? backwards.at(values[i + 1]) : forwards.at(values[i - 1]);
    return result;
}

}  // namespace grid
