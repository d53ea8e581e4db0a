// Random texts as users could write them, in the form that readers give.
#pragma once

#include <random>
#include <string>

#include "client/texts/richtext.h"

namespace texts {

// The result depends on the generator alone, so a test with a fixed seed meets the same texts in
// each run.
inline RichText randomText(std::mt19937& random) {
    // Gives 0 to count - 1; the count must be above zero.
    const auto pick = [&](int count) { return static_cast<int>(random() % static_cast<unsigned>(count)); };
    const auto font = [&] {
        constexpr formats::TextLines lines[] = {formats::TextLines::None, formats::TextLines::Under,
                                                formats::TextLines::DoubleUnder};
        // The third face holds both quotes, a semicolon and a backslash, which would cut a style
        // entry if they weren't escaped.
        constexpr const char* faces[] = {"Arial", "Times New Roman", "O'Hara; \"Sans\\", "ＭＳ ゴシック"};
        formats::Font font = usualFont();
        font.face = faces[pick(4)];
        font.setPoints(LeastPoints + pick(MostPoints - LeastPoints + 1));
        font.weight = pick(2) != 0 ? formats::Font::Bold : formats::Font::Normal;
        font.italic = pick(2) != 0;
        font.strikeOut = pick(4) == 0;
        font.lines = lines[pick(3)];
        // Black is left out of a written style, so half of the fonts go each way.
        font.color = pick(2) != 0 ? formats::Black : static_cast<formats::Color>(pick(0x1000000));
        return font;
    };
    const auto words = [&] {
        // Mostly pieces that a reader could take for its own signs: tags, references, control
        // words, braces and the sign of variables.
        constexpr const char* parts[] = {" ",   "  ",     "\t",       "a",      "Sales", "<",       ">",
                                         "&",   "&nbsp;", "&amp;lt;", "</P>",   "\"",    "'",       "\\par",
                                         "{x}", "Größe",  "שלום",     "売上高", "😀",     "[QMVAR]", "]]>"};
        std::string text;
        // Counts down to zero inclusive, so there are one to five parts and the words are never
        // empty.
        for (int i = pick(5); i >= 0; --i) text += parts[pick(std::size(parts))];
        return text;
    };
    constexpr const char* variables[] = {"Date", "Date(yyyy 'of' <d>)", "Dimension2", "Current Row", "Nobody knows it"};
    RichText text;
    // No paragraph at all is possible too.
    for (int i = pick(4); i > 0; --i) {
        Paragraph& paragraph = text.paragraphs.emplace_back();
        paragraph.align = static_cast<formats::Align>(pick(3));
        for (int j = pick(5); j > 0; --j) {
            const bool isVariable = pick(3) == 0;
            paragraph.runs.push_back(
                {isVariable ? std::string(variables[pick(5)]) : words(), font(), isVariable, pick(5) == 0});
        }
    }
    // Readers give tidied texts, so only a tidied one can equal what comes back.
    return tidied(std::move(text));
}

}  // namespace texts
