/*
 * Makes a Qt font from a report's font and measures texts with it. The constructor looks up glyphs
 * and widths of figures and signs once, so that widthOfFigures() can add up a number without a
 * layout. Texts with other characters get no answer there, and lines() breaks text by a full
 * QTextLayout.
 */
#include "client/page/typeface.h"

#include <algorithm>

#include <QPaintDevice>
#include <QTextLayout>

namespace page {

namespace {

// Each code must be below 128, as it is an index into figures_.
constexpr char Figures[] = "0123456789 .,:%+-()/#$";
constexpr int TabStop = 75;

QFont fontOf(const formats::Font& told, double factor, QPaintDevice& device, bool onPaper) {
    QFont font(QString::fromStdString(told.face));
    double pixels = std::abs(told.height) * factor;
    // A positive height is that of the whole line, so the font is measured at 100 pixels first: if
    // its line is 125 high there, a height of 20 needs 16 pixels.
    if (told.height > 0) {  // the room above the letters counts, too
        font.setPixelSize(100);
        pixels *= 100 / QFontMetricsF(font).height();
    }
    if (onPaper)
        font.setPointSizeF(std::max(pixels, 1.0) * 72 / device.logicalDpiY());
    else
        font.setPixelSize(std::max(1, static_cast<int>(std::lround(pixels))));
    font.setHintingPreference(onPaper ? QFont::PreferNoHinting : QFont::PreferDefaultHinting);
    font.setWeight(static_cast<QFont::Weight>(std::clamp(told.weight, 1, 1000)));
    font.setItalic(told.italic);
    font.setStrikeOut(told.strikeOut);
    return QFont(font, &device);
}

}  // namespace

// Members are set up in the order of their declaration: metrics_ and glyphs_ need font_, and
// lineHeight_ needs metrics_.
Typeface::Typeface(const formats::Font& told, double factor, QPaintDevice& device, bool onPaper)
    : told_(told),
      font_(fontOf(told, factor, device, onPaper)),
      metrics_(font_, &device),
      glyphs_(QRawFont::fromFont(font_)),
      lineHeight_(static_cast<int>(std::ceil(metrics_.ascent() + metrics_.descent()))),
      ascent_(metrics_.ascent()),
      tabStop_(TabStop * factor) {
    // figures_ stays empty then, and figure() answers null for each character.
    if (told.strikeOut || !glyphs_.isValid()) return;  // QPainter draws these
    const QVector<quint32> indexes = glyphs_.glyphIndexesForString(QString::fromLatin1(Figures));
    const QVector<QPointF> widths = glyphs_.advancesForGlyphIndexes(indexes, QRawFont::SeparateAdvances);
    for (int i = 0; i < indexes.size() && i < widths.size(); ++i)
        figures_[static_cast<unsigned char>(Figures[i])] = {indexes[i], widths[i].x()};
}

const Typeface::Glyph* Typeface::figure(char character) const {
    const auto code = static_cast<unsigned char>(character);
    // Glyph 0 stands for a character that the font lacks.
    return code < figures_.size() && figures_[code].index != 0 ? &figures_[code] : nullptr;
}

std::optional<double> Typeface::widthOfFigures(std::string_view text) const {
    double width = 0;
    for (const char character : text) {
        const Glyph* glyph = figure(character);
        if (glyph == nullptr) return std::nullopt;
        width += glyph->width;
    }
    return width;
}

std::vector<QString> Typeface::lines(const QString& text, int width) const {
    QString whole = text;
    // QTextLayout breaks at this separator, not at '\n'. One character replaces one, so positions
    // stay the same.
    whole.replace('\n', QChar::LineSeparator);
    QTextLayout layout(whole, font_);
    QTextOption option;
    option.setWrapMode(QTextOption::WrapAtWordBoundaryOrAnywhere);
    option.setTabStopDistance(tabStop_);
    layout.setTextOption(option);
    layout.beginLayout();
    std::vector<QString> lines;
    for (QTextLine line = layout.createLine(); line.isValid(); line = layout.createLine()) {
        line.setLineWidth(std::max(width, 1));
        // A line's length includes the blanks and the separator at its end, which are cut off
        // next.
        QString each = whole.mid(line.textStart(), line.textLength());
        while (!each.isEmpty() && each.back().isSpace()) each.chop(1);
        lines.push_back(std::move(each));
    }
    layout.endLayout();
    return lines;
}

}  // namespace page
