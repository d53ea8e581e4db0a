// Rollup groups as callers make them, and how categories lie to one another.
#include <algorithm>
#include <memory>
#include <unordered_set>

#include "dataserver/local/engine/cells.h"
#include "dataserver/local/engine/idlist.h"
#include "dataserver/local/engine/rollupgroups.h"
#include "dataserver/local/operation.h"

// Has to be defined ahead of the include below, which is where the prefix is put to use.
#define QMDS_DRIVER_PREFIX qmdsmv
#include "dataserver/api/driverexports.h"

namespace local {
namespace {

// What the byte beside a group tells its caller.
enum GroupState : std::uint8_t { Converted = 1, NotConvertible = 2, Failed = 8 };

// The members of some ids by dimension, in the order in which the dimensions come. Groups count as their members.
// NotSupported when one can't be part of a group.
Result<std::vector<RollupGroup>> byDimension(CubeConnection& cube, std::span<const QmdsId> ids) {
    std::vector<RollupGroup> groups;
    // Shared by all groups, so an id that comes twice, by itself or inside a group, is kept once.
    // The ids 5, a group of 5 and 7, and 7 again give the members 5 and 7.
    std::unordered_set<QmdsId> taken;
    for (const QmdsId id : ids) {
        std::size_t measure = CellRequest::NoMeasure;
        std::vector<Coordinate> found;
        TRY(cellsOf(cube).add(id, measure, found));
        // The measure is tested first, so the coordinates are looked at only when the id wasn't a
        // measure. One unsuitable id makes the whole call fail.
        if (measure != CellRequest::NoMeasure || found.front().isCalculated())
            return fail(Error::NotSupported, Location::Query, id);
        const QmdsId dimension = found.front().category.dimension;
        auto group = std::ranges::find(groups, dimension, &RollupGroup::dimension);
        // New groups go to the end, which keeps the dimensions in the order of their first id.
        if (group == groups.end()) group = groups.insert(group, {dimension, {}});
        const RollupGroup* const inner = cube.state<RollupGroups>().find(id);
        for (const QmdsId member : inner ? inner->members : std::vector{id})
            if (taken.insert(member).second) group->members.push_back(member);
    }
    return groups;
}

// The tree that a category belongs to, named by its top: the root of the dimension, or the uppermost special category.
Result<QmdsId> hierarchyOf(CubeConnection& cube, QmdsId id) {
    // A group is judged by its first member alone.
    if (const RollupGroup* group = cube.state<RollupGroups>().find(id)) id = group->members.front();
    CategoryRecord category = TRY(cube.categories.get(id));
    const DimensionEntry* dimension = cube.dimensions.find(category.dimension);
    if (!dimension) return fail(Error::WrongRecord, Location::Dimension, category.dimension);
    if (!isSpecial(category)) return dimension->root;
    std::vector<QmdsId> path;
    // Climbs as long as there is a special parent. When there is none, category stays the same, is
    // found in the path and ends the loop; a circle of links ends it, too. From 12 below 11 below
    // 10, all special, the path becomes 12, 11, 10 and the answer is 10.
    while (std::ranges::find(path, category.id) == path.end()) {
        path.push_back(category.id);
        const auto parents = TRY(cube.links.parents(category, Link::Main));
        for (const QmdsId parent : parents) {
            const CategoryRecord above = TRY(cube.categories.get(parent));
            // Ordinary parents are passed over, and the first special one decides the way up.
            if (!isSpecial(above)) continue;
            category = above;
            break;
        }
    }
    return category.id;
}

}  // namespace

Result<std::vector<MadeGroup>> makeGroups(CubeConnection& cube, std::span<const std::uint32_t> ids) {
    // All ids are checked here, so one that can't be grouped turns up before any group is given an
    // id.
    auto groups = TRY(byDimension(cube, ids));
    std::vector<MadeGroup> made;
    for (RollupGroup& one : groups) {
        auto hierarchy = TRY(hierarchyOf(cube, one.members.front()));
        // Copied because the group is moved away in the next line, and the fields there are
        // evaluated from left to right: the move comes before the dimension is needed.
        const std::uint32_t dimension = one.dimension;
        made.push_back({cube.state<RollupGroups>().idOf(std::move(one)), dimension, hierarchy});
    }
    return made;
}

namespace {

QmdsStatus convertGroup(void* driver, QmdsConnection connection, const QmdsId* group, std::uint16_t count,
                        std::uint8_t* state, QmdsId** ids, QmdsId** dimensions, QmdsId** hierarchies) {
    // Set before anything can go wrong, so that each early way out leaves Failed behind. Converted
    // is written last, when all three lists exist.
    if (state) *state = Failed;
    return operation(driver, connection, Location::Query, [&](CubeConnection& cube) -> Result<> {
        if (!group || !state || !ids || !dimensions || !hierarchies)
            return fail(Error::InvalidArgument, Location::Query);
        auto groups = makeGroups(cube, {group, count});
        // For the caller this is an answer and not an error: the call succeeds, the state says why
        // there is nothing, and the lists are null. Other failures are passed on.
        if (!groups && groups.error().number == Error::NotSupported) {
            *state = NotConvertible;
            *ids = *dimensions = *hierarchies = nullptr;
            return {};
        }
        if (!groups) return failed(groups);
        // The three lists run in parallel: the same index means the same group. Ids from two
        // dimensions give three lists of two entries and the closing 0, each a block for the
        // caller to free.
        std::vector<QmdsId> all, theirDimensions, theirHierarchies;
        for (const MadeGroup& one : *groups) {
            all.push_back(one.id);
            theirDimensions.push_back(one.dimension);
            theirHierarchies.push_back(one.hierarchy);
        }
        *ids = giveList(all);
        *dimensions = giveList(theirDimensions);
        *hierarchies = giveList(theirHierarchies);
        *state = Converted;
        return {};
    });
}

}  // namespace
}  // namespace local

using namespace local;

extern "C" {

QmdsStatus qmdsmvConvertRollupGroupIntoDynCategory(void* driver, QmdsConnection connection, const QmdsId* group,
                                                   std::uint16_t groupCount, std::uint8_t* state, QmdsId** ids,
                                                   QmdsId** dimensions, QmdsId** hierarchies) {
    return convertGroup(driver, connection, group, groupCount, state, ids, dimensions, hierarchies);
}

// The last two pointers are not looked at; the answer is that of the shorter form.
QmdsStatus qmdsmvConvertRollupGroupIntoDynCategoryEx(void* driver, QmdsConnection connection, const QmdsId* group,
                                                     std::uint16_t groupCount, std::uint8_t* state, QmdsId** ids,
                                                     QmdsId** dimensions, QmdsId** hierarchies, void*, void*) {
    return convertGroup(driver, connection, group, groupCount, state, ids, dimensions, hierarchies);
}

// One list of members for each dimension; behind the last one comes null. Each list is a block of its own.
QmdsStatus qmdsmvConvertRollupGroup(void* driver, QmdsConnection connection, QmdsId* group, std::uint16_t groupCount,
                                    std::uint8_t* state, QmdsId*** groups) {
    if (state) *state = Failed;
    return operation(driver, connection, Location::Query, [&](CubeConnection& cube) -> Result<> {
        if (!group || !state || !groups) return fail(Error::InvalidArgument, Location::Query);
        auto members = byDimension(cube, {group, groupCount});
        // As in convertGroup(), ids that can't be grouped count as an answer, with a null result.
        if (!members && members.error().number == Error::NotSupported) {
            *state = NotConvertible;
            *groups = nullptr;
            return {};
        }
        if (!members) return failed(members);
        std::vector<QmdsId*> lists;
        for (RollupGroup& one : *members) {
            // The members pass through keepUpper() here, while makeGroups() keeps them as
            // byDimension() found them.
            TRY(keepUpper(cube, one.members));
            lists.push_back(giveList(one.members));
        }
        *groups = giveArray<QmdsId*>(lists, nullptr);
        *state = Converted;
        return {};
    });
}

// Of each pair of related categories, one of either list, the lower one.
QmdsStatus qmdsmvIntersectCtgLists(void* driver, QmdsConnection connection, const QmdsId* first, const QmdsId* second,
                                   QmdsId** result) {
    return operation(driver, connection, Location::Query, [&](CubeConnection& cube) -> Result<> {
        // Only the result is required: a null list counts as empty, and the answer is then a list
        // that holds just the closing 0.
        if (!result) return fail(Error::InvalidArgument, Location::Query);
        std::vector<QmdsId> common;
        // One category can be the lower one in several pairs; it is kept once, at the place where
        // it first came up.
        const auto add = [&common](QmdsId id) {
            if (std::ranges::find(common, id) == common.end()) common.push_back(id);
        };
        for (const QmdsId one : idList(first))
            for (const QmdsId other : idList(second)) {
                // Both directions are looked up before either is used, so a failure in one of them
                // ends the call. A pair that is related in neither direction adds nothing.
                auto below = TRY(cube.links.isBelowByAnyLink(one, other));
                auto above = TRY(cube.links.isBelowByAnyLink(other, one));
                if (below)
                    add(other);
                else if (above)
                    add(one);
            }
        *result = giveList(common);
        return {};
    });
}

QmdsStatus qmdsmvGetCategoryHierarchyId(void* driver, QmdsConnection connection, QmdsId category, QmdsId* hierarchy) {
    return operation(driver, connection, Location::Category, [&](CubeConnection& cube) -> Result<> {
        if (!hierarchy) return fail(Error::InvalidArgument, Location::Category);
        // The caller's variable is written only after success. The id of a rollup group is
        // accepted as well and gives the tree of its first member.
        auto found = TRY(hierarchyOf(cube, category));
        *hierarchy = found;
        return {};
    });
}

}  // extern "C"
