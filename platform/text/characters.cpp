/*
 * Walks UTF-8 text character by character with ICU to check, count, cut, change case and compare.
 * Nearly all of it rests on nextCharacter(), which turns each byte that belongs to no proper
 * character into a value above all of Unicode. So damaged text never stops a function: such bytes
 * count as one character each and pass through case changes as they are.
 */
#include <unicode/uchar.h>
#include <unicode/utf8.h>

#include <algorithm>

#include "platform/text/text.h"

namespace platform {

namespace {

// Wrong bytes take part in comparisons behind all characters, in the order of their values.
constexpr UChar32 FirstWrongByte = 0x110000;

// The character at `position`, which moves behind it.
UChar32 nextCharacter(std::string_view text, std::size_t& position) {
    // The position must lie before the end, as the first byte is read unchecked. ASCII is answered
    // without ICU.
    const auto start = position;
    const auto first = static_cast<unsigned char>(text[position]);
    if (first < 0x80) {
        ++position;
        return first;
    }
    const auto* bytes = reinterpret_cast<const std::uint8_t*>(text.data() + start);
    // ICU counts in 32 bits; no character is longer than four bytes.
    const auto left = static_cast<std::int32_t>(std::min<std::size_t>(text.size() - start, U8_MAX_LENGTH));
    std::int32_t length = 0;
    UChar32 character = 0;
    U8_NEXT(bytes, length, left, character);
    // U8_NEXT gives a negative character for wrong bytes. Then only one byte is passed, so a good
    // character right behind it is still found: 0xFF alone gives 0x1100FF.
    position = start + (character < 0 ? 1 : length);
    return character < 0 ? FirstWrongByte + first : character;
}

template <class Change>
std::string changeEach(std::string_view text, Change change) {
    std::string result;
    result.reserve(text.size());
    for (std::size_t position = 0; position < text.size();) {
        const auto start = position;
        const auto before = nextCharacter(text, position);
        // Values for wrong bytes are no characters, so `change` never sees them.
        const auto after = before < FirstWrongByte ? change(before) : before;
        if (after == before) {
            // Taken from the source, which also keeps wrong bytes that couldn't be encoded again.
            result.append(text, start, position - start);
            continue;
        }
        // The changed character may take more or fewer bytes than before, so the reserved size is
        // only a first guess.
        std::uint8_t bytes[U8_MAX_LENGTH];
        std::int32_t length = 0;
        U8_APPEND_UNSAFE(bytes, length, after);
        result.append(bytes, bytes + length);
    }
    return result;
}

bool isSpace(char byte) {
    // The range from tab to carriage return takes in line feed, vertical tab and form feed. Spaces
    // beyond ASCII aren't trimmed.
    return byte == ' ' || (byte >= '\t' && byte <= '\r');
}

}  // namespace

bool validUtf8(std::string_view text) {
    for (std::size_t position = 0; position < text.size();)
        if (nextCharacter(text, position) >= FirstWrongByte) return false;
    return true;
}

std::size_t characterCount(std::string_view text) {
    std::size_t count = 0;
    for (std::size_t position = 0; position < text.size(); ++count) nextCharacter(text, position);
    return count;
}

std::size_t characterLength(std::string_view text, std::size_t position) {
    // At or behind the end the answer is 0.
    const auto start = position;
    if (position < text.size()) nextCharacter(text, position);
    return position - start;
}

std::string_view cutAtCharacter(std::string_view text, std::size_t bytes) {
    // In "a€", four bytes long, a cut at 3 falls into the euro sign: it starts at 1 and 1 + 3 is
    // above 3, so "a" is left. Bytes from the middle of a character count as one byte and never
    // cross the cut.
    if (bytes >= text.size()) return text;
    // A character that crosses the cut begins at most three bytes before it.
    for (std::size_t start = bytes - std::min<std::size_t>(bytes, U8_MAX_LENGTH - 1); start < bytes; ++start)
        if (start + characterLength(text, start) > bytes) return text.substr(0, start);
    return text.substr(0, bytes);
}

std::string toLower(std::string_view text) {
    return changeEach(text, u_tolower);
}

std::string toUpper(std::string_view text) {
    // ICU maps one character to one here, so "ß", whose capital form is two letters, stays as it
    // is.
    return changeEach(text, u_toupper);
}

std::string_view trim(std::string_view text) {
    while (!text.empty() && isSpace(text.front())) text.remove_prefix(1);
    while (!text.empty() && isSpace(text.back())) text.remove_suffix(1);
    return text;
}

int compare(std::string_view left, std::string_view right) {
    // Bytes compare as unsigned, which for proper UTF-8 is also the order of the characters. Only
    // the sign of the result counts.
    return left.compare(right);
}

int compareIgnoringCase(std::string_view left, std::string_view right) {
    // What is equal byte by byte needs no look at its characters, but the one that the first difference lies in.
    auto inLeft = static_cast<std::size_t>(std::ranges::mismatch(left, right).in1 - left.begin());
    while (inLeft > 0 && inLeft < left.size() && U8_IS_TRAIL(left[inLeft])) --inLeft;
    // Both texts are equal up to here, so one offset serves both. "é" and "è" differ only in their
    // second byte; the step back above lets both be read from their first.
    auto inRight = inLeft;
    while (inLeft < left.size() && inRight < right.size()) {
        const auto a = nextCharacter(left, inLeft), b = nextCharacter(right, inRight);
        if (a == b) continue;
        const auto foldedA = u_foldCase(a, U_FOLD_CASE_DEFAULT), foldedB = u_foldCase(b, U_FOLD_CASE_DEFAULT);
        if (foldedA != foldedB) return foldedA < foldedB ? -1 : 1;
    }
    // At least one text is used up. The one with something left is the greater: "ab" against "abc"
    // gives 0 - 1 = -1.
    return (inLeft < left.size()) - (inRight < right.size());
}

bool equalIgnoringCase(std::string_view left, std::string_view right) {
    return compareIgnoringCase(left, right) == 0;
}

}  // namespace platform
