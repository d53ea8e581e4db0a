/*
 * Keeps records of several kinds and cubes in memory under one byte budget and writes changed ones
 * back to the cubes' files. An entry hangs in a hash chain, by which it is found, and in a list
 * from oldest to newest, along which room is made; put() and free() keep both and the byte count
 * in step. put() marks what storage doesn't have yet, and makeRoom() and flush() pass that to
 * write().
 */
#include "dataserver/local/recordcache.h"

#include <algorithm>

#include "dataserver/local/context.h"

namespace local {

namespace {

using cubestore::StorageOps;

struct KindInfo {
    std::uint16_t keySize;
    std::uint16_t recordSize;  // without the data beside it
    Location location;
    CubeFile::Operation insert, update;  // null: such records live in memory only
};

// The order is that of CacheKind, which infoOf() uses as the index. A record starts with its key:
// put() reads keySize bytes of it to find the entry.
constexpr KindInfo kinds[CacheKinds] = {
    {sizeof(BitmapKey), sizeof(BitmapHead), Location::Bitmap, &StorageOps::UpdateBitmap, &StorageOps::UpdateBitmap},
    {4, sizeof(CategoryRecord), Location::Category, &StorageOps::InsertCategory, &StorageOps::UpdateCategory},
    {4, sizeof(LinkRecord), Location::Drill, &StorageOps::InsertDrill, &StorageOps::UpdateDrill},
    {4, sizeof(CategoryCodeRecord), Location::CategoryIndex, &StorageOps::InsertCategoryIndex,
     &StorageOps::UpdateCategoryIndex},
    {4, 4, Location::General, nullptr, nullptr},
    {4, 4, Location::Text, &StorageOps::InsertText, &StorageOps::UpdateText},
    {4, sizeof(AccessKey), Location::Access, &StorageOps::InsertAccess, &StorageOps::UpdateAccess},
    {8, sizeof(AllocationRecord), Location::Allocation, &StorageOps::InsertAllocation, &StorageOps::UpdateAllocation},
    {4, 4, Location::General, nullptr, nullptr},
    {8, sizeof(ExchangeRateRecord), Location::ExchangeRate, &StorageOps::InsertExchangeRate,
     &StorageOps::UpdateExchangeRate},
    {sizeof(FilterKey), sizeof(FilterKey), Location::Filter, &StorageOps::InsertFilter, &StorageOps::UpdateFilter},
    {10, 10, Location::List, &StorageOps::InsertList, &StorageOps::UpdateList},
    {4, 8, Location::General, nullptr, nullptr},
};

const KindInfo& infoOf(CacheKind kind) {
    return kinds[static_cast<std::size_t>(kind)];
}

constexpr std::size_t BatchSize = 32;
constexpr std::size_t FirstBuckets = 1024;  // a power of 2

}  // namespace

RecordCache::RecordCache() : buckets_(FirstBuckets) {
    configure({});
}

RecordCache::~RecordCache() {
    while (newest_) free(newest_);
}

void RecordCache::configure(const CacheSettings& settings) {
    constexpr std::size_t SmallestBudget = 100 * 1024;
    limit_ = std::max(settings.budget, SmallestBudget);
    // flushPercentage counts hundredths of a percent: with a budget of 1,000,000 and a value of
    // 1000 the target is 100 * 9000 = 900,000. The gap to the limit spares the next put() from
    // making room again at once.
    target_ = limit_ / 10000 * (10000 - std::clamp(settings.flushPercentage, 100u, 5000u));
}

RecordCache::Key RecordCache::keyOf(CacheKind kind, const CubeConnection& cube, const void* key) {
    const std::size_t size = infoOf(kind).keySize;
    Key made;
    std::memcpy(&made.low, key, std::min<std::size_t>(size, 8));
    if (size > 8) std::memcpy(&made.high, static_cast<const std::uint8_t*>(key) + 8, size - 8);
    // Cube number and kind fill the top three bytes, so that equal keys of other cubes or kinds
    // stay apart. This leaves room for 13 key bytes: eight in `low`, five below the kind.
    made.high |= std::uint64_t{cube.number} << 48 | std::uint64_t{static_cast<std::uint8_t>(kind)} << 40;
    return made;
}

RecordCache::Entry*& RecordCache::bucketOf(const Key& key) {
    // The rotation brings the kind down to bit 17 and the cube number to bit 25. The mask works
    // only while the number of buckets is a power of 2, which grow() keeps by doubling.
    std::uint64_t hash = (key.low ^ (key.high >> 23 | key.high << 41)) * 0x9E3779B97F4A7C15u;
    return buckets_[(hash ^ hash >> 32) & (buckets_.size() - 1)];
}

RecordCache::Entry* RecordCache::lookUp(const Key& key) {
    Entry* entry = bucketOf(key);
    while (entry && !(entry->key == key)) entry = entry->chain;
    return entry;
}

RecordCache::Pin RecordCache::find(CacheKind kind, const CubeConnection& cube, const void* key) {
    Entry* entry = lookUp(keyOf(kind, cube, key));
    if (!entry) return {};
    entry->used = true;
    return Pin(entry);
}

Result<RecordCache::Pin> RecordCache::put(CacheKind kind, CubeConnection& cube, const void* record,
                                          std::span<const std::uint8_t> data, Origin origin) {
    const KindInfo& info = infoOf(kind);
    const Key key = keyOf(kind, cube, record);
    Entry* entry = lookUp(key);
    if (!entry) {
        // Done before the entry exists, so that a failed write leaves nothing half linked. The new
        // entry may then take the total past the limit.
        if (bytes_ >= limit_) LOCAL_TRY(makeRoom());
        if (count_ >= buckets_.size()) grow();
        entry = new (::operator new(sizeof(Entry) + info.recordSize)) Entry{};
        entry->key = key;
        entry->kind = kind;
        entry->recordSize = info.recordSize;
        entry->cube = &cube;
        entry->isNew = origin == Origin::New;
        entry->older = newest_;
        (newest_ ? newest_->newer : oldest_) = entry;
        newest_ = entry;
        // Looked up only now, since grow() replaces the buckets.
        Entry*& bucket = bucketOf(key);
        entry->chain = std::exchange(bucket, entry);
        ++count_;
        bytes_ += sizeof(Entry) + info.recordSize;
    }
    // The sizes are unsigned: when data shrinks from 30 bytes to 10, the difference wraps and the
    // total still drops by 20.
    bytes_ += data.size() - entry->data.size();
    std::memcpy(entry->record(), record, info.recordSize);
    entry->data.assign(data.begin(), data.end());
    entry->used = true;
    entry->changed |= origin != Origin::Stored;
    // What storage can't take back must not leave memory.
    entry->held |=
        (cube.options & Option::WriteInProgress) != 0 || (entry->changed && (!cube.isStored() || !info.insert));
    return Pin(entry);
}

// Tells whether storage may have the record: true also for one that isn't cached, false for one
// that was put as new and not written yet.
bool RecordCache::remove(CacheKind kind, const CubeConnection& cube, const void* key) {
    Entry* entry = lookUp(keyOf(kind, cube, key));
    if (!entry) return true;
    const bool stored = !entry->isNew;
    free(entry);
    return stored;
}

void RecordCache::grow() {
    std::vector<Entry*> old(buckets_.size() * 2);
    old.swap(buckets_);
    for (Entry* entry : old)
        while (entry) {
            Entry* next = entry->chain;
            Entry*& bucket = bucketOf(entry->key);
            entry->chain = std::exchange(bucket, entry);
            entry = next;
        }
}

void RecordCache::unlink(Entry* entry) {
    (entry->newer ? entry->newer->older : newest_) = entry->older;
    (entry->older ? entry->older->newer : oldest_) = entry->newer;
}

void RecordCache::free(Entry* entry) {
    Entry** place = &bucketOf(entry->key);
    while (*place != entry) place = &(*place)->chain;
    *place = entry->chain;
    unlink(entry);
    --count_;
    bytes_ -= sizeof(Entry) + entry->recordSize + entry->data.size();
    entry->~Entry();
    ::operator delete(entry);
}

// Frees from the oldest entry on. One that was used since the last visit is passed over once.
Result<> RecordCache::makeRoom() {
    // Two rounds do: the first clears `used`, the second frees. The bound also ends the loop when
    // only pinned or held entries are left.
    std::size_t steps = 2 * count_;
    for (Entry* entry = oldest_; entry && bytes_ > target_ && steps > 0; --steps) {
        Entry* next = entry->newer;
        // For pinned or held entries `used` isn't looked at, so they keep it for the time after.
        if (entry->pins || entry->held || std::exchange(entry->used, false)) {
            if (next) {
                unlink(entry);
                entry->newer = nullptr;
                entry->older = newest_;
                newest_->newer = entry;
                newest_ = entry;
            }
        } else {
            if (entry->changed) {
                std::vector<Entry*> one{entry};
                LOCAL_TRY(write(*entry->cube, entry->kind, one));
            }
            free(entry);
        }
        // Behind the newest it starts over. If the last entry was freed, oldest_ is null and the
        // loop ends.
        entry = next ? next : oldest_;
    }
    return {};
}

Result<> RecordCache::write(CubeConnection& cube, CacheKind kind, std::vector<Entry*>& batch) {
    const KindInfo& info = infoOf(kind);
    for (Entry* entry : batch) {
        cubestore::StorageRecord record{entry->record(), info.recordSize,
                                        static_cast<std::uint32_t>(entry->data.size()), entry->data.data(),
                                        static_cast<std::uint32_t>(entry->data.size())};
        const CubeFile& file = kind == CacheKind::Bitmap
                                   ? cube.fileOf(reinterpret_cast<BitmapKey*>(entry->record())->partition)
                                   : cube.file;
        LOCAL_TRY(file.call(entry->isNew ? info.insert : info.update, info.location, &record, 1));
        // Cleared one by one: after a failure the written ones no longer count as changed, and the
        // rest still do. The next write of this record is an update.
        entry->isNew = entry->changed = entry->held = false;
    }
    return {};
}

Result<> RecordCache::flush(CubeConnection& cube) {
    // Sorted by kind, since write() takes one kind at a time. Kinds without an insert operation
    // are left out.
    std::vector<Entry*> changed[CacheKinds];
    for (Entry* entry = oldest_; entry; entry = entry->newer)
        if (entry->cube == &cube && entry->changed && infoOf(entry->kind).insert)
            changed[static_cast<std::size_t>(entry->kind)].push_back(entry);
    for (std::size_t kind = 0; kind < CacheKinds; ++kind)
        LOCAL_TRY(write(cube, static_cast<CacheKind>(kind), changed[kind]));
    return {};
}

void RecordCache::discard(const CubeConnection& cube) {
    for (Entry* entry = oldest_; entry;) {
        Entry* next = entry->newer;
        if (entry->cube == &cube) free(entry);
        entry = next;
    }
}

}  // namespace local
