// The record cache: every record of an open cube that is read or written passes through it. One hash map holds all
// kinds; entries that weren't used lately leave when the memory limit is reached, changed ones are written first.
//
// A Pin keeps its entry in memory and in place, also when the record is removed. Nothing else points into the cache.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <functional>
#include <memory>
#include <span>
#include <utility>
#include <vector>

#include "dataserver/local/errors.h"

namespace local {

class CubeConnection;

// In the order of the table in recordcache.cpp.
enum class CacheKind : std::uint8_t {
    Bitmap,
    Category,
    Link,
    CategoryCode,
    SummaryDomain,
    Text,
    Access,
    Allocation,
    Query,
    ExchangeRate,
    Filter,
    List,
    TimeCategory,
};
inline constexpr std::size_t CacheKinds = 13;

struct CacheSettings {
    std::size_t bytes = std::size_t{262144} * 1024;
    std::size_t entries = SIZE_MAX;
    unsigned flushPercentage = 500;  // share of the bytes that one clean-up frees, in 1/100 %

    // The limits for so many KB, with the shares of the kinds as the data server's ini file has them.
    static CacheSettings forSize(std::size_t kilobytes, unsigned flushPercentage);
};

class RecordCache {
    struct Entry;

  public:
    class Pin {
      public:
        Pin() = default;
        Pin(Pin&& other) noexcept : entry_(std::exchange(other.entry_, nullptr)) {}
        Pin& operator=(Pin&& other) noexcept {
            std::swap(entry_, other.entry_);
            return *this;
        }
        ~Pin() {
            if (entry_ && --entry_->pins == 0 && entry_->removed) destroy(entry_);
        }

        explicit operator bool() const { return entry_ != nullptr; }
        // The fixed part of the record, key first.
        template <class Record>
        const Record& as() const {
            return *reinterpret_cast<const Record*>(entry_->record());
        }
        // What lies beside it: bits, packed bytes, texts.
        std::span<const std::uint8_t> data() const { return entry_->data(); }

      private:
        friend class RecordCache;
        explicit Pin(Entry* entry) : entry_(entry) { ++entry->pins; }
        Entry* entry_ = nullptr;
    };

    RecordCache();
    RecordCache(const RecordCache&) = delete;
    RecordCache& operator=(const RecordCache&) = delete;
    ~RecordCache();

    void configure(const CacheSettings& settings) { settings_ = settings; }
    std::size_t limit() const { return settings_.bytes; }

    // `key` is a record of the kind, or the start of one, with its key filled in.
    Pin find(CacheKind kind, const CubeConnection& cube, const void* key);

    // Copies a record of a kind without data beside it, whose key is an id. False when it isn't here.
    template <class Record>
    bool read(CacheKind kind, const CubeConnection& cube, std::uint32_t id, Record& record);

    // How a record came to be here.
    enum class Origin { Stored, Changed, New };
    // Enters a record or replaces the one with its key; a replaced one that was new stays so.
    Result<Pin> put(CacheKind kind, CubeConnection& cube, const void* record, std::span<const std::uint8_t> data,
                    Origin origin);
    // True when storage holds the record, too.
    bool remove(CacheKind kind, const CubeConnection& cube, const void* key);

    // Writes all changed records of the cube. The cube's callback may stop it between batches: Interrupted.
    Result<> flush(CubeConnection& cube);
    // Forgets all records of the cube, changed ones too.
    void discard(const CubeConnection& cube);
    // Calls use(kind, record, data) for all records of the cube, those that came first first.
    void visit(const CubeConnection& cube,
               const std::function<void(CacheKind, std::span<const std::uint8_t>, std::span<const std::uint8_t>)>& use);
    // Bytes of a record without the data beside it.
    static std::size_t recordSize(CacheKind kind);

    std::size_t bytes() const { return bytes_; }
    std::size_t entries() const { return count_; }

  private:
    // Kind, cube and up to 13 key bytes in two words.
    struct Key {
        std::uint64_t high = 0, low = 0;
        bool operator==(const Key&) const = default;
    };
    struct Entry {
        Entry *newer, *older;
        CubeConnection* cube;
        std::unique_ptr<std::uint8_t[]> bytes;
        std::uint32_t size;
        // What a look-up touches lies together, next to the record.
        std::uint32_t pins;
        CacheKind kind;
        bool used;   // since the clean-up last came by
        bool isNew;  // not yet in storage
        bool changed;
        bool held;     // can't be written, so it stays
        bool removed;  // from the cache; its last pin destroys it
        Entry* chain;  // next in the bucket
        Key key;

        std::uint8_t* record() { return reinterpret_cast<std::uint8_t*>(this + 1); }
        std::span<std::uint8_t> data() { return {bytes.get(), size}; }
        void setData(std::span<const std::uint8_t> data);
    };

    static Key keyOf(CacheKind kind, const CubeConnection& cube, const void* key);
    static constexpr std::uint64_t keyEnd(CacheKind kind, std::uint16_t cube) {
        return std::uint64_t{cube} << 48 | std::uint64_t{static_cast<std::uint8_t>(kind)} << 40;
    }
    // Ids mostly follow one another, and so do their buckets: then no two share one.
    Entry*& bucketOf(const Key& key) {
        const std::uint64_t rest = (key.high ^ key.low >> 32) * 0x9E3779B97F4A7C15u;
        return buckets_[(key.low + (rest >> 32)) & (buckets_.size() - 1)];
    }
    Entry* lookUp(const Key& key) {
        Entry* entry = bucketOf(key);
        while (entry && !(entry->key == key)) entry = entry->chain;
        return entry;
    }
    void grow();
    static std::size_t sizeOf(const Entry* entry);
    void link(Entry* entry);  // as the newest
    void linkAsOldest(Entry* entry);
    void unlink(Entry* entry);
    void free(Entry* entry);
    static void destroy(Entry* entry);
    Result<> makeRoom();
    // Writes changed entries of one cube and kind, and marks them as written.
    Result<> write(std::vector<Entry*>& changed);

    std::vector<Entry*> buckets_;
    Entry *newest_ = nullptr, *oldest_ = nullptr;
    std::size_t count_ = 0, bytes_ = 0;
    std::size_t read_ = 0;  // records since the cache is full
    CacheSettings settings_;
    bool flushing_ = false;
};

}  // namespace local
