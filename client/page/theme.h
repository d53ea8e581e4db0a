// The colours of a report. Whoever draws names what a colour is for; the theme knows which one that is on this desktop,
// light or dark, or on paper.
//
// Colours that somebody chose stay as they are, with two exceptions, so that reports can be read on a dark desktop: the
// usual black on white is text on ground, and other text is lightened just so far that it stands out from its ground.
#pragma once

#include <array>
#include <cstdint>
#include <variant>

#include <QColor>

#include "client/formats/color.h"
#include "client/formats/pattern.h"

class QPalette;

namespace page {

enum class Tone : std::uint8_t {
    Ground,      // of all that shows figures
    Text,        //
    Heading,     // ground of headings and totals
    ThinLine,    // between cells
    StrongLine,  // where an outer group ends, and along the headings
    Selection,   // lies over a ground, as a glass does
    Mark,        // round the current cell, and where a drag lands
    Quiet,       // text of second rank: scales and their titles
    Count,
};

// A colour of a chart's figures, which must stand out from any ground: on a dark desktop those of the usual palette
// have a twin, and others are lightened just so far.
struct FigureColor {
    formats::Color color = 0;
    int shade = 0;    // percent towards white, below 0 towards black: for the faces that depth adds
    int cover = 100;  // percent of what lies behind
    bool operator==(const FigureColor&) const = default;
};

// What a colour is for, or one that somebody chose.
using Ink = std::variant<Tone, formats::Color, FigureColor>;

class Theme {
  public:
    // As the desktop has them.
    explicit Theme(const QPalette& palette);
    static Theme paper();

    QColor color(Tone tone) const { return tones_[static_cast<std::size_t>(tone)]; }
    QColor color(Ink ink) const;  // of fills and lines
    // Of a pattern's dots and what lies between them. Both stay as they were chosen, so that they go together.
    QColor color(const formats::Pattern& pattern, formats::Color part) const;
    QColor text(Ink ink, const QColor& ground) const;  // of text on a ground
    // Black or white, whichever is read better on a ground.
    static QColor textOn(const QColor& ground);
    bool isDark() const { return color(Tone::Ground).lightness() < 128; }

  private:
    QColor figure(const FigureColor& figure) const;

    std::array<QColor, static_cast<std::size_t>(Tone::Count)> tones_;
};

// How far two colours stand apart, from 1 to 21.
double contrast(const QColor& a, const QColor& b);

}  // namespace page
