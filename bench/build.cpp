// Builds the cube of the benchmark rows: bench_build [single|partition]. Tells the time from nothing to the committed
// file, and the file's size. The argument chooses the insertion operation.
#include <filesystem>
#include <string_view>

#include "bench/measure.h"
#include "bench/salescube.h"

int main(int count, char** arguments) {
    const bool byPartition = count > 1 && std::string_view(arguments[1]) == "partition";
    const std::string path = (std::filesystem::temp_directory_path() / "bench_build.mdc").string();
    std::filesystem::remove(path);
    const auto way = byPartition ? bench::Insertion::ByPartition : bench::Insertion::Single;
    bench::tell("load", bench::seconds([&] { bench::buildSalesCube(path, way); }));
    bench::tell("size", static_cast<double>(std::filesystem::file_size(path)));
    std::filesystem::remove(path);
}
