/*
 * Turns the message list into a table at compile time, sorted by number, in which messageText()
 * searches by halves. The C function copies what is found there into the caller's buffer.
 */
#include "dataserver/messages/messages.h"

#include <algorithm>
#include <array>

namespace qmds {

namespace {

struct Entry {
    std::uint16_t number;
    std::string_view text;
};

constexpr auto table = [] {
    std::array entries = {
#define ERROR(name, number, text) Entry{number, text},
#define SYNONYM(name, other)
#define LOCATION(name, number, text) Entry{number, text},
#define MESSAGE(name, number, text) Entry{number, text},
#include "dataserver/messages/messages.def"
    };
    // messageText() needs this order for its search, and the check below sees equal numbers only
    // because sorting puts them side by side.
    std::sort(entries.begin(), entries.end(), [](const Entry& a, const Entry& b) { return a.number < b.number; });
    return entries;
}();

static_assert(std::adjacent_find(table.begin(), table.end(),
                                 [](const Entry& a, const Entry& b) { return a.number == b.number; }) == table.end(),
              "two texts have the same number");

}  // namespace

std::string_view messageText(std::uint16_t number) {
    auto entry = std::lower_bound(table.begin(), table.end(), number,
                                  [](const Entry& entry, std::uint16_t wanted) { return entry.number < wanted; });
    return entry != table.end() && entry->number == number ? entry->text : std::string_view("");
}

}  // namespace qmds

std::uint16_t qmdsGetMessage(std::uint16_t number, char* buffer, std::uint16_t size) {
    if (!buffer || size == 0) return 0;
    // One byte is kept back for the ending zero, so a buffer of 8 takes at most 7 characters. An
    // unknown number has an empty text and leaves just the zero.
    std::size_t length = qmds::messageText(number).copy(buffer, size - 1U);
    buffer[length] = 0;
    return static_cast<std::uint16_t>(length);
}
