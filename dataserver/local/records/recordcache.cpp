/*
 * Keeps records of all kinds and cubes in one hash table whose entries also lie in a list from
 * oldest to newest. put enters or replaces a record and calls makeRoom first when a limit is
 * reached; makeRoom walks the list from its old end, lets write store the changed entries it chose
 * and then frees them. flush sends a cube's changed records through the same write but leaves them
 * in memory. The flags of an entry decide whether it may leave and whether it is inserted or
 * updated, and both counters must follow whatever adds, resizes or frees an entry.
 */
#include "dataserver/local/records/recordcache.h"

#include <algorithm>
#include <map>

#include "dataserver/local/context.h"
#include "dataserver/util/configuration.h"

namespace local {

namespace {

using cubestore::StorageOps;

struct KindInfo {
    std::uint16_t keySize;
    std::uint16_t recordSize;  // without the data beside it
    const char* setting;       // its share of the entries
    unsigned share;            //
    // Serves only the estimate in forSize; what an entry is charged for comes from sizeOf.
    std::uint16_t usualSize;   // with data
    Location location;         // and the rest: none for records that live in memory only
    // Null where storage takes nothing back through this cache: put holds changed entries of such
    // a kind in memory, and flush passes them over.
    StorageFile::Operation insert = nullptr;
    StorageFile::Operation update = nullptr;
};

// clang-format off
constexpr KindInfo kinds[CacheKinds] = {
    {sizeof(BitmapKey), sizeof(BitmapHead), "bitmapCacheSize", 40, 476, Location::Bitmap},  // see Bitmaps::write
    {4, sizeof(CategoryRecord), "categoryCacheSize", 8, 68,
     Location::Category, &StorageOps::InsertCategory, &StorageOps::UpdateCategory},
    {4, sizeof(LinkRecord), "drillCacheSize", 4, 20,
     Location::Drill, &StorageOps::InsertDrill, &StorageOps::UpdateDrill},
    {4, sizeof(CategoryCodeRecord), "catIndexCacheSize", 4, 14,
     Location::CategoryIndex, &StorageOps::InsertCategoryIndex, &StorageOps::UpdateCategoryIndex},
    {8, 8, "sumDomainCacheSize", 24, 106, Location::General},
    {4, 4, "textCacheSize", 7, 69,
     Location::Text, &StorageOps::InsertText, &StorageOps::UpdateText},
    {4, sizeof(AccessKey), "accessCacheSize", 1, 17,
     Location::Access, &StorageOps::InsertAccess, &StorageOps::UpdateAccess},
    {8, sizeof(AllocationRecord), "allocCacheSize", 1, 18,
     Location::Allocation, &StorageOps::InsertAllocation, &StorageOps::UpdateAllocation},
    {8, 8, "queryCacheSize", 25, 46, Location::General},
    {8, sizeof(ExchangeRateRecord), "exchangeCacheSize", 1, 16,
     Location::ExchangeRate, &StorageOps::InsertExchangeRate, &StorageOps::UpdateExchangeRate},
    {sizeof(FilterKey), sizeof(FilterKey), "filterCacheSize", 5, 140,
     Location::Filter, &StorageOps::InsertFilter, &StorageOps::UpdateFilter},
    {10, 10, "listCacheSize", 5, 140,
     Location::List, &StorageOps::InsertList, &StorageOps::UpdateList},
    {4, 8, "timeCatCacheSize", 2, 8, Location::General},
};
// clang-format on

const KindInfo& infoOf(CacheKind kind) {
    return kinds[static_cast<std::size_t>(kind)];
}

constexpr std::size_t BatchSize = 32;
constexpr std::size_t KeptOfRead = 32;      // one in so many
constexpr std::size_t FirstBuckets = 1024;  // a power of 2

}  // namespace

CacheSettings CacheSettings::forSize(std::size_t kilobytes, unsigned flushPercentage) {
    constexpr std::size_t LeastKilobytes = 100, UsualOverhead = 26;
    CacheSettings settings;
    settings.bytes = std::max(kilobytes, LeastKilobytes) * 1024;
    // In 1/100 %, so one clean-up aims to free between 1 and 50 % of the limit.
    settings.flushPercentage = std::clamp(flushPercentage, 100u, 5000u);
    const platform::IniFile ini = qmds::iniFile();
    // Who has chosen no shares isn't kept from filling the memory with small records.
    if (std::ranges::none_of(
            kinds, [&](const KindInfo& kind) { return ini.get(qmds::DataServerSection, kind.setting).has_value(); }))
        return settings;
    std::size_t shares = 0, size = 0;
    for (const KindInfo& kind : kinds) {
        const auto share = static_cast<std::size_t>(
            std::clamp<std::int64_t>(ini.number(qmds::DataServerSection, kind.setting, kind.share), 0, 1000000));
        shares += share;
        size += share * kind.usualSize;
    }
    // The average size, weighted by the shares, plus the overhead is what one entry is taken to
    // need. With the shares of the table that is 25364 / 127 = 199, and 26 more make 225 bytes, so
    // 262144 KB allow 1193046 entries. Shares that are all 0 leave just the overhead as divisor.
    settings.entries = settings.bytes / ((shares ? size / shares : 0) + UsualOverhead);
    return settings;
}

RecordCache::RecordCache() : buckets_(FirstBuckets) {}

// Writes nothing: changed records are lost unless flush ran before. Entries that are still pinned
// are left to their last Pin.
RecordCache::~RecordCache() {
    while (newest_) free(newest_);
}

// The first 8 key bytes fill `low`, up to 5 more the bottom of `high`, below the kind at bit 40
// and the cube at bit 48. Unused bytes stay 0, so equal keys compare equal. For a bitmap, `high`
// takes the plane: plane 65 in cube 3 gives 0x0003000000000041.
RecordCache::Key RecordCache::keyOf(CacheKind kind, const CubeConnection& cube, const void* key) {
    const std::size_t size = infoOf(kind).keySize;
    Key made;
    std::memcpy(&made.low, key, std::min<std::size_t>(size, 8));
    if (size > 8) std::memcpy(&made.high, static_cast<const std::uint8_t*>(key) + 8, size - 8);
    made.high |= keyEnd(kind, cube.number);
    return made;
}

RecordCache::Pin RecordCache::find(CacheKind kind, const CubeConnection& cube, const void* key) {
    Entry* entry = lookUp(keyOf(kind, cube, key));
    if (!entry) return {};
    // The place in the list stays. The mark makes the next clean-up that comes by move the entry
    // to the new end instead of freeing it.
    entry->used = true;
    return Pin(entry);
}

Result<RecordCache::Pin> RecordCache::put(CacheKind kind, CubeConnection& cube, const void* record,
                                          std::span<const std::uint8_t> data, Origin origin) {
    const KindInfo& info = infoOf(kind);
    const Key key = keyOf(kind, cube, record);
    Entry* entry = lookUp(key);
    // A full cache keeps what it has and only few of the records that are read now: else a second walk over more of
    // them than there is room for would find none.
    bool isKept = true;
    if (!entry) {
        // Done before the entry is made, so a failed write leaves nothing half entered. The limits
        // are soft: if all entries are pinned or held, none leaves and the record still goes in.
        if (bytes_ >= settings_.bytes || count_ >= settings_.entries) TRY(makeRoom());
        // Must precede bucketOf below, whose reference points into the table that is replaced
        // here.
        if (count_ >= buckets_.size()) grow();
        // One block for the Entry and the record behind it, where record() expects it. That is why
        // destroy calls the destructor and operator delete separately.
        entry = new (::operator new(sizeof(Entry) + info.recordSize)) Entry{};
        entry->key = key;
        entry->kind = kind;
        entry->cube = &cube;
        entry->isNew = origin == Origin::New;
        // A clean-up with the usual 5 % stops near 95 %, above this mark, so a cache that has
        // filled up goes on counting as full. Dividing first keeps an entry limit of SIZE_MAX from
        // overflowing.
        const bool isFull = bytes_ >= settings_.bytes / 10 * 9 || count_ >= settings_.entries / 10 * 9;
        // In a full cache the 32nd, 64th and so on of the stored records enters as the newest. The
        // others are linked as oldest and not marked as used, so the next clean-up meets them
        // first; until then the returned Pin protects them.
        isKept = origin != Origin::Stored || !isFull || ++read_ % KeptOfRead == 0;
        isKept ? link(entry) : linkAsOldest(entry);
        Entry*& bucket = bucketOf(key);
        entry->chain = std::exchange(bucket, entry);
        ++count_;
    } else if (origin == Origin::Stored && entry->changed) {
        return Pin(entry);  // newer than what storage has
    } else {
        // Taken off while the old data size still holds; the new size is added after setData. That
        // call also frees the old data, so a span from an earlier Pin's data() must not be used
        // afterwards.
        bytes_ -= sizeOf(entry);
    }
    std::memcpy(entry->record(), record, info.recordSize);
    entry->setData(data);
    bytes_ += sizeOf(entry);
    entry->used = isKept;
    entry->changed |= origin != Origin::Stored;
    // What storage can't take back must not leave memory.
    entry->held |=
        (cube.options & Option::WriteInProgress) != 0 || (entry->changed && (!cube.isStored() || !info.insert));
    return Pin(entry);
}

bool RecordCache::remove(CacheKind kind, const CubeConnection& cube, const void* key) {
    Entry* entry = lookUp(keyOf(kind, cube, key));
    // Absence here says nothing about storage, so the caller is told to delete there as well.
    if (!entry) return true;
    // Read before free, which may destroy the entry.
    const bool stored = !entry->isNew;
    free(entry);
    return stored;
}

// Doubling keeps the size a power of 2, as the mask in bucketOf needs. Only the chains are
// rebuilt; the entries stay where they are, so Pins remain valid.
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

// `data` may be what the entry holds already.
void RecordCache::Entry::setData(std::span<const std::uint8_t> data) {
    auto copy = data.empty() ? nullptr : std::make_unique_for_overwrite<std::uint8_t[]>(data.size());
    std::copy(data.begin(), data.end(), copy.get());
    bytes = std::move(copy);
    size = static_cast<std::uint32_t>(data.size());
}

std::size_t RecordCache::sizeOf(const Entry* entry) {
    return sizeof(Entry) + infoOf(entry->kind).recordSize + entry->size;
}

void RecordCache::link(Entry* entry) {
    entry->newer = nullptr;
    entry->older = newest_;
    (newest_ ? newest_->newer : oldest_) = entry;
    newest_ = entry;
}

void RecordCache::linkAsOldest(Entry* entry) {
    entry->newer = oldest_;
    entry->older = nullptr;
    (oldest_ ? oldest_->older : newest_) = entry;
    oldest_ = entry;
}

// The entry's own pointers keep their old values until link sets them.
void RecordCache::unlink(Entry* entry) {
    (entry->newer ? entry->newer->older : newest_) = entry->older;
    (entry->older ? entry->older->newer : oldest_) = entry->newer;
}

// The entry must be in its bucket, or the search runs off the end of the chain. A pinned one
// leaves table, list and counters at once, but its memory waits for the last Pin.
void RecordCache::free(Entry* entry) {
    Entry** place = &bucketOf(entry->key);
    while (*place != entry) place = &(*place)->chain;
    *place = entry->chain;
    unlink(entry);
    --count_;
    bytes_ -= sizeOf(entry);
    entry->removed = true;
    if (entry->pins == 0) destroy(entry);
}

void RecordCache::destroy(Entry* entry) {
    entry->~Entry();
    ::operator delete(entry);
}

// Goes from the oldest entry on. One that was used since the last visit, or has to stay, becomes the newest; the others
// are freed, after a write if they have changed.
Result<> RecordCache::makeRoom() {
    const std::size_t share = settings_.flushPercentage;
    // What may remain: for 268435456 bytes and a share of 500 that is 26843 * 9500 = 255008500.
    const std::size_t bytes = settings_.bytes / 10000 * (10000 - share);
    // Calculated as double because SIZE_MAX times the share would overflow an integer.
    const std::size_t entries =
        settings_.entries - static_cast<std::size_t>(static_cast<double>(settings_.entries) * share / 10000);
    std::vector<Entry*> leaving;
    std::map<std::pair<CubeConnection*, CacheKind>, std::vector<Entry*>> changed;
    // Two rounds suffice: the first clears the marks, the second can take the same entries. The
    // bound also ends the walk when all are pinned or held.
    std::size_t leavingBytes = 0, steps = 2 * count_;
    for (Entry* entry = oldest_; entry && steps > 0; --steps) {
        if (bytes_ - leavingBytes <= bytes && count_ - leaving.size() <= entries) break;
        Entry* const next = entry->newer;
        // Changed entries of kinds without an insert are held, so they never reach write from
        // here.
        if (entry->pins || entry->held || std::exchange(entry->used, false)) {
            unlink(entry);
            link(entry);
        } else {
            leaving.push_back(entry);
            leavingBytes += sizeOf(entry);
            if (entry->changed) changed[{entry->cube, entry->kind}].push_back(entry);
        }
        entry = next;
    }
    // Nothing is freed until all writes have succeeded, so an error loses no changes.
    for (auto& [of, batch] : changed) TRY(write(batch));
    for (Entry* entry : leaving) free(entry);
    return {};
}

// In batches, in the order of their keys, which is quickest.
Result<> RecordCache::write(std::vector<Entry*>& changed) {
    if (changed.empty()) return {};
    CubeConnection& cube = *changed.front()->cube;
    const KindInfo& info = infoOf(changed.front()->kind);
    // New ones come first, so that inserts and updates form separate runs: 40 new and 10 changed
    // records make batches of 32, 8 and 10.
    std::sort(changed.begin(), changed.end(), [](const Entry* a, const Entry* b) {
        return std::pair(!a->isNew, a->key.low) < std::pair(!b->isNew, b->key.low);
    });
    std::vector<cubestore::StorageRecord> records;
    std::uint32_t written = 0;
    for (auto entry = changed.begin(); entry != changed.end();) {
        const auto first = entry;
        const bool isNew = (*first)->isNew;
        records.clear();
        for (; entry != changed.end() && (*entry)->isNew == isNew && records.size() < BatchSize; ++entry) {
            const std::uint32_t size = (*entry)->size;
            records.push_back({(*entry)->record(), info.recordSize, size, (*entry)->bytes.get(), size});
        }
        const auto count = static_cast<std::uint32_t>(records.size());
        TRY(cube.file.call(isNew ? info.insert : info.update, info.location, records.data(), count));
        // Only after the call has succeeded. If a later batch fails, this one counts as stored and
        // isn't sent again.
        for (auto done = first; done != entry; ++done) (*done)->isNew = (*done)->changed = (*done)->held = false;
        written += count;
        // Asked after the batch is marked, so an interrupted flush can be taken up again with what
        // is left. The count starts anew for each kind.
        if (flushing_ && !cube.goesOn(written)) return fail(Error::Interrupted, Location::Flush);
    }
    return {};
}

Result<> RecordCache::flush(CubeConnection& cube) {
    // The cube's callback runs in the middle of write; a flush started from there is refused.
    if (flushing_) return fail(Error::FlushRunning, Location::Flush);
    std::vector<Entry*> changed[CacheKinds];
    for (Entry* entry = oldest_; entry; entry = entry->newer)
        if (entry->cube == &cube && entry->changed && infoOf(entry->kind).insert)
            changed[static_cast<std::size_t>(entry->kind)].push_back(entry);

    flushing_ = true;
    Result<> result;
    // Stops at the first kind that fails; the flag is reset in either case, or no later flush
    // could run.
    for (auto kind = std::begin(changed); kind != std::end(changed) && result; ++kind) result = write(*kind);
    flushing_ = false;
    return result;
}

// Has to happen before the connection goes away, since entries point to it and makeRoom writes
// through that pointer.
void RecordCache::discard(const CubeConnection& cube) {
    for (Entry* entry = oldest_; entry;) {
        Entry* next = entry->newer;
        if (entry->cube == &cube) free(entry);
        entry = next;
    }
}

void RecordCache::visit(
    const CubeConnection& cube,
    const std::function<void(CacheKind, std::span<const std::uint8_t>, std::span<const std::uint8_t>)>& use) {
    // `use` must not remove records or enter new ones: the entry could be freed before its `newer`
    // is read.
    for (Entry* entry = oldest_; entry; entry = entry->newer)
        if (entry->cube == &cube) use(entry->kind, {entry->record(), recordSize(entry->kind)}, entry->data());
}

std::size_t RecordCache::recordSize(CacheKind kind) {
    return infoOf(kind).recordSize;
}

}  // namespace local
