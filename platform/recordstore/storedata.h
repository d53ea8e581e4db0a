// The inside of a store: pages, undo log, tag pool and index tables.
#pragma once

#include <boost/unordered/unordered_flat_map.hpp>
#include <boost/unordered/unordered_flat_set.hpp>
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

    std::vector<Page*> pages;  // the first page is empty: number 0 is no record
    std::vector<Number> changedPages;

    struct TextHash {
        using is_transparent = void;
        StoreData* store;
        std::size_t operator()(std::string_view text) const;
        std::size_t operator()(Number number) const { return (*this)(store->text(number).view()); }
    };
    struct TextEqual {
        using is_transparent = void;
        StoreData* store;
        bool operator()(Number a, Number b) const { return a == b; }
        bool operator()(std::string_view a, Number b) const { return a == store->text(b).view(); }
        bool operator()(Number a, std::string_view b) const { return b == store->text(a).view(); }
    };
    boost::unordered_flat_set<Number, TextHash, TextEqual> tags;

    struct KeyHash {
        std::size_t operator()(Key key) const {
            // Both halves are small running numbers: spread them over all bits.
            std::uint64_t h = (std::uint64_t{key.owner} << 32 | key.key) * 0x9E3779B97F4A7C15u;
            return (h ^ h >> 32) * 0xD6E8FEB86659FD93u;
        }
    };
    using Table = boost::unordered_flat_map<Key, Number, KeyHash>;
    std::vector<Table> tables;  // by the ordinals of the indexes

  private:
    // One step back. Applying it gives the step that leads forth again.
    struct Change {
        enum Kind : std::uint8_t { Made, Dropped, Edited, IndexAdded, IndexRemoved } kind;
        std::uint16_t index = 0;
        Number number = 0;
        std::uint32_t stamp = 0;               // the record's stamp before
        std::unique_ptr<std::byte[]> image{};  // Edited: the record before; Index...: the key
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
