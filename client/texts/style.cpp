/*
 * Turns a font into a list of style entries and applies such a list to a font. Reading cuts the
 * list at semicolons and each entry at its colon, both with a helper that respects quotes, and
 * then changes the one property that the name stands for. Properties that the list doesn't name
 * keep their values, so styles can be applied one upon the other.
 */
#include "client/texts/style.h"

#include <array>
#include <charconv>
#include <cmath>
#include <cstdio>

#include "client/support/texts/tagreader.h"
#include "platform/text/text.h"

namespace texts {

namespace {

using formats::Font;
using formats::TextLines;
using platform::equalIgnoringCase;

struct LineWords {
    TextLines lines;
    std::string_view words;
};
// There is no entry for a font without lines: the search in styleOf then finds nothing and leaves
// the words empty.
constexpr LineWords lineWords[] = {
    {TextLines::Over, "overline"},
    {TextLines::Under, "underline"},
    {TextLines::DoubleUnder, "underline double"},
    {TextLines::OverAndUnder, "overline underline"},
    {TextLines::OverAndDoubleUnder, "overline underline double"},
};

std::string quoted(std::string_view face) {
    std::string text = "'";
    for (const char letter : face) {
        if (letter == '\'' || letter == '\\') text += '\\';
        text += letter;
    }
    return text + '\'';
}

// The next part of a style up to `end`, which is lost; signs in quotes count for nothing.
std::string_view take(std::string_view& style, char end) {
    char quote = '\0';
    std::size_t at = 0;
    // A sign behind a backslash is skipped, so an escaped quote doesn't close the face it stands
    // in.
    for (; at < style.size() && (quote != '\0' || style[at] != end); ++at) {
        if (style[at] == '\\')
            ++at;
        else if (style[at] == quote)
            quote = '\0';
        else if (quote == '\0' && (style[at] == '\'' || style[at] == '"'))
            quote = style[at];
    }
    // A backslash as the last sign has moved the position one past the end.
    at = std::min(at, style.size());
    const std::string_view part = style.substr(0, at);
    // At least one sign goes from a style that isn't empty, so loops that call this until nothing
    // is left come to an end.
    style.remove_prefix(std::min(at + 1, style.size()));
    return platform::trim(part);
}

// The first face of a list.
std::string faceOf(std::string_view value) {
    value = take(value, ',');
    const bool isQuoted = value.starts_with('\'') || value.starts_with('"');
    if (!isQuoted) return std::string(value);
    std::string face;
    // Ends at the same kind of quote that opened the face: 'O\'Hara' gives O'Hara.
    for (std::size_t i = 1; i < value.size() && value[i] != value.front(); ++i) {
        if (value[i] == '\\' && i + 1 < value.size()) ++i;
        face += value[i];
    }
    return face;
}

int pointsOf(std::string_view value) {
    double size = 0;
    const auto [end, error] = std::from_chars(value.data(), value.data() + value.size(), size);
    // Written as a negation so that "nan", which from_chars accepts, is refused too. Zero tells
    // the caller to keep the size it has.
    if (error != std::errc() || !(size >= 1 && size <= 1000)) return 0;
    // 16px gives 12 points; a number without px counts as points already.
    const bool isInDots = std::string_view(end, value.data() + value.size()) == "px";
    return static_cast<int>(std::lround(isInDots ? size * 3 / 4 : size));
}

void applyLines(std::string_view value, Font& font) {
    bool isOver = false, isUnder = false, isDouble = false;
    // The value replaces the lines as a whole, so "none" also ends a strike-out.
    font.strikeOut = false;
    while (!value.empty()) {
        const std::string_view word = take(value, ' ');
        isOver = isOver || equalIgnoringCase(word, "overline");
        isUnder = isUnder || equalIgnoringCase(word, "underline");
        isDouble = isDouble || equalIgnoringCase(word, "double");
        font.strikeOut = font.strikeOut || equalIgnoringCase(word, "line-through");
    }
    const TextLines under = isDouble ? TextLines::DoubleUnder : TextLines::Under;
    const TextLines both = isDouble ? TextLines::OverAndDoubleUnder : TextLines::OverAndUnder;
    font.lines = isOver && isUnder ? both : isOver ? TextLines::Over : isUnder ? under : TextLines::None;
}

void apply(std::string_view name, std::string_view value, Font& font) {
    const auto is = [name](std::string_view word) { return equalIgnoringCase(name, word); };
    if (is("font-family")) {
        if (std::string face = faceOf(value); !face.empty()) font.face = std::move(face);
    } else if (is("font-size")) {
        if (const int points = pointsOf(value); points > 0) font.setPoints(points);
    } else if (is("color")) {
        font.color = support::htmlColor(value);
    } else if (is("font-style")) {
        font.italic = equalIgnoringCase(value, "italic") || equalIgnoringCase(value, "oblique");
    } else if (is("font-weight")) {
        // The comparison is one of text, where "70" would lie between "600" and "900"; hence the
        // check of the length.
        const bool isHeavy = value >= "600" && value <= "900" && value.size() == 3;
        font.weight = isHeavy || platform::toLower(value).starts_with("bold") ? Font::Bold : Font::Normal;
    } else if (is("text-decoration")) {
        applyLines(value, font);
    }
}

}  // namespace

std::string styleOf(const Font& font) {
    std::string style = "font-family:" + quoted(font.face) + ";font-size:" + std::to_string(font.points()) + "pt";
    if (font.color != formats::Black) {
        // Room for the number sign, six digits and the closing null.
        std::array<char, 8> color{};
        std::snprintf(color.data(), color.size(), "#%02x%02x%02x", formats::redOf(font.color),
                      formats::greenOf(font.color), formats::blueOf(font.color));
        style += std::string(";color:") + color.data();
    }
    if (font.italic) style += ";font-style:italic";
    std::string lines;
    for (const LineWords& each : lineWords)
        if (each.lines == font.lines) lines = each.words;
    if (font.strikeOut) lines += lines.empty() ? "line-through" : " line-through";
    return lines.empty() ? style : style + ";text-decoration:" + lines;
}

void applyStyle(std::string_view style, Font& font) {
    while (!style.empty()) {
        // The face may hold semicolons and colons of its own; its quotes keep them from cutting
        // the entry.
        std::string_view entry = take(style, ';');
        const std::string_view name = take(entry, ':');
        apply(name, platform::trim(entry), font);
    }
}

}  // namespace texts
