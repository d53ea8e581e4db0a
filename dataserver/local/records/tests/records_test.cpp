/*
 * Tests that the records of a cube survive commit, rollback, a second process and a cache too
 * small to hold them. Expected values are computed from the id and a version, so writeAll and
 * expectAll need no stored copy of 3000 categories and their texts, codes, links and rights.
 * Further tests check the order and soundness of the tables, a link made before its category, and
 * which entries the cache keeps, drops or writes.
 */
#include <gmock/gmock.h>

#include "dataserver/local/tests/testcube.h"

namespace local::testing {
namespace {

constexpr std::uint32_t Categories = 3000;

// The factor spreads the codes while each id keeps its own: 1 gives "code 7919" and 2 gives "code
// 15838".
std::string codeOf(std::uint32_t id) {
    return "code " + std::to_string(id * 7919);
}

// Even ids go to dimension 1 and odd ones to 2. Level and related depend on the version, so for
// any id from 1 on, a record of version 1 can't pass for one of version 2.
CategoryRecord categoryOf(std::uint32_t id, std::uint32_t version) {
    CategoryRecord category;
    category.id = id;
    category.dimension = 1 + id % 2;
    category.level = version;
    category.related = id * version;
    return category;
}

// Sets a single class. Neighbouring ids give different sets, which lets denied and filtered
// classes be told apart when one is stored as id and the other as id + 1.
ClassSet classesOf(std::uint32_t id) {
    ClassSet classes;
    classes.set(static_cast<std::uint16_t>(id % 40), true);
    return classes;
}

// Changes only the loaded table; the caller sets the matching pending flag before the commit.
template <class Entry>
void append(Table<Entry>& table, std::initializer_list<std::uint32_t> ids) {
    for (const std::uint32_t id : ids) {
        Entry entry;
        entry.id = id;
        table.append(entry);
    }
}

template <class Entry>
std::vector<std::uint32_t> idsOf(const Table<Entry>& table) {
    std::vector<std::uint32_t> ids;
    for (const Entry& entry : table) ids.push_back(entry.id);
    return ids;
}

void writeAll(CubeConnection& cube) {
    for (std::uint32_t id = 1; id <= Categories; ++id) {
        ASSERT_DONE(cube.categories.insert(categoryOf(id, 1)));
        ASSERT_DONE(cube.texts.insert(id, TextKind::Code, codeOf(id)));
        ASSERT_DONE(cube.categories.insertCode(1 + id % 2, codeOf(id), id));
        // The parent id / 2 is smaller than the child, so it has been inserted already. Category 1
        // stays without a parent.
        if (id > 1) ASSERT_DONE(cube.links.add(id / 2, id, Link::Main));
        // Only every tenth category gets rights, so that expectAll can also check what the others
        // report.
        if (id % 10) continue;
        ASSERT_DONE(cube.rights.setDenied(id, classesOf(id)));
        ASSERT_DONE(cube.rights.setFiltered(id, classesOf(id + 1)));
        ASSERT_DONE(cube.rights.setAllocation({5, id, id + 1, 6, 3}));
    }
}

// The version bears only on level and related. Everything else has to be as writeAll left it,
// whichever version is expected.
void expectAll(CubeConnection& cube, std::uint32_t version) {
    for (std::uint32_t id = 1; id <= Categories; ++id) {
        const auto category = cube.categories.get(id);
        ASSERT_TRUE(category) << id;
        const CategoryRecord expected = categoryOf(id, version);
        ASSERT_EQ(category->level, expected.level);
        ASSERT_EQ(category->related, expected.related);
        ASSERT_EQ(cube.texts.get(id, TextKind::Code), codeOf(id));
        ASSERT_EQ(cube.categories.find(1 + id % 2, codeOf(id)), id);
        // This is the other dimension: codes are looked up per dimension, so the same code must
        // not be found there.
        ASSERT_EQ(errorOf(cube.categories.find(2 - id % 2, codeOf(id))), Error::NotFound);
        const auto parents = cube.links.parents(*category, Link::Main);
        ASSERT_TRUE(parents);
        ASSERT_EQ(*parents, id > 1 ? std::vector{id / 2} : std::vector<std::uint32_t>());
        // A category without denied classes yields an empty set, while a missing allocation is an
        // error.
        ASSERT_EQ(cube.rights.denied(id)->empty(), id % 10 != 0);
        ASSERT_EQ(errorOf(cube.rights.allocation(5, id)), id % 10 ? Error::NotFound : Error::None);
        if (id % 10) continue;
        ASSERT_EQ(cube.rights.denied(id)->bits(), classesOf(id).bits());
        ASSERT_EQ(cube.rights.filtered(id)->bits(), classesOf(id + 1).bits());
        ASSERT_EQ(cube.rights.allocation(5, id)->source, id + 1);
    }
}

// The cache is far too small for all, so that records leave it and come back while they change.
TEST(Records, AreReadByAnotherProcessAndOldAfterRollback) {
    const CubePath path;
    // The writer has its own cache and ends before the cube is opened here, so the first expectAll
    // can only see what was committed to the file.
    inAnotherProcess([&] {
        OpenedCube cube(*path);
        cube.context.cache.configure({.bytes = 100'000});
        writeAll(*cube);
        expectAll(*cube, 1);
        cube.commit();
    });
    OpenedCube cube(*path);
    cube.context.cache.configure({.bytes = 100'000});
    expectAll(*cube, 1);

    // Brings the records to version 2 by hand, with the values that categoryOf(id, 2) would give.
    const auto changeAll = [&] {
        for (std::uint32_t id = 1; id <= Categories; ++id) {
            auto category = *cube->categories.get(id);
            category.level = 2;
            category.related = id * 2;
            ASSERT_DONE(cube->categories.update(category));
        }
    };
    changeAll();
    // One removal for each sort of record. 10 is the first id that has rights, and the code of 2
    // is in dimension 1 because 2 is even.
    ASSERT_DONE(cube->texts.removeAll(1));
    ASSERT_DONE(cube->rights.setDenied(10, ClassSet()));
    ASSERT_DONE(cube->rights.removeAllocation(5, 10));
    ASSERT_DONE(cube->categories.removeCode(1, codeOf(2), 2));
    cube.rollback();
    expectAll(*cube, 1);
    changeAll();
    cube.commit();
    // Drops what is loaded, so that version 2 is read back from storage.
    cube.forget();
    expectAll(*cube, 2);
}

TEST(Records, TablesKeepTheirOrder) {
    const CubePath path;
    {
        OpenedCube cube(*path);
        append(cube->dimensions, {4, 2, 9, 7});
        append(cube->classes, {4, 2, 9, 7});
        append(cube->measures, {3});
        cube->pending |= Pending::Dimensions | Pending::Classes | Pending::Measures;
        cube.commit();
        // Moves 7 before 2, which gives {4, 7, 2, 9}. Moving 4 before 0 puts it at the end, and
        // without 9 the order is {7, 2, 4}.
        cube->dimensions.move(7, 2);
        cube->dimensions.move(4, 0);
        cube->dimensions.remove(9);
        cube->classes.remove(7);
        cube->measures.remove(3);
        append(cube->classes, {1});
        cube->pending |= Pending::Dimensions | Pending::Classes | Pending::Measures;
        cube.commit();
    }
    // The first cube is closed by now, so the order comes from the file.
    OpenedCube cube(*path, CubeMode::Query);
    EXPECT_EQ(idsOf(cube->dimensions), (std::vector<std::uint32_t>{7, 2, 4}));
    EXPECT_EQ(idsOf(cube->classes), (std::vector<std::uint32_t>{4, 2, 9, 1}));
    EXPECT_TRUE(cube->measures.empty());
}

TEST(Records, TablesWithABrokenChainAreRefused) {
    const CubePath path;
    OpenedCube cube(*path);
    append(cube->dimensions, {1, 2, 3});
    cube->pending |= Pending::Dimensions;
    cube.commit();
    // Only the last record and the count are changed. In turn: the chain ends one short of the
    // count, leads back to the first, leads to a missing record after the right count, leads there
    // while one more is due, and goes on although the count is already reached.
    for (const auto& [next, count] : {std::pair(0, 4), {1, 3}, {9, 3}, {9, 4}, {3, 2}}) {
        DimensionRecord last = cube->dimensions[2];
        last.next = next;
        // Writes past the loaded table, which loadTables then has to read again. The rollback
        // below restores the sound state for the next pair.
        ASSERT_DONE(cube->file.call(&cubestore::StorageOps::UpdateDimension, Location::Dimension, last));
        cube->main.dimensions = static_cast<std::uint16_t>(count);
        EXPECT_EQ(errorOf(cube->loadTables()), Error::WrongRecord) << next << " " << count;
        cube.rollback();
    }
}

TEST(Records, OfAPlaceholderBecomeTheCategorys) {
    DynamicCube cube;
    cube->main.content |= Content::SkipHiddenLinks;
    ASSERT_DONE(cube->categories.insert(categoryOf(1, 1)));
    // Category 2 has not been inserted, yet the link is accepted. The insert that follows must not
    // mistake what the link left for a present category, and must keep the link; only the second
    // insert is a duplicate.
    ASSERT_DONE(cube->links.add(1, 2, Link::Main));
    ASSERT_DONE(cube->categories.insert(categoryOf(2, 1)));
    EXPECT_EQ(errorOf(cube->categories.insert(categoryOf(2, 1))), Error::AlreadyPresent);
    EXPECT_EQ(cube->links.isBelow(1, 2), true);
}

TEST(RecordCache, KeepsWhatIsPinnedOrCantBeWritten) {
    const CubePath path;
    OpenedCube cube(*path, CubeMode::Query);
    RecordCache& cache = cube.context.cache;
    cache.configure({.bytes = 20'000});
    // The returned pin holds the entry in the cache. Callers that ignore it release it at once.
    const auto put = [&](std::uint32_t id, RecordCache::Origin origin) {
        const CategoryRecord category = categoryOf(id, id);
        auto pin = cache.put(CacheKind::Category, *cube, &category, {}, origin);
        EXPECT_TRUE(pin);
        return std::move(*pin);
    };
    const auto pinned = put(1, RecordCache::Origin::Stored);
    // A changed record would have to be written before it could leave, which a cube opened for
    // queries can't do.
    put(2, RecordCache::Origin::Changed);
    put(3, RecordCache::Origin::Stored);
    for (std::uint32_t id = 1000; id < 3000; ++id) put(id, RecordCache::Origin::Stored);

    EXPECT_LE(cache.bytes(), 20'000u);
    const std::uint32_t id = 1;
    // Removing a pinned entry hides it from find, but its bytes stay readable through the pin.
    EXPECT_TRUE(cache.remove(CacheKind::Category, *cube, &id));
    EXPECT_FALSE(cache.find(CacheKind::Category, *cube, &id));
    EXPECT_EQ(pinned.as<CategoryRecord>().level, 1u);
    const auto isThere = [&](std::uint32_t id) { return bool(cache.find(CacheKind::Category, *cube, &id)); };
    EXPECT_TRUE(isThere(2));
    EXPECT_TRUE(isThere(2999));

    // Those who walk over more than there is room for still find most of what there was room for.
    std::size_t found = 0;
    for (std::uint32_t id = 1000; id < 3000; ++id)
        if (isThere(id))
            ++found;
        else
            put(id, RecordCache::Origin::Stored);
    // Dropping the least recently used entry first would find next to nothing, as each id would be
    // evicted shortly before its turn in the second walk.
    EXPECT_GE(found, cache.entries() * 8 / 10);
}

TEST(RecordCache, StopsWritingWhenTheUserWants) {
    const CubePath path;
    OpenedCube cube(*path);
    for (std::uint32_t id = 1; id <= 1000; ++id) ASSERT_DONE(cube->categories.insert(categoryOf(id, 1)));
    // A result of 0 asks for a stop, here once the count reaches 500 of the 1000 records.
    cube->callbacks.push_back([](std::uint32_t count, void*) { return std::uint8_t{count < 500}; });
    EXPECT_EQ(errorOf(cube->writeRecords()), Error::Interrupted);
    cube->callbacks.clear();
    // The interrupted write must have lost nothing: with the callback gone, the commit writes the
    // rest and the last category can be read from storage.
    cube.commit();
    cube.forget();
    EXPECT_TRUE(cube->categories.get(1000));
}

}  // namespace
}  // namespace local::testing
