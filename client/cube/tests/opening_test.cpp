// Cubes that aren't simply there: what the host is told and asked, and what becomes of its answer.
#include <fcntl.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <functional>
#include <thread>

#include "client/cube/tests/cubefixture.h"
#include "client/cube/tests/scriptedhost.h"
#include "platform/cipher/cipher.h"
#include "platform/directory/directory.h"
#include "platform/directory/directoryfile.h"
#include "platform/paths/paths.h"

namespace cube {
namespace {

using namespace salescube;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;

// Opens cubes under awkward conditions and compares two things: how the open ends, as a title or a
// numbered cause, and what the host was told or asked on the way. Opening supplies the scripted
// host and the helper that turns both outcomes into a string. Parts adds a subcube extracted from
// the original, whose creation stamp decides whether opening the part refreshes it.
// PartsOfJoinedCubes repeats this with an original made of one file for each year, where a part
// has files of its own to replace and clean up. Stamps have to be set before a part is extracted,
// since later ones are compared with it.
class Opening : public CubeTest {
  protected:
    // How the open ends: the cube's title, or the cause of its failure.
    std::string open(OpenRequest request) {
        request.host = &host;
        // What was said before is dropped, so that a test's expectation covers just the latest
        // open. Answers and choices stay, because tests set them beforehand.
        host.said.clear();
        try {
            // The cube is a temporary and is gone when this returns, so the next step of a test
            // can alter or replace its file.
            return Cube(server, request).title();
        } catch (const CubeError& error) {
            EXPECT_STRNE(error.what(), "");
            return "cause " + std::to_string(static_cast<int>(error.cause));
        }
    }
    static void setStatus(QmdsConnection cube, std::uint16_t state, std::uint32_t stamp) {
        // The record starts out as zeros and is written as a whole, so the fields not set here
        // become zero in the cube.
        QmdsCubeStatus status{};
        status.state = state;
        status.creationStamp = stamp;
        EXPECT_EQ(qmdsSetStatus(cube, &status), qmds::StatusOk);
    }

    ScriptedHost host;
};

TEST_F(Opening, FindsMovedCubesWithAndWithoutTheUser) {
    const std::string folder = settings.file("moved"), moved = folder + "/sales.mdc";
    std::filesystem::create_directory(folder);
    std::filesystem::rename(path, moved);
    // A file of the same name in one of the folders is taken without a word to the user.
    EXPECT_EQ(open({.source = path, .folders = {folder}}), "Sales cube");
    EXPECT_THAT(host.said, ElementsAre());

    // The host hands out its choice once and is left with an empty one. The first open therefore
    // gets the moved file, and the second gets an empty answer, which counts as giving up.
    host.choice = moved;
    EXPECT_EQ(open({.source = path}), "Sales cube");
    EXPECT_THAT(host.said, ElementsAre("tell Cannot open the cube", "choose " + path));
    EXPECT_EQ(open({.source = path}), "cause 2") << "he gives up";
    // Cause 4 is a cube that wasn't found and for which nobody could be asked, or was to be asked.
    // An empty request ends with cause 2 even now, when nobody is there.
    host.isThere = false;
    EXPECT_EQ(open({.source = path}), "cause 4");
    EXPECT_EQ(open({.source = path, .findMissing = false}), "cause 4");
    EXPECT_EQ(open({}), "cause 2");

    // A stored source takes precedence over the plain one. The second line shows that it isn't
    // just a fallback: the plain source exists there, and the open fails all the same.
    EXPECT_EQ(open({.source = path, .storedSource = moved}), "Sales cube");
    EXPECT_EQ(open({.source = moved, .storedSource = path}), "cause 4");
}

TEST_F(Opening, UnpacksAndTellsIt) {
    ASSERT_EQ(qmdsPackMDC(path.c_str()), qmds::StatusOk);
    EXPECT_EQ(open({.source = path}), "Sales cube");
    EXPECT_THAT(host.said, ElementsAre("busy Unpacking datacube: " + path, "busy "));
    // The first open left the file unpacked, so the second has nothing to announce. The empty busy
    // text above is what ends the message.
    EXPECT_EQ(open({.source = path}), "Sales cube");
    EXPECT_THAT(host.said, ElementsAre());
}

TEST_F(Opening, OffersAnotherCubeForADamagedOne) {
    const std::string damaged = settings.file("damaged.mdc");
    std::ofstream(damaged) << std::string(5000, 'x');
    host.choice = path;
    EXPECT_EQ(open({.source = damaged}), "Sales cube");
    EXPECT_THAT(host.said, ElementsAre(StartsWith("tell Can't open " + damaged + ": \"" + damaged + "\" is not a cube"),
                                       "choose " + damaged));
    // The choice was used up by the open before, but with nobody there it wouldn't be asked for
    // anyway.
    host.isThere = false;
    EXPECT_EQ(open({.source = damaged}), "cause 4");
}

TEST_F(Opening, LooksAtTheCubesState) {
    alter([](QmdsConnection cube) { setStatus(cube, 3, 1); });
    EXPECT_EQ(open({.source = path}), "Sales cube");
    EXPECT_THAT(host.said, ElementsAre(HasSubstr("warnings")));
    // In state 3 the user decides: Yes opens the cube, No is cause 2. With nobody to ask it opens
    // as if the answer were Yes. States 4 and 5 leave no choice and end with cause 11.
    host.answer = CubeHost::Answer::No;
    EXPECT_EQ(open({.source = path}), "cause 2");
    host.isThere = false;
    EXPECT_EQ(open({.source = path}), "Sales cube");
    for (const std::uint16_t unusable : {4, 5}) {
        alter([&](QmdsConnection cube) { setStatus(cube, unusable, 1); });
        EXPECT_EQ(open({.source = path}), "cause 11");
    }
}

TEST_F(Opening, RefusesACubeInWhichNothingIsToBeSeen) {
    const std::string empty = settings.file("empty.mdc");
    // The cube gets a dimension of measures with its root and nothing else. It has to be committed
    // and closed before open can look at it.
    const auto cube = qmdsCreate(server.client(), empty.c_str(), ("Local;" + empty).c_str(), "Empty", nullptr, 0,
                                 nullptr, nullptr, nullptr, nullptr);
    const QmdsDimension dimension{Measures, qmds::FlagMeasure, AllMeasures, 0};
    const QmdsCategory root{AllMeasures, 0, Measures, 0, 0, 0, 0, 0, 0};
    EXPECT_EQ(qmdsInsertDimension(cube, &dimension), qmds::StatusOk);
    EXPECT_EQ(qmdsInsertCategory(cube, &root), qmds::StatusOk);
    EXPECT_EQ(qmdsCommit(cube), qmds::StatusOk);
    EXPECT_EQ(qmdsClose(cube), qmds::StatusOk);
    EXPECT_EQ(open({.source = empty}), "cause 10");

    // A measure alone has nothing by which it could be looked at.
    alter(empty, [](QmdsConnection cube) {
        constexpr auto sum = static_cast<std::uint16_t>(qmds::RollupKind::Sum);
        constexpr auto likeMeasure = static_cast<std::uint16_t>(qmds::RollupKind::LikeMeasure);
        const QmdsMeasure record{Sales, 0, 0, 0, sum, likeMeasure, 0};
        EXPECT_EQ(qmdsInsertMeasure(cube, &record), qmds::StatusOk);
        EXPECT_EQ(qmdsInsertDrill(cube, AllMeasures, Sales, 0), qmds::StatusOk);
    });
    EXPECT_EQ(open({.source = empty}), "cause 10");
}

TEST_F(Opening, ShowsUsersWhatTheirClassesMaySee) {
    constexpr QmdsId everybody = 70, clerks = 71, nobodies = 72;
    platform::DirectoryNamespace space;
    space.name = "Sales";
    // The last field is the class above: clerks and nobodies both belong to everybody. Only these
    // two are made known to the cube below, each with the right to open it.
    space.classes = {
        {everybody, "Everybody", "", 0}, {clerks, "Clerks", "", everybody}, {nobodies, "Nobodies", "", everybody}};
    const std::string hash = platform::hashPassword("secret").value();
    space.users = {{1, "ann", hash, "", false, {clerks}}, {2, "bob", hash, "", false, {nobodies}}};
    ASSERT_TRUE(platform::changeDirectory([&](platform::DirectoryContent& content) {
        content = {"Sales", {}, {space}};
    }));
    alter([](QmdsConnection cube) {
        const std::uint32_t rights = qmds::RightOpen;
        const auto measure = static_cast<std::uint16_t>(qmds::ObjectKind::Measure);
        for (const QmdsId each : {clerks, nobodies}) EXPECT_EQ(qmdsInsertClass(cube, each, &rights), qmds::StatusOk);
        // Clerks lose the costs and keep the sales. Nobodies lose both measures, which leaves them
        // nothing to see, hence cause 10 for bob although his password is right.
        EXPECT_EQ(qmdsRevokeAccess(cube, clerks, Costs, measure), qmds::StatusOk);
        for (const QmdsId id : {Sales, Costs}) EXPECT_EQ(qmdsRevokeAccess(cube, nobodies, id, measure), qmds::StatusOk);
    });
    host.isThere = false;
    EXPECT_EQ(open({.source = path}), "cause 7") << "nobody signed on";
    const auto signOnAs = [](const char* user, const char* password) {
        SignOn signOn;
        signOn.directoryUser = user;
        signOn.directoryPassword = password;
        return signOn;
    };
    // The host returns what is stored under the key it is asked for. The sign-on under "*" serves
    // this cube as long as there is none under "sales".
    host.signOns["*"] = signOnAs("ann", "secret");
    {
        Cube cube(server, {.source = path, .host = &host});
        EXPECT_EQ(cube.measures().size(), 1u);
        EXPECT_THAT(ids(cube.measureDimension().root().children()), ElementsAre(Sales));
        // A denied measure can't be chosen, and asking for its value directly gives the state
        // Denied instead of a number or an exception.
        EXPECT_FALSE(cube.line().choose(2, cube.category(Costs)));
        EXPECT_EQ(cube.values({Ids{Tea}, Ids{Costs}})[0].state, qmds::State::Denied);
    }
    // The cube's own key now wins over "*", where ann's valid sign-on is still stored. With bob's
    // wrong password the open fails rather than fall back on hers.
    host.signOns["sales"] = signOnAs("bob", "secret");
    EXPECT_EQ(open({.source = path}), "cause 10");
    host.signOns["sales"] = signOnAs("bob", "guess");
    EXPECT_EQ(open({.source = path}), "cause 7");
    // Now the host can be asked, but its list of answers is empty, so it answers No and the cause
    // changes from 7 to 2.
    host.isThere = true;
    EXPECT_EQ(open({.source = path}), "cause 2") << "the user gives up";

    // The cube's own password comes first, then its user.
    alter([&](QmdsConnection cube) { EXPECT_EQ(qmdsSetPassword(cube, server.client(), "sesame"), qmds::StatusOk); });
    host.signOns.clear();
    host.said.clear();
    // Each answer is "user/password", taken from the front. The first two are for the cube's
    // password and have no user, the other two are for the directory. Each wrong one brings the
    // same question "again".
    host.answers = {"/hushhush", "/sesame", "ann/guess", "ann/secret"};
    EXPECT_EQ(Cube(server, {.source = path, .host = &host}).measures().size(), 1u);
    EXPECT_THAT(host.said, ElementsAre("sign on sales", "sign on again sales", "sign on sales", "sign on again sales"));
    // The fourth answer would be right but is no longer asked for.
    host.answers = {"/a", "/b", "/c", "/sesame"};
    EXPECT_EQ(open({.source = path}), "cause 7") << "after three wrong ones";
}

// ---- Parts of cubes

class Parts : public Opening {
  protected:
    // The stamp of 10 has to be in the original before the part is taken from it. Tests then use
    // 10 for an original that isn't newer, and 20 or 30 for one that is.
    void SetUp() override {
        Opening::SetUp();
        alter([](QmdsConnection cube) { setStatus(cube, 0, 10); });
        Cube(server, {.source = path}).extract(Ids{Drinks}, part);
    }
    // The costs of tea in the part, which was 11 when it was taken.
    double costs(bool refresh = true) {
        // Opening the part is what refreshes it, so a call with refresh may change the file. With
        // false the part is read as it is, and the original isn't consulted.
        host.said.clear();
        const Cube cube(server, {.source = part, .host = &host, .refresh = refresh});
        return numbers(cube.values({Ids{Tea}, Ids{Costs}}))[0];
    }
    // Adds a row with costs of 100 for tea in 2024, then sets the stamp. Rows add up: a part taken
    // at 11 shows 111 after one call and a refresh, and 211 after two. The row goes into the file
    // of that year and the stamp into the original itself. These are the same file unless the cube
    // is a joined one.
    void buildAnew(std::uint32_t stamp, const std::function<void(QmdsConnection)>& change = {}) const {
        alter(of2024, [&](QmdsConnection cube) {
            const QmdsId cell[] = {Tea, Year2024, 0};
            const QmdsValue values[] = {QmdsValue::int32(0), QmdsValue::int32(100)};
            EXPECT_EQ(qmdsInsertData(cube, cell, values), qmds::StatusOk);
            if (change) change(cube);
        });
        alter(
            path, [&](QmdsConnection cube) { setStatus(cube, 0, stamp); }, flags);
    }
    // Kills a program that refreshes the part, later and later, until it comes through.
    void killRefreshes();
    // The order of a directory's entries is unspecified, so compare the names only where one is
    // expected, and otherwise their number.
    std::vector<std::string> filesOfPart() const {
        std::vector<std::string> names;
        for (const auto& file : std::filesystem::directory_iterator(std::filesystem::path(part).parent_path()))
            if (const std::string name = file.path().filename(); name.find("part") != name.npos) names.push_back(name);
        return names;
    }

    // Copied while the fixture is constructed, which is before SetUp runs, so path has to be known
    // by then. The fixture for joined cubes points it to another file.
    std::string of2024 = path;  // the file with the rows of that year
    std::uint32_t flags = qmds::CreateSubcube;
    const std::string part = settings.file("part.mdc");
};

TEST_F(Parts, FollowTheirOriginalOnlyWhenItIsNewer) {
    EXPECT_EQ(costs(), 11);
    EXPECT_THAT(host.said, ElementsAre());
    // The original holds one more row now, but its stamp equals that of the part, so nothing is
    // asked and the part stays at 11.
    buildAnew(10);
    EXPECT_EQ(costs(), 11);
    buildAnew(20);
    host.answer = CubeHost::Answer::No;
    EXPECT_EQ(costs(), 11);
    EXPECT_THAT(host.said, ElementsAre(StartsWith("ask This cube was created with")));
    host.answer = CubeHost::Answer::Yes;
    // Both rows arrive at once, 11 + 100 + 100, because the part was not refreshed in between.
    EXPECT_EQ(costs(), 211);
    EXPECT_EQ(costs(), 211);
    EXPECT_THAT(host.said, ElementsAre()) << "it is up to date now";
    // A refresh keeps the part's own title and doesn't take over that of the original.
    EXPECT_EQ(Cube(server, {.source = part}).title(), "part");

    buildAnew(30);
    host.isThere = false;
    EXPECT_EQ(costs(), 311) << "without a user it is done at once";
}

TEST_F(Parts, OpenAsTheyAreWhenTheirOriginalIsGone) {
    std::filesystem::remove(path);
    EXPECT_EQ(costs(), 11);
    // The host's tell returns true as long as somebody is there, and the part then opens with its
    // old numbers. With nobody there the open throws, unless no refresh is wanted.
    EXPECT_THAT(host.said, ElementsAre(StartsWith("tell You are trying to open a sub-cube.")));
    host.isThere = false;
    EXPECT_THROW(costs(), CubeError);
    EXPECT_EQ(costs(false), 11);
}

TEST_F(Parts, StayAsTheyAreWhenTheirOriginalLacksTheirTop) {
    // Only the text of the category changes, not its id. That the original then counts as lacking
    // the part's top shows that the id alone isn't enough to find it.
    buildAnew(20, [](QmdsConnection cube) {
        EXPECT_EQ(qmdsUpdateText(cube, static_cast<std::uint16_t>(qmds::ObjectKind::Category), Drinks, 0, "Liquids"),
                  qmds::StatusOk);
    });
    EXPECT_EQ(costs(), 11);
    EXPECT_THAT(host.said, ElementsAre(StartsWith("ask This cube was"), StartsWith("tell The original cube \"")));
    host.isThere = false;
    EXPECT_THROW(costs(), CubeError);
    EXPECT_EQ(costs(false), 11);
}

// A new original without years, in which all tea costs 7.
TEST_F(Parts, LoseADimensionThatTheirOriginalHasNoMoreIfTheUserWants) {
    // The new original takes the place of the old one under the same path, which is where the part
    // looks for it.
    std::filesystem::remove(path);
    const auto cube = qmdsCreate(server.client(), path.c_str(), ("Local;" + path).c_str(), "", nullptr,
                                 qmds::CreateSubcube, nullptr, nullptr, nullptr, nullptr);
    const auto done = [](QmdsStatus status) { EXPECT_EQ(status, qmds::StatusOk); };
    for (const QmdsDimension& each :
         {QmdsDimension{Products, 0, AllProducts, 0}, {Measures, qmds::FlagMeasure, AllMeasures, 0}})
        done(qmdsInsertDimension(cube, &each));
    for (const auto& [id, dimension, parent] : {std::array<QmdsId, 3>{AllProducts, Products, 0},
                                                {Drinks, Products, AllProducts},
                                                {Tea, Products, Drinks},
                                                {AllMeasures, Measures, 0}}) {
        const QmdsCategory record{id, 0, dimension, 0, 0, 0, 0, 0, 0};
        done(qmdsInsertCategory(cube, &record));
        // A parent of 0 marks the root of a dimension, which hangs below nothing. The list names
        // parents before their children, so both ends of a link exist when it is inserted.
        if (parent != 0) done(qmdsInsertDrill(cube, parent, id, 0));
    }
    for (const QmdsId id : {Sales, Costs}) {
        const QmdsMeasure record{id,
                                 0,
                                 0,
                                 0,
                                 static_cast<std::uint16_t>(qmds::RollupKind::Sum),
                                 static_cast<std::uint16_t>(qmds::RollupKind::LikeMeasure),
                                 0};
        done(qmdsInsertMeasure(cube, &record));
        done(qmdsInsertDrill(cube, AllMeasures, id, 0));
    }
    // The texts come from the fixture's names, so that categories and measures are called the same
    // as in the part. Years and its categories are left out.
    for (const QmdsId id : {Products, Measures, AllProducts, Drinks, Tea, AllMeasures, Sales, Costs})
        for (const auto& [named, name] : names())
            if (named == id) done(qmdsInsertText(cube, static_cast<std::uint16_t>(kindOf(id)), id, 0, name));
    const QmdsId cell[] = {Tea, 0};
    const QmdsValue values[] = {QmdsValue::int32(14), QmdsValue::int32(7)};
    done(qmdsInsertData(cube, cell, values));
    // 20 is newer than the part's 10. Without it the part would open without a question.
    setStatus(cube, 0, 20);
    done(qmdsCommit(cube));
    done(qmdsClose(cube));

    host.answer = CubeHost::Answer::No;
    EXPECT_EQ(costs(), 11);
    // Yes answers both questions: whether to refresh, and then whether to go on without the
    // dimension. The No above already ended the matter at the first one.
    host.answer = CubeHost::Answer::Yes;
    EXPECT_EQ(costs(), 7);
    EXPECT_THAT(host.said, ElementsAre(StartsWith("ask This cube was"), StartsWith("ask The original cube has")));
}

void Parts::killRefreshes() {
    const std::string program = platform::joinPath(platform::programDirectory(), "categories");
    bool cameThrough = false;
    // The pauses grow by a fixed step and an eighth: 5, 10, 16, 23, 30 and so on. Early kills lie
    // close together, and a slow machine still gets to the end in few rounds.
    for (int delay = 5; !cameThrough && delay < 5000; delay += 5 + delay / 8) {
        const pid_t child = fork();
        if (child == 0) {
            // The program's output would otherwise mix with that of the test.
            const int nowhere = ::open("/dev/null", O_WRONLY);
            dup2(nowhere, STDOUT_FILENO);
            execl(program.c_str(), program.c_str(), part.c_str(), nullptr);
            // Reached only if the program can't be started. _exit leaves without running the
            // test's own cleanup in the child, and the status of 1 fails the check below.
            _exit(1);
        }
        std::this_thread::sleep_for(std::chrono::milliseconds(delay));
        // A child that has already ended keeps its process id until waitpid, so the signal can't
        // hit another process.
        kill(child, SIGKILL);
        int status = 0;
        waitpid(child, &status, 0);
        // True only if the program ended by itself before the signal. A killed one leaves
        // WIFEXITED false, and the next round waits longer.
        cameThrough = WIFEXITED(status);
        EXPECT_TRUE(!cameThrough || WEXITSTATUS(status) == 0);
        // Read without a refresh, or the test would do the work that the killed program left
        // undone. 11 is the old part and 111 the new one; any other number would be a mixture.
        EXPECT_THAT(costs(false), testing::AnyOf(11, 111)) << "killed after " << delay << " ms";
    }
    EXPECT_EQ(costs(false), 111);
}

TEST_F(Parts, AreTheOldOrTheNewOneAfterAKill) {
    buildAnew(20);
    killRefreshes();
    // Who is killed right after the part was replaced leaves an empty folder. It goes with the next refresh.
    buildAnew(30);
    host.answer = CubeHost::Answer::Yes;
    // The part stood at 111 after the rounds above, and the second row makes it 211. The list of
    // files then shows that no leftovers remain beside the part.
    EXPECT_EQ(costs(), 211);
    EXPECT_THAT(filesOfPart(), ElementsAre("part.mdc"));
}

// Of a cube that is made of one for each year. They have a file for each year, too.
class PartsOfJoinedCubes : public Parts {
  protected:
    // Calls the SetUp of Opening and skips that of Parts, which would take the part from the
    // single cube before it is split.
    void SetUp() override {
        Opening::SetUp();
        {
            const Cube whole(server, {.source = path});
            // of2024 is set within the call, so that buildAnew adds its rows to the file of 2024
            // from here on. The block closes the whole cube before its file is removed.
            whole.extract(Ids{Year2024}, of2024 = settings.file("y2024.mdc"));
            whole.extract(Ids{Year2025}, settings.file("y2025.mdc"));
        }
        std::filesystem::remove(path);
        build(server.client(), path, true);
        // The members are named relative to the folder of the definition.
        std::ofstream(settings.file("sales.vcd")) << "cube \"2024\" ./y2024.mdc\ncube \"2025\" ./y2025.mdc\n";
        // From now on the original is opened with both flags, also by buildAnew, which passes them
        // on when it sets the stamp.
        flags |= qmds::CreateVirtualControl;
        alter(
            path, [](QmdsConnection cube) { setStatus(cube, 0, 10); }, flags);
        Cube(server, {.source = path}).extract(Ids{Drinks}, part);
    }
};

TEST_F(PartsOfJoinedCubes, FollowTheirOriginalAndCanBeSavedOver) {
    EXPECT_EQ(costs(), 11);
    EXPECT_EQ(filesOfPart().size(), 4u) << "a definition, too";
    for (const int stamp : {20, 30}) {
        buildAnew(stamp);
        // Each step of 10 in the stamp stands for one added row of 100: 20 gives 11 + 100 = 111,
        // and 30 gives 211. The second reading, without a refresh, shows that the new numbers are
        // in the files.
        EXPECT_EQ(costs(), 11 + (stamp - 10) * 10);
        EXPECT_EQ(costs(false), 11 + (stamp - 10) * 10);
        EXPECT_EQ(filesOfPart().size(), 3u) << "nothing is left of the one before";
    }
    Cube(server, {.source = path}).extract(Ids{Tea}, part);
    EXPECT_EQ(costs(), 211);
    EXPECT_EQ(filesOfPart().size(), 3u);
    // Of the 211, 2024 has 201 and 2025 the other 10. A part of one year needs no members, so
    // those of the part that is replaced must go, too.
    Cube(server, {.source = path}).extract(Ids{Tea, Year2024}, part);
    EXPECT_EQ(costs(), 201);
    EXPECT_THAT(filesOfPart(), ElementsAre("part.mdc"));
}

TEST_F(PartsOfJoinedCubes, ShareMembersWithCopiesMadeByHand) {
    const auto costsOf = [this](const std::string& file) {
        const Cube cube(server, {.source = file, .refresh = false});
        return numbers(cube.values({Ids{Tea}, Ids{Costs}}))[0];
    };
    const std::string copy = settings.file("p.mdc"), backup = settings.file("part.mdc.old");
    // Only the main file is copied. The copy refers to the same members as the part, so replacing
    // the copy must not delete them.
    std::filesystem::copy_file(part, copy);
    Cube(server, {.source = path}).extract(Ids{Tea}, copy);
    EXPECT_EQ(costsOf(part), 11);

    // The backup still needs the old members after the part is refreshed, though its name doesn't
    // end in ".mdc". Renamed over the copy, it has to give the old 11.
    std::filesystem::copy_file(part, backup);
    buildAnew(20);
    EXPECT_EQ(costs(), 111);
    std::filesystem::rename(backup, copy);
    EXPECT_EQ(costsOf(copy), 11);

    std::filesystem::copy_file(part, copy, std::filesystem::copy_options::overwrite_existing);
    // While the copy is packed, the members it refers to can't be read from it directly. They have
    // to outlast the refresh to 211, so that the copy shows 111 once it is unpacked.
    ASSERT_EQ(qmdsPackMDC(copy.c_str()), qmds::StatusOk);
    buildAnew(30);
    EXPECT_EQ(costs(), 211);
    ASSERT_EQ(qmdsUnpackMDC(copy.c_str()), qmds::StatusOk);
    EXPECT_EQ(costsOf(copy), 111);

    std::filesystem::copy_file(part, copy, std::filesystem::copy_options::overwrite_existing);
    const auto protect = [this](QmdsConnection cube) {
        EXPECT_EQ(qmdsSetPassword(cube, server.client(), "sesame"), qmds::StatusOk);
    };
    // The password is set after copying, so it protects the part but not the copy. Replacing the
    // copy must spare the shared members even though the part can't be opened without the
    // password.
    alter(part, protect, flags);
    Cube(server, {.source = path}).extract(Ids{Tea}, copy);
    host.answers = {"/sesame"};
    const Cube secured(server, {.source = part, .host = &host, .refresh = false});
    EXPECT_EQ(numbers(secured.values({Ids{Tea}, Ids{Costs}}))[0], 211);
}

TEST_F(PartsOfJoinedCubes, AreTheOldOrTheNewOneAfterAKill) {
    // The part consists of several files here, yet after each kill it has to read as wholly old or
    // wholly new.
    buildAnew(20);
    killRefreshes();
}

}  // namespace
}  // namespace cube
