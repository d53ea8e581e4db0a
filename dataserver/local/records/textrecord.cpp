/*
 * Reads and edits the stored form of an object's texts, a row of entries such as "A$;5;Total"
 * without separators. All access goes through entryAt, which checks one entry, and findEntry,
 * which walks from entry to entry until one can't be read. Four kinds of text can share an entry,
 * so adding, changing and removing either touch the whole entry or just the bit of one kind in its
 * tag.
 */
#include "dataserver/local/records/textrecord.h"

#include <charconv>

namespace local {

namespace {

// Indexed by TextKind, so the order has to follow that enumeration. Tags with a $ belong to the
// kinds that share; their letters A, B, D and H each have a single one of the low four bits.
constexpr char tags[qmds::TextKindCount][3] = {"A$", "H$", "B$", "AL", "D$", "FO", "CA",
                                               "QU", "DA", "SE", "BY", "PA", "SC", "OE"};
constexpr std::size_t TagSize = 2;
constexpr std::size_t LongestText = 65535;
// Joined letters run from A to O, so they remain capitals and pass the check in entryAt.
constexpr char KindBits = 0x0f;  // of the first letter of a shared entry's tag

struct Entry {
    // Offsets into the stored string. They and the text are void once that string changes.
    std::size_t begin = 0, end = 0;  // of all of it
    std::string_view text;
};

bool isUpper(char letter) {
    return letter >= 'A' && letter <= 'Z';
}

// The entry that begins at `begin`, if a sound one does.
std::optional<Entry> entryAt(std::string_view stored, std::size_t begin) {
    // At the end of the string the rest is empty and fails the size check, which is how a walk
    // ends.
    const std::string_view rest = stored.substr(begin);
    if (rest.size() <= TagSize || !isUpper(rest[0]) || !(isUpper(rest[1]) || rest[1] == '$') || rest[TagSize] != ';')
        return {};
    std::uint32_t length = 0;
    const char* const digits = rest.data() + TagSize + 1;
    const char* const end = rest.data() + rest.size();
    // Reading an unsigned number accepts no sign or blank, so "-1" fails here. There must also be
    // a character after the digits to hold the semicolon.
    const auto [stop, error] = std::from_chars(digits, end, length);
    if (error != std::errc() || stop == end || *stop != ';' || length > LongestText) return {};
    const std::size_t text = static_cast<std::size_t>(stop + 1 - rest.data());
    // Subtracting avoids a sum that runs past the end. In "A$;5;Total" the text begins at 5 and
    // five characters are left.
    if (length > rest.size() - text) return {};
    return Entry{begin, begin + text + length, rest.substr(text, length)};
}

bool isShared(std::string_view tag) {
    return tag[1] == '$';
}

// The tag may be followed by more of the record, as only its first two characters count. A C
// serves A, since both have bit 1, but not D.
bool serves(std::string_view tag, qmds::TextKind kind) {
    const std::string_view own = tags[static_cast<std::size_t>(kind)];
    if (isShared(own)) return isShared(tag) && (tag[0] & own[0] & KindBits) != 0;
    return tag.substr(0, TagSize) == own;
}

template <class Wanted>
std::optional<Entry> findEntry(std::string_view stored, Wanted wanted) {
    for (auto entry = entryAt(stored, 0); entry; entry = entryAt(stored, entry->end))
        if (wanted(*entry)) return entry;
    return {};
}

std::optional<Entry> entryOf(std::string_view stored, qmds::TextKind kind) {
    return findEntry(stored, [&](const Entry& entry) { return serves(stored.substr(entry.begin), kind); });
}

char letterOf(qmds::TextKind kind) {
    return tags[static_cast<std::size_t>(kind)][0];
}

// `letter` is the first one of the entry's tag.
bool isOnlyUser(char letter, qmds::TextKind kind) {
    return letter == letterOf(kind);
}

}  // namespace

// The result points into `stored` and is valid only as long as that is.
std::optional<std::string_view> TextRecord::find(std::string_view stored, qmds::TextKind kind) {
    const auto entry = entryOf(stored, kind);
    if (!entry) return {};
    return entry->text;
}

std::size_t TextRecord::soundLength(std::string_view stored) {
    std::size_t sound = 0;
    while (const auto entry = entryAt(stored, sound)) sound = entry->end;
    return sound;
}

void TextRecord::add(qmds::TextKind kind, std::string_view text) {
    const std::string_view own = tags[static_cast<std::size_t>(kind)];
    if (isShared(own)) {
        const auto equal = findEntry(bytes_, [&](const Entry& entry) {
            return isShared(std::string_view(bytes_).substr(entry.begin)) && entry.text == text;
        });
        if (equal) {
            // Equal text is there already, so just the kind's bit is added: A with B becomes C.
            bytes_[equal->begin] = static_cast<char>(bytes_[equal->begin] | (own[0] & KindBits));
            return;
        }
    }
    bytes_.append(own).append(1, ';').append(std::to_string(text.size())).append(1, ';').append(text);
}

void TextRecord::change(qmds::TextKind kind, std::string_view text) {
    const auto entry = entryOf(bytes_, kind);
    // Overwriting is possible only when the length stays and no other kind uses the entry;
    // otherwise their text would change too.
    if (entry && entry->text.size() == text.size() && isOnlyUser(bytes_[entry->begin], kind)) {
        bytes_.replace(entry->end - text.size(), text.size(), text);
        return;
    }
    // The old use has to go first, or the kind would be served by two entries. The new text may
    // end up at the end or in another kind's entry.
    remove(kind);
    add(kind, text);
}

void TextRecord::remove(qmds::TextKind kind) {
    const auto entry = entryOf(bytes_, kind);
    if (!entry) return;
    if (isOnlyUser(bytes_[entry->begin], kind))
        bytes_.erase(entry->begin, entry->end - entry->begin);
    else
        bytes_[entry->begin] = static_cast<char>(bytes_[entry->begin] & ~(letterOf(kind) & KindBits));
}

}  // namespace local
