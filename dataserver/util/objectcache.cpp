/*
 * Keeps records in separately allocated entries that hang in two structures at once: a chain for
 * each hash slot, used by lookups, and one ring by age, used by eviction. find() picks the slot by
 * the key method of the type, and a hit moves the entry to the newest end of the ring. reserve(),
 * through which insert() goes, evicts from the oldest end when a limit is reached. initialize()
 * derives these limits and the slot table from the weights of the types registered before it.
 * Chain, ring, bytesInUse_ and recordCount_ must change together.
 */
#include "dataserver/util/objectcache.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <limits>

#include "dataserver/util/configuration.h"
#include "dataserver/util/primes.h"

namespace qmds {
namespace {

constexpr std::size_t LongestRecord = 65535;
// What an entry counts for beside its record, and the cache beside its entries, whatever ours take.
constexpr std::int32_t EntryCharge = 24;
constexpr std::int32_t HeaderCharge = 88;
constexpr std::int32_t SlotCharge = 4;
constexpr std::int32_t SmallestSizeKB = 100;
constexpr std::int32_t DefaultSizeKB = 1024;

std::int32_t charge(const ObjectCache::Entry& entry) {
    return static_cast<std::int32_t>(entry.length) + EntryCharge;
}

constexpr std::size_t WordLength = sizeof(std::uint32_t);

// Copied byte by byte, since the pointer carries no promise of alignment for a 32-bit read.
std::uint32_t wordAt(const std::uint8_t* bytes) {
    std::uint32_t word = 0;
    std::memcpy(&word, bytes, WordLength);
    return word;
}

std::uint32_t firstWord(ObjectCache::Bytes key) {
    if (key.size() >= WordLength) [[likely]]
        return wordAt(key.data());
    std::uint32_t word = 0;
    if (!key.empty()) std::memcpy(&word, key.data(), key.size());
    return word;
}

// Needs no test for an end, because the ring closes in ages_. The entry's own links stay stale
// until placeAsNewest() sets them or the entry is freed.
void unlink(const ObjectCache::Age& age) {
    age.older->newer = age.newer;
    age.newer->older = age.older;
}

std::uint32_t hashBytes(ObjectCache::Bytes key) {
    std::uint32_t hash = 0;
    for (const std::uint8_t byte : key) {
        hash = hash * 16 + byte;
        // Keeps the hash below 2^28 by folding its top four bits into bits 4 to 7: 0x12345678
        // becomes 0x02345668.
        if (hash >= 0x10000000) hash = (hash ^ (hash >> 28 << 4)) & 0x0FFFFFFF;
    }
    return hash;
}

}  // namespace

ObjectCache::~ObjectCache() {
    for (Age* age = ages_.older; age != &ages_;) {
        auto* const entry = static_cast<Entry*>(age);
        // The link is read before the entry that holds it is freed.
        age = age->older;
        std::free(entry);
    }
}

std::int32_t ObjectCache::configuredSizeKB() {
    const auto size = iniFile().number(DataServerSection, "ObjectCacheSize");
    const auto most = std::numeric_limits<std::int32_t>::max();
    // 0 stands for the default; a negative setting becomes 0, which initialize() raises to
    // SmallestSizeKB.
    return size == 0 ? DefaultSizeKB : static_cast<std::int32_t>(std::clamp<std::int64_t>(size, 0, most));
}

std::unique_ptr<ObjectCache> ObjectCache::forDataServer() {
    auto cache = std::make_unique<ObjectCache>();
    cache->registerDefaultTypes();
    cache->initialize(configuredSizeKB());
    return cache;
}

void ObjectCache::registerType(std::uint8_t type, const RecordType& description) {
    types_[type] = description;
}

void ObjectCache::registerDefaultTypes() {
    struct Default {
        Type type;
        KeyMethod method;
        const char* weightKey;
        std::uint8_t weight, noCopy;
        std::uint16_t size;
    };
    // Levels share the categories' key, with a default of their own.
    constexpr Default Defaults[] = {
        {Category, KeyMethod::OwnerInUpper24, "categoryCacheWeight", 45, 0, 28},
        {Measure, KeyMethod::OwnerInUpper24, "measureCacheWeight", 2, 0, 20},
        {Dimension, KeyMethod::OwnerInUpper24, "dimensionCacheWeight", 1, 0, 16},
        {Level, KeyMethod::OwnerInUpper24, "categoryCacheWeight", 3, 0, 12},
        {Texts, KeyMethod::OwnerInUpper16, "textCacheWeight", 49, 1, 69},
    };
    const platform::IniFile ini = iniFile();
    for (const Default& row : Defaults) {
        const auto weight = static_cast<std::uint8_t>(ini.number(DataServerSection, row.weightKey, row.weight));
        registerType(row.type, {row.method, weight, row.noCopy, 0, 0, 4, row.size});
    }
}

void ObjectCache::initialize(std::int32_t sizeKB, std::uint8_t flag, std::int32_t secondLimit,
                             std::uint16_t reliefShare) {
    constexpr std::int64_t MostBytes = std::numeric_limits<std::int32_t>::max();
    limits_ = {};
    limits_.sizeKB = sizeKB;
    limits_.flag = flag;
    limits_.second = flag != 0 ? 0 : std::max(secondLimit, 100);
    limits_.reliefShare = std::clamp<std::uint16_t>(reliefShare, 100, 5000);
    const auto memory = std::min(std::int64_t{std::max(sizeKB, SmallestSizeKB)} * 1024, MostBytes);
    const auto available = static_cast<std::int32_t>(memory) - HeaderCharge;

    double weights = 0;
    double weightedSizes = 0;
    for (const RecordType& type : types_) {
        weights += type.weight;
        weightedSizes += static_cast<double>(type.weight) * type.size;
    }
    const int meanSize = weights == 0 ? 0 : static_cast<std::uint16_t>(weightedSizes / weights + 0.5);

    // Fewer records, until the slots take no more than a quarter.
    std::int32_t records = available / (meanSize + 30);
    std::int32_t slots = 0;
    // Each record asks for five bytes of slots and the divisor above is at least 30, so slots
    // close to the wanted number take about a sixth at most. Further rounds serve a prime that is
    // missing or far larger.
    for (;; records -= records / 10) {
        slots = primeNotBelow(static_cast<std::int32_t>(std::int64_t{records} * 5 / 4));
        if (slots != NoSuchPrime && slots * SlotCharge <= available / 4) break;
    }
    limits_.bytes = available - slots * SlotCharge;
    // The share counts in ten-thousandths: 1000 puts the level at 90 percent of the bytes.
    limits_.reliefLevel = static_cast<std::int32_t>((10000.0 - limits_.reliefShare) * limits_.bytes / 10000);
    limits_.plannedRecords = limits_.targetRecords = records;
    limits_.slots = slots;
    // Lies above targetRecords, so that eviction by number comes in batches: 13,616 planned
    // records and about 17,020 slots give a limit near 15,318, at which reserve() evicts some
    // 1,700 records at once.
    limits_.records = std::max((slots + records) / 2, records + 10);
    // Records already held are not carried over to the new chains, so this has to come before the
    // first insert.
    slots_.assign(static_cast<std::size_t>(slots), nullptr);
    slotCount_ = static_cast<std::uint32_t>(slots);
}

// The slot of a record whose key is an id; `method` is one of the two for these.
inline ObjectCache::Slot ObjectCache::slotOfId(KeyMethod method, std::uint32_t owner, std::uint32_t id) const {
    static_assert(static_cast<int>(KeyMethod::OwnerInUpper24) * 8 == 8 &&
                  static_cast<int>(KeyMethod::OwnerInUpper16) * 8 == 16);
    // Owner 3 and id 5 under OwnerInUpper24 give 5 ^ 0x300 = 773, which is slot 66 in a table of
    // 101.
    return (id ^ owner << (static_cast<unsigned>(method) * 8)) % slotCount_;
}

ObjectCache::Slot ObjectCache::slotOf(std::uint8_t type, std::uint32_t owner, Bytes key) const {
    const KeyMethod method = types_[type].keyMethod;
    // Without a key method, all records of the type share the chain of slot 0.
    if (method == KeyMethod::None) return 0;
    return method == KeyMethod::ByteString ? hashBytes(key) % slotCount_ : slotOfId(method, owner, firstWord(key));
}

ObjectCache::Entry* ObjectCache::find(std::uint8_t type, std::uint32_t owner, Bytes key, Slot* slotOut) {
    // Nearly all keys are ids, and nearly all lookups hits: these go the short way.
    const KeyMethod method = types_[type].keyMethod;
    if (key.size() != WordLength || method == KeyMethod::None || method == KeyMethod::ByteString)
        return findBytes(type, owner, key, slotOut);
    const std::uint32_t id = wordAt(key.data());
    const Slot slot = slotOfId(method, owner, id);
    if (slotOut != nullptr) *slotOut = slot;
    Entry* entry = slots_[slot];
    std::uint32_t probes = 1;
    for (; entry != nullptr; entry = entry->next, ++probes)
        if (wordAt(entry->record()) == id && entry->owner == owner && entry->type == type) break;
    return count(entry, probes);
}

ObjectCache::Entry* ObjectCache::findBytes(std::uint8_t type, std::uint32_t owner, Bytes key, Slot* slotOut) {
    const Slot slot = slotOf(type, owner, key);
    if (slotOut != nullptr) *slotOut = slot;
    Entry* entry = slots_[slot];
    std::uint32_t probes = 1;
    for (; entry != nullptr; entry = entry->next, ++probes)
        if (entry->owner == owner && entry->type == type && entry->length >= key.size() &&
            std::equal(key.begin(), key.end(), entry->record()))
            break;
    return count(entry, probes);
}

// Ends a lookup that took `probes`, one too many when it went through a whole chain.
inline ObjectCache::Entry* ObjectCache::count(Entry* found, std::uint32_t probes) {
    ++statistics_.lookups;
    if (found == nullptr) {
        // A failed walk leaves probes one past the chain: three entries leave 4 and count as 3. An
        // empty slot still counts as 1.
        statistics_.probes += std::max(probes - 1, 1u);
        ++statistics_.misses;
        return nullptr;
    }
    statistics_.probes += probes;
    ++statistics_.hits;
    unlink(*found);
    placeAsNewest(found);
    return found;
}

ObjectCache::Entry* ObjectCache::insert(std::uint8_t type, std::uint32_t owner, Bytes record, std::size_t keyLength,
                                        const Slot* slot) {
    Entry* const entry =
        reserve(type, owner, record.size(), slot != nullptr ? *slot : slotOf(type, owner, record.first(keyLength)));
    // For a noCopy type the caller has to fill in the record, key included, before the next
    // lookup, which compares those bytes.
    if (entry != nullptr && types_[type].noCopy == 0) std::memcpy(entry->record(), record.data(), record.size());
    return entry;
}

ObjectCache::Entry* ObjectCache::reserve(std::uint8_t type, std::uint32_t owner, std::size_t length, Slot slot) {
    if (slot >= slotCount_ || length > LongestRecord) return nullptr;
    ++statistics_.inserts;
    const std::int32_t size = static_cast<std::int32_t>(length) + EntryCharge;
    // Comes before the new entry is linked, so an insert can't evict its own record. While the
    // count is still below targetRecords the second argument is negative and asks for nothing;
    // only `size` bytes have to go.
    if (recordCount_ >= limits_.records || bytesInUse_ >= limits_.bytes)
        relieve(size, recordCount_ - limits_.targetRecords);

    // Leaves room for a word even when the record is shorter, because find() compares the first
    // word without looking at the length.
    auto* const entry = static_cast<Entry*>(std::malloc(sizeof(Entry) + std::max(length, WordLength)));
    if (entry == nullptr) return nullptr;
    entry->type = type;
    entry->owner = owner;
    entry->length = static_cast<std::uint32_t>(length);
    entry->slot = slot;
    bytesInUse_ += size;
    ++recordCount_;
    placeAsNewest(entry);
    Entry*& head = slots_[slot];
    // remove() doesn't lower this, so a slot that is emptied and filled again counts twice.
    if (head == nullptr) ++statistics_.chains;
    entry->next = head;
    head = entry;
    return entry;
}

ObjectCache::Entry* ObjectCache::resize(Entry* entry, std::size_t length) {
    if (length > LongestRecord) return nullptr;
    auto* const moved = static_cast<Entry*>(std::malloc(sizeof(Entry) + length));
    if (moved == nullptr) return nullptr;
    // The links are copied along with the record, so only the pointers that lead to the entry are
    // left to change. Bytes beyond the old length are for the caller to fill.
    std::memcpy(static_cast<void*>(moved), entry, sizeof(Entry) + std::min<std::size_t>(entry->length, length));
    moved->length = static_cast<std::uint32_t>(length);
    bytesInUse_ += charge(*moved) - charge(*entry);

    moved->older->newer = moved;
    moved->newer->older = moved;
    // Must come before the free: linkTo() reads the slot from the old entry and looks for its
    // address in the chain.
    linkTo(entry) = moved;
    std::free(entry);
    return moved;
}

void ObjectCache::remove(Entry* entry) {
    unlink(*entry);
    linkTo(entry) = entry->next;
    bytesInUse_ -= charge(*entry);
    --recordCount_;
    std::free(entry);
}

void ObjectCache::relieve(std::int64_t bytes, std::int64_t count) {
    // Seen from ages_ the ring closes the other way round: `newer` is the oldest entry and `older`
    // the newest. Asked for 100 bytes when the two oldest are charged 60 each, this evicts both.
    while ((bytes > 0 || count > 0) && ages_.newer != &ages_) {
        auto* const oldest = static_cast<Entry*>(ages_.newer);
        bytes -= charge(*oldest);
        --count;
        remove(oldest);
    }
}

std::int32_t ObjectCache::firstBrokenSlot() const {
    for (std::size_t slot = 0; slot < slots_.size(); ++slot)
        for (const Entry* entry = slots_[slot]; entry != nullptr; entry = entry->next)
            if (entry->slot != slot) return static_cast<std::int32_t>(slot);
    return -1;
}

void ObjectCache::placeAsNewest(Entry* entry) {
    entry->newer = &ages_;
    // Has to be read before ages_.older is overwritten below. An entry that is already in the ring
    // must be unlinked first, or its old neighbours would still point to it.
    entry->older = ages_.older;
    ages_.older->newer = entry;
    ages_.older = entry;
}

// What points to an entry in the chain of its slot.
ObjectCache::Entry*& ObjectCache::linkTo(const Entry* entry) {
    // Ends at the slot's head or at the `next` of the entry before, so remove() and resize() treat
    // both alike. The entry must be in its chain, since the loop has no other end.
    Entry** link = &slots_[entry->slot];
    while (*link != entry) link = &(*link)->next;
    return *link;
}

}  // namespace qmds
