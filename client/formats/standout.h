// Which figures of a block stand out of what the others let expect.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace formats {

enum class Verdict : std::uint8_t { Normal, High, Low };

// From what a figure's expected size follows: from the totals of its row and column, or from its neighbours in time.
enum class Expectation : std::uint8_t { Totals, AlongRows, DownColumns };

struct Figures {
    std::span<const double> values;  // row by row; NaN where there is no number
    std::size_t rows = 0, columns = 0;

    double at(std::size_t row, std::size_t column) const { return values[row * columns + column]; }
};

// `deviations`: how many standard deviations a normal figure may lie beside what was expected.
std::vector<Verdict> standOut(const Figures& figures, Expectation expectation, double deviations);

// The deviations of a report's sensitivity, 1 to 10. At 1 nothing stands out.
double deviationsOf(int sensitivity);

}  // namespace formats
