/*
 * Reads chained records from a cube file into tables and writes back what changed, with one
 * template for five kinds of entry. The traits pick the record type, the storage operations and
 * the location for errors, while small helpers hide which field holds the key or the link. Loading
 * follows the links from a given first record. Writing deletes, then links the remaining entries
 * anew, then stores them, and returns the id at which the chain now starts, or 0 for partitions.
 */
#include "dataserver/local/table.h"

#include "dataserver/local/context.h"

namespace local {

namespace {

using cubestore::StorageOps;

// Where the records of a table lie in storage, and which of their fields carries the chain.
template <class Entry>
struct Traits;

template <>
struct Traits<DimensionEntry> {
    using Record = DimensionRecord;
    static constexpr CubeFile::Operation get = &StorageOps::GetDimension, insert = &StorageOps::InsertDimension,
                                         update = &StorageOps::UpdateDimension, remove = &StorageOps::DeleteDimension;
    static constexpr Location location = Location::Dimension;
};
template <>
struct Traits<LevelEntry> {
    using Record = LevelRecord;
    static constexpr CubeFile::Operation get = &StorageOps::GetLevel, insert = &StorageOps::InsertLevel,
                                         update = &StorageOps::UpdateLevel, remove = &StorageOps::DeleteLevel;
    static constexpr Location location = Location::Level;
};
template <>
struct Traits<MeasureEntry> {
    using Record = MeasureRecord;
    static constexpr CubeFile::Operation get = &StorageOps::GetMeasure, insert = &StorageOps::InsertMeasure,
                                         update = &StorageOps::UpdateMeasure, remove = &StorageOps::DeleteMeasure;
    static constexpr Location location = Location::Measure;
};
template <>
struct Traits<PartitionEntry> {
    using Record = PartitionRecord;
    static constexpr CubeFile::Operation get = &StorageOps::GetPartition, insert = &StorageOps::InsertPartition,
                                         update = &StorageOps::UpdatePartition, remove = &StorageOps::DeletePartition;
    static constexpr Location location = Location::Partition;
};
template <>
struct Traits<ClassEntry> {
    using Record = ClassRecord;
    static constexpr CubeFile::Operation get = &StorageOps::GetClass, insert = &StorageOps::InsertClass,
                                         update = &StorageOps::UpdateClass, remove = &StorageOps::DeleteClass;
    static constexpr Location location = Location::Class;
};

// The chain through the records. Classes are chained from the last to the first; partitions are numbered instead.
template <class Record>
std::uint32_t linkOf(const Record& record) {
    // The field that the record has decides at compile time. Without either link, partition 3 is
    // followed by 4.
    if constexpr (requires { record.next; })
        return record.next;
    else if constexpr (requires { record.previous; })
        return record.previous;
    else
        return record.number + 1u;
}
template <class Record>
void setLink(Record& record, std::uint32_t id) {
    // Numbered records have neither field, so this must not be instantiated for partitions.
    if constexpr (requires { record.next; })
        record.next = id;
    else
        record.previous = id;
}

template <class Record>
void setKey(Record& record, std::uint32_t id) {
    if constexpr (requires { record.id; })
        record.id = id;
    else
        record.number = static_cast<std::uint16_t>(id);
}

template <class Entry>
constexpr bool lastFirst = std::is_same_v<Entry, ClassEntry>;

}  // namespace

// The count ends the walk, not a zero link, so it must not exceed the length of the chain. A count
// of 0 leaves the table empty.
template <class Entry>
Result<> Table<Entry>::load(CubeConnection& cube, std::uint32_t first, std::uint32_t count) {
    using Of = Traits<Entry>;
    entries_.clear();
    removed_.clear();
    std::uint32_t id = first;
    while (entries_.size() < count) {
        typename Of::Record record;
        setKey(record, id);
        LOCAL_TRY(cube.file.call(Of::get, Of::location, record));
        Entry entry;
        static_cast<typename Of::Record&>(entry) = record;
        entries_.push_back(entry);
        id = linkOf(record);
    }
    // Classes 3, 2, 1 come in that order from the chain and are kept as 1, 2, 3.
    if (lastFirst<Entry>) std::reverse(begin(), end());
    return {};
}

template <class Entry>
Result<std::uint32_t> Table<Entry>::write(CubeConnection& cube) {
    using Of = Traits<Entry>;
    // An id leaves the list only after its record is deleted, so after a failure it is still there
    // for the next write.
    for (; !removed_.empty(); removed_.pop_back()) {
        typename Of::Record record;
        setKey(record, removed_.back());
        LOCAL_TRY(cube.file.call(Of::remove, Of::location, record));
    }

    // Each entry gets the key of the one handled before it. Dimensions 1, 2, 3 are walked from the
    // back: 3 gets 0, 2 gets 3, 1 gets 2, and 1 is returned. Once 2 is removed, only 1 has a new
    // link and is marked as changed.
    std::uint32_t link = 0;
    const auto chain = [&](Entry& entry) {
        if constexpr (!std::is_same_v<Entry, PartitionEntry>) {
            if (linkOf(entry) != link) {
                setLink(entry, link);
                entry.state.changed = true;
            }
            link = keyOf(entry);
        }
    };
    if (lastFirst<Entry>)
        std::for_each(entries_.begin(), entries_.end(), chain);
    else
        std::for_each(entries_.rbegin(), entries_.rend(), chain);

    // This must follow the linking, which can mark further entries. A new entry is inserted even
    // if it is also marked as changed. The marks go only after success, so a failed entry and
    // those behind it stay pending.
    for (Entry& entry : entries_) {
        if (!entry.state.isNew && !entry.state.changed) continue;
        LOCAL_TRY(cube.file.call(entry.state.isNew ? Of::insert : Of::update, Of::location,
                                 static_cast<typename Of::Record&>(entry)));
        entry.state = {};
    }
    return link;
}

// The member templates are defined in this file alone, so each kind of entry in use elsewhere has
// to be instantiated here.
template class Table<DimensionEntry>;
template class Table<LevelEntry>;
template class Table<MeasureEntry>;
template class Table<PartitionEntry>;
template class Table<ClassEntry>;

}  // namespace local
