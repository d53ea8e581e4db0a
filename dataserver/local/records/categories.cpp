/*
 * Keeps category records and a hash index that leads from codes to ids, with the record cache in
 * front of storage. A record that the cache lacks comes from the virtual cube or from storage and
 * is then cached; in a dynamic cube a miss means that there is none. Changes go into the cache
 * with an origin that tells new records from changed ones. The index holds ids but no texts, so a
 * lookup also reads the code texts of the cube.
 */
#include "dataserver/local/records/categories.h"

#include "dataserver/api/records.h"
#include "dataserver/local/context.h"
#include "dataserver/local/virtual/virtualcube.h"

namespace local {

using cubestore::StorageOps;

bool isSpecial(const CategoryRecord& category) {
    return (category.linkFlags & LinkFlag::ClassBits) == LinkFlag::Special;
}

bool onlyHoldsRows(const CategoryRecord& category) {
    return (category.flags & qmds::FlagHidden) && category.related == category.id;
}

bool isRemnant(std::uint32_t category) {
    return FirstRemnant <= category && category <= LastRemnant;
}

std::uint32_t classBits(const CategoryRecord& category) {
    constexpr std::uint32_t Others = 4;
    // Tested first, so link flags don't alter the class of a calculated category.
    if (category.flags & qmds::FlagCalculated) return category.calculationClass();
    switch (category.linkFlags & LinkFlag::ClassBits) {
        case LinkFlag::Regular:
            return 1;
        case LinkFlag::Special:
            return 2;
    }
    // More than one bit can be set here: a measure adds its calculation class to the 4.
    return category.flags & qmds::FlagMeasure ? category.calculationClass() | Others : Others;
}

Result<CategoryRecord> Categories::get(std::uint32_t id) {
    Result<CategoryRecord> category;
    if (cube_.context.cache.read(CacheKind::Category, cube_, id, *category)) return category;
    if (cube_.isDynamic()) return fail(Error::NotFound, Location::Category, id);
    // The storage call gets no other key than the id in the record.
    category->id = id;
    if (cube_.virtualCube)
        category = cube_.virtualCube->category(id);
    else
        TRY(cube_.file.call(&StorageOps::GetCategory, Location::Category, *category));
    if (!category) return category;
    TRY(cube_.context.cache.put(CacheKind::Category, cube_, &*category, {}, RecordCache::Origin::Stored));
    return category;
}

Result<> Categories::update(const CategoryRecord& category) {
    return put(category, RecordCache::Origin::Changed);
}

Result<> Categories::insert(CategoryRecord category) {
    auto present = TRY(ifPresent(get(category.id)));
    if (present) {
        // Dimension 0 marks a placeholder. The new record replaces it whole, so the links it has
        // gathered are copied over first; otherwise they would be lost.
        if (present->dimension != 0) return fail(Error::AlreadyPresent, Location::Object, category.id);
        category.parents = present->parents;
        category.alternateParents = present->alternateParents;
        category.firstParent = present->firstParent;
        category.firstAlternateParent = present->firstAlternateParent;
        return update(category);
    }
    return put(category, RecordCache::Origin::New);
}

Result<> Categories::put(const CategoryRecord& category, RecordCache::Origin origin) {
    if (category.flags & qmds::FlagPartitionMask) cube_.options |= Option::PartitionHeads;
    TRY(cube_.context.cache.put(CacheKind::Category, cube_, &category, {}, origin));
    return {};
}

Result<> Categories::remove(std::uint32_t id) {
    CategoryRecord category;
    category.id = id;
    if (!cube_.context.cache.remove(CacheKind::Category, cube_, &id) || cube_.isDynamic()) return {};
    return cube_.file.call(&StorageOps::DeleteCategory, Location::Category, category);
}

// The index is a table with 2^32 places. A code lies at the place of its hash or, when others came first, behind them.
// The place of a removed code stays marked, for what lies behind it.

namespace {

// FNV-1a, started from the dimension, so equal codes of two dimensions begin at different places.
// Places are the keys of stored records: with another hash, codes already written would no longer
// be found. The cast keeps bytes from 0x80 up from being sign-extended where char is signed. In
// dimension 0 the code "a" hashes to 0xE40C292C, and folding in the high bits gives place
// 0xE40DE134.
std::uint32_t placeOf(std::uint32_t dimension, std::string_view code) {
    std::uint32_t hash = 2166136261u ^ dimension;
    for (const char byte : code) hash = (hash ^ static_cast<std::uint8_t>(byte)) * 16777619u;
    return hash ^ hash >> 15;
}

}  // namespace

Result<CategoryCodeRecord> Categories::codeAt(std::uint32_t place) {
    if (auto cached = cube_.context.cache.find(CacheKind::CategoryCode, cube_, &place))
        return cached.as<CategoryCodeRecord>();
    if (cube_.isDynamic() || cube_.main.storedCategoryCodes == 0) return fail(Error::NotFound, Location::CategoryIndex);
    CategoryCodeRecord record;
    record.key = place;
    TRY(cube_.file.call(&StorageOps::GetCategoryIndex, Location::CategoryIndex, record));
    TRY(cube_.context.cache.put(CacheKind::CategoryCode, cube_, &record, {}, RecordCache::Origin::Stored));
    return record;
}

Result<std::uint32_t> Categories::find(std::uint32_t dimension, std::string_view code) {
    if (cube_.virtualCube) return cube_.virtualCube->categories.find(dimension, code);
    // A place never used ends the search, and its NotFound becomes the result. After 0xFFFFFFFF
    // the place wraps to 0.
    for (std::uint32_t place = placeOf(dimension, code);; ++place) {
        auto record = TRY(codeAt(place));
        if (record.category == 0 || record.dimension != dimension) continue;
        // Different codes can meet at one place, so the text decides. An entry whose category has
        // no code text is passed over.
        auto text = TRY(ifPresent(cube_.texts.get(record.category, TextKind::Code)));
        if (text && *text == code) return std::uint32_t{record.category};
    }
}

// Takes the first place that is removed or was never used, without comparing codes. Whether the
// code is already taken must be settled before the call.
Result<> Categories::insertCode(std::uint32_t dimension, std::string_view code, std::uint32_t category) {
    CategoryCodeRecord record{placeOf(dimension, code), category, dimension, 0};
    auto origin = RecordCache::Origin::Changed;
    for (;; ++record.key) {
        auto present = codeAt(record.key);
        if (present && present->category != 0) continue;
        if (!present) {
            // Only NotFound means a free place; after any other error the place might be in use.
            if (!present.error().notFound()) return failed(present);
            origin = RecordCache::Origin::New;
            // Counts places, not codes: a removed place that is used again has been counted
            // before.
            ++cube_.main.storedCategoryCodes;
        }
        TRY(cube_.context.cache.put(CacheKind::CategoryCode, cube_, &record, {}, origin));
        return {};
    }
}

Result<> Categories::removeCode(std::uint32_t dimension, std::string_view code, std::uint32_t category) {
    for (std::uint32_t place = placeOf(dimension, code);; ++place) {
        auto record = TRY(codeAt(place));
        if (record.category != category || record.dimension != dimension) continue;
        // If codes A and B both hash to 100, B lies at 101. With A's record kept and its category
        // 0, find() steps over 100 and still reaches B; without the record it would stop there.
        record.category = 0;
        TRY(cube_.context.cache.put(CacheKind::CategoryCode, cube_, &record, {}, RecordCache::Origin::Changed));
        return {};
    }
}

}  // namespace local
