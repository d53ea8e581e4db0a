// A small table of a cube, whole in memory: dimensions, levels, measures, partitions or classes, in the order that the
// user sees. Storage keeps the order as a chain of ids through the records; the table mends it when it is written.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <type_traits>
#include <utility>
#include <vector>

#include "dataserver/local/errors.h"
#include "dataserver/local/records/storedrecords.h"

namespace local {

class CubeConnection;

// What the next write has to do with an entry.
struct EntryState {
    bool isNew = false;
    bool changed = false;
};

// Entries are the stored record and what only memory knows about it.
struct DimensionEntry : DimensionRecord {
    using Record = DimensionRecord;
    EntryState state;
    bool visible = true;  // to the user class in force; so with levels and measures
};
struct LevelEntry : LevelRecord {
    using Record = LevelRecord;
    EntryState state;
    bool visible = true;
};
struct MeasureEntry : MeasureRecord {
    using Record = MeasureRecord;
    EntryState state;
    bool visible = true;
    std::uint32_t displayCurrency = 0;  // 0: values as stored
    std::uint16_t currencyOption = 0;
};
struct PartitionEntry : PartitionRecord {
    using Record = PartitionRecord;
    EntryState state;
};
struct ClassEntry : ClassRecord {
    using Record = ClassRecord;
    EntryState state;
};

template <class Entry>
class Table {
  public:
    std::size_t size() const { return entries_.size(); }
    bool empty() const { return entries_.empty(); }
    Entry& operator[](std::size_t index) { return entries_[index]; }
    const Entry& operator[](std::size_t index) const { return entries_[index]; }
    auto begin() { return entries_.begin(); }
    auto end() { return entries_.end(); }
    auto begin() const { return entries_.begin(); }
    auto end() const { return entries_.end(); }

    // By id; null when there is none. Good until the table grows or shrinks.
    Entry* find(std::uint32_t id) {
        auto found = std::find_if(begin(), end(), [id](const Entry& entry) { return keyOf(entry) == id; });
        return found == end() ? nullptr : &*found;
    }
    const Entry* find(std::uint32_t id) const { return const_cast<Table*>(this)->find(id); }
    // Place in the table; size() when there is none.
    std::size_t indexOf(std::uint32_t id) const {
        const Entry* found = find(id);
        return found ? static_cast<std::size_t>(found - entries_.data()) : size();
    }

    Entry& append(Entry entry) {
        entry.state.isNew = true;
        return entries_.emplace_back(std::move(entry));
    }
    // Before the entry `next`; 0 or unknown: to the end.
    void move(std::uint32_t id, std::uint32_t next) {
        const std::size_t from = indexOf(id);
        if (from == size() || id == next) return;
        Entry entry = entries_[from];
        entries_.erase(begin() + static_cast<std::ptrdiff_t>(from));
        entries_.insert(begin() + static_cast<std::ptrdiff_t>(next ? indexOf(next) : size()), entry);
    }
    void remove(std::uint32_t id) {
        const std::size_t index = indexOf(id);
        if (index == size()) return;
        if (!entries_[index].state.isNew) removed_.push_back(id);
        entries_.erase(begin() + static_cast<std::ptrdiff_t>(index));
    }

    // Reads all entries from storage. Those of a chain begin with `first`; partitions are `count` numbers from 0 on.
    Result<> load(CubeConnection& cube, std::uint32_t first, std::uint32_t count);
    // Writes what changed since, and gives the first id of the chain.
    Result<std::uint32_t> write(CubeConnection& cube);

  private:
    static std::uint32_t keyOf(const Entry& entry) {
        if constexpr (std::is_base_of_v<PartitionRecord, Entry>)
            return entry.number;
        else
            return entry.id;
    }

    std::vector<Entry> entries_;
    std::vector<std::uint32_t> removed_;
};

}  // namespace local
