// Metadata tables: made, found to fit, and found stale after any change.
#include <gtest/gtest.h>

#include <functional>
#include <memory>

#include "dataserver/local/files/extensions.h"
#include "dataserver/local/read/tests/readscube.h"

namespace local::testing {
namespace {

std::string reported;

void report(const char* line) {
    reported += line;
}

TEST(MetadataTables, AreStaleAfterAnyChangeOfACategory) {
    NewPath path;
    buildReadsCube(*path, nullptr);
    const std::string name = "Local;" + *path;
    const auto check = [&] {
        Driver driver;
        return qmdsmvCheckCubeMetaData(driver, name.c_str());
    };
    const auto fetch = [&] {
        Driver driver;
        reported.clear();
        EXPECT_EQ(qmdsmvFetchCubeMetaData(driver, name.c_str(), report), 0) << driver.error();
        EXPECT_EQ(driver.context().options, 0u);
    };
    EXPECT_EQ(check(), 2);
    fetch();
    EXPECT_EQ(
        reported.substr(0, reported.find("Dimension #2")),
        "Processing Cube " + *path +
            "\nDimension #1 - <Label not found>\nExtracted 7 Categories\nCategory lookup table size is 56\n"
            "Category extract table size is 112\nSecurity Header table size is 88\nSecurity bit maps size is 4\n\n");
    EXPECT_EQ(check(), 0);
    std::make_unique<ReadCube>(*path).reset();  // not locked any more

    using qmds::ObjectKind;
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

TEST(MetadataTables, LeaveALockedCubeLocked) {
    NewPath path;
    buildReadsCube(*path, nullptr);
    Driver driver;
    const auto lock = [&](std::uint8_t on) {
        std::uint8_t before = 77;
        EXPECT_EQ(qmdsmvLockCube(driver, 0, (*path).c_str(), ("local;" + *path).c_str(), "", "", "", 0, on, &before),
                  0);
        return before;
    };
    EXPECT_EQ(lock(1), 0);
    EXPECT_EQ(qmdsmvFetchCubeMetaData(driver, (*path).c_str(), nullptr), 0);
    EXPECT_EQ(lock(0), 1);
    EXPECT_EQ(qmdsmvFetchCubeMetaData(driver, "/nowhere.mdc", nullptr), 2);
    EXPECT_EQ(qmdsmvCheckCubeMetaData(driver, "/nowhere.mdc"), 3);
}

}  // namespace
}  // namespace local::testing
