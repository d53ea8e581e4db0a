/*
 * Changes, splits and wraps texts byte by byte, with UTF-8 characters kept whole where a line is
 * cut at its width. wrapText first splits at the line ends already there, then takes pieces off a
 * line that is too long, at the places that latinBreak or asianBreak names. Both fall back to
 * atWidth when they find no better place. Each break has to move forward by at least one byte, or
 * that loop would never end.
 */
#include "installer/services/textutilities.h"

#include <algorithm>

#include "installer/services/machine.h"
#include "platform/text/text.h"

namespace installer {
namespace {

bool isBlank(char character) {
    return std::string_view(" \t\n\v\f\r").find(character) != std::string_view::npos;
}

template <class Change>
std::string changed(std::string_view text, Change change) {
    std::string result(text);
    std::ranges::transform(result, result.begin(), change);
    return result;
}

// Where a line ends, and where the next one begins.
struct Break {
    // Bytes between `end` and `next` are left out of the result, such as the space at which a line
    // breaks.
    std::size_t end = 0, next = 0;
};

Break atWidth(std::string_view line, std::size_t width) {
    std::size_t end = platform::cutAtCharacter(line, width).size();
    // When not even the first character fits, it is taken whole. A two-byte letter at width 1 thus
    // makes a line of two bytes, but the caller gets ahead.
    if (end == 0) end = platform::characterLength(line, 0);
    return {end, end};
}

Break latinBreak(std::string_view line, std::size_t width) {
    // Goes back from the byte just behind a full line, so a word that fits exactly stays whole.
    // The line must be longer than `width` for that byte to exist. Index 0 is left out, as a line
    // that begins with a slash would otherwise break in front of it again and again.
    for (std::size_t at = width; at > 0; --at) {
        if (line[at] == '/') return {at, at};
        if (line[at] == '\t' && at > 1) return {at - 1, at};
        if (isBlank(line[at]) || line[at] == '-') return {at, at + 1};
    }
    return atWidth(line, width);
}

Break asianBreak(std::string_view line, std::size_t width) {
    // A result of 0 means that no place to break was found within the width.
    const std::size_t end = platform::lastLineEnd(line, width);
    return end ? Break{end, end} : atWidth(line, width);
}

}  // namespace

std::string toLower(std::string_view text) {
    // 32 is the distance between the cases in ASCII. Bytes of other UTF-8 characters are outside
    // the range and stay.
    return changed(text, [](char letter) { return letter >= 'A' && letter <= 'Z' ? char(letter + 32) : letter; });
}

std::string toUpper(std::string_view text) {
    return changed(text, [](char letter) { return letter >= 'a' && letter <= 'z' ? char(letter - 32) : letter; });
}

std::string removeWhiteSpace(std::string_view text) {
    std::string result(text);
    std::erase_if(result, isBlank);
    return result;
}

std::string replaceSubstrings(std::string text, std::string_view sought, std::string_view replacement) {
    // An empty string is found everywhere, so the loop below would not end.
    if (sought.empty()) return text;
    // Searching from the start also finds matches that a replacement has just formed with its
    // neighbours. If the replacement holds what is sought, this would go on forever, so the search
    // then continues behind it.
    const bool searchesAgain = replacement.find(sought) == replacement.npos;
    for (std::size_t at = text.find(sought); at != text.npos;) {
        text.replace(at, sought.size(), replacement);
        at = text.find(sought, searchesAgain ? 0 : at + replacement.size());
    }
    return text;
}

std::string normalizeLineEnds(std::string_view text) {
    std::string result;
    for (const char character : text) {
        if (character == '\n' && !result.empty() && result.back() != '\r') result += '\r';
        result += character;
    }
    return result;
}

bool splitAt(std::string_view text, std::string& first, std::string& second, std::string_view separator, bool fromEnd) {
    const std::size_t at = fromEnd ? text.rfind(separator) : text.find(separator);
    if (at == text.npos) return false;
    // Set before the rest is looked at, so it changes even when nothing follows the separator.
    // `text` must therefore not point into `first`. A rest of blanks counts as present and makes
    // `second` empty.
    first = platform::trim(text.substr(0, at));
    const std::string_view rest = text.substr(at + separator.size());
    if (rest.empty()) return false;
    second = platform::trim(rest);
    return true;
}

std::vector<std::string> splitString(std::string_view text, char separator) {
    std::vector<std::string> pieces;
    for (std::size_t end; (end = text.find(separator)) != text.npos; text.remove_prefix(end + 1))
        pieces.emplace_back(text.substr(0, end));
    // ",a," gives "" and "a", and an empty text gives no pieces.
    if (!text.empty()) pieces.emplace_back(text);
    return pieces;
}

std::vector<std::string_view> splitLines(std::string_view text) {
    // The lines point into `text`, which must outlive them. A line end at the very end doesn't
    // start another line, so "a\n" is one line.
    std::vector<std::string_view> lines;
    while (!text.empty()) {
        const std::size_t end = text.find('\n');
        std::string_view line = text.substr(0, end);
        text.remove_prefix(end == text.npos ? text.size() : end + 1);
        if (line.ends_with('\r')) line.remove_suffix(1);
        lines.push_back(line);
    }
    return lines;
}

Wrapped wrapText(const Machine& machine, std::string_view text, std::size_t width) {
    Wrapped result;
    if (text.empty() || width == 0) return result;
    const auto breakOf = machine.texts.wrap() == Wrap::Asian ? asianBreak : latinBreak;
    for (bool isLast = false; !isLast;) {
        const std::size_t end = text.find('\n');
        isLast = end == text.npos;
        std::string_view line = text.substr(0, end);
        // Pieces that are split off are counted here, and the remainder below. After a final "\n"
        // the empty remainder counts too: "a\n" has two lines.
        for (; line.size() > width; ++result.lines) {
            const Break at = breakOf(line, width);
            result.text.append(line.substr(0, at.end)) += '\n';
            line.remove_prefix(at.next);
        }
        result.text += line;
        ++result.lines;
        if (!isLast) {
            result.text += '\n';
            text.remove_prefix(end + 1);
        }
    }
    return result;
}

}  // namespace installer
