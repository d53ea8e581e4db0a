/*
 * Brings texts into their one form and makes them from plain text. tidied first cleans each
 * paragraph by itself and then drops them all if none has a character. fromPlainText only splits
 * at line ends and marks and leaves the rest to tidied. Each paragraph that is left has at least
 * one run, on which callers count.
 */
#include "client/texts/richtext.h"

#include <algorithm>
#include <utility>

#include "client/texts/variables.h"
#include "platform/text/text.h"

namespace texts {

namespace {

using formats::Font;

// Texts keep neither character sets nor widths, and know two weights.
Font kept(const Font& font) {
    Font kept = font;
    kept.characterSet = 0;
    kept.width = 0;
    kept.weight = font.weight > (Font::Normal + Font::Bold) / 2 ? Font::Bold : Font::Normal;
    kept.setPoints(std::clamp(font.points(), 1, MostPoints));
    if (kept.face.empty()) kept.face = usualFont().face;
    return kept;
}

bool isControl(char character) {
    // The cast keeps bytes of UTF-8 letters, which can be negative as char, from counting as
    // controls. Marks go because a stray one would be taken for the edge of a variable once the
    // text is written with marks.
    return (static_cast<unsigned char>(character) < ' ' && character != '\t') || character == Mark;
}

// Variables never join, or two runs "Date" in a row would become one named "DateDate".
bool looksLike(const Run& a, const Run& b) {
    return a.font == b.font && a.isRightToLeft == b.isRightToLeft && !a.isVariable && !b.isVariable;
}

Paragraph tidied(Paragraph paragraph) {
    Paragraph whole{.runs = {}, .align = paragraph.align};
    if (whole.align == formats::Align::Default) whole.align = formats::Align::Left;
    for (Run& run : paragraph.runs) {
        std::erase_if(run.text, isControl);
        if (run.isVariable) run.text = shownName(platform::trim(run.text));
        // Done before empty runs are passed over, since the first of them may become the
        // paragraph's only run below.
        run.font = kept(run.font);
        if (run.text.empty()) continue;
        if (!whole.runs.empty() && looksLike(whole.runs.back(), run))
            whole.runs.back().text += run.text;
        else
            whole.runs.push_back(std::move(run));
    }
    if (whole.runs.empty()) {
        Run empty = paragraph.runs.empty() ? Run{.text = {}, .font = usualFont()} : std::move(paragraph.runs.front());
        empty.isVariable = false;
        whole.runs.push_back(std::move(empty));
    }
    return whole;
}

}  // namespace

Font usualFont() {
    constexpr int Points = 10;
    Font font;
    font.setPoints(Points);
    return font;
}

RichText tidied(RichText text) {
    bool hasText = false;
    for (Paragraph& paragraph : text.paragraphs) {
        paragraph = tidied(std::move(paragraph));
        // Looking at the first run is enough, as it is empty only in a paragraph without text.
        hasText = hasText || !paragraph.runs.front().text.empty();
    }
    if (!hasText) text.paragraphs.clear();
    return text;
}

RichText fromPlainText(std::string_view text, const Font& font) {
    RichText whole{.paragraphs = {{}}, .pictures = {}};
    constexpr std::string_view signs = "\n\x7F";
    while (!text.empty()) {
        std::size_t end = std::min(text.find_first_of(signs), text.size());
        const auto add = [&](std::string_view part, bool isVariable) {
            whole.paragraphs.back().runs.push_back({.text = std::string(part), .font = font, .isVariable = isVariable});
        };
        // Empty pieces are added, too, so an empty line between others keeps the given font.
        add(text.substr(0, end), false);
        text.remove_prefix(end);
        if (text.empty()) break;
        if (text.front() == '\n') whole.paragraphs.emplace_back();
        // A mark that no other one follows in its line is none.
        end = text.front() == Mark ? text.find_first_of(signs, 1) : text.npos;
        const bool isVariable = end != text.npos && text[end] == Mark;
        if (isVariable) add(text.substr(1, end - 1), true);
        // In "a", mark, "b", line end, the next sign behind the mark is the line end, so only the
        // mark is dropped and "b" is read as text.
        text.remove_prefix(isVariable ? end + 1 : 1);
    }
    return tidied(std::move(whole));
}

}  // namespace texts
