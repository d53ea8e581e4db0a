// Dimensions and their levels.
#include <ranges>

#include "dataserver/local/build/insertion.h"
#include "dataserver/local/build/treepass.h"
#include "dataserver/local/build/updates/objects.h"
#include "dataserver/local/operation.h"

#define QMDS_DRIVER_PREFIX qmdsmv
#include "dataserver/api/driverexports.h"

using namespace local;

namespace {

// Taken in full only on insertion. An update replaces the time flag alone, so a dimension can't
// become or cease to be the measure dimension later.
constexpr std::uint32_t DimensionFlags = qmds::FlagTimeDimension | qmds::FlagMeasure;
constexpr std::uint32_t LevelFlags = qmds::FlagUnique;

// Callers must first see to the categories that name the level: qmdsmvDeleteLevel sets their level
// to 0, qmdsmvDeleteDimension erases them. The empty set lifts the denials for all classes at
// once.
Result<> eraseLevel(CubeConnection& cube, std::uint32_t level) {
    TRY(cube.texts.removeAll(level));
    TRY(cube.rights.setDenied(level, {}));
    cube.levels.remove(level);
    cube.pending |= Pending::Levels;
    return {};
}

}  // namespace

extern "C" {

QmdsStatus qmdsmvInsertDimension(void* driver, QmdsConnection connection, const QmdsDimension* record) {
    return update(driver, connection, Location::Dimension, [&](CubeConnection& cube) -> Result<> {
        // Rows already stored have no category in a new dimension; only a dynamic cube takes one
        // nevertheless.
        if (!cube.isDynamic() && holdsRows(cube)) return fail(Error::CubeHoldsData, Location::Dimension);
        if (cube.dimensions.size() >= MostObjects) return fail(Error::TooManyDimensions, Location::Dimension);
        if (cube.dimensions.find(record->id)) return fail(Error::AlreadyPresent, Location::Object, record->id);
        if (record->flags & qmds::FlagMeasure) {
            // There is one measure dimension at most, and its id in cube.main is what a second one
            // is checked against.
            if (cube.main.measureDimension != 0) return fail(Error::SecondMeasureDimension, Location::Dimension);
            cube.main.measureDimension = record->id;
        }
        TRY(endInsertion(cube));
        DimensionEntry entry;
        entry.id = record->id;
        entry.flags = record->flags & DimensionFlags;
        // Both roots start out the same, and an update sets them both again.
        entry.root = entry.effectiveRoot = record->rootCategory;
        cube.dimensions.append(entry);
        treeChanged(cube, record->id);
        return {};
    });
}

QmdsStatus qmdsmvUpdateDimension(void* driver, QmdsConnection connection, const QmdsDimension* record) {
    return update(driver, connection, Location::Dimension, [&](CubeConnection& cube) -> Result<> {
        DimensionEntry* entry = cube.dimensions.find(record->id);
        if (!entry) return fail(Error::NotFound, Location::Dimension, record->id);
        // Bits other than the time flag are kept, whatever the record says about them.
        entry->flags =
            (entry->flags & ~std::uint32_t{qmds::FlagTimeDimension}) | (record->flags & qmds::FlagTimeDimension);
        entry->root = entry->effectiveRoot = record->rootCategory;
        treeChanged(cube, record->id);
        return {};
    });
}

QmdsStatus qmdsmvDeleteDimension(void* driver, QmdsConnection connection, QmdsId id) {
    return update(driver, connection, Location::Dimension, [&](CubeConnection& cube) -> Result<> {
        const DimensionEntry* entry = cube.dimensions.find(id);
        if (!entry) return fail(Error::NotFound, Location::Dimension, id);
        // Measures must be deleted before the dimension that holds them; an empty measure
        // dimension may go.
        if ((entry->flags & qmds::FlagMeasure) && !cube.measures.empty())
            return fail(Error::NoMeasureDimension, Location::Dimension, id);
        // A partition's head is looked at here even if the partition has no rows, unlike when a
        // single category is deleted. A head of 0 means that there is none, and one that can't be
        // found doesn't stand in the way.
        for (const PartitionEntry& partition : cube.partitions) {
            if (partition.head == 0) continue;
            const auto head = cube.categories.get(partition.head);
            if (head && head->dimension == id)
                return fail(Error::PartitionCategoryMissing, Location::Dimension, partition.head);
        }
        TRY(endInsertion(cube));
        // The list is complete before the first category is erased, so the walk doesn't depend on
        // links that are disappearing. It has children before parents, which the loop turns round.
        auto categories = TRY(categoriesOf(cube, *entry));
        // Parents first: each then gives up its links from the end of its list, where they are found at once.
        for (const CategoryRecord& category : categories | std::views::reverse) TRY(eraseCategory(cube, category.id));
        while (true) {
            // Searched from the start each time, because erasing a level changes the table that
            // the iterator points into. With levels 4 and 6 of this dimension, the third search
            // finds nothing and ends the loop.
            const auto level = std::ranges::find(cube.levels, id, &LevelEntry::dimension);
            if (level == cube.levels.end()) break;
            TRY(eraseLevel(cube, level->id));
        }
        TRY(cube.texts.removeAll(id));
        TRY(cube.rights.setDenied(id, {}));
        // Makes room for another measure dimension, which qmdsmvInsertDimension would otherwise
        // refuse.
        if (cube.main.measureDimension == id) cube.main.measureDimension = 0;
        // After this the entry found at the top is gone and its pointer mustn't be used.
        cube.dimensions.remove(id);
        cube.pending |= Pending::Dimensions;
        return {};
    });
}

QmdsStatus qmdsmvUpdateDimensionList(void* driver, QmdsConnection connection, QmdsId id, QmdsId next) {
    return update(driver, connection, Location::Dimension, [&](CubeConnection& cube) -> Result<> {
        // The dimension to move must exist, while next may be 0 to name none. For id 7 and next 0
        // only 7 is looked up; an id of 0 is looked up too, and not let through like a next of 0.
        for (const QmdsId one : {id, next})
            if ((one != 0 || one == id) && !cube.dimensions.find(one))
                return fail(Error::NotFound, Location::Dimension, one);
        // Each row's categories come in the order of the dimensions.
        TRY(endInsertion(cube));
        cube.dimensions.move(id, next);
        cube.pending |= Pending::Dimensions;
        return {};
    });
}

QmdsStatus qmdsmvInsertLevel(void* driver, QmdsConnection connection, const QmdsLevel* record) {
    return update(driver, connection, Location::Level, [&](CubeConnection& cube) -> Result<> {
        if (cube.levels.size() >= MostObjects) return fail(Error::TooManyLevels, Location::Level);
        if (cube.levels.find(record->id)) return fail(Error::AlreadyPresent, Location::Object, record->id);
        LevelEntry entry;
        entry.id = record->id;
        // Taken as given, without a lookup. With 0 the level belongs to no particular dimension,
        // and checkLevel in the categories lets it stand in each of them.
        entry.dimension = record->dimension;
        entry.flags = record->flags & LevelFlags;
        cube.levels.append(entry);
        cube.pending |= Pending::Levels;
        return {};
    });
}

QmdsStatus qmdsmvUpdateLevel(void* driver, QmdsConnection connection, const QmdsLevel* record) {
    return update(driver, connection, Location::Level, [&](CubeConnection& cube) -> Result<> {
        LevelEntry* entry = cube.levels.find(record->id);
        if (!entry) return fail(Error::NotFound, Location::Level, record->id);
        // Only the flags change; a different dimension in the record is ignored.
        entry->flags = (entry->flags & ~LevelFlags) | (record->flags & LevelFlags);
        entry->state.changed = true;
        cube.pending |= Pending::Levels;
        return {};
    });
}

QmdsStatus qmdsmvDeleteLevel(void* driver, QmdsConnection connection, QmdsId id) {
    return update(driver, connection, Location::Level, [&](CubeConnection& cube) -> Result<> {
        const LevelEntry* entry = cube.levels.find(id);
        if (!entry) return fail(Error::NotFound, Location::Level, id);
        for (const DimensionEntry& dimension : cube.dimensions) {
            // A level with a dimension can be named only there, so the others are skipped. One
            // with dimension 0 may be used in several, and then all are searched.
            if (entry->dimension != 0 && dimension.id != entry->dimension) continue;
            auto categories = TRY(categoriesOf(cube, dimension));
            for (CategoryRecord& category : categories) {
                if (category.level != id) continue;
                // Set to 0 and stored before the level goes, so that the category doesn't keep the
                // id of a level that no longer exists.
                category.level = 0;
                TRY(cube.categories.update(category));
            }
        }
        return eraseLevel(cube, id);
    });
}

}  // extern "C"
