/*
 * Shows dimensions as columns of boxes and turns mouse, focus and timer events into selection,
 * sizing, renaming and calls to the owner. Contents go through arrange(), which lays them out,
 * sets the scroll bars and asks for a repaint; contents_ and layout_ have to match, since spots
 * are indexes into both. The selection is kept as an item and looked up as a spot when needed, so
 * it survives new contents. Places on the map have y = 0 at the top of the levels, with the
 * headings at negative y, and onMap() and onViewport() convert between these and the viewport.
 */
#include "builder/windows/views/map/dimensionmap.h"

#include <unordered_map>

#include <QApplication>
#include <QHelpEvent>
#include <QPainter>
#include <QScrollBar>
#include <QToolTip>

#include "builder/windows/views/map/mappainter.h"
#include "desktop/dialogs/edits.h"
#include "desktop/drawing.h"
#include "desktop/guard.h"
#include "desktop/text.h"

namespace windows {
namespace {

// The grab width counts to both sides: a heading whose right edge is at 100 can be sized from 97
// to 103. The delay is in milliseconds.
constexpr int LeastWidth = 10, GrabWidth = 3, RenameDelay = 300;

}  // namespace

// Widths of texts, which take longest to find out, and of columns that the user has sized.
struct DimensionMap::Widths {
    // One table for each font, indexed by MapMeasures::Text. The widths hold only for the current
    // font, so changeEvent() empties the tables.
    std::unordered_map<std::string, int> texts[3];
    // By the dimension's id and not its place, so a column keeps its size when others are added or
    // moved. No entry: the user hasn't sized it.
    std::unordered_map<std::uint32_t, int> columns;
};

DimensionMap::DimensionMap(MapOwner& owner, QWidget* parent)
    : QAbstractScrollArea(parent), owner_(owner), widths_(std::make_unique<Widths>()) {
    setFrameShape(NoFrame);
    setFocusPolicy(Qt::StrongFocus);
    viewport()->setBackgroundRole(QPalette::Base);
    // Without tracking, moves would arrive only while a button is down, and the cursor couldn't
    // change over a column's edge.
    viewport()->setMouseTracking(true);
    viewport()->setAcceptDrops(true);
    // Gives even the empty map a layout that matches its contents.
    arrange();
}

// Defined here because Widths is incomplete in the header, and unique_ptr needs the whole type to
// delete it.
DimensionMap::~DimensionMap() = default;

// ---- Contents

void DimensionMap::setContents(MapContents contents) {
    // Equal contents cost no new layout and leave a drop outline where it is.
    if (contents == contents_) return;
    contents_ = std::move(contents);
    arrange();
    // Looks the item up in the new contents. Nothing more is needed if it is still there, or if
    // nothing was selected before.
    if (!selected_ || current()) return;
    // What was selected is gone: the next one takes its place.
    if (contents_.columns.empty()) last_ = {};
    if (last_) {
        // With the last of three columns gone, column 2 becomes 1. In the same way a box past the
        // end becomes the last one, and in a column without boxes it becomes -1, the heading.
        last_.column = std::min(last_.column, static_cast<int>(contents_.columns.size()) - 1);
        last_.box = std::min(last_.box, static_cast<int>(layout_.columns[last_.column].boxes.size()) - 1);
    }
    // Set directly and not by setSelected(), which would scroll to it; the scroll position is to
    // stay.
    selected_ = itemAt(contents_, layout_, last_);
    owner_.itemSelected();
}

void DimensionMap::arrange() {
    // In the order of MapMeasures::Text, whose values serve as indexes here and in the tables of
    // widths.
    const QFontMetrics metrics[] = {QFontMetrics(MapPainter::fontOf(font(), MapMeasures::Text::Heading)),
                                    QFontMetrics(font()),
                                    QFontMetrics(MapPainter::fontOf(font(), MapMeasures::Text::Italic))};
    const auto width = [&](const std::string& text, MapMeasures::Text font) {
        const auto kind = static_cast<std::size_t>(font);
        // A text is measured only when it is new to the table; otherwise the width found earlier
        // is used.
        const auto [known, added] = widths_->texts[kind].try_emplace(text);
        if (added) known->second = metrics[kind].horizontalAdvance(desktop::qt(text));
        return known->second;
    };
    const auto columnWidth = [&](std::uint32_t dimension) {
        const auto found = widths_->columns.find(dimension);
        // 0 tells the layout that the user has set no width.
        return found == widths_->columns.end() ? 0 : found->second;
    };
    layout_ = layOut(contents_, {.line = metrics[1].height(), .width = width, .columnWidth = columnWidth});
    // An outline belongs to the old layout and would now lie in the wrong place.
    setOutline({});
    setBars();
    viewport()->update();
}

void DimensionMap::setBars() {
    // Only the room below the headings scrolls. With a viewport 300 high, headings of 40 and
    // levels of 500, the room is 260 and the bar goes from 0 to 240.
    const int room = viewport()->height() - layout_.headings;
    verticalScrollBar()->setRange(0, std::max(0, layout_.height - room));
    verticalScrollBar()->setPageStep(std::max(1, room));
    verticalScrollBar()->setSingleStep(layout_.row);
    horizontalScrollBar()->setRange(0, std::max(0, layout_.width - viewport()->width()));
    horizontalScrollBar()->setPageStep(viewport()->width());
    horizontalScrollBar()->setSingleStep(2 * layout_.row);
}

void DimensionMap::resizeEvent(QResizeEvent*) {
    setBars();
}

void DimensionMap::changeEvent(QEvent* event) {
    QAbstractScrollArea::changeEvent(event);
    if (event->type() != QEvent::FontChange) return;
    // Only widths of texts depend on the font; columns sized by the user keep theirs.
    for (auto& texts : widths_->texts) texts.clear();
    arrange();
}

// ---- Places: headings don't scroll down with the levels.

QPoint DimensionMap::onMap(QPoint at) const {
    // With headings of 40 and levels scrolled by 100, y = 10 becomes -30, in the headings, and y =
    // 50 becomes 110.
    const int y = at.y() - layout_.headings;
    return {at.x() + horizontalScrollBar()->value(), y < 0 ? y : y + verticalScrollBar()->value()};
}

QRect DimensionMap::onViewport(const QRect& place) const {
    // The way back: a place with a negative top is a heading and ignores the vertical bar, so -30
    // becomes 10, while 110 becomes 110 + 40 - 100 = 50.
    const int down = place.top() < 0 ? 0 : verticalScrollBar()->value();
    return place.translated(-horizontalScrollBar()->value(), layout_.headings - down);
}

QRect DimensionMap::placeOf(const MapItem& item) const {
    const MapSpot spot = spotOf(contents_, layout_, item);
    return spot ? onViewport(rectOf(layout_, spot)) : QRect();
}

MapSpot DimensionMap::spotAt(QPoint where) const {
    const MapPlace place = placeAt(layout_, onMap(where));
    return place.zone == MapPlace::Space ? MapSpot() : MapSpot{place.column, place.box};
}

void DimensionMap::scrollContentsBy(int, int) {
    // Painting and finding places read the bars themselves, so a repaint is enough. Moving the
    // pixels instead would carry the headings along with the levels.
    viewport()->update();
}

// The smallest step that brings it into sight.
void DimensionMap::show(MapSpot spot) {
    const QRect place = rectOf(layout_, spot);
    const auto reveal = [](QScrollBar& bar, int first, int last) {
        // A place from 250 to 299 in a page of 200 moves the bar from 0 to 100. The start is
        // checked last, so of a place larger than the page the beginning is seen.
        if (last >= bar.value() + bar.pageStep()) bar.setValue(last + 1 - bar.pageStep());
        if (first < bar.value()) bar.setValue(first);
    };
    reveal(*horizontalScrollBar(), place.left(), place.right());
    // Headings are always in sight vertically, so selecting one doesn't move the levels.
    if (spot.box >= 0) reveal(*verticalScrollBar(), place.top(), place.bottom());
}

// ---- Painting

void DimensionMap::paintEvent(QPaintEvent* event) {
    QPainter painter(viewport());
    MapPainter map(contents_, layout_, palette(), font());
    map.setSelected(current(), hasFocus());
    const int across = horizontalScrollBar()->value(), down = verticalScrollBar()->value();
    const QRect levels = event->rect().intersected(viewport()->rect().adjusted(0, layout_.headings, 0, 0));
    if (!levels.isEmpty()) {
        // Levels that are partly scrolled away would otherwise be painted over the headings.
        painter.setClipRect(levels);
        painter.translate(-across, layout_.headings - down);
        // The painter now works in places on the map, so the area to paint has to be moved the
        // opposite way.
        map.paintLevels(painter, levels.translated(across, down - layout_.headings));
        painter.resetTransform();
        painter.setClipping(false);
    }
    if (event->rect().top() < layout_.headings) {
        painter.translate(-across, layout_.headings);
        map.paintHeadings(painter, event->rect().translated(across, -layout_.headings));
        painter.resetTransform();
    }
    // Comes last to lie on top, and after the transform is reset, since onViewport() already
    // allows for scrolling.
    if (!outline_) return;
    constexpr int Width = 3;
    const QColor colour = palette().color(QPalette::Highlight);
    if (outline_->bar)
        painter.fillRect(onViewport(outline_->place), colour);
    else
        desktop::drawFrame(painter, onViewport(outline_->place), colour, Width);
}

// ---- Selection

bool DimensionMap::setSelected(MapSpot spot) {
    const MapItem item = itemAt(contents_, layout_, spot);
    // Kept even if the item is the same, because its place may have changed; setContents() starts
    // from here when the item is gone.
    last_ = spot;
    if (spot) show(spot);
    if (item == selected_) return false;
    selected_ = item;
    viewport()->update();
    // Told last, so that an owner that asks for the selection gets the new one.
    owner_.itemSelected();
    return true;
}

bool DimensionMap::select(const MapItem& item) {
    const MapSpot spot = spotOf(contents_, layout_, item);
    // An empty item clears the selection and counts as success; an unknown one leaves the
    // selection alone.
    if (item && !spot) return false;
    setSelected(spot);
    return true;
}

void DimensionMap::focusInEvent(QFocusEvent* event) {
    QAbstractScrollArea::focusInEvent(event);
    // A selected item is painted differently with and without focus.
    viewport()->update();
}
void DimensionMap::focusOutEvent(QFocusEvent* event) {
    QAbstractScrollArea::focusOutEvent(event);
    viewport()->update();
}

// ---- Names

void DimensionMap::beginRename() {
    // The timer would go on firing; stopping it here makes it run once, and also drops a pending
    // rename when this is called directly.
    rename_.stop();
    // A copy, since the selection can change while the name is being edited.
    const MapItem item = selected_;
    const MapSpot spot = current();
    if (!spot || !owner_.canRename(item)) return;
    const MapColumn& column = contents_.columns[spot.column];
    std::string name = column.name;
    // Boxes and levels are numbered separately, so the box has to say which level it shows.
    if (spot.box >= 0) name = column.levels[layout_.columns[spot.column].boxes[spot.box].level].name;
    // Before placeOf() below, as scrolling would move the item away from under the edit.
    show(spot);
    auto* edit = new desktop::InPlaceEdit(name, placeOf(item), viewport());
    connect(edit, &desktop::InPlaceEdit::entered, this, desktop::guard([this, item, name](const std::string& text) {
                if (text != name) owner_.rename(item, text);
            }));
}

void DimensionMap::timerEvent(QTimerEvent* event) {
    if (event->timerId() == rename_.timerId()) beginRename();
    if (event->timerId() == scroll_.timerId()) scrollNearEdge(scrolling_);
}

// ---- The mouse

int DimensionMap::edgeAt(QPoint where) const {
    // Columns are sized by their headings only, not along the levels.
    if (where.y() >= layout_.headings) return -1;
    const int x = onMap(where).x();
    for (int column = 0; column < static_cast<int>(layout_.columns.size()); ++column)
        if (std::abs(x - layout_.heading(column).right()) <= GrabWidth) return column;
    return -1;
}

void DimensionMap::sizeTo(int x) {
    // x is a place on the map. With the left edge at 100, x = 104 gives a width of 10 and not 4.
    widths_->columns[contents_.columns[sized_].id] = std::max(LeastWidth, x - layout_.columns[sized_].left);
    arrange();
}

void DimensionMap::endSizing(bool keep) {
    // sizeTo() takes the right edge, so the old width is added to the left one.
    if (sized_ >= 0 && !keep) sizeTo(layout_.columns[sized_].left + widthBefore_);
    sized_ = -1;
}

void DimensionMap::mousePressEvent(QMouseEvent* event) {
    const QPoint where = event->position().toPoint();
    // A press of any button drops the rename that an earlier click has started.
    rename_.stop();
    pressed_ = where;
    pressedOnSelected_ = pressedOnItem_ = false;
    if (sized_ >= 0) return endSizing(false);  // another button
    // Edges go before items, so a press near one sizes the column and leaves the selection alone.
    if (event->button() == Qt::LeftButton && (sized_ = edgeAt(where)) >= 0) {
        widthBefore_ = layout_.columns[sized_].width;
        return;
    }
    MapSpot spot = spotAt(where);
    // The menu of the free room in a column is that of its dimension.
    const MapPlace place = placeAt(layout_, onMap(where));
    if (!spot && event->button() == Qt::RightButton && place.column >= 0) spot = {place.column, -1};
    if (!spot) return;
    if (event->button() == Qt::LeftButton && tick(spot, where)) return;
    // Compared before setSelected() below, after which it would be true for any item.
    const bool same = spot == current();
    if (same && event->modifiers() & Qt::ControlModifier) {
        setSelected({});
        return;
    }
    setSelected(spot);
    pressedOnItem_ = event->button() == Qt::LeftButton;
    // Only a click on what was already selected may rename; the first click just selects.
    pressedOnSelected_ = pressedOnItem_ && same;
}

// What is ticked isn't selected. False: its box isn't there.
bool DimensionMap::tick(MapSpot spot, QPoint where) {
    const QRect box = MapPainter(contents_, layout_, palette(), font()).tickOf(spot);
    if (box.isEmpty() || !onViewport(box).contains(where)) return false;
    owner_.ticked(itemAt(contents_, layout_, spot));
    return true;
}

void DimensionMap::mouseMoveEvent(QMouseEvent* event) {
    const QPoint where = event->position().toPoint();
    if (sized_ >= 0) return sizeTo(onMap(where).x());
    if (!(event->buttons() & Qt::LeftButton)) {
        viewport()->setCursor(edgeAt(where) >= 0 ? Qt::SplitHCursor : Qt::ArrowCursor);
        return;
    }
    // A hand that shakes a little during a click doesn't start a drag.
    if (pressedOnItem_ && (where - pressed_).manhattanLength() >= QApplication::startDragDistance()) startDrag();
}

void DimensionMap::mouseReleaseEvent(QMouseEvent*) {
    // The wait leaves time for a second click, whose double click stops the timer and activates
    // the item instead.
    if (pressedOnSelected_ && renameByClick_) rename_.start(RenameDelay, this);
    // Cleared at each release, so the one that ends a double click doesn't start the timer again.
    pressedOnItem_ = pressedOnSelected_ = false;
    endSizing(true);
}

void DimensionMap::mouseDoubleClickEvent(QMouseEvent* event) {
    rename_.stop();
    const QPoint where = event->position().toPoint();
    if (const int column = edgeAt(where); column >= 0) {  // as wide as it needs
        // Without an entry the layout chooses the width again.
        widths_->columns.erase(contents_.columns[column].id);
        return arrange();
    }
    const MapSpot spot = spotAt(where);
    // The second of two quick clicks arrives here and not as a press, so the box has to be asked
    // again for it to count.
    if (event->button() == Qt::LeftButton && spot && !tick(spot, where)) owner_.activated(selected_);
}

void DimensionMap::contextMenuEvent(QContextMenuEvent* event) {
    const bool byKey = event->reason() == QContextMenuEvent::Keyboard;
    // A menu opened by key belongs to the selected item, wherever the mouse is.
    const QPoint where = byKey ? placeOf(selected_).center() : event->pos();
    owner_.menuWanted(viewport()->mapToGlobal(where), placeAt(layout_, onMap(where)));
}

bool DimensionMap::viewportEvent(QEvent* event) {
    if (event->type() != QEvent::ToolTip) return QAbstractScrollArea::viewportEvent(event);
    const auto* help = static_cast<QHelpEvent*>(event);
    const MapSpot spot = spotAt(help->pos());
    std::string tip;
    const QRect place = onViewport(rectOf(layout_, spot));
    if (spot) {
        const bool cut = MapPainter(contents_, layout_, palette(), font()).isCut(spot);
        // An item that is partly out of sight counts as cut, even if its own text fits.
        tip = owner_.tip(itemAt(contents_, layout_, spot), cut || !viewport()->rect().contains(place));
    }
    if (tip.empty())
        QToolTip::hideText();
    else
        QToolTip::showText(help->globalPos(), desktop::qt(tip), viewport(), place);
    return true;
}

}  // namespace windows
