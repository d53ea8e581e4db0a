// Small helpers for texts. Letters and blanks are those of ASCII, so what they make never depends on the locale.
#pragma once

#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

namespace installer {

struct Machine;

std::string toLower(std::string_view text);
std::string toUpper(std::string_view text);
std::string removeWhiteSpace(std::string_view text);

// What was put in is searched again, unless it holds what is sought.
std::string replaceSubstrings(std::string text, std::string_view sought, std::string_view replacement);
std::string normalizeLineEnds(std::string_view text);  // "\n" becomes "\r\n", but for one at the very start

// Both parts trimmed. False: there is no separator, or nothing behind it; then `second` stays as it is.
bool splitAt(std::string_view text, std::string& first, std::string& second, std::string_view separator,
             bool fromEnd = false);
// Pieces between separators; an empty one at the end is left out.
std::vector<std::string> splitString(std::string_view text, char separator);
// Lines without their ends, which are "\n" or "\r\n".
std::vector<std::string_view> splitLines(std::string_view text);

struct Wrapped {
    std::string text;
    int lines = 0;
};
// Breaks a text into lines of at most `width` bytes, by the rules of the installer's language.
Wrapped wrapText(const Machine& machine, std::string_view text, std::size_t width);

}  // namespace installer
