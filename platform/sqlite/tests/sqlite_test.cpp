/*
 * Checks the SQLite owners on a real file, which the fixture makes in a temporary folder of its
 * own for each test. The tests send values through bind and step, provoke failures of opening,
 * changing and binding, and let a transaction end without its commit.
 */
#include "platform/sqlite/sqlite.h"

#include <filesystem>

#include <gtest/gtest.h>

#include "platform/paths/paths.h"

namespace platform {

class Sqlite : public testing::Test {
  protected:
    void SetUp() override {
        // mkdtemp writes the folder's name over the X's, so the pattern must be a string that can
        // change.
        std::string pattern = joinPath(temporaryFolder(), "sqlite.XXXXXX");
        folder_ = ::mkdtemp(pattern.data());
        path_ = joinPath(folder_, "test?mode=memory.db");  // a name, not an address with options
        database_ = Database::open(path_, OpenMode::Create).value();
        // The column value has no type, so SQLite stores what is bound without converting it.
        ASSERT_TRUE(database_.execute("CREATE TABLE t (id INTEGER PRIMARY KEY, value)"));
    }
    void TearDown() override {
        // Closes the connection before its file goes. After a test that moved database_ away,
        // there is nothing to close.
        database_ = {};
        std::filesystem::remove_all(folder_);
    }

    std::string folder_, path_;
    Database database_;
};

TEST_F(Sqlite, ValuesComeBackAsTheyWentIn) {
    // The length is given because the text would otherwise end at its zero byte, as "a".
    const std::string text("a\0b", 3);
    const std::vector<std::uint8_t> bytes = {0, 255};
    Statement insert = database_.prepare("INSERT INTO t (value) VALUES (?)").value();
    ASSERT_TRUE(insert.bind(1, std::int64_t(1) << 60).run());
    ASSERT_TRUE(insert.bind(1, 0.1).run());
    ASSERT_TRUE(insert.bind(1, std::string_view(text)).run());
    ASSERT_TRUE(insert.bind(1, std::span(bytes)).run());
    // A span without an address must become an empty blob, not NULL. Since blob() is empty for
    // both, isNull() has to tell them apart below.
    ASSERT_TRUE(insert.bind(1, std::span<const std::uint8_t>()).run());
    ASSERT_TRUE(insert.bindNull(1).run());
    Database moved = std::move(database_);  // statements outlive the move

    Statement select = moved.prepare("SELECT value FROM t ORDER BY id").value();
    ASSERT_TRUE(*select.step());
    EXPECT_EQ(select.integer(0), std::int64_t(1) << 60);
    ASSERT_TRUE(*select.step());
    EXPECT_EQ(select.real(0), 0.1);
    ASSERT_TRUE(*select.step());
    EXPECT_EQ(select.text(0), text);
    ASSERT_TRUE(*select.step());
    EXPECT_TRUE(std::equal(bytes.begin(), bytes.end(), select.blob(0).begin(), select.blob(0).end()));
    ASSERT_TRUE(*select.step());
    EXPECT_FALSE(select.isNull(0));
    EXPECT_TRUE(select.blob(0).empty());
    ASSERT_TRUE(*select.step());
    EXPECT_TRUE(select.isNull(0));
    EXPECT_FALSE(*select.step());
}

TEST_F(Sqlite, FailuresTellTheFileAndDontPassAsSuccess) {
    EXPECT_FALSE(Database::open(path_, OpenMode::Create)) << "an existing file was taken for a new one";
    EXPECT_FALSE(Database::open(joinPath(folder_, "none"), OpenMode::Write)) << "a missing file was made";
    ASSERT_TRUE(database_.execute("INSERT INTO t VALUES (1, 1)"));
    Result<void> again = database_.execute("INSERT INTO t VALUES (1, 1)");
    ASSERT_FALSE(again);
    EXPECT_NE(again.error().text.find(path_), std::string::npos) << again.error().text;
    Statement insert = database_.prepare("INSERT INTO t (value) VALUES (?)").value();
    // The statement has one parameter, so bind(2, ...) fails; the failure waits until run() takes
    // its first step.
    EXPECT_FALSE(insert.bind(2, 1.0).run()) << "a value without a place was dropped";
}

TEST_F(Sqlite, TransactionRollsBackUnlessCommitted) {
    {
        Transaction lost = Transaction::begin(database_).value();
        ASSERT_TRUE(database_.execute("INSERT INTO t VALUES (1, 1)"));
    }
    Transaction kept = Transaction::begin(database_).value();
    ASSERT_TRUE(database_.execute("INSERT INTO t VALUES (2, 2)"));
    ASSERT_TRUE(kept.commit());
    // Row 1 was rolled back at the end of the block above; had it stayed, the sum would be 3.
    EXPECT_EQ(database_.integer("SELECT sum(id) FROM t"), 2);
}

}  // namespace platform
