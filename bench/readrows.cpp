// All fields of the ten million rows of the benchmark, read from their CSV file as numbers, dates and texts:
//
//   bench/compare --query "revenue=SELECT sum(revenue::DECIMAL(18,2)) FROM rows" build/release/bin/bench_readrows
#include <cstdlib>
#include <fstream>
#include <string>

#include "bench/measure.h"
#include "bench/rows/rows.h"
#include "builder/engine/sources/read/sourcesession.h"

using namespace engine;

namespace {

// Columns of the file, counted from 0 in the order of its heading: date is 0, quantity 6 and
// revenue 7, which leaves 1 to 5 for the texts.
enum Slot { Date, Product = 2, Quantity = 6, Revenue };

struct Sums {
    long double revenue = 0;  // so that ten million roundings leave no trace
    double quantity = 0;
    std::uint64_t dates = 0, textBytes = 0, rows = 0;
};

Sums readAll(const char* path) {
    const SourceSpec spec{.kind = SourceType::DelimitedWithNames, .path = path};
    SourceSession source;
    if (source.open(spec, makeReader(spec.kind)) != MessageId::None) std::exit(1);
    const ColumnReader date(source, {.slot = Date, .format = DateInput::Ymd}), quantity(source, {.slot = Quantity}),
        revenue(source, {.slot = Revenue});
    std::vector<ColumnReader> texts;
    // Line, product, region, store and channel. With the names that writeCsv makes they have 3 + 5
    // + 3 + 4 + 2 = 17 bytes a row, so ten million rows come to 170,000,000 bytes.
    for (int slot = Date + 1; slot < Quantity; ++slot) texts.emplace_back(source, SlotPlace{.slot = slot});

    Sums sums;
    Status status;
    Outcome error = MessageId::None;
    // A block without rows ends the reading. Row numbers start again at 0 in each block, and one
    // column is read through the whole block before the next.
    while (source.nextBlock() == MessageId::None && source.block().rows() > 0) {
        const std::size_t rows = source.block().rows();
        for (std::size_t row = 0; row < rows; ++row) sums.dates += date.date(row, 0, status, error);
        for (const ColumnReader& text : texts)
            for (std::size_t row = 0; row < rows; ++row) sums.textBytes += text.text(row, 0, status).size();
        for (std::size_t row = 0; row < rows; ++row) sums.quantity += quantity.number(row, 0, status);
        for (std::size_t row = 0; row < rows; ++row) sums.revenue += revenue.number(row, 0, status);
        sums.rows += rows;
    }
    return sums;
}

}  // namespace

int main() {
    const char* path = std::getenv("MIRVANE_ROWS");
    if (!path) {
        path = "/tmp/rows.csv";
        if (!bench::writeCsv(path)) return 1;
    }
    Sums sums;
    // Writing the file is over by now and isn't timed. Every run starts its sums afresh, so those
    // of the last run are told, not five times as much.
    const double time = bench::medianSeconds([&] { sums = readAll(path); }, 5);
    bench::tell("load", time);
    std::fprintf(stderr, "%llu rows, %llu bytes of text\n", static_cast<unsigned long long>(sums.rows),
                 static_cast<unsigned long long>(sums.textBytes));
    // It stays the same, however long the file is.
    std::ifstream status("/proc/self/status");
    // VmHWM is the peak of resident memory of the whole process, so it includes the writing above
    // if that took place.
    for (std::string line; std::getline(status, line);)
        if (line.starts_with("VmHWM")) std::fprintf(stderr, "%s\n", line.c_str());
    bench::tell("revenue", time, static_cast<double>(sums.revenue));
}
