/*
 * Keeps the texts of an object as a run of items in one cache record and finds a text by walking
 * that run from the front. find() also asks for the key's slot, which add() hands on to
 * addRecord() when the object has no record yet; otherwise addToRecord() extends the record. The
 * texts given out are views into the record, so they must be used before anything is added. Equal
 * texts of kinds with a "$" can be stored once, under a first letter that combines theirs.
 */
#include "dataserver/util/textcache.h"

#include <algorithm>
#include <charconv>
#include <cstring>
#include <string>

namespace qmds {
namespace {

// The record of an object's texts:
//
//     u32 object | u32 used | items ... | room
//
// An item is two letters that tell the kind, ";", the length in digits, ";" and the text: A$;2;NY
struct TextRecord {
    std::uint32_t object;
    std::uint32_t used;

    char* items() { return reinterpret_cast<char*>(this + 1); }
    std::string_view view() { return {items(), used}; }
};
// A record counts for 13 bytes beside the room for its items, which begins with 10 to spare.
constexpr std::size_t RecordCharge = 13;
// Around its text an item has a tag of 3, the digits and a ";". That makes 9 bytes for a length of
// five digits, so the first item fits.
constexpr std::size_t SpareRoom = 10;
static_assert(sizeof(TextRecord) <= RecordCharge);

// In the order of TextKind, as tagOf() computes the offset. The letters before a "$" need one low
// bit each: A has 1, B 2, D 4 and H 8.
constexpr char Tags[] = "A$;H$;B$;AL;D$;FO;CA;QU;DA;SE;BY;PA;SC;OE;";
constexpr std::size_t TagLength = 3;

// Index 2 gives offset 6, so "B$;". An unknown kind gives an empty view, which callers must rule
// out before shareable() reads its second letter.
std::string_view tagOf(TextKind kind) {
    const auto index = static_cast<std::uint16_t>(kind);
    return index < TextKindCount ? std::string_view(Tags + index * TagLength, TagLength) : std::string_view();
}

// Kinds with a "$" may share one item when their texts are equal: the low bits of the first letter tell which do.
bool shareable(std::string_view tag) {
    return tag[1] == '$';
}
constexpr char SharedKinds = 0x0F;

struct Item {
    std::string_view tag;
    std::string_view text;
};

// Takes the first item off `items`; false at the end.
bool takeItem(std::string_view& items, Item& item) {
    if (items.size() <= TagLength) return false;
    std::size_t length = 0;
    const char* const end = items.data() + items.size();
    const auto digits = std::from_chars(items.data() + TagLength, end, length);
    if (digits.ec != std::errc() || digits.ptr == end || *digits.ptr != ';') return false;
    const char* const text = digits.ptr + 1;
    // Compares with what is left instead of moving the pointer first, so a huge length can't carry
    // it past the end. As the length decides, a text may itself contain ";".
    if (static_cast<std::size_t>(end - text) < length) return false;
    item = {items.substr(0, TagLength), {text, length}};
    items = {text + length, static_cast<std::size_t>(end - text) - length};
    return true;
}

std::optional<std::string_view> findItem(std::string_view items, TextKind kind) {
    const std::string_view tag = tagOf(kind);
    if (tag.empty()) return std::nullopt;
    for (Item item; takeItem(items, item);) {
        // The mask matters because all capital letters have 0x40 in common: without it "A$" would
        // match "B$". An item "C$" has the low bits of A and B and answers for both.
        const bool shared = shareable(tag) && shareable(item.tag) && (item.tag[0] & tag[0] & SharedKinds) != 0;
        if (shared || item.tag == tag) return item.text;
    }
    return std::nullopt;
}

TextRecord& recordOf(ObjectCache::Entry& entry) {
    return *reinterpret_cast<TextRecord*>(entry.record());
}

ObjectCache::Bytes keyOf(const std::uint32_t& object) {
    return {reinterpret_cast<const std::uint8_t*>(&object), sizeof object};
}

// Doesn't check the room: callers reserve or resize first.
void append(TextRecord& record, std::string_view item) {
    std::memcpy(record.items() + record.used, item.data(), item.size());
    record.used += static_cast<std::uint32_t>(item.size());
}

std::string makeItem(std::string_view tag, std::string_view text) {
    return std::string(tag) + std::to_string(text.size()) + ';' + std::string(text);
}

}  // namespace

TextCache::Lookup TextCache::find(std::uint32_t owner, std::uint32_t object, TextKind kind) {
    Lookup lookup;
    ObjectCache::Entry* const entry = cache_.find(ObjectCache::Texts, owner, keyOf(object), &lookup.slot);
    if (entry == nullptr) return lookup;
    lookup.known = true;
    lookup.text = findItem(recordOf(*entry).view(), kind);
    return lookup;
}

bool TextCache::add(std::uint32_t owner, std::uint32_t object, TextKind kind, std::string_view text) {
    const Lookup lookup = find(owner, object, kind);
    return lookup.known ? addToRecord(owner, object, kind, text) : addRecord(owner, object, kind, text, &lookup.slot);
}

bool TextCache::addRecord(std::uint32_t owner, std::uint32_t object, TextKind kind, std::string_view text,
                          const ObjectCache::Slot* slot) {
    const std::string_view tag = tagOf(kind);
    if (tag.empty()) return false;
    const std::string item = makeItem(tag, text);
    const ObjectCache::Slot own = slot != nullptr ? *slot : cache_.slotOf(ObjectCache::Texts, owner, keyOf(object));
    ObjectCache::Entry* const entry =
        cache_.reserve(ObjectCache::Texts, owner, text.size() + SpareRoom + RecordCharge, own);
    if (entry == nullptr) return false;
    TextRecord& record = recordOf(*entry);
    // append() writes at `used`, so this must be 0 before the first item goes in.
    record = {object, 0};
    append(record, item);
    return true;
}

bool TextCache::addToRecord(std::uint32_t owner, std::uint32_t object, TextKind kind, std::string_view text) {
    const std::string_view tag = tagOf(kind);
    ObjectCache::Entry* entry = cache_.find(ObjectCache::Texts, owner, keyOf(object));
    // An empty text that is stored also counts as found, so it is refused here too.
    if (tag.empty() || entry == nullptr || findItem(recordOf(*entry).view(), kind)) return false;
    if (shareable(tag)) {
        std::string_view items = recordOf(*entry).view();
        for (Item item; takeItem(items, item);) {
            if (!shareable(item.tag) || item.text != text) continue;
            // The tag is a view into the record, so this changes the stored item itself. "A$;2;NY"
            // becomes "C$;2;NY" when B is added; the size stays the same and no room is needed.
            const_cast<char&>(item.tag[0]) = static_cast<char>(item.tag[0] | tag[0]);
            return true;
        }
    }
    const std::string item = makeItem(tag, text);
    const std::size_t needed = recordOf(*entry).used + item.size() + 1;
    // With length 25 the capacity is 12. If 7 bytes are used, an item of 10 needs 18, and the
    // entry is resized to 31.
    const std::size_t capacity = entry->length - RecordCharge;
    if (needed > capacity) entry = cache_.resize(entry, needed + RecordCharge);
    if (entry == nullptr) return false;
    append(recordOf(*entry), item);
    return true;
}

}  // namespace qmds
