/*
 * Splits the map into pages and prints it at its size on the screen. layOut works out the scale
 * and the list of pages from the printer's resolution; paint relies on both, so it has to come
 * after. Each page is drawn by MapPainter in the map's own pixels: the painter is scaled, then
 * shifted so that the page's first column and row land where they belong.
 */
#include "builder/windows/views/map/mapprint.h"

#include <algorithm>

#include <QPainter>

#include "desktop/palette.h"
#include "desktop/text.h"

namespace windows {

std::vector<MapPage> pagesOf(const MapLayout& layout, QSize page, int title) {
    std::vector<MapPage> pages;
    const int columns = static_cast<int>(layout.columns.size()), rows = std::max(1, layout.height / layout.row);
    for (int first = 0; first < columns;) {
        // Three columns of 300 on a page 700 wide: two fit, so end is 2, and the third is shown
        // cut as `last`. The next pages start with it again.
        int end = first, width = 0;
        while (end < columns && (width += layout.columns[end].width) <= page.width()) ++end;
        const int last = std::min(end, columns - 1);
        int room = page.height() - layout.headings - (pages.empty() ? title : 0);
        for (int row = 0; row < rows;) {
            const int fitting = std::max(1, room / layout.row), stop = std::min(rows, row + fitting);
            pages.push_back({first, last, row, stop});
            if (stop == rows) break;
            // Steps back one row for the overlap, but not when a single row fits, as the loop
            // would then stand still. With 10 rows of which 5 fit, the pages run from 0 to 5, 4 to
            // 9 and 8 to 10.
            row = fitting > 1 ? stop - 1 : stop;
            room = page.height();
        }
        // A column wider than the page leaves end at first; going on by at least one keeps the
        // loop moving.
        first = std::max(end, first + 1);
    }
    return pages;
}

// In pixels, since the whole map is scaled.
static QFont inPixels(QFont font) {
    // A point size would follow the printer's resolution and then be scaled once more.
    font.setPixelSize(QFontInfo(font).pixelSize());
    return font;
}

// Paper is dark on white, whatever the desktop is.
MapPrint::MapPrint(const MapContents& contents, const MapLayout& layout, const QFont& font, std::string title)
    : PrintJob(title),
      layout_(layout),
      font_(inPixels(font)),
      title_(std::move(title)),
      map_(contents, layout, desktop::lightColours(), font_) {}

int MapPrint::layOut(QPainter& painter, const QRect& area) {
    constexpr double ScreenDots = 96;  // of an inch
    scale_ = painter.device()->logicalDpiX() / ScreenDots;
    const QSize page(static_cast<int>(area.width() / scale_), static_cast<int>(area.height() / scale_));
    if (page.height() < layout_.headings + layout_.row) return 0;
    pages_ = pagesOf(layout_, page, 2 * layout_.row);
    return static_cast<int>(pages_.size());
}

void MapPrint::paint(QPainter& painter, const QRect& area, int number) {
    const MapPage& page = pages_[number - 1];
    painter.scale(scale_, scale_);
    QRect room(0, 0, static_cast<int>(area.width() / scale_), static_cast<int>(area.height() / scale_));
    if (number == 1) {
        painter.setFont(font_);
        painter.drawText(room, Qt::AlignHCenter | Qt::AlignTop | Qt::TextSingleLine, desktop::qt(title_));
        // Has to match the title's height that layOut passes to pagesOf.
        room.setTop(2 * layout_.row);
    }
    const int left = layout_.columns[page.firstColumn].left;
    const MapLayout::Column& last = layout_.columns[page.lastColumn];
    const int width = std::min(room.width(), last.left + last.width - left);
    int top = room.top();
    if (page.firstRow == 0) {
        top += layout_.headings;
        painter.setClipRect(QRect(0, room.top(), width, layout_.headings));
        painter.translate(-left, top);
        map_.paintHeadings(painter, QRect(left, -layout_.headings, width, layout_.headings));
        painter.translate(left, -top);
    }
    const int from = page.firstRow * layout_.row, height = (page.endRow - page.firstRow) * layout_.row;
    // Boxes that lie only partly on the page are painted whole, so the clip has to cut them.
    painter.setClipRect(QRect(0, top, width, height));
    painter.translate(-left, top - from);
    map_.paintLevels(painter, QRect(left, from, width, height));
}

}  // namespace windows
