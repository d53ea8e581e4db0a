/*
 * Turns category and group ids into coordinates and makes a request ready to be computed.
 * coordinateOf() is the way in: it finds the record, its place among the dimensions and whether
 * its rows spread over partitions; a group gathers this from its members, each through
 * coordinateOf() again. prepare() uses covers() to thin out coordinates on the same dimension and
 * adds roots for dimensions left open. partitionOf() works out from finished coordinates where
 * their rows lie.
 */
#include "dataserver/local/engine/cellrequest.h"

#include <algorithm>

#include "dataserver/local/context.h"
#include "dataserver/local/engine/rollupgroups.h"
#include "dataserver/local/engine/storedcells.h"

namespace local {
namespace {

// A group lies where its members do.
Result<Coordinate> groupCoordinate(CubeConnection& cube, std::uint32_t id) {
    const RollupGroup* group = cube.state<RollupGroups>().find(id);
    if (!group) return fail(Error::NotFound, Location::Category, id);
    Coordinate whole;
    whole.isGroup = true;
    for (const std::uint32_t member : group->members) {
        auto one = TRY(coordinateOf(cube, member));
        const bool first = member == group->members.front();
        // Each member is compared with the one before, which is enough to find a difference:
        // partitions 2, 2, 3 differ at the third. The group keeps the last member's partition,
        // which partitionOf() passes over once spansPartitions is set.
        whole.spansPartitions |=
            one.spansPartitions || (!first && (one.category.partition != whole.category.partition ||
                                               one.category.partitionLevel != whole.category.partitionLevel));
        whole.category.partition = one.category.partition;
        whole.category.partitionLevel = one.category.partitionLevel;
    }
    whole.category.id = id;
    whole.category.dimension = group->dimension;
    whole.dimension = cube.dimensions.indexOf(group->dimension);
    return whole;
}

}  // namespace

bool Coordinate::isCalculated() const {
    return (category.flags & qmds::FlagCalculated) != 0;
}

// The pointer leads into `coordinates` and is good only until that vector changes.
Coordinate* CellRequest::on(std::size_t dimension) {
    const auto found = std::ranges::find(coordinates, dimension, &Coordinate::dimension);
    return found == coordinates.end() ? nullptr : &*found;
}

Result<Coordinate> coordinateOf(CubeConnection& cube, std::uint32_t id) {
    if (RollupGroups::isId(id)) return groupCoordinate(cube, id);
    auto category = TRY(cube.categories.get(id));
    Coordinate coordinate;
    coordinate.category = category;
    coordinate.dimension = cube.dimensions.indexOf(category.dimension);
    // indexOf() gives the size of the table for an unknown dimension; prepare() would read past
    // the end with it.
    if (coordinate.dimension == cube.dimensions.size())
        return fail(Error::WrongRecord, Location::Dimension, category.dimension);
    coordinate.spansPartitions = category.partitionList != 0 || category.partition == SpecialFolder;
    return coordinate;
}

Result<bool> covers(CubeConnection& cube, const Coordinate& upper, const Coordinate& lower) {
    if (upper.id() == lower.id()) return true;
    if (!upper.isGroup && !lower.isGroup) return cube.links.isBelowByAnyLink(upper.id(), lower.id());
    // A group is covered when all its members are; it covers what lies below one of them.
    const auto membersOf = [&](const Coordinate& one) {
        return one.isGroup ? cube.state<RollupGroups>().find(one.id())->members : std::vector<std::uint32_t>{one.id()};
    };
    const auto above = membersOf(upper);
    for (const std::uint32_t member : membersOf(lower)) {
        bool covered = false;
        for (std::size_t i = 0; i < above.size() && !covered; ++i) {
            covered = TRY(cube.links.isBelowByAnyLink(above[i], member));
        }
        if (!covered) return false;
    }
    return true;
}

Result<bool> prepare(CubeConnection& cube, CellRequest& request) {
    const auto given = std::move(request.coordinates);
    auto& kept = request.coordinates;
    kept.clear();
    for (const Coordinate& one : given) {
        const DimensionEntry& dimension = cube.dimensions[one.dimension];
        if (dimension.flags & qmds::FlagMeasure) continue;
        const CategoryRecord& category = one.category;
        // A category with no parent of either kind that isn't the root hangs in no hierarchy,
        // hence the missing cell; `coordinates` is then left half rebuilt.
        if (!one.isGroup && !one.isCalculated() && category.parents == 0 && category.alternateParents == 0 &&
            category.id != dimension.root)
            return false;
        bool needless = false;
        for (std::size_t i = 0; i < kept.size() && !needless;) {
            if (kept[i].dimension != one.dimension) {
                ++i;
                continue;
            }
            // With 2024 kept, March 2024 doesn't cover it but is covered, so 2024 goes and March
            // is added; the other way round 2024 is needless. Two that don't cover one another
            // both stay. After an erase `i` stays, as the next entry has moved there.
            needless = TRY(covers(cube, one, kept[i]));
            if (needless) break;
            auto covering = TRY(covers(cube, kept[i], one));
            if (covering)
                kept.erase(kept.begin() + static_cast<std::ptrdiff_t>(i));
            else
                ++i;
        }
        if (!needless) kept.push_back(one);
    }
    for (std::size_t i = 0; i < cube.dimensions.size(); ++i) {
        const DimensionEntry& dimension = cube.dimensions[i];
        if ((dimension.flags & qmds::FlagMeasure) || dimension.root == 0 || request.on(i)) continue;
        auto root = TRY(coordinateOf(cube, dimension.effectiveRoot ? dimension.effectiveRoot : dimension.root));
        kept.push_back(root);
    }
    return true;
}

std::optional<std::uint16_t> partitionOf(std::span<const Coordinate> coordinates) {
    std::uint16_t level = 0, partition = 0;
    bool differ = false, spans = false;
    for (const Coordinate& one : coordinates) {
        spans |= one.spansPartitions;
        const CategoryRecord& category = one.category;
        if (one.spansPartitions || category.partitionLevel == 0 || category.partitionLevel < level) continue;
        // Only the highest partition level counts, and a conflict below it is forgotten. Levels
        // and partitions (2, 7) and (2, 8) differ, but a further (3, 9) sets `differ` back to
        // false and gives 9. With no level at all the result is 0.
        differ = category.partitionLevel == level && (differ || category.partition != partition);
        level = category.partitionLevel;
        partition = category.partition;
    }
    // This outweighs a conflict: partitions found elsewhere don't matter once one coordinate spans
    // several.
    if (spans) return RowQuery::AllDetails;
    if (differ) return std::nullopt;
    return partition;
}

}  // namespace local
