// Categories, and the properties that hang on them as categories of their own form.
#include <algorithm>
#include <string>

#include "dataserver/local/build/buildcommit.h"
#include "dataserver/local/build/treepass.h"
#include "dataserver/local/build/updates/measures.h"
#include "dataserver/local/build/updates/objects.h"
#include "dataserver/local/operation.h"

// Adds, changes, deletes and queries the categories of a cube. Changes run inside update(), whose
// lambda gets the cube and hands back a result; the query runs inside operation(). New records,
// whether regular, property or remnant, pass through insert(), which checks the level, stores the
// record, counts it and reports the changed tree. Deletion has a fixed order: children are parted
// first, then the rows find an heir, and the record is erased last, because the first two steps
// still read its links. The current period lives both as a flag on one record and as an id in
// cube.main, and setCurrentPeriod keeps the two in step.
#define QMDS_DRIVER_PREFIX qmdsmv
#include "dataserver/api/driverexports.h"

using namespace local;

namespace {

// The bits a caller may set on a regular category. Others in the record passed in are dropped
// without an error, and an update leaves the stored ones as they are, among them the text flag
// that insertRemnant sets.
constexpr std::uint32_t CategoryFlags = qmds::FlagTimeDimension | qmds::FlagPartitionMask | qmds::FlagCurrentPeriod |
                                        qmds::FlagDebit | qmds::FlagHidden | qmds::FlagUnique | qmds::FlagHideEmpty;
// A property takes a single flag from the caller; a current period or partition bit sent with it
// has no effect.
constexpr std::uint32_t PropertyFlags = qmds::FlagHidden;

// Refuses only a contradiction between two known dimensions. A level of dimension 7 on a category
// of dimension 9 fails; an unknown level, or a 0 on either side, passes.
Result<> checkLevel(const CubeConnection& cube, std::uint32_t id, std::uint32_t dimension) {
    const LevelEntry* level = cube.levels.find(id);
    const bool differs = level && level->dimension != 0 && dimension != 0 && level->dimension != dimension;
    return differs ? fail(Error::LevelOfOtherDimension, Location::Category, id) : Result<>();
}

// A cube has one current period: the one before gives its flag up.
Result<> setCurrentPeriod(CubeConnection& cube, std::uint32_t id) {
    // When the id already is the current period, the block is skipped, since it would otherwise
    // clear the flag just stored on that same record.
    const std::uint32_t before = cube.main.currentPeriod;
    if (before != 0 && before != id) {
        auto category = TRY(cube.categories.get(before));
        category.flags &= ~std::uint32_t{qmds::FlagCurrentPeriod};
        TRY(cube.categories.update(category));
        // The former period may lie in another dimension than the new one, so its own dimension is
        // reported here.
        treeChanged(cube, category.dimension);
    }
    cube.main.currentPeriod = id;
    return {};
}

// The level is checked before anything is stored, and the content bit, the count and the tree
// change follow only after the record went in, so a refused category leaves none of them altered.
Result<> insert(CubeConnection& cube, const CategoryRecord& category) {
    TRY(checkLevel(cube, category.level, category.dimension));
    TRY(cube.categories.insert(category));
    if (onlyHoldsRows(category)) cube.main.content |= Content::RowHolders;
    ++cube.main.categories;
    treeChanged(cube, category.dimension);
    return {};
}

// A partition without rows doesn't count: its head may still be deleted.
bool isPartitionHead(const CubeConnection& cube, std::uint32_t category) {
    const auto heads = [&](const PartitionEntry& one) { return one.head == category && one.rows > 0; };
    return std::ranges::any_of(cube.partitions, heads);
}

// Whether a child of the category has another place like this one: a special category is none in place of a regular.
Result<bool> hangsElsewhere(CubeConnection& cube, const CategoryRecord& category, const CategoryRecord& child) {
    const DimensionEntry* dimension = cube.dimensions.find(category.dimension);
    const std::uint32_t root = dimension ? dimension->root : 0;
    // Without a known root the category isn't taken as regular, and then one other parent of
    // whatever kind is enough for a yes.
    const bool isRegular = root != 0 && TRY(cube.links.isBelow(root, category.id));
    // For a regular category another parent counts only if it too lies below the root. A child of
    // regular A that also hangs below special S gives false, so it moves up when A goes; were S
    // the one deleted, A would count and the child would stay put.
    for (const std::uint32_t parent : TRY(cube.links.parents(child, Link::Main)))
        if (parent != category.id && (!isRegular || TRY(cube.links.isBelow(root, parent)))) return true;
    return false;
}

// Children that hang nowhere else move up: their rows stay where they count, and hidden where they are.
Result<> partFromChildren(CubeConnection& cube, std::uint32_t id) {
    const auto category = TRY(cube.categories.get(id));
    const auto children = TRY(cube.links.children(category, Link::Main));
    const auto parents = TRY(cube.links.parents(category, Link::Main));
    for (const std::uint32_t child : children) {
        const auto record = TRY(cube.categories.get(child));
        // Decided once, before links to the upper parents are added: asked again afterwards, the
        // first of these would pass for another place and the remaining parents would be left out.
        const bool movesUp = !TRY(hangsElsewhere(cube, category, record));
        // Parents the child already has are skipped below, so it isn't linked twice to the same
        // one. If the category has no parents, nothing is added and the child merely loses this
        // link.
        const auto itsParents = TRY(cube.links.parents(record, Link::Main));
        for (const std::uint32_t parent : parents) {
            if (!movesUp || std::ranges::find(itsParents, parent) != itsParents.end()) continue;
            TRY(beforeChildrenChange(cube, parent, child));
            TRY(cube.links.add(parent, child, Link::Main, id));
        }
        // Runs for each child, moved up or not, and before the link is cut: the classes that left
        // out rows through the category must go on leaving out the child's.
        TRY(cube.rights.passFiltersOn(category, child));
        TRY(beforeChildrenChange(cube, id, child));
        TRY(cube.links.remove(id, child, Link::Main));
    }
    return {};
}

// Below the same parents as the category, with its filters and exchange rates.
Result<std::uint32_t> insertRemnant(CubeConnection& cube, const CategoryRecord& removed,
                                    std::span<const std::uint32_t> parents) {
    CategoryRecord remnant;
    // Starts from the removed id folded into the remnant range, then the loop counts up, wrapping
    // from the last to the first, while an id is taken. Were the range 0x100 to 0x1FF, id 0x2A34
    // would start at 0x100 | 0x34 = 0x134, and try 0x135 next.
    remnant.id = FirstRemnant | (removed.id & (LastRemnant - FirstRemnant));
    while (cube.categories.get(remnant.id)) remnant.id = remnant.id == LastRemnant ? FirstRemnant : remnant.id + 1;
    remnant.dimension = removed.dimension;
    remnant.flags = qmds::FlagHidden | qmds::textFlag(static_cast<unsigned>(TextKind::Code));
    remnant.related = remnant.id;
    // The record goes in before its code, links, filters and rates, which refer to it by id.
    TRY(insert(cube, remnant));
    const std::string code = std::to_string(remnant.id);
    TRY(cube.texts.insert(remnant.id, TextKind::Code, code));
    TRY(cube.categories.insertCode(remnant.dimension, code, remnant.id));
    for (const std::uint32_t parent : parents) TRY(cube.links.add(parent, remnant.id, Link::Main));
    TRY(cube.rights.passFiltersOn(removed, remnant.id));
    // Walks the currencies, since rates are looked up by category and currency; one without a
    // stored rate for the removed category is passed over.
    for (std::size_t i = 0; i < cube.currencies.table().size(); ++i)
        if (auto rate = cube.exchangeRates.stored(removed.id, cube.currencies.table()[i].number)) {
            // Currency and rate stay the same; only the owner changes.
            rate->category = remnant.id;
            TRY(cube.exchangeRates.insert(*rate));
        }
    return remnant.id;
}

// Its own rows go to its parent. A remnant keeps them when several parents share them, since a row belongs to one
// category, or when some classes may not see them.
Result<> leaveRows(CubeConnection& cube, const CategoryRecord& category) {
    // The parents are still linked here, as the category is erased later. One parent and no
    // filter: the parent inherits. Two parents, or a filter: a remnant below all of them does. No
    // parents or no rows: the heir stays 0, and passRowsOn is still called with it.
    const auto parents = TRY(cube.links.parents(category, Link::Main));
    std::uint32_t heir = 0;
    if (!parents.empty() && TRY(hasRows(cube, category.id))) {
        const bool isShared = parents.size() > 1 || (category.linkFlags & LinkFlag::Filtered);
        heir = isShared ? TRY(insertRemnant(cube, category, parents)) : parents.front();
    }
    return passRowsOn(cube, category.id, heir);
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
        // Only after the insertion, so that a refused category can't take the current period from
        // the one that has it.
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
        // This link flag is what marks a property; qmdsmvUpdateCategory reads it to choose the
        // narrower flag mask.
        property.linkFlags = LinkFlag::FormA3;
        return insert(cube, property);
    });
}

QmdsStatus qmdsmvUpdateCategory(void* driver, QmdsConnection connection, const QmdsCategory* record) {
    return update(driver, connection, Location::Category, [&](CubeConnection& cube) -> Result<> {
        auto category = TRY(cube.categories.get(record->id));
        // A category can't change its dimension by an update. A 0 in the record means that the
        // caller names none, and the stored one stands.
        if (record->dimension != 0 && record->dimension != category.dimension)
            return fail(Error::LevelOfOtherDimension, Location::Category, record->id);
        // That of a measure may name the level whose categories are counted.
        if (!cube.measures.find(record->id)) TRY(checkLevel(cube, record->level, category.dimension));
        const bool isProperty = (category.linkFlags & LinkFlag::FormA3) != 0;
        const std::uint32_t mask = isProperty ? PropertyFlags : CategoryFlags;
        category.level = record->level;
        // Replaces the bits under the mask and keeps the others. With mask 0x0F, stored 0x3A and
        // passed 0x45, the result is 0x30 | 0x05 = 0x35.
        category.flags = (category.flags & ~mask) | (record->flags & mask);
        if (!isProperty) category.related = record->related;
        TRY(cube.categories.update(category));
        if (onlyHoldsRows(category)) cube.main.content |= Content::RowHolders;
        treeChanged(cube, category.dimension);
        if (category.flags & qmds::FlagCurrentPeriod) return setCurrentPeriod(cube, category.id);
        // The flag was taken from the current period itself, so the cube has none until another
        // category gets it.
        if (cube.main.currentPeriod == category.id) cube.main.currentPeriod = 0;
        return {};
    });
}

QmdsStatus qmdsmvDeleteCategory(void* driver, QmdsConnection connection, QmdsId id) {
    return update(driver, connection, Location::Category, [&](CubeConnection& cube) -> Result<> {
        const auto category = TRY(cube.categories.get(id));
        // A measure also has a category record, but its deletion is handled wholly by
        // deleteMeasure; none of the steps below apply.
        if (cube.measures.find(id)) return deleteMeasure(cube, id);
        DimensionEntry* dimension = cube.dimensions.find(category.dimension);
        const bool isRoot = dimension && dimension->root == id;
        if (isRoot) {
            // A root is refused while there are rows.
            auto filled = TRY(hasRows(cube, id));
            if (filled) return fail(Error::CubeHoldsData, Location::Category, id);
        }
        // Its rows are summed up in partitions above, which couldn't be told apart from them any more.
        if (isPartitionHead(cube, id)) return fail(Error::PartitionCategoryMissing, Location::Category, id);
        // Any running insertion is ended before links and rows are touched.
        TRY(endInsertion(cube));
        TRY(partFromChildren(cube, id));
        TRY(leaveRows(cube, category));
        treeChanged(cube, category.dimension);
        // Both ids are cleared before the record goes, so that the dimension doesn't name a
        // category that is no longer there.
        if (isRoot) dimension->root = dimension->effectiveRoot = 0;
        return eraseCategory(cube, id);
    });
}

QmdsStatus qmdsmvCategoryHasData(void* driver, QmdsConnection connection, QmdsId id, std::uint8_t* answer) {
    return operation(driver, connection, Location::Category, [&](CubeConnection& cube) -> Result<> {
        if (!answer) return fail(Error::InvalidArgument, Location::Category);
        // Makes an unknown id an error instead of an answer of no.
        TRY(cube.categories.get(id));
        auto filled = TRY(hasRows(cube, id));
        *answer = filled;
        return {};
    });
}

}  // extern "C"
