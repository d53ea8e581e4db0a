// Cubes that grow batch by batch while their model changes, against the same rows built at once: whatever happened in
// between, both give the same figures.
#include <map>
#include <random>

#include "builder/engine/build/tests/buildmodel.h"
#include "builder/engine/dimension/drillpath.h"
#include "builder/engine/dimension/level.h"
#include "builder/engine/dimension/special.h"
#include "builder/engine/expr/tests/typed.h"
#include "builder/language/preferences.h"
#include "dataserver/local/check/tests/soundcube.h"

namespace engine {
namespace {

// All that hangs below a dimension's root, by code.
std::map<std::string, QmdsId> categoriesOf(BuiltCube& cube, const char* dimension) {
    std::map<std::string, QmdsId> found;
    QmdsDimension record{};
    EXPECT_EQ(qmdsFindDimension(cube.connection(), dimension, &record), 0);
    // The walk keeps its own stack and starts with the root, so the root's code is in the result
    // too and a dimension with nothing below it still gives one entry.
    std::vector<QmdsId> open{record.rootCategory};
    while (!open.empty()) {
        const QmdsId id = open.back();
        open.pop_back();
        char code[256] = "";
        EXPECT_EQ(qmdsGetText(cube.connection(), id, 0, code, sizeof code), 0);
        // A category can hang under several parents, as a product does under its line and its
        // size. The second time its code is already taken, and the walk goes no deeper there.
        if (!found.emplace(code, id).second) continue;
        // Children are asked for with main as 1 and as 0, and both answers go on the stack; one
        // call alone could miss a part of the dimension.
        for (const std::uint8_t main : {1, 0}) {
            QmdsId children[200];
            std::uint16_t count = 0;
            EXPECT_EQ(qmdsGetChildren(cube.connection(), id, children, 200, main, &count), 0);
            open.insert(open.end(), children, children + count);
        }
    }
    return found;
}

// One seed is one scenario. grow() gives a cube with incremental update just the new rows, while
// all_ gathers the rows of the batches so far. expectFiguresOfAWholeBuild() then writes all_ as
// one source, builds a second cube from the model as it has become and a group divided by years,
// and holds the grown cube and the group against that second cube. It has to come last, since it
// replaces the batch in the Sales source.
class RandomUpdates {
  public:
    // One generator serves the whole scenario, so the order of the draws is part of it: a draw put
    // in between changes what follows for the same seed.
    explicit RandomUpdates(unsigned seed) : random_(seed) {
        build_.source("Structure", {"Line", "Size", "Product"}, structure());
        build_.source("Sales", {"Date", "Product", "Store", "Value", "Weight"}, Titles);
        products_ = makeDimension("Products", {"Line", "Product"});
        const Ref<Level> product = level(products_, "Product");
        EXPECT_EQ(LevelSetUnique(product, true), MessageId::None);
        EXPECT_EQ(LevelSetUnique(level(products_, "Line"), true), MessageId::None);
        // structure() may give a product another line in a later batch, so a unique category has
        // to be able to turn up under another parent.
        edit(product).uniqueMove = true;
        // A second way down from the root reaches the same Product level through Size, so a
        // product has its line and its size as parents at once.
        const Ref<Category> sizes = DrillCreate(0, products_->root, product);
        const Ref<Level> size = LevelCreateBeforeInDrill(0, sizes, product);
        LevelSetName(size, "Size");
        AssociationSetObjectReferenceName(AssociationCreate(0, size, AssociationType::Column, AssociationRole::Source),
                                          "Size");
        // The range covers what grow() can draw: its latest date is 20230101 + 10000 + 1100 + 27 =
        // 20241228.
        makeDates("Dates", "Date", {DateFunction::Year, DateFunction::Quarter, DateFunction::Month}, 20230101,
                  20241231);
        makeDimension("Stores", {"Store"});
        addMeasures();
        grown_ = makeCube("Grown", build_.model.file("grown.mdc"));
        CubeSettings settings = cubeSettings(grown_);
        settings.incrementalUpdate = true;
        EXPECT_EQ(CubeOk(grown_, settings), MessageId::None);
    }

    void grow() {
        std::string rows;
        // The number of rows, 1 to 60, is drawn once before the loop. One value in ten is left
        // empty and so is missing; weights run from 1 to 5, so no row has a weight of zero.
        for (unsigned i = 0, count = 1 + draw(60); i < count; ++i)
            rows += std::to_string(20230101 + draw(2) * 10000 + draw(12) * 100 + draw(28)) + ",P" +
                    std::to_string(draw(8)) + ",S" + std::to_string(draw(3)) + "," +
                    (draw(10) ? std::to_string(draw(200)) : "") + "," + std::to_string(1 + draw(5)) + "\n";
        // The file holds this batch alone. The grown cube already has the earlier rows and would
        // count them twice if they were still there.
        write("Sales", Titles + rows);
        all_ += rows;
        // Structure and model change before the build, so from the second batch on new rows meet a
        // cube that was built with the older ones.
        if (draw(2)) write("Structure", structure());
        if (draw(3) == 0) changeModel();
        build(grown_);
    }

    void expectFiguresOfAWholeBuild() {
        write("Sales", Titles + all_);
        const Ref<Cube> whole = makeCube("Whole", build_.model.file("whole.mdc"));
        build(whole);
        const std::string path = build_.model.file("whole.mdc");
        expectSameFigures(build_.model.file("grown.mdc"), path);

        // The same rows once more, divided along the years. The group's main dimension is taken
        // from the group level itself, so the two cannot disagree.
        const Ref<Level> years = level(DimensionFindByName("Dates"), "Year");
        const Ref<CubeGroup> group = BorgCreate();
        CubeGroupSettings settings = cubeGroupSettings(group);
        settings.name = "Joined";
        settings.specifiedFileName = build_.model.file("joined");
        settings.groupLevel = years;
        settings.mainDimension = years->dimension;
        settings.timePartitioned = true;
        ASSERT_EQ(BorgOk(group, settings), MessageId::None) << session().error.text();
        BorgListLink(group);
        build(group);
        expectSameFigures(CubeGetOutputName(group), path);
    }

  private:
    void expectSameFigures(const std::string& one, const std::string& whole) {
        local::testing::expectSound(one);
        BuiltCube grown(one), fresh(whole);
        const auto products = expectSameCategories(grown, fresh, "Products"),
                   dates = expectSameCategories(grown, fresh, "Dates"),
                   stores = expectSameCategories(grown, fresh, "Stores");
        for (const std::string& measure : measures_)
            for (const std::string& product : products)
                for (const std::string& date : dates) {
                    if (draw(CellsPerTry) != 0) continue;
                    // draw() takes a remainder, so the list must not be empty. The root of Stores
                    // is in it as long as both cubes give it the same code.
                    const std::string& store = stores[draw(static_cast<unsigned>(stores.size()))];
                    const std::vector<std::pair<const char*, const char*>> place{
                        {"Products", product.c_str()}, {"Dates", date.c_str()}, {"Stores", store.c_str()}};
                    const std::string found = grown.cell(measure.c_str(), place),
                                      expected = fresh.cell(measure.c_str(), place);
                    // Equal text settles missing figures and exact ones. The tolerance is for
                    // fractions, whose last digits depend on the order in which rows and partial
                    // sums were added.
                    const bool isSame =
                        found == expected || std::abs(std::atof(found.c_str()) - std::atof(expected.c_str())) < 1e-4;
                    EXPECT_TRUE(isSame) << measure << " of " << product << " " << date << " " << store << ": " << found
                                        << ", not " << expected;
                }
    }

    static constexpr unsigned CellsPerTry = 4;  // of so many one is compared
    inline static const std::string Titles = "Date,Product,Store,Value,Weight\n";

    // Gives 0 to choices - 1; choices must be above zero.
    unsigned draw(unsigned choices) { return static_cast<unsigned>(random_() % choices); }
    void write(const std::string& source, const std::string& rows) const {
        build_.write((source + ".csv").c_str(), rows);
    }

    // Each product in one line and one size; both change now and then.
    std::string structure() {
        std::string rows = "Line,Size,Product\n";
        for (unsigned product = 0; product < 8; ++product) {
            auto& [line, size] = places_[product];
            if (places_.size() < 8 || draw(5) == 0) line = draw(4);
            if (places_.size() < 8 || draw(5) == 0) size = draw(3);
            rows += "L" + std::to_string(line) + ",Size" + std::to_string(size) + ",P" + std::to_string(product) + "\n";
        }
        return rows;
    }

    // Any rollup with any other along time, as far as the model takes them together.
    void addMeasures() {
        const auto add = [this](const std::string& name, Rollup rollup, TimeRollup time, const char* weight = "",
                                const char* column = "Value") {
            MeasureSettings settings;
            settings.rollup = rollup;
            settings.timeRollup = time;
            settings.weight = weight;
            settings.storage = MeasureStorage::Float64;
            settings.decimals = 2;
            settings.missingValue = MissingValue::NotAvailable;
            // The model may refuse a pair of rollups. Such a measure is left out of measures_, so
            // no cell is asked for it.
            if (makeMeasure(name, column, settings)) measures_.push_back(name);
        };
        add("Sum", Rollup::Sum, TimeRollup::Default);
        add("Entries", Rollup::Count, TimeRollup::Default);
        add("Weight", Rollup::Sum, TimeRollup::Default, "", "Weight");
        for (int i = 0; i < 8; ++i) {
            // This relies on the order of the enumerations: the rollup runs from 1 to Any, the
            // time rollup from 0 to Summary, both ends included.
            const auto rollup = static_cast<Rollup>(1 + draw(static_cast<unsigned>(Rollup::Any)));
            const auto time = static_cast<TimeRollup>(draw(1 + static_cast<unsigned>(TimeRollup::Summary)));
            // The name carries both numbers, so that a failure tells the combination: "M3 2 4" is
            // the fourth measure, with rollup 2 and time rollup 4.
            add("M" + std::to_string(i) + " " + std::to_string(static_cast<int>(rollup)) + " " +
                    std::to_string(static_cast<int>(time)),
                rollup, time, draw(3) ? "" : "Weight");
        }
        MeasureSettings counts;
        counts.rollup = Rollup::CategoryCount;
        counts.countedLevel = level(products_, "Line");
        EXPECT_TRUE(makeMeasure("Lines", {}, counts)) << session().error.text();
        MeasureSettings price;
        // The names are looked up while the calculation is made, so Sum and Entries must be in the
        // model by now.
        price.calculation = typed::calculation(
            "\"Sum\" / \"Entries\"", [](std::string_view name) { return Ref<Object>(MeasureFindByRpName(name)); });
        EXPECT_TRUE(makeMeasure("Price", {}, price)) << session().error.text();
        measures_.insert(measures_.end(), {"Lines", "Price"});
    }

    void changeModel() {
        const Ref<Category> special = SpecialCreateUnder(products_->root, {}, 0);
        if (!special) return;
        SpecialSettings settings = specialSettings(special);
        settings.code = "Special" + std::to_string(draw(1000000));
        if (SpecialOk(special, settings) != MessageId::None) return;
        // The same product may be drawn twice, or one that the model does not have yet. Neither
        // matters, so the outcome of the link is dropped.
        for (int i = 0; i < 2; ++i)
            if (const Ref<Category> member = category(products_, "P" + std::to_string(draw(8))))
                (void)SpecialLinkPrimary(special, member);
    }

    void build(Ref<CubeDefinition> cube) {
        const Outcome error = ILActBuildCubes(cube);
        ASSERT_EQ(error, MessageId::None) << error.text();
        // Even a build that succeeds fails the test if it had something to tell the user.
        for (const TestHost::Shown& shown : build_.model.host.shown) ADD_FAILURE() << shown.text;
    }

    // Those that the whole build has. A grown cube keeps others, without rows.
    static std::vector<std::string> expectSameCategories(BuiltCube& grown, BuiltCube& fresh, const char* dimension) {
        std::vector<std::string> codes;
        const auto found = categoriesOf(grown, dimension), expected = categoriesOf(fresh, dimension);
        for (const auto& [code, id] : expected) {
            EXPECT_TRUE(found.contains(code)) << code;
            if (found.contains(code)) codes.push_back(code);
        }
        for (const auto& [code, id] : found)
            if (!expected.contains(code)) {
                EXPECT_EQ(grown.cell("Sum", {{dimension, code.c_str()}}), "NA") << code;
            }
        return codes;
    }

    std::mt19937 random_;
    // Line and size by product, kept between batches so that a new structure differs from the last
    // in a few places.
    std::map<unsigned, std::pair<unsigned, unsigned>> places_;
    std::string all_;
    std::vector<std::string> measures_;
    // Declared before the references below, so it is destroyed after them.
    BuildModel build_;
    Ref<Dimension> products_;
    Ref<Cube> grown_;
};

TEST(RandomUpdates, GiveTheFiguresOfAWholeBuild) {
    constexpr unsigned Cubes = 3;
    const unsigned first = Cubes * GTEST_FLAG_GET(random_seed);  // others: --gtest_random_seed=<number>
    for (unsigned seed = first; seed < first + Cubes; ++seed) {
        SCOPED_TRACE(seed);
        // The first seed is a multiple of three, so the three cubes take one case each: a
        // partition size of 20, a multi-file threshold of 20, and neither.
        const Switched<int> size(language::GetPrefStructPtr()->partitionSizeOverride, seed % 3 == 0 ? 20 : 0);
        const Switched<int> files(language::GetPrefStructPtr()->multiFileCubeThreshold, seed % 3 == 1 ? 20 : 0);
        RandomUpdates cube(seed);
        for (int batch = 0; batch < 4; ++batch) cube.grow();
        cube.expectFiguresOfAWholeBuild();
        ASSERT_FALSE(testing::Test::HasFailure());
    }
}

}  // namespace
}  // namespace engine
