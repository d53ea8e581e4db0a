// Writes the rows of all benchmarks to a CSV file: bench_rows FILE [COUNT]
#include "bench/rows/rows.h"

#include <cstdio>
#include <cstdlib>

int main(int count, char** arguments) {
    if (count < 2) {
        std::fprintf(stderr, "usage: %s FILE [COUNT]\n", arguments[0]);
        return 2;
    }
    std::size_t rows = count > 2 ? std::strtoull(arguments[2], nullptr, 10) : bench::allRows;
    auto written = bench::writeCsv(arguments[1], rows);
    if (!written) std::fprintf(stderr, "%s\n", written.error().text.c_str());
    return written ? 0 : 1;
}
