// The data server's numbers and their texts: one list, messages.def, gives the enums and the table.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

namespace qmds {

#define ERROR(name, number, text) name = number,
#define SYNONYM(name, other) name = other,
#define LOCATION(name, number, text)
#define MESSAGE(name, number, text)
enum class Error : std::uint16_t {
#include "dataserver/messages/messages.def"
};
// The API calls the same numbers its detail codes.
using Detail = Error;
#undef ERROR
#undef SYNONYM
#undef LOCATION

#define ERROR(name, number, text)
#define SYNONYM(name, other)
#define LOCATION(name, number, text) name = number,
enum class Location : std::uint16_t {
#include "dataserver/messages/messages.def"
};
#undef LOCATION
#undef MESSAGE

#define LOCATION(name, number, text)
#define MESSAGE(name, number, text) name = number,
enum class Message : std::uint16_t {
#include "dataserver/messages/messages.def"
};
#undef ERROR
#undef SYNONYM
#undef LOCATION
#undef MESSAGE

// The text of an error, location or message, ended by a zero; empty for an unknown number.
std::string_view messageText(std::uint16_t number);
inline std::string_view messageText(Error error) {
    return messageText(static_cast<std::uint16_t>(error));
}
inline std::string_view messageText(Location location) {
    return messageText(static_cast<std::uint16_t>(location));
}
inline std::string_view messageText(Message message) {
    return messageText(static_cast<std::uint16_t>(message));
}

}  // namespace qmds

// Copies the text of `number`, cut to the buffer's size with its ending zero. Gives the length of what was copied.
extern "C" std::uint16_t qmdsGetMessage(std::uint16_t number, char* buffer, std::uint16_t size);
