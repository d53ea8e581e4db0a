// The next values of a series.
#pragma once

#include <span>
#include <vector>

namespace grid {

enum class ForecastMethod : int { Trend = 0, Growth = 1, Autoregression = 2 };

// Fills `future` with the values that follow `history`. False where the method can't tell: growth needs values above 0,
// autoregression three of them, and all results are finite.
bool project(ForecastMethod method, std::span<const double> history, std::span<double> future);

// What an autoregression over the series expects at each of its points: the later half from the value before, the first
// half, rounded up, from the value behind. Below three values all are 0.
std::vector<double> fitted(std::span<const double> values);

}  // namespace grid
