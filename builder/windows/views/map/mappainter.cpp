/*
 * Paints the headings and level boxes of the dimension map within a clip rectangle, in the
 * layout's own coordinates: headings lie above y = 0, levels from 0 down. For a spot, labelOf
 * gathers text, font, tick and icons, roomOf works out where they begin, and groundOf picks the
 * background; paintLabel then draws them from left to right. isCut and tickOf go through the same
 * labelOf and roomOf, so their answers agree with what is painted. Contents and layout are held by
 * reference, must outlive the painter and have to match, since boxes refer to levels by index.
 */
#include "builder/windows/views/map/mappainter.h"

#include <QIcon>
#include <QPainter>
#include <QStyleOption>

#include "desktop/drawing.h"
#include "desktop/icons/icon.h"
#include "desktop/palette.h"
#include "desktop/text.h"

namespace windows {

using desktop::Tone;
using desktop::tone;

constexpr int IconSize = 16, IconGap = 5, Edge = 2;

// Both attributes are set either way, so a bold or italic base font doesn't show through in the
// other kinds.
QFont MapPainter::fontOf(const QFont& font, MapMeasures::Text text) {
    QFont made = font;
    made.setBold(text == MapMeasures::Text::Heading);
    made.setItalic(text == MapMeasures::Text::Italic);
    return made;
}

// fonts_ is indexed with the value of MapMeasures::Text, so its order has to follow that enum.
MapPainter::MapPainter(const MapContents& contents, const MapLayout& layout, const QPalette& palette, const QFont& font)
    : contents_(contents),
      layout_(layout),
      palette_(palette),
      fonts_{fontOf(font, MapMeasures::Text::Heading), fontOf(font, MapMeasures::Text::Level),
             fontOf(font, MapMeasures::Text::Italic)} {}

MapPainter::Label MapPainter::labelOf(MapSpot spot) const {
    const MapColumn& column = contents_.columns[spot.column];
    Label label;
    const auto addIcon = [&label](bool shown, const char* icon) {
        if (shown) label.icons.push_back(icon);
    };
    // A negative box means the column's heading.
    if (spot.box < 0) {
        label.font = MapMeasures::Text::Heading;
        label.text = desktop::qt(column.name + column.suffix);
        label.tick = column.tick;
        addIcon(column.time, "view-calendar");
        addIcon(column.locked, "object-locked");
        return label;
    }
    const MapBox& box = layout_.columns[spot.column].boxes[spot.box];
    // A box without a level keeps the empty label: no text, tick or icon.
    if (box.level < 0) return label;
    const MapLevel& level = column.levels[box.level];
    label.text = desktop::qt(level.name + level.suffix);
    label.tick = level.tick;
    label.quiet = level.grayed;
    if (level.italic) label.font = MapMeasures::Text::Italic;
    addIcon(level.locked, "object-locked");
    addIcon(level.manual, "document-edit");
    return label;
}

// Box, icons and text stand in the middle together; what has no room is cut at its end.
MapPainter::Room MapPainter::roomOf(const QRect& place, const Label& label, const QFontMetrics& metrics) {
    const auto signs = static_cast<int>(label.icons.size()) + (label.tick != MapTick::None);
    const int text = std::max(0, place.width() - 2 * Edge - signs * (IconSize + IconGap));
    const int wanted = metrics.size(0, label.text).width();
    // A box 100 wide with one icon leaves 100 - 4 - 21 = 75 for the text. With text of 35 the
    // group begins (75 - 35) / 2 = 20 behind the edge, at left + 22; with text that is too wide,
    // at left + 2.
    return {place.left() + Edge + std::max(0, (text - wanted) / 2), text, wanted};
}

bool MapPainter::isCut(MapSpot spot) const {
    const Label label = labelOf(spot);
    const Room room = roomOf(rectOf(layout_, spot), label, QFontMetrics(fonts_[static_cast<int>(label.font)]));
    return room.wanted > room.text;
}

static QRect signAt(int x, const QRect& place) {
    // The centre of an even height is rounded down, which the + 1 makes up for: in a place 20 high
    // from 0 the centre is 9 and the sign covers 2 to 17.
    return {x, place.center().y() - IconSize / 2 + 1, IconSize, IconSize};
}

QRect MapPainter::tickOf(MapSpot spot) const {
    if (!spot) return {};
    const Label label = labelOf(spot);
    if (label.tick == MapTick::None) return {};
    const QRect place = rectOf(layout_, spot);
    return signAt(roomOf(place, label, QFontMetrics(fonts_[static_cast<int>(label.font)])).begin, place);
}

static void paintTick(QPainter& painter, const QRect& place, MapTick tick, bool enabled, const QPalette& palette) {
    QStyleOption option;
    option.palette = palette;
    option.rect = place;
    if (enabled) option.state |= QStyle::State_Enabled;
    if (tick == MapTick::On) option.state |= QStyle::State_On;
    if (tick == MapTick::Some) option.state |= QStyle::State_NoChange;
    desktop::drawChoice(option, painter, false);
}

void MapPainter::paintLabel(QPainter& painter, const QRect& place, const Label& label, const QColor& ground) const {
    painter.setFont(fonts_[static_cast<int>(label.font)]);
    const QFontMetrics metrics = painter.fontMetrics();
    const auto [begin, textRoom, wanted] = roomOf(place, label, metrics);
    int x = begin;
    if (label.tick != MapTick::None) {
        paintTick(painter, signAt(x, place), label.tick, !label.quiet, palette_);
        x += IconSize + IconGap;
    }
    for (const char* icon : label.icons) {
        desktop::icon(icon).paint(&painter, signAt(x, place));
        x += IconSize + IconGap;
    }
    // On a colour of its own whichever of black and white reads better.
    QColor ink = palette_.color(QPalette::Text);
    // A valid ground means a colour of its own, which outranks the quiet tone. Yellow has a
    // brightness of 0.886 and gets black ink, pure blue has 0.114 and gets white.
    constexpr double Readable = 0.5;
    if (ground.isValid())
        ink =
            0.299 * ground.redF() + 0.587 * ground.greenF() + 0.114 * ground.blueF() > Readable ? Qt::black : Qt::white;
    else if (label.quiet)
        ink = tone(palette_, Tone::Quiet);
    painter.setPen(ink);
    const QRect text(x, place.top(), place.right() - Edge - x + 1, place.height());
    // TextSingleLine would run the two lines of a heading with counts together. Text that is too
    // wide is aligned left here, so that its start stays in view.
    if (label.text.contains(u'\n')) {
        painter.drawText(text, (wanted > textRoom ? Qt::AlignLeft : Qt::AlignHCenter) | Qt::AlignVCenter, label.text);
        return;
    }
    const QString shown =
        wanted > text.width() ? metrics.elidedText(label.text, Qt::ElideRight, text.width()) : label.text;
    painter.drawText(text, Qt::AlignLeft | Qt::AlignVCenter | Qt::TextSingleLine, shown);
}

// An own colour of 0 means none. On the selected spot an own colour is mixed with the highlight,
// so that the mark can still be told; without one the selection's tone takes the whole ground.
QColor MapPainter::groundOf(MapSpot spot, QRgb own, const QColor& usual) const {
    const QColor ground = own ? QColor::fromRgb(own) : usual;
    if (!(spot == selected_)) return ground;
    const QColor tint = tone(palette_, focus_ ? Tone::Selected : Tone::Away);
    return own ? desktop::mixed(ground, palette_.color(QPalette::Highlight), 0.35) : tint;
}

void MapPainter::paintLevels(QPainter& painter, const QRect& clip) const {
    const QColor base = palette_.color(QPalette::Base), line = tone(palette_, Tone::ThinLine);
    for (int place = 0; place < static_cast<int>(layout_.columns.size()); ++place) {
        const MapLayout::Column& column = layout_.columns[place];
        const int right = column.left + column.width - 1;
        if (right < clip.left()) continue;
        // Relies on the columns lying in order from left to right.
        if (column.left > clip.right()) break;
        for (int box = 0; box < static_cast<int>(column.boxes.size()); ++box) {
            const MapBox& shown = column.boxes[box];
            if (!shown.place.intersects(clip)) continue;
            const QRgb own = shown.level < 0 ? 0 : contents_.columns[place].levels[shown.level].colour;
            const QColor ground = groundOf({place, box}, own, base);
            // The base colour itself isn't filled, so the surface has to show it already.
            if (ground != base) painter.fillRect(shown.place, ground);
            paintLabel(painter, shown.place, labelOf({place, box}), own ? ground : QColor());
            painter.fillRect(shown.place.left(), shown.place.bottom(), shown.place.width(), 1, line);
            // At the column's left edge no line is needed, as the column before ends with one.
            if (shown.place.left() > column.left)
                painter.fillRect(shown.place.left(), shown.place.top(), 1, shown.place.height(), line);
        }
        painter.fillRect(right, clip.top(), 1, clip.height(), line);
    }
}

void MapPainter::paintHeadings(QPainter& painter, const QRect& clip) const {
    const QColor usual = tone(palette_, Tone::Heading);
    painter.fillRect(clip.left(), -layout_.headings, clip.width(), layout_.headings, usual);
    for (int place = 0; place < static_cast<int>(layout_.columns.size()); ++place) {
        const QRect heading = layout_.heading(place);
        if (heading.right() < clip.left()) continue;
        if (heading.left() > clip.right()) break;
        const QRgb own = contents_.columns[place].colour;
        const QColor ground = groundOf({place, -1}, own, usual);
        if (ground != usual) painter.fillRect(heading, ground);
        paintLabel(painter, heading, labelOf({place, -1}), own ? ground : QColor());
        painter.fillRect(heading.right(), heading.top(), 1, heading.height(), tone(palette_, Tone::ThinLine));
    }
    // Comes last, since the strip filled above reaches down to y = -1 and would cover it.
    painter.fillRect(clip.left(), -1, clip.width(), 1, tone(palette_, Tone::StrongLine));
}

}  // namespace windows
