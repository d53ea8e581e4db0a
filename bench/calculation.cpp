// What the evaluator costs: (quantity x price - rebate) over a million rows, as a program of six instructions and as a
// loop in C++ over the same records.
#include <cstdio>
#include <cstdlib>
#include <vector>

#include "bench/measure.h"
#include "dataserver/util/program.h"

namespace {

constexpr std::size_t Rows = 1'000'000;
constexpr std::size_t Columns = 3;
constexpr double MostTimes = 12;

// Puts the three values of a row side by side, so that a row is a run of Columns values that
// starts at a multiple of three. The first is 1 to 20, the second 100 to 1,096 and the third 0 to
// 88. The largest product is thus 21,920, which fits 32 bits.
std::vector<QmdsValue> makeRows() {
    std::vector<QmdsValue> values;
    values.reserve(Rows * Columns);
    for (std::size_t row = 0; row < Rows; ++row) {
        values.push_back(QmdsValue::int32(static_cast<std::int32_t>(row % 20 + 1)));
        values.push_back(QmdsValue::int32(static_cast<std::int32_t>(row % 997 + 100)));
        values.push_back(QmdsValue::int32(static_cast<std::int32_t>(row % 89)));
    }
    return values;
}

}  // namespace

int main() {
    using namespace qmds;
    const std::vector<QmdsValue> values = makeRows();
    const auto program = Program::fromHex(
        "150000"
        "150100"
        "04"
        "150200"
        "03"
        "01",
        Kind::MeasureCalculation);
    if (!program) return EXIT_FAILURE;

    // The sum needs 64 bits: a million rows of several thousand each go past the range of 32.
    std::int64_t expected = 0;
    const double loop = bench::medianThreadSeconds([&] {
        std::int64_t sum = 0;
        for (std::size_t at = 0; at < values.size(); at += Columns)
            sum += values[at].asInt32() * values[at + 1].asInt32() - values[at + 2].asInt32();
        // Each round sums from zero and overwrites the result, so the number of rounds doesn't
        // change it. Storing it outside also keeps the loop from being optimised away.
        expected = sum;
    });
    std::int64_t computed = 0;
    Evaluator evaluator;
    const double evaluated = bench::medianThreadSeconds([&] {
        std::int64_t sum = 0;
        for (std::size_t at = 0; at < values.size(); at += Columns)
            sum += evaluator.run(*program, {.measures = {&values[at], Columns}}).value.asInt32();
        computed = sum;
    });
    // The times only mean something if both ways computed the same, so this comes before the
    // ratio.
    if (computed != expected) {
        std::puts("The program gives other values than the loop.");
        return EXIT_FAILURE;
    }
    const double ratio = bench::printRatio("program of six instructions", evaluated, "loop in C++", loop);
    // The limit decides the exit status: a ratio of exactly 12 still passes.
    return ratio <= MostTimes ? EXIT_SUCCESS : EXIT_FAILURE;
}
