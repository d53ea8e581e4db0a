// Drags from the dimension map and over it.
#include <QDropEvent>
#include <QMimeData>
#include <QScrollBar>

#include "builder/windows/views/map/dimensionmap.h"
#include "desktop/guard.h"
#include "desktop/lists/drag.h"

namespace windows {

// The marks of the press are cleared before anything can return, so they don't outlast a drag that
// never begins. Without data from the owner there is no drag.
void DimensionMap::startDrag() {
    pressedOnItem_ = pressedOnSelected_ = false;
    const MapSpot spot = current();
    if (!spot) return;
    auto data = owner_.drag(selected_);
    if (!data) return;
    const MapColumn& column = contents_.columns[spot.column];
    const bool heading = spot.box < 0;
    const int level = heading ? -1 : layout_.columns[spot.column].boxes[spot.box].level;
    desktop::startDrag(*viewport(), std::move(data), heading ? column.name : column.levels[level].name,
                       heading ? "dimension" : "level", Qt::MoveAction);
}

// Only the outline is painted again: the map may be large.
void DimensionMap::setOutline(const std::optional<MapOutline>& outline) {
    if (outline == outline_) return;
    // The old place is painted as well as the new one, or the last outline would stay behind.
    for (const auto& changed : {outline_, outline})
        if (changed) viewport()->update(onViewport(changed->place).adjusted(-1, -1, 1, 1));
    outline_ = outline;
}

// Judges only what is dragged; whether the place suits it is settled at each move.
void DimensionMap::dragEnterEvent(QDragEnterEvent* event) {
    event->setAccepted(owner_.dragged(*event->mimeData()).has_value());
}

// placeAt() expects coordinates of the map, where headings lie above 0, so the event's point goes
// through onMap() first.
std::optional<MapDrop> DimensionMap::dropAt(const QDropEvent& event) const {
    const auto dragged = owner_.dragged(*event.mimeData());
    if (!dragged) return {};
    return dropFor(contents_, placeAt(layout_, onMap(event.position().toPoint())), *dragged);
}

void DimensionMap::dragMoveEvent(QDragMoveEvent* event) {
    scrollNearEdge(event->position().toPoint());
    const auto drop = dropAt(*event);
    setOutline(drop ? std::optional(outlineOf(layout_, *drop)) : std::nullopt);
    event->setAccepted(drop.has_value());
}

void DimensionMap::dragLeaveEvent(QDragLeaveEvent*) {
    scroll_.stop();
    setOutline({});
}

// Carried out when the drag has ended, since it may ask.
void DimensionMap::dropEvent(QDropEvent* event) {
    scroll_.stop();
    setOutline({});
    const auto drop = dropAt(*event);
    event->setAccepted(drop.has_value());
    if (!drop) return;
    // Read now and copied into the queued call, as the event is gone when that runs. There is a
    // value here, since dropAt() gives a drop only for data that the owner can read.
    const Dragged dragged = *owner_.dragged(*event->mimeData());
    QMetaObject::invokeMethod(this, desktop::guard([this, drop, dragged] { owner_.drop(*drop, dragged); }),
                              Qt::QueuedConnection);
}

// Goes on for as long as the pointer rests there.
void DimensionMap::scrollNearEdge(QPoint where) {
    // In a viewport 400 wide, x = 15 scrolls left and x = 385 right, while 16 and 384 do neither.
    // Downwards the strip begins below the headings, and over them nothing scrolls up or down.
    constexpr int Edge = 16, Step = 10, Interval = 50;
    scrolling_ = where;
    const auto step = [](int at, int first, int last) {
        return at < first + Edge ? -Step : at > last - Edge ? Step : 0;
    };
    const int across = step(where.x(), 0, viewport()->width());
    const int down = where.y() < layout_.headings ? 0 : step(where.y(), layout_.headings, viewport()->height());
    const int x = horizontalScrollBar()->value(), y = verticalScrollBar()->value();
    // The first call near an edge only starts the timer; calls while it runs move the map.
    if (scroll_.isActive()) {
        horizontalScrollBar()->setValue(x + across);
        verticalScrollBar()->setValue(y + down);
    }
    if (!across && !down)
        scroll_.stop();
    else if (!scroll_.isActive())
        scroll_.start(Interval, this);
}

}  // namespace windows
