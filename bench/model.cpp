// The benchmark rows through a whole model: from the CSV file to the cube, then a cell and two crosstabs. Run it with
// bench/compare.
#include <cstdlib>
#include <filesystem>
#include <functional>

#include <sys/resource.h>

#include "bench/measure.h"
#include "builder/engine/build/actions.h"
#include "builder/engine/dimension/tests/testdimension.h"
#include "builder/engine/dimension/timedimension.h"
#include "builder/engine/model/cube.h"
#include "builder/engine/model/tests/testsource.h"
#include "builder/engine/session/engine.h"
#include "dataserver/util/value.h"

using namespace engine;

namespace {

// True means success here, while page.cpp and queries.cpp hand theirs a condition that holds on
// failure. The checked call stands in the argument itself, so it runs whatever becomes of the
// message.
void must(bool done, const char* what) {
    if (done) return;
    std::fprintf(stderr, "%s: %s\n", what, session().error.text().c_str());
    std::exit(1);
}

// Describes the model without building it; main starts the build afterwards, under the clock. The
// query comes first because the dimensions and measures below name its columns, and the cube is
// linked last, once its name and path are accepted.
void makeModel(const char* rows, const std::string& path) {
    const Ref<Query> query =
        makeQuery("rows", {"date", "line", "product", "region", "store", "channel", "quantity", "revenue"});
    QuerySetClientPath(query, rows);

    const Ref<Dimension> dates = makeDimension("dates");
    DimensionSettings settings = dimensionSettings(dates);
    settings.time = true;
    must(DimensionOk(dates, settings) == MessageId::None, "dates");
    DatePattern pattern;
    pattern.generation.fill(DateGeneration::None);
    for (const auto& [slot, function] :
         {std::pair{YearSlot, DateFunction::Year}, {MonthSlot, DateFunction::Month}, {DaySlot, DateFunction::Day}}) {
        pattern.generation[slot] = DateGeneration::Need;
        pattern.functions[slot] = function;
    }
    const Ref<Association> column = AssociationCreate(0, dates, AssociationType::Column, AssociationRole::Source);
    AssociationSetObjectReferenceName(column, "date");
    // The bounds are dates written as year, month and day: 20210101 to 20251231 spans five years,
    // so at most 60 months.
    must(DimensionDateLevels(dates, column, 20210101, 20251231, pattern, {}, false) == MessageId::None, "levels");
    makeDimension("products", {"line", "product"});
    makeDimension("stores", {"region", "store"});
    makeDimension("channels", {"channel"});
    makeMeasure("quantity", "quantity");
    MeasureSettings revenue;
    revenue.storage = MeasureStorage::Float64;
    revenue.decimals = 2;
    makeMeasure("revenue", "revenue", revenue);

    const Ref<Cube> cube = CubeCreate();
    CubeSettings file = cubeSettings(cube);
    file.name = "rows";
    file.specifiedFileName = path;
    must(CubeOk(cube, file) == MessageId::None, "cube");
    CubeListLink(cube);
}

using Ids = std::vector<QmdsId>;

// Owns one connection to the cube file, from the constructor to the destructor, and looks the
// revenue measure up once for total and cell. The questions in main hold it by reference and are
// gone before it closes.
class Reader {
  public:
    explicit Reader(const std::string& path)
        : cube_(qmdsOpen(dataServerClient(), ("Local;" + path).c_str(), nullptr, nullptr, nullptr, nullptr, nullptr,
                         nullptr)) {
        must(cube_ != 0 && qmdsFindMeasure(cube_, "revenue", &measure_) == 0, "open");
    }
    ~Reader() { qmdsClose(cube_); }

    QmdsId find(const char* dimension, const char* code) const {
        QmdsDimension place;
        QmdsCategory category;
        must(
            qmdsFindDimension(cube_, dimension, &place) == 0 && qmdsFindCategory(cube_, place.id, code, &category) == 0,
            code);
        return category.id;
    }
    // All categories so many steps below the root.
    Ids below(const char* dimension, int steps) const {
        QmdsDimension place;
        must(qmdsFindDimension(cube_, dimension, &place) == 0, dimension);
        Ids ids = {place.rootCategory};
        // Goes down one level a turn, replacing the ids by all their children in the same order.
        // For "products", one step gives the lines and two give the products; 0 steps leave the
        // root alone.
        for (; steps > 0; --steps) {
            Ids next;
            for (const QmdsId id : ids) {
                std::uint16_t count;
                // A call with no room just tells how many children there are; the second then
                // fills that many places behind the ones already gathered. The count has 16 bits,
                // so one category can report at most 65,535.
                must(qmdsGetChildren(cube_, id, nullptr, 0, 1, &count) == 0, "children");
                const std::size_t known = next.size();
                next.resize(known + count);
                must(qmdsGetChildren(cube_, id, &next[known], count, 1, &count) == 0, "children");
            }
            ids = std::move(next);
        }
        return ids;
    }
    double total(const Ids& rows, const Ids& columns) const {
        // Has its full size before the first query, because each query is given the address of its
        // value and the values are read after the flush; growing the vector in between would move
        // them.
        std::vector<QmdsValue> values(rows.size() * columns.size());
        for (std::size_t i = 0; i < values.size(); ++i) {
            // Goes through the cells row by row: with 5 columns, i = 13 is row 2, column 3. The 0
            // ends the list of ids.
            const QmdsId cell[] = {rows[i / columns.size()], columns[i % columns.size()], measure_.id, 0};
            qmdsQuery(cube_, cell, &values[i]);
        }
        must(qmdsFlushQueries(cube_) == 0, "cells");
        double total = 0;
        for (const QmdsValue& value : values) total += qmds::unpack(value).toDouble();
        return total;
    }
    double cell(const Ids& ids) const {
        Ids all = ids;
        all.insert(all.end(), {measure_.id, 0});
        QmdsValue value;
        must(qmdsQuery(cube_, all.data(), &value) == 0 && qmdsFlushQueries(cube_) == 0, "cell");
        return qmds::unpack(value).toDouble();
    }

  private:
    QmdsConnection cube_;
    QmdsMeasure measure_{};
};

}  // namespace

int main(int count, char** arguments) {
    const char* const rows = std::getenv("MIRVANE_ROWS");
    if (!rows) {
        std::fprintf(stderr, "run it with bench/compare\n");
        return 2;
    }
    // A cube named by the argument is kept after the run; the one in the temporary directory is
    // removed at the end.
    const std::string path =
        count > 1 ? arguments[1] : (std::filesystem::temp_directory_path() / "bench_model.mdc").string();
    TestModel model;
    // Nobody is there to ask, so the questions about many date categories are answered before
    // makeModel makes the date levels.
    model.host.answer(MessageId::ManyDateCategoriesPossible, {Answer::Yes});
    model.host.answer(MessageId::ManyDateCategories, {Answer::Yes});
    makeModel(rows, path);
    bench::tell("load", bench::seconds([] { must(ILActBuildCubes() == MessageId::None, "build"); }));
    bench::tell("size", static_cast<double>(std::filesystem::file_size(path)));
    // Taken before a Reader opens the cube, so this peak covers the build and not the queries.
    // Linux gives ru_maxrss in kilobytes, hence the 1024.
    rusage usage{};
    getrusage(RUSAGE_SELF, &usage);
    std::printf("memory %.0f MB\n", static_cast<double>(usage.ru_maxrss) / 1024);

    // Every run opens the cube anew, since the data server keeps the cells that it has answered.
    const auto tell = [&path](const char* name, auto&& ask) {
        std::vector<double> times(15);
        double total = 0;
        for (double& time : times) {
            const Reader cube(path);
            // The ids are looked up here, outside the measured time; run then just asks for the
            // cells.
            const std::function<double()> run = ask(cube);
            time = bench::seconds([&] { total = run(); });
        }
        std::ranges::sort(times);
        bench::tell(name, times[times.size() / 2], total);
    };
    tell("cell", [](const Reader& cube) {
        const Ids asked = {cube.find("dates", "202303"), cube.find("products", "L05"), cube.find("stores", "R03")};
        return [&cube, asked] { return cube.cell(asked); };
    });
    tell("months-by-lines", [](const Reader& cube) {
        return [&cube, months = cube.below("dates", 2), lines = cube.below("products", 1)] {
            return cube.total(months, lines);
        };
    });
    tell("products-by-regions", [](const Reader& cube) {
        return [&cube, products = cube.below("products", 2), regions = cube.below("stores", 1)] {
            return cube.total(products, regions);
        };
    });
    if (count < 2) std::filesystem::remove(path);
}
