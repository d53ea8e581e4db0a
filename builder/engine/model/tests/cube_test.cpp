/*
 * Checks what cubes and cube groups accept, refuse and derive: file names, passwords, group
 * members, statuses, user classes and built files. Most tests copy an object's settings, change
 * the copy and hand it to CubeOk or BorgOk, whose MessageId says whether it was stored. Where the
 * engine would ask the user, the test queues answers in model.host before the call. Cube groups
 * start from two regions, and BorgUpdateCubes or ApplicationUpdateBorgs brings their member cubes
 * into line with the categories. The tests share preferences and cubeServices(), so a test that
 * replaces the services has to put them back.
 */
#include <gtest/gtest.h>

#include "builder/engine/dimension/tests/testdimension.h"
#include "builder/engine/expr/calculation.h"
#include "builder/engine/model/services.h"
#include "builder/engine/model/tests/testsource.h"
#include "builder/language/preferences.h"

namespace engine {
namespace {

class CubeTest : public testing::Test {
  protected:
    // Cube files without a directory of their own land here, which is why the expected paths begin
    // with /cubes/.
    CubeTest() { language::GetPrefStructPtr()->dataOutputDirectory = "/cubes/"; }

    // Gives null if CubeOk refuses the name. The cube is linked into the list only after its
    // settings are stored, so a refused one is not linked.
    static Ref<Cube> makeCube(std::string_view name) {
        const Ref<Cube> cube = CubeCreate();
        CubeSettings settings = cubeSettings(cube);
        settings.name = name;
        if (CubeOk(cube, settings) != MessageId::None) return {};
        CubeListLink(cube);
        return cube;
    }
    // Edits a copy of the stored settings, so the cube changes only if CubeOk takes them, and the
    // outcome is handed back for the test to compare.
    static Outcome changed(Ref<Cube> cube, const std::function<void(CubeSettings&)>& change) {
        CubeSettings settings = cubeSettings(cube);
        change(settings);
        return CubeOk(cube, settings);
    }
    // Joins the member names in group order with a space after each one, the last included: "East
    // West ". A null cube starts the walk and a null result ends it.
    static std::string members(Ref<CubeGroup> group) {
        std::string names;
        for (Ref<Cube> cube; (cube = BorgNextCube(group, cube));) names += CubyGetName(cube) + " ";
        return names;
    }
    // A group with a member for each region.
    Ref<CubeGroup> makeGroup(std::string_view name) {
        // The dimension has to exist before the group, because the group takes its level from it.
        places = makeDimension("Places", {"Region", "City"});
        for (const char* region : {"East", "West"})
            makeCategory({RootNextMapDrill(places->root, {}), level(places, "Region"), {}}, region, region);
        // Follows the same order as makeCube: settings first, then the list, and last the members.
        // A refusal at either check gives a null group, which callers can assert on.
        const Ref<CubeGroup> group = BorgCreate();
        CubeGroupSettings settings = cubeGroupSettings(group);
        settings.name = name;
        // BorgOk refuses a group without a level, as GroupsHaveTheirRules shows.
        settings.groupLevel = level(places, "Region");
        if (BorgOk(group, settings) != MessageId::None) return {};
        BorgListLink(group);
        // Creates the member cubes from the categories of the level; until then the group has only
        // its settings.
        return BorgUpdateCubes(group, group->groupLevel) == MessageId::None ? group : Ref<CubeGroup>();
    }

    TestModel model;
    Ref<Dimension> places;
};

// The getters accept a null cube and answer with the default values instead of failing.
TEST_F(CubeTest, WithoutACubeThereAreDefaults) {
    EXPECT_EQ(CubyEstimatedRows({}), 10'000'000u);
    EXPECT_EQ(CubyDesiredPartitionSize({}), 500'000u);
    EXPECT_EQ(CubyMaxNumPartLevels({}), 5u);
    EXPECT_EQ(CubyMakeCube({}), MakeCube::Default);
    EXPECT_EQ(CubeStatusOf({}), CubeStatus::Ok);
}

TEST_F(CubeTest, NoTwoCubesWriteOneFile) {
    // The slash cannot stay in a file name, so "Sa/les" also comes down to "Sales". That file is
    // taken by the first cube, and the second gets a 1 at the end.
    const Ref<Cube> sales = makeCube("Sales"), other = makeCube("Sa/les");
    EXPECT_EQ(CubeGetOutputName(sales), "/cubes/Sales.mdc");
    EXPECT_EQ(CubeGetOutputName(other), "/cubes/Sales1.mdc");
    // The three spellings all lead to /cubes/Sales.mdc: a missing extension is added and a final
    // dot does not make a different name.
    for (const char* name : {"Sales", "Sales.mdc", "Sales."})
        EXPECT_EQ(changed(other, [name](CubeSettings& c) { c.specifiedFileName = name; }), MessageId::CubeFileNameTaken)
            << name;
    // The message quotes the name as typed, here the last one tried in the loop, with its dot.
    EXPECT_NE(session().error.text().find("Sales."), std::string::npos);
    // The same base name is fine in another directory, since whole paths are compared.
    EXPECT_EQ(changed(other, [](CubeSettings& c) { c.specifiedFileName = "/out/Sales."; }), MessageId::None);
    EXPECT_EQ(CubeGetOutputName(other), "/out/Sales.mdc");
    // A relative path goes below the output directory with its backslash turned round, and an
    // extension that is already there keeps its case.
    EXPECT_EQ(changed(other, [](CubeSettings& c) { c.specifiedFileName = "sub\\all.MDC"; }), MessageId::None);
    EXPECT_EQ(CubeGetOutputName(other), "/cubes/sub/all.MDC");
    // Without an alternate name of its own, the cube gets ~1 before the extension, and that
    // extension is the standard lower-case one.
    EXPECT_EQ(cubeAlternateOutputName(other), "/cubes/sub/all~1.mdc");
    EXPECT_EQ(changed(other, [](CubeSettings& c) { c.alternateFileName = "spare"; }), MessageId::None);
    // A bare alternate name stays in the directory of the main file, /cubes/sub, and gets the
    // extension added.
    EXPECT_EQ(cubeAlternateOutputName(other), "/cubes/sub/spare.mdc");
}

// Each case breaks one rule in a fresh copy of the settings of "Costs". The name and container are
// compared at the end, to show that no refused change was partly stored.
TEST_F(CubeTest, EachRuleHasItsMessageAndChangesNothing) {
    makeCube("Sales");
    const Ref<Cube> cube = makeCube("Costs");
    const struct {
        const char* what;
        void (*change)(CubeSettings&);
        Outcome error;
    } Cases[] = {
        {"no name", [](CubeSettings& c) { c.name.clear(); }, MessageId::CubeNameNeeded},
        {"taken", [](CubeSettings& c) { c.name = "Sales"; }, MessageId::CubeNameTaken},
        {"illegal file", [](CubeSettings& c) { c.specifiedFileName = "what?"; },
         MessageId::CubePathHasIllegalCharacters},
        {"packed in a database",
         [](CubeSettings& c) {
             // The same container without compression gives CubeIsInDatabase below, so this case
             // also fixes which of the two messages comes first.
             c.container = "Oracle;x";
             c.compress = true;
         },
         MessageId::OnlyLocalCubesCompress},
        {"in a database", [](CubeSettings& c) { c.container = "Oracle;x"; }, MessageId::CubeIsInDatabase},
    };
    for (const auto& c : Cases) EXPECT_EQ(changed(cube, c.change), c.error) << c.what;
    EXPECT_EQ(CubyGetName(cube), "Costs");
    EXPECT_EQ(CubyGetContainer(cube), "Local;");
}

// At most one cube may have DirectCreate. Giving it to a second one raises a question, and Yes
// takes it away from the first.
TEST_F(CubeTest, OneCubeIsCreatedDirectly) {
    const Ref<Cube> first = makeCube("First"), second = makeCube("Second");
    const auto direct = [](CubeSettings& c) {
        c.optimize = Optimize::DirectCreate;
        c.estimatedRows = 7;
    };
    ASSERT_EQ(changed(first, direct), MessageId::None);
    // The answers are used in turn: No for the next attempt, Yes for the one after it.
    model.host.answer(MessageId::ChangeDirectCreateCube, {Answer::No, Answer::Yes});
    // No is not a cancellation: the outcome is still None, and only the optimization is held back.
    EXPECT_EQ(changed(second, direct), MessageId::None);
    EXPECT_EQ(CubyOptimize(second), Optimize::Categories);  // as it was
    EXPECT_EQ(CubyEstimatedRows(second), 7u);               // all else is stored
    EXPECT_EQ(changed(second, direct), MessageId::None);
    // The cube that loses DirectCreate falls back to Default, not to what it had before.
    EXPECT_EQ(CubyOptimize(first), Optimize::Default);
    EXPECT_EQ(CubyOptimize(second), Optimize::DirectCreate);
}

// The built file still has the old password after the model's has changed, so the cube remembers
// the one that was in force before the first change.
TEST_F(CubeTest, TheBuiltFileKeepsItsPassword) {
    const Ref<Cube> cube = makeCube("Sales");
    ClearText previous;
    // Nothing has changed yet, so there is no earlier password to report and the result is false.
    EXPECT_FALSE(previousPassword(cube, previous));
    CubySetPassword(cube, "first \"one\"");
    CubySetPassword(cube, "second");
    // Two changes were made, yet the remembered password is the empty one from before the first.
    // The later change must not replace it with "first \"one\"", which no built file had.
    EXPECT_TRUE(previousPassword(cube, previous) && previous.empty());
    // The stored field must not contain the password as readable text.
    EXPECT_EQ(cube->password.view().find("second"), std::string_view::npos);
    // Starts afresh: the password now in force, "second", becomes the remembered one at the next
    // change.
    forgetPreviousPassword(cube);
    CubySetPassword(cube, "third");
    EXPECT_TRUE(previousPassword(cube, previous));
    EXPECT_EQ(previous.view(), "second");
    EXPECT_EQ(CubyGetPassword(cube).view(), "third");
}

TEST_F(CubeTest, AGroupHasAMemberForEachCategory) {
    const Ref<CubeGroup> group = makeGroup("Regions");
    ASSERT_TRUE(group);
    EXPECT_EQ(members(group), "East West ");
    const Ref<Cube> east = BorgNextCube(group, {});
    // Members write into a directory named after the group, below the output directory.
    EXPECT_EQ(CubeGetOutputName(east), "/cubes/Regions/East.mdc");
    EXPECT_EQ(CubeGetOutputName(group), "Regions");
    // Members are also part of the list of all cubes, so the walk over that list begins with East
    // here.
    EXPECT_EQ(CubeNextCube({}), east);

    // A new category gets a cube, whatever name is taken; a hidden one loses it.
    const Ref<Category> path = RootNextMapDrill(places->root, {});
    // The codes E2 and E3 are unique, but the labels set next clash with a member cube and with
    // the group itself.
    const Ref<Category> other = makeCategory({path, level(places, "Region"), {}}, "E2", "E2");
    CategorySetLabel(other, "East");
    const Ref<Category> group_name = makeCategory({path, level(places, "Region"), {}}, "E3", "E3");
    CategorySetLabel(group_name, "Regions");
    ASSERT_EQ(ApplicationUpdateBorgs(), MessageId::None);
    // Two regions at first and two added now make four, so neither clash cost a member.
    EXPECT_EQ(std::ranges::distance(cubesOf.of(group)), 4);
    // Removing members needs consent: the first update is refused and keeps all four cubes, the
    // second deletes one.
    model.host.answer(MessageId::DeleteCubesOfGroup, {Answer::No, Answer::Yes});
    // Hiding the category leaves the cubes alone; the next update is what removes its member.
    ASSERT_EQ(CategorySetClipped(other, true), MessageId::None);
    EXPECT_EQ(ApplicationUpdateBorgs(), MessageId::Cancelled);
    EXPECT_EQ(std::ranges::distance(cubesOf.of(group)), 4);
    EXPECT_EQ(ApplicationUpdateBorgs(), MessageId::None);
    EXPECT_EQ(std::ranges::distance(cubesOf.of(group)), 3);
    // The index by group and category number has to lose the entry together with the cube.
    EXPECT_FALSE(cubesByCategory.find({group, other.number}));

    ASSERT_EQ(BorgMoveCube(group, east, LastPosition), MessageId::None);
    // Positions count from 0, so the last of the three members is at 2.
    EXPECT_EQ(BorgCubeIndex(group, east), 2u);
    EXPECT_EQ(LevelDelete(level(places, "Region")), MessageId::LevelUsedByCube);
    ASSERT_TRUE(DrillCreate(0, places->root));
    EXPECT_EQ(DrillDelete(path), MessageId::LevelUsedByCube);  // with its levels
    ASSERT_EQ(BorgDelete(group), MessageId::None);
    // Deleting the group deletes its members too, which leaves no cube in the model.
    EXPECT_FALSE(CubeNextCube({}));
    EXPECT_EQ(ApplicationCubyCount(), 0u);
}

// Members take most of their settings from the group. Some getters give the value in force and
// others the member's own, and the two must not be mixed up.
TEST_F(CubeTest, MembersFollowTheirGroup) {
    const Ref<CubeGroup> group = makeGroup("Regions");
    const Ref<Cube> east = BorgNextCube(group, {});
    CubeGroupSettings settings = cubeGroupSettings(group);
    settings.compress = settings.onServer = settings.useAlternateFileName = true;
    settings.estimatedRows = 123;
    settings.password = "secret";
    settings.specifiedFileName = "/data/areas";
    settings.container = "Local;a;b";
    ASSERT_EQ(BorgOk(group, settings), MessageId::None);
    EXPECT_TRUE(CubyCompress(east) && CubyServer(east) && CubyUseAltFileName(east));
    // CubeEstimatedRows gives the group's 123, while CubyEstimatedRows reads the member's own
    // value, still the default of ten million.
    EXPECT_EQ(CubeEstimatedRows(east), 123u);
    EXPECT_EQ(CubyEstimatedRows(east), 10'000'000u);
    EXPECT_EQ(cubeEffectivePassword(east).view(), "secret");
    // The file name given to the group serves as the directory of its members.
    EXPECT_EQ(CubeGetOutputName(east), "/data/areas/East.mdc");
    // The empty part before the semicolon is filled from the group, giving "Local". The rest is
    // the member's own, so the group's a and b do not appear.
    CubySetContainer(east, ";mine");
    EXPECT_EQ(CubeGetContainer(east), "Local;mine;");
    EXPECT_EQ(CubeScope(east), CubyScope(group));

    CubeSettings member = cubeSettings(east);
    // CubeOk accepts these settings, but the member must not end up with the name of its group.
    member.name = "Regions";
    member.password = "secret";
    ASSERT_EQ(CubeOk(east, member), MessageId::None);
    EXPECT_NE(CubyGetName(east), "Regions");
    EXPECT_TRUE(CubyGetPassword(east).empty());  // the group's

    // Cancel makes BorgOk give up as a whole, so the member is still on the server afterwards.
    model.host.answer(MessageId::GroupPlatformChanged, {Answer::Cancel});
    settings.onServer = false;
    EXPECT_EQ(BorgOk(group, settings), MessageId::Cancelled);
    EXPECT_TRUE(CubyServer(east));
}

TEST_F(CubeTest, GroupsHaveTheirRules) {
    const Ref<CubeGroup> group = makeGroup("Regions");
    const Ref<Dimension> years = makeDimension("Years", {"Year"});
    // Hides the fixture's function of the same name, which works on cubes; this one goes through
    // BorgOk.
    const auto changed = [group](const std::function<void(CubeGroupSettings&)>& change) {
        CubeGroupSettings settings = cubeGroupSettings(group);
        change(settings);
        return BorgOk(group, settings);
    };
    const auto partitioned = [](CubeGroupSettings& g) { g.timePartitioned = true; };
    EXPECT_EQ(changed([](CubeGroupSettings& g) { g.groupLevel = {}; }), MessageId::GroupLevelNeeded);
    EXPECT_EQ(changed([](CubeGroupSettings& g) { g.optimize = Optimize::DirectCreate; }),
              MessageId::OptimizationInvalid);
    // The same change is refused for two reasons in turn: first the model has no time dimension,
    // and once Years is one, the group's own level still lies in Places.
    EXPECT_EQ(changed(partitioned), MessageId::PartitionedNeedsOneTimeDimension);
    DimensionSettings time = dimensionSettings(years);
    time.time = true;
    ASSERT_EQ(DimensionOk(years, time), MessageId::None);
    EXPECT_EQ(changed(partitioned), MessageId::PartitionedNeedsTimeDimension);

    const Ref<Category> path = DrillCreate(0, places->root);
    const Ref<Level> other = addLevel(places, "District", path);
    // The new level lies on an alternate path. Answering No to making that path primary cancels
    // the change and leaves the members as they were.
    model.host.answer(MessageId::MakeAlternatePathPrimary, {Answer::No});
    EXPECT_EQ(changed([other](CubeGroupSettings& g) { g.groupLevel = other; }), MessageId::Cancelled);
    EXPECT_EQ(members(group), "East West ");

    const Ref<UserClass> guests = createObject<UserClass>(ObjectType::UserClass, 0, "Guests");
    edit(guests).scope = makeSubset(guests);
    // The view at index 1 leaves the dimension out, as the checks below and in
    // CountsNeedTheirDimension rely on.
    const Ref<View> omitted = DimensionFindViewByIndex(places, 1);
    SubsetSetView(guests->scope, omitted);
    CubyAddUser(group, guests);
    EXPECT_EQ(BorgCheckUserView({}), MessageId::None);  // of partitioned groups only
    // Set directly, because BorgOk would refuse partitioning by Places, as shown above.
    edit(group).timePartitioned = true;
    EXPECT_EQ(BorgCheckUserView({}), MessageId::MainDimensionOmittedByUser);
    EXPECT_EQ(BorgCheckUserViewOmit(places, guests), MessageId::CannotOmitMainDimension);
    // The view of a user class does not count here; BorgCheckView looks at the group's own scope,
    // which is changed next.
    EXPECT_EQ(BorgCheckView(group), MessageId::None);
    SubsetSetView(CubyScope(group), omitted);
    EXPECT_EQ(BorgCheckView(group), MessageId::MainDimensionNeeded);
}

// A category count cannot be made in a cube whose scope omits the counted dimension. With true the
// check reports this as an error; with false it excludes the measure from the cube, tells the host
// and succeeds.
TEST_F(CubeTest, CountsNeedTheirDimension) {
    places = makeDimension("Places", {"Region"});
    ASSERT_EQ(LevelSetUnique(level(places, "Region"), true), MessageId::None);
    MeasureSettings counts;
    counts.rollup = Rollup::CategoryCount;
    counts.countedLevel = level(places, "Region");
    const Ref<Measure> measure = makeMeasure("Regions", {}, counts);
    const Ref<Cube> cube = makeCube("Sales");
    EXPECT_EQ(CubyCheckCountMeasureDimension(cube, true), MessageId::None);
    SubsetSetView(CubyScope(cube), DimensionFindViewByIndex(places, 1));
    EXPECT_EQ(CubyCheckCountMeasureDimension(cube, true), MessageId::CountLevelOmittedFromCube);
    EXPECT_EQ(CubyCheckCountMeasureDimension(cube, false), MessageId::None);
    EXPECT_TRUE(model.host.saw(MessageId::CountMeasureExcludedFromCube));
    EXPECT_EQ(SubsetMeasureInclude(CubyScope(cube), measure), MeasureInclusion::No);
}

// Once an incremental cube has been built, a change to a measure may invalidate it, so the engine
// asks first and No must leave the measure as it was.
TEST_F(CubeTest, ChangesAskWhileACubeIsIncremental) {
    const Ref<Measure> measure = makeMeasure("Revenue");
    const Ref<Cube> cube = makeCube("Sales");
    // The status is set by hand to stand for a finished build.
    ASSERT_EQ(changed(cube,
                      [](CubeSettings& c) {
                          c.incrementalUpdate = true;
                          c.status = CubeStatus::Ok;
                      }),
              MessageId::None);
    // The scope is not open to a question: changing it is refused outright.
    EXPECT_EQ(CubyCanModifySubset(cube), MessageId::IncrementalCubeScopeFixed);
    const struct {
        void (*change)(MeasureSettings&);
        MessageId question;
    } Cases[] = {
        {[](MeasureSettings& m) { m.name = "Turnover"; }, MessageId::MayInvalidateRenameMeasure},
        {[](MeasureSettings& m) { m.decimals = 2; }, MessageId::MayInvalidateMeasureDecimals},
        {[](MeasureSettings& m) { m.rollup = Rollup::Maximum; }, MessageId::MayInvalidateMeasureRollup},
        {[](MeasureSettings& m) { m.timeRollup = TimeRollup::Last; }, MessageId::MayInvalidateMeasureTimeRollup},
        {[](MeasureSettings& m) { m.folder = true, m.calculation = CalcCreate("1"); },
         MessageId::MayInvalidateChangeProperty},
    };
    for (const auto& c : Cases) {
        model.host.answer(c.question, {Answer::No});
        // Read again for each case, so that a single property differs from the stored measure and
        // only its question is due.
        MeasureSettings settings = measureSettings(measure);
        c.change(settings);
        EXPECT_EQ(MeasureOk(measure, settings), MessageId::Cancelled);
        EXPECT_TRUE(model.host.saw(c.question));
    }
    model.host.answer(MessageId::MayInvalidateDeleteMeasure, {Answer::No});
    EXPECT_EQ(MeasureDelete(measure), MessageId::Cancelled);
    EXPECT_EQ(MeasureGetName(measure), "Revenue");
}

TEST_F(CubeTest, AGroupsStatusIsTheWorstOfItsMembers) {
    const Ref<CubeGroup> group = makeGroup("Regions");
    // Without a group the answer is New, the same as for cubes that have not been built.
    EXPECT_EQ(BorgVirtualCubeGetStatus({}), CubeStatus::New);
    const Ref<Cube> east = BorgNextCube(group, {}), west = BorgNextCube(group, east);
    const struct {
        CubeStatus east, west, both;
    } Cases[] = {{CubeStatus::New, CubeStatus::Busy, CubeStatus::Busy},
                 {CubeStatus::Ok, CubeStatus::New, CubeStatus::Ok},
                 {CubeStatus::Invalid, CubeStatus::Warnings, CubeStatus::Invalid},
                 {CubeStatus::Failed, CubeStatus::Invalid, CubeStatus::Failed}};
    // The cases give the ranking: Busy and Ok outrank New, Invalid outranks Warnings, and Failed
    // outranks Invalid. The worse status is sometimes in the first member and sometimes in the
    // second, so position does not decide.
    for (const auto& c : Cases) {
        CubeSetStatus(east, c.east);
        CubeSetStatus(west, c.west);
        EXPECT_EQ(BorgVirtualCubeGetStatus(group), c.both);
    }
}

TEST_F(CubeTest, UserClassesStandForThoseBelow) {
    const Ref<Cube> cube = makeCube("Sales");
    const auto makeClass = [](std::string_view name, Ref<UserClass> parent) {
        const Ref<UserClass> user = createObject<UserClass>(ObjectType::UserClass, 0, name);
        edit(user).parent = parent;
        return user;
    };
    const Ref<UserClass> all = makeClass("All", {}), staff = makeClass("Staff", all),
                         sellers = makeClass("Sellers", staff);
    // Staff replaces Sellers, which lies below it, and adding Sellers again has no effect because
    // Staff already covers it. One entry is left.
    CubyAddUser(cube, sellers);
    CubyAddUser(cube, staff);
    CubyAddUser(cube, sellers);
    EXPECT_EQ(CubyGetUserByIndex(cube, 0), staff);
    EXPECT_FALSE(CubyGetUserByIndex(cube, 1));
    CubyRemoveUser(cube, staff);  // must not open the cube to those above
    // Sellers does not come back when Staff goes, so the list is empty.
    EXPECT_FALSE(CubyNextUserRef(cube, {}));
}

TEST_F(CubeTest, ABuiltFileIsComparedWithTheModel) {
    const Ref<Cube> cube = makeCube("Sales");
    // Takes the services away and keeps them for the end. With no reader in place, adoptCubeFile
    // has to report that the server is not started.
    const CubeServices services = std::exchange(cubeServices(), {});
    EXPECT_EQ(adoptCubeFile(cube), MessageId::DataServerNotStarted);
    CubeFileHeader file{.creationStamp = 42, .mainDimension = 0, .status = CubeStatus::Ok};
    Outcome answer = MessageId::CannotOpenCubeFile;
    // Captures file and answer by reference, so changing those variables later changes what the
    // next read finds.
    cubeServices().readHeader = [&](Ref<CubeDefinition>, const std::string& path, CubeFileHeader& header) {
        EXPECT_EQ(path, "/cubes/Sales.mdc");
        header = file;
        return answer;
    };
    EXPECT_EQ(adoptCubeFile(cube), MessageId::CannotOpenCubeFile);
    answer = MessageId::None;
    // The cube takes over the status and the stamp 42 from the file's header.
    EXPECT_EQ(adoptCubeFile(cube), MessageId::None);
    EXPECT_EQ(CubeStatusOf(cube), CubeStatus::Ok);
    // A different stamp means that the file is not the one the model knows. The check itself
    // succeeds, and the mismatch shows in the status.
    file.creationStamp = 43;
    EXPECT_EQ(checkCubeFile(cube), MessageId::None);
    EXPECT_EQ(CubeStatusOf(cube), CubeStatus::Invalid);
    EXPECT_EQ(cleanCubeFile(cube), MessageId::None);
    EXPECT_EQ(CubeStatusOf(cube), CubeStatus::New);
    EXPECT_EQ(CubeCreationStamp(cube), 0u);
    // The reader refers to local variables and must not outlive this test. The checks above are
    // EXPECT and not ASSERT, so a failed one still reaches this line.
    cubeServices() = services;
}

}  // namespace
}  // namespace engine
