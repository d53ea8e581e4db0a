// The text of a report's title, header or footer, as a value: paragraphs of runs, each with one font, and pictures that
// stand at places of their own.
//
//     RichText title = fromMarkup("<P Align=Center>Sales, <Var>Date</Var></P>");      (markup.h)
//     title.paragraphs[0].runs.size()                                                 2
//
// A variable is a run of its own, whose text is its name with what belongs to it: "Date(yyyy)", "Dimension2". So
// nothing can cut it, and its value is never anything but text.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "client/formats/alignment.h"
#include "client/formats/font.h"
#include "client/texts/picture.h"

namespace texts {

// Of text that has no other: Arial, 10 points.
formats::Font usualFont();
inline constexpr int LeastPoints = 6, MostPoints = 127;

struct Run {
    std::string text;
    formats::Font font;
    bool isVariable = false, isRightToLeft = false;
    bool operator==(const Run&) const = default;
};

// Has one run at least: that of an empty one tells how high it is.
struct Paragraph {
    std::vector<Run> runs;
    formats::Align align = formats::Align::Left;
    bool operator==(const Paragraph&) const = default;
};

struct RichText {
    std::vector<Paragraph> paragraphs;
    std::vector<Picture> pictures;

    bool isEmpty() const { return paragraphs.empty() && pictures.empty(); }
    bool operator==(const RichText&) const = default;
};

// The one form of a text that all readers give: runs that look alike are joined, empty ones are gone, fonts have only
// what texts can keep, variables the names that users see, and a text without a character has no paragraphs.
RichText tidied(RichText text);

// Plain text, a variable as `written` gives it; paragraphs end with "\n" but for the last one.
template <class Written>
std::string plainText(const RichText& text, Written&& written) {
    std::string plain;
    for (const Paragraph& paragraph : text.paragraphs) {
        if (&paragraph != &text.paragraphs.front()) plain += '\n';
        for (const Run& run : paragraph.runs) plain += run.isVariable ? written(run.text) : run.text;
    }
    return plain;
}
// The other way round, in one font. Variables stand between two DEL characters.
RichText fromPlainText(std::string_view text, const formats::Font& font = usualFont());

inline constexpr char Mark = '\x7F';  // on both sides of a variable, where a text can't say it otherwise

}  // namespace texts
