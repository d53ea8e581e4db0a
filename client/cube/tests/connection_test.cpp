// Connections that the user or the server ends, and the strings that name them.
#include "client/cube/opening.h"
#include "client/cube/tests/cubefixture.h"
#include "client/cube/tests/randomcube.h"
#include "client/cube/tests/scriptedhost.h"
#include "platform/loader/loader.h"
#include "platform/paths/paths.h"
#include "platform/settings/settings.h"
#include "platform/stream/stream.h"

namespace cube {
namespace {

using Ids = std::vector<QmdsId>;
using testing::ElementsAre;
using testing::StartsWith;

TEST(Connections, GoOnAfterEscape) {
    platform::SettingsFolder settings;
    DataServer server;
    ScriptedHost host;
    const std::string path = settings.file("random.mdc");
    RandomCube(server.client(), path, 1);
    // The cube is opened and counted before the script asks for an escape, so that the count is
    // complete and only the second run breaks off.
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
    // The server must refuse this id with an error of its own. A cancellation that stuck to the
    // connection would turn up here as Cancelled.
    constexpr QmdsId noSuchMeasure = 999'999;
    try {
        cube.displayCurrency(noSuchMeasure);
        ADD_FAILURE() << "it was refused";
    } catch (const CubeError& error) {
        EXPECT_EQ(error.cause, Cause::ServerFailed) << "the user ended the query, not this";
    }
    EXPECT_EQ(cube.run(all).ids.size(), count);
}

TEST(Connections, TakeWhatTheyKnowOfAServersHeader) {
    // An entry is a key token, the key, a value token, the value and an end token. The unknown key
    // stands in the middle, so DrillThruAllowed is found only if the reader passes over a value it
    // has no use for.
    enum Token : unsigned { KeyFollows = 1, ValueFollows = 2, EntryEnds = 3 };
    platform::StreamWriter header(2, 2);
    const auto tell = [&](const char* key, std::uint32_t value) {
        header.putToken(KeyFollows);
        header.putString(key);
        header.putToken(ValueFollows);
        header.putUnsigned(value);
        header.putToken(EntryEnds);
    };
    tell("SaveasMDC", 1);
    tell("OnlyNewerClientsKnowThis", 7);
    tell("DrillThruAllowed", 1);
    header.close();
    const Abilities abilities = readAbilities(header.bytes().data(), false);
    EXPECT_TRUE(abilities.savesAsCube);
    EXPECT_TRUE(abilities.drillsThrough);
}

// A cube that another driver reaches over the network, so to speak.
class RemoteCube : public testing::Test {
  protected:
    // gtest builds the members before SetUp, so driver has its value here. The entry must be there
    // before a source with the QMDSRemote prefix is opened.
    void SetUp() override {
        ASSERT_TRUE(platform::IniFile("mirvane.ini").set("Quellmark Server - QMDSRemote", "Library", driver));
    }
    OpenRequest request(const std::string& name) {
        return {.source = "QMDSRemote;" + name, .host = &host, .findMissing = false};
    }

    const std::string driver = platform::joinPath(platform::programDirectory(), "libtestdriver_rm.so");
    platform::SettingsFolder settings;
    DataServer server;
    ScriptedHost host;
};

// More than the data server's lists and records can count.
TEST_F(RemoteCube, ListsAHundredThousandChildren) {
    const Cube cube(server, request("wide"));
    // Tea's first parent has the long list as its third child.
    const Categories all = cube.find(cube.dimension("Products"), "Tea").parents().front().children()[2].children();
    ASSERT_EQ(all.size(), 100'000u);
    EXPECT_EQ(all[99'999].id(), 100'999u);
}

TEST_F(RemoteCube, TellsOnceThatTheServerIsGone) {
    const Cube cube(server, request("demo"));
    const Category root = cube.dimension("Products").root();
    EXPECT_EQ(root.children().size(), 3u);

    // 99 is an id without a category. Its row stays empty rather than falling out, so 14 is still
    // found at index 4.
    const Ids all = {11, 12, 13, 99, 14};
    const CategoryRows rows = cube.read(all, {.texts = {Text::Label, Text::Description}, .records = true});
    EXPECT_EQ(rows.texts[0][1], "Tea");
    EXPECT_EQ(rows.texts[0][3], "") << "there is none";
    EXPECT_EQ(rows.texts[1][2], "");
    EXPECT_EQ(rows.records[4].id, 14u);

    // The switch takes no connection: the status it sets holds for the driver as a whole, so the
    // last line has to set it back to 0.
    const auto breakNow = platform::Library::open(driver)->symbol<void(std::uint16_t)>("qmdsrmTestBreak");
    constexpr std::uint16_t sessionEnded = 2053;
    breakNow(sessionEnded);
    for (int i = 0; i < 3; ++i) EXPECT_THROW(cube.run(support::SetQuery::children(root.id())), CubeError);
    // Format wasn't among the texts read above, so no earlier answer can stand in. Four calls fail
    // in all, yet the host hears of it once.
    EXPECT_THROW(root.text(Text::Format), CubeError);
    EXPECT_THAT(host.said, ElementsAre(StartsWith("lost ")));
    breakNow(0);
}

TEST(Sources, AreTakenApartAndWrittenAgain) {
    platform::SettingsFolder settings;
    ASSERT_TRUE(platform::SettingsTree(platform::SettingsRoot::User)
                    .write("Software/Mirvane/Quellmark/Quellmark Data Server/Servers", "Head office",
                           std::string("QMDSRemote;8010;hq;Sales")));
    // format() joins a port to its server, as in host:8010, while formatWithPort() gives it a
    // field of its own before the server. Brackets shield what they enclose: in [a;b:1]c:8010
    // neither the semicolon nor the first colon divides, and the port is 8010. Head office is
    // found in the user's server list and turns into the source it stands for; Branch isn't listed
    // and stays plain text with only a key.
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

TEST(Sources, StayTheSameWhenTheyAreWrittenAndReadAgain) {
    platform::SettingsFolder settings;
    constexpr const char* pieces[] = {";", "[", "]", ":", "QMDSRemote;", "Assayer;", "80", "host"};
    std::mt19937 random(1);
    for (int i = 0; i < 5000; ++i) {
        std::string text;
        // From 0 to 8 pieces, so the empty text can come up too. The fixed seed gives the same
        // texts on each run and platform, as mt19937 is used without a distribution.
        for (std::size_t count = random() % 9; count > 0; --count) text += pieces[random() % std::size(pieces)];
        const Source source(text);
        SCOPED_TRACE(text);
        const std::string written = source.format();
        // The comparison is with the written form, not with text, since writing may rearrange:
        // QMDSRemote;8010;host;Sales comes back as QMDSRemote;host:8010;Sales.
        ASSERT_EQ(Source(written).format(), written);
        ASSERT_EQ(Source(written).cubeName(), source.cubeName());
        ASSERT_EQ(Source(source.formatWithPort()).server(), source.server());
    }
}

}  // namespace
}  // namespace cube
