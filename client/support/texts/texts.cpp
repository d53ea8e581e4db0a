/*
 * Looks up a text by its number and fills its places with arguments, in one pass from left to
 * right, so that a "%" within an argument stays as it is.
 */
#include "client/support/texts/texts.h"

namespace support {

std::string_view text(TextId id) {
    switch (static_cast<std::uint16_t>(id)) {
#define TEXT(name, number, text) \
    case number:                 \
        return text;
#include "client/support/texts/all.def"
#undef TEXT
        default:
            return {};
    }
}

std::string text(TextId id, std::initializer_list<std::string_view> arguments) {
    return fill(text(id), arguments);
}

std::string fill(std::string_view text, std::initializer_list<std::string_view> arguments) {
    constexpr std::string_view numbered = "123456789", inOrder = "sdul";
    std::string result;
    // Counts just the places without a number: "%2 of %s" with "a" and "b" gives "b of a".
    std::size_t next = 0;
    for (std::size_t i = 0; i < text.size(); ++i) {
        const char kind = text[i] == '%' && i + 1 < text.size() ? text[i + 1] : '\0';
        std::size_t index = numbered.find(kind);
        if (kind == '\0' || (index == std::string_view::npos && inOrder.find(kind) == std::string_view::npos)) {
            result += text[i];
            // For "%%" the second sign is skipped; of "%x" both characters stay.
            i += kind == '%';
            continue;
        }
        if (index == std::string_view::npos) index = next++;
        if (index < arguments.size()) result += arguments.begin()[index];
        i += kind == 'l' ? 2 : 1;
    }
    return result;
}

}  // namespace support
