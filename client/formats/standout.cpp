/*
 * Marks the figures of a block that lie far from what the rest of it lets expect. standOut sums
 * the block up once and derives a residual for each figure, either against its row and column
 * totals or against a series fitted along one axis. The residuals lie in the order of the figures,
 * and their common spread sets one threshold for the whole block. NaN adds to no total and ends as
 * Normal.
 */
#include "client/formats/standout.h"

#include <algorithm>
#include <cmath>

#include "client/grid/forecast.h"

namespace formats {

namespace {

constexpr double LeastThreshold = 3e-7;  // below it only errors of arithmetic are found

constexpr std::size_t LeastSeries = 3;  // fewer let expect nothing

struct Totals {
    std::vector<double> rows, columns;
    double all = 0;
    std::size_t usedRows = 0, usedColumns = 0;  // with any value but 0
};

Totals totalsOf(const Figures& figures) {
    Totals totals{std::vector<double>(figures.rows), std::vector<double>(figures.columns)};
    std::vector<bool> isUsed(figures.columns);
    for (std::size_t row = 0; row < figures.rows; ++row) {
        bool anyValue = false;
        for (std::size_t column = 0; column < figures.columns; ++column) {
            const double value = figures.at(row, column);
            // Rows and columns of nothing but zeros and NaN stay unused, so they don't raise the
            // degrees of freedom in standOut.
            if (std::isnan(value) || value == 0) continue;
            anyValue = isUsed[column] = true;
            totals.rows[row] += value;
            totals.columns[column] += value;
            totals.all += value;
        }
        totals.usedRows += anyValue;
    }
    totals.usedColumns = static_cast<std::size_t>(std::ranges::count(isUsed, true));
    return totals;
}

// How far each figure lies above what was expected; 0 where nothing can be told.
std::vector<double> fromTotals(const Figures& figures, const Totals& totals) {
    std::vector<double> residuals(figures.values.size());
    for (std::size_t i = 0; i < residuals.size(); ++i) {
        // With a row total of 30, a column total of 40 and 120 in all, 30 * 40 / 120 = 10 is
        // expected.
        const double product = totals.rows[i / figures.columns] * totals.columns[i % figures.columns];
        const double residual = figures.values[i] - (totals.all == 0 ? 0 : product / totals.all);
        residuals[i] = std::isnan(residual) ? 0 : residual;
    }
    return residuals;
}

std::vector<double> fromNeighbours(const Figures& figures, const Totals& totals, bool alongRows) {
    std::vector<double> residuals(figures.values.size());
    const std::vector<double>& lines = alongRows ? totals.rows : totals.columns;
    const std::vector<double>& points = alongRows ? totals.columns : totals.rows;
    for (std::size_t line = 0; line < lines.size(); ++line) {
        if (lines[line] == 0) continue;
        std::vector<std::size_t> places;
        std::vector<double> series;
        for (std::size_t point = 0; point < points.size(); ++point) {
            const std::size_t place = alongRows ? line * figures.columns + point : point * figures.columns + line;
            if (points[point] == 0 || std::isnan(figures.values[place])) continue;
            places.push_back(place);
            series.push_back(figures.values[place]);
        }
        if (series.size() < LeastSeries) continue;
        const std::vector<double> expected = grid::fitted(series);
        for (std::size_t i = 0; i < places.size(); ++i) residuals[places[i]] = series[i] - expected[i];
    }
    return residuals;
}

}  // namespace

std::vector<Verdict> standOut(const Figures& figures, Expectation expectation, double deviations) {
    std::vector<Verdict> verdicts(figures.values.size(), Verdict::Normal);
    const Totals totals = totalsOf(figures);
    if (totals.usedRows == 0 || totals.usedColumns == 0) return verdicts;
    const std::vector<double> residuals = expectation == Expectation::Totals
                                              ? fromTotals(figures, totals)
                                              : fromNeighbours(figures, totals, expectation == Expectation::AlongRows);
    double squares = 0;
    for (const double residual : residuals) squares += residual * residual;
    const auto freedom = static_cast<double>(totals.usedRows * totals.usedColumns - 1);
    const double threshold = std::sqrt(squares / freedom) * deviations;
    // The negation also catches NaN, as 0 / 0 gives for a single figure that fits. With 0
    // deviations even the smallest residual counts.
    if (!(threshold > LeastThreshold) && deviations != 0) return verdicts;
    for (std::size_t i = 0; i < residuals.size(); ++i) {
        if (residuals[i] > threshold) verdicts[i] = Verdict::High;
        if (residuals[i] < -threshold) verdicts[i] = Verdict::Low;
    }
    return verdicts;
}

// Falls as the sensitivity rises: 3 gives about 3.03, 5 gives 1.5 and 10 gives 0. Numbers outside
// 1 to 10 are taken as the nearer end.
double deviationsOf(int sensitivity) {
    constexpr double endless = 1e20;
    const double degree = std::clamp(sensitivity, 1, 10);
    return degree == 1 ? endless : 10 / degree - degree / 10;
}

}  // namespace formats
