/*
 * Reads and changes the class sets and allocations of a cube through its record cache. For class
 * sets, read asks the cache, then storage, and caches even an absent record; write builds on that
 * to tell an insert from an update and to delete a record whose set became empty. Allocations take
 * the same way, but a counter in the main record says whether storage needs to be asked at all. In
 * a virtual cube the look-ups are answered by the virtual cube itself.
 */
#include "dataserver/local/records/rights.h"

#include <algorithm>
#include <functional>

#include "dataserver/local/context.h"
#include "dataserver/local/virtual/virtualcube.h"

namespace local {

using cubestore::StorageOps;
using Origin = RecordCache::Origin;

namespace {

// One bit for each 16-bit class number: 8192 bytes.
constexpr std::uint32_t MostClassBytes = 65536 / 8;

// A record whose fixed part is its key, with the classes beside it.
struct Place {
    CacheKind kind;
    Location location;
    StorageFile::Operation get, remove;
};
constexpr Place access{CacheKind::Access, Location::Access, &StorageOps::GetAccess, &StorageOps::DeleteAccess};
constexpr Place filter{CacheKind::Filter, Location::Filter, &StorageOps::GetFilter, &StorageOps::DeleteFilter};

template <class Key>
Result<ClassSet> read(CubeConnection& cube, const Place& place, Key key) {
    if (auto cached = cube.context.cache.find(place.kind, cube, &key))
        return ClassSet({cached.data().begin(), cached.data().end()});
    // No storage lies behind such a cube, so what the cache lacks doesn't exist.
    if (cube.isDynamic()) return ClassSet();
    std::vector<std::uint8_t> bits(MostClassBytes);
    cubestore::StorageRecord record{&key, sizeof key, 0, bits.data(), MostClassBytes};
    auto found = cube.file.call(place.get, place.location, &record, 1);
    // An absent record, or a storage that doesn't support this kind, gives an empty set. It is
    // cached below like a stored one, so the next look-up needn't ask again.
    if (!found && !found.error().notFound() && found.error().number != Error::NotSupported) return failed(found);
    bits.resize(found ? std::min(record.dataSize, MostClassBytes) : 0);
    TRY(cube.context.cache.put(place.kind, cube, &key, bits, Origin::Stored));
    return ClassSet(std::move(bits));
}

template <class Key>
Result<> write(CubeConnection& cube, const Place& place, Key key, const ClassSet& classes) {
    auto before = TRY(read(cube, place, key));
    // An absent record is cached as an empty one.
    const bool present = !before.bits().empty();
    if (!classes.empty()) {
        const bool isNew = !present && cube.context.cache.remove(place.kind, cube, &key);
        TRY(cube.context.cache.put(place.kind, cube, &key, classes.bits(), isNew ? Origin::New : Origin::Changed));
        return {};
    }
    // Storage is asked to delete only what it holds: remove returns false for a record that was
    // never written. It stands before isStored because the cache must forget the record in any
    // case.
    if (!present || !cube.context.cache.remove(place.kind, cube, &key) || !cube.isStored()) return {};
    return cube.file.call(place.remove, place.location, key);
}

}  // namespace

// The highest bit comes first: class 10 is bit 0x20 of byte 1. Clearing a bit past the end changes
// nothing, and clearing others never shortens the set.
void ClassSet::set(std::uint16_t number, bool member) {
    if (number / 8u >= bits_.size()) {
        if (!member) return;
        bits_.resize(number / 8u + 1);
    }
    const auto bit = static_cast<std::uint8_t>(0x80 >> number % 8);
    std::uint8_t& byte = bits_[number / 8u];
    byte = static_cast<std::uint8_t>(member ? byte | bit : byte & ~bit);
}

void ClassSet::add(const ClassSet& other) {
    bits_.resize(std::max(bits_.size(), other.bits_.size()));
    // Ends with the shorter range, which is `other` after the resize; longer bits of this set stay
    // as they are.
    std::ranges::transform(other.bits_, bits_, bits_.begin(), std::bit_or());
}

bool ClassSet::empty() const {
    return std::all_of(bits_.begin(), bits_.end(), [](std::uint8_t byte) { return byte == 0; });
}

Result<ClassSet> Rights::denied(std::uint32_t object) {
    if (cube_.virtualCube) return cube_.virtualCube->denied(object);
    return read(cube_, access, AccessKey{object});
}

Result<> Rights::setDenied(std::uint32_t object, const ClassSet& classes) {
    return write(cube_, access, AccessKey{object}, classes);
}

Result<ClassSet> Rights::filtered(std::uint32_t category) {
    if (cube_.virtualCube) return cube_.virtualCube->filtered(category);
    return read(cube_, filter, FilterKey{category, 0});
}

Result<> Rights::setFiltered(std::uint32_t category, const ClassSet& classes) {
    return write(cube_, filter, FilterKey{category, 0}, classes);
}

// The heir gets the union: {2} and {2, 5} become {2, 5}. Its flag is set last, once the set is
// stored in the cache, and lets a later call pass the filters on from the heir in turn.
Result<> Rights::passFiltersOn(const CategoryRecord& category, std::uint32_t heir) {
    if (!(category.linkFlags & LinkFlag::Filtered)) return {};
    auto classes = TRY(filtered(heir));
    classes.add(TRY(filtered(category.id)));
    TRY(setFiltered(heir, classes));
    auto record = TRY(cube_.categories.get(heir));
    record.linkFlags |= LinkFlag::Filtered;
    return cube_.categories.update(record);
}

Result<AllocationRecord> Rights::allocation(std::uint32_t measure, std::uint32_t category) {
    if (cube_.virtualCube) return cube_.virtualCube->allocation(measure, category);
    AllocationRecord record{measure, category, 0, 0, 0};
    // Comes before the checks below, because records of a dynamic cube are found only here. The
    // key is measure and category, the first 8 bytes.
    if (auto cached = cube_.context.cache.find(CacheKind::Allocation, cube_, &record))
        return cached.as<AllocationRecord>();
    if (cube_.isDynamic() || cube_.main.storedAllocations == 0)
        return fail(Error::NotFound, Location::Allocation, category);
    TRY(cube_.file.call(&StorageOps::GetAllocation, Location::Allocation, record));
    TRY(cube_.context.cache.put(CacheKind::Allocation, cube_, &record, {}, Origin::Stored));
    return record;
}

Result<> Rights::setAllocation(const AllocationRecord& record) {
    auto before = TRY(ifPresent(allocation(record.measure, record.category)));
    // The counter includes records not yet written. It has to grow with each new one, or
    // allocation would skip storage once the record has left the cache.
    if (!before) ++cube_.main.storedAllocations;
    TRY(cube_.context.cache.put(CacheKind::Allocation, cube_, &record, {}, before ? Origin::Changed : Origin::New));
    return {};
}

Result<> Rights::removeAllocation(std::uint32_t measure, std::uint32_t category) {
    // Returns NotFound for an absent record, so the counter isn't lowered for it.
    auto before = TRY(allocation(measure, category));
    --cube_.main.storedAllocations;
    if (!cube_.context.cache.remove(CacheKind::Allocation, cube_, &before) || !cube_.isStored()) return {};
    return cube_.file.call(&StorageOps::DeleteAllocation, Location::Allocation, before);
}

}  // namespace local
