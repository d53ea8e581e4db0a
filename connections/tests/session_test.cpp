// Connections as people use them: asked from servers, kept under names, written into pointer files.
#include "connections/session.h"

#include <gmock/gmock.h>
#include <sys/resource.h>

#include <csignal>
#include <filesystem>

#include "connections/named.h"
#include "connections/pointer.h"
#include "dataserver/api/qmds.h"
#include "dataserver/api/tests/salescube.h"
#include "platform/paths/paths.h"
#include "platform/settings/settings.h"
#include "platform/tests/settingsfolder.h"

namespace connections {
namespace {

using enum Field;
using testing::ElementsAre;
using testing::HasSubstr;

// Enters two drivers before a session starts: for QMDSRemote the test driver that lies beside the
// program, and for Essbase a library that doesn't exist, so that its calls fail. The session is
// optional because it must not start before these entries are written.
class Sessions : public testing::Test {
  protected:
    Sessions() {
        const std::string driver = platform::joinPath(platform::programDirectory(), "libtestdriver_rm.so");
        EXPECT_TRUE(platform::IniFile("mirvane.ini").set("Quellmark Server - QMDSRemote", "Library", driver));
        EXPECT_TRUE(platform::IniFile("mirvane.ini").set("Quellmark Server - Essbase", "Library", "/nowhere.so"));
        session.emplace();
        EXPECT_EQ(session->failure(), "");
    }
    static std::vector<std::string> texts(const std::vector<Connection>& all) {
        std::vector<std::string> result;
        for (const Connection& each : all) result.push_back(each.text());
        return result;
    }

    // Stands before the session, so it is destroyed after it and outlives the data server's work.
    platform::SettingsFolder settings;
    std::optional<Session> session;
};

TEST_F(Sessions, ListAndTestWhatServersHave) {
    EXPECT_EQ(session->types().front(), "QMDSRemote");
    const auto cubes = session->cubes(parse("QMDSRemote;[fe80::1]:9000;"));
    ASSERT_TRUE(cubes);
    // The test driver puts the address it was asked with into the cube's name, which shows that
    // brackets and port reach it.
    EXPECT_THAT(texts(*cubes), ElementsAre("QMDSRemote;[fe80::1]:9000;cube of [fe80::1]:9000"));
    const auto silent = session->cubes(parse("Essbase;host;;"));
    ASSERT_FALSE(silent);
    EXPECT_NE(silent.error().text, "");

    const std::string sales = settings.file("sales.mdc");
    salescube::build(qmdsInitial(), sales);
    EXPECT_TRUE(session->test(parse(sales)).answers);
    const Tested missing = session->test(parse(settings.file("gone.mdc")));
    EXPECT_FALSE(missing.answers);
    EXPECT_THAT(missing.text, HasSubstr("failed"));
    // Has neither server nor cube, so test answers without opening anything.
    EXPECT_EQ(session->test(Connection("QMDSRemote")).text, "Name a server or file first.");
    const auto levels = session->levels(parse(sales));
    ASSERT_TRUE(levels);
    EXPECT_THAT(*levels, testing::Not(testing::IsEmpty()));
}

TEST_F(Sessions, KeepNamedConnections) {
    Connection office = parse("QMDSRemote;[fe80::1]:9000;;120");
    office.name = "Head office";
    Connection shop = parse("Essbase;host;;");
    shop.name = "Shop = ours";
    ASSERT_TRUE(changeNamed({}, {office}));
    // `before` is empty although the settings already hold the office, as for a program that has
    // never seen it. The office must stay.
    ASSERT_TRUE(changeNamed({}, {shop})) << "another program";
    EXPECT_THAT(namedConnections(), ElementsAre(office, shop));
    Connection renamed = office;
    renamed.name = "HEAD OFFICE";
    // The names differ only in case, so this has to replace the one entry and not add a second.
    ASSERT_TRUE(changeNamed({office}, {renamed}));
    EXPECT_THAT(namedConnections(), ElementsAre(renamed, shop));
    ASSERT_TRUE(changeNamed({renamed, shop}, {shop}));
    EXPECT_THAT(namedConnections(), ElementsAre(shop));
}

TEST_F(Sessions, WritePointersThatStayWhole) {
    const std::string path = settings.file("pointer.mdc");
    Connection sales = parse("QMDSRemote;[fe80::1]:9000;demo");
    sales.name = "Our sales";
    ASSERT_TRUE(savePointer(path, sales, R"("/reports/a.qmx","Detail")"));
    auto read = readPointer(path);
    ASSERT_TRUE(read) << read.error().text;
    // The name is part of the comparison, so this also shows that it came back as the file's
    // description.
    EXPECT_EQ(read->connection, sales);
    EXPECT_EQ(read->drillTargets, R"("/reports/a.qmx","Detail")");
    EXPECT_TRUE(session->test(parse(path)).answers) << "who opens the file gets the cube behind it";

    // As on a full disk.
    const std::string before = platform::readFile(path).value();
    // Writing beyond the size limit raises this signal, which by default ends the process.
    // Ignored, it lets the write fail with an error that savePointer can return.
    std::signal(SIGXFSZ, SIG_IGN);
    rlimit usual{};
    getrlimit(RLIMIT_FSIZE, &usual);
    // Files may now grow to 100 bytes only. The hard limit keeps its value, since a process
    // without privileges couldn't raise it again.
    const rlimit none{100, usual.rlim_max};
    setrlimit(RLIMIT_FSIZE, &none);
    const auto written = savePointer(path, parse("QMDSRemote;other;Sales"));
    // The limit holds for the whole process, so it goes before anything else is checked.
    setrlimit(RLIMIT_FSIZE, &usual);
    EXPECT_FALSE(written);
    EXPECT_EQ(platform::readFile(path).value(), before);

    const std::string cube = settings.file("sales.mdc");
    salescube::build(qmdsInitial(), cube);
    const std::string figures = platform::readFile(cube).value();
    // readPointer finds a plain cube at the path, and savePointer stops before it makes anything.
    // The comparison of the bytes below proves that the cube was left alone.
    EXPECT_FALSE(savePointer(cube, sales)) << "a cube is never replaced";
    EXPECT_EQ(platform::readFile(cube).value(), figures);
    // The other direction: here the target is the cube file. This is refused by the first check,
    // before the pointer already at the path is even read.
    const auto local = savePointer(path, parse(cube));
    ASSERT_FALSE(local);
    EXPECT_EQ(local.error().number, NoPointerToFile);
}

}  // namespace
}  // namespace connections
