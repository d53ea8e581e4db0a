// Cubes and user classes that see dimensions through random views: each cell has the rows that the views leave.
#include <filesystem>
#include <functional>
#include <map>
#include <random>
#include <set>

#include "builder/engine/build/tests/buildmodel.h"
#include "builder/engine/dimension/level.h"
#include "builder/engine/dimension/view.h"
#include "builder/engine/model/subset.h"
#include "builder/engine/model/userclass.h"
#include "builder/language/preferences.h"
#include "dataserver/local/check/tests/soundcube.h"

namespace engine {
namespace {

// The date is not kept, because no cell is asked for by date.
struct Row {
    std::string product, store;
    int value;
};

// The constructor makes the model and fills its categories; expectWhatViewsLeave() then lays
// random views on the cube and on a user class, builds, and compares. What a cell should hold is
// worked out by a plain loop over rows_, which must therefore have exactly the rows that went into
// the cube. The only thing taken from the engine for this is how a view regards a category and
// what lies below what.
class ViewedCube {
  public:
    explicit ViewedCube(unsigned seed) : random_(seed) {
        build_.source("Sales", {"Date", "Line", "Group", "Product", "Country", "Store", "Value"}, moreRows());
        products_ = makeDimension("Products", {"Line", "Group", "Product"});
        stores_ = makeDimension("Stores", {"Country", "Store"});
        MeasureSettings value;
        // Without rows the cell has to read "NA", as expectCells() expects; the setting stays in
        // force for Mean, which reuses the same settings.
        value.missingValue = MissingValue::NotAvailable;
        makeMeasure("Value", "Value", value);
        value.rollup = Rollup::Average;
        value.storage = MeasureStorage::Float64;
        value.decimals = 4;
        makeMeasure("Mean", "Value", value);
        const Ref<Level> lowest = level(products_, "Product");
        // The level whose categories Number counts is made unique first.
        EXPECT_EQ(LevelSetUnique(lowest, true), MessageId::None);
        MeasureSettings counts;
        counts.rollup = Rollup::CategoryCount;
        counts.countedLevel = lowest;
        EXPECT_TRUE(makeMeasure("Number", {}, counts)) << session().error.text();
        const Ref<Dimension> dates =
            makeDates("Dates", "Date", {DateFunction::Year, DateFunction::Month}, 20230101, 20241231);
        // One seed in four builds a group divided by years, such as 3 of the seeds 0 to 5; the
        // others build one cube that grows.
        if (seed % 4 == 3)
            cube_ = joined(level(dates, "Year"));
        else
            cube_ = growing();
        // The views pick from categories that exist, so these have to be there before the first
        // view is made.
        EXPECT_EQ(ActPopulateAll(), MessageId::None);
    }

    void expectWhatViewsLeave() {
        const Views ofCube = addViews(CubyScope(cube_));
        const Ref<UserClass> sellers = UserCreate();
        UserSetUserName(sellers, "Sellers");
        UserListLink(sellers);
        const Views ofClass = addViews(UserScope(sellers));
        CubyAddUser(cube_, sellers);
        // New categories come with the second batch.
        for (const bool first : {true, false}) {
            // The file now has the new rows alone, which the incremental cube adds to its own,
            // while rows_ has both batches. Categories that come with them were unknown when the
            // views were made and fall under whatever the views say of their parents.
            if (!first) build_.write("Sales.csv", moreRows());
            const Outcome error = ILActBuildCubes();
            ASSERT_EQ(error, MessageId::None) << error.text();
            if (!std::filesystem::exists(CubeGetOutputName(cube_))) return;  // nothing is left
            // A group does not grow here: a second batch would replace its rows. Leaving before
            // that batch is written keeps rows_ equal to what was built.
            if (as<CubeGroup>(cube_)) break;
        }
        local::testing::expectSound(CubeGetOutputName(cube_));
        BuiltCube cube(CubeGetOutputName(cube_));
        expectCells(cube, {ofCube});
        // An ASSERT in expectCells() ends that function only, so its failure is asked for here
        // before the class is tried.
        if (::testing::Test::HasFailure()) return;
        // The class sees what is left by its own views and those of the cube together, hence both
        // pairs. If the cube does not take the class, there is nothing to compare.
        if (qmdsSetUserClass(cube.connection(), nullptr, sellers->id) == 0) expectCells(cube, {ofCube, ofClass});
    }

  private:
    using Views = std::pair<Ref<View>, Ref<View>>;  // of products and stores

    // Gives 0 to choices - 1; choices must be above zero.
    unsigned draw(unsigned choices) { return static_cast<unsigned>(random_() % choices); }

    Ref<CubeDefinition> growing() const {
        const Ref<Cube> cube = makeCube("Sales", build_.cubePath());
        CubeSettings settings = cubeSettings(cube);
        // Needed for the second batch, whose file no longer has the rows of the first.
        settings.incrementalUpdate = true;
        EXPECT_EQ(CubeOk(cube, settings), MessageId::None);
        return cube;
    }
    Ref<CubeDefinition> joined(Ref<Level> years) const {
        const Ref<CubeGroup> group = BorgCreate();
        CubeGroupSettings settings = cubeGroupSettings(group);
        settings.name = "Years";
        settings.specifiedFileName = build_.model.file("years");
        settings.groupLevel = years;
        settings.mainDimension = years->dimension;
        settings.timePartitioned = true;
        EXPECT_EQ(BorgOk(group, settings), MessageId::None) << session().error.text();
        BorgListLink(group);
        return group;
    }

    // Adds 60 rows to rows_ and returns the same rows as text, so the two cannot drift apart. A
    // code follows from its number: product 13 is P13 in group G6 and line L2, store 5 is S5 in
    // country C2. A product thus has the same parents in each row, which its unique level needs.
    std::string moreRows() {
        std::string text = "Date,Line,Group,Product,Country,Store,Value\n";
        for (int i = 0; i < 60; ++i) {
            const unsigned product = draw(18), store = draw(6);
            // The reference holds until the next emplace_back, which may move the rows; it is used
            // within this turn of the loop only.
            const Row& row = rows_.emplace_back(
                Row{"P" + std::to_string(product), "S" + std::to_string(store), static_cast<int>(draw(1000))});
            text += std::to_string(20230101 + draw(2) * 10000 + draw(12) * 100) + ",L" + std::to_string(product / 6) +
                    ",G" + std::to_string(product / 2) + "," + row.product + ",C" + std::to_string(store / 2) + "," +
                    row.store + "," + std::to_string(row.value) + "\n";
        }
        return text;
    }

    // May return null. The number is drawn from the range of the lowest level whatever the letter
    // is, so L2 can exist but L7 cannot, and a product that no row has drawn is missing as well.
    Ref<Category> any(Ref<Dimension> dimension) {
        const bool ofProducts = dimension == products_;
        const char level = ofProducts ? "LGP"[draw(3)] : "CS"[draw(2)];
        return category(dimension, level + std::to_string(draw(ofProducts ? 18 : 6)));
    }

    Ref<View> addView(Ref<Subset> scope, Ref<Dimension> dimension) {
        const Ref<View> view = ViewCreate(0, dimension, ViewKind::Custom);
        EXPECT_EQ(ViewListLink(view), MessageId::None);
        // None to three changes; one that finds no category is skipped, not drawn again, so a view
        // may well stay as it was created.
        for (unsigned i = draw(4); i > 0; --i) {
            const Ref<Category> at = any(dimension);
            if (!at) continue;
            // Clipping stands twice in the list and so comes up in two of six draws.
            const std::pair<const char*, Outcome (*)(Ref<View>, Ref<Category>)> changes[] = {
                {"clip", ViewClipCategory}, {"cloak", ViewCloakCategory},         {"suppress", ViewSuppressCategory},
                {"apex", ViewSetApex},      {"summarize", ViewSummarizeCategory}, {"clip", ViewClipCategory}};
            const auto& [name, change] = changes[draw(6)];
            // A change may be refused, for instance because of an earlier one. That is no failure:
            // what is expected is read from the state of the view afterwards, not from the changes
            // asked for.
            const Outcome error = change(view, at);
            done_ += std::string(name) + " " + CategoryGetCode(at) + (error == MessageId::None ? "; " : " refused; ");
        }
        // The scope, a cube's or a class's, is what ties the view to the one who looks through it.
        SubsetSetView(scope, view);
        done_ += "| ";
        return view;
    }
    // Braces evaluate from left to right, so the view of products takes its draws before that of
    // stores and a seed gives the same views again.
    Views addViews(Ref<Subset> scope) { return {addView(scope, products_), addView(scope, stores_)}; }

    // This is not the opposite of shows(). A category whose status is in neither list is not asked
    // for as a cell, but its rows still count in the cells above it.
    static bool leavesOut(Ref<View> view, Ref<Category> category) {
        const ViewStatus status = ViewCategoryStatus(view, category);
        return status == ViewStatus::Excluded || status == ViewStatus::Filtered;
    }
    static bool shows(Ref<View> view, Ref<Category> category) {
        const ViewStatus status = ViewCategoryStatus(view, category);
        return status == ViewStatus::Shown || status == ViewStatus::Apex || status == ViewStatus::Summarized;
    }

    std::vector<Ref<Category>> shownIn(Ref<Dimension> dimension, const std::vector<Ref<View>>& views) const {
        // Where the cube lacks the apex, the total is that of the categories that are left.
        const Ref<Category> apex = ViewApex(views.back());
        std::vector<Ref<Category>> shown;
        // An empty reference stands for the total, a cell asked for without naming a category.
        // With one pair of views front and back are the same view; with two, front is the cube's
        // and back the class's.
        if (!apex || shows(views.front(), apex)) shown.emplace_back();
        TreeWalk walk(dimension->root);
        // The walk ends with null. Categories without a level, such as the root, are passed over,
        // and a category counts as shown only if each view shows it.
        while (const Ref<Category> one = walk.next())
            if (one->level && std::ranges::all_of(views, [&](Ref<View> view) { return shows(view, one); }))
                shown.push_back(one);
        return shown;
    }

    void expectCells(BuiltCube& cube, const std::vector<Views>& views) {
        std::vector<Ref<View>> ofProducts, ofStores;
        for (const auto& [one, other] : views) ofProducts.push_back(one), ofStores.push_back(other);
        // One view that leaves a category out is enough to lose its rows.
        const auto isLeft = [](const std::vector<Ref<View>>& all, Ref<Category> at) {
            return std::ranges::none_of(all, [&](Ref<View> view) { return leavesOut(view, at); });
        };
        for (const Ref<Category> product : shownIn(products_, ofProducts))
            for (const Ref<Category> store : shownIn(stores_, ofStores)) {
                int sum = 0, count = 0;
                std::set<std::string> sold;
                for (const Row& row : rows_) {
                    // Looked up after the build, when categories of the second batch are in the
                    // model too.
                    const Ref<Category> itsProduct = category(products_, row.product),
                                        itsStore = category(stores_, row.store);
                    if (!isLeft(ofProducts, itsProduct) || !isLeft(ofStores, itsStore)) continue;
                    // A row belongs to the cell if its product is the one asked for or lies below
                    // it; without a product each one fits. The stores go by the same rule.
                    if (product && product != itsProduct && !CategoryIsDescendentOf(itsProduct, product)) continue;
                    if (store && store != itsStore && !CategoryIsDescendentOf(itsStore, store)) continue;
                    sum += row.value;
                    ++count;
                    sold.insert(row.product);
                }
                // The codes need names of their own: place keeps bare pointers into them until the
                // last comparison below.
                const std::string productCode = product ? CategoryGetCode(product) : "",
                                  storeCode = store ? CategoryGetCode(store) : "";
                std::vector<std::pair<const char*, const char*>> place;
                if (product) place.emplace_back("Products", productCode.c_str());
                if (store) place.emplace_back("Stores", storeCode.c_str());
                // No product sold means no row at all, so the sum is missing, not 0.
                ASSERT_EQ(cube.cell("Value", place), sold.empty() ? "NA" : std::to_string(sum))
                    << productCode << " " << storeCode << " of " << views.size() << " views: " << done_;
                // For a cell without rows atof makes 0 of "NA", which is why the mean is taken as
                // 0 there. Otherwise the tolerance allows for the four decimals: 1000 over 3 rows
                // may come as 333.3333.
                const double mean = count > 0 ? static_cast<double>(sum) / count : 0;
                ASSERT_NEAR(std::atof(cube.cell("Mean", place).c_str()), mean, 2e-4)
                    << productCode << " " << storeCode << " of " << views.size() << " views: " << done_;
                // Unlike the sum, the count of an empty cell is 0 and not "NA".
                ASSERT_EQ(cube.cell("Number", place), std::to_string(sold.size()))
                    << productCode << " " << storeCode << " of " << views.size() << " views: " << done_;
            }
    }

    std::mt19937 random_;
    std::vector<Row> rows_;
    BuildModel build_;
    Ref<Dimension> products_, stores_;
    Ref<CubeDefinition> cube_;
    // What was done to the views, with the refusals, for the message of a failed comparison.
    std::string done_;
};

TEST(RandomViews, LeaveTheirRowsToCubesAndClasses) {
    constexpr unsigned Cubes = 6;
    const unsigned first = Cubes * GTEST_FLAG_GET(random_seed);  // others: --gtest_random_seed=<number>
    // Consecutive seeds from a multiple of six, so the runs for two values of the flag share no
    // cube.
    for (unsigned seed = first; seed < first + Cubes; ++seed) {
        SCOPED_TRACE(seed);
        const Switched<int> size(language::GetPrefStructPtr()->partitionSizeOverride, seed % 3 == 0 ? 20 : 0);
        // The object lives for this statement only, so its model is gone before the next seed
        // makes one.
        ViewedCube(seed).expectWhatViewsLeave();
        ASSERT_FALSE(testing::Test::HasFailure());
    }
}

// The cube has years only. What a class may not see of them must not count as periods of their own.
TEST(Views, OfAClassChangeNoFigureOfOthers) {
    const BuildModel build;
    build.source("Sales", {"Date", "Stock"}, "Date,Stock\n20230110,10\n20230210,20\n20230310,60\n20240110,7\n");
    const Ref<Dimension> dates =
        makeDates("Dates", "Date", {DateFunction::Year, DateFunction::Month}, 20230101, 20241231);
    MeasureSettings stock;
    // The year is the average of its months: (10 + 20 + 60) / 3 = 30 for 2023, and 7 for 2024 with
    // its single month.
    stock.timeRollup = TimeRollup::Average;
    ASSERT_TRUE(makeMeasure("Stock", "Stock", stock));
    const Ref<Cube> cube = makeCube("Sales", build.cubePath());
    ASSERT_EQ(ActPopulateAll(), MessageId::None);
    const auto addView = [&] {
        const Ref<View> view = ViewCreate(0, dates, ViewKind::Custom);
        EXPECT_EQ(ViewListLink(view), MessageId::None);
        return view;
    };
    // The second view is left unchanged for now; it gets its clips after the first build has given
    // the figure to compare with.
    const Ref<View> years = addView(), some = addView();
    ASSERT_EQ(ViewSummarizeLevel(years, level(dates, "Year")), MessageId::None);
    SubsetSetView(CubeScope(cube), years);
    const auto built = [&] {
        EXPECT_EQ(ILActBuildCubes(), MessageId::None) << session().error.text();
        // The cube is open for this statement only, so it is closed again when the next build
        // writes to the same path.
        return BuiltCube(build.cubePath()).cell("Stock", {{"Dates", "2023"}});
    };
    EXPECT_EQ(built(), "30");
    const Ref<UserClass> sellers = UserCreate();
    UserSetUserName(sellers, "Sellers");
    UserListLink(sellers);
    // This leaves the class February with 20, so a build that took the clipped months as periods
    // of their own would no longer give 30 for the year.
    for (const char* month : {"202301", "202303"})
        ASSERT_EQ(ViewClipCategory(some, category(dates, month)), MessageId::None);
    SubsetSetView(UserScope(sellers), some);
    CubyAddUser(cube, sellers);
    EXPECT_EQ(built(), "30");
    // The class itself gets no such year: its figure has what it may not see.
    BuiltCube ofSellers(build.cubePath());
    ASSERT_EQ(qmdsSetUserClass(ofSellers.connection(), nullptr, sellers->id), 0);
    QmdsCategory year;
    EXPECT_NE(qmdsFindCategory(ofSellers.connection(), dates->id, "2023", &year), 0);
    EXPECT_EQ(ofSellers.cell("Stock", {{"Dates", "2024"}}), "7");
    // Without 2023 the total is that of 2024 alone.
    EXPECT_EQ(ofSellers.cell("Stock"), "7");
}

TEST(Views, LeaveNothingOutOfCounts) {
    const BuildModel build;
    // Four rows but three products, as Lined comes twice: Notebooks has two products and 1 + 2 + 4
    // = 7 sold.
    build.source("Sales", {"Line", "Product", "Sold"},
                 "Line,Product,Sold\nNotebooks,Lined,1\nNotebooks,Sketchbook,2\nNotebooks,Lined,4\nPaper,Letter,8\n");
    const Ref<Dimension> products = makeDimension("Products", {"Line", "Product"});
    const Ref<Level> lines = level(products, "Line"), lowest = level(products, "Product");
    for (const Ref<Level> one : {lines, lowest}) ASSERT_EQ(LevelSetUnique(one, true), MessageId::None);
    makeMeasure("Sold", "Sold");
    MeasureSettings counts;
    counts.rollup = Rollup::CategoryCount;
    counts.countedLevel = lowest;
    ASSERT_TRUE(makeMeasure("Number", {}, counts)) << session().error.text();
    const Ref<Cube> cube = makeCube("Sales", build.cubePath());
    ASSERT_EQ(ActPopulateAll(), MessageId::None);
    // Three ways to hide products without dropping their rows: the level above summarizes, the
    // lowest level is suppressed, or one product is cloaked. The figures must be the same for
    // each.
    for (const auto& change : std::initializer_list<std::function<Outcome(Ref<View>)>>{
             [&](Ref<View> view) { return ViewSummarizeLevel(view, lines); },
             [&](Ref<View> view) { return ViewSuppressLevel(view, lowest); },
             [&](Ref<View> view) { return ViewCloakCategory(view, category(products, "Lined")); }}) {
        // A new view for each way takes the place of the last one in the cube, so the changes do
        // not add up.
        const Ref<View> view = ViewCreate(0, products, ViewKind::Custom);
        ASSERT_EQ(ViewListLink(view), MessageId::None);
        ASSERT_EQ(change(view), MessageId::None);
        SubsetSetView(CubeScope(cube), view);
        ASSERT_EQ(ILActBuildCubes(), MessageId::None);
        BuiltCube open(build.cubePath());
        EXPECT_EQ(open.cell("Number"), "3");
        EXPECT_EQ(open.cell("Number", {{"Products", "Notebooks"}}), "2");
        EXPECT_EQ(open.cell("Sold", {{"Products", "Notebooks"}}), "7");
    }
}

}  // namespace
}  // namespace engine
