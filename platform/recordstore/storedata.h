// The inside of a store: pages, undo log, tag pool and index tables.
#pragma once

#include <cstring>
#include <deque>
#include <map>

#include "platform/recordstore/hashtable.h"
#include "platform/recordstore/index.h"
#include "platform/recordstore/recordstore.h"

namespace recordstore {

using detail::Page;

inline std::uint64_t timesUndone = 0;  // see undoCount()

// The record behind Text and Tag; the text follows it.
struct TextBody {
    std::uint32_t uses;  // 0: owned by one record, not interned
    std::uint32_t length;

    char* text() { return reinterpret_cast<char*>(this + 1); }
    std::string_view view() { return {text(), length}; }
};
inline constexpr TypeId TextType = 1;
// Longer bodies have a page of their own.
inline constexpr std::uint32_t LongText = 512;

// Memory for pages of records, in chunks that get large pages too: records are read in any order. Pages of very long
// texts have memory of their own, which must be given back.
class PageMemory {
  public:
    PageMemory() = default;
    ~PageMemory();
    PageMemory(const PageMemory&) = delete;
    PageMemory& operator=(const PageMemory&) = delete;

    void* take(std::size_t bytes);
    void giveBack(void* memory, std::size_t bytes);  // as many as were taken

  private:
    static constexpr std::size_t Line = 64, VeryLong = 64 << 10, FirstChunk = 128 << 10, LargestChunk = 4 << 20;
    static std::size_t rounded(std::size_t bytes) { return (bytes + Line - 1) / Line * Line; }

    std::vector<std::pair<std::byte*, std::size_t>> chunks_;  // with their sizes
    std::size_t used_ = 0;                                    // of the last chunk
    std::map<std::size_t, std::vector<void*>> free_;          // by size
};

class StoreData {
  public:
    StoreData();
    ~StoreData();
    // The store opened last; EngineFailure when none is open.
    static StoreData& current();

    // Records
    Number allocate(TypeId type, std::uint32_t recordSize, unsigned capacity);
    // An empty page in the place of a missing one.
    Page& addPage(Number index, TypeId type, std::uint32_t recordSize, unsigned capacity);
    // After all pages were read: finds the free slots, the tags and the indexes again.
    void finishReading();
    void keepImage(Number number);
    void kill(Number number);
    static unsigned slotOf(Number number) { return number & (detail::SlotsPerPage - 1); }
    Page& pageOf(Number number) { return pages[number >> detail::SlotBits]; }
    std::byte* recordOf(Number number) { return pageOf(number).record(slotOf(number)); }
    bool isLive(Number number) {
        return (number >> detail::SlotBits) < pages.size() && pageOf(number).isLive(slotOf(number));
    }

    // Texts
    TextBody& text(Number number);
    Number makeText(std::string_view text, bool interned);

    // Undo
    std::uint32_t openSavepoint();
    void keepSavepoint(std::uint32_t serial);
    void undoSavepoint(std::uint32_t serial);
    bool changesSince(std::uint32_t serial, const std::function<bool(const ChangedRecord&)>& visit);
    void markCommitted();
    bool forgetCommit();
    void backOut();

    // Indexes
    Number find(unsigned index, Key key);
    bool add(unsigned index, Key key, Number number);
    void remove(unsigned index, Key key, Number number);

    const std::shared_ptr<const bool> lives = std::make_shared<bool>();  // for savepoints that outlive the store
    PageMemory memory;
    std::vector<Page> pages;  // the first is empty: number 0 is no record
    std::vector<Number> changedPages;

    // The interned texts. Each keeps its hash beside it, so that a growing pool touches no text.
    struct TagEntry {
        Number number = 0;
        std::uint32_t textHash = 0;
        std::size_t hash() const { return textHash; }
    };
    HashTable<TagEntry> tags;
    Number findTag(std::string_view text);
    void addTag(Number number);
    void removeTag(Number number);

    // Keys that follow each other, as the numbers of things made one after the other do, lie side by side in a table:
    // filling or reading it in their order goes through memory in order, too.
    struct KeyEntry {
        Key key;
        Number number = 0;
        std::size_t hash() const { return hashOf(key); }
    };
    static std::size_t hashOf(Key key) {
        const std::uint64_t h = (std::uint64_t{key.owner} << 32 | key.key >> NeighbourBits) * 0x9E3779B97F4A7C15u;
        return (h ^ h >> 32) << NeighbourBits | key.key % (1u << NeighbourBits);
    }
    static constexpr unsigned NeighbourBits = 2;
    std::vector<HashTable<KeyEntry>> tables;  // by the ordinals of the indexes
    KeyEntry* findKey(unsigned index, Key key);

  private:
    // One step back. Applying it gives the step that leads forth again.
    struct Change {
        enum Kind : std::uint8_t { Made, Dropped, Edited, IndexAdded, IndexRemoved } kind;
        std::uint16_t index = 0;
        Number number = 0;
        std::uint32_t stamp = 0;  // the record's stamp before
        union {
            std::byte* image = nullptr;  // Edited: the record before
            Key key;                     // Index...
        };

        Change(Kind kind, Number number, std::uint32_t stamp, std::byte* image = nullptr)
            : kind(kind), number(number), stamp(stamp), image(image) {}
        Change(Kind kind, std::uint16_t index, Number number, Key key)
            : kind(kind), index(index), number(number), key(key) {}
        Change(Change&& other) noexcept : Change(Made, 0, 0) { *this = std::move(other); }
        Change& operator=(Change&& other) noexcept {
            if (this == &other) return *this;
            release();
            std::memcpy(static_cast<void*>(this), &other, sizeof other);
            other.kind = Made;
            return *this;
        }
        ~Change() { release(); }

      private:
        void release() {
            if (kind == Edited) delete[] image;
        }
    };
    struct Level {
        std::uint32_t serial;
        std::size_t position;  // in the log
    };

    Change apply(Change change);
    void undoTo(std::size_t position);
    void logIndex(Change::Kind kind, unsigned index, Key key, Number number);
    void revive(Number number);
    void touch(Number page);
    void updateThreshold();
    bool isFresh(Number number);
    void end(Number number);
    void releasePage(Page& page);
    void releaseDeadPages();

    std::deque<Change> log_;
    std::vector<Level> levels_;
    std::size_t committedAt_ = 0;  // where the last commit lies in the log
    // The commits before it to which the log still leads.
    struct Commit {
        std::size_t position;
        std::uint32_t serial;
    };
    std::vector<Commit> earlier_;
    // After a savepoint from before the last commit was undone: the steps that lead from there to the commit, last
    // first.
    std::vector<Change> toCommit_;
    std::uint32_t serial_ = 1, commitSerial_ = 1;
    std::uint32_t threshold_ = 1;  // records with a lower stamp need an image before they are edited
    std::map<std::pair<TypeId, std::uint32_t>, std::vector<Number>> roomy_;  // pages with free slots
    std::vector<Number> gaps_;                                               // page numbers that the file had none for
    std::vector<Number> dead_;  // pages without live records, which undo may still bring back
};

TypeId typeOf(const Page& page);

// Names a record and the field in it that holds what it can't hold; "" when there is none.
std::string faultOf(StoreData& store);

// All Index objects of the process, by ordinal.
std::vector<const detail::IndexBase*>& allIndexes();

}  // namespace recordstore
