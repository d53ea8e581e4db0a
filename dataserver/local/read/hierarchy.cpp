// Reads of how categories hang together: parents and children, the levels around them, and classes of categories.
#include <algorithm>
#include <charconv>
#include <string>

#include "dataserver/local/operation.h"
#include "dataserver/local/read/answers.h"
#include "dataserver/local/read/tree.h"
#include "dataserver/local/read/visibility.h"
#include "dataserver/util/value.h"

// Follows the links between categories and leaves out what the user may not see. Reads of parents
// and children check the category asked for, fetch its links and pass them through keep, the
// filter that other reads share through keepShown and keepVisible. Reads of levels and of class
// bits walk the tree instead and gather their result in a callback. The class mask set by
// qmdsmvSetCategoryClass stays with the connection's cube and narrows later calls of keepShown, so
// the answers depend on what was set before.
#define QMDS_DRIVER_PREFIX qmdsmv
#include "dataserver/api/driverexports.h"

namespace local {
namespace {

// Filters the list in place and keeps its order. After an error the list may be half moved, so
// callers must drop it.
Result<> keep(CubeConnection& cube, std::vector<std::uint32_t>& categories, std::uint32_t classMask) {
    if (categories.empty()) return {};
    const auto first = TRY(cube.categories.get(categories.front()));
    // With no mask, no classes in force and a dimension that is found as a whole, nothing can drop
    // out, and the costly loop is skipped. The first category speaks for the dimension of the
    // whole list, so a list must not mix dimensions.
    if (classMask == 0 && findsAll(cube, first.dimension) && classesInForce(cube).empty()) return {};
    auto kept = categories.begin();
    for (const std::uint32_t id : categories) {
        auto category = TRY(cube.categories.get(id));
        // One shared bit is enough: mask 6 keeps a category with bits 2 and drops one with bits 1.
        if (classMask != 0 && (classBits(category) & classMask) == 0) continue;
        auto visible = TRY(isShown(cube, category));
        // The place written to is never ahead of the one being read, so no unread id is lost. Of
        // 5, 7, 9 with 7 hidden, 9 moves to the second place and the erase below cuts off the
        // rest.
        if (visible) *kept++ = id;
    }
    categories.erase(kept, categories.end());
    return {};
}

}  // namespace

Result<> keepShown(CubeConnection& cube, std::vector<std::uint32_t>& categories) {
    return keep(cube, categories, cube.categoryClasses);
}

// Ignores the client's class mask. asShown counts relatives with this one, so its counts don't
// change with the mask.
Result<> keepVisible(CubeConnection& cube, std::vector<std::uint32_t>& categories) {
    return keep(cube, categories, 0);
}

Result<std::vector<std::uint32_t>> shownRelatives(CubeConnection& cube, const CategoryRecord& category,
                                                  Direction direction, Link link) {
    auto relatives =
        direction == Direction::Up ? cube.links.parents(category, link) : cube.links.children(category, link);
    // A failed read of the links skips the filter and is returned with its own error.
    if (relatives) TRY(keepShown(cube, *relatives));
    return relatives;
}

namespace {

QmdsStatus answerRelatives(void* driver, QmdsConnection connection, QmdsId id, Direction direction, Link link,
                           QmdsId* ids, std::uint16_t capacity, std::uint16_t* count) {
    return operation(driver, connection, Location::Category, [&](CubeConnection& cube) -> Result<> {
        auto category = TRY(visibleCategory(cube, id));
        auto relatives = TRY(shownRelatives(cube, category, direction, link));
        answerList(relatives, ids, capacity, count);
        return {};
    });
}

struct MetLevel {
    std::uint32_t id;
    std::uint32_t depth;  // of the lowest category met
    std::uint32_t number = 0;
};

// The levels of visible categories at the given ones and behind them, in the order in which they are met.
Result<std::vector<MetLevel>> levelsAround(CubeConnection& cube, const QmdsId* categories, std::uint16_t count,
                                           Direction direction) {
    std::vector<MetLevel> levels;
    const auto meet = [&](const CategoryRecord& category, std::uint32_t depth) -> Result<Next> {
        const LevelEntry* level = cube.levels.find(category.level);
        // A hidden level or category isn't listed, but the walk goes on, as visible levels may lie
        // behind it.
        if (!level || !level->visible) return Next::Further;
        const auto known = std::ranges::find(levels, category.level, &MetLevel::id);
        // A level already met at this depth or deeper can't gain from this category, which saves
        // the check of visibility.
        if (known != levels.end() && known->depth >= depth) return Next::Further;
        auto visible = TRY(isShown(cube, category));
        if (!visible) return Next::Further;
        if (known == levels.end())
            levels.push_back({category.level, depth});
        else
            known->depth = depth;
        // A level met at depth 1 and later at depth 3 keeps its place in the list and takes depth
        // 3.
        return Next::Further;
    };
    for (std::uint16_t i = 0; categories && i < count; ++i) {
        // One given category that is missing or not visible fails the whole read.
        TRY(visibleCategory(cube, categories[i]));
        // Main and alternate links can lead to a category by ways of different length. The longer
        // one has to be followed too, or the depth of a level would hang on the order of the
        // links.
        TRY(walkTree(cube, categories[i], direction, {Link::Main, Link::Alternate}, meet, Again::ForLongerWays));
    }
    return levels;
}

// "Level 12" -> 12
std::uint32_t numberAtEnd(std::string_view text) {
    // Stays 0 when there is no blank, no digit right behind the last blank, or a number too large
    // for 32 bits.
    std::uint32_t number = 0;
    if (const auto blank = text.rfind(' '); blank != text.npos)
        std::from_chars(text.data() + blank + 1, text.data() + text.size(), number);
    return number;
}

Result<> sortFromTop(CubeConnection& cube, std::vector<MetLevel>& levels) {
    for (MetLevel& level : levels) {
        auto name = TRY(ifPresent(cube.texts.get(level.id, TextKind::Code)));
        if (name) level.number = numberAtEnd(*name);
    }
    // Depth decides first, then the number, compared as a number so that "Level 2" comes before
    // "Level 10". Levels equal in both stay in the order in which they were met.
    std::ranges::stable_sort(levels, {}, [](const MetLevel& level) { return std::pair(level.depth, level.number); });
    return {};
}

QmdsStatus answerLevels(void* driver, QmdsConnection connection, const QmdsId* categories, std::uint16_t categoryCount,
                        Direction direction, QmdsId* ids, std::uint16_t capacity, std::uint16_t* count) {
    return operation(driver, connection, Location::Level, [&](CubeConnection& cube) -> Result<> {
        auto levels = TRY(levelsAround(cube, categories, categoryCount, direction));
        // Levels above are left in the order of the walk, which begins at the given categories.
        if (direction == Direction::Down) TRY(sortFromTop(cube, levels));
        std::vector<QmdsId> found;
        for (const MetLevel& level : levels) found.push_back(level.id);
        answerList(found, ids, capacity, count);
        return {};
    });
}

// Of a category and all visible ones below it, down to those of the level or the one category `stop`.
Result<std::uint32_t> classBitsBelow(CubeConnection& cube, std::uint32_t top, std::uint32_t stop) {
    std::uint32_t bits = 0;
    TRY(walkTree(cube, top, Direction::Down, {Link::Main, Link::Alternate},
                 [&](const CategoryRecord& category, std::uint32_t) -> Result<Next> {
                     // A category out of view adds no bits, yet those below it are still visited.
                     auto visible = TRY(isVisible(cube, category));
                     if (visible) bits |= classBits(category);
                     // The bits of the last category are already taken in when the walk turns away
                     // from what is below it. With bits 1 at the top and 4 at a child that is
                     // `stop`, the result is 5, whatever lies under the child.
                     const bool last = stop != 0 && (category.id == stop || category.level == stop);
                     return last ? Next::Beside : Next::Further;
                 }));
    return bits;
}

}  // namespace
}  // namespace local

using namespace local;

extern "C" {

QmdsStatus qmdsmvGetParents(void* driver, QmdsConnection connection, QmdsId category, QmdsId* ids,
                            std::uint16_t capacity, std::uint8_t mainLinks, std::uint16_t* count) {
    return answerRelatives(driver, connection, category, Direction::Up, qmds::linkOfRead(mainLinks), ids, capacity,
                           count);
}

QmdsStatus qmdsmvGetChildren(void* driver, QmdsConnection connection, QmdsId category, QmdsId* ids,
                             std::uint16_t capacity, std::uint8_t mainLinks, std::uint16_t* count) {
    return answerRelatives(driver, connection, category, Direction::Down, qmds::linkOfRead(mainLinks), ids, capacity,
                           count);
}

QmdsStatus qmdsmvGetChildLevels(void* driver, QmdsConnection connection, const QmdsId* categories,
                                std::uint16_t categoryCount, QmdsId* ids, std::uint16_t capacity,
                                std::uint16_t* count) {
    return answerLevels(driver, connection, categories, categoryCount, Direction::Down, ids, capacity, count);
}

QmdsStatus qmdsmvGetParentLevels(void* driver, QmdsConnection connection, const QmdsId* categories,
                                 std::uint16_t categoryCount, QmdsId* ids, std::uint16_t capacity,
                                 std::uint16_t* count) {
    return answerLevels(driver, connection, categories, categoryCount, Direction::Up, ids, capacity, count);
}

QmdsStatus qmdsmvSetCategoryClass(void* driver, QmdsConnection connection, std::uint32_t classMask) {
    return operation(driver, connection, Location::Category, [&](CubeConnection& cube) -> Result<> {
        // Holds until the next call; 0 lifts the restriction.
        cube.categoryClasses = classMask;
        return {};
    });
}

QmdsStatus qmdsmvGetCategoryClass(void* driver, QmdsConnection connection, QmdsId id, QmdsId stop,
                                  std::uint32_t* classes) {
    return operation(driver, connection, Location::Category, [&](CubeConnection& cube) -> Result<> {
        *classes = 0;
        auto category = TRY(visibleCategory(cube, id));
        // With itself as the end, a category answers for its own bits without a walk.
        if (stop == id) {
            *classes = classBits(category);
            return {};
        }
        if (stop != 0) {
            const LevelEntry* level = cube.levels.find(stop);
            std::uint32_t dimension = level ? level->dimension : 0;
            // `stop` may be a level or a category. When it is a level, the empty Result just fills
            // the place and no category is looked up. When it is neither, the failed lookup is
            // ignored and the dimension stays 0.
            if (auto last = level ? Result<CategoryRecord>() : cube.categories.get(stop); !level && last)
                dimension = last->dimension;
            // An end in another dimension would not be met, and the walk would run through the
            // whole subtree. The answer is then 0, without an error.
            if (dimension != category.dimension) return {};
        }
        auto bits = TRY(classBitsBelow(cube, id, stop));
        *classes = bits;
        return {};
    });
}

}  // extern "C"
