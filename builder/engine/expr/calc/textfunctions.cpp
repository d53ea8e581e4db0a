/*
 * Carries out the text functions of expressions, taking positions and lengths in characters and
 * turning them into bytes to cut. Functions that only shorten a text return a view into their
 * argument and copy nothing, so that argument must outlive the result. Those that make new text
 * build it in the draft of Surroundings and hand it to keep, whose copy no longer depends on the
 * draft.
 */
#include <algorithm>
#include <cmath>

#include "builder/engine/expr/calc/meanings.h"
#include "builder/engine/expr/calc/values.h"
#include "platform/text/text.h"

namespace calc {

Answer<std::string_view> Surroundings::keep(std::string_view text) {
    if (text.size() > LongestText) return Wrong;
    // A text never spans two pieces, so the rest of a full one stays unused; this needs a
    // LongestText no larger than PieceSize. Pieces are separate blocks, so earlier views stay
    // valid when pieces_ grows.
    if (used_ + text.size() > PieceSize) {
        used_ = 0;
        ++piece_;
    }
    if (piece_ == pieces_.size()) pieces_.push_back(std::make_unique_for_overwrite<char[]>(PieceSize));
    char* const copy = pieces_[piece_].get() + used_;
    std::copy(text.begin(), text.end(), copy);
    used_ += text.size();
    return std::string_view(copy, text.size());
}

namespace meaning {
namespace {

std::string_view characterAt(std::string_view text, std::size_t byte) {
    return text.substr(byte, platform::characterLength(text, byte));
}

// The byte behind a number of characters.
std::size_t bytesOf(std::string_view text, double characters) {
    // Fractions are ignored and a negative count gives 0: 2.7 passes two characters.
    std::size_t at = 0;
    for (; characters >= 1 && at < text.size(); --characters) at += characterAt(text, at).size();
    return at;
}

}  // namespace

double charLength(std::string_view text) {
    return static_cast<double>(platform::characterCount(text));
}
std::string_view firstWord(std::string_view text) {
    return text.substr(0, text.find(' '));
}
std::string_view trimLeading(std::string_view text) {
    return text.substr(std::min(text.find_first_not_of(' '), text.size()));
}
std::string_view trimTrailing(std::string_view text) {
    // In a text of blanks npos + 1 wraps to 0, which leaves nothing.
    return text.substr(0, text.find_last_not_of(' ') + 1);
}
std::string_view left(std::string_view text, double count) {
    return text.substr(0, bytesOf(text, count));
}
std::string_view right(std::string_view text, double count) {
    // Without trunc, the last 2.9 of 5 characters would skip only two and return three.
    return text.substr(bytesOf(text, charLength(text) - std::trunc(count)));
}
std::string_view substring(std::string_view text, double from, double count) {
    // From 2, count 3 of "abcdef" first takes "abcd", then skips one character and gives "bcd".
    // Positions before 1 use up the count: from 0, count 3 gives "ab".
    const std::string_view start = left(text, std::trunc(from) + std::trunc(count) - 1);
    return start.substr(bytesOf(start, from - 1));
}
double position(std::string_view part, std::string_view text) {
    const std::size_t at = text.find(part);
    return at == text.npos ? 0 : charLength(text.substr(0, at)) + 1;
}

Text join(Surroundings& around, std::string_view first, std::string_view second) {
    return around.keep(around.draft().append(first).append(second));
}
Text lower(Surroundings& around, std::string_view text) {
    return around.keep(platform::toLower(text));
}
Text upper(Surroundings& around, std::string_view text) {
    return around.keep(platform::toUpper(text));
}
Text reverse(Surroundings& around, std::string_view text) {
    std::string& reversed = around.draft();
    for (std::size_t at = 0; at < text.size(); at += characterAt(text, at).size())
        reversed.insert(0, characterAt(text, at));
    return around.keep(reversed);
}
Text pack(Surroundings& around, std::string_view text) {
    std::string& packed = around.draft();
    // The trimmed text does not begin with a blank, so packed already has a character when back()
    // is called.
    for (const char c : trimTrailing(trimLeading(text)))
        if (c != ' ' || packed.back() != ' ') packed += c;
    return around.keep(packed);
}
Text spread(Surroundings& around, std::string_view text) {
    std::string& spread = around.draft();
    for (std::size_t at = 0; at < text.size(); at += characterAt(text, at).size())
        spread.append(at == 0 ? "" : " ").append(characterAt(text, at));
    return around.keep(spread);
}
Text substitute(Surroundings& around, std::string_view text, std::string_view pairs) {
    const auto replacement = [pairs](std::string_view character) {
        for (std::size_t at = 0; at < pairs.size();) {
            // A last character without a partner gets an empty one and replaces nothing. The first
            // matching pair wins, and replacements are not replaced again: "ab" with the pairs
            // "abba" gives "ba".
            const std::string_view from = characterAt(pairs, at), to = characterAt(pairs, at + from.size());
            if (from == character && !to.empty()) return to;
            at += from.size() + to.size();
        }
        return character;
    };
    std::string& changed = around.draft();
    for (std::size_t at = 0; at < text.size(); at += characterAt(text, at).size())
        changed += replacement(characterAt(text, at));
    return around.keep(changed);
}

Text numberToString(Surroundings& around, double value) {
    return around.keep(numberText(value));
}
Number stringToNumber(std::string_view text) {
    Status status{};
    // Uses the default separators, so those set for sources by SetNumberSeparators don't change
    // what an expression gives.
    const double value = ParseSourceNumber(text, 0, status, NumberSeparators{});
    if (status == Status::Ok) return value;
    return status == Status::Null ? Missing : Wrong;
}

}  // namespace meaning
}  // namespace calc
