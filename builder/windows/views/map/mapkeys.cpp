// The keys of the dimension map.
#include <algorithm>

#include <QKeyEvent>

#include "builder/windows/views/map/dimensionmap.h"

namespace windows {

// The same place of a neighbouring path or column. It goes round at the ends.
MapSpot DimensionMap::beside(MapSpot from, int step) const {
    // Adding the count keeps the remainder from being negative: from column 0 of 3, a step of -1
    // gives 2.
    const int count = static_cast<int>(layout_.columns.size());
    const int column = (from.column + step + count) % count;
    if (from.box < 0) return {column, -1};
    const auto tops = [this](int column) {
        std::vector<int> found;
        const std::vector<MapBox>& boxes = layout_.columns[column].boxes;
        for (int box = 0; box < static_cast<int>(boxes.size()); ++box)
            if (boxes[box].top) found.push_back(box);
        return found;
    };
    // Boxes at the top go through all tops of their column before they change to the next one.
    // With tops {0, 3}, a step right from 0 leads to 3, and one left gives -1 and so the last top
    // of the column before.
    if (layout_.columns[from.column].boxes[from.box].top) {
        const std::vector<int> here = tops(from.column), there = tops(column);
        const auto next = std::ranges::find(here, from.box) - here.begin() + step;
        if (next >= 0 && next < static_cast<std::ptrdiff_t>(here.size())) return {from.column, here[next]};
        if (!there.empty()) return {column, step < 0 ? there.back() : there.front()};
    }
    // Other boxes keep their number in the neighbouring column, or take its last box if it has
    // fewer. A column without boxes gives -1, its heading.
    return {column, std::min(from.box, static_cast<int>(layout_.columns[column].boxes.size()) - 1)};
}

void DimensionMap::keyPressEvent(QKeyEvent* event) {
    const bool control = event->modifiers() & Qt::ControlModifier;
    if (sized_ >= 0 && event->key() == Qt::Key_Escape) return endSizing(false);
    // Keys of the number pad carry a modifier of their own and are let through. With Shift or Alt
    // the key is ignored and so passed on.
    if (event->modifiers() & ~(Qt::ControlModifier | Qt::KeypadModifier) ||
        !useKey(event->key(), control, event->isAutoRepeat()))
        event->ignore();
}

MapSpot DimensionMap::above(MapSpot level) const {
    const std::vector<MapBox>& boxes = layout_.columns[level.column].boxes;
    // Where paths meet, several boxes have this one below them; the first in the layout is taken.
    // Only a box at the top has none above, and it leads to the heading.
    const auto found = std::ranges::find(boxes, level.box, &MapBox::below);
    return {level.column, boxes[level.box].top ? -1 : static_cast<int>(found - boxes.begin())};
}

// On the same path; from a heading, on the last one.
MapSpot DimensionMap::lowest(MapSpot from) const {
    const std::vector<MapBox>& boxes = layout_.columns[from.column].boxes;
    // In an empty column this begins at -1 and ends there, so the heading is the result.
    int box = from.box < 0 ? static_cast<int>(boxes.size()) - 1 : from.box;
    while (box >= 0 && boxes[box].below >= 0) box = boxes[box].below;
    return {from.column, box};
}

// A key while nothing is selected.
bool DimensionMap::enter(int key, bool control) {
    if (key == Qt::Key_Right && control && contents_.columns.empty()) return owner_.insertDimension(0), true;
    // The range takes in all four arrows, as Qt numbers them in the order Left, Up, Right, Down.
    const bool goesIn = key == Qt::Key_S || (!control && key >= Qt::Key_Left && key <= Qt::Key_Down);
    if (!goesIn || contents_.columns.empty()) return false;
    // The last selection may name a column that has gone since; then the first heading is chosen.
    const bool isThere = last_ && last_.column < static_cast<int>(contents_.columns.size());
    setSelected({isThere ? last_.column : 0, -1});
    return true;
}

// False: the key means nothing here. A key that is held goes from item to item, but inserts nothing.
bool DimensionMap::useKey(int key, bool control, bool held) {
    const MapSpot at = current();
    if (!at) return enter(key, control);
    const std::vector<MapBox>& boxes = layout_.columns[at.column].boxes;
    const bool heading = at.box < 0;
    const MapItem item = selected_;
    const auto go = [this](MapSpot to) { return setSelected(to), true; };
    // Above this level, or below all others.
    const auto insertLevel = [&](bool above) {
        // A held key still counts as used, so that it isn't passed on. An item with only a
        // dimension asks for a level below all others.
        if (!held) owner_.insertLevel(above ? item : MapItem{.dimension = item.dimension});
        return true;
    };
    const auto insertDimension = [&](int place) {
        if (!held) owner_.insertDimension(place);
        return true;
    };
    switch (key) {
        case Qt::Key_Return:
        case Qt::Key_Enter:
            return !control && (owner_.activated(item), true);
        case Qt::Key_Space:
            return owner_.ticked(item), true;
        case Qt::Key_F2:
            return beginRename(), true;
        case Qt::Key_I:
            return heading ? insertDimension(at.column + 1) : insertLevel(true);
        case Qt::Key_Up:
            // Up from a heading goes round to the bottom of the column.
            if (heading) return go(lowest(at));
            return control ? insertLevel(true) : go(above(at));
        case Qt::Key_Down:
            if (heading) return control || boxes.empty() ? insertLevel(false) : go({at.column, 0});
            // At the lowest level there is nowhere to go, so Down alone adds a level, as it does
            // from the heading of an empty column.
            return control || boxes[at.box].below < 0 ? insertLevel(false) : go({at.column, boxes[at.box].below});
        case Qt::Key_Left:
            // With Control, a heading gets a new dimension before it; on a level nothing happens,
            // but the key is used up.
            if (control) return !heading || insertDimension(at.column);
            return go(beside(at, -1));
        case Qt::Key_Right:
            if (control && !heading) return owner_.addDrillDown(item), true;
            // At the last heading Right adds a dimension instead of going round. Levels in the
            // last column do go round to the first.
            if (heading && (control || at.column + 1 == static_cast<int>(contents_.columns.size())))
                return insertDimension(at.column + 1);
            return go(beside(at, 1));
        case Qt::Key_PageUp:
        case Qt::Key_Home:
            return go({at.column, -1});
        case Qt::Key_PageDown:
        case Qt::Key_End:
            return go(lowest(at));
        default:
            return false;
    }
}

}  // namespace windows
