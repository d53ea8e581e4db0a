// What a store's file keeps, and what opening does with files that are old, new, cut short or damaged.
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <array>
#include <csignal>
#include <filesystem>
#include <fstream>
#include <random>

#include "platform/paths/paths.h"
#include "platform/recordstore/index.h"
#include "platform/recordstore/list.h"

namespace recordstore {
namespace {

using platform::OpenMode;

// Has a field of each sort that a file must bring back: plain numbers, a shared text, a text of
// its own and the links of a list.
struct Account {
    std::uint32_t number = 0;
    std::int64_t balance = 0;
    Tag owner;
    Text notes;
    Links<Account> links;
    ROOT_RECORD(Account, number, balance, owner, notes, links)
};
struct Bank {
    Ref<Account> accounts;
    ROOT_RECORD(Bank, accounts)
};
constexpr List accountsOf{&Bank::accounts, &Account::links};
// The number alone identifies an account, so the first part of the key is always 0, in find as
// well.
const Index<Account> accountByNumber([](Ref<Account> account) { return Key(0, account->number); });

// Each test has a path of its own. The temporary file behind it is held until the test ends, and
// the stores are made and opened at that path.
class StoreFileTest : public testing::Test {
  protected:
    StoreFileTest() {
        registerType<Account>();
        registerType<Bank>();
        auto file = platform::TemporaryFile::create();
        path = file->path();
        reserved = std::make_unique<platform::TemporaryFile>(std::move(*file));
    }

    ~StoreFileTest() override { Store::remove(path); }

    // Accounts 1 to `count`, whose balances add up to 0.
    std::unique_ptr<Store> makeBank(unsigned count) {
        auto store = Store::create(path);
        EXPECT_TRUE(store) << store.error().text;
        const Ref<Bank> bank = make<Bank>();
        for (unsigned i = 1; i <= count; ++i) {
            const Ref<Account> account = make<Account>();
            edit(account).number = i;
            // Seven texts for all accounts, so each is shared: account 321 has "owner 6", as 321 =
            // 45 * 7 + 6.
            setTag(edit(account).owner, "owner " + std::to_string(i % 7));
            // The length follows from the number, so a reader can check the notes without a copy:
            // 321 * 13 = 4173 gives 173 characters.
            setText(edit(account).notes, std::string(i * 13 % 2000, 'n'));
            accountsOf.addLast(bank, account);
            accountByNumber.add(account);
        }
        EXPECT_TRUE((*store)->commit());
        return std::move(*store);
    }

    std::unique_ptr<platform::TemporaryFile> reserved;
    std::string path;
};

TEST_F(StoreFileTest, HoldsWhatWasCommitted) {
    // Declared outside the block because references are numbers that stay the same when the file
    // is opened again.
    Ref<Account> kept, dropped;
    {
        const auto store = makeBank(500);
        kept = accountByNumber.find({0, 321});
        dropped = accountByNumber.find({0, 123});
        accountByNumber.remove(dropped);
        // 64 is the number of the bank, the first record that makeBank makes.
        accountsOf.remove(Ref<Bank>(64), dropped);
        drop(dropped);
        ASSERT_TRUE(store->commit());
        // The store goes away with this change pending, so the balance must be 0 after opening.
        edit(kept).balance = 99;  // not committed
    }
    const auto store = Store::open(path, OpenMode::Write);
    ASSERT_TRUE(store) << store.error().text;
    EXPECT_FALSE((*store)->fromNewerVersion());
    EXPECT_EQ(accountByNumber.find({0, 321}), kept);
    EXPECT_EQ(kept->balance, 0);
    EXPECT_EQ(kept->notes.view(), std::string(321 * 13 % 2000, 'n'));
    EXPECT_EQ(kept->owner, findTag("owner 6"));
    EXPECT_FALSE(accountByNumber.find({0, 123}));
    // Asks by number and answers false, where following the reference would throw.
    EXPECT_FALSE(isA<Account>(dropped.number));
    unsigned expected = 0;
    // The list must be in its old order with one gap: at the 123rd account `expected` becomes 123
    // and is moved on to 124, so the 499 accounts end at 500.
    for (Ref<Account> account : accountsOf.of(Ref<Bank>(64)))
        EXPECT_EQ(account->number, ++expected == 123 ? ++expected : expected);
    EXPECT_EQ(expected, 500u);
    // A free number is given again now.
    bool again = false;
    // Opening the file makes the number of a dropped record free, unlike a commit in a store that
    // stays open.
    for (int i = 0; i < 200 && !again; ++i) again = make<Account>() == dropped;
    EXPECT_TRUE(again);
}

// The process dies at any moment while it moves money about: the books balance afterwards.
TEST_F(StoreFileTest, SurvivesAKilledWriter) {
    // The writer is killed 500 microseconds later in each round, from 0 to 5500, to hit different
    // moments of its commits.
    for (int round = 0; round < 12; ++round) {
        // makeBank creates the store anew, which needs an empty file.
        ASSERT_EQ(::truncate(path.c_str(), 0), 0);
        // The writer sends a byte once its bank is committed. Without this wait the kill could
        // come before the 300 accounts are there.
        int ready[2];
        ASSERT_EQ(::pipe(ready), 0);
        const pid_t writer = ::fork();
        if (writer == 0) {
            const auto store = makeBank(300);
            (void)!::write(ready[1], "!", 1);
            // Seeded by the round, so each writer makes other transfers.
            const auto any = [random = std::mt19937(round)](Number below) mutable { return Number(random() % below); };
            for (auto next = any;;) {
                const std::int64_t amount = next(1000);
                // Both edits go into one commit. With an amount of 250, one account gets 250 and
                // another loses 250, so every committed state adds up to 0 and half a commit would
                // show in the sum. Drawing the same account twice changes nothing.
                edit(accountByNumber.find({0, 1 + next(300)})).balance += amount;
                edit(accountByNumber.find({0, 1 + next(300)})).balance -= amount;
                // _exit, because the child must not return into the test and run the fixture's
                // destructor, which removes the parent's file.
                if (!store->commit()) ::_exit(1);
            }
        }
        char byte;
        ASSERT_EQ(::read(ready[0], &byte, 1), 1);
        ::usleep(static_cast<useconds_t>(500 * round));
        ::kill(writer, SIGKILL);
        ::waitpid(writer, nullptr, 0);
        ::close(ready[0]);
        ::close(ready[1]);

        // Opening has to cope with whatever the killed writer left unfinished.
        const auto store = Store::open(path, OpenMode::Write);
        ASSERT_TRUE(store) << store.error().text;
        std::int64_t sum = 0;
        unsigned count = 0;
        forEach<Account>([&](Ref<Account> account) {
            sum += account->balance;
            ++count;
        });
        EXPECT_EQ(sum, 0);
        EXPECT_EQ(count, 300u);
    }
}

TEST_F(StoreFileTest, DamageIsFoundOrHarmless) {
    // The returned store is destroyed at once, so the file is closed before its bytes are read.
    makeBank(200);
    const std::string whole = *platform::readFile(path);
    std::mt19937 random(1);
    int refused = 0;
    for (int round = 0; round < 300; ++round) {
        std::string bytes = whole;
        // Every tenth round cuts the file at a random length; the others overwrite 1 to 8 random
        // bytes, which may hit places that hold no data.
        if (round % 10 == 0)
            bytes.resize(random() % bytes.size());
        else
            for (unsigned n = 1 + random() % 8; n > 0; --n)
                bytes[random() % bytes.size()] = static_cast<char>(random());
        std::filesystem::remove(path);  // one that is emptied and written again waits for the disk
        std::ofstream(path, std::ios::binary) << bytes;
        const auto store = Store::open(path, OpenMode::Read);
        if (!store) {
            ++refused;
            continue;
        }
        // The file was accepted, so what it gives must still fit what makeBank wrote: the length
        // of the notes follows from the number.
        forEach<Account>([](Ref<Account> account) {
            EXPECT_LE(account->number, 200u);
            EXPECT_EQ(account->notes.view().size(), account->number * 13 % 2000);
        });
    }
    // Without this the test would also pass if opening accepted every file.
    EXPECT_GT(refused, 100);
    std::ofstream(path, std::ios::trunc) << "a text file that is no store at all";
    EXPECT_FALSE(Store::open(path, OpenMode::Read));
    EXPECT_FALSE(Store::open(path + ".missing", OpenMode::Read));
    // The path still holds the text: create doesn't write over a file with other content.
    EXPECT_FALSE(Store::create(path));
}

// The same record as three versions of a program know it.
namespace first {
struct Setting {
    std::int16_t offset = 0;
    Tag name;
    std::array<std::uint8_t, 2> marks{};
    ROOT_RECORD(Setting, offset, name, marks)
};
}  // namespace first
namespace second {
// Against the first one, a field is new, the order differs, offset grows from 16 to 32 bits and
// marks from 2 to 4 elements.
struct Setting {
    std::uint64_t added = 7;
    Tag name;
    std::int32_t offset = 0;
    std::array<std::uint8_t, 4> marks{};
    ROOT_RECORD(Setting, added, name, offset, marks)
};
}  // namespace second
namespace early {
struct Setting {
    std::int16_t offset = 0;
    ROOT_RECORD(Setting, offset)
};
}  // namespace early

TEST_F(StoreFileTest, RecordsOfOtherVersionsOpen) {
    registerType<first::Setting>();
    Ref<first::Setting> old;
    {
        const auto store = Store::create(path);
        old = make<first::Setting>();
        edit(old).offset = -12;
        edit(old).marks = {3, 4};
        setTag(edit(old).name, "depth");
        ASSERT_TRUE((*store)->commit());
    }
    // Takes the place of the first Setting, as if a later program opened the file. It comes after
    // the block has closed the store.
    registerType<second::Setting>();
    const Ref<second::Setting> setting(old.number);
    // The first opening converts: -12 keeps its sign in the wider field and marks is filled up
    // with zeros. 70000 doesn't fit 16 bits, so the second opening shows that the commit wrote the
    // record in its new layout.
    for (int opened = 0; opened < 2; ++opened) {
        const auto store = Store::open(path, OpenMode::Write);
        ASSERT_TRUE(store) << store.error().text;
        EXPECT_FALSE((*store)->fromNewerVersion());
        EXPECT_EQ(setting->offset, opened == 0 ? -12 : 70000);
        EXPECT_EQ(setting->name.view(), "depth");
        EXPECT_EQ(setting->marks, (std::array<std::uint8_t, 4>{3, 4, 0, 0}));
        edit(setting).offset = 70000;
        ASSERT_TRUE((*store)->commit());
    }
}

TEST_F(StoreFileTest, ANewerVersionIsSeen) {
    registerType<second::Setting>();
    {
        const auto store = Store::create(path);
        make<second::Setting>();
        ASSERT_TRUE((*store)->commit());
    }
    // This one knows only offset. The file still opens, but has to report the fields that the
    // program lacks.
    registerType<early::Setting>();
    const auto store = Store::open(path, OpenMode::Write);
    ASSERT_TRUE(store) << store.error().text;
    EXPECT_TRUE((*store)->fromNewerVersion());
}

// Pages say nothing without their type's row: a changed one would put values into other fields.
TEST_F(StoreFileTest, ATypesDamagedFieldsAreFound) {
    makeBank(3);
    for (const char* change : {"UPDATE recordtype SET fields = replace(fields, 'balance', 'balanca')",
                               "UPDATE recordtype SET fields = replace(fields, ' 8 ', ' 4 ')"}) {
        // Changed through SQLite itself, so the file stays a sound database and its page rows stay
        // as they were. Only the digests, which cover the type's row too, can tell.
        auto database = platform::Database::open(path, OpenMode::Write);
        ASSERT_TRUE(database->execute(change));
        ASSERT_TRUE(database->close());
        EXPECT_FALSE(Store::open(path, OpenMode::Read)) << change;
    }
}

// A text would go while others still have it.
TEST_F(StoreFileTest, WrongCountsOfSharedTextsAreFound) {
    // Gives the error's text, or an empty one if the store opens. The store is closed again on
    // return.
    const auto open = [this] {
        const auto store = Store::open(path, OpenMode::Read);
        return store ? std::string() : store.error().text;
    };
    makeBank(20);
    EXPECT_EQ(open(), "");
    {
        const auto store = Store::open(path, OpenMode::Write);
        // Gives up one use though no account lets go of the text: accounts 3, 10 and 17 have it,
        // but the count falls to 2. The store commits this as usual, so it takes a comparison of
        // the counts with the records to find it.
        releaseTag(findTag("owner 3"));
        ASSERT_TRUE((*store)->commit());
    }
    EXPECT_NE(open().find("damaged (the uses of text"), std::string::npos) << open();
}

}  // namespace
}  // namespace recordstore
