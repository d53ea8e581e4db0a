// The records that a process has read from its cubes: bounded in bytes and in number, the least recently used ones go
// first. One allocation holds a record and its links; a hit costs one chain walk and a relink.
//
// A record begins with its key. Callers keep no pointer to a record beyond the next insert, which may evict it. The
// cache has no lock.
//
//     ObjectCache::Slot slot;
//     if (auto* entry = cache.find(type, owner, key, &slot)) return entry->record();
//     ... read it ...
//     cache.insert(type, owner, record, keyLength, &slot);
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

namespace qmds {

class ObjectCache {
  public:
    using Slot = std::uint32_t;
    using Bytes = std::span<const std::uint8_t>;

    enum class KeyMethod : std::uint8_t {
        None = 0,
        OwnerInUpper24 = 1,  // 32-bit key, mixed with 24 bits of the owner
        OwnerInUpper16 = 2,  // 32-bit key, mixed with 16 bits of the owner
        ByteString = 3,
    };
    // The record types of the data server.
    enum Type : std::uint8_t { Category, Measure, Dimension, Level, Texts, TypeCount };

    struct RecordType {
        KeyMethod keyMethod = KeyMethod::None;
        std::uint8_t weight = 0;  // its expected share of the cache
        std::uint8_t noCopy = 0;  // insert() leaves filling the record to the caller
        std::uint8_t kept3 = 0;   // kept for the caller
        std::uint8_t reserved = 0;
        std::uint8_t kept5 = 0;  // kept for the caller
        std::uint16_t size = 0;
    };

    // Neighbours in the ring of all records, which runs from the newest to the oldest and closes in the cache itself.
    struct Age {
        Age* older;
        Age* newer;
    };
    struct Entry : Age {
        Entry* next;  // in the chain of its slot
        std::uint32_t owner;
        Slot slot;
        std::uint32_t length;  // of the record
        std::uint8_t type;

        std::uint8_t* record() { return reinterpret_cast<std::uint8_t*>(this + 1); }
    };

    struct Statistics {
        std::uint32_t lookups = 0, inserts = 0, hits = 0, misses = 0, probes = 0, chains = 0;
    };

    // How much a cache holds, worked out from its size in KB and the registered types.
    struct Limits {
        std::int32_t sizeKB = 0, bytes = 0, reliefLevel = 0, plannedRecords = 0, records = 0, targetRecords = 0,
                     slots = 0, second = 0;
        std::uint8_t flag = 0;
        std::uint16_t reliefShare = 0;
    };

    ObjectCache() = default;
    ~ObjectCache();
    ObjectCache(const ObjectCache&) = delete;
    ObjectCache& operator=(const ObjectCache&) = delete;

    // The cache of a data-server process: types, weights and size from its settings.
    static std::unique_ptr<ObjectCache> forDataServer();

    static std::int32_t configuredSizeKB();

    void registerType(std::uint8_t type, const RecordType& description);
    void registerDefaultTypes();
    // To be called once, after the types; throws std::bad_alloc.
    void initialize(std::int32_t sizeKB, std::uint8_t flag = 1, std::int32_t secondLimit = 0,
                    std::uint16_t reliefShare = 1000);

    // `slot` receives what an insert after a miss needs; may be null.
    Entry* find(std::uint8_t type, std::uint32_t owner, Bytes key, Slot* slot = nullptr);
    // Null when the record is longer than 65,535 bytes or memory is short: the caller goes on without the cache.
    Entry* insert(std::uint8_t type, std::uint32_t owner, Bytes record, std::size_t keyLength,
                  const Slot* slot = nullptr);
    // The same for a record of `length` bytes that the caller fills.
    Entry* reserve(std::uint8_t type, std::uint32_t owner, std::size_t length, Slot slot);
    // Gives the record of `entry` another length; it may move. Null when memory is short, and nothing has changed.
    Entry* resize(Entry* entry, std::size_t length);
    void remove(Entry* entry);
    // Evicts the oldest records until so many bytes and so many records are gone.
    void relieve(std::int64_t bytes, std::int64_t count);

    Slot slotOf(std::uint8_t type, std::uint32_t owner, Bytes key) const;
    // -1, or the first slot whose chain holds a record of another slot.
    std::int32_t firstBrokenSlot() const;

    const Limits& limits() const { return limits_; }
    const Statistics& statistics() const { return statistics_; }
    std::int32_t bytesInUse() const { return bytesInUse_; }
    std::int32_t recordCount() const { return recordCount_; }

  private:
    Slot slotOfId(KeyMethod method, std::uint32_t owner, std::uint32_t id) const;
    Entry* findBytes(std::uint8_t type, std::uint32_t owner, Bytes key, Slot* slot);
    Entry* count(Entry* found, std::uint32_t probes);
    void placeAsNewest(Entry* entry);
    Entry*& linkTo(const Entry* entry);

    std::array<RecordType, 256> types_{};
    std::vector<Entry*> slots_{nullptr};
    std::uint32_t slotCount_ = 1;
    Age ages_{&ages_, &ages_};
    std::int32_t bytesInUse_ = 0;
    std::int32_t recordCount_ = 0;
    Limits limits_;
    Statistics statistics_;
};

}  // namespace qmds
