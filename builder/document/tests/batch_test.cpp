// Batch runs as scripts start them: the program itself, its exit code, what it says, and what it leaves.
#include <filesystem>
#include <fstream>

#include <gmock/gmock.h>

#include "builder/document/commandline.h"
#include "builder/document/tests/killed.h"
#include "builder/document/tests/program.h"
#include "builder/modelaccess/testhost/testmodel.h"
#include "platform/paths/paths.h"
#include "platform/sql/sql.h"
#include "platform/sql/tests/databases.h"
#include "testfiles/sourcefolder.h"

namespace document {
namespace {

using testing::HasSubstr;
using testing::Not;

// Each object has its own copy of the example, because the runs write cubes and models beside the
// sources.
struct Shop : Program {
    Shop() : Program("shop") {
        std::filesystem::copy(MIRVANE_SOURCE_DIR "/examples/shop", file(""), std::filesystem::copy_options::recursive);
    }
};

// Every case gets a new shop, so neither a cube nor a saved model of an earlier case can pass for
// its own. A failing run must also say something; what a successful one says is left open.
TEST(Batch, DoesWhatItsSwitchesSay) {
    struct Case {
        const char* arguments;
        int code;
        bool cube, saved;
    };
    // Read as pairs, the rows show what a switch adds: -n builds the cube and leaves the model
    // file alone, -s also writes the model, -o or -ox leaves out the cube. Below them stand the
    // calls that must end with 1 and touch neither file.
    for (const Case& each : std::initializer_list<Case>{
             {"-n shop.mdl", 0, true, false},
             {"-b1 -nologo -r4 shop.mdl", 0, true, false},
             {"-n -s shop.mdl", 0, true, true},
             {"-n -o -s shop.mdl", 0, false, true},
             {"-n -ox shop.mdl", 0, false, false},
             {"-n -ushop shop.mdl", 0, true, false},
             {"-n \"-dCubeSaveDirectory=.\" shop.mdl", 0, true, false},
             {"-n -fother.ini shop.mdl", 1, false, false},  // there is no such file
             {"-n -tnever shop.mdl", 0, true, false},       // no period is set by hand
             {"-n3 shop.mdl", 1, false, false},
             {"-n -i -p shop.mdl", 1, false, false},
             {"-n -rx shop.mdl", 1, false, false},
             {"-n -dNoSuchSetting=1 shop.mdl", 1, false, false},
             {"-n -t shop.mdl", 1, false, false},
             {"-n other.mdl shop.mdl", 1, false, false},
             {"-n", 1, false, false},
             {"shop.mdl", 1, false, false},  // no display
             {"-n nowhere.mdl", 1, false, false},
         }) {
        Shop shop;
        // Saving is recognised by the text of the model file, so a save that wrote the same bytes
        // would count as none.
        const std::string before = shop.read(shop.file("shop.mdl"));
        EXPECT_EQ(shop.run(each.arguments), each.code) << each.arguments << "\n" << shop.said;
        EXPECT_EQ(shop.has("shop.mdc"), each.cube) << each.arguments;
        EXPECT_EQ(shop.read(shop.file("shop.mdl")) != before, each.saved) << each.arguments;
        EXPECT_TRUE(each.code == 0 || !shop.said.empty()) << each.arguments;
    }
}

// The same -e run succeeds while the cube file is there and fails once it has been removed, so it
// doesn't quietly build a new one.
TEST(Batch, UpdatesWhatWasBuiltAndSaves) {
    Shop shop;
    ASSERT_EQ(shop.run("-n -s shop.mdl"), 0) << shop.said;
    EXPECT_EQ(shop.run("-n -e shop.mdl"), 0) << shop.said;
    std::filesystem::remove(shop.file("shop.mdc"));
    EXPECT_EQ(shop.run("-n -e shop.mdl"), 1) << shop.said;
}

TEST(Batch, FailsWhenAnythingDoes) {
    Shop shop;
    ASSERT_EQ(shop.run("-n -s shop.mdl"), 0) << shop.said;
    // Taken from a good run, to compare with after the one that runs out of room. There the shell
    // ignores SIGXFSZ, so that a write beyond the file size limit fails with an error instead of
    // killing the program, and the program has to deal with it.
    const std::string cube = shop.read(shop.file("shop.mdc")), model = shop.read(shop.file("shop.mdl"));
    // A full disk: neither file is damaged by it.
    EXPECT_EQ(shop.run("-n -s shop.mdl", "trap '' XFSZ && ulimit -f 20"), 1) << shop.said;
    EXPECT_EQ(shop.read(shop.file("shop.mdc")), cube);
    EXPECT_EQ(shop.read(shop.file("shop.mdl")), model);

    // With its source renamed the run must fail and name the missing file, so that whoever reads
    // the output knows what to look for.
    std::filesystem::rename(shop.file("sales.csv"), shop.file("away.csv"));
    EXPECT_EQ(shop.run("-n shop.mdl"), 1);
    EXPECT_THAT(shop.said, HasSubstr("sales.csv"));
    // The second kind of failure is a model text that can't be read; here any message will do.
    std::ofstream(shop.file("shop.mdl")) << "Dimension Dimension";
    EXPECT_EQ(shop.run("-n shop.mdl"), 1);
    EXPECT_NE(shop.said, "");
}

TEST(Batch, RefusesAModelThatAnotherProgramHasOpen) {
    Shop shop;
    {
        // Host and application live only in this block. While they do, this process has the model
        // open and the run is refused; after the block the same command succeeds.
        modelaccess::LwHost host;
        modelaccess::LwApplication application(host);
        application.openModel(shop.file("shop.mdl")).save(shop.file("shop.lmi"));
        EXPECT_EQ(shop.run("-n shop.lmi"), 1) << shop.said;
        EXPECT_NE(shop.said, "");
    }
    EXPECT_EQ(shop.run("-n shop.lmi"), 0) << shop.said;
}

// The database hears of it, too: else it would go on for nobody.
TEST(Batch, EndsWhenItIsAsked) {
    const platform::sql::TestServer server;
    if (!server.isRunning()) GTEST_SKIP() << server.whyNot();
    const std::string login = server.place() + "UID=tester;PWD=" + platform::sql::quoted(server.Password);
    Shop shop;
    // The query sleeps for a minute, which leaves plenty of time to catch the program while it
    // waits for the database.
    std::ofstream(shop.file("slow.rqd"))
        << "MIRVANE QUERY\nSTRUCTURE,1,3\nDATABASE,1\nShop=x;y;ODBC;" << login
        << "\nBEGIN SQL\nselect 'Ale' as name, 1 as pieces from pg_sleep(60)\nEND SQL\n";
    std::ofstream(shop.file("slow.mdl"))
        << "Name \"Slow\" CharacterSet \"nlsCSUnicode\"\nDataSource \"Sales\" SourceType DataSource Source "
           "\"slow.rqd\"\n"
           "OrgName \"name\" Origin Source Offset 0\nOrgName \"pieces\" Origin Source Offset 1\n"
           "Dimension \"Goods\"\nCategories Root \"Goods\"\nLevels \"Drink\" Association \"name\"\n"
           "Measure \"Pieces\" Association \"pieces\"\nCube \"Slow\" MdcFile \"slow.mdc\"\n";
    auto connection = platform::sql::Connection::open(login);
    // Counts the sleeping queries as the server sees them. The counting query contains the
    // searched text itself, so its own backend is left out. If it fails the result is -1, which
    // ends the waiting loop below and also fails the final comparison with 0.
    const auto queries = [&connection] {
        auto rows = connection->run(
            "select count(*) from pg_stat_activity where state = 'active' and query like "
            "'%from pg_sleep%' and pid <> pg_backend_pid()");
        return rows && rows->fetch() ? rows->value(0, 0).integer : -1;
    };
    // Forked here and not started through the shop's run, because the signal needs the process id
    // while the program is still at work.
    const pid_t run = fork();
    if (run == 0) {
        // Only the child changes its folder, so that the relative names of model, query and cube
        // lead into the shop. If the program can't be started, the child leaves with 127, which
        // the check for code 1 below doesn't accept.
        std::filesystem::current_path(shop.folder.file("shop"));
        ::execl((platform::programDirectory() + "/loomwright").c_str(), "loomwright", "-n", "-s", "slow.mdl", nullptr);
        ::_exit(127);
    }
    // The loop asks every 50 ms until the query shows up at the server, or until the program has
    // ended early.
    int status = -1;
    while (queries() == 0 && waitpid(run, &status, WNOHANG) == 0) ::usleep(50'000);
    kill(run, SIGTERM);
    waitpid(run, &status, 0);
    // A process that SIGTERM simply kills doesn't count as exited, so this passes only if the
    // program ends by itself with code 1.
    EXPECT_TRUE(WIFEXITED(status) && WEXITSTATUS(status) == 1) << status;
    EXPECT_EQ(queries(), 0);
    EXPECT_FALSE(shop.has("slow.mdc"));
}

// Of what killed programs left, -p takes up the latest and -i drops all; else it stays.
TEST(Batch, TreatsTheWorkCopyAsItIsTold) {
    // The measure is the name that Revenue must have in the saved model, `told` whether the output
    // mentions a killed program, and `stays` whether a suspended document is still found after the
    // run.
    struct Case {
        const char* arguments;
        const char* measure;
        bool told, stays;
    };
    for (const Case& each : std::initializer_list<Case>{{"-n -ox -s -p shop.mdl", "Turnover", false, true},
                                                        {"-n -ox -s -i shop.mdl", "Revenue", false, false},
                                                        {"-n -ox -s shop.mdl", "Revenue", true, true}}) {
        Shop shop;
        // Two processes die one after the other with different names for the same measure, so the
        // saved name shows which work copy was taken up. With -p it is Turnover, the later one.
        for (const char* name : {"Older", "Turnover"})
            killDuring([&](const auto& ready) {
                modelaccess::LwHost host;
                Document document(host);
                editAndLeave(document, shop.file("shop.mdl"), name);
                ready();
                pause();
            });
        EXPECT_EQ(shop.run(each.arguments), 0) << shop.said;
        EXPECT_EQ(shop.said.find("killed") != shop.said.npos, each.told) << shop.said;
        const std::string saved = shop.read(shop.file("shop.mdl"));
        // The closing quote and the keyword behind it tie the match to the end of a name within
        // the model text, so the word alone somewhere else isn't enough.
        EXPECT_TRUE(saved.find(std::string(each.measure) + "\" IgnoreMissing") != saved.npos) << each.arguments;
        modelaccess::LwHost host;
        EXPECT_EQ(Document(host).hasSuspended(), each.stays) << each.arguments;
    }
}

TEST(Batch, NeedsNoOtherModelThatWasLeft) {
    Shop shop;
    const std::string other = shop.file("other");
    std::filesystem::create_directory(other);
    // A second model of the same file name in another folder; the work copy left below belongs to
    // that one and not to the shop's.
    std::filesystem::copy(shop.file("shop.mdl"), other);
    killDuring([&](const auto& ready) {
        modelaccess::LwHost host;
        Document document(host);
        editAndLeave(document, other + "/shop.mdl");
        ready();
        pause();
    });
    std::filesystem::remove_all(other);
    // A link that leads to itself can't be resolved, so a look at the path ends with an error
    // other than the plain "not found" of a deleted folder.
    std::filesystem::create_symlink(other, other);  // as unreachable as a drive that is gone
    EXPECT_EQ(shop.run("-n -ox shop.mdl"), 0) << shop.said;
}

TEST(Batch, NeverShowsAPassword) {
    Shop shop;
    EXPECT_EQ(shop.run("-n -kSales=ann/hunter2 shop.mdl"), 1);
    EXPECT_THAT(shop.said, HasSubstr("Sales"));
    EXPECT_THAT(shop.said, Not(HasSubstr("ann")));
    EXPECT_THAT(shop.said, Not(HasSubstr("hunter2")));
    // Goes through all that lies under the folder after the run, so that a password written to
    // some file there would be noticed as well as one in the output.
    for (const auto& entry : std::filesystem::recursive_directory_iterator(shop.folder.path()))
        EXPECT_THAT(shop.read(entry.path()), Not(HasSubstr("hunter2"))) << entry.path();
}

// Everybody on the machine can read the arguments of a process.
TEST(Batch, WipesPasswordsFromItsArguments) {
    // Strings and not literals, because reading the command line overwrites the argument in place.
    // That is also why the password is compared first in the result and then in `switches` itself.
    std::string program = "loomwright", switches = "-kSales=ann/hunter2", file = "shop.mdl";
    char* arguments[] = {program.data(), switches.data(), file.data()};
    const CommandLine line = CommandLine::read(3, arguments);
    EXPECT_EQ(line.signOns.at(0).view(), "Sales=ann/hunter2");
    EXPECT_EQ(switches, "-k*****************");
    EXPECT_EQ(line.file, "shop.mdl");
}

}  // namespace
}  // namespace document
