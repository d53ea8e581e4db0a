// A store of small records that refer to each other, with undo to any savepoint.
//
// A record is a plain struct of numbers, `Ref`s, `Text`s, `Tag`s and list links. Records lie in pages of one type and
// never move, so a reference read from the store stays good until its record is dropped, through undo, commit, save and
// reopening. The number of a dropped record is not given again while the store is open: using a stale `Ref` throws
// EngineFailure, and never reads foreign memory.
//
//     Ref<Level> level = make<Level>();
//     edit(level).partition = 3;       // writes: keeps the image from before, marks the record for the next commit
//     setTag(edit(level).name, "Year");
//     if (level->partition == 3) ...   // reads
//     {
//         Savepoint trial;
//         drop(level);
//     }                                // not kept: undone
//
// All of these work on the current store of the process. Several threads may read while none edits.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <vector>

#include "platform/recordstore/enginefailure.h"
#include "platform/recordstore/fields.h"
#include "platform/result.h"
#include "platform/sqlite/sqlite.h"

namespace recordstore {

using Number = std::uint32_t;

class Store;

namespace detail {

inline constexpr unsigned SlotBits = 6, SlotsPerPage = 1u << SlotBits;

// Up to 64 records of one type. This is what reading them needs, and small: the pages of millions of records stay in
// the processor's cache.
struct Page {
    std::byte* records = nullptr;  // null where there is no page
    std::uint64_t live = 0;        // so with the other sets of slots: a bit for each
    Lineage lineage{};
    std::uint32_t recordSize = 0;
    std::uint8_t capacity = 0;  // 1 for a long text, else 64
    std::uint8_t used = 0;      // slots below this were given
    bool changed = false;       // since the last commit

    bool isLive(unsigned slot) const { return live >> slot & 1; }
    std::byte* record(unsigned slot) const { return records + std::size_t{slot} * recordSize; }
};

// What changing records needs besides. It lies before the records of a page.
struct alignas(64) PageHistory {
    std::uint64_t given = 0;  // live, or dropped: such are given again only after the store was reopened
    std::uint64_t fresh = 0;  // live, and made since the last savepoint or commit: undo only has to kill them
    // When each record's image was last kept, as a serial number of savepoints and commits.
    std::array<std::uint32_t, SlotsPerPage> stamps{};
};
inline PageHistory& historyOf(const Page& page) {
    return reinterpret_cast<PageHistory*>(page.records)[-1];
}

// What an access needs of the current store.
struct Pages {
    const Page* first = nullptr;
    Number count = 0;
};
inline Pages pages;

[[noreturn]] void refuse(Number number, const char* doing);

template <class T>
std::byte* locate(Number number) {
    const Number index = number >> SlotBits;
    const unsigned slot = number & (SlotsPerPage - 1);
    if (index >= pages.count) [[unlikely]]
        refuse(number, "read");
    const Page& page = pages.first[index];
    if (!page.isLive(slot) || page.lineage[depth<T>()] != typeId<T>) [[unlikely]]
        refuse(number, "read");
    return page.record(slot);
}

}  // namespace detail

// A record by its number; 0 is none.
template <class T>
struct Ref {
    Number number = 0;

    Ref() = default;
    constexpr explicit Ref(Number number) : number(number) {}
    constexpr Ref(std::nullptr_t) {}
    // A reference to a record is one to what it extends.
    template <class Derived>
    requires(!std::is_same_v<Derived, T> && std::is_base_of_v<T, Derived>) constexpr Ref(Ref<Derived> derived)
        : number(derived.number) {}

    const T& operator*() const { return *reinterpret_cast<const T*>(detail::locate<T>(number)); }
    const T* operator->() const { return &**this; }
    constexpr explicit operator bool() const { return number != 0; }
    friend constexpr bool operator==(Ref a, Ref b) { return a.number == b.number; }
    friend constexpr auto operator<=>(Ref a, Ref b) { return a.number <=> b.number; }
};

// Whether this is a live record of type T, or of one that extends T. Takes any number, so it also checks what another
// library hands back.
template <class T>
bool isA(Number number) {
    const Number index = number >> detail::SlotBits;
    if (index >= detail::pages.count) return false;
    const detail::Page& page = detail::pages.first[index];
    return page.isLive(number & (detail::SlotsPerPage - 1)) && page.lineage[detail::depth<T>()] == detail::typeId<T>;
}
// The record as the more special type T; null when it isn't one.
template <class T, class Base>
Ref<T> as(Ref<Base> record) {
    return isA<T>(record.number) ? Ref<T>(record.number) : Ref<T>();
}

// A text that one record owns. Goes with its record.
struct Text {
    Number number = 0;
    // Good until the text is set anew, undone or dropped.
    std::string_view view() const;
    std::string str() const { return std::string(view()); }
    explicit operator bool() const { return number != 0; }
};

// An interned text, counted: equal tags have equal numbers. A record gives its share back when it is dropped.
struct Tag {
    Number number = 0;
    std::string_view view() const;
    std::string str() const { return std::string(view()); }
    explicit operator bool() const { return number != 0; }
    friend constexpr bool operator==(Tag a, Tag b) { return a.number == b.number; }
};

// Both take a field of a record that is being edited; an empty text clears the field.
void setText(Text& field, std::string_view text);
void setTag(Tag& field, std::string_view text);
void setTag(Tag& field, Tag tag);
// Tags without a record. Each internTag and shareTag is one share, which releaseTag gives back.
Tag findTag(std::string_view text);  // null when no record has this text; makes nothing
Tag internTag(std::string_view text);
Tag shareTag(Tag tag);
void releaseTag(Tag tag);
std::uint32_t tagUses(Tag tag);

namespace detail {
Number make(TypeId type);
void prepareEdit(Number number);
void drop(Number number);
}  // namespace detail

template <class T>
Ref<T> make() {
    const Ref<T> record(detail::make(detail::typeId<T>));
    new (detail::locate<T>(record.number)) T{};
    return record;
}

template <class T>
T& edit(Ref<T> record) {
    std::byte* bytes = detail::locate<T>(record.number);
    detail::prepareEdit(record.number);
    return *reinterpret_cast<T*>(bytes);
}

// Drops a record with its texts. References and lists that still hold it are the caller's.
template <class T>
void drop(Ref<T> record) {
    detail::locate<T>(record.number);
    detail::drop(record.number);
}

class StoreData;
class StoreFile;

// The records of type T, or extending T, in the order of their numbers: the first of all for null, null after the last.
// `previous` may have been dropped meanwhile.
template <class T>
Ref<T> nextRecord(Ref<T> previous) {
    for (Number number = previous.number + 1; number >> detail::SlotBits < detail::pages.count; ++number) {
        const detail::Page& page = detail::pages.first[number >> detail::SlotBits];
        if (page.lineage[detail::depth<T>()] != detail::typeId<T>)
            number |= detail::SlotsPerPage - 1;
        else if (page.isLive(number & (detail::SlotsPerPage - 1)))
            return Ref<T>(number);
    }
    return {};
}

template <class T, class Visit>
void forEach(Visit&& visit) {
    for (Ref<T> record = nextRecord<T>({}); record; record = nextRecord(record)) visit(record);
}

// A record that isn't as it was when a savepoint began.
struct ChangedRecord {
    Number number = 0;
    TypeId type = 0;
    // The record then and now: null when it wasn't made yet, or is dropped. Good until records change again.
    const std::byte *before = nullptr, *now = nullptr;

    template <class T>
    bool is() const {
        return detail::pages.first[number >> detail::SlotBits].lineage[detail::depth<T>()] == detail::typeId<T>;
    }
};

// Marks a point to return to. Savepoints nest and end in the reverse order; one that isn't kept is undone by its
// destructor, one that is kept becomes part of the one around it. A commit may come in between: undoing the savepoint
// then changes the store again, for the next commit to write.
class Savepoint {
  public:
    Savepoint();
    ~Savepoint();
    Savepoint(const Savepoint&) = delete;
    Savepoint& operator=(const Savepoint&) = delete;

    void keep();
    void undo();
    // Visits each record that was made, edited or dropped since, once, until `visit` returns false. Records that were
    // both made and dropped are left out. False when the savepoint has ended, as by a backOut().
    bool changes(const std::function<bool(const ChangedRecord&)>& visit) const;

  private:
    StoreData* store_;
    std::weak_ptr<const bool> storeLives_;
    std::uint32_t serial_;  // 0 when ended
};

// Grows whenever records change without their owner's doing: by undo, or because another store is current. What is
// cached about records is good while this stays the same.
std::uint64_t undoCount();

// One open store. Its changes live in memory until commit() writes them to the file in one synced transaction.
//
// The store opened last is the current one; when it closes, the one before it is current again.
class Store {
  public:
    // A store without a file.
    static std::unique_ptr<Store> inMemory();
    // A new store; the file must be missing or empty.
    static platform::Result<std::unique_ptr<Store>> create(const std::string& path);
    // A store with all that was committed. Fails for a file of another kind and for a damaged one. `faultOf` may look
    // through the records for more that can't be, before anything relies on them, and names it; it can't use indexes.
    static platform::Result<std::unique_ptr<Store>> open(const std::string& path, platform::OpenMode mode,
                                                         std::string (*faultOf)() = nullptr);
    ~Store();
    // Removes the file of a closed store with what belongs to it. To copy a store, copy the file alone between commits.
    static void remove(const std::string& path);

    // When it fails, the file is as before, and the changes are still there for another try.
    platform::Result<void> commit();
    // Back to the last commit. Ends all savepoints.
    void backOut();
    bool changed() const;  // since the last commit
    // Whether the file holds records or fields that this program doesn't know.
    bool fromNewerVersion() const;

  private:
    Store();
    std::unique_ptr<StoreData> data_;
    std::unique_ptr<StoreFile> file_;
};

}  // namespace recordstore
