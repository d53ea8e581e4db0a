// Cube groups: a cube for each category of a level, alone or together as one.
#include <gmock/gmock.h>

#include <filesystem>

#include "builder/engine/build/tests/buildmodel.h"
#include "builder/engine/dimension/special.h"
#include "builder/engine/model/subset.h"
#include "builder/engine/model/userclass.h"

namespace engine {
namespace {

// Four rows stand behind most of the tests: 10 and 20 in 2023, 5 and 7 in 2024, so 42 in all, of
// which Notebooks has 37 and Paper 5. A test that writes another Sales.csv or adds a source brings
// figures of its own.
class Groups : public testing::Test {
  protected:
    void SetUp() override {
        // Line and Product of a row nest in Products, and Date is read by Dates, which spans just
        // 2023 and 2024. A row dated outside these two years has no period to go to, which one
        // test below makes use of.
        build.source("Sales", {"Date", "Line", "Product", "Revenue"},
                     "Date,Line,Product,Revenue\n2023-01-10,Notebooks,Lined,10\n2023-02-10,Notebooks,Sketchbook,20\n"
                     "2024-01-10,Paper,Letter,5\n2024-03-10,Notebooks,Lined,7\n");
        makeDates("Dates", "Date", {DateFunction::Year, DateFunction::Quarter, DateFunction::Month}, 20230101,
                  20241231);
        makeDimension("Products", {"Line", "Product"});
        makeMeasure("Revenue", "Revenue");
    }
    // The main dimension is taken from the level, so the two can't disagree. BorgOk checks and
    // stores the settings, and only then is the group linked into the model. A failure is an
    // EXPECT here, since ASSERT needs a function that returns nothing. Each group gets the same
    // name and file, so a test that makes a second one deletes the first before.
    Ref<CubeGroup> makeGroup(Ref<Level> level, bool timePartitioned) {
        const Ref<CubeGroup> group = BorgCreate();
        CubeGroupSettings settings = cubeGroupSettings(group);
        settings.name = "All";
        settings.specifiedFileName = build.model.file("all");
        settings.groupLevel = level;
        settings.mainDimension = level->dimension;
        settings.timePartitioned = timePartitioned;
        EXPECT_EQ(BorgOk(group, settings), MessageId::None) << session().error.text();
        BorgListLink(group);
        return group;
    }
    // Builds all cubes of the model and takes any message as a failure, save the one about
    // conversion errors, which rows with unreadable dates may bring. The list of messages isn't
    // cleared first, so what an earlier step has shown counts too. An ASSERT that fails here
    // leaves only this method, and the test goes on.
    void make() {
        const Outcome error = ILActBuildCubes();
        ASSERT_EQ(error, MessageId::None) << error.text();
        for (const TestHost::Shown& shown : build.model.host.shown)
            if (shown.id != MessageId::InputConversionErrorsEnableLog) ADD_FAILURE() << shown.text;
    }
    // Finds the file of one member by the code of its category. An empty Ref starts the walk and
    // an empty one ends it. If no member has the category the result is an empty name, which then
    // fails where the cube is opened or read.
    static std::string fileOf(Ref<CubeGroup> group, std::string_view category) {
        for (Ref<Cube> cube; (cube = BorgNextCube(group, cube));)
            if (CategoryGetCode(CubeCategory(cube)) == category) return CubeGetOutputName(cube);
        return "";
    }

    BuildModel build;
};

TEST_F(Groups, EachMemberHasTheRowsOfItsCategory) {
    // Split by Line, the Notebooks file has 10 + 20 + 7 = 37, and for Lined in 2024 only the 7.
    const Ref<CubeGroup> group = makeGroup(level(DimensionFindByName("Products"), "Line"), false);
    make();
    BuiltCube notebooks(fileOf(group, "Notebooks"));
    EXPECT_EQ(notebooks.cell("Revenue"), "37");
    EXPECT_EQ(notebooks.cell("Revenue", {{"Products", "Lined"}, {"Dates", "2024"}}), "7");
    // A result other than 0 says that the category wasn't found: without a summary level the other
    // lines aren't even named in the file of Notebooks.
    QmdsCategory paper;
    EXPECT_NE(qmdsFindCategory(notebooks.connection(), DimensionFindByName("Products")->id, "Paper", &paper), 0);
}

TEST_F(Groups, AMemberIsNotBuiltAlone) {
    const Ref<CubeGroup> group = makeGroup(level(DimensionFindByName("Products"), "Line"), false);
    make();
    // The first member is turned down when asked for by itself, while the group that owns it can
    // be built again as a whole.
    EXPECT_EQ(ILActBuildCubes(BorgNextCube(group, {})), MessageId::CannotUpdateChildCubeAlone);
    EXPECT_EQ(ILActBuildCubes(group), MessageId::None);
}

TEST_F(Groups, UserClassesOfTheGroupHoldForItsMembers) {
    const Ref<Dimension> products = DimensionFindByName("Products"), dates = DimensionFindByName("Dates");
    // Stock reads the same column as Revenue, so both have values. If the class sees one and not
    // the other, that comes from its scope and not from the data.
    const Ref<Measure> stock = makeMeasure("Stock", "Revenue");
    for (const bool timePartitioned : {false, true}) {
        const Ref<CubeGroup> group =
            makeGroup(timePartitioned ? level(dates, "Year") : level(products, "Line"), timePartitioned);
        const Ref<UserClass> sellers = UserCreate();
        UserSetUserName(sellers, "Sellers");
        UserListLink(sellers);
        SubsetSetMeasureInclude(UserScope(sellers), stock, MeasureInclusion::No);
        // The class is given to the group alone. That it works in the files of members shows that
        // they take it over from there.
        CubyAddUser(group, sellers);
        make();
        // Two files are tried in each round: the members Notebooks and Paper of a plain group, or
        // the member 2023 and the file that stands for the whole of a partitioned one.
        for (const std::string& file : {fileOf(group, timePartitioned ? "2023" : "Notebooks"),
                                        timePartitioned ? CubeGetOutputName(group) : fileOf(group, "Paper")}) {
            BuiltCube cube(file);
            // The class is set on the open connection before anything is read, as what follows is
            // to be answered for that class.
            ASSERT_EQ(qmdsSetUserClass(cube.connection(), nullptr, sellers->id), 0) << file;
            QmdsMeasure hidden;
            EXPECT_NE(qmdsGetMeasure(cube.connection(), stock->id, &hidden), 0) << file;
            EXPECT_NE(cube.cell("Revenue"), "NA");
        }
        ASSERT_EQ(UserDelete(sellers), MessageId::None);
        // What a deletion shows is thrown away, as make() would count it as a failure in the
        // second round, which needs the names Sellers and All free again.
        build.model.host.shown.clear();
        ASSERT_EQ(BorgDelete(group), MessageId::None);
        build.model.host.shown.clear();
    }
}

TEST_F(Groups, TheRestIsSummedUpWhereTheGroupSaysSo) {
    const Ref<Level> line = level(DimensionFindByName("Products"), "Line");
    const Ref<CubeGroup> group = makeGroup(line, false);
    // Set after BorgOk and before the build. With it the Notebooks file has its own 37 and Paper's
    // 5 as one sum, so 42. Products below Paper, such as Letter, stay out, while Lined keeps its
    // detail of 10 + 7 = 17.
    edit(group).summaryLevel = line;
    make();
    BuiltCube notebooks(fileOf(group, "Notebooks"));
    EXPECT_EQ(notebooks.cell("Revenue"), "42");
    EXPECT_EQ(notebooks.cell("Revenue", {{"Products", "Paper"}}), "5");
    EXPECT_EQ(notebooks.cell("Revenue", {{"Products", "Lined"}}), "17");
    QmdsCategory letter;
    EXPECT_NE(qmdsFindCategory(notebooks.connection(), DimensionFindByName("Products")->id, "Letter", &letter), 0);
}

TEST_F(Groups, APartitionedOneIsReadAsOneCube) {
    // Each year has a file, 10 + 20 = 30 and 5 + 7 = 12, and the file of the group reads them
    // together as 42.
    const Ref<CubeGroup> group = makeGroup(level(DimensionFindByName("Dates"), "Year"), true);
    make();
    EXPECT_EQ(BuiltCube(fileOf(group, "2023")).cell("Revenue"), "30");
    EXPECT_EQ(BuiltCube(fileOf(group, "2024")).cell("Revenue"), "12");
    const std::string path = CubeGetOutputName(group);
    // The definition lies beside the output file, with another extension, and names its members
    // relative to its own folder. Were it not there, the text would stay empty and the match below
    // would fail.
    std::ifstream definition(std::filesystem::path(path).replace_extension(".vcd"));
    std::stringstream text;
    text << definition.rdbuf();
    EXPECT_THAT(text.str(), testing::HasSubstr("cube \"2023\" ./"));
    BuiltCube all(path);
    EXPECT_EQ(all.cell("Revenue"), "42");
    EXPECT_EQ(all.cell("Revenue", {{"Dates", "202401"}}), "5");
    EXPECT_EQ(all.cell("Revenue", {{"Dates", "2024"}}), "12");
}

// Members add up, so only one may have a row that lies above them all or is no date of the dimension.
TEST_F(Groups, APartitionedOneHasRowsAboveItsPartsOnce) {
    // Plan has no date, so its rows belong to no month. Counted in one member they give 100 + 30 =
    // 130; counted in two they would give 260.
    build.source("Plan", {"Line", "Target"}, "Line,Target\nNotebooks,100\nPaper,30\n");
    makeMeasure("Target", "Target");
    build.write("Sales.csv",
                "Date,Line,Product,Revenue\n2023-01-10,Notebooks,Lined,10\n2024-01-10,Paper,Letter,5\n"
                "2031-01-10,Notebooks,Lined,7\nnever,Notebooks,Lined,1\n");
    // The year 2031 lies outside Dates and "never" is no date, yet both rows count in the total:
    // 10 + 5 + 7 + 1 = 23.
    const Ref<CubeGroup> group = makeGroup(level(DimensionFindByName("Dates"), "Month"), true);
    make();
    EXPECT_EQ(BuiltCube(CubeGetOutputName(group)).cell("Revenue"), "23");
    EXPECT_EQ(BuiltCube(CubeGetOutputName(group)).cell("Target"), "130");
    // A target knows no month, so asked for January 2024 it answers with the whole 30 of Paper.
    EXPECT_EQ(BuiltCube(CubeGetOutputName(group)).cell("Target", {{"Dates", "202401"}, {"Products", "Paper"}}), "30");
    // The member that has them isn't made of them alone.
    build.write("Sales.csv", "Date,Line,Product,Revenue\n2024-02-10,Notebooks,Lined,50\n");
    make();
    // The new source has only the 50 of February, and the 23 of the first build stay in the files:
    // 73. Plan was read again, but its 130 isn't added a second time.
    EXPECT_EQ(BuiltCube(CubeGetOutputName(group)).cell("Revenue"), "73");
    EXPECT_EQ(BuiltCube(CubeGetOutputName(group)).cell("Target"), "130");
}

// A value for a year lies in the file of one of its months, but isn't that month's, nor that quarter's.
TEST_F(Groups, APartitionedOneAnswersLikeAWholeCube) {
    build.source("Plan", {"Year", "Target"}, "Year,Target\n2023-01-01,100\n2024-01-01,30\n");
    const Ref<Level> years = level(DimensionFindByName("Dates"), "Year");
    // This ties the level Year to the Year column of Plan, so a target is known by its year and by
    // nothing finer.
    AssociationSetObjectReferenceName(AssociationCreate(0, years, AssociationType::Column, AssociationRole::Source),
                                      "Year");
    makeMeasure("Target", "Target");
    // An ordinary cube of the same model is the measure of what is right. Both are built by one
    // make(), and the loop compares 2 measures at 8 periods without figures of its own.
    makeCube("Whole", build.cubePath());
    const Ref<CubeGroup> group = makeGroup(level(DimensionFindByName("Dates"), "Month"), true);
    make();
    BuiltCube whole(build.cubePath()), parts(CubeGetOutputName(group));
    for (const char* measure : {"Revenue", "Target"})
        for (const char* period : {"2023", "2024", "20230101", "20240101", "202301", "202302", "202401", "202403"})
            EXPECT_EQ(parts.cell(measure, {{"Dates", period}}), whole.cell(measure, {{"Dates", period}}))
                << measure << ' ' << period;
}

// No part has the rows of a quarter whose year isn't told: the totals would lack them.
TEST_F(Groups, APartitionedOneIsNotMadeWithOrphanedPeriods) {
    build.source("Plan", {"Quarter", "Target"}, "Quarter,Target\n2023-04-01,100\n");
    const Ref<Level> quarters = level(DimensionFindByName("Dates"), "Quarter");
    AssociationSetObjectReferenceName(AssociationCreate(0, quarters, AssociationType::Column, AssociationRole::Source),
                                      "Quarter");
    makeMeasure("Target", "Target");
    for (const char* parts : {"Month", "Year"}) {
        const Ref<CubeGroup> group = makeGroup(level(DimensionFindByName("Dates"), parts), true);
        // The build reports no error even though the group isn't made, so the test looks for the
        // absent file and for the message. For that reason it calls the build itself, as make()
        // would take the message for a failure.
        EXPECT_EQ(ILActBuildCubes(group), MessageId::None);
        EXPECT_FALSE(std::filesystem::exists(CubeGetOutputName(group))) << parts;
        const auto isTold = [](const TestHost::Shown& shown) { return shown.text.find("LW0137") != std::string::npos; };
        EXPECT_TRUE(std::ranges::any_of(build.model.host.shown, isTold)) << parts;
        build.model.host.shown.clear();
        BorgDelete(group);
    }
}

TEST_F(Groups, APartitionedOneGrowsByItsNewPeriods) {
    const Ref<CubeGroup> group = makeGroup(level(DimensionFindByName("Dates"), "Year"), true);
    build.write("Sales.csv", "Date,Line,Product,Revenue\n2023-01-10,Notebooks,Lined,10\n2023-02-10,Paper,Letter,5\n");
    make();
    // None of the rows of 2023 is in the second source, so its 10 + 5 must come from the file of
    // the first build. With 100 + 50 for 2024 that makes 165. Lined is summed over both files, 10
    // + 100 = 110, and Pens comes up only in the newer one.
    build.write("Sales.csv", "Date,Line,Product,Revenue\n2024-01-10,Notebooks,Lined,100\n2024-02-10,Pens,Big,50\n");
    make();
    BuiltCube all(CubeGetOutputName(group));
    EXPECT_EQ(all.cell("Revenue"), "165");
    EXPECT_EQ(all.cell("Revenue", {{"Dates", "2023"}}), "15");
    EXPECT_EQ(all.cell("Revenue", {{"Dates", "202302"}}), "5");
    EXPECT_EQ(all.cell("Revenue", {{"Products", "Lined"}}), "110");
}

// The file of a year that gets no new rows keeps the current period of its time.
TEST_F(Groups, APartitionedOneHasTheCurrentPeriodOfItsLastBuild) {
    const Ref<Dimension> dates = DimensionFindByName("Dates");
    const Ref<Category> now = SpecialCreate(0, dates->root);
    SpecialSettings settings = specialSettings(now);
    settings.code = "Now";
    // Now stands for a single month, the current one, so it moves from December 2023 to January
    // 2024 between the two builds.
    settings.time = {
        .aggregate = TimeAggregate::Single, .targetLevel = "Month", .drillPath = RootPrimaryDrill(dates->root)};
    ASSERT_EQ(SpecialOk(now, settings), MessageId::None) << session().error.text();
    const Ref<CubeGroup> group = makeGroup(level(dates, "Year"), true);
    for (const auto& [row, total] :
         {std::pair{"2023-12-10,Notebooks,Lined,20", "20"}, {"2024-01-10,Notebooks,Lined,100", "100"}}) {
        build.write("Sales.csv", std::string("Date,Line,Product,Revenue\n") + row + "\n");
        make();
        // If the file of 2023 still answered with its December, the second round would give 20 +
        // 100 = 120 instead of 100. The cube is a temporary, so it is closed before the next build
        // writes.
        EXPECT_EQ(BuiltCube(CubeGetOutputName(group)).cell("Revenue", {{"Dates", "Now"}}), total);
    }
}

}  // namespace
}  // namespace engine
