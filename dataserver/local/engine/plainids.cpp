/*
 * Translates ids of categories and measures into what a cell needs to be read from stored rows, or
 * marks them as not plain. setContext comes first and narrows each dimension to the lowest
 * category that the context names; find and get then narrow the ids of cells by the same category.
 * find keeps its answers, so a context set later would not reach them.
 */
#include "dataserver/local/engine/plainids.h"

#include "dataserver/local/context.h"
#include "dataserver/local/engine/cells.h"

namespace local {

PlainIds::PlainIds(CubeConnection& cube)
    : cube_(cube),
      context_(cube.dimensions.size()),
      named_(cube.dimensions.size()),
      ofContext_(cube.dimensions.size()),
      measures_(cube.measures.size(), -1) {}

Result<bool> PlainIds::setContext(std::span<const std::uint32_t> categories) {
    for (const std::uint32_t id : categories) {
        const Id one = lookUp(id);
        if (!one.plain || one.measure != NoMeasure) return false;
        // Taken before narrowing, so that a category which gives way to a lower one still counts.
        contextReverses_ |= one.reverses;
        Id& common = ofContext_[one.dimension];
        std::uint32_t& named = named_[one.dimension];
        if (named == 0) {
            common = one;
            named = id;
            continue;
        }
        // A year and then one of its months leave the month; two different months leave nothing
        // plain.
        auto lower = TRY(within(common, named, one, id));
        if (!lower.plain) return false;
        // Must follow `common`, because within() looks the coordinate up by this id. Id::category
        // can't serve for that: it is 0 for the root.
        if (lower.category == one.category) named = id;
        common = lower;
    }
    for (std::size_t i = 0; i < cube_.dimensions.size(); ++i) {
        const DimensionEntry& dimension = cube_.dimensions[i];
        if ((dimension.flags & qmds::FlagMeasure) || (named_[i] == 0 && dimension.effectiveRoot == 0)) continue;
        // named_ stays 0, so get() doesn't narrow ids of this dimension by its default.
        if (named_[i] == 0) ofContext_[i] = lookUp(dimension.effectiveRoot);
        if (!ofContext_[i].plain) return false;
        // Points into ofContext_, which must therefore keep the size that the constructor gave it.
        context_[i] = &ofContext_[i];
    }
    return true;
}

Result<const PlainIds::Id*> PlainIds::find(std::uint32_t id) {
    const auto [place, isNew] = ids_.try_emplace(id);
    // An unordered_map doesn't move its elements when it grows, so pointers given out earlier stay
    // valid.
    if (isNew) place->second = TRY(get(id));
    return &place->second;
}

Result<PlainIds::Id> PlainIds::get(std::uint32_t id) {
    const Id one = lookUp(id);
    if (!one.plain || one.measure != NoMeasure || named_[one.dimension] == 0) return one;
    return within(ofContext_[one.dimension], named_[one.dimension], one, id);
}

PlainIds::Id PlainIds::lookUp(std::uint32_t id) {
    Id known;
    if (const std::size_t measure = cube_.measures.indexOf(id); measure != cube_.measures.size()) {
        known.measure = static_cast<std::uint32_t>(measure);
        known.plain = cube_.measures[measure].visible;
        return known;
    }
    Cells& cells = cellsOf(cube_);
    std::vector<Coordinate> found;
    std::size_t none = CellRequest::NoMeasure;
    if (!cells.add(id, none, found)) return known;  // the single query tells why
    const Coordinate& one = found.front();
    const DimensionEntry& dimension = cube_.dimensions[one.dimension];
    const CategoryRecord& category = one.category;
    const bool isRoot = id == dimension.root;
    // A failure counts like a yes: the Id stays not plain and no error is passed on.
    if (const auto shutOut = cells.isShutOut(one); !shutOut || *shutOut) return known;
    known.plain = !(dimension.flags & qmds::FlagMeasure) && !one.isCalculated() && !one.spansPartitions &&
                  (isRoot || one.isGroup || category.parents != 0 || category.alternateParents != 0);
    known.reverses = (category.flags & qmds::FlagDebit) != 0;
    known.dimension = one.dimension;
    known.category = isRoot ? 0 : id;
    known.partition = category.partition;
    known.partitionLevel = category.partitionLevel;
    return known;
}

// The lower one of two categories. It isn't plain when neither lies above the other: only rows at both count then.
Result<PlainIds::Id> PlainIds::within(const Id& context, std::uint32_t contextId, Id one, std::uint32_t id) {
    const bool reverses = context.reverses || one.reverses;
    Id lower = one;
    if (one.category == 0) {
        lower = context;
    } else if (context.category != 0 && context.category != one.category) {
        // Both differ and neither is the root, so only now is the hierarchy asked. With a year as
        // context, one of its months wins; a category above the year yields to it; another year
        // gives an empty Id, which isn't plain.
        const Coordinate upper = TRY(coordinateOf(cube_, contextId)), other = TRY(coordinateOf(cube_, id));
        const bool isBelow = TRY(covers(cube_, upper, other));
        if (!isBelow) {
            const bool isAbove = TRY(covers(cube_, other, upper));
            lower = isAbove ? context : Id{};
        }
    }
    // Set last, as `lower` may be a copy of either one and would carry only its own sign.
    lower.reverses = reverses;
    return lower;
}

bool PlainIds::isPlainMeasure(std::size_t measure) {
    // Explicitly signed, since plain char may be unsigned, and then -1 would never be below 0.
    signed char& plain = measures_[measure];
    // Rows filed at the coordinates themselves are asked for by single queries.
    if (plain < 0) plain = cellsOf(cube_).measures().isPlain(measure) && cube_.measures[measure].rollup != 0;
    return plain != 0;
}

std::optional<std::uint16_t> PlainIds::partitionOf(std::size_t measure, std::span<const Id* const> row) const {
    std::uint16_t level = 0, partition = cube_.partitions.size() == 1 ? cube_.partitions[0].number : 0;
    for (const Id* one : row) {
        if (!one || one->partitionLevel == 0 || one->partitionLevel < level) continue;
        // The deepest level decides: partition 3 at level 1 and then 5 at level 2 give 5. Two
        // partitions at the same level can't be told apart here.
        if (one->partitionLevel == level && one->partition != partition) return std::nullopt;
        level = one->partitionLevel;
        partition = one->partition;
    }
    // Where there are several partitions, a measure that needs details or masked rows override the
    // partition found above.
    const bool needsAll = needsDetails(cube_.measures[measure]) || cellsOf(cube_).stored().isMasked();
    return cube_.partitions.size() > 1 && needsAll ? RowQuery::AllDetails : partition;
}

}  // namespace local
