// The local driver's services against the plain way to the same end, on the benchmark rows: the check for empty rows
// and columns against the crosstab that it stands for, and a subcube against building a cube from its rows.
#include <cstring>
#include <filesystem>

#include "bench/drivercube.h"
#include "bench/measure.h"
#include "bench/salescube.h"
#include "dataserver/util/opcodes.h"

namespace {

// 1,000 products by 10 regions, once as expressions and once as the items of two axes.
void compareZeroCheck(const std::string& path) {
    bench::DriverCube cube(path);
    // The same form as crosstabProgram makes: 10,000 expressions, the regions changing fastest.
    std::vector<std::uint8_t> program;
    const auto put = [&program](qmds::Opcode opcode) { program.push_back(static_cast<std::uint8_t>(opcode)); };
    for (QmdsId product = 0; product < bench::products; ++product)
        for (QmdsId region = 0; region < bench::regions; ++region) {
            for (const QmdsId id :
                 {bench::FirstProduct + product, bench::FirstRegion + region, QmdsId{bench::Revenue}}) {
                put(qmds::Opcode::Domain);
                program.resize(program.size() + sizeof id);
                std::memcpy(&program[program.size() - sizeof id], &id, sizeof id);
            }
            put(qmds::Opcode::Query);
            put(qmds::Opcode::End);
        }
    // Offsets first, then ids. Item i has the ids from offset i up to offset i + 1, so `count`
    // items need count + 1 offsets. Here each item has one id: three items from 100 give 0, 1, 2,
    // 3, 100, 101, 102.
    const auto axis = [](QmdsId first, std::uint32_t count) {
        std::vector<std::uint32_t> offsetsAndIds;
        for (std::uint32_t i = 0; i <= count; ++i) offsetsAndIds.push_back(i);
        for (std::uint32_t i = 0; i < count; ++i) offsetsAndIds.push_back(first + i);
        return offsetsAndIds;
    };
    const auto products = axis(bench::FirstProduct, bench::products),
               regions = axis(bench::FirstRegion, bench::regions);
    const QmdsZeroCheckCount productCount{bench::products, 0}, regionCount{bench::regions, 0};
    const QmdsZeroCheckOptions options{0, 1, 0, 1};
    // The measure that the program asks for too, so both sides look at the same cells.
    const QmdsId revenue[] = {bench::Revenue, 0};
    // One byte for each product and each region. The result below holds mere pointers to them, so
    // they have to outlive the calls.
    std::vector<std::uint8_t> emptyProducts(bench::products), emptyRegions(bench::regions);
    QmdsZeroCheckResult result{emptyProducts.data(), emptyRegions.data()};
    constexpr std::uint32_t Cells = bench::products * bench::regions, BothAxes = 3;
    std::vector<QmdsValue> values(Cells);
    // Program, axes and buffers are ready by now; the timing has the two calls alone.
    const auto [check, crosstab] = bench::medianSecondsOfBoth(
        [&] {
            cube.call(qmdsmvZeroCheck, &options, BothAxes, revenue, nullptr, &productCount, products.data(),
                      &regionCount, regions.data(), &result);
        },
        [&] {
            cube.call(qmdsmvXQuery, nullptr, program.data(), Cells, std::uint16_t{0}, values.data(), nullptr, nullptr,
                      nullptr);
        });
    bench::printRatio("zero check", check, "crosstab", crosstab);
}

}  // namespace

int main() {
    const auto folder = std::filesystem::temp_directory_path();
    const std::string whole = folder / "bench_whole.mdc", half = folder / "bench_half.mdc",
                      built = folder / "bench_built.mdc";
    // Run before the work as well as after it, so that no file left in the folder by an earlier
    // run is in the way. Files that aren't there don't matter.
    const auto remove = [&] {
        for (const std::string& path : {whole, half, built}) std::filesystem::remove(path);
    };
    remove();
    // Two years, of which the subcube takes the first.
    constexpr std::size_t Year = (365 * bench::allRows + bench::days - 1) / bench::days;
    // Year is the share of 365 days in all rows, rounded up: 7,300 rows over 1,826 days would give
    // 1,460 rather than 1,459. The full count still goes in as the length of the run, which keeps
    // the rows at their dates.
    bench::buildSalesCube(whole, bench::Insertion::Single, bench::allRows, 2 * Year);
    compareZeroCheck(whole);
    // Opening the cube is part of the time, as starting, committing and closing are part of the
    // building below. Both are timed once, without a median.
    const double extraction = bench::seconds([&] {
        bench::DriverCube cube(whole);
        const QmdsId firstYear[] = {bench::FirstYear, 0};
        cube.call(qmdsmvExtractSubcube, firstYear, half.c_str());
    });
    // The same run cut after one year, so that the new cube has the rows of the year that the
    // subcube takes.
    const double building =
        bench::seconds([&] { bench::buildSalesCube(built, bench::Insertion::Single, bench::allRows, Year); });
    bench::printRatio("subcube", extraction, "building it", building);
    remove();
}
