// A virtual cube against one cube with the same rows: nobody who reads them may see a difference.
#include <cstring>
#include <fstream>
#include <sstream>

#include "dataserver/local/engine/manycells.h"
#include "dataserver/local/virtual/tests/splitcube.h"
#include "dataserver/local/virtual/virtualcube.h"
#include "dataserver/util/configuration.h"
#include "platform/tests/settingsfolder.h"

using namespace local;
using namespace local::testing;

namespace {

using Ids = std::vector<QmdsId>;

// Picks at most one id from each of three lists. A 0 stands for leaving that list out, so the cell
// has between none and three ids, and the caller adds the measure and the ending zero.
Ids randomCell(std::mt19937& random) {
    // The length of a list sets how often it is left out: once in 9, 4 and 6 draws.
    const std::vector<Ids> choices = {
        {0, 100, 110, 120, 111, 115, 121, 127, RowsCube::Special}, {0, 200, 201, 206}, {0, 300, 310, 320, 311, 324}};
    Ids cell;
    for (const auto& ids : choices)
        if (const QmdsId id = ids[random() % ids.size()]; id != 0) cell.push_back(id);
    return cell;
}

// A failing ASSERT returns from this function alone, so the caller goes on. The tests call it
// before they open the virtual cube.
void limitOpenMembers(int most) {
    ASSERT_TRUE(qmds::iniFile().set(qmds::DataServerSection, "MaxOpenVCmembers", std::to_string(most)));
}

// Asks for each measure at 15 random cells through the driver's own calls and compares the answers
// with what the rows should give.
void checkCells(bool byMonths, int mostOpen) {
    const platform::SettingsFolder settings;
    limitOpenMembers(mostOpen);
    const SplitCube split(byMonths);
    Driver driver;
    const QmdsConnection cube =
        qmdsmvOpen(driver, nullptr, 1, ("Local;" + split.path()).c_str(), "", "", "", "", "", nullptr, nullptr, 0);
    ASSERT_NE(cube, 0) << driver.error();
    std::mt19937 random(11 + GTEST_FLAG_GET(random_seed));
    for (int i = 0; i < 15; ++i) {
        const auto cell = randomCell(random);
        for (const MeasureUnderTest& measure : split.whole.measures) {
            auto ids = cell;
            ids.push_back(measure.id);
            ids.push_back(0);
            QmdsValue value;
            ASSERT_EQ(qmdsmvQuery(driver, cube, ids.data(), &value), 0) << driver.error();
            std::string name = "rollup " + std::to_string(static_cast<int>(measure.rollup)) + " at";
            for (const QmdsId id : cell) name += " " + std::to_string(id);
            expectSame(value, split.whole.expected(measure, cell), name);
        }
    }
    // Two connections more than the limit are allowed besides the members: with a limit of 3, up
    // to 5 may be open. With 0 the number isn't checked.
    if (mostOpen != 0) {
        EXPECT_LE(driver.context().cubes.size(), static_cast<std::size_t>(mostOpen) + 2);
    }
    // Closing the virtual cube has to close its members too, or their connections would still be
    // in the context.
    EXPECT_EQ(qmdsmvClose(driver, cube), 0);
    EXPECT_TRUE(driver.context().cubes.empty());
}

}  // namespace

// Two members, one for each year, and no limit that is checked.
TEST(VirtualCube, HasTheCellsOfOneCube) {
    checkCells(false, 0);
}

// Eight monthly members with a limit of three, so cells that need more of them make the cube close
// some and open others.
TEST(VirtualCube, HasTheCellsOfOneCubeWithFewMembersOpen) {
    checkCells(true, 3);
}

namespace {

// Everything that a reader can learn of a cube's structure, as text.
std::string structureOf(CubeConnection& cube) {
    std::ostringstream all;
    void* const driver = &cube.context;
    // Writes the name, the status and, if the call succeeded, the ids in the order in which they
    // came. The order is thus part of the comparison, in contrast to the random cubes, where lists
    // are sorted first.
    const auto list = [&](const char* name, auto read) {
        QmdsId ids[100];
        std::uint16_t count = 0;
        const QmdsStatus status = read(ids, std::uint16_t{100}, &count);
        all << name << ' ' << status << ':';
        for (std::uint16_t i = 0; status == 0 && i < count; ++i) all << ' ' << ids[i];
        all << '\n';
    };
    list("levels", [&](auto... out) { return qmdsmvGetLevelList(driver, cube.number, out...); });
    list("measures", [&](auto... out) { return qmdsmvGetMeasureList(driver, cube.number, out...); });
    // Ids that the cube doesn't have are passed over without a line. One that exists in only one
    // of the two cubes still shows, as its lines are then in one text and not in the other.
    for (QmdsId id = 100; id < 330; ++id) {
        QmdsCategory category{};
        const QmdsStatus status = qmdsmvGetCategory(driver, cube.number, id, &category);
        if (status != 0) continue;
        char code[20] = "";
        EXPECT_EQ(qmdsmvGetText(driver, cube.number, id, 0, code, sizeof code), 0);
        all << id << " code " << code << " level " << category.level << " dimension " << category.dimension << " links "
            << category.children << ' ' << category.alternateChildren << ' ' << category.parents << ' '
            << category.alternateParents << '\n';
        for (const std::uint8_t main : {1, 0}) {
            list(" children", [&](QmdsId* ids, std::uint16_t capacity, std::uint16_t* count) {
                return qmdsmvGetChildren(driver, cube.number, id, ids, capacity, main, count);
            });
            list(" parents", [&](QmdsId* ids, std::uint16_t capacity, std::uint16_t* count) {
                return qmdsmvGetParents(driver, cube.number, id, ids, capacity, main, count);
            });
        }
        // The code just read must lead back to the same id. This is checked in each cube by itself
        // and isn't part of the text.
        QmdsCategory found{};
        EXPECT_EQ(qmdsmvFindCategory(driver, cube.number, category.dimension, code, &found), 0);
        EXPECT_EQ(found.id, id);
    }
    // Searches below 100, 200 and 300 in turn, and again keeps the order of the matches.
    for (const QmdsId start : {100, 200, 300}) {
        const QmdsId from[] = {start, 0};
        QmdsId match = 0;
        all << "search:";
        for (auto status = qmdsmvFindFirst(driver, cube.number, "1", 0, 1, from, 0, &match); status == 0 && match != 0;
             status = qmdsmvFindNext(driver, cube.number, &match))
            all << ' ' << match;
        all << '\n';
    }
    return all.str();
}

}  // namespace

TEST(VirtualCube, HasTheStructureOfOneCube) {
    const platform::SettingsFolder settings;
    for (const bool byMonths : {false, true}) {
        // Two of eight months, or no limit for the two years.
        limitOpenMembers(byMonths ? 2 : 0);
        const SplitCube split(byMonths, 500);
        ReadCube whole(split.wholePath()), joined(split.path());
        EXPECT_EQ(structureOf(*joined), structureOf(*whole));
    }
}

// Crosstabs take another road than single cells.
TEST(VirtualCube, HasTheCrosstabsOfOneCube) {
    const platform::SettingsFolder settings;
    limitOpenMembers(3);
    const SplitCube split(true, 4000);
    ReadCube whole(split.wholePath()), joined(split.path());
    std::vector<QmdsValue> values[2];
    // Both cubes get the same cells in the same order, 6 * 3 * 5 = 90 for each measure, so an
    // index means the same cell in both lists of answers.
    for (CubeConnection* cube : {&*whole, &*joined}) {
        ManyCells cells(*cube);
        for (const MeasureUnderTest& measure : split.whole.measures)
            for (const QmdsId product : {100, 110, 115, 121, 127, 190})
                for (const QmdsId place : {200, 201, 206})
                    for (const QmdsId time : {300, 310, 320, 311, 324}) {
                        const Ids cell{measure.id, product, place, time};
                        cells.add(cell);
                    }
        auto& answers = values[cube == &*joined];
        answers.resize(cells.size());
        ASSERT_DONE(cells.compute(answers));
    }
    std::size_t different = 0;
    // Compares bytes, not numbers: the state, the flags and the last bit of a value have to agree,
    // with no tolerance for sums made in another order.
    for (std::size_t i = 0; i < values[0].size(); ++i)
        different += std::memcmp(&values[0][i], &values[1][i], sizeof(QmdsValue)) != 0;
    EXPECT_EQ(different, 0u) << "of " << values[0].size();
}

namespace {

enum Class : QmdsId { NoFirstMonths = 1901, NoGroup };

// Runs for the whole cube, the control cube and each member. All get the two classes, but the
// control cube gets no filters and no revoked access, so the virtual cube has to take these from
// its members.
void addClasses(CubeBuild& build, bool isControl) {
    const std::uint32_t rights = qmds::RightOpen;
    for (const QmdsId id : {NoFirstMonths, NoGroup})
        build.done(qmdsmvInsertClass(build.driver(), build.connection(), id, &rights));
    if (isControl) return;
    const QmdsId months[] = {311, 321, 205, 0}, group[] = {120, 201, 0};
    build.done(qmdsmvSetUserClassFilters(build.driver(), build.connection(), NoFirstMonths, months));
    build.done(qmdsmvSetUserClassFilters(build.driver(), build.connection(), NoGroup, group));
    build.done(qmdsmvRevokeAccess(build.driver(), build.connection(), NoGroup, 115,
                                  static_cast<std::uint16_t>(qmds::ObjectKind::Category)));
}

}  // namespace

TEST(VirtualCube, ShowsClassesWhatOneCubeShows) {
    const platform::SettingsFolder settings;
    // With two members and a limit of one, going from one to the other makes room first.
    limitOpenMembers(1);
    const SplitCube split(false, 3000, addClasses);
    ReadCube whole(split.wholePath()), joined(split.path());
    // Both cubes stay open through all the rounds. The list goes from one class to another, to
    // both, to none and back to one, so anything kept from an earlier round would show.
    for (const Ids& classes : {Ids{NoFirstMonths}, Ids{NoGroup}, Ids{NoFirstMonths, NoGroup}, Ids{}, Ids{NoGroup}}) {
        for (CubeConnection* cube : {&*whole, &*joined}) useClasses(*cube, classes);
        EXPECT_EQ(structureOf(*joined), structureOf(*whole));
        // Seeded anew for each set of classes, so the same 40 cells and measures are asked every
        // time.
        std::mt19937 random(3 + GTEST_FLAG_GET(random_seed));
        for (int i = 0; i < 40; ++i) {
            Ids ids = randomCell(random);
            ids.insert(ids.begin(), split.whole.measures[random() % split.whole.measures.size()].id);
            const auto expected = cellsOf(*whole).value(ids), value = cellsOf(*joined).value(ids);
            ASSERT_TRUE(expected && value);
            std::string name = std::to_string(classes.size()) + " classes, cell";
            for (const QmdsId id : ids) name += " " + std::to_string(id);
            expectSame(*value, *expected, name);
            EXPECT_EQ(value->flags, expected->flags) << name;
        }
    }
}
