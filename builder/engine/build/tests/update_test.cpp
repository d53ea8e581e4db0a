// Cubes that are built again, updated with new rows, or kept when something fails.
#include <gmock/gmock.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <array>

#include "builder/engine/build/buildlist.h"
#include "builder/engine/build/recordtrace.h"
#include "builder/engine/build/tests/updates.h"
#include "builder/engine/session/batchlog.h"
#include "builder/engine/session/filelock.h"
#include "builder/engine/sources/datasource.h"
#include "builder/language/preferences.h"
#include "platform/paths/paths.h"
#include "platform/sqlite/sqlite.h"

namespace engine {
namespace {

using testing::HasSubstr;

// A build that isn't incremental starts from nothing: 7 + 1 gives 8, and the 15 of the first build
// are gone.
TEST_F(Updates, ASecondBuildGivesWhatAFreshOneGives) {
    ASSERT_EQ(made(), "");
    build.write("Sales.csv", "Line,Product,Revenue\nNotebooks,Sketchbook,7\nNotebooks,Lined,1\n");
    ASSERT_EQ(made(), "");
    EXPECT_EQ(cell(), "8");
    EXPECT_EQ(cell("Sketchbook"), "7");
    BuiltCube open(build.cubePath());
    QmdsDimension products;
    QmdsCategory paper;
    ASSERT_EQ(qmdsFindDimension(open.connection(), "Products", &products), 0);
    // Paper has no row in the second source. The cube must not have it, even if the model still
    // knows it.
    EXPECT_NE(qmdsFindCategory(open.connection(), products.id, "Paper", &paper), 0);
    EXPECT_EQ(files(), std::vector<std::string>{"sales.mdc"});
}

TEST_F(Updates, ABuildClearsAwayWhatAKilledOneLeft) {
    // A directory of this name beside the cube is where a build leaves its unfinished files. What
    // is in it here is no cube, so the build fails if it tries to go on from it.
    const std::string left = build.cubePath() + ".new";
    std::filesystem::create_directory(left);
    std::ofstream(left + "/sales.mdc") << "half a cube";
    ASSERT_EQ(made(), "");
    EXPECT_EQ(cell(), "15");
    EXPECT_EQ(files(), std::vector<std::string>{"sales.mdc"});
}

// The first build gives 10 for Lined and 5 for Letter. The second adds 7, 3 and 1, so the total is
// 26, Notebooks has 10 + 7 + 1 = 18, and Letter keeps its 5 without any new row.
TEST_F(Updates, AnIncrementalUpdateAddsTheNewRows) {
    makeIncremental();
    ASSERT_EQ(made(), "");
    EXPECT_EQ(CubeStatusOf(cube), CubeStatus::Ok);
    build.write("Sales.csv", "Line,Product,Revenue\nNotebooks,Sketchbook,7\nPens,Fountain,3\nNotebooks,Lined,1\n");
    ASSERT_EQ(made(), "");
    EXPECT_EQ(cell(), "26");
    EXPECT_EQ(cell("Notebooks"), "18");
    EXPECT_EQ(cell("Lined"), "11");
    EXPECT_EQ(cell("Letter"), "5");
    EXPECT_EQ(cell("Pens"), "3");
    EXPECT_EQ(build.model.host.shown.size(), 0u);
}

TEST_F(Updates, ATestBuildAddsNothingToACubeThatKeepsItsRows) {
    makeIncremental();
    ASSERT_EQ(made(), "");
    // The setting outlasts the build, so it has to be 0 again before the next one. That one adds
    // the same source a second time, from 15 to 30; had the test build added its record, the sum
    // would be higher.
    SetTestBuildRecNumber(1);
    EXPECT_EQ(made(), "");
    SetTestBuildRecNumber(0);
    EXPECT_EQ(cell(), "15");
    ASSERT_EQ(made(), "");
    EXPECT_EQ(cell(), "30");
}

// Also among those that have no new rows.
TEST_F(Updates, NewCategoriesTakeTheirPlacesInAnUpdatedCube) {
    const Ref<Dimension> products = DimensionFindByName("Products");
    const Ref<Category> path = RootPrimaryDrill(DimensionRoot(products));
    const Ref<Association> order =
        AssociationCreate(0, level(products, "Product"), AssociationType::Column, AssociationRole::OrderBy);
    AssociationSetContext(order, path);
    AssociationSetObjectReferenceName(order, "Product");
    makeIncremental();
    // These rows come in the order of their names. The next ones don't: Pocket comes before Blank,
    // and both have to go between or before categories that the cube has already.
    build.write("Sales.csv", "Line,Product,Revenue\nNotebooks,Lined,10\nNotebooks,Sketchbook,1\nPaper,Letter,5\n");
    ASSERT_EQ(made(), "");
    build.write("Sales.csv", "Line,Product,Revenue\nNotebooks,Pocket,7\nNotebooks,Blank,7\n");
    ASSERT_EQ(made(), "");
    BuiltCube open(build.cubePath());
    // Asks the cube and not the model for the order. The cube has its categories under the ids of
    // the model, so UniqueObject finds the code for each child.
    const auto below = [&](QmdsId parent) {
        QmdsId children[8];
        std::uint16_t count = 0;
        EXPECT_EQ(qmdsGetChildren(open.connection(), parent, children, 8, 1, &count), 0);
        std::string names;
        for (std::uint16_t i = 0; i < count; ++i)
            names += CategoryGetCode(as<Category>(UniqueObject(children[i]))) + " ";
        return names;
    };
    // Paper has no row in the second source and still keeps its place behind Notebooks.
    EXPECT_EQ(below(DimensionRoot(products)->id), "Notebooks Paper ");
    EXPECT_EQ(below(category(products, "Notebooks")->id), "Blank Lined Pocket Sketchbook ");
}

TEST_F(Updates, CancelKeepsModelAndCube) {
    // The incremental round goes on with the cube of the first one, so its sum and stamp are read
    // before the cancelled build and not written down here.
    for (const bool incremental : {false, true}) {
        if (incremental) makeIncremental();
        ASSERT_EQ(made(), "");
        const std::uint32_t stamp = CubeCreationStamp(cube);
        const std::string before = cell();
        build.write("Sales.csv", "Line,Product,Revenue\nNotebooks,Lined,999\n");
        {
            // Answers yes the first time it is asked. The old function is back at the end of the
            // block, or the next round's build would be cancelled too.
            const Switched<decltype(host().abortRequested)> stop(host().abortRequested,
                                                                 [](int&, int&) { return true; });
            EXPECT_THAT(made(), HasSubstr("cancelled"));
        }
        // A row of 999 that got through would show in this sum.
        EXPECT_EQ(cell(), before);
        EXPECT_EQ(CubeStatusOf(cube), CubeStatus::Ok);
        EXPECT_EQ(CubeCreationStamp(cube), stamp);
        EXPECT_EQ(files(), std::vector<std::string>{"sales.mdc"});
        // The next round's first build needs the usual rows again, without the 999.
        build.write("Sales.csv", "Line,Product,Revenue\nNotebooks,Lined,10\nPaper,Letter,5\n");
    }
}

// Going back after the first cube has been updated would leave it with rows that the second lacks,
// and the next build would add them to it again.
TEST_F(Updates, CancelIsTooLateOnceACubeHasItsNewRows) {
    makeIncremental();
    const Ref<Cube> second = makeCube("Second", build.model.file("second.mdc"));
    CubeSettings settings = cubeSettings(second);
    settings.incrementalUpdate = true;
    ASSERT_EQ(CubeOk(second, settings), MessageId::None);
    ASSERT_EQ(made(), "");
    const std::uint32_t stamp = CubeCreationStamp(cube);
    // The stamp of the first cube changes when its update is done. Until then this says no, and
    // from then on yes, which the build has to ignore: both cubes go from 15 to 30.
    const Switched<decltype(host().abortRequested)> stop(host().abortRequested,
                                                         [&](int&, int&) { return CubeCreationStamp(cube) != stamp; });
    EXPECT_EQ(made(), "");
    EXPECT_EQ(cell(), "30");
    EXPECT_EQ(BuiltCube(build.model.file("second.mdc")).cell("Revenue"), "30");
}

TEST_F(Updates, AnOverflowFailsTheCubeAndKeepsTheOldOne) {
    ASSERT_EQ(made(), "");
    // Each number fits into 32 bits, whose limit is 2147483647. Their sum of 4000000000 doesn't,
    // so the overflow comes from adding them up.
    build.write("Sales.csv", "Line,Product,Revenue\nNotebooks,Lined,2000000000\nNotebooks,Lined,2000000000\n");
    // A cube that fails doesn't make the whole build fail: made() still gives an empty text, and
    // the status of the cube tells of it.
    ASSERT_EQ(made(), "");
    EXPECT_THAT(build.model.host.textOf(MessageId::IntegerOverflows), HasSubstr("1 integer overflows"));
    EXPECT_TRUE(build.model.host.saw(MessageId::CubesNotCompletedEnableLog) ||
                build.model.host.saw(MessageId::CubesNotCompletedSeeLog));
    EXPECT_EQ(CubeStatusOf(cube), CubeStatus::Failed);
    // The file is that of the first build, as the failed one mustn't replace it.
    EXPECT_EQ(cell(), "15");
}

// Built anew it would lose all rows of earlier updates.
TEST_F(Updates, AFailedIncrementalUpdateWaitsForTheUser) {
    makeIncremental();
    ASSERT_EQ(made(), "");
    build.write("Sales.csv", "Line,Product,Revenue\nNotebooks,Lined,2000000000\nNotebooks,Lined,2000000000\n");
    ASSERT_EQ(made(), "");
    EXPECT_EQ(CubeStatusOf(cube), CubeStatus::Failed);
    build.write("Sales.csv", "Line,Product,Revenue\nNotebooks,Lined,7\n");
    // The failed status stops this update before its row is added, so the sum below is still 15.
    ASSERT_EQ(made(), "");
    EXPECT_THAT(build.model.host.textOf(MessageId::IncrementalStatusWrong), HasSubstr("Incremental update of"));
    EXPECT_EQ(cell(), "15");
    // Adopting the file as it is ends the failed status. The same row is then taken once: 15 + 7 =
    // 22.
    ASSERT_EQ(ActMDCAdopt(cube), MessageId::None);
    ASSERT_EQ(made(), "");
    EXPECT_EQ(cell(), "22");
}

TEST_F(Updates, BadNumbersAreMissingAndCounted) {
    build.write("Sales.csv", "Line,Product,Revenue\nNotebooks,Lined,ten\nNotebooks,Lined,4\nPaper,Letter,\n");
    ASSERT_EQ(made(), "");
    EXPECT_EQ(cell(), "4");
    // Only "ten" is an error. The empty value of Letter is missing too, but isn't counted.
    EXPECT_THAT(build.model.host.textOf(MessageId::InputConversionErrorsEnableLog),
                HasSubstr("1 data input conversion"));
}

// What a build takes otherwise than it stands in the source is counted by column, with its first case.
TEST_F(Updates, ValuesThatAreNotTakenAsTheyStandAreTold) {
    const std::string log = build.model.file("build.log");
    // The log has to be open before the build, and closed before it is read, so that all its text
    // is in the file.
    SetBatchLogFilePtr(std::fopen(log.c_str(), "w"));
    SetBatchLogFileName(log);
    // Four cases in five records: 4.5 and 1.2 are rounded, "ten" is no number, and one product
    // begins with a quote that nothing closes. The last record is empty behind its line and counts
    // for nothing.
    build.write("Sales.csv",
                "Line,Product,Revenue\nNotebooks,Lined,4.5\nNotebooks,\"Sketchbook,2\nPaper,Letter,ten\nPaper,Tissue,1."
                "2\nPens,,\n");
    ASSERT_EQ(made(), "");
    CloseBatchLogFile();
    EXPECT_THAT(build.model.host.textOf(MessageId::InputConversionErrors), HasSubstr("4 data input conversion"));
    EXPECT_THAT(build.model.host.textOf(MessageId::InputConversionErrors), HasSubstr(log));
    const std::string told = *platform::readFile(log);
    EXPECT_THAT(told, HasSubstr("2 numbers of column 'Revenue' of 'Sales' are rounded"));
    EXPECT_THAT(told, HasSubstr("first one is '4.5' in record 1"));
    EXPECT_THAT(told, HasSubstr("1 values of column 'Revenue' of 'Sales' are no numbers"));
    // Being record 3 shows that the open quote in record 2 didn't swallow the lines behind it.
    EXPECT_THAT(told, HasSubstr("first one is 'ten' in record 3"));
    EXPECT_THAT(told, HasSubstr("1 values of column 'Product' of 'Sales' begin with a quote"));
    EXPECT_THAT(told, HasSubstr("first one is '\"Sketchbook' in record 2"));
}

// The heading has Item where the model expects Product. There was no build before, so not a single
// file may be there afterwards.
TEST_F(Updates, AModelThatDoesNotFitItsSourceIsNotBuilt) {
    build.write("Sales.csv", "Line,Item,Revenue\nNotebooks,Lined,10\n");
    EXPECT_THAT(made(), HasSubstr("column was expected but not found: 'Product' in data source 'Sales', for 'Product'. "
                                  "The source has: Line, Item, Revenue"));
    EXPECT_EQ(files(), std::vector<std::string>());
}

TEST_F(Updates, ColumnsThatNoSourceHasStopTheBuild) {
    const Ref<Measure> revenue = MeasureFindByRpName("Revenue");
    const Ref<Level> line = level(DimensionFindByName("Products"), "Line");
    const auto rename = [](Ref<Association> column, const char* name) {
        AssociationSetObjectReferenceName(column, name);
    };
    // The names are changed on the associations and the source stays as it is, so each message can
    // name the column that was looked for.
    const Ref<Association> ofMeasure = MeasureNextAssociation(revenue, {}),
                           ofLevel = LevelNextAssociation(line, {}, {}, AssociationRole::Source);
    rename(ofMeasure, "Revenu");
    EXPECT_THAT(made(),
                HasSubstr("measure 'Revenue' can't be found in the Data Sources list: 'Revenu' is in none of Sales"));
    // The first name is put right before the second is spoiled, as otherwise the message about the
    // measure could come first again.
    rename(ofMeasure, "Revenue");
    rename(ofLevel, "Lines");
    EXPECT_THAT(made(), HasSubstr("level 'Line' isn't in the Data Sources list: 'Lines' is in none of Sales"));
    rename(ofLevel, "Line");
    // With both names back the build works, so nothing but the names was in its way.
    EXPECT_EQ(made(), "");
}

TEST_F(Updates, ACubeWhoseMeasuresHaveNoColumnHasFailed) {
    ASSERT_EQ(made(), "");
    const Ref<Measure> revenue = MeasureFindByRpName("Revenue");
    // Revenue stays in the model as the cube's measure, but no column fills it any more.
    ASSERT_EQ(AssociationDelete(MeasureNextAssociation(revenue, {}), true), MessageId::None);
    ASSERT_EQ(made(), "");
    EXPECT_THAT(build.model.host.textOf(MessageId::MeasureWithoutColumn),
                HasSubstr("Sales wasn't built: no data source has a column for measure 'Revenue'"));
    EXPECT_EQ(CubeStatusOf(cube), CubeStatus::Failed);
    // The cube of the first build still answers, although the status says that the last one
    // failed.
    EXPECT_EQ(cell(), "15");
}

// Cost has no column, but Revenue does. That is enough for the cube, so it is built and only a
// message tells of the other.
TEST_F(Updates, AMeasureWithoutColumnBesideOthersIsTold) {
    const Ref<Measure> cost = MeasureCreate();
    MeasureSettings settings;
    settings.name = "Cost";
    ASSERT_EQ(MeasureOk(cost, settings), MessageId::None);
    MeasureListLink(cost);
    ASSERT_EQ(made(), "");
    EXPECT_THAT(build.model.host.textOf(MessageId::MeasureNeverFilled),
                HasSubstr("No data source has a column for measure 'Cost'"));
    EXPECT_EQ(CubeStatusOf(cube), CubeStatus::Ok);
    EXPECT_EQ(cell(), "15");
}

TEST_F(Updates, ASourceWithoutRowsLeavesTheCubeAndIsTold) {
    ASSERT_EQ(made(), "");
    // Only the heading is left. Taken as it stands it would give an empty cube in place of the old
    // one.
    build.write("Sales.csv", "Line,Product,Revenue\n");
    ASSERT_EQ(made(), "");
    EXPECT_THAT(build.model.host.textOf(MessageId::DataSourceEmpty), HasSubstr("'Sales'"));
    EXPECT_EQ(cell(), "15");
}

// Its lock on the cube stays in the file, that on the file beside it goes with the process.
TEST_F(Updates, AKilledUpdateLeavesTheCubeToItsReaders) {
    makeIncremental();
    ASSERT_EQ(made(), "");
    const std::string path = build.cubePath();
    // Leaves the cube locked as a killed process would: nothing in this test takes the lock off
    // again.
    ASSERT_EQ(qmdsLockCube(dataServerClient(), path.c_str(), ("local;" + path).c_str(), "", "", ".", 0, 1, nullptr), 0);
    // There is no lock file that could show that the owner is gone, so the cube can't be opened.
    EXPECT_EQ(OpenQmds(path, {}), 0);
    {
        // Somebody holds the file here, as a running build does, so the lock in the cube counts.
        const FileLock builder = FileLock::beside(path + ".lock");
        EXPECT_EQ(OpenQmds(path, {}), 0);
    }
    // Now the file is there and nobody holds it, which is how a reader tells that the lock was
    // left behind. The cube opens with its old 15, and the next update gets through as well.
    std::ofstream(path + ".lock") << "";
    EXPECT_EQ(cell(), "15");
    ASSERT_EQ(made(), "");
    EXPECT_EQ(cell(), "30");
    EXPECT_EQ(files(), std::vector<std::string>{"sales.mdc"});
}

// Their commits can't be one, so they change places with an updated copy. What a crash stops there ends when somebody
// opens the cube.
TEST_F(Updates, ACubeOfSeveralFilesChangesAsOne) {
    namespace fs = std::filesystem;
    // Low enough for this cube to be split into sales.mdc and sales1.mdp. The old threshold is
    // back when the test ends.
    const Switched<int> small(language::GetPrefStructPtr()->multiFileCubeThreshold, 4'000'000);
    makeIncremental();
    ASSERT_EQ(made(), "");
    const std::string old = build.model.file("old"), next = build.cubePath() + ".new";
    fs::create_directory(old);
    // Hard links keep the files of the first build under a second name. Had the update written
    // into them, the cube in this directory would read 30 too.
    for (const char* file : {"sales.mdc", "sales1.mdp"}) fs::create_hard_link(build.model.file(file), old + "/" + file);
    ASSERT_EQ(made(), "");
    EXPECT_EQ(cell(), "30");
    EXPECT_EQ(BuiltCube(old + "/sales.mdc").cell("Revenue"), "15");

    fs::create_directory(next);
    // Puts together what a crash between two renames leaves: the new sales.mdc still waits in the
    // directory marked as complete, the old one is back in its place, and sales1.mdp is the new
    // one already.
    std::ofstream(next + "/complete") << "";
    fs::rename(build.cubePath(), next + "/sales.mdc");
    fs::rename(old + "/sales.mdc", build.cubePath());
    // Opening the cube has to finish the change. The old main file alone would stand for 15.
    EXPECT_EQ(cell(), "30");
    ASSERT_EQ(made(), "");
    // The update adds to the finished cube, 30 + 15, and not to the one from before the crash.
    EXPECT_EQ(cell(), "45");
    EXPECT_EQ(ActMDCAdopt(cube), MessageId::None);
    EXPECT_EQ(cell(), "45");
    EXPECT_EQ(files(), std::vector<std::string>{"sales.mdc"});
}

TEST_F(Updates, CubeFilesAreCheckedCleanedAndAdopted) {
    ASSERT_EQ(made(), "");
    EXPECT_EQ(ActMDCCheck(), MessageId::None);
    EXPECT_EQ(CubeStatusOf(cube), CubeStatus::Ok);
    // Moves the file away without telling the model. The check finds it missing, and cleaning then
    // turns the cube into one that hasn't been built.
    std::filesystem::rename(build.cubePath(), build.model.file("kept"));
    EXPECT_EQ(ActMDCCheck(), MessageId::None);
    EXPECT_EQ(CubeStatusOf(cube), CubeStatus::Missing);
    EXPECT_EQ(ActMDCClean(), MessageId::None);
    EXPECT_EQ(CubeStatusOf(cube), CubeStatus::New);
    std::filesystem::rename(build.model.file("kept"), build.cubePath());
    // The file is back, but the status is still that of a new cube until the file is adopted.
    EXPECT_EQ(ActMDCAdopt(cube), MessageId::None);
    EXPECT_EQ(CubeStatusOf(cube), CubeStatus::Ok);
}

TEST_F(Updates, ChangesOfTheModelReachABuiltCube) {
    ASSERT_EQ(made(), "");
    const Ref<Category> notebooks = category(DimensionFindByName("Products"), "Notebooks");
    CategorySetLabel(notebooks, "All notebooks");
    // Brings the new label into the cube without a build. The value of Notebooks must stay 10, so
    // no rows are added on the way.
    ASSERT_EQ(UpdateSingleCube(cube, {}, true), MessageId::None) << session().error.text();
    EXPECT_EQ(cell("Notebooks"), "10");
    BuiltCube open(build.cubePath());
    char text[256] = "";
    // The label is read from the cube file itself, since the model has it in any case.
    ASSERT_EQ(qmdsGetText(open.connection(), notebooks->id, static_cast<std::uint16_t>(qmds::TextKind::Label), text,
                          sizeof text),
              0);
    EXPECT_STREQ(text, "All notebooks");
}

TEST_F(Updates, PackedCubesAreBuiltAndUpdatedLikeOthers) {
    CubeSettings settings = cubeSettings(cube);
    settings.compress = true;
    ASSERT_EQ(CubeOk(cube, settings), MessageId::None);
    // Whoever reads a cube unpacks it, so nobody does between two builds.
    for (int night = 0; night < 2; ++night) ASSERT_EQ(made(), "");
    // Stands before the first cell(), which would unpack the cube.
    EXPECT_FALSE(TestMDCInUse(cube));
    EXPECT_EQ(cell(), "15");
    makeIncremental();
    for (int night = 0; night < 2; ++night) ASSERT_EQ(made(), "");
    // The two updates find 15 in the cube and add 15 each.
    EXPECT_EQ(cell(), "45");
    EXPECT_EQ(build.model.host.shown.size(), 0u);
}

TEST_F(Updates, AFileThatSomebodyElseBuildsIsLeftAlone) {
    ASSERT_EQ(made(), "");
    // Held until the test ends, so both builds below find the cube taken.
    const FileLock other = FileLock::beside(build.cubePath() + ".lock");
    ASSERT_TRUE(other);
    build.model.host.answer(MessageId::CubeLockedRetry, {Answer::Cancel});
    EXPECT_THAT(made(), HasSubstr("cancelled"));
    // No means that the build goes on under another name instead of waiting for this one.
    build.model.host.answer(MessageId::CubeLockedRetry, {Answer::No});

    // Nor does the cube get the name of any other file.
    build.write("sales_1.mdc", "somebody's cube");
    ASSERT_EQ(made(), "");
    EXPECT_THAT(build.model.host.textOf(MessageId::CubeUsesTemporaryName), HasSubstr("sales_2.mdc"));
    EXPECT_EQ(BuiltCube(build.model.file("sales_2.mdc")).cell("Revenue"), "15");
    EXPECT_EQ(*platform::readFile(build.model.file("sales_1.mdc")), "somebody's cube");
}

TEST_F(Updates, APlaceWhereNobodyCanWriteIsntInUse) {
    // A plain file stands where the path needs a directory, so the cube can't be created there.
    build.write("folder", "a file");
    CubeSettings settings = cubeSettings(cube);
    settings.specifiedFileName = build.model.file("folder/sales.mdc");
    ASSERT_EQ(CubeOk(cube, settings), MessageId::None);
    EXPECT_THAT(made(), HasSubstr("can't open the file"));
    settings.specifiedFileName = build.cubePath();
    ASSERT_EQ(CubeOk(cube, settings), MessageId::None);
    // This file can be opened but holds no cube, and the build refuses it instead of writing over
    // it.
    build.write("sales.mdc", std::string(10000, 'x'));
    EXPECT_THAT(made(), HasSubstr("is not a cube file"));
    // Neither case gets better by waiting, so the question whether to try again mustn't come up.
    EXPECT_FALSE(build.model.host.saw(MessageId::CubeLockedRetry));
}

// It may replace what this cube left there, and nothing else.
TEST_F(Updates, ASecondNameIsTheCubesOwn) {
    CubeSettings settings = cubeSettings(cube);
    settings.useAlternateFileName = true;
    ASSERT_EQ(CubeOk(cube, settings), MessageId::None);
    ASSERT_EQ(made(), "");
    // Keeps the first name taken for all builds that follow, so each of them turns to the second
    // one.
    const FileLock other = FileLock::beside(build.cubePath() + ".lock");
    build.model.host.answer(MessageId::CubeLockedRetry, {Answer::No});
    const std::string second = build.model.file("sales~1.mdc");
    build.write("Sales.csv", "Line,Product,Revenue\nNotebooks,Lined,7\n");
    ASSERT_EQ(made(), "");
    EXPECT_EQ(BuiltCube(second).cell("Revenue"), "7");
    build.write("Sales.csv", "Line,Product,Revenue\nNotebooks,Lined,8\n");
    ASSERT_EQ(made(), "");
    // The cube's own file under the second name is replaced: 8, and not 7 + 8.
    EXPECT_EQ(BuiltCube(second).cell("Revenue"), "8");
    std::filesystem::remove(second);
    // The same name, but now the file is somebody else's. It has to be there unchanged after the
    // build.
    build.write("sales~1.mdc", "somebody's cube");
    ASSERT_EQ(made(), "");
    EXPECT_EQ(*platform::readFile(second), "somebody's cube");
}

// Somebody opens the cube in the very moment in which its update ends.
TEST_F(Updates, ACubeThatCouldNotBeUnlockedOpensLater) {
    makeIncremental();
    ASSERT_EQ(made(), "");
    BuildListAdd(cube);
    // Takes the cube as an update does, so that the release below has a lock to remove.
    ASSERT_EQ(ReserveCubeOutputFile(cube, true), MessageId::None);
    std::array<int, 2> pipe;
    ASSERT_EQ(::pipe(pipe.data()), 0);
    const pid_t reader = ::fork();
    if (reader == 0) {
        // In SQLite a read inside an open transaction keeps its shared lock until the transaction
        // ends. The child then sleeps with it, so nobody can write to the file.
        auto file = platform::Database::open(build.cubePath(), platform::OpenMode::Read);
        (void)file->execute("BEGIN; SELECT count(*) FROM sqlite_master");
        (void)!::write(pipe[1], "r", 1);
        ::pause();
    }
    char ready;
    // Waits until the child has its lock. Without this the release could come first and find
    // nothing in its way.
    ASSERT_EQ(::read(pipe[0], &ready, 1), 1);
    ReleaseCubeOutputFile(cube);
    ::kill(reader, SIGKILL);
    ::waitpid(reader, nullptr, 0);
    // The cube and the lock file beside it: the release couldn't write to the cube, so the file
    // stays for the next one who opens it.
    EXPECT_EQ(files().size(), 2u) << "the lock file tells of it";
    EXPECT_EQ(cell(), "15");
    // Reading the cell took the lock off the cube and cleared the file away.
    EXPECT_EQ(files(), std::vector<std::string>{"sales.mdc"});
    BuildListFree();
}

// The job ended when the cube had its rows and the model hadn't been saved.
TEST_F(Updates, RowsThatTheModelDoesNotKnowOfAreToldWithinASecond) {
    makeIncremental();
    ASSERT_EQ(made(), "");
    const std::uint32_t saved = CubeCreationStamp(cube);
    ASSERT_EQ(made(), "");
    // Puts the model back to the stamp of the first build, while the cube has that of the second.
    // The two builds may fall into the same second, so their stamps have to differ even then.
    edit(cube).creationStamp = saved;
    build.model.host.answer(MessageId::WrongStamp, {Answer::Cancel});
    made();
    EXPECT_TRUE(build.model.host.saw(MessageId::WrongStamp));
    // The cancelled build added nothing; without the question the same rows would have made it 45.
    EXPECT_EQ(cell(), "30");
}

// A new file would only have the rows of this build.
TEST_F(Updates, AnIncrementalCubeThatIsGoneIsAskedAbout) {
    makeIncremental();
    ASSERT_EQ(made(), "");
    std::filesystem::remove(build.cubePath());
    // One answer for each of the two builds below: the first is given up and leaves no file, the
    // second may start a new cube.
    build.model.host.answer(MessageId::IncrementalCubeGone, {Answer::Cancel, Answer::Ok});
    EXPECT_NE(made(), "");
    EXPECT_FALSE(std::filesystem::exists(build.cubePath()));
    EXPECT_EQ(made(), "");
    EXPECT_EQ(cell(), "15");
}

TEST_F(Updates, HouseCleaningDropsWhatNoBuildHasUsed) {
    ASSERT_EQ(made(), "");
    const Ref<Dimension> products = DimensionFindByName("Products");
    // A date in 1989 is refused, and nothing is dropped.
    EXPECT_EQ(ActHouseClean(products, 19891231), MessageId::DateInvalid);
    EXPECT_EQ(ActHouseClean({}, 20240101), MessageId::None);
    // A last use of 0 is older than any date, so these two go. Notebooks and Lined were used by
    // the build above, after the date given, and stay.
    edit(category(products, "Paper")).lastUse = edit(category(products, "Letter")).lastUse = 0;
    ASSERT_EQ(ActHouseClean(products, 20240101), MessageId::None);
    EXPECT_EQ(treeOf(RootPrimaryDrill(DimensionRoot(products))), "Notebooks(Lined)");
}

TEST_F(Updates, TheTraceShowsAllCalls) {
    TurnMdcDebugOn(1);
    TurnDatDebugOn();
    ASSERT_EQ(made(), "");
    // Tracing has to end before the files are read, so that they are complete.
    turnCallTraceOff();
    const auto read = [this](const char* name) {
        std::stringstream text;
        text << std::ifstream(build.model.file(name)).rdbuf();
        return text.str();
    };
    // The id of the measure is taken from the model, as it depends on what was created before it.
    const std::string calls = read("sales.sht"), measure = std::to_string(MeasureFindByRpName("Revenue")->id);
    EXPECT_TRUE(calls.starts_with("CREATE 19 \""));
    EXPECT_THAT(calls, HasSubstr("\nINSERTDIMENSION 14 2 0 1 4\n"));
    EXPECT_THAT(calls, HasSubstr("\nINSERTMEASURE 16 " + measure + " 0 0 0 0 0 1 0 0 0 0 0 1 23\n"));
    EXPECT_THAT(calls, HasSubstr("\nINSERTPARTITIONDATA 46 0 0 "));
    // The commit has to be the last thing before the cube is closed, or rows could follow that it
    // doesn't cover.
    EXPECT_TRUE(calls.ends_with("\nCOMMIT 59\nCLOSEMDC 23\n"));
    EXPECT_EQ(read("sales.dat"), "\"Lined\"  10 \n\"Letter\"  5 \n");
}

TEST_F(Updates, TheTraceOfWorkFilesShowsRecordsAndCategories) {
    TurnWorkFileDebugOn();
    ASSERT_EQ(made(), "");
    // Switched off before reading, and also because it would go on into later tests.
    turnWorkFileDebugOff();
    const auto read = [this](const std::string& name) {
        std::stringstream text;
        text << std::ifstream(build.model.file(name.c_str())).rdbuf();
        return text.str();
    };
    const std::string records = read("sales.L0.3-write");
    EXPECT_TRUE(records.starts_with("D1      M1             F1    \n"));
    EXPECT_THAT(records, HasSubstr("      10             0     \n"));
    const std::string categories = read("sales.s" + std::to_string(cube->id));
    EXPECT_TRUE(categories.starts_with("Index,UId,Parent,Weight,Manual Partition\n"));
    // The heading and five categories: the root, Notebooks, Lined, Paper and Letter.
    EXPECT_EQ(std::ranges::count(categories, '\n'), 6);
    const std::string root = std::to_string(DimensionRoot(DimensionFindByName("Products"))->id);
    // The root has no parent, so a 0 follows its id.
    EXPECT_THAT(categories, HasSubstr("," + root + ",0,0,0\n"));
}

}  // namespace
}  // namespace engine
