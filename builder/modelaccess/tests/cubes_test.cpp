/*
 * Defines cubes on small shop models, builds them and reads totals back from the written files.
 * Settings go in through an Edit and take effect with update(); buildCubes() then writes the files
 * that total() and partitions() read. Each test makes its own shop, so the order of the tests
 * doesn't matter. The later tests change source files, cube files or locks between runs, to see
 * what checking, building and updating make of that.
 */
#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <numeric>

#include "builder/modelaccess/tests/shop.h"

namespace modelaccess {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

struct Groups : Sales {
    // The group is set on the first level of Products, so each category there gets a member cube.
    LwCube group() {
        Edit<LwCube> edit = model.newCube();
        edit->name = "Lines";
        edit->file = file("lines");
        edit->group.dimension = model.dimensions().find("Products");
        edit->group.level = edit->group.dimension.levels()[0];
        return edit.update();
    }
};

TEST(Cubes, OfAGroupAreOneForEachCategory) {
    Groups shop;
    // The members are listed before any cube is built, so their categories have to be generated
    // first.
    generateCategories(shop.model);
    const LwCube lines = shop.group();
    EXPECT_TRUE(lines.isGroup());
    EXPECT_THAT(names(lines.cubes()), ElementsAre("Notebooks", "Paper"));
    buildCubes(shop.model);
    const LwCube notebooks = lines.cubes()[0];
    // The member holds just its own share of the rows: 37 of the 42 that the undivided cube shows
    // in the other tests.
    EXPECT_EQ(total(notebooks.file(), "Revenue"), "37") << notebooks.file();
    EXPECT_EQ(notebooks.group(), lines);
    EXPECT_EQ(notebooks.category().name(), "Notebooks");

    // What its group says holds for a member, too.
    EXPECT_TRUE(notebooks.has("MeasureName"));
    // has() and update() agree: what has() denies for a member, update() refuses below. The same
    // goes for group settings on a cube that isn't a group.
    EXPECT_FALSE(notebooks.has("CompressMDC"));
    EXPECT_FALSE(shop.sales.has("GroupLevel"));
    Edit<LwCube> edit(notebooks);
    edit->compress = true;
    EXPECT_EQ(failureOf([&] { edit.update(); }).number, MessageId::OperationNotAllowed);
    Edit<LwCube> single(shop.sales);
    single->group.timePartitioned = true;
    EXPECT_EQ(failureOf([&] { single.update(); }).number, MessageId::OperationNotAllowed);
    EXPECT_EQ(failureOf([&] { notebooks.remove(); }).number, MessageId::CannotDeleteMemberCube);
}

TEST(Cubes, ShowWhatTheirSubsetSays) {
    Sales shop;
    const LwMeasure pieces = shop.measure("Store");
    Edit<LwCube> edit(shop.sales);
    const LwDimension stores = shop.model.dimensions().find("Stores");
    // Leaving out Stores drops the dimension but not its rows, so Revenue still adds up to 42.
    edit->subset.dimensions = {{.dimension = stores, .kind = ViewKind::OmitDimension}};
    edit->subset.excludedMeasures = {pieces};
    edit->reports = {{.name = "Receipts", .excluded = {stores}}};
    edit.update();
    // A fresh Edit reads the subset from the model, which shows that it was stored and not merely
    // kept in the first edit.
    EXPECT_EQ(Edit<LwCube>(shop.sales)->subset, edit->subset);
    EXPECT_TRUE(stores.isExcluded(shop.sales, "Receipts"));
    buildCubes(shop.model);
    EXPECT_EQ(total(shop.sales.file(), "Revenue"), "42");

    // A new name leaves a report what it excludes.
    edit->reports[0].name = "Bills";
    edit.update();
    EXPECT_TRUE(stores.isExcluded(shop.sales, "Bills"));
    // This has to be stored before the subset is cleared: once the cube is updated incrementally,
    // its scope can't change.
    edit->incrementalUpdate = true;
    edit.update();
    edit->subset = {};
    EXPECT_EQ(failureOf([&] { edit.update(); }).number, MessageId::IncrementalCubeScopeFixed);
}

TEST(Cubes, TellHowTheirRowsAreDivided) {
    Sales shop;
    EXPECT_TRUE(shop.sales.partitions().empty());
    buildCubes(shop.model);
    // Asks for the partitions anew on each call, so the same lambda can be used after the file was
    // moved, replaced and put back.
    const auto rows = [&] {
        const std::vector<Partition> partitions = shop.sales.partitions();
        return std::accumulate(partitions.begin(), partitions.end(), 0u,
                               [](unsigned sum, const Partition& each) { return sum + each.rows; });
    };
    EXPECT_EQ(rows(), 3u);  // equal ones are one
    EXPECT_TRUE(shop.sales.canCompress());
    // Compressing works once; afterwards the cube no longer offers it.
    shop.sales.compress();
    EXPECT_FALSE(shop.sales.canCompress());

    const std::string path = shop.sales.file();
    // The built cube is set aside, not deleted, because it is needed again at the end.
    std::filesystem::rename(path, path + ".away");
    EXPECT_EQ(failureOf(rows).number, MessageId::NoPartitionStatus);
    // The temporary stream closes at the end of the statement, so the text is on disk before the
    // rows are asked for. A file that can't be read as a cube is reported with its path, unlike a
    // missing one.
    std::ofstream(path) << "no cube";
    EXPECT_THAT(failureOf(rows).text, HasSubstr(path));
    // The check finds no cube at the path and sets the status back to New.
    checkCubeFiles(shop.model);
    EXPECT_EQ(shop.sales.status(), CubeStatus::New);
    // Renaming replaces the text file. adopt() then accepts the old cube without a build, with its
    // 3 rows.
    std::filesystem::rename(path + ".away", path);
    shop.sales.adopt();
    EXPECT_EQ(shop.sales.status(), CubeStatus::Ok);
    EXPECT_EQ(rows(), 3u);
}

TEST(Cubes, AreLeftAloneWhileSomebodyElseWritesThem) {
    Sales shop;
    buildCubes(shop.model);
    const std::string path = shop.sales.file();
    // The answer must be ready before the build, which asks whether to retry when it meets the
    // lock.
    shop.host.answer(MessageId::CubeLockedRetry, {Answer::Cancel});
    // The lock is on a file beside the cube. A flock belongs to the open file, not the process, so
    // this descriptor can play somebody else within the same program.
    const int other = ::open((path + ".lock").c_str(), O_CREAT | O_RDWR, 0600);
    ASSERT_EQ(::flock(other, LOCK_EX), 0);
    EXPECT_TRUE(failureOf([&] { buildCubes(shop.model); }).isCancelled());
    ASSERT_TRUE(shop.host.find(MessageId::CubeLockedRetry));
    EXPECT_THAT(shop.host.find(MessageId::CubeLockedRetry)->text, HasSubstr(path));
    ::close(other);
    // Closing the descriptor released the lock, so the same build now goes through.
    buildCubes(shop.model);
    EXPECT_EQ(total(path, "Revenue"), "42");
}

TEST(Cubes, KeepTheirFilesNamesAsPeopleTypeThem) {
    const Shop shop;
    // A missing extension is added, another one is kept in front of it, and a path that ends in
    // either kind of slash takes the cube's name, C. An empty name stays empty.
    const struct {
        const char *typed, *kept;
    } names[] = {{"", ""},        {"x", "x.mdc"},    {"x.dat", "x.dat.mdc"},
                 {"x.", "x.mdc"}, {"a/", "a/C.mdc"}, {"a\\", "a\\C.mdc"}};
    for (const auto& [typed, kept] : names) {
        // Undoes each round, so the next can make a cube named C again.
        const Savepoint savepoint(shop.model);
        Edit<LwCube> edit = shop.model.newCube();
        edit->name = "C";
        edit->file = typed;
        edit.update();
        EXPECT_EQ(edit->file, kept) << typed;
    }
}

TEST(Runs, FindWhatIsWrong) {
    Sales shop;
    EXPECT_TRUE(checkModel(shop.model).empty());
    // The new header no longer fits the model, which passed the check a moment ago.
    shop.write("Sales.csv", "Line,Product,Shop,Revenue\nNotebooks,Lined,Boston,10\n");
    const std::vector<CheckLine> lines = checkModel(shop.model);
    ASSERT_FALSE(lines.empty());
    EXPECT_TRUE(lines[0].isError);
    EXPECT_THAT(lines[0].text, HasSubstr("column"));
}

TEST(Runs, MakeACubeOfAnyFile) {
    const Shop shop;
    std::string text = "Day,Product,Price\n";
    // Row i has the price i + 0.25. The 60 rows sum to 1770 + 15 = 1785, the total expected below.
    for (int i = 0; i < 60; ++i)
        text +=
            "202401" + std::to_string(10 + i % 20) + ",P" + std::to_string(i % 7) + "," + std::to_string(i) + ".25\n";
    const LwCube cube = demonstrate(shop.model, shop.write("orders.csv", text));
    EXPECT_EQ(cube.name(), "orders");
    EXPECT_EQ(cube.status(), CubeStatus::Ok);
    EXPECT_EQ(total(cube.file(), "Price"), "1785");
}

TEST(Runs, BringBuiltCubesUpToDate) {
    Sales shop;
    const LwCube second = shop.cube("Second");
    buildCubes(shop.model);
    shop.model.dimensions().find("Products").findCategory("Notebooks").rename("Jotters");
    // The row is added after the build. Had updateCubes() read the source, Boats would show 1 and
    // not 0.
    shop.write("Sales.csv", std::string(Sales::Rows) + "Boats,Canoe,Boston,1\n");
    updateCubes(shop.model);
    for (const LwCube& cube : {shop.sales, second}) {
        // The cubes still answer to Notebooks after the rename, with their figures kept.
        EXPECT_EQ(total(cube.file(), "Revenue", "Products", "Notebooks"), "37");
        EXPECT_EQ(total(cube.file(), "Revenue", "Products", "Boats"), "0");  // without its rows
    }
    // With a date this far ahead the category counts as out of use and is removed; the lookup then
    // gives an empty handle.
    cleanHouse(shop.model, {.date = 20991231});
    EXPECT_FALSE(shop.model.dimensions().find("Products").findCategory("Notebooks"));
}

}  // namespace
}  // namespace modelaccess
