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

std::uint32_t firstWord(ObjectCache::Bytes key) {
    std::uint32_t word = 0;
    std::memcpy(&word, key.data(), std::min(key.size(), sizeof word));
    return word;
}

std::uint32_t hashBytes(ObjectCache::Bytes key) {
    std::uint32_t hash = 0;
    for (const std::uint8_t byte : key) {
        hash = hash * 16 + byte;
        if (hash >= 0x10000000) hash = (hash ^ (hash >> 28 << 4)) & 0x0FFFFFFF;
    }
    return hash;
}

}  // namespace

ObjectCache::~ObjectCache() {
    while (newest_ != nullptr) {
        Entry* const entry = newest_;
        newest_ = entry->older;
        std::free(entry);
    }
}

std::int32_t ObjectCache::configuredSizeKB() {
    const auto size = iniFile().number(DataServerSection, "ObjectCacheSize");
    const auto most = std::numeric_limits<std::int32_t>::max();
    return size == 0 ? DefaultSizeKB : static_cast<std::int32_t>(std::clamp<std::int64_t>(size, 0, most));
}

std::unique_ptr<ObjectCache> ObjectCache::forDataServer() {
    auto cache = std::make_unique<ObjectCache>();
    cache->registerDefaultTypes();
    cache->initialize(configuredSizeKB());
    return cache;
}

void ObjectCache::registerType(std::size_t type, const RecordType& description) {
    if (type < types_.size()) types_[type] = description;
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
    for (;; records -= records / 10) {
        slots = primeNotBelow(static_cast<std::int32_t>(std::int64_t{records} * 5 / 4));
        if (slots != NoSuchPrime && slots * SlotCharge <= available / 4) break;
    }
    limits_.bytes = available - slots * SlotCharge;
    limits_.reliefLevel = static_cast<std::int32_t>((10000.0 - limits_.reliefShare) * limits_.bytes / 10000);
    limits_.plannedRecords = limits_.targetRecords = records;
    limits_.slots = slots;
    limits_.records = std::max((slots + records) / 2, records + 10);
    slots_.assign(static_cast<std::size_t>(slots), nullptr);
}

ObjectCache::Slot ObjectCache::slotOf(std::uint8_t type, std::uint32_t owner, Bytes key) const {
    if (slots_.empty() || type >= types_.size()) return 0;
    std::uint32_t hash = 0;
    switch (types_[type].keyMethod) {
        case KeyMethod::OwnerInUpper24:
            hash = firstWord(key) ^ (owner << 8);
            break;
        case KeyMethod::OwnerInUpper16:
            hash = firstWord(key) ^ (owner << 16);
            break;
        case KeyMethod::ByteString:
            hash = hashBytes(key);
            break;
        case KeyMethod::None:
            break;
    }
    return hash % static_cast<std::uint32_t>(slots_.size());
}

ObjectCache::Entry* ObjectCache::find(std::uint8_t type, std::uint32_t owner, Bytes key, Slot* slotOut) {
    ++statistics_.lookups;
    const Slot slot = slotOf(type, owner, key);
    if (slotOut != nullptr) *slotOut = slot;
    Entry* entry = slots_.empty() ? nullptr : slots_[slot];
    if (entry == nullptr) ++statistics_.probes;
    for (; entry != nullptr; entry = entry->next) {
        ++statistics_.probes;
        if (entry->type != type || entry->owner != owner || entry->length < key.size() ||
            std::memcmp(entry->record(), key.data(), key.size()) != 0)
            continue;
        ++statistics_.hits;
        if (entry != newest_) {
            unlinkAge(entry);
            linkNewest(entry);
        }
        return entry;
    }
    ++statistics_.misses;
    return nullptr;
}

ObjectCache::Entry* ObjectCache::insert(std::uint8_t type, std::uint32_t owner, Bytes record, std::size_t keyLength,
                                        const Slot* slot) {
    Entry* const entry =
        reserve(type, owner, record.size(), slot != nullptr ? *slot : slotOf(type, owner, record.first(keyLength)));
    if (entry != nullptr && types_[type].noCopy == 0) std::memcpy(entry->record(), record.data(), record.size());
    return entry;
}

ObjectCache::Entry* ObjectCache::reserve(std::uint8_t type, std::uint32_t owner, std::size_t length, Slot slot) {
    if (slot >= slots_.size() || type >= types_.size() || length > LongestRecord) return nullptr;
    ++statistics_.inserts;
    const std::int32_t size = static_cast<std::int32_t>(length) + EntryCharge;
    if (recordCount_ >= limits_.records || bytesInUse_ >= limits_.bytes)
        relieve(size, recordCount_ - limits_.targetRecords);

    auto* const entry = static_cast<Entry*>(std::malloc(sizeof(Entry) + length));
    if (entry == nullptr) return nullptr;
    entry->type = type;
    entry->owner = owner;
    entry->length = static_cast<std::uint32_t>(length);
    entry->slot = slot;
    bytesInUse_ += size;
    ++recordCount_;
    linkNewest(entry);
    Entry*& head = slots_[slot];
    if (head == nullptr) ++statistics_.chains;
    entry->next = head;
    head = entry;
    return entry;
}

ObjectCache::Entry* ObjectCache::resize(Entry* entry, std::size_t length) {
    if (length > LongestRecord) return nullptr;
    auto* const moved = static_cast<Entry*>(std::malloc(sizeof(Entry) + length));
    if (moved == nullptr) return nullptr;
    std::memcpy(static_cast<void*>(moved), entry, sizeof(Entry) + std::min<std::size_t>(entry->length, length));
    moved->length = static_cast<std::uint32_t>(length);
    bytesInUse_ += charge(*moved) - charge(*entry);

    (entry->older != nullptr ? entry->older->newer : oldest_) = moved;
    (entry->newer != nullptr ? entry->newer->older : newest_) = moved;
    Entry** link = &slots_[entry->slot];
    while (*link != entry) link = &(*link)->next;
    *link = moved;
    std::free(entry);
    return moved;
}

void ObjectCache::remove(Entry* entry) {
    unlinkAge(entry);
    unlinkChain(entry);
    bytesInUse_ -= charge(*entry);
    --recordCount_;
    std::free(entry);
}

void ObjectCache::relieve(std::int64_t bytes, std::int64_t count) {
    while ((bytes > 0 || count > 0) && oldest_ != nullptr) {
        bytes -= charge(*oldest_);
        --count;
        remove(oldest_);
    }
}

std::int32_t ObjectCache::firstBrokenSlot() const {
    for (std::size_t slot = 0; slot < slots_.size(); ++slot)
        for (const Entry* entry = slots_[slot]; entry != nullptr; entry = entry->next)
            if (entry->slot != slot) return static_cast<std::int32_t>(slot);
    return -1;
}

void ObjectCache::linkNewest(Entry* entry) {
    entry->newer = nullptr;
    entry->older = newest_;
    (newest_ != nullptr ? newest_->newer : oldest_) = entry;
    newest_ = entry;
}

void ObjectCache::unlinkAge(Entry* entry) {
    (entry->older != nullptr ? entry->older->newer : oldest_) = entry->newer;
    (entry->newer != nullptr ? entry->newer->older : newest_) = entry->older;
}

void ObjectCache::unlinkChain(Entry* entry) {
    Entry** link = &slots_[entry->slot];
    while (*link != entry) link = &(*link)->next;
    *link = entry->next;
}

}  // namespace qmds
