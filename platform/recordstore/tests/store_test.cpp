// Records, lists, indexes and texts under undo, against a plain copy of what they should hold.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <map>
#include <random>

#include "platform/paths/paths.h"
#include "platform/recordstore/index.h"
#include "platform/recordstore/lastcommit.h"
#include "platform/recordstore/list.h"

namespace recordstore {
namespace {

struct Leaf;
struct Owner {
    Ref<Leaf> leaves;
    // Kept by the tests themselves, next to each change of the list, so that the two can be
    // compared.
    std::uint32_t count = 0;
    ROOT_RECORD(Owner, leaves, count)
};
struct Leaf {
    std::uint64_t value = 0;
    Tag name;
    Text note;
    Ref<Owner> owner;
    Links<Leaf> siblings;
    ROOT_RECORD(Leaf, value, name, note, owner, siblings)
};
// Derives from another record, for the conversions between references: up to Leaf directly, down
// again only through as().
struct SpecialLeaf : Leaf {
    std::int16_t offset = 0;
    RECORD(SpecialLeaf, Leaf, offset)
};

constexpr List leavesOf{&Owner::leaves, &Leaf::siblings};
// The key is made from the leaf's present fields. So a leaf has to leave the index before its
// owner or name changes, and may enter only once both are set.
const Index<Leaf> leafByName([](Ref<Leaf> leaf) { return Key(leaf->owner, leaf->name); });

// make, edit and drop take no store: they work on the one that is open, which is why a test lets
// go of its store before it opens another.
class StoreTest : public testing::Test {
  protected:
    StoreTest() {
        registerType<Owner>();
        registerType<Leaf>();
        registerType<SpecialLeaf>();
        store = Store::inMemory();
    }
    std::unique_ptr<Store> store;
};

TEST_F(StoreTest, StaleAndForeignReferencesAreRefused) {
    const Ref<Leaf> leaf = make<Leaf>();
    const Ref<SpecialLeaf> special = make<SpecialLeaf>();
    EXPECT_EQ(Ref<Leaf>(special)->value, 0u);
    EXPECT_EQ(as<SpecialLeaf>(Ref<Leaf>(special)), special);
    // A leaf that isn't special gives an empty reference here, while following a reference of the
    // wrong type, as below, throws.
    EXPECT_FALSE(as<SpecialLeaf>(leaf));
    EXPECT_THROW(Ref<Owner>(leaf.number)->count, EngineFailure);
    EXPECT_THROW(Ref<Leaf>()->value, EngineFailure);
    EXPECT_THROW(Ref<Leaf>(0xFFFFFFFF)->value, EngineFailure);
    drop(leaf);
    EXPECT_THROW(leaf->value, EngineFailure);
    ASSERT_TRUE(store->commit());
    // The dropped number isn't given again while the store stays open, even after a commit. 200
    // leaves are more than three pages of 64, so the first page's free places are surely passed.
    for (int i = 0; i < 200; ++i) EXPECT_NE(make<Leaf>(), leaf);
    EXPECT_THROW(edit(leaf), EngineFailure);
}

TEST_F(StoreTest, TagsAreSharedAndCounted) {
    const Ref<Leaf> a = make<Leaf>(), b = make<Leaf>();
    setTag(edit(a).name, "Year");
    setTag(edit(b).name, "Year");
    EXPECT_EQ(a->name, b->name);
    EXPECT_EQ(tagUses(a->name), 2u);
    const std::string longText(5000, 'x');
    setText(edit(a).note, longText);
    {
        // Never kept, so the end of the block undoes everything in it.
        Savepoint trial;
        drop(a);
        // Dropping a record gives up its tags as well: the uses go from 2 to 1.
        EXPECT_EQ(tagUses(b->name), 1u);
        // Takes the last use, and the text itself goes with it. The undo has to bring back both
        // the text and its count of 2.
        setTag(edit(b).name, "");
        EXPECT_FALSE(findTag("Year"));
    }
    EXPECT_EQ(a->note.view(), longText);
    EXPECT_EQ(tagUses(findTag("Year")), 2u);
}

// What the store should hold: for each owner the leaves in list order, by name, with their values.
struct Expected {
    std::vector<std::pair<Ref<Leaf>, std::uint64_t>> leaves;
    std::map<std::string, Ref<Leaf>> names;
    bool operator==(const Expected&) const = default;
};

// Nested savepoints, undone and kept, with commits in between, back-outs and reopenings, in random order.
TEST_F(StoreTest, UndoLeavesExactlyWhatWasKept) {
    // A fixed seed, so a failure comes back at the same step.
    std::mt19937 random(7);
    const auto chance = [&](unsigned of) { return random() % of == 0; };
    const std::string path = platform::TemporaryFile::create("/dev/shm")->release();  // hundreds of commits
    store.reset();
    store = std::move(*Store::create(path));
    const Ref<Owner> owner = make<Owner>();
    Expected now;
    // Two commits of the same state, as `commits` has them: after one is forgotten there is still
    // one to go back to.
    ASSERT_TRUE(store->commit() && store->commit());
    std::vector<Expected> commits{now, now};
    int forgotten = 0;
    // Forgetting the last commit makes the one before it the target of the next back-out, hence
    // the pop. When the store refuses, the model stays as it is.
    const auto mayForget = [&] {
        if (!chance(2) || !forgetLastCommit()) return;
        commits.pop_back();
        ASSERT_FALSE(commits.empty());
        ++forgotten;
    };
    // The open savepoints, innermost last, each with the state at its beginning.
    std::vector<std::pair<std::unique_ptr<Savepoint>, Expected>> levels;

    const auto check = [&] {
        ASSERT_EQ(owner->count, now.leaves.size());
        std::size_t i = 0;
        for (Ref<Leaf> leaf : leavesOf.of(owner)) {
            ASSERT_LT(i, now.leaves.size());
            ASSERT_EQ(leaf, now.leaves[i].first);
            ASSERT_EQ(leaf->value, now.leaves[i].second);
            ++i;
        }
        ASSERT_EQ(i, now.leaves.size());
        // Goes through all 40 names, also those that no leaf has now: for them the index must give
        // an empty reference, so entries left behind are found too.
        for (int n = 0; n < 40; ++n) {
            const std::string name = "name " + std::to_string(n);
            const auto expected = now.names.find(name);
            ASSERT_EQ(leafByName.find({owner, findTag(name)}),
                      expected == now.names.end() ? Ref<Leaf>() : expected->second);
            if (expected != now.names.end()) {
                ASSERT_EQ(expected->second->name.view(), name);
            }
        }
    };

    for (int step = 0; step < 20000; ++step) {
        // Names come from 40 and a taken one is skipped, so keys stay unique and there are at most
        // 40 leaves.
        const std::string name = "name " + std::to_string(random() % 40);
        if (chance(3) || now.leaves.empty()) {
            if (now.names.contains(name)) continue;
            const Ref<Leaf> leaf = make<Leaf>();
            edit(leaf).owner = owner;
            edit(leaf).value = step;
            setTag(edit(leaf).name, name);
            ++edit(owner).count;
            if (chance(2)) {
                leavesOf.addLast(owner, leaf);
                now.leaves.emplace_back(leaf, step);
            } else {
                leavesOf.addFirst(owner, leaf);
                now.leaves.insert(now.leaves.begin(), {leaf, step});
            }
            // Only now, since the key needs the owner and the name.
            ASSERT_TRUE(leafByName.add(leaf));
            now.names[name] = leaf;
        } else {
            const std::size_t at = random() % now.leaves.size();
            const Ref<Leaf> leaf = now.leaves[at].first;
            if (chance(2)) {  // rename and change
                if (now.names.contains(name)) continue;
                // The index and the model both look the leaf up by its old name, so both removals
                // come before setTag.
                leafByName.remove(leaf);
                now.names.erase(leaf->name.str());
                setTag(edit(leaf).name, name);
                ASSERT_TRUE(leafByName.add(leaf));
                now.names[name] = leaf;
                edit(leaf).value = now.leaves[at].second = random();
            } else {
                // Out of the index and the list first: both still need the record's fields.
                leafByName.remove(leaf);
                now.names.erase(leaf->name.str());
                leavesOf.remove(owner, leaf);
                drop(leaf);
                --edit(owner).count;
                now.leaves.erase(now.leaves.begin() + at);
            }
        }
        if (chance(9) && levels.size() < 6) levels.emplace_back(std::make_unique<Savepoint>(), now);
        // Ends the innermost level. Kept, its changes stay and `now` with them, but an outer level
        // can still undo them: its copy is older. Not kept, pop_back destroys the savepoint, which
        // undoes its changes, and `now` returns to the copy.
        if (chance(9) && !levels.empty()) {
            if (chance(2))
                levels.back().first->keep();
            else
                now = levels.back().second;
            levels.pop_back();
            check();
        }
        if (chance(40)) {
            // Levels may be open across a commit. If one is undone later, `now` is older than
            // commits.back(), and a back-out then goes forward to the committed state.
            ASSERT_TRUE(store->commit());
            commits.push_back(now);
            // `now` isn't touched here, so whatever the undo leaves behind shows at a later check.
            if (chance(2)) {  // something is begun and given up
                Savepoint given;
                const Ref<Leaf> leaf = make<Leaf>();
                setTag(edit(leaf).name, name);
                for (Ref<Leaf> other : leavesOf.of(owner)) edit(other).value = 1;
                edit(owner).count = 0;
            }
            mayForget();
            // Only without open levels, since savepoints belong to the store that goes away.
            if (levels.empty() && chance(5)) {
                store.reset();
                store = std::move(*Store::open(path, platform::OpenMode::Write));
                commits = {now, now};  // it counts as committed
                check();
            }
        }
        if (chance(80)) {
            // Drops everything since the last commit, whatever levels are open. Destroying their
            // savepoints afterwards must change nothing more, which check() sees because it comes
            // after the clear.
            store->backOut();
            levels.clear();
            now = commits.back();
            check();
            mayForget();  // the next one goes a step further
        }
        // A failed ASSERT in check or mayForget only leaves that lambda; this ends the test.
        if (HasFatalFailure()) FAIL() << "at step " << step;
    }
    // Forgetting may be refused, so this makes sure that it really happened often enough to be
    // tested.
    EXPECT_GT(forgotten, 50);
    store.reset();
    Store::remove(path);
}

}  // namespace
}  // namespace recordstore
