/*
 * Keeps for each measure the categories down to which it is known, and carries this to the
 * categories below. qmdsmvSetLeaf writes a record with source 0, flags the measure and marks the
 * dimension as changed. spreadAllocations later visits the changed dimensions and writes or
 * removes the derived records, so that categories follow the nearest record with source 0 above
 * them. The spread itself leaves records with source 0 as they are.
 */
#include "dataserver/local/build/updates/allocations.h"

#include <cstring>
#include <ranges>
#include <unordered_map>

#include "dataserver/local/build/treepass.h"
#include "dataserver/local/operation.h"

#define QMDS_DRIVER_PREFIX qmdsmv
#include "dataserver/api/driverexports.h"

namespace local {
namespace {

// The record of a category below one that has its own.
AllocationRecord below(const AllocationRecord& above, std::uint32_t category) {
    // For measure 20 set at category 11 with allocation measure 21, category 12 gets source 11,
    // kind SharedValue and measure 21. Had 11 named measure 20 itself, 12 would be AlwaysMissing
    // with no allocation measure.
    AllocationRecord record{above.measure, category, above.category, 0, SameValue};
    if (above.allocationMeasure == above.measure) {
        record.kind = AlwaysMissing;
    } else if (above.allocationMeasure != 0) {
        record.kind = SharedValue;
        record.allocationMeasure = above.allocationMeasure;
    }
    return record;
}

Result<> spread(CubeConnection& cube, std::uint32_t measure, const std::vector<CategoryRecord>& categories) {
    std::unordered_map<std::uint32_t, AllocationRecord> nearest;  // for each category, the record that counts below
    for (const CategoryRecord& category : categories | std::views::reverse) {  // parents first
        if (isSpecial(category)) continue;
        auto own = TRY(ifPresent(cube.rights.allocation(measure, category.id)));
        const auto above = nearest.find(category.id);
        AllocationRecord counts;
        if (own && own->source == 0) {
            counts = *own;
        } else if (above != nearest.end()) {
            counts = above->second;
            const AllocationRecord record = below(counts, category.id);
            // Records that are already right are not written again.
            if (!own || std::memcmp(&record, &*own, sizeof record) != 0) TRY(cube.rights.setAllocation(record));
        } else {
            // A derived record with nothing above it any more is left from an earlier tree or
            // setting.
            if (own) TRY(cube.rights.removeAllocation(measure, category.id));
            continue;
        }
        auto children = TRY(cube.links.children(category, Link::Main));
        // What is passed down is the record with source 0, not the derived one, so sources do not
        // chain. A child of several parents keeps what the first one visited gave it.
        for (const std::uint32_t child : children) nearest.try_emplace(child, counts);
    }
    return {};
}

// The category that an argument means; a dimension stands for its root.
std::uint32_t categoryOf(const CubeConnection& cube, std::uint32_t id) {
    const DimensionEntry* dimension = cube.dimensions.find(id);
    return dimension ? dimension->root : id;
}

}  // namespace

Result<> spreadAllocations(CubeConnection& cube) {
    if (cube.main.storedAllocations == 0) return {};
    for (const DimensionEntry& dimension : cube.dimensions) {
        // Relies on the marks of changed dimensions, so it must run before they are cleared.
        if ((dimension.flags & qmds::FlagMeasure) || !(dimension.state.changed || dimension.state.isNew)) continue;
        auto categories = TRY(categoriesOf(cube, dimension));
        for (const MeasureEntry& measure : cube.measures) {
            const auto record = TRY(cube.categories.get(measure.id));
            if (record.linkFlags & LinkFlag::Allocated) TRY(spread(cube, measure.id, categories));
        }
    }
    return {};
}

}  // namespace local

using namespace local;

extern "C" QmdsStatus qmdsmvSetLeaf(void* driver, QmdsConnection connection, QmdsId one, QmdsId other,
                                    std::uint32_t leafKind, QmdsId allocationMeasure) {
    return failedIfNotFound(update(driver, connection, Location::Allocation, [&](CubeConnection& cube) -> Result<> {
        // Measure and category may come in either order; if neither is a measure, other is
        // reported as not found.
        const QmdsId measure = cube.measures.find(one) ? one : other;
        auto record = cube.categories.get(measure);
        if (!record || !cube.measures.find(measure)) return fail(Error::NotFound, Location::Allocation, measure);
        const auto category = TRY(cube.categories.get(categoryOf(cube, measure == one ? other : one)));
        if (isSpecial(category)) return fail(Error::LeafRefused, Location::Allocation, category.id);

        AllocationRecord own{measure, category.id, 0, 0, SameValue};
        if (leafKind == AlwaysMissing) own.allocationMeasure = measure;
        if (leafKind == SharedValue) {
            if (allocationMeasure == measure || !cube.measures.find(allocationMeasure))
                return fail(Error::NotFound, Location::Allocation, allocationMeasure);
            own.allocationMeasure = allocationMeasure;
        }
        if (leafKind < AlwaysMissing || leafKind > SharedValue)
            return fail(Error::InvalidArgument, Location::Allocation, category.id);
        TRY(cube.rights.setAllocation(own));
        record->linkFlags |= LinkFlag::Allocated;
        TRY(cube.categories.update(*record));
        // No link has changed, but spreadAllocations passes over dimensions that are not marked.
        treeChanged(cube, category.dimension);
        return {};
    }));
}
