/*
 * Loads the small tables of a cube from storage and writes them back, with one template for five
 * kinds of records. The helpers at the top hide how the kinds differ: which storage calls serve
 * them, what their key is and which way they are linked. Loading follows the links and leaves the
 * entries in user order; writing deletes, mends the links and then stores the entries marked new
 * or changed. An error halfway through a write leaves the remaining marks and removals in place,
 * so a later write goes on from there.
 */
#include "dataserver/local/records/table.h"

#include "dataserver/local/context.h"

namespace local {

namespace {

using cubestore::StorageOps;

// Where the records of a table lie in storage.
struct Place {
    Location location;
    StorageFile::Operation get, insert, update, remove;
};
template <class Record>
constexpr Place place;
#define PLACE(name)                                                                                        \
    template <>                                                                                            \
    constexpr Place place<name##Record>{Location::name, &StorageOps::Get##name, &StorageOps::Insert##name, \
                                        &StorageOps::Update##name, &StorageOps::Delete##name};
PLACE(Dimension)
PLACE(Level)
PLACE(Measure)
PLACE(Partition)
PLACE(Class)
#undef PLACE

// The chain through the records. Classes are chained from the last to the first; partitions are numbered instead.
template <class Record>
std::uint32_t linkOf(const Record& record) {
    if constexpr (requires { record.next; })
        return record.next;
    else if constexpr (requires { record.previous; })
        return record.previous;
    else
        return record.number + 1u;
}
template <class Record>
void setLink(Record& record, std::uint32_t id) {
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
constexpr bool isChained = !std::is_same_v<Entry, PartitionEntry>;
template <class Entry>
constexpr bool lastFirst = std::is_same_v<Entry, ClassEntry>;

}  // namespace

template <class Entry>
Result<> Table<Entry>::load(CubeConnection& cube, std::uint32_t first, std::uint32_t count) {
    using Record = typename Entry::Record;
    // Removals not yet written are forgotten too, so loading drops all unsaved changes.
    entries_.clear();
    removed_.clear();
    std::uint32_t id = first;
    // The count ends the loop, not a zero link, so a chain that runs in a circle can't keep it
    // going forever.
    while (entries_.size() < count) {
        Record record;
        setKey(record, id);
        TRY(existing(cube.file.call(place<Record>.get, place<Record>.location, record)));
        Entry entry;
        static_cast<Record&>(entry) = record;
        entries_.push_back(entry);
        id = linkOf(record);
    }
    // The link after the last record must be 0; anything else means that count and chain disagree,
    // even when the count is 0.
    if (isChained<Entry> && id != 0) return fail(Error::WrongRecord, place<Record>.location, id);
    if (lastFirst<Entry>) std::reverse(begin(), end());
    return {};
}

template <class Entry>
Result<std::uint32_t> Table<Entry>::write(CubeConnection& cube) {
    using Record = typename Entry::Record;
    // Deletes come first, since a new entry may have the id of a removed one and would otherwise
    // be deleted itself.
    for (; !removed_.empty(); removed_.pop_back()) {
        Record record;
        setKey(record, removed_.back());
        TRY(cube.file.call(place<Record>.remove, place<Record>.location, record));
    }

    // The entries are visited against the direction of the chain, so the key to link to is already
    // known. With ids 4, 7, 9 the 9 gets 0, 7 gets 9, 4 gets 7, and 4 is returned; classes run
    // forward and give 9. For partitions it stays 0.
    std::uint32_t link = 0;
    const auto chain = [&](Entry& entry) {
        if constexpr (isChained<Entry>) {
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

    for (Entry& entry : entries_) {
        if (!entry.state.isNew && !entry.state.changed) continue;
        TRY(cube.file.call(entry.state.isNew ? place<Record>.insert : place<Record>.update, place<Record>.location,
                           static_cast<Record&>(entry)));
        entry.state = {};
    }
    return link;
}

template class Table<DimensionEntry>;
template class Table<LevelEntry>;
template class Table<MeasureEntry>;
template class Table<PartitionEntry>;
template class Table<ClassEntry>;

}  // namespace local
