// Connections that the user or the server ends, and the strings that name them.
#include "client/cube/tests/cubefixture.h"
#include "client/cube/tests/randomcube.h"
#include "client/cube/tests/scriptedhost.h"
#include "platform/loader/loader.h"
#include "platform/paths/paths.h"
#include "platform/settings/settings.h"

namespace cube {
namespace {

using testing::ElementsAre;
using testing::StartsWith;

TEST(Connections, GoOnAfterEscape) {
    platform::SettingsFolder settings;
    DataServer server;
    ScriptedHost host;
    const std::string path = settings.file("random.mdc");
    RandomCube(server.client(), path, 1);
    const Cube cube(server, {.source = path, .host = &host});
    const auto all = support::SetQuery::subtree(RandomCube::AllProducts);
    const std::size_t count = cube.run(all).ids.size();
    EXPECT_GT(count, 100u);
    host.escapeAfter = 3;
    try {
        cube.run(all);
        ADD_FAILURE() << "nobody asked the user";
    } catch (const CubeError& error) {
        EXPECT_EQ(error.cause, Cause::Cancelled);
    }
    EXPECT_EQ(cube.run(all).ids.size(), count);
}

TEST(Connections, TellOnceThatTheServerIsGone) {
    platform::SettingsFolder settings;
    const std::string driver = platform::joinPath(platform::programDirectory(), "libtestdriver_rm.so");
    ASSERT_TRUE(platform::IniFile("mirvane.ini").set("Quellmark Server - QMDSRemote", "Library", driver));
    DataServer server;
    ScriptedHost host;
    const Cube cube(server, {.source = "QMDSRemote;demo", .host = &host, .findMissing = false});
    const Category root = cube.dimension("Products").root();
    EXPECT_EQ(root.children().size(), 3u);

    const auto breakNow = platform::Library::open(driver)->symbol<void(std::uint16_t)>("qmdsrmTestBreak");
    constexpr std::uint16_t sessionEnded = 2053;
    breakNow(sessionEnded);
    for (int i = 0; i < 3; ++i) EXPECT_THROW(cube.run(support::SetQuery::children(root.id())), CubeError);
    EXPECT_THROW(root.children().front().label(), CubeError);
    EXPECT_THAT(host.said, ElementsAre(StartsWith("lost ")));
    breakNow(0);
}

TEST(Sources, AreTakenApartAndWrittenAgain) {
    platform::SettingsFolder settings;
    ASSERT_TRUE(platform::SettingsTree(platform::SettingsRoot::User)
                    .write("Software/Mirvane/Quellmark/Quellmark Data Server/Servers", "Head office",
                           std::string("QMDSRemote;8010;hq;Sales")));
    const struct {
        const char *text, *server, *cube, *timeOut, *key, *format, *withPort;
    } cases[] = {
        {"/cubes/sales.mdc", "", "", "", "sales", "/cubes/sales.mdc", "/cubes/sales.mdc"},
        {"Local;/cubes/sales.mdc", "", "", "", "sales", "Local;/cubes/sales.mdc", "Local;/cubes/sales.mdc"},
        {"qmdsremote;host;Sales", "host", "Sales", "", "Sales", "qmdsremote;host;Sales", "qmdsremote;host;Sales"},
        {"QMDSRemote;8010;host;Sales;60", "host:8010", "Sales", "60", "Sales", "QMDSRemote;host:8010;Sales;60",
         "QMDSRemote;8010;host;Sales;60"},
        {"QMDSRemote;[a;b:1]c:8010;Sales", "[a;b:1]c:8010", "Sales", "", "Sales", "QMDSRemote;[a;b:1]c:8010;Sales",
         "QMDSRemote;8010;[a;b:1]c;Sales"},
        {"Tributary;server;ledger;more", "server", "ledger", "", "ledger", "Tributary;server;ledger",
         "Tributary;server;ledger"},
        {"Head office", "hq:8010", "Sales", "", "Sales", "QMDSRemote;hq:8010;Sales", "QMDSRemote;8010;hq;Sales"},
        {"Branch", "", "", "", "Branch", "Branch", "Branch"},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.text);
        const Source source(each.text);
        EXPECT_EQ(source.server(), each.server);
        EXPECT_EQ(source.cubeName(), each.cube);
        EXPECT_EQ(source.timeOut(), each.timeOut);
        EXPECT_EQ(source.key(), each.key);
        EXPECT_EQ(source.format(), each.format);
        EXPECT_EQ(source.formatWithPort(), each.withPort);
    }
    Source named("QMDSRemote;host");
    named.setCubeName("Sales");
    EXPECT_EQ(named.format(), "QMDSRemote;host;Sales");
}

}  // namespace
}  // namespace cube
