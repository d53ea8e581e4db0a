// All texts that the client shows, by number.
//
// Each area has a file of its own beside this one, with lines like TEXT(FindContains, 4500, "Contains"). A new file
// joins the list in all.def. No number has two texts: the compiler refuses that.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <string>
#include <string_view>

namespace support {

enum class TextId : std::uint16_t {
#ifndef Q_MOC_RUN  // moc knows no #include within an enum, and needs none of these
#define TEXT(name, number, text) name = number,
#include "client/support/texts/all.def"
#undef TEXT
#endif
};

// Empty for a number without a text.
std::string_view text(TextId id);

// The text with its places filled: "%1" to "%9" by number, "%s", "%d", "%ld" and "%u" in their order; "%%" is a "%".
std::string text(TextId id, std::initializer_list<std::string_view> arguments);

// The same for a text that comes from elsewhere.
std::string fill(std::string_view text, std::initializer_list<std::string_view> arguments);

}  // namespace support
