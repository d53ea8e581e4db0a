/*
 * Compares the ends of texts, replaces parts of them and writes characters as UTF-8. Both
 * comparisons cut a piece of the right length and leave the rest to equals, where an empty piece
 * never matches.
 */
#include "client/support/texts/matching.h"

#include "platform/text/text.h"

namespace support {

namespace {

bool equals(std::string_view left, std::string_view right, bool matchCase) {
    return !right.empty() && (matchCase ? left == right : platform::equalIgnoringCase(left, right));
}

}  // namespace

bool beginsWith(std::string_view text, std::string_view start, bool matchCase) {
    return text.size() >= start.size() && equals(text.substr(0, start.size()), start, matchCase);
}

bool endsWith(std::string_view text, std::string_view end, bool matchCase) {
    // The size is checked first, as the subtraction would wrap for a longer end.
    return text.size() >= end.size() && equals(text.substr(text.size() - end.size()), end, matchCase);
}

std::string replaceAll(std::string_view text, std::string_view find, std::string_view replacement) {
    std::string result;
    // An empty find would be found at 0 for ever, so it ends the loop at once and the text stays
    // as it is.
    for (std::size_t found; !find.empty() && (found = text.find(find)) != std::string_view::npos;) {
        result.append(text.substr(0, found)).append(replacement);
        text.remove_prefix(found + find.size());
    }
    return result.append(text);
}

void appendCharacter(std::string& text, std::uint32_t code) {
    if (code < 0x80) {
        text += static_cast<char>(code);
        return;
    }
    // The number of bytes after the first. For 0x20AC it is 2, which gives E2 82 AC: the top bits
    // go with the start byte, then six bits into each further one.
    const int more = code < 0x800 ? 1 : code < 0x10000 ? 2 : 3;
    constexpr unsigned char starts[] = {0, 0xC0, 0xE0, 0xF0};
    text += static_cast<char>(starts[more] | code >> 6 * more);
    for (int i = more - 1; i >= 0; --i) text += static_cast<char>(0x80 | (code >> 6 * i & 0x3F));
}

}  // namespace support
