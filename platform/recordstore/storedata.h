// The inside of a store: pages, undo log, tag pool and index tables.
#pragma once

#include <sys/mman.h>

#include <boost/unordered/unordered_flat_map.hpp>
#include <boost/unordered/unordered_flat_set.hpp>
#include <cstring>
#include <deque>
#include <map>

#include "platform/recordstore/index.h"
#include "platform/recordstore/recordstore.h"

namespace recordstore {

using detail::Page;
using detail::Slot;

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

// Gives large tables large pages: a look-up in a table of millions goes to a random place, and would else wait for the
// processor to find the page first.
template <class T>
struct HugeAllocator {
    using value_type = T;
    HugeAllocator() = default;
    template <class U>
    HugeAllocator(const HugeAllocator<U>&) {}

    T* allocate(std::size_t count) {
        const std::size_t bytes = count * sizeof(T);
        if (bytes < HugePage) return static_cast<T*>(::operator new(bytes));
        const std::size_t whole = (bytes + HugePage - 1) / HugePage * HugePage;
        void* memory = ::operator new(whole, std::align_val_t(HugePage));
        ::madvise(memory, whole, MADV_HUGEPAGE);
        return static_cast<T*>(memory);
    }
    void deallocate(T* memory, std::size_t count) {
        if (count * sizeof(T) < HugePage)
            ::operator delete(memory);
        else
            ::operator delete(memory, std::align_val_t(HugePage));
    }
    template <class U>
    bool operator==(const HugeAllocator<U>&) const {
        return true;
    }

  private:
    static constexpr std::size_t HugePage = 2 << 20;
};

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
    Page& pageOf(Number number) { return *pages[number >> detail::SlotBits]; }
    std::byte* recordOf(Number number) { return pageOf(number).record(number & (detail::SlotsPerPage - 1)); }
    Slot& slotOf(Number number) { return pageOf(number).slots[number & (detail::SlotsPerPage - 1)]; }
    bool isLive(Number number) { return (number >> detail::SlotBits) < pages.size() && slotOf(number) >= Slot::Live; }

    // Texts
    TextBody& text(Number number);
    Number makeText(std::string_view text, bool interned);

    // Undo
    std::uint32_t openSavepoint();
    void keepSavepoint(std::uint32_t serial);
    void undoSavepoint(std::uint32_t serial);
    void markCommitted();
    void backOut();

    // Indexes
    Number find(unsigned index, Key key);
    bool add(unsigned index, Key key, Number number);
    void remove(unsigned index, Key key, Number number);

    PageMemory memory;
    std::vector<Page*> pages;  // the first page is empty: number 0 is no record
    std::vector<Number> changedPages;

    // The interned texts. Each keeps its hash beside it, so that a growing pool touches no text.
    struct TagEntry {
        Number number;
        std::uint32_t hash;
    };
    struct TagText {
        std::string_view text;
        std::uint32_t hash;
        explicit TagText(std::string_view text);
    };
    struct TagHash {
        using is_transparent = void;
        std::size_t operator()(const TagEntry& entry) const { return entry.hash; }
        std::size_t operator()(const TagText& text) const { return text.hash; }
    };
    struct TagEqual {
        using is_transparent = void;
        StoreData* store;
        bool operator()(const TagEntry& a, const TagEntry& b) const { return a.number == b.number; }
        bool operator()(const TagText& a, const TagEntry& b) const {
            return a.hash == b.hash && a.text == store->text(b.number).view();
        }
        bool operator()(const TagEntry& a, const TagText& b) const { return (*this)(b, a); }
    };
    boost::unordered_flat_set<TagEntry, TagHash, TagEqual, HugeAllocator<TagEntry>> tags;
    void addTag(Number number) { tags.insert({number, TagText(text(number).view()).hash}); }
    void removeTag(Number number) { tags.erase(TagEntry{number, TagText(text(number).view()).hash}); }

    // Keys that follow each other, as the numbers of things made one after the other do, lie side by side in a table:
    // filling or reading it in their order goes through memory in order, too.
    struct KeyHash {
        using is_avalanching = void;
        std::size_t operator()(Key key) const {
            // The high bits choose the place, the low ones tell neighbours apart.
            std::uint64_t h = (std::uint64_t{key.owner} << 32 | key.key >> NeighbourBits) * 0x9E3779B97F4A7C15u;
            h = (h ^ h >> 32) * 0xD6E8FEB86659FD93u;
            return h ^ (h >> 40 ^ key.key * 0x9D) % 256;
        }
        static constexpr unsigned NeighbourBits = 3;
    };
    using Table =
        boost::unordered_flat_map<Key, Number, KeyHash, std::equal_to<>, HugeAllocator<std::pair<const Key, Number>>>;
    std::vector<Table> tables;  // by the ordinals of the indexes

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
    void releasePage(Page& page);
    void releaseDeadPages();

    std::deque<Change> log_;
    std::vector<Level> levels_;
    std::size_t committedAt_ = 0;  // where the last commit lies in the log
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

// All Index objects of the process, by ordinal.
std::vector<const detail::IndexBase*>& allIndexes();

}  // namespace recordstore
