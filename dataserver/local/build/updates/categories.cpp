// Categories, and the properties that hang on them as categories of their own form.
#include <algorithm>

#include "dataserver/local/build/buildcommit.h"
#include "dataserver/local/build/treepass.h"
#include "dataserver/local/build/updates/measures.h"
#include "dataserver/local/build/updates/objects.h"
#include "dataserver/local/operation.h"
#include "dataserver/local/records/sharedrows.h"

#define QMDS_DRIVER_PREFIX qmdsmv
#include "dataserver/api/driverexports.h"

using namespace local;

namespace {

constexpr std::uint32_t CategoryFlags = qmds::FlagTimeDimension | qmds::FlagPartitionMask | qmds::FlagCurrentPeriod |
                                        qmds::FlagDebit | qmds::FlagHidden | qmds::FlagUnique | qmds::FlagHideEmpty;
constexpr std::uint32_t PropertyFlags = qmds::FlagHidden;

Result<> checkLevel(const CubeConnection& cube, std::uint32_t id, std::uint32_t dimension) {
    const LevelEntry* level = cube.levels.find(id);
    const bool differs = level && level->dimension != 0 && dimension != 0 && level->dimension != dimension;
    return differs ? fail(Error::LevelOfOtherDimension, Location::Category, id) : Result<>();
}

// A cube has one current period: the one before gives its flag up.
Result<> setCurrentPeriod(CubeConnection& cube, std::uint32_t id) {
    const std::uint32_t before = cube.main.currentPeriod;
    if (before != 0 && before != id) {
        auto category = TRY(cube.categories.get(before));
        category.flags &= ~std::uint32_t{qmds::FlagCurrentPeriod};
        TRY(cube.categories.update(category));
        treeChanged(cube, category.dimension);
    }
    cube.main.currentPeriod = id;
    return {};
}

Result<> insert(CubeConnection& cube, const CategoryRecord& category) {
    TRY(checkLevel(cube, category.level, category.dimension));
    TRY(cube.categories.insert(category));
    if (onlyHoldsRows(category)) cube.main.content |= Content::RowHolders;
    ++cube.main.categories;
    treeChanged(cube, category.dimension);
    return {};
}

bool isPartitionHead(const CubeConnection& cube, std::uint32_t category) {
    const auto heads = [&](const PartitionEntry& one) { return one.head == category && one.rows > 0; };
    return std::ranges::any_of(cube.partitions, heads);
}

}  // namespace

extern "C" {

QmdsStatus qmdsmvInsertCategory(void* driver, QmdsConnection connection, const QmdsCategory* record) {
    return update(driver, connection, Location::Category, [&](CubeConnection& cube) -> Result<> {
        CategoryRecord category;
        category.id = record->id;
        category.level = record->level;
        category.dimension = record->dimension;
        category.flags = record->flags & CategoryFlags;
        category.related = record->related;
        TRY(insert(cube, category));
        return category.flags & qmds::FlagCurrentPeriod ? setCurrentPeriod(cube, category.id) : Result<>();
    });
}

QmdsStatus qmdsmvInsertA3(void* driver, QmdsConnection connection, const QmdsCategory* record) {
    return update(driver, connection, Location::Category, [&](CubeConnection& cube) -> Result<> {
        CategoryRecord property;
        property.id = record->id;
        property.level = record->level;
        property.dimension = record->dimension;
        property.flags = record->flags & PropertyFlags;
        property.linkFlags = LinkFlag::FormA3;
        return insert(cube, property);
    });
}

QmdsStatus qmdsmvUpdateCategory(void* driver, QmdsConnection connection, const QmdsCategory* record) {
    return update(driver, connection, Location::Category, [&](CubeConnection& cube) -> Result<> {
        auto category = TRY(cube.categories.get(record->id));
        if (record->dimension != 0 && record->dimension != category.dimension)
            return fail(Error::LevelOfOtherDimension, Location::Category, record->id);
        // That of a measure may name the level whose categories are counted.
        if (!cube.measures.find(record->id)) TRY(checkLevel(cube, record->level, category.dimension));
        const bool isProperty = (category.linkFlags & LinkFlag::FormA3) != 0;
        const std::uint32_t mask = isProperty ? PropertyFlags : CategoryFlags;
        category.level = record->level;
        category.flags = (category.flags & ~mask) | (record->flags & mask);
        if (!isProperty) category.related = record->related;
        TRY(cube.categories.update(category));
        if (onlyHoldsRows(category)) cube.main.content |= Content::RowHolders;
        treeChanged(cube, category.dimension);
        if (category.flags & qmds::FlagCurrentPeriod) return setCurrentPeriod(cube, category.id);
        if (cube.main.currentPeriod == category.id) cube.main.currentPeriod = 0;
        return {};
    });
}

QmdsStatus qmdsmvDeleteCategory(void* driver, QmdsConnection connection, QmdsId id) {
    return update(driver, connection, Location::Category, [&](CubeConnection& cube) -> Result<> {
        const auto category = TRY(cube.categories.get(id));
        if (cube.measures.find(id)) return deleteMeasure(cube, id);
        DimensionEntry* dimension = cube.dimensions.find(category.dimension);
        const bool isRoot = dimension && dimension->root == id;
        if (isRoot) {
            auto filled = TRY(hasRows(cube, id));
            if (filled) return fail(Error::CubeHoldsData, Location::Category, id);
        }
        // Its rows are summed up in partitions above, which couldn't be told apart from them any more.
        if (isPartitionHead(cube, id)) return fail(Error::PartitionCategoryMissing, Location::Category, id);
        TRY(endInsertion(cube));
        if (TRY(hasRows(cube, id))) TRY(noteSharedRows(cube, id));
        TRY(passRowsOn(cube, id));
        treeChanged(cube, category.dimension);
        if (isRoot) dimension->root = dimension->effectiveRoot = 0;
        return eraseCategory(cube, id);
    });
}

QmdsStatus qmdsmvCategoryHasData(void* driver, QmdsConnection connection, QmdsId id, std::uint8_t* answer) {
    return operation(driver, connection, Location::Category, [&](CubeConnection& cube) -> Result<> {
        if (!answer) return fail(Error::InvalidArgument, Location::Category);
        TRY(cube.categories.get(id));
        auto filled = TRY(hasRows(cube, id));
        *answer = filled;
        return {};
    });
}

}  // extern "C"
