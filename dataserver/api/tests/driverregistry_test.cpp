/*
 * Loads small test libraries through a DriverRegistry and checks which operation slots they fill,
 * which libraries are refused and which source types share a driver. loadDefault points the
 * Dimvault setting at a library before it asks the registry, so the setting must come first. Two
 * helpers then look past the registry's own answer, one into the driver's tables and one into the
 * memory map of the process.
 */
#include "dataserver/api/driverregistry.h"

#include <cstring>

#include <gtest/gtest.h>

#include "dataserver/api/tests/apifixture.h"

using namespace qmds;
using namespace qmds::api;

namespace {

// Which operations of a table are empty.
std::vector<std::string> missing(const void* table, std::span<const DriverOperation> operations) {
    // The table is read as a plain row of pointers, so operation i must lie at i * sizeof address:
    // with 8-byte pointers the third starts at byte 16. The names keep the table's order, which
    // the expected lists rely on.
    std::vector<std::string> names;
    for (std::size_t i = 0; i < operations.size(); ++i) {
        void* address = nullptr;
        std::memcpy(&address, static_cast<const char*>(table) + i * sizeof address, sizeof address);
        if (address == nullptr) names.emplace_back(operations[i].name);
    }
    return names;
}

bool isMapped(const std::string& library) {
    // If the map can't be read the answer is false, the same as for a library that isn't loaded.
    const auto maps = platform::readFile("/proc/self/maps");
    return maps && maps->find(library) != maps->npos;
}

class DriverRegistryTest : public ApiTest {
  protected:
    platform::Result<Driver*, Error> loadDefault(const std::string& library) {
        setting("Quellmark Server - Dimvault", "Library", driverPath(library));
        return drivers.loadDefault();
    }
    DriverRegistry drivers;
};

TEST_F(DriverRegistryTest, BindEveryOperationByItsName) {
    const auto driver = loadDefault("whole");
    ASSERT_TRUE(driver);
    EXPECT_EQ(missing(&(*driver)->query, queryOperations), std::vector<std::string>{"Reserved"});
    EXPECT_EQ(missing(&(*driver)->update, updateOperations), std::vector<std::string>{});
}

TEST_F(DriverRegistryTest, RefuseOnesThatLackAnOperationAndUnloadThem) {
    const std::pair<const char*, Error> cases[] = {
        {"noclose", Error::DriverUnusable}, {"nocommit", Error::DriverUnusable}, {"noversion", Error::NotSupported}};
    for (const auto& [library, error] : cases) {
        const auto driver = loadDefault(library);
        ASSERT_FALSE(driver) << library;
        EXPECT_EQ(driver.error(), error) << library;
        // The error alone would not show that the library was let go again.
        EXPECT_FALSE(isMapped(driverPath(library))) << library;
        EXPECT_EQ(drivers.defaultDriver(), nullptr);
    }
}

TEST_F(DriverRegistryTest, HaveTheSearchWholeOrNotAtAll) {
    const auto driver = loadDefault("nofindnext");
    ASSERT_TRUE(driver);
    // The load still succeeds, but the search operations come out empty together.
    EXPECT_EQ(missing(&(*driver)->query, queryOperations),
              (std::vector<std::string>{"FindFirst", "FindNext", "FindPathOfLastMatch", "Reserved"}));
}

TEST_F(DriverRegistryTest, ServeDatabasesByTheLocalDriver) {
    const auto local = loadDefault("mv");
    ASSERT_TRUE(local);
    EXPECT_EQ(*drivers.load("ODBC;sales"), *local);
    setting("Quellmark Server - Testcubes", "Library", driverPath("te"));
    const auto own = drivers.load("Testcubes;demo");
    ASSERT_TRUE(own);
    EXPECT_NE(*own, *local);
    // Same pointer again: neither the case of the type nor the text after the semicolon matters.
    EXPECT_EQ(*drivers.load("TESTCUBES;other"), *own);
    EXPECT_EQ(drivers.load("Qor;server").error(), Error::LibraryNotLoadable);
}

}  // namespace
