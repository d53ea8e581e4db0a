// Metadata tables: made, found to fit, and found stale after any change.
#include <gtest/gtest.h>

#include <cstring>
#include <functional>
#include <memory>

#include "dataserver/local/check/metadatatables.h"
#include "dataserver/local/files/extensions.h"
#include "dataserver/local/read/tests/readscube.h"
#include "dataserver/local/virtual/tests/splitcube.h"

namespace local::testing {
namespace {

// The callback gets nothing but the line, so the text has to be gathered outside of it. It grows
// from call to call until a test clears it.
std::string reported;

void report(const char* line) {
    reported += line;
}

TEST(MetadataTables, AreStaleAfterAnyChangeOfACategory) {
    NewPath path;
    buildReadsCube(*path, nullptr);
    const std::string name = "Local;" + *path;
    // Each call gets a driver of its own, so the answer comes from the file and not from records
    // that an earlier call left in a cache.
    const auto check = [&] {
        Driver driver;
        return qmdsmvCheckCubeMetaData(driver, name.c_str());
    };
    const auto fetch = [&] {
        Driver driver;
        reported.clear();
        EXPECT_EQ(qmdsmvFetchCubeMetaData(driver, name.c_str(), report), 0) << driver.error();
        // A new driver starts with options 0, and the fetch must hand it back that way.
        EXPECT_EQ(driver.context().options, 0u);
    };
    EXPECT_EQ(check(), 2);
    fetch();
    // Seven categories take 7 * 8 = 56 bytes in table 2 and 7 * 16 = 112 in table 3. The 88 bytes
    // are the 24 of table 4 and 16 for each of four classes in table 5. Seven bits fit into one
    // byte, so four classes need 4 bytes in table 6.
    EXPECT_EQ(
        reported.substr(0, reported.find("Dimension #2")),
        "Processing Cube " + *path +
            "\nDimension #1 - <Label not found>\nExtracted 7 Categories\nCategory lookup table size is 56\n"
            "Category extract table size is 112\nSecurity Header table size is 88\nSecurity bit maps size is 4\n\n");
    EXPECT_EQ(check(), 0);
    std::make_unique<ReadCube>(*path).reset();  // not locked any more

    using qmds::ObjectKind;
    // One change for each thing that a category's checksum covers: a text, a link, a right and the
    // record itself.
    const std::function<QmdsStatus(void*, QmdsConnection)> changes[] = {
        [](void* driver, QmdsConnection cube) {
            return qmdsmvInsertText(driver, cube, static_cast<std::uint16_t>(ObjectKind::Category), Tea, 4, "Green");
        },
        [](void* driver, QmdsConnection cube) { return qmdsmvUpdateChildList(driver, cube, Drinks, Ale, Tea, 0); },
        [](void* driver, QmdsConnection cube) {
            return qmdsmvRevokeAccess(driver, cube, Eaters, Bread, static_cast<std::uint16_t>(ObjectKind::Category));
        },
        [](void* driver, QmdsConnection cube) {
            const QmdsCategory ale{Ale, Group, Products, 0, 0, 0, 0, 0, 0};
            return qmdsmvUpdateCategory(driver, cube, &ale);
        },
    };
    // The changes pile up in the same file. Each round relies on the fetch of the round before,
    // which made the tables fit again, so a result of 2 can only come from the newest change.
    for (const auto& change : changes) {
        {
            CubeBuild build(CubeBuild::Existing{}, *path);
            build.done(change(build.driver(), build.connection()));
            build.commit();
            build.close();
        }
        EXPECT_EQ(check(), 2);
        fetch();
        EXPECT_EQ(check(), 0);
    }
}

TEST(MetadataTables, TellWhatAClassSees) {
    NewPath path;
    buildReadsCube(*path, nullptr);
    ReadCube cube(*path);
    const auto seen = [&](QmdsId dimension, QmdsId userClass) {
        auto tables = MetadataTables::make(*cube, *(*cube).dimensions.find(dimension));
        EXPECT_TRUE(tables);
        // Counts places in numbers of four bytes, not in bytes, and copies because the table is a
        // plain run of bytes.
        const auto number = [&](std::uint16_t kind, std::size_t place) {
            std::uint32_t value = 0;
            std::memcpy(&value, tables->table(kind).data() + place * sizeof value, sizeof value);
            return value;
        };
        // A class has four numbers in table 5, the third being where its bits begin. The category
        // at place i has bit i % 8 of byte i / 8 from there: place 9 would be bit 1 of the second
        // byte. Its id is at i * 2 in table 2, where each category has two numbers.
        std::vector<QmdsId> ids;
        for (std::size_t one = 0; one < (*cube).classes.size(); ++one)
            for (std::size_t i = 0; i < tables->categories() && number(5, one * 4) == userClass; ++i)
                if (tables->table(6)[number(5, one * 4 + 2) + i / 8] >> i % 8 & 1) ids.push_back(number(2, i * 2));
        return ids;
    };
    // The comparison minds the order, so the ids are expected as table 2 lists them.
    EXPECT_EQ(seen(Products, Eaters), (std::vector<QmdsId>{AllProducts, Food, Bread, Liked}));
    EXPECT_EQ(seen(Products, Drinkers), (std::vector<QmdsId>{Drinks, Tea, Ale}));
    EXPECT_EQ(seen(Years, Eaters), std::vector<QmdsId>{}) << "the whole dimension is closed";
}

// Readers may build the tree from order and depth alone, whatever else holds a category.
TEST(MetadataTables, ListEachCategoryBelowItsParent) {
    NewPath path;
    buildReadsCube(*path, [](CubeBuild& build) {
        // A further link from Drinks to Bread, which the order and depths in table 3 have to cope
        // with.
        build.done(qmdsmvInsertDrill(build.driver(), build.connection(), Drinks, Bread, 1));
    });
    ReadCube cube(*path);
    auto tables = MetadataTables::make(*cube, *(*cube).dimensions.find(Products));
    ASSERT_TRUE(tables);
    // Holds the way from the root down to the record before. A depth of 1 after depths 0, 1, 2
    // cuts it to one entry, which must be the new record's parent. The first record can only have
    // depth 0 and parent 0, and no record may lie more than one step deeper than the one before.
    std::vector<QmdsId> above;
    for (std::uint32_t i = 0; i < tables->categories(); ++i) {
        struct {
            std::uint32_t category, parent, level, depth;
        } record;
        std::memcpy(&record, tables->table(3).data() + i * sizeof record, sizeof record);
        ASSERT_LE(record.depth, above.size());
        above.resize(record.depth);
        EXPECT_EQ(record.parent, above.empty() ? 0 : above.back()) << record.category;
        EXPECT_EQ(record.level, (*cube).categories.get(record.category)->level);
        above.push_back(record.category);
    }
}

// A virtual cube shows what its members have, so they get their tables with it.
TEST(MetadataTables, OfAVirtualCubeAndItsMembers) {
    const SplitCube split(false, 100);
    const std::string member = platform::joinPath(split.folder(), "320.mdc");
    const auto check = [](const std::string& path) {
        Driver driver;
        return qmdsmvCheckCubeMetaData(driver, path.c_str());
    };
    {
        Driver driver;
        reported.clear();
        ASSERT_EQ(qmdsmvFetchCubeMetaData(driver, split.path().c_str(), report), 0) << driver.error();
    }
    EXPECT_NE(reported.find("Processing Cube " + member), reported.npos);
    EXPECT_EQ(check(split.path()), 0);
    EXPECT_EQ(check(member), 0);

    // Only the member's file changes here. The virtual cube must still count as stale, so its
    // check has to take the members into account.
    CubeBuild build(CubeBuild::Existing{}, member);
    build.done(qmdsmvInsertText(build.driver(), build.connection(),
                                static_cast<std::uint16_t>(qmds::ObjectKind::Category), 121, 4, "New"));
    build.commit();
    build.close();
    EXPECT_EQ(check(split.path()), 2);
}

TEST(MetadataTables, AreMadeAnewWhenDamaged) {
    NewPath path;
    buildReadsCube(*path, nullptr);
    const auto check = [&] {
        Driver driver;
        return qmdsmvCheckCubeMetaData(driver, (*path).c_str());
    };
    // Five bytes aren't a whole number of u32. In the long table any count or offset reads as
    // 0xffffffff, far beyond its end, so a check that went by it would leave the table.
    const std::vector<std::uint8_t> few(5, 0xff), many(5000, 0xff);
    for (std::uint16_t kind = 1; kind <= MetadataTables::Kinds; ++kind)
        for (const auto& bytes : {few, many}) {
            {
                // Besides making the first tables, this mends what the round before has damaged;
                // the check after it proves that.
                Driver driver;
                ASSERT_EQ(qmdsmvFetchCubeMetaData(driver, (*path).c_str(), nullptr), 0) << driver.error();
            }
            EXPECT_EQ(check(), 0);
            CubeBuild build(CubeBuild::Existing{}, *path);
            const ExtensionKey key{kind, 0, Products};
            // That the removal succeeds also shows that the fetch stored a table of this kind.
            ASSERT_TRUE(removeExtension(build.cube(), key));
            ASSERT_TRUE(insertExtension(build.cube(), key, bytes));
            build.commit();
            build.close();
            EXPECT_EQ(check(), 2) << kind;
        }
}

TEST(MetadataTables, LeaveALockedCubeLocked) {
    NewPath path;
    buildReadsCube(*path, nullptr);
    Driver driver;
    const auto lock = [&](std::uint8_t on) {
        // Neither 0 nor 1, so a call that doesn't fill it in is noticed.
        std::uint8_t before = 77;
        EXPECT_EQ(qmdsmvLockCube(driver, 0, (*path).c_str(), ("local;" + *path).c_str(), "", "", "", 0, on, &before),
                  0);
        return before;
    };
    // The lock call tells the state before it: 0 here as the cube was free, and 1 after the fetch,
    // which therefore kept the lock.
    EXPECT_EQ(lock(1), 0);
    EXPECT_EQ(qmdsmvFetchCubeMetaData(driver, (*path).c_str(), nullptr), 0);
    EXPECT_EQ(lock(0), 1);
    EXPECT_EQ(qmdsmvFetchCubeMetaData(driver, "/nowhere.mdc", nullptr), 2);
    EXPECT_EQ(qmdsmvCheckCubeMetaData(driver, "/nowhere.mdc"), 3);
}

}  // namespace
}  // namespace local::testing
