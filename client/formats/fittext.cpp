/*
 * Measures texts against a width to break them into lines or to cut them short. Both functions
 * first try the whole text and turn to longestStart(), a search by halves, only when that doesn't
 * do. Sizes are in bytes, but cuts fall between characters.
 */
#include "client/formats/fittext.h"

#include <algorithm>

#include "platform/text/text.h"

namespace formats {

namespace {

constexpr const char* Blanks = " \t";

// The longest start of the text that isn't wider, cut between characters.
std::size_t longestStart(const TextSurface& surface, std::string_view text, int width) {
    // The whole text is taken as too long without measuring it, so callers test that first. The
    // search also relies on a longer start never being narrower.
    std::size_t fits = 0, tooLong = text.size();
    while (tooLong - fits > 1) {
        const std::string_view start = platform::cutAtCharacter(text, (fits + tooLong) / 2);
        // The middle fell into the character behind `fits`, so halving can't get further; that
        // character is tried whole, or the loop would never end.
        if (start.size() <= fits) {  // within one character
            const std::size_t next = fits + platform::characterLength(text, fits);
            if (next >= tooLong || surface.textWidth(text.substr(0, next)) > width) break;
            fits = next;
        } else if (surface.textWidth(start) > width) {
            tooLong = start.size();
        } else {
            fits = start.size();
        }
    }
    return fits;
}

}  // namespace

FittedLine fitText(const TextSurface& surface, std::string_view text, int width, LeadingBlanks blanks) {
    FittedLine line;
    // A text of nothing but blanks gives npos, which becomes its size: all is skipped.
    if (blanks == LeadingBlanks::Skipped) line.skipped = std::min(text.find_first_not_of(' '), text.size());
    const std::string_view rest = text.substr(line.skipped);
    if (surface.textWidth(rest) < width) return {line.skipped, rest.size()};

    const std::size_t fits = longestStart(surface, rest, width);
    const std::size_t lastBlank = rest.substr(0, fits).find_last_of(Blanks);
    if (lastBlank != std::string_view::npos) {
        // One blank of several stays on the line; the next one skips the others.
        const std::size_t letter = rest.substr(0, lastBlank).find_last_not_of(Blanks);
        // For "ab   cd" with 5 bytes that fit, lastBlank is 4 and letter 1: the line takes 3
        // bytes, or all 5 when blanks are kept.
        const bool keepsAll = blanks == LeadingBlanks::Kept || letter == std::string_view::npos;
        line.size = keepsAll ? lastBlank + 1 : letter + 2;
        return line;
    }
    line.size = platform::lastLineEnd(rest, fits);
    if (line.size == 0) line.size = fits;
    // Even a line too narrow for one character takes one, so that whoever breaks line after line
    // moves on.
    if (line.size == 0) line.size = platform::characterLength(rest, 0);
    return line;
}

std::string elided(const TextSurface& surface, std::string_view text, int width) {
    constexpr std::string_view more = "…";
    if (surface.textWidth(text) <= width) return std::string(text);
    const int room = width - surface.textWidth(more);
    // Without room for more than the "…" nothing of the text is left, and the "…" comes back
    // alone, even if it is too wide itself.
    std::string_view start = text.substr(0, room > 0 ? longestStart(surface, text, room) : 0);
    start.remove_suffix(start.size() - std::min(start.find_last_not_of(' ') + 1, start.size()));
    return std::string(start).append(more);
}

}  // namespace formats
