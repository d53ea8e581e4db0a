/*
 * Tests the sorted record sets and the folders their files lie in. Most tests fill a set with the
 * same 5000 records, once with memory for all of them or with so little that parts are written to
 * two directories, then sort and read it. The others prepare files or folders by hand to see what
 * is refused, removed or left alone. The fixture's directories are shared by the sets of a test,
 * which all have the same name.
 */
#include "builder/engine/build/workset.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "platform/tests/settingsfolder.h"

namespace engine {
namespace {

class WorkSetTest : public testing::Test {
  protected:
    // Records in disorder with many equal keys; their values tell when they came.
    void fill(WorkSet& set) const {
        // 7919 has no factor in common with 50, nor 104729 with 3, so the records spread over 150
        // pairs of words, 33 or 34 to each. Records 1 and 151, for example, both get the words 19
        // and 2.
        for (std::uint32_t i = 0; i < Records; ++i) {
            const RecordView record(set.add(1), layout);
            record.word(0) = i * 7919 % 50;
            record.word(1) = i * 104729 % 3;
            record.value(0) = i;
        }
    }
    std::vector<std::string> files() const {
        std::vector<std::string> names;
        for (const auto& file : std::filesystem::recursive_directory_iterator(folder.file("")))
            if (file.is_regular_file()) names.push_back(file.path());
        return names;
    }
    WorkRoom room(std::size_t memory) { return {&directories, "0D", memory}; }

    static constexpr std::uint32_t Records = 5000;
    RecordLayout layout{.cell = 2, .values = 1};
    platform::SettingsFolder folder;
    WorkDirectories directories;

    void SetUp() override { directories.use(folder.file("one") + ";" + folder.file("two")); }
};

TEST_F(WorkSetTest, GivesRecordsInOrderFromMemoryAndFromParts) {
    // Words 0, 4, 8 and so on share the head 0, so with this table a record with word 4 comes
    // before one with word 1.
    const std::vector<std::uint32_t> heads = [] {
        std::vector<std::uint32_t> table(50);
        for (std::uint32_t i = 0; i < 50; ++i) table[i] = i % 4;
        return table;
    }();
    // The first size holds all records, the second forces parts; both must give the same order.
    for (const std::size_t memory : {std::size_t{1} << 20, std::size_t{20'000}})
        for (const LeadingKey& leading : {LeadingKey{}, LeadingKey{0, heads}}) {
            WorkSet set(layout, room(memory));
            fill(set);
            EXPECT_EQ(files().empty(), memory > 100'000);
            std::size_t seen = 0;
            // Read in two shares, 0 and 1 of 2, which together must cover the set, before it is
            // sorted.
            set.forEach([&](const RecordView&) { ++seen; }, 0, 2);
            set.forEach([&](const RecordView&) { ++seen; }, 1, 2);
            EXPECT_EQ(seen, Records);
            set.sort(leading);
            using Key = std::tuple<std::uint32_t, std::uint32_t, std::uint32_t, double>;
            // Below the first possible key, since record 0 has both words 0 and the value 0.
            Key last{0, 0, 0, -1};
            std::size_t count = 0;
            while (std::byte* const bytes = set.next()) {
                const RecordView record(bytes, layout);
                const std::uint32_t word = record.word(0);
                // The value is the number of the record's arrival. With it in the key, the strict
                // comparison also proves that equal records keep their order, even when they lie
                // in different parts.
                const Key key{leading.table.empty() ? 0 : heads[word], word, record.word(1), record.value(0)};
                ASSERT_LT(last, key);
                last = key;
                ++count;
            }
            EXPECT_EQ(count, Records);
            EXPECT_EQ(set.error(), MessageId::None);
        }
    // The sets are gone by now and must have taken their parts with them, though the directories
    // are still in use.
    EXPECT_TRUE(files().empty());
}

TEST_F(WorkSetTest, GoesOnFromABookmark) {
    for (const std::size_t memory : {std::size_t{1} << 20, std::size_t{20'000}}) {
        WorkSet set(layout, room(memory));
        fill(set);
        set.sort();
        const auto rest = [&] {
            std::vector<double> values;
            while (std::byte* const record = set.next()) values.push_back(RecordView(record, layout).value(0));
            return values;
        };
        for (int i = 0; i < 1234; ++i) set.next();
        const WorkSet::Bookmark place = set.tell();
        // Reads to the end, so that seek() has to go back.
        const std::vector<double> wanted = rest();
        EXPECT_EQ(wanted.size(), Records - 1234);
        set.seek(place);
        EXPECT_EQ(rest(), wanted);
        // Without a bookmark it starts again at the first record.
        set.seek();
        EXPECT_EQ(rest().size(), Records);
    }
}

TEST_F(WorkSetTest, IsTakenUpAgainFromItsFiles) {
    WorkSet closed(layout, room(20'000)), set(layout, room(20'000));
    // Nothing has been written under this name yet. The failure must not keep the later reopen()
    // from working.
    EXPECT_EQ(set.reopen(), MessageId::CannotOpenFile);
    fill(closed);
    ASSERT_EQ(closed.close(), MessageId::None);
    ASSERT_EQ(set.reopen(), MessageId::None);
    EXPECT_EQ(set.size(), Records);
    // Added to the parts taken over, under the part numbers that follow, so the set ends with
    // twice the records.
    fill(set);
    set.sort();
    std::size_t count = 0;
    while (set.next()) ++count;
    EXPECT_EQ(count, 2 * Records);
}

TEST_F(WorkSetTest, RefusesAPartOfAnotherKind) {
    WorkSet set(layout, room(20'000));
    fill(set);
    std::fstream part(files().front(), std::ios::in | std::ios::out | std::ios::binary);
    // Behind the "PK" of the head. The reader compares the whole head, so these two bytes are
    // enough to refuse the file.
    part.seekp(2);
    part << "01";  // compressed
    part.close();
    set.sort();
    EXPECT_EQ(set.next(), nullptr);
    EXPECT_EQ(set.error(), MessageId::TemporaryFileCorrupted);
}

TEST_F(WorkSetTest, RemovesWhatKilledProcessesLeft) {
    // All lie in the first directory. The last has the length of a work folder's name, but small
    // letters that are no digits of it.
    const std::string killed = folder.file("one/0XAAAA"), alive = folder.file("one/0XBBBB"),
                      loading = folder.file("one/0XCCCC"), others = folder.file("one/0Xfile");
    for (const std::string& left : {killed, alive, loading, others}) std::filesystem::create_directories(left);
    std::ofstream(killed + "/0D") << "records";
    std::ofstream(loading + "/17.pdp.001") << "rows";
    // Held until the end of the test, as a running process would hold it.
    const FileLock process = FileLock::existing(alive);
    directories.clean();
    EXPECT_FALSE(std::filesystem::exists(killed));
    for (const std::string& left : {alive, loading, others}) EXPECT_TRUE(std::filesystem::exists(left)) << left;
}

TEST_F(WorkSetTest, TellsOfAFullDisk) {
    // A device, not a directory, so no folder can be made below it. The set meets this when it
    // first writes a part, and fill() must still run to its end.
    directories.use("/dev/full/work");
    WorkSet set(layout, room(20'000));
    fill(set);
    EXPECT_EQ(set.error(), MessageId::CannotCreateDirectory);
    EXPECT_EQ(set.next(), nullptr);
}

}  // namespace
}  // namespace engine
