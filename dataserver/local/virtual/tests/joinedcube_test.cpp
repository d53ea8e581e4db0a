// Members that differ: other categories and roots, other orders, missing files, and what the definition file adds.
#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>
#include <random>

#include "dataserver/local/build/tests/buildcube.h"
#include "dataserver/local/engine/cells.h"
#include "dataserver/local/virtual/ordermerge.h"
#include "dataserver/local/virtual/virtualcube.h"
#include "dataserver/util/configuration.h"
#include "platform/tests/settingsfolder.h"

using namespace local;
using namespace local::testing;
using qmds::RollupKind;
using qmds::State;
using ::testing::ElementsAre;
using ::testing::HasSubstr;

namespace {

using Ids = std::vector<QmdsId>;

constexpr QmdsId Products = 1, Time = 3, Sales = 1101, Group = 50;

// 310 has 111 and 112 below 110. 320 has another root, 101, with 110 > 112, 113 and 120 > 121.
class JoinedCube {
  public:
    // The four rows hold 1, 20, 300 and 4000, each in a decimal place of its own, so a sum tells
    // which rows went into it: 321 lacks that of product 121, and 4300 is b.mdc alone.
    JoinedCube() {
        make("joined.mdc", 100, qmds::CreateVirtualControl, [](CubeBuild& build) {
            for (const QmdsId year : {310, 320}) build.category(year, Time, 300);
        });
        make("a.mdc", 100, 0, [](CubeBuild& build) {
            build.category(110, Products, 100, 0, Group);
            for (const QmdsId product : {111, 112}) build.category(product, Products, 110);
            build.category(310, Time, 300);
            build.category(311, Time, 310);
            build.row({111, 311}, {QmdsValue::int32(1)});
            build.row({112, 310}, {QmdsValue::int32(20)});
        });
        // This member has no years. Head 320 isn't found in it, so look() takes the root 300 as
        // its anchor, and rows filed at 300 count as 320 in the virtual cube.
        make("b.mdc", 101, 0, [](CubeBuild& build) {
            for (const QmdsId group : {110, 120}) build.category(group, Products, 101, 0, Group);
            for (const QmdsId product : {112, 113}) build.category(product, Products, 110);
            build.category(121, Products, 120);
            build.row({112, 300}, {QmdsValue::int32(300)});
            build.row({121, 300}, {QmdsValue::int32(4000)});
        });
        // The command's spelling and the form of the path differ on purpose; both lines must be
        // understood.
        define("cube \"310\" ./a.mdc\nCube \"320\" b.mdc\n");
    }

    std::string file(const std::string& name) const {
        return platform::joinPath(platform::splitPath(*folder_).folder, name);
    }
    // Replaces the former text, so a test can define the cube again after the constructor has done
    // so.
    void define(const std::string& lines) const { std::ofstream(file("joined.vcd")) << lines; }

    Error errorOfOpen(std::string* text = nullptr) const {
        Driver driver;
        const QmdsConnection cube = qmdsmvOpen(driver, nullptr, 1, ("Local;" + file("joined.mdc")).c_str(), "", "", "",
                                               "", "", nullptr, nullptr, 0);
        if (text) *text = driver.error();
        // A failed open must leave no cube behind in the context, not even the control cube or
        // members that were opened on the way.
        EXPECT_EQ(driver.context().cubes.empty(), cube == 0);
        return cube == 0 ? driver.errorNumber() : Error::None;
    }

    // Gives each cube the same dimensions, level and measure, which checkDimensions() asks for.
    // What a test wants to be different goes into `fill`, which runs after the level exists that
    // its categories name.
    template <class Fill>
    void make(const char* name, QmdsId root, std::uint32_t flags, Fill fill, const char* options = "") const {
        CubeBuild build(file(name), options, flags);
        build.dimension(CubeBuild::Measures, CubeBuild::AllMeasures, qmds::FlagMeasure);
        build.dimension(Products, root);
        build.dimension(Time, 300, qmds::FlagTimeDimension);
        const QmdsLevel level{Group, Products, 0};
        build.done(qmdsmvInsertLevel(build.driver(), build.connection(), &level));
        build.measure(Sales, qmds::RollupKind::Sum);
        fill(build);
        build.commit();
        build.close();
    }

  private:
    NewPath folder_;
};

Ids childrenOf(CubeConnection& cube, QmdsId id, Link link = Link::Main) {
    auto children = cube.links.children(cube.categories.get(id).value(), link);
    // A failed lookup looks like a category without children, so a test that expects none can't
    // tell the two apart.
    return children ? *children : Ids{};
}

std::int32_t valueAt(CubeConnection& cube, const Ids& categories) {
    Ids ids{Sales};
    ids.insert(ids.end(), categories.begin(), categories.end());
    auto value = cellsOf(cube).value(ids);
    // The rows of these tests hold no negative numbers, so -1 can't be taken for a sum.
    return value ? value->asInt32() : -1;
}

}  // namespace

TEST(JoinedCube, HasTheCategoriesOfAllMembers) {
    const platform::SettingsFolder settings;
    const JoinedCube joined;
    {
        ReadCube cube(joined.file("joined.mdc"));
        // Both roots are there: 101, which only b.mdc has, stands below the control cube's 100
        // beside 110.
        EXPECT_THAT(childrenOf(*cube, 100), ElementsAre(101, 110));
        // By default 111 comes last here, although a.mdc has it before 112. The end of the test
        // asks for the other order.
        EXPECT_THAT(childrenOf(*cube, 110), ElementsAre(112, 113, 111));
        EXPECT_THAT(childrenOf(*cube, 310), ElementsAre(311));
        // a.mdc has 111 and 112, b.mdc has 112 and 113; the one they share counts once.
        EXPECT_EQ((*cube).categories.get(110)->children, 3);
        EXPECT_EQ((*cube).categories.find(Products, "121").value(), 121u);
        EXPECT_EQ((*cube).texts.get(113, TextKind::Code).value(), "113");
        EXPECT_EQ(valueAt(*cube, {}), 4321);
        // 1 + 20 from a.mdc and 300 from b.mdc, where 110 has another parent.
        EXPECT_EQ(valueAt(*cube, {110}), 321);
        EXPECT_EQ(valueAt(*cube, {101}), 4300);
        EXPECT_EQ(valueAt(*cube, {112, 310}), 20);
        // The 20 is filed at the year itself, so it isn't found in 311 below it.
        EXPECT_EQ(valueAt(*cube, {112, 311}), 0);
        EXPECT_EQ(valueAt(*cube, {111, 320}), 0);
        EXPECT_EQ(valueAt(*cube, {121, 320}), 4000);
    }
    // The setting is changed before the cube is opened again. Now both lists are kept: 111 before
    // 112 as in a.mdc, 112 before 113 as in b.mdc.
    ASSERT_TRUE(qmds::iniFile().set(qmds::DataServerSection, "UseTopologicalSort", "2"));
    ReadCube cube(joined.file("joined.mdc"));
    EXPECT_THAT(childrenOf(*cube, 110), ElementsAre(111, 112, 113));
}

TEST(JoinedCube, TakesCategoriesFromItsDefinitionFile) {
    const platform::SettingsFolder settings;
    const JoinedCube joined;
    // Indentation, a comment line, an ending with a carriage return and a backslash in a path must
    // all be accepted. Categories are named by their first text in some lines and by the second in
    // others.
    joined.define(
        "  // Two members and more\r\n"
        "cube \"310\" ./a.mdc\n"
        "cube \"320\" .\\b.mdc\n"
        "category 900 \"BEST\" \"Best sellers\" level=50 format=\"0.0\"\n"
        "category 0 \"BOTH\" \"Both years\" calc='\"310\" + \"320\" + \"320\"'\n"
        "children \"BEST\" rollup \"111\" \"121\"\n"
        "children \"100\" norollup \"Best sellers\"\n"
        "children \"113\" rollup \"121\"\n");
    ReadCube cube(joined.file("joined.mdc"));
    EXPECT_THAT(childrenOf(*cube, 900), ElementsAre(111, 121));
    EXPECT_THAT(childrenOf(*cube, 100, Link::Alternate), ElementsAre(900));
    EXPECT_EQ((*cube).texts.get(900, TextKind::Format).value(), "0.0");
    // 1 from product 111 and 4000 from 121, which come from different members.
    EXPECT_EQ(valueAt(*cube, {900}), 4001);
    EXPECT_EQ(valueAt(*cube, {900, 310}), 1);
    // 900 hangs on 100 by an alternate link, so what it gathers isn't counted a second time in the
    // total.
    EXPECT_EQ(valueAt(*cube, {}), 4321);
    // The file puts 121 below 113, which has no rows of its own.
    EXPECT_EQ(valueAt(*cube, {113}), 4000);
    EXPECT_EQ(valueAt(*cube, {110}), 4321) << "113 lies below it";
    EXPECT_EQ(valueAt(*cube, {110, 310}), 21);
    const auto both = (*cube).categories.find(Time, "BOTH");
    ASSERT_TRUE(both);
    // An id of 0 in the file asks for a new one, and that comes from the upper half of the range.
    EXPECT_GT(*both, 0x80000000u);
    // Year 320 stands twice in the formula: 21 + 4300 + 4300 = 8621.
    EXPECT_EQ(valueAt(*cube, {*both}), 21 + 2 * 4300);
}

// A year that the control cube doesn't have yet.
TEST(JoinedCube, TakesPeriodsOfMembersFromItsDefinitionFile) {
    const platform::SettingsFolder settings;
    const JoinedCube joined;
    joined.make("c.mdc", 100, 0, [](CubeBuild& build) {
        build.category(330, Time, 300);
        build.category(331, Time, 330);
        build.row({100, 331}, {QmdsValue::int32(50000)});
    });
    // With 330 the new year is the category that c.mdc has as well, and becomes the anchor. With 0
    // it gets an id unknown to c.mdc, so the anchor is the root of time. The sums have to be the
    // same either way.
    for (const std::string id : {"330", "0"}) {
        // The text begins with a byte order mark, and the cube line names "NEW" before the line
        // that defines it.
        joined.define(
            "\xEF\xBB\xBF"
            "cube \"310\" Local;a.mdc\ncube \"NEW\" Local;./c.mdc\ncategory " +
            id + " \"NEW\" \"New year\"\nchildren \"300\" rollup \"New year\"\n");
        ReadCube cube(joined.file("joined.mdc"));
        const auto year = (*cube).categories.find(Time, "NEW");
        ASSERT_TRUE(year);
        // 320 stays although no member stands for it in this definition.
        EXPECT_THAT(childrenOf(*cube, 300), ElementsAre(310, 320, *year));
        // 21 from a.mdc and 50000 from c.mdc; b.mdc isn't a member here.
        EXPECT_EQ(valueAt(*cube, {}), 50021);
        EXPECT_EQ(valueAt(*cube, {*year}), 50000);
        EXPECT_EQ(valueAt(*cube, {331}), 50000);
        EXPECT_EQ(valueAt(*cube, {310}), 21);
    }
}

// Stands for a refused cell in the table below. No sum there is negative, so it can't be mixed up
// with one.
constexpr std::int32_t Denied = -5;

// Of all rows that are shown one by one.
std::int32_t sumOfRows(CubeConnection& cube) {
    constexpr std::uint16_t detailRows = 1;
    const QmdsId products[] = {100, 0}, measures[] = {Sales, 0};
    QmdsId ids[3];
    QmdsValue values[3];
    QmdsChildrenData batch{3, ids, values, 0, 1, 1};
    std::int32_t sum = 0;
    // A lambda without captures, so that it converts to the plain function pointer the call takes;
    // the sum reaches it through the untyped pointer.
    const auto add = [](void* total, QmdsChildrenData* data) -> std::uint8_t {
        for (std::uint32_t i = 0; i < data->rows; ++i) *static_cast<std::int32_t*>(total) += data->values[i].asInt32();
        return 1;
    };
    const QmdsStatus status = qmdsmvGetChildrenData(&cube.context, cube.number, products, nullptr, measures, detailRows,
                                                    &batch, nullptr, nullptr, add, &sum);
    // Whatever stops the call counts as denied, so a case that expects Denied here doesn't tell
    // why there were no rows.
    return status == qmds::StatusOk ? sum : Denied;
}

// What one cube hides from a class, the others don't show it.
TEST(JoinedCube, ShowsClassesWhatEachCubeLetsThemSee) {
    const platform::SettingsFolder settings;
    const JoinedCube joined;
    enum Class : QmdsId { Buyers = 1901, Sellers, Visitors };
    const auto addClasses = [](CubeBuild& build) {
        // Without the right to open, checkClasses() would refuse these classes before any cell is
        // asked for.
        const std::uint32_t rights = qmds::RightOpen;
        for (const QmdsId id : {Buyers, Sellers, Visitors})
            build.done(qmdsmvInsertClass(build.driver(), build.connection(), id, &rights));
    };
    const auto leaveOut = [](CubeBuild& build, QmdsId userClass, QmdsId category) {
        const QmdsId filter[] = {category, 0};
        build.done(qmdsmvSetUserClassFilters(build.driver(), build.connection(), userClass, filter));
    };
    const auto deny = [](CubeBuild& build, QmdsId userClass, QmdsId object, qmds::ObjectKind kind) {
        build.done(qmdsmvRevokeAccess(build.driver(), build.connection(), userClass, object,
                                      static_cast<std::uint16_t>(kind)));
    };
    std::filesystem::remove(joined.file("joined.mdc"));
    // The control cube needs the classes too, since look() refuses a member that has classes when
    // the virtual cube has none. It also leaves year 320 out for Buyers, which hides b.mdc as a
    // whole.
    joined.make("joined.mdc", 100, qmds::CreateVirtualControl, [&](CubeBuild& build) {
        for (const QmdsId year : {310, 320}) build.category(year, Time, 300);
        addClasses(build);
        leaveOut(build, Buyers, 320);
    });
    {
        // Adds to the cube of the constructor, so its rows stay as they are.
        CubeBuild build(CubeBuild::Existing{}, joined.file("a.mdc"));
        addClasses(build);
        // Sellers may not see 112 in a.mdc, though its 20 still counts in totals. Visitors may not
        // see the measure here, which denies it to them in the whole virtual cube, b.mdc included.
        deny(build, Sellers, 112, qmds::ObjectKind::Category);
        deny(build, Visitors, Sales, qmds::ObjectKind::Measure);
        build.commit();
        build.close();
    }
    {
        CubeBuild build(CubeBuild::Existing{}, joined.file("b.mdc"));
        addClasses(build);
        // A filter, unlike a denial, takes the rows out of totals: Sellers lose the 4000 of 121.
        leaveOut(build, Sellers, 121);
        build.commit();
        build.close();
    }
    // Sellers get 1 + 20 + 300 = 321 in total, but 301 from single rows, as the row of 112 in
    // a.mdc isn't shown. With Buyers beside them that row appears and both give 321. Buyers come
    // again at the end, after other classes were in force, and must get the same as before.
    const struct {
        Ids classes;
        std::int32_t all, of112, of112In320, ofSingleRows;
    } cases[] = {
        {{}, 4321, 320, 300, 4321},
        {{Buyers}, 21, 20, Denied, 21},
        {{Sellers}, 321, Denied, 300, 301},
        {{Buyers, Sellers}, 321, 320, 300, 321},
        {{Visitors}, Denied, Denied, Denied, Denied},
        {{Buyers}, 21, 20, Denied, 21},
    };
    // With a limit of 1 the two members take turns, so a mask has to be put on again whenever one
    // is reopened. Without a limit, open members must have theirs replaced when the classes
    // change.
    for (const char* most : {"0", "1"}) {
        ASSERT_TRUE(qmds::iniFile().set(qmds::DataServerSection, "MaxOpenVCmembers", most));
        ReadCube cube(joined.file("joined.mdc"));
        for (const auto& [classes, all, of112, of112In320, ofSingleRows] : cases) {
            useClasses(*cube, classes);
            const auto value = [&](const Ids& cell) {
                auto found = cellsOf(*cube).value(cell);
                EXPECT_TRUE(found);
                // The state is looked at first, since a denied cell has no number to compare.
                return found->state == State::Denied ? Denied : found->asInt32();
            };
            EXPECT_EQ(value({Sales}), all) << ::testing::PrintToString(classes);
            EXPECT_EQ(value({Sales, 112}), of112) << ::testing::PrintToString(classes);
            EXPECT_EQ(value({Sales, 112, 320}), of112In320) << ::testing::PrintToString(classes);
            EXPECT_EQ(sumOfRows(*cube), ofSingleRows) << ::testing::PrintToString(classes);
        }
    }
}

TEST(JoinedCube, TellsWhatIsWrongWithDefinitionsAndMembers) {
    const platform::SettingsFolder settings;
    const JoinedCube joined;
    // One dimension more than the control cube has, so the counts differ.
    joined.make("other.mdc", 100, 0, [](CubeBuild& build) { build.dimension(7, 700); });
    // Nothing is wrong with this cube but that it consists of several files, which look() refuses.
    joined.make(
        "parts.mdc", 100, 0, [](CubeBuild&) {}, ";MultiFile=3");
    // A class here and none in the control cube: opening the virtual cube would ask nobody for it.
    joined.make("classes.mdc", 100, 0, [](CubeBuild& build) {
        const std::uint32_t rights = qmds::RightOpen;
        build.done(qmdsmvInsertClass(build.driver(), build.connection(), 1901, &rights));
    });
    joined.make("password.mdc", 100, 0, [](CubeBuild& build) {
        const char password[256] = "secret";  // that many bytes are read
        build.done(qmdsmvSetPassword(build.driver(), build.connection(), 1, password));
    });
    // In the first group the message has to quote or describe the line that failed; in the second
    // it has to name the member. joined.mdc is refused as a member of itself because it is a
    // control cube. For none.mdc, which doesn't exist, connect() adds the name if the message
    // lacks it.
    const struct {
        std::string lines;
        Error error;
        std::string text;
    } cases[] = {
        {"cubes \"310\" a.mdc", Error::DefinitionFileWrong, "Cannot recognize the command type"},
        {"cube 310 a.mdc", Error::DefinitionFileWrong, "Unable to parse line:\n\tcube 310 a.mdc"},
        {"cube \"330\" a.mdc", Error::DefinitionFileWrong, "Category not found: "},
        {"cube \"310\" a.mdc\n//" + std::string(1100, 'x'), Error::DefinitionFileWrong, "Unable to parse line"},
        {"category 300 \"X\" \"X\"", Error::DefinitionFileWrong, "Cannot execute command in line"},
        {"cube \"310\" a.mdc\nchildren \"111\" rollup \"110\"", Error::DefinitionFileWrong, "Cannot execute command"},
        {"category 0 \"X\" \"X\" calc='" + std::string(261, '1') + "'", Error::PathUnusable, ""},
        {"category 0 \"X\" \"X\"\ncube \"X\" a.mdc", Error::DefinitionFileWrong, "line:\n\tcube \"X\" a.mdc"},
        {"cube \"310\" other.mdc", Error::MemberDiffers, "other.mdc"},
        {"cube \"310\" joined.mdc", Error::MemberDiffers, "joined.mdc"},
        {"cube \"310\" parts.mdc", Error::MemberHasPartitions, "parts.mdc"},
        {"cube \"310\" classes.mdc", Error::MemberDiffers, "classes.mdc is protected"},
        {"cube \"310\" password.mdc", Error::MemberDiffers, "password.mdc is protected"},
        {"cube \"310\" none.mdc", Error::DriverFailed, "none.mdc"},
    };
    for (const auto& [lines, error, expected] : cases) {
        joined.define(lines);
        std::string text;
        EXPECT_EQ(joined.errorOfOpen(&text), error) << lines;
        EXPECT_THAT(text, HasSubstr(expected)) << lines;
    }
    // The control cube built here holds no list of members either, so nothing is left to find them
    // by.
    std::filesystem::remove(joined.file("joined.vcd"));
    EXPECT_EQ(joined.errorOfOpen(), Error::DefinitionFileWrong);
}

// Without a definition file the control cube names its members itself. One of them may be packed.
TEST(JoinedCube, FindsMembersWithoutADefinitionFile) {
    const platform::SettingsFolder settings;
    const JoinedCube joined;
    std::filesystem::remove(joined.file("joined.vcd"));
    // Heads and sources are two texts with their parts separated by a bar, and belong together by
    // position.
    const auto list = [&](const char* heads, const char* sources) {
        std::filesystem::remove(joined.file("joined.mdc"));
        joined.make("joined.mdc", 100, qmds::CreateVirtualControl, [&](CubeBuild& build) {
            for (const QmdsId year : {310, 320}) build.category(year, Time, 300);
            constexpr QmdsId MemberList = 0x80000001;
            EXPECT_TRUE(build.cube().texts.insert(MemberList, TextKind::ByteCode, heads));
            EXPECT_TRUE(build.cube().texts.insert(MemberList, TextKind::Database, sources));
        });
    };
    // Two heads but one source: the list must be refused, not opened with the member that is left.
    list("310|320", "./a.mdc");
    EXPECT_EQ(joined.errorOfOpen(), Error::MemberListCut);
    list("310|320", "./a.mdc|b.mdc");
    {
        Driver driver;
        // The packed file keeps its name, so the list still finds it, and the sums below have to
        // be those of the unpacked cube.
        EXPECT_EQ(qmdsmvPackMDC(driver, joined.file("b.mdc").c_str()), 0) << driver.error();
    }
    ReadCube cube(joined.file("joined.mdc"));
    EXPECT_EQ(valueAt(*cube, {}), 4321);
    EXPECT_EQ(valueAt(*cube, {112, 320}), 300);
}

// What can't be added up is told, and only where it matters.
TEST(JoinedCube, CombinesNoMeasuresThatDiffer) {
    const platform::SettingsFolder settings;
    const JoinedCube joined;
    // Each round changes one property: first the decimals with the same rollup, then the rollup
    // with the same decimals.
    for (const auto& [decimals, rollup] : {std::pair{std::uint16_t{2}, RollupKind::Sum}, {0, RollupKind::Maximum}}) {
        std::filesystem::remove(joined.file("other.mdc"));
        joined.make("other.mdc", 100, 0, [&](CubeBuild& build) {
            const QmdsMeasure sales{Sales,
                                    0,
                                    decimals,
                                    0,
                                    static_cast<std::uint16_t>(rollup),
                                    static_cast<std::uint16_t>(RollupKind::LikeMeasure),
                                    0};
            build.done(qmdsmvUpdateMeasure(build.driver(), build.connection(), &sales));
            build.category(112, Products, 100);
            build.row({112, 300}, {QmdsValue::int32(5, decimals)});
        });
        joined.define("cube \"310\" a.mdc\ncube \"320\" other.mdc");
        ReadCube cube(joined.file("joined.mdc"));
        // Year 320 needs other.mdc alone and still can't be shown, because that member's measure
        // isn't like the virtual cube's.
        for (const Ids& cell : {Ids{Sales}, Ids{Sales, 112}, Ids{Sales, 320}})
            EXPECT_EQ(cellsOf(*cube).value(cell)->state, State::CannotCombine);
        // These two need nothing from other.mdc: 310 is a.mdc's year, and 111 exists in a.mdc
        // only.
        EXPECT_EQ(valueAt(*cube, {310}), 21);
        EXPECT_EQ(valueAt(*cube, {111}), 1);
    }
}

// A member without rows for January goes on with February; the year still begins with January.
TEST(JoinedCube, KeepsPeriodsInTheOrderOfTheControlCube) {
    const platform::SettingsFolder settings;
    const JoinedCube joined;
    std::filesystem::remove(joined.file("joined.mdc"));
    joined.make("joined.mdc", 100, qmds::CreateVirtualControl, [](CubeBuild& build) {
        build.category(310, Time, 300);
        for (const QmdsId month : {311, 312}) build.category(month, Time, 310);
    });
    // 312 is the month both cubes have and ties the lists together: 311 stands before it in the
    // control cube, 313 behind it in the member.
    joined.make("other.mdc", 100, 0, [](CubeBuild& build) {
        build.category(310, Time, 300);
        for (const QmdsId month : {312, 313}) build.category(month, Time, 310);
    });
    joined.define("cube \"310\" other.mdc");
    ReadCube cube(joined.file("joined.mdc"));
    EXPECT_THAT(childrenOf(*cube, 310), ElementsAre(311, 312, 313));
    // The first period comes from the control cube and the last from the member, so neither cube
    // alone could give both.
    EXPECT_EQ((*cube).categories.get(300)->firstPeriod(), 311u);
    EXPECT_EQ((*cube).categories.get(300)->lastPeriod, 313u);
}

// A product that moved to another group may have more than either group had of it. Whoever passes over groups because
// of what they have must know.
TEST(JoinedCube, CountsWhatMovedWhereEachMemberHasIt) {
    const platform::SettingsFolder settings;
    const JoinedCube joined;
    // In the first round both members have 112 below 110; in the second other.mdc has it below
    // 120.
    for (const QmdsId group : {110, 120}) {
        std::filesystem::remove(joined.file("other.mdc"));
        joined.make("other.mdc", 100, 0, [&](CubeBuild& build) {
            for (const QmdsId one : {110, 120}) build.category(one, Products, 100);
            build.category(112, Products, group);
            build.row({112, 300}, {QmdsValue::int32(300)});
        });
        // The definition file adds 111 to a second group. That is the same for both members, so it
        // mustn't count as a disagreement, nor may the 1 of 111 count twice in the total.
        joined.define("cube \"310\" a.mdc\ncube \"320\" other.mdc\nchildren \"120\" rollup \"111\"");
        ReadCube cube(joined.file("joined.mdc"));
        EXPECT_EQ(valueAt(*cube, {}), 321);
        EXPECT_EQ(valueAt(*cube, {112}), 320);
        // With 112 in 120 the 300 of other.mdc goes there, and 110 keeps the 1 + 20 of a.mdc. The
        // sum for 112 itself is 320 in both rounds.
        EXPECT_EQ(valueAt(*cube, {110}), group == 110 ? 321 : 21);
        EXPECT_EQ((*cube).virtualCube->categories.membersAgree(), group == 110);
    }
}

// Ids mean the same in all members.
TEST(JoinedCube, RefusesCategoriesOfTwoDimensions) {
    const platform::SettingsFolder settings;
    const JoinedCube joined;
    // 112 is a product in a.mdc and a period here. look() lets this pass, as it checks the
    // dimensions and the anchor but not the other categories, so the clash has to show when the
    // members are put together.
    joined.make("other.mdc", 100, 0, [](CubeBuild& build) { build.category(112, Time, 300); });
    joined.define("cube \"310\" a.mdc\ncube \"320\" other.mdc");
    EXPECT_EQ(joined.errorOfOpen(), Error::MemberDiffers);
}

// Whatever happens to a definition or a member, cells are right or there are none.
TEST(JoinedCube, WithstandsDamage) {
    const platform::SettingsFolder settings;
    const JoinedCube joined;
    // A fixed start, shifted by the test runner's seed, so that a failure can be repeated.
    std::mt19937 random(5 + GTEST_FLAG_GET(random_seed));
    const std::string words[] = {"cube ", "category ", "children ", "\"310\" ", "\"110\" ", "./a.mdc", "rollup ", "0 ",
                                 "\n",    "\"",        "'",         "calc=",    "level=",   "50 ",     "\\",      "//"};
    // Up to eleven words at random make mostly broken lines. The result is dropped: parsing only
    // has to come to an end without a crash.
    for (int i = 0; i < 20000; ++i) {
        std::string text;
        for (auto left = random() % 12; left > 0; --left) text += words[random() % std::size(words)];
        (void)VcdFile::parse(text, "/tmp");
    }
    std::ifstream file(joined.file("a.mdc"), std::ios::binary);
    // Read whole before the loop, so each round damages the sound file and not the one that the
    // round before left.
    const std::string bytes(std::istreambuf_iterator<char>(file), {});
    for (int i = 0; i < 60; ++i) {
        // Every third round cuts the file at a random length, which may be 0. The others keep the
        // length and flip one bit or two.
        std::string damaged = bytes.substr(0, i % 3 == 0 ? random() % bytes.size() : bytes.size());
        for (int flips = i % 3; flips > 0 && !damaged.empty(); --flips)
            damaged[random() % damaged.size()] ^= static_cast<char>(1 << random() % 8);
        std::ofstream(joined.file("a.mdc"), std::ios::binary) << damaged;
        Driver driver;
        const QmdsConnection cube = qmdsmvOpen(driver, nullptr, 1, ("Local;" + joined.file("joined.mdc")).c_str(), "",
                                               "", "", "", "", nullptr, nullptr, 0);
        // Refusing the cube is a right answer, and so is an error in the cell. What counts is that
        // a number, if there is one, is 321.
        if (cube == 0) continue;
        const QmdsId cell[] = {Sales, 110, 0};
        QmdsValue value;
        if (qmdsmvQuery(driver, cube, cell, &value) != 0 || value.state == qmds::State::Error) continue;
        EXPECT_EQ(value.asInt32(), 321) << "damaged file " << i;
    }
}

TEST(OrderMerge, KeepsEachListsOrder) {
    using Lists = std::vector<Ids>;
    // In the fifth case 5 is free and goes first. Then 1, 2 and 3 wait in a ring for one other
    // each; 2 and 3 are both held up by list 1, and 3 was seen later, so it goes next and frees 1,
    // then 2. The large id shows that order follows first sight and not the number.
    const struct {
        Lists lists;
        Ids merged;
        bool contradicted = false;
    } cases[] = {
        {{{1, 2, 3}}, {1, 2, 3}},
        {{{1, 2, 3}, {1, 9, 3}}, {1, 2, 9, 3}},
        {{{3, 4}, {1, 2, 3}}, {1, 2, 3, 4}},
        {{{1, 2}, {2, 1}}, {2, 1}, true},
        {{{1, 2, 3}, {3, 1}, {5}}, {5, 3, 1, 2}, true},
        {{{0x80000002, 2}}, {0x80000002, 2}},
        {{{}, {}}, {}},
    };
    for (const auto& c : cases) {
        OrderMerge merge;
        for (const Ids& list : c.lists) merge.add(list);
        const auto order = merge.take();
        Ids ids;
        for (const auto& item : order.items) ids.push_back(item.id);
        EXPECT_EQ(ids, c.merged);
        EXPECT_EQ(order.contradicted, c.contradicted);
    }
    OrderMerge merge;
    // 7 is hidden in the one list that has it and is left out. 8 is hidden here but open in the
    // second list, so it is given, between 1 and 2.
    merge.add(std::vector<OrderMerge::Item>{{1}, {7, true}, {8, true}});
    merge.add(std::vector<OrderMerge::Item>{{8}, {2}});
    const auto order = merge.take();
    ASSERT_EQ(order.items.size(), 3u);
    EXPECT_EQ(order.items[1].id, 8u);
}

// Members may contradict one another in every pair; this must not take for ever.
TEST(OrderMerge, TakesLongListsThatContradictOneAnother) {
    Ids ids(100000);
    std::iota(ids.begin(), ids.end(), 1);
    OrderMerge merge;
    merge.add(ids);
    // Neighbours now stand in both orders, so nearly every turn of take() has to resolve a
    // contradiction. Looking through all waiting vertices each time would take time in the square
    // of the length.
    std::ranges::reverse(ids);
    merge.add(ids);
    const auto order = merge.take();
    EXPECT_EQ(order.items.size(), ids.size());
    EXPECT_TRUE(order.contradicted);
}
