// Header files, drill targets and definition files, each step in a process of its own.
#include <gtest/gtest.h>

#include <filesystem>

#include "dataserver/local/files/extensions.h"
#include "dataserver/local/files/headerfile.h"
#include "dataserver/local/tests/testcube.h"
#include "platform/tests/settingsfolder.h"

#define QMDS_DRIVER_PREFIX qmdsmv
#include "dataserver/api/driverexports.h"

namespace local {
namespace {

using testing::inAnotherProcess;

// Owns a driver for one scope. A temporary Driver() passed to a call lives until that call has
// returned.
struct Driver {
    void* driver = qmdsmvInitial("Local");
    ~Driver() { qmdsmvFinal(driver); }
    operator void*() const { return driver; }
    std::uint32_t error() const { return qmdsmvGetError(driver, 0); }
};

// The path names a file that doesn't exist until a test creates it. Both readers take a new driver
// each time, so they see what is in the file and nothing a driver may have kept.
class HeaderFiles : public ::testing::Test {
  protected:
    platform::SettingsFolder folder;
    std::string path = folder.file("sales.mdc");

    // "source|description", or the error's number.
    std::string header() {
        const Driver driver;
        // One character more than each limit, for the closing zero.
        std::string source(4097, '?'), description(129, '?');
        if (qmdsmvGetHeader(driver, path.c_str(), source.data(), description.data()) != qmds::StatusOk)
            return std::to_string(driver.error());
        return source.c_str() + std::string("|") + description.c_str();
    }
    std::string targets() {
        const Driver driver;
        std::uint16_t length = 0;
        // The first call asks only for the length, the second fills a buffer of exactly that size.
        // The last character must be the closing zero, which is then taken off.
        if (qmdsmvGetDrillTargets(driver, path.c_str(), nullptr, &length) != qmds::StatusOk) return "failed";
        std::string text(length, '?');
        char* buffer = text.data();
        EXPECT_EQ(qmdsmvGetDrillTargets(driver, path.c_str(), &buffer, &length), qmds::StatusOk);
        EXPECT_EQ(text.back(), 0);
        text.pop_back();
        return text;
    }
};

// With a process for each step, a text can reach the next step only through the file.
TEST_F(HeaderFiles, AreMadeReadAndChangedByDifferentProcesses) {
    inAnotherProcess([&] { ASSERT_EQ(qmdsmvCreateHeader(Driver(), path.c_str(), "Oracle;db;sales", "Sales"), 0); });
    EXPECT_EQ(header(), "Oracle;db;sales|Sales");
    inAnotherProcess([&] { ASSERT_EQ(qmdsmvUpdateHeader(Driver(), path.c_str(), "Oracle;db;all", "All sales"), 0); });
    inAnotherProcess([&] { EXPECT_EQ(header(), "Oracle;db;all|All sales"); });
}

TEST_F(HeaderFiles, HoldTextsUpToTheirLimit) {
    const Driver driver;
    const std::string source(4096, 's'), description(128, 'd');
    ASSERT_EQ(qmdsmvCreateHeader(driver, path.c_str(), source.c_str(), description.c_str()), qmds::StatusOk);
    EXPECT_EQ(header(), source + "|" + description);
    // First a source of 4097 characters, then a description of 129, each with the other text at
    // its limit. The header read afterwards shows that neither refusal changed anything.
    for (const auto& [longSource, longDescription] :
         {std::pair(source + "s", description), {source, description + "d"}})
        EXPECT_EQ(qmdsmvUpdateHeader(driver, path.c_str(), longSource.c_str(), longDescription.c_str()),
                  qmds::StatusFailed);
    EXPECT_EQ(header(), source + "|" + description);
    // A file that can't be written is not left behind.
    const auto other = folder.file("other.mdc");
    EXPECT_EQ(qmdsmvCreateHeader(driver, other.c_str(), (source + "s").c_str(), ""), qmds::StatusFailed);
    EXPECT_FALSE(std::filesystem::exists(other));
}

TEST_F(HeaderFiles, TellTheStoragesError) {
    // Nothing has been created yet, so this is the number for a file that is missing.
    EXPECT_EQ(header(), "27");
    const Driver driver;
    ASSERT_EQ(qmdsmvCreateHeader(driver, path.c_str(), "Oracle;db;sales", nullptr), qmds::StatusOk);
    // Creating over an existing file fails and keeps its text. The null description reads back as
    // empty.
    EXPECT_EQ(qmdsmvCreateHeader(driver, path.c_str(), "Oracle;db;sales", nullptr), qmds::StatusFailed);
    EXPECT_EQ(header(), "Oracle;db;sales|");
    // Once packed, the file can no longer be read as a header.
    ASSERT_EQ(qmdsmvPackMDC(driver, path.c_str()), qmds::StatusOk);
    EXPECT_EQ(header(), "149");
}

TEST_F(HeaderFiles, OfCubesKeepTheirOtherTexts) {
    const testing::CubePath cube;
    path = *cube;
    {
        // The block closes the cube before the header call opens the same file.
        testing::OpenedCube opened(path);
        ASSERT_TRUE(opened->texts.set(CubeObject, TextKind::Password, "0A0B"));
        ASSERT_TRUE(opened->texts.set(CubeObject, TextKind::Database, "Local;elsewhere"));
        opened.commit();
    }
    ASSERT_EQ(qmdsmvUpdateHeader(Driver(), path.c_str(), "Local;here", "Sales"), qmds::StatusOk);
    EXPECT_EQ(header(), "Local;here|Sales");
    testing::OpenedCube opened(path);
    EXPECT_EQ(opened->texts.get(CubeObject, TextKind::Password), "0A0B");
    // The flags cover the password and source set above and the description that the update added.
    // The password text itself is untouched.
    EXPECT_EQ(opened->main.content & Content::TextsOfCube, qmds::textFlag(2) | qmds::textFlag(8) | qmds::textFlag(11));
}

TEST_F(HeaderFiles, CarryDrillTargets) {
    const Driver driver;
    const auto update = [&](const std::string& file, std::string_view text) {
        // The text goes with its length and needs no closing zero.
        return qmdsmvUpdateDrillTargets(driver, file.c_str(), text.data(), static_cast<std::uint16_t>(text.size()));
    };
    ASSERT_EQ(qmdsmvCreateHeader(driver, path.c_str(), "Oracle;db;sales", "Sales"), qmds::StatusOk);
    EXPECT_EQ(targets(), "");
    EXPECT_EQ(update(path, "report one\treport two"), qmds::StatusOk);
    EXPECT_EQ(targets(), "report one\treport two");
    // A header update replaces only the source and description, so the targets survive it.
    EXPECT_EQ(qmdsmvUpdateHeader(driver, path.c_str(), "Oracle;db;all", "All"), qmds::StatusOk);
    EXPECT_EQ(targets(), "report one\treport two");
    // The length still fits 16 bits, but together with the other two texts the record passes 65535
    // bytes. The old targets must remain.
    EXPECT_EQ(update(path, std::string(65535, 'x')), qmds::StatusFailed);
    EXPECT_EQ(targets(), "report one\treport two");
    // An empty text removes the targets and leaves the header alone.
    EXPECT_EQ(update(path, ""), qmds::StatusOk);
    EXPECT_EQ(targets(), "");
    EXPECT_EQ(header(), "Oracle;db;all|All");

    // The file of a local cube, however its type is written.
    for (const auto* source : {"Local;x", "lOCAL;x"}) {
        ASSERT_EQ(qmdsmvUpdateHeader(driver, path.c_str(), source, "All"), qmds::StatusOk);
        EXPECT_EQ(update(path, "report"), qmds::StatusNotSupported);
        EXPECT_EQ(targets(), "");
    }
    const auto upper = folder.file("SALES.MDC");
    std::filesystem::copy(path, upper);
    // The copy still has a local source, yet the result is a failure and not "not supported",
    // because the path is checked first.
    EXPECT_EQ(update(upper, "report"), qmds::StatusFailed);
    EXPECT_EQ(driver.error(), 301u);
}

TEST(DefinitionFiles, HoldALineForEachCube) {
    const platform::SettingsFolder folder;
    const auto path = folder.file("all.vcd");
    const Driver driver;
    const auto insert = [&](const char* cube, const char* options) {
        return qmdsmvInsertCubeRecordToVCD(driver, cube, options);
    };
    // No definition file is open yet.
    EXPECT_EQ(insert("early.mdc", ""), qmds::StatusFailed);
    EXPECT_EQ(driver.error(), 20u);
    // The folder "none" doesn't exist, so the file can't be opened.
    EXPECT_EQ(qmdsmvCreateVCD(driver, folder.file("none/all.vcd").c_str()), qmds::StatusFailed);
    ASSERT_EQ(qmdsmvCreateVCD(driver, path.c_str()), qmds::StatusOk);
    EXPECT_EQ(insert("/cubes/north.mdc", "sum"), qmds::StatusOk);
    EXPECT_EQ(insert("south.mdc", ""), qmds::StatusOk);
    // A quote or a line break in the cube's path would end it early, and a line break in the
    // options would start a second cube line. None of the three may leave a trace in the file.
    for (const auto& [cube, options] : {std::pair("a\"b.mdc", ""), {"a\nb.mdc", ""}, {"a.mdc", "x\ncube \"b\" "}})
        EXPECT_EQ(insert(cube, options), qmds::StatusFailed);
    EXPECT_EQ(qmdsmvCloseVCD(driver), qmds::StatusOk);
    // Closing again does no harm, but a line can't be added after it.
    EXPECT_EQ(qmdsmvCloseVCD(driver), qmds::StatusOk);
    EXPECT_EQ(insert("late.mdc", ""), qmds::StatusFailed);
    // With empty options the blank after the closing quote stays.
    EXPECT_EQ(*platform::readFile(path), "cube \"/cubes/north.mdc\" sum\ncube \"south.mdc\" \n");
}

TEST(Extensions, KeepTheirBytes) {
    const testing::CubePath path;
    // The keys differ only in the order of kind and subKind, so a mix-up of the two would find the
    // wrong record.
    const ExtensionKey key{1, 2, 3}, other{2, 1, 3};
    // 100,000 bytes are more than a 16-bit length can hold.
    const std::vector<std::uint8_t> bytes(100'000, 7), fewer{1, 2, 3};
    {
        testing::OpenedCube cube(*path);
        ASSERT_TRUE(insertExtension(*cube, key, bytes));
        // A refused insert must not replace the bytes, which the reads after reopening confirm.
        EXPECT_EQ(testing::errorOf(insertExtension(*cube, key, fewer)), Error::AlreadyPresent);
        EXPECT_EQ(testing::errorOf(readExtension(*cube, other)), Error::NotFound);
        cube.commit();
    }
    testing::OpenedCube cube(*path);
    EXPECT_EQ(extensionLength(*cube, key), 100'000u);
    EXPECT_EQ(readExtension(*cube, key), bytes);
    // The update shrinks the record from 100,000 bytes to 3, and the read must give no old bytes
    // after them.
    ASSERT_TRUE(updateExtension(*cube, key, fewer));
    EXPECT_EQ(readExtension(*cube, key), fewer);
    ASSERT_TRUE(removeExtension(*cube, key));
    EXPECT_EQ(testing::errorOf(extensionLength(*cube, key)), Error::NotFound);
}

}  // namespace
}  // namespace local
