// The life of cubes as the data-server API sees it: through the exported operations, here and in other processes.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "dataserver/local/session/cubes.h"
#include "dataserver/local/tests/testcube.h"
#include "platform/tests/settingsfolder.h"

// Must stand before the include, which declares the driver's operations under this prefix; the
// tests call them as qmdsmvOpen, qmdsmvClose and so on.
#define QMDS_DRIVER_PREFIX qmdsmv
#include "dataserver/api/driverexports.h"

namespace local {
namespace {

using ::testing::HasSubstr;
using testing::inAnotherProcess;

// A driver in a folder of its own.
struct Driver {
    // Declared first because `path` is made from it. It also goes last: the destructor ends the
    // driver before the folder object is destroyed.
    platform::SettingsFolder settings;
    void* driver = qmdsmvInitial("Local");
    std::string path = settings.file("sales.mdc");

    ~Driver() { qmdsmvFinal(driver); }
    DriverContext& context() { return *static_cast<DriverContext*>(driver); }
    Login login() const { return {1, "Local;" + path, "ann", "secret"}; }
    // Returns the connection's number, or 0 when the cube couldn't be opened. The defaults match
    // login(), so both ways in can share a session.
    QmdsConnection open(const std::string& source, QmdsClient client = 1, const char* user = "ann") {
        return qmdsmvOpen(driver, nullptr, client, source.c_str(), user, "secret", nullptr, nullptr, nullptr, nullptr,
                          nullptr, 0);
    }
    QmdsConnection open() { return open(login().source); }
    std::string explain(std::uint16_t size = 300) {
        // Filled with question marks, so that a text the driver didn't terminate shows up in the
        // comparison.
        std::string text(size, '?');
        EXPECT_EQ(qmdsmvExplain(driver, 0, text.data(), size), qmds::StatusOk);
        return text.c_str();
    }
    // An empty cube, closed again.
    void create(std::uint16_t files = 1, std::uint16_t partitions = 0) {
        auto cube = createCube(context(), login(), files);
        ASSERT_TRUE(cube) << cube.error().text;
        (*cube)->pending |= Pending::Partitions;
        // Each partition gets values that follow from its number: number 1 has level 6 and 101
        // rows. OpenDescribeAndCloseACube relies on them.
        for (std::uint16_t number = 0; number < partitions; ++number) {
            PartitionEntry partition;
            partition.number = number;
            partition.level = static_cast<std::uint16_t>(number + 5);
            partition.rows = 100u + number;
            partition.head = 7;
            (*cube)->partitions.append(partition);
        }
        // Nothing is committed by hand. The exported close has to do it, or the cube wouldn't be
        // there for the tests that open it next.
        ASSERT_EQ(qmdsmvClose(driver, (*cube)->number), qmds::StatusOk) << explain();
    }
    // Changes the main record behind everybody's back.
    void changeMain(const std::function<void(MainRecord&)>& change) {
        context().options = 8;
        auto cube = openCube(context(), login(), {.mode = CubeMode::Update});
        ASSERT_TRUE(cube);
        // Has to come before the commit, which writes the main record as it stands in memory.
        // Closing alone would drop the change.
        change((*cube)->main);
        ASSERT_TRUE(commitStorage(**cube));
        ASSERT_TRUE(closeCube(**cube));
        context().options = 0;
    }
};

TEST(DriverLibrary, HasAllThatTheApiBinds) {
    auto library = platform::Library::open("QMDSDV32.DLL");
    ASSERT_TRUE(library) << library.error().text;
    // A query operation may be absent unless its need is Required; the update operations must all
    // be there.
    for (const auto& operation : qmds::queryOperations)
        EXPECT_TRUE(operation.need != qmds::Need::Required || library->address("qmdsmv" + std::string(operation.name)))
            << operation.name;
    for (const auto& operation : qmds::updateOperations)
        EXPECT_TRUE(library->address("qmdsmv" + std::string(operation.name))) << operation.name;
}

TEST(Connections, OpenDescribeAndCloseACube) {
    Driver driver;
    driver.create(1, 2);
    const auto first = driver.open(), second = driver.open();
    ASSERT_TRUE(first && second) << driver.explain();
    EXPECT_NE(first, second);
    // Same client and same login, so openSession finds the first session again. The connections
    // still have numbers of their own.
    EXPECT_EQ(driver.context().find(first)->file.session(), driver.context().find(second)->file.session());

    QmdsCubeInfo info{};
    // A mark in a field that a local cube doesn't fill: it must still be there after the call.
    info.server[0] = 'x';
    ASSERT_EQ(qmdsmvGetInfo(driver.driver, second, &info), qmds::StatusOk);
    EXPECT_EQ(info.path, driver.path);
    EXPECT_STREQ(info.type, "Local");
    EXPECT_STREQ(info.server, "x");
    EXPECT_EQ(+info.one, 1u);
    EXPECT_EQ(+info.version, 32);
    EXPECT_EQ(+info.partitions, 2);

    std::uint16_t level = 0;
    QmdsId head = 0;
    std::uint32_t rows = 0;
    // Partition 1 was made with level 1 + 5 = 6 and 100 + 1 = 101 rows.
    EXPECT_EQ(qmdsmvGetPartitionInfo(driver.driver, first, 1, &level, &head, &rows), qmds::StatusOk);
    EXPECT_EQ(level, 6);
    EXPECT_EQ(head, 7u);
    EXPECT_EQ(rows, 101u);
    // The two partitions are numbered 0 and 1, so 2 is the first number that isn't found.
    EXPECT_EQ(qmdsmvGetPartitionInfo(driver.driver, first, 2, &level, &head, &rows), qmds::StatusNotFound);

    EXPECT_EQ(qmdsmvClose(driver.driver, first), qmds::StatusOk);
    // The number is no longer known after the first close. The second connection goes on working,
    // although both used one session.
    EXPECT_EQ(qmdsmvClose(driver.driver, first), qmds::StatusFailed);
    EXPECT_EQ(qmdsmvGetError(driver.driver, 0), static_cast<std::uint32_t>(Error::NoSuchConnection));
    EXPECT_EQ(qmdsmvGetInfo(driver.driver, second, &info), qmds::StatusOk);
}

TEST(Connections, EndWithTheirClient) {
    Driver driver;
    driver.create();
    // Client 2 gets a session of its own even with the same user and password, so the end of
    // client 1 can't close its cube.
    const auto mine = driver.open(), mineToo = driver.open(), other = driver.open(driver.login().source, 2);
    qmdsmvTerminateClient(driver.driver, 1);
    QmdsCubeInfo info;
    EXPECT_EQ(qmdsmvGetInfo(driver.driver, mine, &info), qmds::StatusFailed);
    EXPECT_EQ(qmdsmvGetInfo(driver.driver, mineToo, &info), qmds::StatusFailed);
    EXPECT_EQ(qmdsmvGetInfo(driver.driver, other, &info), qmds::StatusOk);
}

TEST(Connections, TellWhyACubeCannotBeOpened) {
    struct Case {
        void (*prepare)(Driver&);
        std::uint32_t number;
        const char* text;
    };
    // Each case spoils a fresh cube in one way and gives the error number with a piece of its
    // message. A new cube has version 32, so 30 is older and 34 newer, while 0 counts as damage.
    const Case cases[] = {
        {[](Driver& d) { std::filesystem::remove(d.path); }, 27, "can't be read"},
        {[](Driver& d) { std::ofstream(d.path) << "something else"; }, 20, "not a cube"},
        {[](Driver& d) { d.changeMain([](auto& main) { main.version = 0; }); }, 133, "damaged"},
        {[](Driver& d) { d.changeMain([](auto& main) { main.version = 30; }); }, 44, "older"},
        {[](Driver& d) { d.changeMain([](auto& main) { main.version = 34; }); }, 134, "newer"},
        {[](Driver& d) { d.changeMain([](auto& main) { main.content = Content::BeingUpdated; }); }, 7, "updated"},
        {[](Driver& d) { EXPECT_EQ(qmdsmvPackMDC(d.driver, d.path.c_str()), qmds::StatusOk); }, 149, "packed"},
    };
    for (const auto& [prepare, number, text] : cases) {
        // A new driver and folder for each case, because the spoiled file can't be used again.
        Driver driver;
        driver.create();
        prepare(driver);
        EXPECT_EQ(driver.open(), 0) << text;
        EXPECT_EQ(qmdsmvGetError(driver.driver, 0), number);
        EXPECT_THAT(driver.explain(), HasSubstr(text));
        // A failed open must not leave a half-made connection in the context.
        EXPECT_TRUE(driver.context().cubes.empty());
    }
    // The sources below name other storage types, so no cube is made in this folder.
    Driver driver;
    EXPECT_EQ(driver.open("Oracle;sales"), 0);
    EXPECT_EQ(qmdsmvGetError(driver.driver, 0), 337u);
    EXPECT_EQ(driver.open("Unknown;sales"), 0);
    EXPECT_EQ(qmdsmvGetError(driver.driver, 0), 2000u);
}

TEST(Connections, PackedCubesOpenAfterUnpacking) {
    Driver driver;
    driver.create();
    ASSERT_EQ(qmdsmvPackMDC(driver.driver, driver.path.c_str()), qmds::StatusOk);
    ASSERT_EQ(qmdsmvUnpackMDC(driver.driver, driver.path.c_str()), qmds::StatusOk);
    EXPECT_NE(driver.open(), 0) << driver.explain();
    // The connection opened just above is still there, and that is why the file can't be packed.
    EXPECT_EQ(qmdsmvPackMDC(driver.driver, driver.path.c_str()), qmds::StatusFailed);
    EXPECT_THAT(driver.explain(), HasSubstr("in use"));
}

TEST(Connections, ExplainFitsItsBuffer) {
    char text[8] = "";
    // Without a driver there is still an error number, and a text to go with it.
    EXPECT_EQ(qmdsmvGetError(nullptr, 0), 15u);
    EXPECT_EQ(qmdsmvExplain(nullptr, 0, text, sizeof text), qmds::StatusOk);
    // Eight bytes hold seven characters and the terminator.
    EXPECT_STREQ(text, "Could n");

    Driver driver;
    qmdsmvClose(driver.driver, 99);
    const std::string number(qmds::messageText(Error::NoSuchConnection)),
        place(qmds::messageText(Location::SelectCube));
    // The message and its terminator. Anything beyond that is left for a space and the place.
    const auto room = static_cast<std::uint16_t>(number.size() + 1);
    EXPECT_EQ(driver.explain(), number + " " + place);
    EXPECT_EQ(driver.explain(room + 8), number);  // too little room for the place
    // Nine more bytes are one space and eight characters of the place, the least that is shown.
    // With eight more, only seven characters would fit, and the place is left out.
    EXPECT_EQ(driver.explain(room + 9), number + " " + place.substr(0, 8));
}

TEST(Connections, KeepAStackOfCallbacks) {
    Driver driver;
    driver.create();
    const auto connection = driver.open();
    const auto callback = [](std::uint32_t, void*) -> std::uint8_t { return 1; };
    // The same function registered five times counts five times, so it takes five calls to remove
    // it.
    for (int i = 0; i < 5; ++i) EXPECT_EQ(qmdsmvRegisterCallback(driver.driver, connection, callback), qmds::StatusOk);
    for (int i = 0; i < 5; ++i) EXPECT_EQ(qmdsmvDeregisterCallback(driver.driver, connection), qmds::StatusOk);
    EXPECT_EQ(qmdsmvDeregisterCallback(driver.driver, connection), qmds::StatusFailed);
    // Removing from an empty stack fails by its status alone; no error number is stored for the
    // connection.
    EXPECT_EQ(qmdsmvGetError(driver.driver, connection), 0u);
}

// ---- Partition files

TEST(PartitionFiles, ThoseWithoutPartitionGoWhenTheBuildCloses) {
    Driver driver;
    // Four files are the main file and three partition files. Two partitions need only two of
    // those, so sales3.mdp goes at the close.
    driver.create(4, 2);
    const auto exists = [&](const char* name) { return std::filesystem::exists(driver.settings.file(name)); };
    EXPECT_TRUE(exists("sales1.mdp") && exists("sales2.mdp"));
    EXPECT_FALSE(exists("sales3.mdp"));

    const auto connection = driver.open();
    ASSERT_TRUE(connection) << driver.explain();
    EXPECT_EQ(driver.context().find(connection)->partitionFiles.size(), 2u);
    EXPECT_EQ(qmdsmvClose(driver.driver, connection), qmds::StatusOk);
    // A connection that only read the cube removes nothing when it closes.
    EXPECT_TRUE(exists("sales2.mdp"));
}

TEST(PartitionFiles, AreNeverMixed) {
    Driver driver;
    driver.create(3);
    const auto file = driver.settings.file("sales2.mdp"), kept = driver.settings.file("kept");
    // Kept from the first build, as closed by create(). It serves below as the file of an earlier
    // commit and then as that of another build.
    std::filesystem::copy(file, kept);
    // The message has to name the partition file at fault, not the cube that was asked for.
    const auto expectRefusal = [&](std::uint32_t number) {
        EXPECT_EQ(driver.open(), 0);
        EXPECT_EQ(qmdsmvGetError(driver.driver, 0), number);
        EXPECT_THAT(driver.explain(), HasSubstr(file));
    };
    // A file of an earlier commit, one of another build, none.
    driver.changeMain([](auto&) {});
    // The empty change above was committed all the same, so the cube's files are now one commit
    // ahead of this copy.
    std::filesystem::copy(kept, file, std::filesystem::copy_options::overwrite_existing);
    expectRefusal(144);
    std::filesystem::remove(file);
    expectRefusal(172);

    // sales2.mdp is gone already. The others must go too, or the new cube would be refused because
    // files exist.
    for (const auto* name : {"sales.mdc", "sales1.mdp"}) std::filesystem::remove(driver.settings.file(name));
    driver.create(3);
    // The new cube was made by the same steps as the kept file, so it is the stamp of the build
    // that tells them apart.
    std::filesystem::copy(kept, file, std::filesystem::copy_options::overwrite_existing);
    expectRefusal(144);
}

// The disk was full when the second file should be committed.
TEST(PartitionFiles, OfAHalfCommitAreRolledBack) {
    Driver driver;
    driver.create(3);
    auto cube = openCube(driver.context(), driver.login(), {.mode = CubeMode::Update});
    ASSERT_TRUE(cube);
    const auto& first = (*cube)->partitionFiles[0];
    // A copy of the stamp and commit number that the files share. Raised by one, it goes into the
    // first partition file only, which is then committed by itself and is ahead of the main file.
    auto ahead = (*cube)->files;
    ++ahead.commit;
    ASSERT_TRUE(first.call(&cubestore::StorageOps::UpdateApplication60, Location::Header, ahead));
    ASSERT_TRUE(first.call(&cubestore::StorageOps::Commit, Location::Commit));
    // Must notice that sales1.mdp doesn't belong to the last commit, and name it, instead of
    // committing over it.
    const auto committed = commitStorage(**cube);
    ASSERT_FALSE(committed);
    EXPECT_EQ(committed.error().number, Error::PartitionFileForeign);
    EXPECT_EQ(committed.error().text, driver.settings.file("sales1.mdp"));
    // Takes the first partition file back to the commit that the main file has, after which the
    // same connection can commit again.
    EXPECT_TRUE(rollbackStorage(**cube));
    EXPECT_TRUE(commitStorage(**cube));
}

TEST(PartitionFiles, AreUnpackedWhenNeeded) {
    Driver driver;
    driver.create(2);
    // Only the partition file is packed. A packed main file makes the same open fail, as
    // TellWhyACubeCannotBeOpened shows.
    ASSERT_EQ(qmdsmvPackMDC(driver.driver, driver.settings.file("sales1.mdp").c_str()), qmds::StatusOk);
    EXPECT_NE(driver.open(), 0) << driver.explain();
}

TEST(PartitionFiles, AFailedCreationLeavesNone) {
    Driver driver;
    // Any file in the way counts, cube or not. It must survive, while what createCube made itself
    // has to go.
    std::ofstream(driver.settings.file("sales1.mdp")) << "somebody's file";
    const auto cube = createCube(driver.context(), driver.login(), 3);
    ASSERT_FALSE(cube);
    EXPECT_EQ(cube.error().number, Error::CubeExists);
    EXPECT_FALSE(std::filesystem::exists(driver.path));
    EXPECT_FALSE(std::filesystem::exists(driver.settings.file("sales2.mdp")));
    EXPECT_TRUE(std::filesystem::exists(driver.settings.file("sales1.mdp")));
}

TEST(PartitionFiles, TakeTheirNameFromTheMainFile) {
    // The ending is cut in any case of letters, but only when it is exactly .mdc and at the end of
    // the name. A longer ending or a folder called x.mdc is left alone.
    EXPECT_EQ(partitionFileName("/x/sales.Mdc", 1), "/x/sales1.mdp");
    EXPECT_EQ(partitionFileName("/x/sales.mdcx", 12), "/x/sales.mdcx12.mdp");
    EXPECT_EQ(partitionFileName("/x.mdc/sales", 2), "/x.mdc/sales2.mdp");
}

// ---- Creating and removing

TEST(NewCubes, TakeOverOnlyWhatALockHasMade) {
    Driver driver;
    // Gives the error number instead of the cube, and closes a cube that was made, so that the
    // attempts can be compared one after the other.
    const auto create = [&](bool locked) {
        auto cube = createCube(driver.context(), driver.login(), 2, locked);
        if (!cube) return cube.error().number;
        EXPECT_EQ(qmdsmvClose(driver.driver, (*cube)->number), qmds::StatusOk);
        return Error::None;
    };
    // A locked cube is committed at once, so it stays on disk after closeCube although nothing
    // else was written.
    auto lock = createCube(driver.context(), driver.login(), 1, true);
    ASSERT_TRUE(lock && closeCube(**lock));
    EXPECT_EQ(driver.open(), 0);
    // The lock made one file and this asks for two; the numbers needn't agree for the cube to be
    // taken over.
    EXPECT_EQ(create(false), Error::None);
    EXPECT_EQ(driver.open(), 0) << "the lock is gone";
    EXPECT_EQ(create(false), Error::CubeExists);
}

TEST(NewCubes, GoWithAllTheirFilesUnlessSomebodyReadsThem) {
    Driver driver;
    driver.create(3);
    {
        // A second driver with a context of its own stands for somebody else. Its connection ends
        // with this block, which frees the cube for the second attempt.
        Driver reader;
        ASSERT_NE(reader.open(driver.login().source), 0);
        auto cube = openCube(driver.context(), driver.login());
        ASSERT_TRUE(cube);
        EXPECT_FALSE(destroyCube(**cube));
    }
    // That the cube opens again shows that the refused removal left it whole.
    auto cube = openCube(driver.context(), driver.login());
    ASSERT_TRUE(cube) << cube.error().text;
    EXPECT_TRUE(destroyCube(**cube));
    EXPECT_FALSE(std::filesystem::exists(driver.path));
    EXPECT_FALSE(std::filesystem::exists(driver.settings.file("sales2.mdp")));
}

TEST(NewCubes, AreReadByOtherProcessesAndRolledBack) {
    Driver driver;
    auto cube = createCube(driver.context(), driver.login());
    ASSERT_TRUE(cube);
    const auto insert = [&](std::string_view text) { return (*cube)->texts.set(1, TextKind::Label, text).has_value(); };
    // The order matters: writeRecords hands the text to the storage, and only then can
    // commitStorage make it permanent.
    ASSERT_TRUE(insert("first") && (*cube)->writeRecords() && commitStorage(**cube));
    // The second text has reached the storage too, so the rollback must undo it there as well as
    // in memory.
    ASSERT_TRUE(insert("second") && (*cube)->writeRecords() && rollbackStorage(**cube));
    EXPECT_EQ((*cube)->texts.get(1, TextKind::Label), "first");
    ASSERT_EQ(qmdsmvClose(driver.driver, (*cube)->number), qmds::StatusOk);
    inAnotherProcess([&] {
        // This driver has a folder of its own, so the cube is opened by the path of the outer one.
        Driver other;
        const auto connection = other.open(driver.login().source);
        ASSERT_NE(connection, 0) << other.explain();
        EXPECT_EQ(other.context().find(connection)->texts.get(1, TextKind::Label), "first");
    });
}

// ---- Other storage libraries

TEST(StorageByName, ServesACube) {
    Driver driver;
    const Login login{1, "Memory store;sales", "ann", "secret"};
    // The context's pointer is weak. Without this one the library would end with the close below,
    // and the second open would find no cube.
    const auto kept = openLibrary(driver.context(), "memory store");  // its cubes go with it
    auto cube = createCube(driver.context(), login);
    ASSERT_TRUE(cube) << cube.error().text;
    ASSERT_TRUE((*cube)->texts.set(1, TextKind::Label, "Sales"));
    ASSERT_EQ(qmdsmvClose(driver.driver, (*cube)->number), qmds::StatusOk) << driver.explain();
    const auto connection = driver.open(login.source);
    ASSERT_NE(connection, 0) << driver.explain();
    EXPECT_EQ(driver.context().find(connection)->texts.get(1, TextKind::Label), "Sales");

    // The wrong password must not be served by the session that is open. The refusal carries the
    // library's own number and text.
    const auto refused = openCube(driver.context(), {1, login.source, "ann", "wrong"});
    ASSERT_FALSE(refused);
    EXPECT_EQ(refused.error().detail, 1017u);
    EXPECT_EQ(refused.error().text, "memory says no");
}

TEST(StorageByName, NeedsItsRequiredOperations) {
    auto library = platform::Library::open("QMDBME32.DLL");
    ASSERT_TRUE(library) << library.error().text;
    // The ending of the name that is held back, and whether binding still succeeds without it. The
    // first case holds back nothing.
    const std::pair<const char*, bool> cases[] = {
        {"", true}, {"DropListTable", true}, {"GetPIFBitmap", true}, {"LoadPIFBitmap", false}, {"Initial", false}};
    for (const auto& [missing, binds] : cases) {
        const auto operations = bindStorage("qmdbme", [&](const std::string& name) {
            // Every name ends with an empty string, so the first case needs the test for a
            // non-empty one.
            return name.ends_with(missing) && *missing ? nullptr : library->address(name);
        });
        EXPECT_EQ(operations.has_value(), binds) << missing;
        // Whenever binding succeeds, this operation stays null, so users of a library bound by
        // name can't count on it.
        EXPECT_TRUE(!operations || !operations->GetExtension);
    }
}

}  // namespace
}  // namespace local
