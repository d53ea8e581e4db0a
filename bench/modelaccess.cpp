// A million categories seen through the builder's access layer, beside the same loop on the engine's own records; then
// screenfuls of rows anywhere below one parent, and what all that leaves in memory. Before it previews and column
// matching of sources, beside smaller ones.
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <random>

#include "bench/measure.h"
#include "builder/engine/dimension/tree.h"
#include "builder/modelaccess/application.h"
#include "builder/modelaccess/edit.h"
#include "builder/modelaccess/sourcerows.h"

using namespace modelaccess;

namespace {

constexpr std::uint32_t Parents = 1000, ChildrenOfMost = 500, Categories = 1'000'000;

// statm counts pages: the first number, the whole address space, is read just to reach the second,
// what is resident. Pages are taken as 4096 bytes and a megabyte as a million, so the figure holds
// where pages have that size.
double residentMegabytes() {
    std::size_t total = 0, resident = 0;
    std::ifstream("/proc/self/statm") >> total >> resident;
    return static_cast<double>(resident) * 4096 / 1e6;
}

// Half of them lie below the first parent.
LwDimension makeDimension(const LwModel& model) {
    Edit<LwDimension> dimension = model.newDimension();
    dimension->name = "Products";
    dimension.update();
    for (const char* name : {"Line", "Product"}) {
        Edit<LwLevel> level = dimension.object().primaryDrillDown().newLevel();
        level->name = name;
        level.update();
    }
    // The categories are made directly with the engine, so the access layer's objects are turned
    // into the engine's own by their ids.
    const auto level = [&](const char* name) {
        return engine::as<engine::Level>(engine::UniqueObject(dimension.object().levels().find(name).id()));
    };
    const auto path = engine::as<engine::Category>(engine::UniqueObject(dimension.object().primaryDrillDown().id()));
    for (std::uint32_t made = 0, line = 0; line < Parents; ++line) {
        const auto parent = engine::makeCategory({path, level("Line")}, {}, "Line " + std::to_string(line));
        // The first line gets 1,000,000 - 1000 * 501 = 499,000 products and the other 999 get 500
        // each. With the lines themselves that makes 999,500 categories, and the product numbers
        // run on from line to line.
        const std::uint32_t children = line == 0 ? Categories - Parents * (ChildrenOfMost + 1) : ChildrenOfMost;
        for (std::uint32_t child = 0; child < children; ++child)
            engine::CategorySetLabel(
                engine::makeCategory({parent, level("Product")}, {}, "Product " + std::to_string(made++)), "A product");
    }
    return dimension.object();
}

// ---- Sources

LwDataSource textSource(const LwModel& model, const std::string& path) {
    Edit<LwDataSource> edit = model.newSource(SourceType::DelimitedWithNames);
    edit->name = model.freeSourceName("Source");
    edit->path = path;
    return edit.update();
}

// The first rows of a file, whatever its length.
void previews(const LwModel& model) {
    // Both files are longer than the 400 rows shown, so the two reads ask for as many rows and
    // differ in the file's length alone.
    constexpr std::size_t Shown = 400, Short = 1000, Long = 10'000'000;
    const auto write = [](const char* name, std::size_t rows) {
        std::ofstream file(std::filesystem::temp_directory_path() / name);
        file << "Product,Store,Pieces,Price\n";
        for (std::size_t row = 0; row < rows; ++row) file << "Product " << row % 1000 << ",Hamburg,3,47.90\n";
        return std::filesystem::temp_directory_path() / name;
    };
    const std::filesystem::path shortFile = write("benchshort.csv", Short), longFile = write("benchlong.csv", Long);
    const LwDataSource ofShort = textSource(model, shortFile), ofLong = textSource(model, longFile);
    const auto read = [](const LwDataSource& source) { SourceRows(source).read(Shown); };
    const auto [longTime, shortTime] = bench::medianSecondsOfBoth([&] { read(ofLong); }, [&] { read(ofShort); });
    bench::printRatio("first rows of 10 million", longTime, "of 1000", shortTime);
    std::filesystem::remove(shortFile);
    std::filesystem::remove(longFile);
}

// Every column has moved since it was read.
double matching(const LwModel& model, int columns) {
    const std::string path = std::filesystem::temp_directory_path() / "benchcolumns.csv";
    const auto write = [&](int first) {
        std::ofstream file(path);
        for (int column = 0; column < columns; ++column)
            file << (column ? "," : "") << "Column " << (first + column) % columns;
        file << "\n1\n";
    };
    write(0);
    const LwDataSource source = textSource(model, path);
    // The source was set up on the first order; this one starts at the middle. With 5000 columns
    // the header now runs from Column 2500 to 4999 and on from 0 to 2499, so no column is at its
    // old place.
    write(columns / 2);
    const double time = bench::seconds([&] { source.matchColumns(); });
    // The next call uses the same path and model, so source and file are both cleared away.
    source.remove();
    std::filesystem::remove(path);
    return time;
}

// What both walks add up, compared in main. The kind goes into bytes so that it is read as well. A
// field that one walk adds must be added by the other too, or main stops with a difference.
struct Sum {
    std::size_t categories = 0, bytes = 0, children = 0;
    friend bool operator==(const Sum&, const Sum&) = default;
};

Sum throughRecords(const LwDimension& dimension) {
    Sum sum;
    engine::TreeWalk walk(engine::as<engine::Category>(engine::UniqueObject(dimension.root().id())));
    while (const engine::Ref<engine::Category> category = walk.next()) {
        ++sum.categories;
        sum.bytes += category->name.view().size() + category->label.view().size() + std::size_t(category->kind);
        sum.children += engine::CategoryKidCount(category);
    }
    return sum;
}

Sum throughRows(const LwDimension& dimension) {
    Sum sum;
    for (const CategoryRow& row : dimension.walk()) {
        ++sum.categories;
        sum.bytes += row.code.size() + row.label.size() + std::size_t(row.kind);
        sum.children += row.children;
    }
    return sum;
}

}  // namespace

int main() {
    LwHost nobody;
    LwApplication application(nobody);
    const LwModel model = application.newModel();
    previews(model);
    // C++ leaves open which of the two calls to matching runs first; neither relies on the other.
    bench::printRatio("matching 5000 columns", matching(model, 5000), "500", matching(model, 500));

    const LwDimension products = makeDimension(model);
    Sum records, rows;
    // Taken once the dimension exists, so that the difference counts what the walks leave behind
    // and not the tree itself.
    const double before = residentMegabytes();
    const auto [rowTime, recordTime] =
        bench::medianSecondsOfBoth([&] { rows = throughRows(products); }, [&] { records = throughRecords(products); });
    const double grown = residentMegabytes() - before;
    if (records != rows) return std::fprintf(stderr, "The walks differ.\n"), 1;
    bench::printRatio("rows", rowTime, "records", recordTime);
    std::printf("%.3g MB more after the walks\n", grown);

    constexpr int Screens = 2000, RowsOfScreen = 50;
    const LwCategory first = products.findCategory("Line 0");
    const std::size_t count = first.children().count();
    // Goes through all rows once without the clock, so that what a first pass may have to prepare
    // isn't counted among the screens.
    for ([[maybe_unused]] const CategoryRow& row : first.rows()) {
    }
    std::mt19937 random(1);
    std::size_t read = 0;
    const double screens = bench::seconds([&] {
        for (int screen = 0; screen < Screens; ++screen) {
            int left = RowsOfScreen;
            // With 499,000 children the start lies between 0 and 498,949, so 50 rows remain
            // wherever it falls. The generator's fixed seed gives the same places in each run of
            // the program.
            for (const CategoryRow& row : first.rows(random() % (count - RowsOfScreen))) {
                read += row.code.size();
                if (--left == 0) break;
            }
        }
    });
    std::printf("50 rows anywhere: %.3g microseconds\n", screens / Screens * 1e6);
    // Uses the sum, so that the compiler can't leave the reading out, and gives status 0 when
    // something was read.
    return read == 0;
}
