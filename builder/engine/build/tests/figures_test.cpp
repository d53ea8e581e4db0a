// Random rows and random measures, built in several ways: each cell has what a plain calculation over its rows gives.
#include <cmath>
#include <map>
#include <random>
#include <set>

#include "builder/engine/build/tests/buildmodel.h"
#include "builder/engine/dimension/drillpath.h"
#include "builder/engine/dimension/level.h"
#include "builder/engine/dimension/view.h"
#include "builder/engine/model/subset.h"
#include "builder/language/preferences.h"
#include "dataserver/local/check/tests/soundcube.h"

namespace engine {
namespace {

// Stands for an empty field in a row and for a result without any data. NaN is not equal even to
// itself, so it has to be tested with std::isnan.
constexpr double Missing = NAN;

// Month, product and store together name a cell. There are 6 * 8 * 3 = 144 of them for 500 rows,
// so many cells have duplicates. Value and weight may be Missing; population never is.
struct Row {
    int month, product, store;
    double value, weight, population;  // the last one is the same in all rows of a cell, so it counts once
};
using Rows = std::vector<Row>;
using Values = std::vector<double>;

// First and Last depend on the values being in source order. The check for an empty list has to
// come first, as min, max, front and back need at least one value.
double fold(const Values& values, DuplicatesRollup how) {
    if (values.empty()) return Missing;
    double sum = 0;
    for (const double value : values) sum += value;
    switch (how) {
        case DuplicatesRollup::Minimum:
            return std::ranges::min(values);
        case DuplicatesRollup::Maximum:
            return std::ranges::max(values);
        case DuplicatesRollup::Average:
            return sum / static_cast<double>(values.size());
        case DuplicatesRollup::First:
            return values.front();
        case DuplicatesRollup::Last:
            return values.back();
        default:
            return sum;
    }
}

// The two lists run in parallel: values 10 and 20 with weights 1 and 3 give 70 / 4 = 17.5. Weights
// are above zero in these tests, so only an empty list needs a case of its own.
double average(const Values& values, const Values& weights) {
    double sum = 0, weight = 0;
    for (std::size_t i = 0; i < values.size(); ++i) {
        sum += values[i] * weights[i];
        weight += weights[i];
    }
    return values.empty() ? Missing : sum / weight;
}

// These rollups ask whether a row is there, not how large its value is, so plainTotal puts a 1 in
// place of each value.
bool counts(Rollup rollup) {
    return rollup == Rollup::Count || rollup == Rollup::CountAll || rollup == Rollup::Any;
}

// First what duplicates have in common, then the total of all that is left.
double plainTotal(const Rows& rows, const MeasureSettings& measure) {
    // Rows keep their source order within a cell, which the First and Last rollups of duplicates
    // rely on.
    std::map<std::tuple<int, int, int>, Rows> cells;
    for (const Row& row : rows) cells[{row.month, row.product, row.store}].push_back(row);
    // This compares enumerators by their order: whatever comes after Default merges the duplicates
    // of a cell first.
    const bool consolidates = measure.duplicatesRollup > DuplicatesRollup::Default;
    Values values, weights;
    for (const auto& [place, duplicates] : cells) {
        Values present, theirWeights;
        for (const Row& row : duplicates) {
            // Without a named weight each row weighs 1, which turns the weighted average into a
            // plain one.
            const double weight = measure.weight == "Weight"       ? row.weight
                                  : measure.weight == "Population" ? row.population
                                                                   : 1;
            // CountAll takes rows whose value is missing too; the others skip them. A missing
            // weight drops the row as well, but only for a measure that uses that weight.
            const bool counted = measure.rollup == Rollup::CountAll || !std::isnan(row.value);
            if (!counted || std::isnan(weight)) continue;
            present.push_back(counts(measure.rollup) ? 1 : row.value);
            theirWeights.push_back(weight);
        }
        // A cell with nothing left adds no zero. If this happens to every cell, the lists stay
        // empty and the total is Missing, or 0 for Any.
        if (present.empty()) continue;
        // With no rollup of their own, duplicates follow the measure, so that a minimum of
        // minimums is still the minimum of all rows.
        const auto regular = measure.rollup == Rollup::Minimum   ? DuplicatesRollup::Minimum
                             : measure.rollup == Rollup::Maximum ? DuplicatesRollup::Maximum
                                                                 : DuplicatesRollup::Sum;
        // For consolidated counts a cell with three duplicates yields 1 instead of 3. An average
        // without consolidation is taken in the cell and again over the cells, which gives the
        // same as one pass over the rows because the cell carries the sum of its weights along.
        values.push_back(consolidates && counts(measure.rollup) ? 1
                         : consolidates                         ? fold(present, measure.duplicatesRollup)
                         : measure.rollup == Rollup::Average    ? average(present, theirWeights)
                                                                : fold(present, regular));
        // Three duplicates with population 5 must weigh 5, not 15, and a consolidated cell without
        // a weight must weigh 1, not 3. Since the weights within such a cell are equal, their
        // maximum is the value taken once.
        const bool once = measure.weight == "Population" || (consolidates && measure.weight.empty());
        weights.push_back(fold(theirWeights, once ? DuplicatesRollup::Maximum : DuplicatesRollup::Sum));
    }
    switch (measure.rollup) {
        case Rollup::Average:
            return average(values, weights);
        case Rollup::Any:
            // Any is the one rollup with a figure even when no value is present: 0 rather than
            // Missing.
            return values.empty() ? 0 : 1;
        case Rollup::Minimum:
            return fold(values, DuplicatesRollup::Minimum);
        case Rollup::Maximum:
            return fold(values, DuplicatesRollup::Maximum);
        default:
            return fold(values, DuplicatesRollup::Sum);
    }
}

// About one value in five and one weight in six are missing. Values run from -50 to 149.75 in
// quarters and weights from 0.5 to 4 in halves, which doubles hold exactly.
Rows randomRows(std::mt19937& random) {
    const auto below = [&random](unsigned end) { return static_cast<int>(random() % end); };
    Rows rows;
    for (int i = 0; i < 500; ++i)
        rows.push_back({below(6), below(8), below(3), below(5) ? below(800) / 4.0 - 50 : Missing,
                        below(6) ? (below(8) + 1) / 2.0 : Missing, 0});
    // Derived from the place alone, never from the row, so duplicates agree as Row demands. It
    // runs from 1 to 13.
    for (Row& row : rows) row.population = row.month + row.product + 1;
    return rows;
}

// Years and lines are derived from their children, which gives each child a single parent: month 4
// is written as Y1,M4 and product 5 as L1,P5. The test files its rows under the same divisions. A
// missing number becomes an empty field.
std::string textOf(const Rows& rows) {
    std::ostringstream text;
    text << "Year,Month,Line,Product,Store,Value,Weight,Population\n";
    const auto number = [](double value) { return std::isnan(value) ? std::string() : std::to_string(value); };
    for (const Row& row : rows)
        text << 'Y' << row.month / 3 << ",M" << row.month << ",L" << row.product / 4 << ",P" << row.product << ",S"
             << row.store << ',' << number(row.value) << ',' << number(row.weight) << ',' << row.population << '\n';
    return text.str();
}

// Sixteen measures go through the list of rollups twice. Average stands in it twice, so four
// measures are averages, and only these may get a weight.
std::vector<MeasureSettings> randomMeasures(std::mt19937& random) {
    constexpr Rollup Rollups[] = {Rollup::Sum,     Rollup::Minimum, Rollup::Maximum,  Rollup::Average,
                                  Rollup::Average, Rollup::Count,   Rollup::CountAll, Rollup::Any};
    std::vector<MeasureSettings> measures(16);
    for (std::size_t i = 0; i < measures.size(); ++i) {
        MeasureSettings& measure = measures[i];
        measure.name = "M" + std::to_string(i);
        measure.rollup = Rollups[i % std::size(Rollups)];
        measure.storage = MeasureStorage::Float64;
        // The comparison in the test allows 2e-4, which leaves room for rounding to four decimals.
        measure.decimals = 4;
        measure.missingValue = MissingValue::NotAvailable;
        // Half of the draws take 1 outright and the rest spread over 1 to 7.
        measure.duplicatesRollup = static_cast<DuplicatesRollup>(random() % 2 ? 1 : random() % 7 + 1);
        constexpr const char* Weights[] = {"", "Weight", "Population"};
        if (measure.rollup == Rollup::Average) measure.weight = Weights[random() % 3];
    }
    return measures;
}

// "", "Y0", "M2": where a row lies in a dimension.
std::vector<std::string> namesOf(std::initializer_list<std::pair<char, int>> categories) {
    // The empty name stands for the whole dimension; the test leaves that dimension out of the
    // lookup. For Y1 and M4 the result is "", "Y1", "M4".
    std::vector<std::string> names = {""};
    for (const auto& [level, number] : categories) names.push_back(level + std::to_string(number));
    return names;
}

// One way of building the same cube. Both settings are in force during the build only and must not
// change a single figure.
struct Way {
    const char* name;
    int partitionSize;
    std::size_t memory;

    // Without this, GoogleTest would show the parameter of a failed test as raw bytes.
    friend void PrintTo(const Way& way, std::ostream* out) { *out << way.name; }
};

class Figures : public testing::TestWithParam<Way> {};
// The second and third ways share a partition size of 40, but the third has only 1 << 14 of record
// memory where the others have 1 << 26.
INSTANTIATE_TEST_SUITE_P(Ways, Figures,
                         testing::Values(Way{"Plain", 0, std::size_t{1} << 26}, Way{"Partitions", 40, 1 << 26},
                                         Way{"PartitionsThroughFiles", 40, 1 << 14}),
                         [](const auto& way) { return way.param.name; });

TEST_P(Figures, AreThoseOfAPlainCalculation) {
    // Rows and measures both come from this generator, so a failure repeats when the same
    // random_seed flag is given.
    std::mt19937 random(7 + GTEST_FLAG_GET(random_seed));
    const Rows rows = randomRows(random);
    const BuildModel build;
    build.source("Sales", {"Year", "Month", "Line", "Product", "Store", "Value", "Weight", "Population"}, textOf(rows));
    makeDimension("Times", {"Year", "Month"});
    makeDimension("Products", {"Line", "Product"});
    makeDimension("Stores", {"Store"});
    MeasureSettings weight;
    weight.storage = MeasureStorage::Float64;
    weight.decimals = 1;
    ASSERT_TRUE(makeMeasure("Weight", "Weight", weight));
    // Maximum matches the way plainTotal weighs by population: once for a cell, however many
    // duplicates it has. Weight keeps the rollup it had, and its duplicates are summed.
    weight.duplicatesRollup = DuplicatesRollup::Maximum;
    ASSERT_TRUE(makeMeasure("Population", "Population", weight));
    const std::vector<MeasureSettings> measures = randomMeasures(random);
    for (const MeasureSettings& measure : measures) ASSERT_TRUE(makeMeasure(measure.name, "Value", measure));
    makeCube("Sales", build.cubePath());
    {
        // The braces keep both switches to the build itself; the checks that follow are outside
        // them.
        const Switched<int> size(language::GetPrefStructPtr()->partitionSizeOverride, GetParam().partitionSize);
        const Switched<std::size_t> memory(recordMemory(), GetParam().memory);
        ASSERT_EQ(ILActBuildCubes(), MessageId::None) << session().error.text();
    }
    local::testing::expectSound(build.cubePath());

    // Each row is filed at every place that includes it: three times, three products and two
    // stores make 18 places. The place with three empty names has all 500 rows. Places without
    // rows are not looked up.
    std::map<std::tuple<std::string, std::string, std::string>, Rows> places;
    for (const Row& row : rows)
        for (const std::string& time : namesOf({{'Y', row.month / 3}, {'M', row.month}}))
            for (const std::string& product : namesOf({{'L', row.product / 4}, {'P', row.product}}))
                for (const std::string& store : namesOf({{'S', row.store}}))
                    places[{time, product, store}].push_back(row);
    BuiltCube cube(build.cubePath());
    for (const auto& [place, theirs] : places) {
        const auto& [time, product, store] = place;
        std::vector<std::pair<const char*, const char*>> at;
        if (!time.empty()) at.emplace_back("Times", time.c_str());
        if (!product.empty()) at.emplace_back("Products", product.c_str());
        if (!store.empty()) at.emplace_back("Stores", store.c_str());
        for (const MeasureSettings& measure : measures) {
            const std::string found = cube.cell(measure.name.c_str(), at);
            const double wanted = plainTotal(theirs, measure);
            // A total without data must read "NA", as the measures ask for with
            // MissingValue::NotAvailable; anything else is compared as a number.
            ASSERT_TRUE(std::isnan(wanted) ? found == "NA" : std::abs(std::atof(found.c_str()) - wanted) < 2e-4)
                << measure.name << ' ' << time << ' ' << product << ' ' << store << ": " << found << ", not " << wanted;
        }
    }
}

// ---- Drill paths

using Categories = std::vector<QmdsId>;

// There is room for 100 ids, far more than these small dimensions need; the list is then cut to
// the number the call reports.
Categories childrenIn(QmdsConnection cube, QmdsId category) {
    Categories ids(100);
    std::uint16_t count = 0;
    EXPECT_EQ(qmdsGetChildren(cube, category, ids.data(), 100, 1, &count), 0);
    ids.resize(count);
    return ids;
}

// What the view leaves out holds rows, but readers find it nowhere; nor in a subcube with one of the paths.
void expectNoChildren(const std::string& path, const char* code, const char* total) {
    // Cuts a four-character extension such as ".mdc" from the path, so the path has to end in one.
    const std::string part = path.substr(0, path.size() - 4) + "-part.mdc";
    QmdsDimension dimension;
    // Declared outside the block because its id is used again in the subcube, where the same
    // category is expected to keep it.
    QmdsCategory category;
    {
        BuiltCube cube(path);
        ASSERT_EQ(qmdsFindDimension(cube.connection(), "Products", &dimension), 0);
        ASSERT_EQ(qmdsFindCategory(cube.connection(), dimension.id, code, &category), 0);
        EXPECT_EQ(category.children, 0) << "it looks like a leaf";
        EXPECT_EQ(childrenIn(cube.connection(), category.id), Categories());
        QmdsMeasure revenue;
        ASSERT_EQ(qmdsFindMeasure(cube.connection(), "Revenue", &revenue), 0);
        // Both lists of ids end with a 0.
        const QmdsId below[] = {category.id, 0}, measures[] = {revenue.id, 0};
        Categories ids(100);
        std::vector<QmdsValue> values(100);
        QmdsChildrenData rows{100, ids.data(), values.data(), 0, 1, 1};
        // The callback may be called with several batches, so the ids are gathered in a set. It
        // captures nothing, as a plain function pointer is needed, and reaches the set through its
        // first argument.
        std::set<QmdsId> told;
        const auto tell = [](void* to, QmdsChildrenData* batch) -> std::uint8_t {
            static_cast<std::set<QmdsId>*>(to)->insert(batch->ids, batch->ids + batch->rows);
            return 0;
        };
        constexpr std::uint16_t DetailRows = 1;
        ASSERT_EQ(qmdsGetChildrenData(cube.connection(), below, nullptr, measures, DetailRows, &rows, nullptr, nullptr,
                                      tell, &told),
                  0);
        // Detail rows come back under the category itself, so the ids of the hidden children do
        // not leak out this way either.
        EXPECT_EQ(told, std::set{category.id});
        // This check runs once for each partition size, so a part left by an earlier pass is
        // removed before a new one is extracted.
        std::remove(part.c_str());
        ASSERT_EQ(qmdsExtractSubcube(cube.connection(), below, part.c_str()), 0);
    }
    local::testing::expectSound(part);
    BuiltCube cube(part);
    EXPECT_EQ(childrenIn(cube.connection(), category.id), Categories());
    // The subcube has only this category in the dimension, so its grand total equals the total of
    // the category in the full cube.
    EXPECT_EQ(cube.cell("Revenue"), total);
}

// Products lie in lines and, on a second path, in sizes. Both have all rows, whatever the cube leaves out below them.
TEST(DrillPaths, HaveAllRowsWhenTheCubeLeavesOutWhereTheyMeet) {
    const BuildModel build;
    // Revenues are powers of two, so a total tells exactly which rows it has: 21 is 1 + 4 + 16,
    // the three large ones.
    build.source("Sales", {"Line", "Size", "Product", "Colour", "Revenue"},
                 "Line,Size,Product,Colour,Revenue\nNotebooks,Large,Lined,Red,1\nNotebooks,Small,Sketchbook,Blue,2\n"
                 "Paper,Large,Letter,Grey,4\nPaper,Small,Tracing,Black,8\nNotebooks,Large,Lined,Green,16\n");
    // Hours come with a product name alone, so they reach lines and sizes only through the
    // product: 3 for Lined in Notebooks and Large, 4 for Tracing in Paper and Small.
    build.source("Repairs", {"Product", "Hours"}, "Product,Hours\nLined,3\nTracing,4\n");
    const Ref<Dimension> dimension = makeDimension("Products", {"Line", "Product", "Colour"});
    const Ref<Level> lines = level(dimension, "Line"), products = level(dimension, "Product");
    // Repairs names no line, so a product has to be identified by its name alone.
    ASSERT_EQ(LevelSetUnique(products, true), MessageId::None);
    // The second path runs from the root to the shared product level. The size level is then put
    // in front of products on this path and reads the Size column.
    const Ref<Category> sizes = DrillCreate(0, dimension->root, products);
    ASSERT_TRUE(sizes);
    const Ref<Level> size = LevelCreateBeforeInDrill(0, sizes, products);
    AssociationSetObjectReferenceName(AssociationCreate(0, size, AssociationType::Column, AssociationRole::Source),
                                      "Size");
    ASSERT_TRUE(makeMeasure("Revenue", "Revenue"));
    ASSERT_TRUE(makeMeasure("Hours", "Hours"));
    // Holds for every cube built below: lines and sizes each split the same 31 of revenue and 7 of
    // hours, so a path that lost or doubled rows would show.
    const auto expectTotals = [](const std::string& path) {
        local::testing::expectSound(path);
        BuiltCube cube(path);
        const auto totals = [&cube](const char* category) {
            return cube.cell("Revenue", {{"Products", category}}) + " " + cube.cell("Hours", {{"Products", category}});
        };
        EXPECT_EQ(totals("Notebooks"), "19 3");
        EXPECT_EQ(totals("Paper"), "12 4");
        EXPECT_EQ(totals("Large"), "21 3");
        EXPECT_EQ(totals("Small"), "10 4");
        EXPECT_EQ(cube.cell("Revenue") + " " + cube.cell("Hours"), "31 7");
    };
    const Ref<Cube> cube = makeCube("Sales", build.cubePath());
    ASSERT_EQ(ActPopulateAll(), MessageId::None);
    using Change = Outcome (*)(Ref<View>, Ref<Level>);
    // The lines are summarized, while products, the level where both paths meet, are cloaked or
    // suppressed. Each change is tried with partition size overrides of 0 and 1.
    for (const auto& [change, of] : {std::pair<Change, Ref<Level>>{ViewSummarizeLevel, lines},
                                     {ViewCloakLevel, products},
                                     {ViewSuppressLevel, products}})
        for (const int partitionSize : {0, 1}) {
            // A new view for each pass keeps the change of the last one from adding to this one.
            const Ref<View> view = ViewCreate(0, dimension, ViewKind::Custom);
            ViewListLink(view);
            ASSERT_EQ(change(view, of), MessageId::None);
            SubsetSetView(CubeScope(cube), view);
            const Switched<int> size(language::GetPrefStructPtr()->partitionSizeOverride, partitionSize);
            ASSERT_EQ(ILActBuildCubes(), MessageId::None);
            expectTotals(build.cubePath());
            if (change == ViewCloakLevel) expectNoChildren(build.cubePath(), "Notebooks", "19");
        }
    // A cube group with lines as both its detail and its summary level is the last way to leave
    // out what lies below. The cube that follows the empty reference must still have the totals of
    // all lines and sizes.
    const Ref<CubeGroup> group = BorgCreate();
    CubeGroupSettings settings = cubeGroupSettings(group);
    settings.name = "Lines";
    settings.specifiedFileName = build.model.file("lines");
    settings.groupLevel = lines;
    settings.mainDimension = dimension;
    ASSERT_EQ(BorgOk(group, settings), MessageId::None);
    BorgListLink(group);
    edit(group).detailLevel = edit(group).summaryLevel = lines;
    ASSERT_EQ(ILActBuildCubes(), MessageId::None);
    expectTotals(CubeGetOutputName(BorgNextCube(group, {})));
}

// ---- Rollups along time

// A figure of each measure for each product and year, when months are in the cube or their data lie with the year.
std::map<std::string, std::string> yearsOf(bool monthsInCube, int partitionSize, bool dividesYears) {
    // Seeded anew in each call, so that every variant gets the same rows and the results can be
    // compared.
    std::mt19937 random(3 + GTEST_FLAG_GET(random_seed));
    std::string rows = "Date,Product,Value\n";
    // January 2023 to June 2024, two rows for each product and month. Month 13 gives 20230101 +
    // 10000 + 100 = 20240201, and adding 0 to 27 stays within the shortest month.
    for (int month = 0; month < 18; ++month)
        for (int product = 0; product < 4; ++product)
            for (int times = 0; times < 2; ++times)
                rows += std::to_string(20230101 + month / 12 * 10000 + month % 12 * 100 + random() % 28) + ",P" +
                        std::to_string(product) + "," + std::to_string(random() % 100) + "\n";
    const BuildModel build;
    build.source("Sales", {"Date", "Product", "Value"}, rows);
    const Ref<Dimension> dates =
        makeDates("Dates", "Date", {DateFunction::Year, DateFunction::Month}, 20230101, 20241231);
    const Ref<Level> years = level(dates, "Year");
    makeDimension("Products", {"Product"});
    std::vector<std::string> names;
    for (const Rollup rollup : {Rollup::Sum, Rollup::Average})
        for (int time = 1; time <= static_cast<int>(TimeRollup::Summary); ++time) {
            MeasureSettings measure;
            measure.rollup = rollup;
            measure.timeRollup = static_cast<TimeRollup>(time);
            measure.storage = MeasureStorage::Float64;
            measure.decimals = 3;
            measure.missingValue = MissingValue::NotAvailable;
            // The name is the two enum numbers, so the key "2 6 2023 P0" means rollup 2 with time
            // rollup 6, for product P0 in 2023.
            names.push_back(std::to_string(static_cast<int>(rollup)) + " " + std::to_string(time));
            EXPECT_TRUE(makeMeasure(names.back(), "Value", measure));
        }
    const Ref<Cube> cube = makeCube("Sales", build.cubePath());
    EXPECT_EQ(ActPopulateAll(), MessageId::None);
    // Summarizing at the year leaves the months out of the cube, although the time rollups still
    // depend on them.
    if (!monthsInCube) {
        const Ref<View> view = ViewCreate(0, dates, ViewKind::Custom);
        ViewListLink(view);
        EXPECT_EQ(ViewSummarizeLevel(view, years), MessageId::None);
        SubsetSetView(CubeScope(cube), view);
    }
    // Assigns the year level to a partition by hand, on top of the partition size set below.
    if (dividesYears) edit(years).partition = 1;
    const Switched<int> size(language::GetPrefStructPtr()->partitionSizeOverride, partitionSize);
    EXPECT_EQ(ILActBuildCubes(), MessageId::None) << session().error.text();
    BuiltCube open(build.cubePath());
    constexpr std::size_t Digits = 8;  // the last ones depend on when it was rounded
    std::map<std::string, std::string> figures;
    for (const std::string& name : names)
        for (const char* year : {"2023", "2024"})
            for (const char* product : {"P0", "P3"})
                figures[name + " " + year + " " + product] =
                    open.cell(name.c_str(), {{"Dates", year}, {"Products", product}}).substr(0, Digits);
    return figures;
}

TEST(Periods, GiveTheSameYearsInOrOutOfTheCube) {
    // The cube with months and without partitions is the reference. The maps are compared whole,
    // so each measure, year and product must agree in all variants.
    const auto figures = yearsOf(true, 0, false);
    EXPECT_EQ(figures.at("2 6 2023 P0"), "NA");  // the current period lies in the other year
    EXPECT_EQ(yearsOf(false, 0, false), figures);
    EXPECT_EQ(yearsOf(true, 10, false), figures);
    EXPECT_EQ(yearsOf(true, 10, true), figures);
}

}  // namespace
}  // namespace engine
