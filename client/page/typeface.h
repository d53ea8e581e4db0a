// A report's font as Qt draws it on one device, and how large its texts are.
#pragma once

#include <array>
#include <cmath>
#include <optional>
#include <string_view>
#include <vector>

#include <QFont>
#include <QFontMetricsF>
#include <QRawFont>
#include <QString>

#include "client/formats/font.h"
#include "client/page/geometry.h"

class QPaintDevice;

namespace page {

class Typeface {
  public:
    // `factor`: coordinates for each dot of the font's size. On paper sizes needn't be whole.
    Typeface(const formats::Font& font, double factor, QPaintDevice& device, bool onPaper);

    const formats::Font& told() const { return told_; }
    const QFont& font() const { return font_; }
    const QRawFont& glyphs() const { return glyphs_; }
    int lineHeight() const { return lineHeight_; }
    double ascent() const { return ascent_; }

    double width(const QString& text) const {
        return forEachStretch(text, [](double, const QString&) {});
    }
    // The stretches between tabs, each with where it begins; answers where the last one ends.
    template <class Visitor>
    double forEachStretch(const QString& text, Visitor&& visit) const {
        double at = 0;
        for (int begin = 0;;) {
            const int tab = static_cast<int>(text.indexOf('\t', begin));
            const QString stretch = tab < 0 && begin == 0 ? text : text.mid(begin, tab < 0 ? -1 : tab - begin);
            visit(at, stretch);
            at += metrics_.horizontalAdvance(stretch);
            if (tab < 0) return at;
            at = (std::floor(at / tabStop_) + 1) * tabStop_;
            begin = tab + 1;
        }
    }
    // Of a text that needs no layout, as it has nothing but figures and signs: glyph and width of each character.
    struct Glyph {
        quint32 index = 0;
        double width = 0;
    };
    const Glyph* figure(char character) const;  // null: it needs a layout
    std::optional<double> widthOfFigures(std::string_view text) const;

    // Broken after blanks, or where the language allows it.
    std::vector<QString> lines(const QString& text, int width) const;

  private:
    formats::Font told_;
    QFont font_;
    QFontMetricsF metrics_;
    QRawFont glyphs_;
    int lineHeight_;
    double ascent_;
    double tabStop_;
    std::array<Glyph, 128> figures_{};
};

}  // namespace page
