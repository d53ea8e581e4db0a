// Searches, contexts as text, and what reads make of damaged cubes.
#include <gtest/gtest.h>

#include <random>

#include "dataserver/local/read/tests/readscube.h"

namespace local::testing {
namespace {

using Ids = std::vector<QmdsId>;

// Goes to qmdsmvFindFirst as the kinds to search. It can't be 0: RefusesWhatItCantSearchFor shows
// that 0 and 0x100 are refused as arguments.
constexpr std::uint16_t Codes = 1;
// Bits, so that Both is Ordinary | Special, 1 | 2 = 3.
enum Wanted : std::uint32_t { Ordinary = 1, Special = 2, Both = 3 };

TEST(Search, FindsCategoriesInTheOrderOfTheTree) {
    ReadsCube cube;
    const struct {
        std::string pattern;
        Ids start;
        std::uint32_t wanted;
        Ids matches;
    } cases[] = {
        {"r", {AllProducts}, Both, {AllProducts, Drinks, Bread, Bread}},  // once for each way there
        {"r", {AllProducts}, Ordinary, {AllProducts, Drinks, Bread, Bread}},
        {"^(tea|liked)$", {AllProducts}, Special, {Liked}},
        {"ea", {Food, Drinks}, Both, {Bread, Tea}},
        {"20", {AllProducts}, Both, {}},
        {"2024", {AllProducts, Always}, Both, {Year2024}},
    };
    // Each case runs one search to its end and compares the matches with their order and repeats.
    // Bread is expected twice for "r" because two ways lead to it.
    for (const auto& [pattern, start, wanted, expected] : cases) {
        Ids list = start, matches;
        // Lists of start categories end with 0. The copy is needed because the cases are const.
        list.push_back(0);
        QmdsId match = 0;
        EXPECT_EQ(cube.errorOf(qmdsmvFindFirst, pattern.c_str(), 0, Codes, list.data(), wanted, &match), Error::None);
        // A match of 0 is the end of the search, not an error, so qmdsmvFindNext still has to
        // answer None for it.
        while (match != 0) {
            matches.push_back(match);
            EXPECT_EQ(cube.errorOf(qmdsmvFindNext, &match), Error::None);
        }
        EXPECT_EQ(matches, expected) << pattern;
        // Starts at 9 so that the 0 expected below must have been written by the call. Once a
        // search has run out there is no last match, and its path has no places.
        std::uint16_t count = 9;
        EXPECT_EQ(cube.errorOf(qmdsmvFindPathOfLastMatch, nullptr, 0, &count), Error::None);
        EXPECT_EQ(count, 0);
    }
}

TEST(Search, TellsTheWayToItsMatch) {
    ReadsCube cube;
    const QmdsId start[] = {AllProducts, 0};
    QmdsId match = 0;
    EXPECT_EQ(cube.errorOf(qmdsmvFindFirst, "Ale", 0, Codes, start, Both, &match), Error::None);
    // Filled with 77 so that the closing 0 can only come from the call. Room for 4 is just enough:
    // three categories, from the match up to the start, and the end, which count leaves out.
    Ids path(4, 77);
    std::uint16_t count = 0;
    EXPECT_EQ(cube.errorOf(qmdsmvFindPathOfLastMatch, path.data(), 4, &count), Error::None);
    EXPECT_EQ(count, 3);
    EXPECT_EQ(path, (Ids{Ale, Drinks, AllProducts, 0}));
}

TEST(Search, RefusesWhatItCantSearchFor) {
    ReadsCube cube;
    const QmdsId start[] = {AllProducts, 0}, none[] = {0}, nowhere[] = {999, 0};
    QmdsId match = 0;
    // All searches share one match and one cube, so the last one, for "Tea", also shows that the
    // refusals before it don't hinder a good search.
    const auto search = [&](const char* pattern, std::uint16_t kinds, const QmdsId* from) {
        return cube.errorOf(qmdsmvFindFirst, pattern, 0, kinds, from, Both, &match);
    };
    EXPECT_EQ(search("(", Codes, start), Error::PatternWrong);
    EXPECT_EQ(search("a", 0, start), Error::InvalidArgument);
    EXPECT_EQ(search("a", 0x100, start), Error::InvalidArgument);
    EXPECT_EQ(search("a", Codes, none), Error::InvalidArgument);
    EXPECT_EQ(search("a", Codes, nullptr), Error::InvalidArgument);
    EXPECT_EQ(search("a", Codes, nowhere), Error::NotFound);
    EXPECT_EQ(search("Tea", Codes, start), Error::None);
    EXPECT_EQ(match, Tea);
}

// Encodes in the usual two steps, first the length, then the text, and checks on the way what a
// buffer one character too short gets. For Ale the length is 14: a capacity of 14 yields an empty
// text without an error, 15 the whole.
std::string encode(ReadsCube& cube, const Ids& ids) {
    std::uint16_t length = 0;
    EXPECT_EQ(cube.errorOf(qmdsmvEncodeContext, ids.data(), 0, nullptr, &length), Error::None);
    // The length leaves out the closing 0, hence one more. The question marks make sure that the 0
    // checked below was written.
    std::string text(length + 1u, '?');
    EXPECT_EQ(cube.errorOf(qmdsmvEncodeContext, ids.data(), length, text.data(), &length), Error::None);
    EXPECT_EQ(text[0], 0) << "a buffer without room for the end";
    EXPECT_EQ(cube.errorOf(qmdsmvEncodeContext, ids.data(), length + 1, text.data(), &length), Error::None);
    // The closing 0 was written into the string as an ordinary character and would spoil every
    // comparison.
    text.pop_back();
    return text;
}

TEST(ContextText, NamesCategoriesSoThatTheyAreFoundAgain) {
    ReadsCube cube;
    const Ids context{Year2025, Always, Sales, 0};
    const auto text = encode(cube, context);
    // One line for each category: dimension, level and name with tabs between them, then \x1c and
    // what else tells it apart. Always needs nothing there, while 2025 names Always. Drinks and
    // Ale leave the dimension empty, as they name a level.
    EXPECT_EQ(text, "Years\t\t2025\x1c\tAlways\t\nYears\t\tAlways\x1c\nMeasures\t\tSales\x1c\t1001\t\n");
    EXPECT_EQ(encode(cube, {Drinks, 0}), "\tLevel 1\tDrinks\x1c\tAll products\t\n");
    EXPECT_EQ(encode(cube, {Ale, 0}), "\tLevel 2\tAle\x1c\n");  // its level is unique

    // What decoding puts in the place of a line that leads to no category, so that the lines after
    // it are still read.
    constexpr QmdsId Gone = UINT32_MAX;
    const struct {
        std::string text;
        std::uint16_t capacity;
        Ids ids;
    } cases[] = {{text, 5, {Year2025, Always, Sales}},
                 {text, 1, {Year2025}},
                 {"Years\t\t1999\x1c\n\nDays\t\t2024\x1c\nYears\t\t2024\nYears\t\t2025", 5, {Gone, Gone, Year2024}},
                 {"\n\t\n", 5, {Gone}},
                 {"", 5, {}}};
    // A capacity of 1 cuts the ids off after the first without an error. In the third case 1999
    // and the dimension Days are Gone, the empty line counts for nothing, 2024 is found even
    // without \x1c, and the last line is left out because no line break ends it.
    for (const auto& [encoded, capacity, expected] : cases) {
        Ids ids(5);
        std::uint16_t count = 9;
        EXPECT_EQ(cube.errorOf(qmdsmvDecodeContext, encoded.c_str(), capacity, ids.data(), &count), Error::None);
        ids.resize(count);
        EXPECT_EQ(ids, expected) << encoded;
    }
    // One unknown category fails the whole list, although Tea before it is fine.
    const QmdsId nowhere[] = {Tea, 999, 0};
    std::uint16_t length = 0;
    EXPECT_EQ(qmdsmvEncodeContext(cube.driver(), cube.number(), nowhere, 0, nullptr, &length), qmds::StatusFailed);
}

TEST(ContextText, KeepsNamesOfAnyLengthWithAnyLetters) {
    // The second name holds the very characters that separate the parts of the text, and ends with
    // \x1b, right where a separator follows. Unless encoding marks them, decoding would split the
    // name in the wrong places.
    const std::string names[] = {std::string(5000, 'b'), "a\tb\nc\x1c \x1b[\x1b"};
    ReadsCube cube([&](CubeBuild& build) {
        const auto rename = [&](qmds::ObjectKind kind, QmdsId id, const std::string& name) {
            build.done(qmdsmvUpdateText(build.driver(), build.connection(), static_cast<std::uint16_t>(kind), id, 0,
                                        name.c_str()));
        };
        rename(qmds::ObjectKind::Category, Year2024, names[0]);
        rename(qmds::ObjectKind::Category, Year2025, names[1]);
        // The dimension gets the hard name too, as it is written in front of the category's.
        rename(qmds::ObjectKind::Dimension, Years, names[1]);
    });
    Ids found(5);
    std::uint16_t count = 0;
    const auto text = encode(cube, {Year2024, Year2025, 0});
    EXPECT_EQ(cube.errorOf(qmdsmvDecodeContext, text.c_str(), 5, found.data(), &count), Error::None);
    found.resize(count);
    EXPECT_EQ(found, (Ids{Year2024, Year2025}));
}

// Every read, of a cube whose records name each other at random.
TEST(Reads, EndInDamagedCubes) {
    // The seed is 5 unless the test run is given a random seed, so a failure can be repeated.
    std::mt19937 random(5 + GTEST_FLAG_GET(random_seed));
    ReadsCube cube;
    // The draws below take % 11, the size of this list; both have to change together.
    const Ids categories{AllProducts, Drinks, Tea, Ale, Food, Bread, Liked, Always, Year2024, Sales, Folder};
    // Damage piles up for ten rounds, at most 30 changes, before the records are discarded and it
    // starts anew.
    for (int round = 0; round < 300; ++round) {
        CubeConnection& damaged = *cube;
        for (int i = 0; i < 3; ++i) {
            const std::uint32_t link = 1 + random() % damaged.main.lastLink, other = categories[random() % 11];
            auto record = damaged.links.get(link);
            auto category = damaged.categories.get(categories[random() % 11]);
            if (!record || !category) continue;
            // Any of the four may get a category's id or a link's number, so a link can also point
            // to the wrong kind of record or back to itself.
            std::uint32_t* const fields[] = {&record->parent, &record->child, &record->nextParent, &record->nextChild};
            *fields[random() % 4] = random() % 2 ? other : 1 + random() % damaged.main.lastLink;
            (random() % 2 ? category->firstChild : category->firstParent) = link;
            // 0 to 3, whatever the chain of links holds. A walk that trusts the count and one that
            // follows the links then disagree.
            category->children = static_cast<std::uint16_t>(random() % 4);
            if (random() % 8 == 0) category->dimension = other;
            using Origin = RecordCache::Origin;
            // Without the damaged records in the cache the reads below would meet a sound cube and
            // prove nothing.
            ASSERT_TRUE(damaged.context.cache.put(CacheKind::Link, damaged, &*record, {}, Origin::Stored));
            ASSERT_TRUE(damaged.context.cache.put(CacheKind::Category, damaged, &*category, {}, Origin::Stored));
        }
        QmdsId ids[4], match = 0;
        std::uint16_t count = 0;
        std::uint32_t classes = 0;
        for (const QmdsId id : categories) {
            const QmdsId list[] = {id, 0};
            // The answers aren't looked at: errors are as good as results here, as long as each
            // call returns.
            cube.errorOf(qmdsmvGetChildren, id, ids, 4, 1, &count);
            cube.errorOf(qmdsmvGetParents, id, ids, 4, 1, &count);
            cube.errorOf(qmdsmvGetChildLevels, list, 1, ids, 4, &count);
            cube.errorOf(qmdsmvGetParentLevels, list, 1, ids, 4, &count);
            cube.errorOf(qmdsmvGetCategoryClass, id, 0, &classes);
            cube.errorOf(qmdsmvEncodeContext, list, 0, nullptr, &count);
            cube.errorOf(qmdsmvFindFirst, "", 0, Codes, list, Both, &match);
            // Random links can make a search very long, so it is followed for 1000 steps at most.
            for (int i = 0; i < 1000 && match != 0; ++i)
                if (cube.errorOf(qmdsmvFindNext, &match) != Error::None) break;
        }
        cube.errorOf(qmdsmvGetMeasureList, ids, 4, &count);
        // Changing the class walks the damaged trees down and up to find their roots. If it is
        // refused, the class from before stays in force for the next round.
        cube.errorOf(qmdsmvSetUserClass, "", round % 2 ? Drinkers : Eaters);
        if (round % 10 == 9) damaged.discardRecords();
    }
}

}  // namespace
}  // namespace local::testing
