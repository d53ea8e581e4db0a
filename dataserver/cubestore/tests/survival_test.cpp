// What other processes, kills, full disks and damage do to a cube file.
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <array>
#include <cstring>
#include <fstream>
#include <random>

#include "dataserver/cubestore/checkedpages.h"
#include "dataserver/cubestore/checksum.h"
#include "dataserver/cubestore/cubefile.h"
#include "dataserver/cubestore/packing.h"
#include "dataserver/cubestore/tests/cubes.h"
#include "platform/paths/paths.h"
#include "platform/result.h"
#include "platform/threads/tests/quietfork.h"

namespace cubestore {
namespace {

using testing::Block;
using testing::recordsOf;
using testing::TestCube;

// A process of its own, killed with the object. It tells its progress in single bytes.
class Child {
  public:
    // Forks at once. The child runs `work` with a callable that writes one byte to the pipe, then
    // leaves through _exit(), so it never returns into the test runner or runs its exit handlers.
    template <class Work>
    explicit Child(Work work) {
        std::array<int, 2> pipe;
        EXPECT_EQ(::pipe(pipe.data()), 0);
        process_ = ::testing::quietFork();
        if (process_ == 0) {
            ::close(pipe[0]);
            work([&](char progress) { (void)!::write(pipe[1], &progress, 1); });
            ::_exit(0);
        }
        ::close(pipe[1]);
        // The parent has just closed its copy of the write end. Were it still open, read() could
        // never report the end of the pipe, and next() would block once the child has gone.
        progress_ = pipe[0];
    }
    ~Child() { kill(); }
    // Blocks until a byte comes or the child's end of the pipe closes. As 0 stands for the end, a
    // child must not tell 0 as progress.
    char next() const {  // 0: the child is gone
        char progress = 0;
        return ::read(progress_, &progress, 1) == 1 ? progress : 0;
    }
    // Reads up to the end of the pipe, so it returns only once the child is gone: call kill()
    // first. Bytes that next() has taken don't count, and 0 means that none were left.
    char last() const {  // of all that is left to read
        char progress = 0;
        while (const char found = next()) progress = found;
        return progress;
    }
    // SIGKILL gives the child no chance to tidy up. Waiting for it makes sure that its locks and
    // its pipe end are released before the test goes on. The zero makes a second call, such as the
    // destructor's, do nothing; the read end stays open so that last() works afterwards.
    void kill() {
        if (!process_) return;
        ::kill(process_, SIGKILL);
        ::waitpid(process_, nullptr, 0);
        process_ = 0;
    }

  private:
    pid_t process_ = 0;
    int progress_ = -1;
};

// Gives 0 when the cube opens, else the error's number. The file is closed again on return, so one
// probe doesn't lock out the next.
int openError(const std::string& path, CubeMode mode) {
    const auto file = CubeFile::open(path, mode);
    return file ? 0 : file.error().number;
}

// Another process holds the cube in one mode while this one tries everything else. Packing and
// destroying need the cube alone, so even a mere reader holds them off.
TEST(CubeLocks, ReadersShareAndAnUpdaterIsAlone) {
    TestCube cube;
    for (const auto mode : {CubeMode::Query, CubeMode::Update}) {
        Child other([&](auto tell) {
            const auto file = CubeFile::open(cube.path, mode);
            tell(file ? 'o' : 'f');
            ::pause();
        });
        // Waits until the other process has the cube open; without this the probes below could run
        // before its lock is there.
        ASSERT_EQ(other.next(), 'o');
        const bool reads = mode == CubeMode::Query;
        EXPECT_EQ(openError(cube.path, CubeMode::Query), reads ? 0 : InUse);
        EXPECT_EQ(openError(cube.path, CubeMode::Update), InUse);
        EXPECT_EQ(packCube(cube.path).error().number, InUse);
        EXPECT_EQ(CubeFile::destroy(cube.path).error().number, InUse);
        other.kill();
        // The holder was killed without closing the file, so this shows that a lock ends with its
        // process and leaves nothing behind to clear.
        EXPECT_EQ(openError(cube.path, CubeMode::Update), 0);
    }
}

constexpr std::uint32_t States = 40, Owners = 60;

// Writes state `number` into every record and block, old ones and a new one.
platform::Result<void> writeState(CubeFile& file, std::uint32_t number) {
    // One state is 60 category records and 60 * 16 = 960 blocks, enough for a kill to fall in the
    // midst of it.
    for (std::uint32_t id = 1; id <= Owners; ++id) {
        // The first word is the id by which the record is found again, the second is the state;
        // the other 15 stay zero.
        std::array<std::uint32_t, 17> category{id, number};
        StorageRecord record{category.data(), sizeof category};
        // Three outcomes: an error, true for a record that was replaced, false for one that isn't
        // there yet. Only false leads to the insert, as in the first state of a new cube.
        const auto updated = file.update(RecordKind::Category, record);
        if (!updated) return platform::fail(updated.error());
        if (!*updated)
            if (const auto added = file.insert(RecordKind::Category, record); !added)
                return platform::fail(added.error());
        std::vector<Block> blocks;
        for (std::uint16_t i = 0; i < 16; ++i)
            blocks.push_back(Block::filled(id, i, 0, 1700, static_cast<int>(number)));
        TRY(file.putBitmaps(recordsOf(blocks)));
    }
    return {};
}

// The state that the whole cube is in; -1: several at once.
int stateOf(const std::string& path) {
    // Takes the state from the first category and holds every other record and block against it,
    // so a mixture of two commits shows as -1.
    const auto file = CubeFile::open(path, CubeMode::Query);
    EXPECT_TRUE(file) << file.error().text;
    if (!file) return -1;
    int state = -1;
    for (std::uint32_t id = 1; id <= Owners; ++id) {
        std::array<std::uint32_t, 17> category{id};
        StorageRecord record{category.data(), sizeof category};
        // Comparing with true puts a failed read and a missing row together: both mean that the
        // state isn't whole.
        if ((*file)->get(RecordKind::Category, record) != true) return -1;
        if (id == 1) state = static_cast<int>(category[1]);
        if (static_cast<int>(category[1]) != state) return -1;
        for (std::uint16_t i = 0; i < 16; ++i) {
            auto block = Block::room(id, i);
            auto found = block.record();
            if ((*file)->getBitmaps({&found, 1}) != true) return -1;
            // The block was made with room to read into. It is cut to the size found, else the
            // unused rest would make equal contents differ.
            block.data.resize(found.dataSize);
            if (block.data != Block::filled(id, i, 0, 1700, state).data) return -1;
        }
    }
    return state;
}

TEST(CubeSurvival, AKillAtAnyMomentLeavesTheOldOrTheNewState) {
    TestCube cube;
    {
        auto file = cube.open(CubeMode::Update);
        ASSERT_TRUE(writeState(*file, 1) && file->commit());
    }
    // The fixed seed repeats the same delays in each run, though where in a commit the kill falls
    // still depends on the machine.
    std::mt19937 random(7);
    for (int round = 0; round < 25; ++round) {
        // Each round goes on from what the last kill left, so a cube that has been recovered must
        // also take new commits.
        const int before = stateOf(cube.path);
        ASSERT_GT(before, 0) << "round " << round;
        Child writer([&](auto tell) {
            const auto file = CubeFile::open(cube.path, CubeMode::Update);
            // At most 99 states a round, told as the distance from `before`, so that each fits
            // into one char.
            for (int state = before + 1; file && state < before + 100; ++state) {
                if (!writeState(**file, static_cast<std::uint32_t>(state))) break;
                if ((*file)->commit()) tell(static_cast<char>(state - before));
            }
        });
        // Any moment of the commits that follow the first, writing included.
        writer.next();
        ::usleep(random() % 30'000);
        writer.kill();
        // next() has already taken the byte for the first commit, so an empty pipe stands for 1.
        // The kill can fall after a commit and before its byte, hence the two states allowed: with
        // `before` 5 and the bytes 1, 2, 3 told, the cube must be in state 8 or 9.
        const int last = std::max<int>(writer.last(), 1);
        const int after = stateOf(cube.path);
        EXPECT_TRUE(after == before + last || after == before + last + 1) << before << ' ' << last << ' ' << after;
    }
}

TEST(CubeSurvival, AFullDiskLeavesTheOldState) {
    TestCube cube;
    {
        auto file = cube.open(CubeMode::Update);
        ASSERT_TRUE(writeState(*file, 1) && file->commit());
    }
    // The limit is set in a child because it holds for a whole process and would hit the test
    // runner too. Each letter names the step that went wrong; '+' is told only when all went as
    // expected.
    Child writer([&](auto tell) {
        ::signal(SIGXFSZ, SIG_IGN);
        // 3 MiB for any one file. With SIGXFSZ ignored, a write beyond this returns an error
        // instead of ending the process.
        const rlimit limit{3 << 20, 3 << 20};
        ::setrlimit(RLIMIT_FSIZE, &limit);
        const auto file = CubeFile::open(cube.path, CubeMode::Update);
        if (!file) return tell('o');
        if (!writeState(**file, 2)) return tell('w');
        // More than the file may hold: some write or the commit has to fail, and nothing is taken after that.
        platform::Result<bool> added = true;
        for (std::uint32_t owner = 1000; added && owner < 1400; ++owner) {
            std::vector<Block> blocks;
            for (std::uint16_t i = 0; i < 8; ++i) blocks.push_back(Block::filled(owner, i, 0, 1791));
            added = (*file)->insertBitmaps(recordsOf(blocks));
        }
        // When every insert was taken, the commit has to be what fails; 'c' tells that it didn't.
        if (added && (*file)->commit()) return tell('c');
        // After the failure neither a further change nor a commit may succeed, as it could store
        // part of what was meant. Only rollback() makes the file usable again, and state 3 then
        // fits because it replaces rows that are there.
        if ((*file)->removeAll(RecordKind::Category)) return tell('t');
        if ((*file)->commit()) return tell('C');
        if (!(*file)->rollback() || !writeState(**file, 3) || !(*file)->commit()) return tell('r');
        tell('+');
    });
    EXPECT_EQ(writer.next(), '+');
    // The child closes its cube before it exits, so the end of the pipe also means that stateOf()
    // finds the cube free.
    EXPECT_EQ(writer.next(), 0);
    EXPECT_EQ(stateOf(cube.path), 3);
}

TEST(PackedCubes, OpenAgainAfterUnpacking) {
    TestCube cube;
    {
        auto file = cube.open(CubeMode::Update);
        ASSERT_TRUE(writeState(*file, 5) && file->commit());
    }
    ASSERT_TRUE(packCube(cube.path));
    EXPECT_EQ(openError(cube.path, CubeMode::Query), Packed);
    EXPECT_EQ(openError(cube.path, CubeMode::Update), Packed);
    ASSERT_TRUE(packCube(cube.path));  // is packed already
    // Kept to make the damaged variants from and to put the good file back afterwards.
    const auto packed = *platform::readFile(cube.path);

    // A changed or cut file is refused and stays as it is.
    for (const auto& damaged : {packed.substr(0, packed.size() - 5), packed + "x",
                                packed.substr(0, 5000) + "x" + packed.substr(5001), packed.substr(0, 4)}) {
        // The four variants lack the last 5 bytes, have one too many, differ in byte 5000, or are
        // only 4 bytes long. The third needs a packed file of more than 5000 bytes whose byte 5000
        // isn't an 'x' already. The temporary stream closes at the end of the statement, so the
        // bytes are in the file before it is unpacked.
        std::ofstream(cube.path, std::ios::binary) << damaged;
        EXPECT_EQ(unpackCube(cube.path).error().number, Damaged);
        EXPECT_EQ(*platform::readFile(cube.path), damaged);
    }
    std::ofstream(cube.path, std::ios::binary) << packed;
    ASSERT_TRUE(unpackCube(cube.path));
    // Unpacking a cube that isn't packed succeeds and changes nothing; the next test relies on it.
    ASSERT_TRUE(unpackCube(cube.path));
    EXPECT_EQ(stateOf(cube.path), 5);
}

TEST(PackedCubes, AKillWhilePackingLosesNothing) {
    TestCube cube;
    {
        auto file = cube.open(CubeMode::Update);
        ASSERT_TRUE(writeState(*file, 5) && file->commit());
    }
    std::mt19937 random(3);
    for (int round = 0; round < 15; ++round) {
        Child packer([&](auto tell) {
            tell('s');
            // Runs until it is killed, so the kill can fall into packing, unpacking or the moment
            // between.
            for (;;) (void)packCube(cube.path), (void)unpackCube(cube.path);
        });
        packer.next();
        ::usleep(random() % 20'000);
        packer.kill();
        // The cube may be left packed or not. One call must do for both, and it gives the next
        // round an unpacked cube to start from.
        ASSERT_TRUE(unpackCube(cube.path));
        ASSERT_EQ(stateOf(cube.path), 5);
    }
}

// ---- Damage

// Reads everything; true: all is as it was written. Errors are fine, other values aren't.
void expectTruthOrError(const std::string& path, const std::string& what) {
    const auto file = CubeFile::open(path, CubeMode::Query);
    if (!file) return;
    // Takes every seventh owner, 1, 8 and so on to 57, which keeps the many calls for single
    // damaged bytes quick.
    for (std::uint32_t id = 1; id <= Owners; id += 7) {
        std::array<std::uint32_t, 17> category{id};
        StorageRecord record{category.data(), sizeof category};
        const auto found = (*file)->get(RecordKind::Category, record);
        // A record reported as missing fails here just as a wrong state does: it was written, so
        // its absence isn't the truth.
        ASSERT_TRUE(!found || (*found && category[1] == 1)) << what;

        std::vector<Block> blocks;
        for (std::uint16_t i = 0; i < 16; ++i) blocks.push_back(Block::room(id, i));
        auto records = recordsOf(blocks);
        // Only an error skips the owner. An answer that blocks are missing goes on to the
        // comparison and fails there.
        if (!(*file)->getBitmaps(records)) continue;
        for (std::uint16_t i = 0; i < 16; ++i) {
            blocks[i].data.resize(records[i].dataSize);
            ASSERT_EQ(blocks[i].data, Block::filled(id, i, 0, 1700, 1).data) << what;
        }
    }
}

TEST(DamagedCubes, GiveErrorsOrTheTruth) {
    TestCube cube;
    {
        auto file = cube.open(CubeMode::Update);
        ASSERT_TRUE(writeState(*file, 1) && file->commit());
    }
    const auto sound = *platform::readFile(cube.path);
    std::vector<std::size_t> places;
    for (std::size_t i = 0; i < 100; ++i) places.push_back(i);  // the file's header
    std::mt19937 random(11);
    // Steps by pages of 65536 bytes and adds 26 places for each, so 10 pages give 100 + 260
    // places. The random ones stay inside `sound` only while the file's length is a multiple of
    // the page size.
    for (std::size_t page = 0; page < sound.size(); page += 65536) {
        for (std::size_t i = 0; i < 16; ++i) places.push_back(page + i);  // each page's head
        for (int i = 0; i < 10; ++i) places.push_back(page + random() % 65536);
    }
    std::fstream file(cube.path, std::ios::binary | std::ios::in | std::ios::out);
    for (const auto place : places) {
        // Flips exactly one bit, so the byte always differs from the sound one.
        const char flipped = static_cast<char>(sound[place] ^ (1 << random() % 8));
        file.seekp(static_cast<std::streamoff>(place)).put(flipped).flush();
        expectTruthOrError(cube.path, "byte " + std::to_string(place));
        // Puts the byte back, so that each round tests one damage alone; the check after the loop
        // confirms that the file is whole again.
        file.seekp(static_cast<std::streamoff>(place)).put(sound[place]).flush();
    }
    expectTruthOrError(cube.path, "sound");
    // Cuts one byte, then a tenth more each time. Integer division takes length 1 to 0, which ends
    // the loop.
    for (std::size_t length = sound.size() - 1; length > 0; length = length * 9 / 10) {
        ASSERT_EQ(::truncate(cube.path.c_str(), static_cast<off_t>(length)), 0);
        expectTruthOrError(cube.path, "length " + std::to_string(length));
    }
}

TEST(DamagedCubes, ForeignFilesAreRefused) {
    const std::pair<const char*, int> cases[] = {
        {"PRAGMA application_id=1", NotACube},
        {"PRAGMA user_version=2", NewerFormat},
        {"PRAGMA user_version=0", Damaged},
        {"CREATE TABLE more (x)", Damaged},
        {"CREATE TRIGGER t AFTER INSERT ON record BEGIN DELETE FROM bitmap; END", Damaged},
        {"ALTER TABLE record RENAME TO r; CREATE VIEW record AS SELECT kind, key, data FROM r", Damaged},
    };
    for (const auto& [sql, error] : cases) {
        TestCube cube;
        {
            // The change goes through the database layer, so the file stays a database that can be
            // read and only its contents are foreign. The block closes it before the cube is
            // opened.
            auto database = platform::Database::open(cube.path, platform::OpenMode::Write, checkedPages());
            ASSERT_TRUE(database && database->execute(sql)) << sql;
        }
        EXPECT_EQ(openError(cube.path, CubeMode::Query), error) << sql;
        EXPECT_EQ(openError(cube.path, CubeMode::Update), error) << sql;
    }
    const testing::TestFolder folder;
    std::ofstream(folder / "text") << std::string(100'000, 'x');
    std::ofstream(folder / "empty");
    EXPECT_EQ(openError(folder / "text", CubeMode::Query), NotACube);
    EXPECT_EQ(openError(folder / "empty", CubeMode::Update), NotACube);
    // The empty name gives the folder itself: it exists but can't be read as a file, and gets the
    // same error as a name that isn't there.
    EXPECT_EQ(openError(folder / "", CubeMode::Query), Unreadable);
    EXPECT_EQ(openError(folder / "nothing", CubeMode::Query), Unreadable);
    EXPECT_EQ(CubeFile::create(folder / "text").error().number, AlreadyExists);
    // An empty file counts as free for a new cube, while the one with text above is left alone.
    EXPECT_TRUE(CubeFile::create(folder / "empty"));
}

// Rows whose checksum is right and whose content isn't, as from a faulty writer.
TEST(DamagedCubes, RowsAreCheckedBeyondTheirChecksum) {
    const GroupKey key{7, 0, 1, 0};
    std::vector<Block> blocks;
    GroupRow row;
    // Only blocks 0, 2, 4 and 6 are present, with byte ranges 0 to 10, 2 to 210, 4 to 410 and 6 to
    // 610, so the row has gaps as well as blocks of several sizes.
    for (std::uint16_t i = 0; i < 8; i += 2) {
        blocks.push_back(Block::filled(7, i, i, 100 * i + 10));
        row.set(i, {blocks.back().head.status, blocks.back().head.firstByte, blocks.back().head.lastByte, {}});
    }
    // The bytes are attached in a second pass, once `blocks` no longer grows: blocks[3] goes to
    // place 6.
    for (std::uint16_t i = 0; i < 4; ++i) row.blocks[i * 2].data = blocks[i].data;
    std::vector<std::uint8_t> sound, changed;
    row.write(key, sound);
    std::mt19937 random(5);
    int refused = 0;
    for (int round = 0; round < 20'000; ++round) {
        changed = sound;
        // Three rounds of four keep the length; the others get 4 to 43 bytes, which always leaves
        // room for the checksum.
        changed.resize(random() % 4 ? sound.size() : 4 + random() % 40);
        for (int i = 0; i < 3; ++i) changed[random() % std::min<std::size_t>(changed.size(), 30)] = random() & 0xff;
        const auto content = changed.size() - 4;
        // The sum covers the key and all but the last 4 bytes, which hold it. Made anew after the
        // changes, it leaves read() only the content to object to.
        const auto sum = checksum(&key, sizeof key, changed.data(), content);
        std::memcpy(changed.data() + content, &sum, 4);
        GroupRow read;
        if (!read.read(key, changed)) {
            ++refused;
            continue;
        }
        // A changed row may still be accepted, but then each block in it must be sound, as later
        // code works on it without another look.
        for (int i = 0; i < GroupBlocks; ++i) ASSERT_TRUE(!read.has(i) || isSound(read.blocks[i]));
    }
    // Guards the test itself: if fewer than half of the rows were refused, the changes would
    // hardly reach the checks.
    EXPECT_GT(refused, 10'000);
}

}  // namespace
}  // namespace cubestore
