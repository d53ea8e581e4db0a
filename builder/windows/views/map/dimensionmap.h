// The dimension map: all dimensions side by side, each with its levels below it. It shows, selects, renames, and takes
// drops; its owner knows what stands behind the items, and changes it.
//
//     DimensionMap map(owner, this);
//     map.setContents(contents);     // selection and scroll position stay
//
// F2 or a second click renames. Arrow keys go from item to item; with Ctrl, and behind the last one, they insert.
#pragma once

#include <memory>

#include <QAbstractScrollArea>
#include <QBasicTimer>
#include <QMimeData>

#include "builder/windows/views/map/mapdrop.h"

namespace windows {

// Every function may be left out: the map then only shows.
class MapOwner {
  public:
    virtual ~MapOwner() = default;

    virtual void itemSelected() {}             // another item, or none
    virtual void activated(const MapItem&) {}  // Enter, or a double click
    virtual void ticked(const MapItem&) {}     // a click on its box, or Space
    virtual void menuWanted(const QPoint& /*on the screen*/, const MapPlace&) {}
    virtual std::string tip(const MapItem&, bool /*its text is cut*/) { return {}; }

    virtual bool canRename(const MapItem&) { return false; }
    virtual void rename(const MapItem&, const std::string& /*name*/) {}

    // Insert keys. The dimension comes to this place; the level above this one, or below all of a dimension.
    virtual void insertDimension(int /*place*/) {}
    virtual void insertLevel(const MapItem&) {}
    virtual void addDrillDown(const MapItem& /*level*/) {}

    virtual std::unique_ptr<QMimeData> drag(const MapItem&) { return nullptr; }
    // What else is dragged over the map; none: it isn't for it.
    virtual std::optional<Dragged> dragged(const QMimeData&) { return {}; }
    // The drag has ended, so this may ask.
    virtual void drop(const MapDrop&, const Dragged&) {}
};

class DimensionMap : public QAbstractScrollArea {
  public:
    explicit DimensionMap(MapOwner& owner, QWidget* parent = nullptr);
    ~DimensionMap() override;

    void setContents(MapContents contents);
    const MapContents& contents() const { return contents_; }
    const MapLayout& layout() const { return layout_; }

    const MapItem& selected() const { return selected_; }  // none: an empty one
    bool select(const MapItem& item);                      // comes into sight; false: it isn't on the map
    void beginRename();
    void setRenameByClick(bool on) { renameByClick_ = on; }

    // On the viewport; empty for what isn't on the map.
    QRect placeOf(const MapItem& item) const;

  protected:
    bool viewportEvent(QEvent* event) override;
    void paintEvent(QPaintEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    void scrollContentsBy(int dx, int dy) override;
    void changeEvent(QEvent* event) override;
    void focusInEvent(QFocusEvent* event) override;
    void focusOutEvent(QFocusEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;
    void contextMenuEvent(QContextMenuEvent* event) override;
    void timerEvent(QTimerEvent* event) override;
    void dragEnterEvent(QDragEnterEvent* event) override;
    void dragMoveEvent(QDragMoveEvent* event) override;
    void dragLeaveEvent(QDragLeaveEvent* event) override;
    void dropEvent(QDropEvent* event) override;

  private:
    void arrange();
    void setBars();
    QPoint onMap(QPoint onViewport) const;
    QRect onViewport(const QRect& onMap) const;
    MapSpot spotAt(QPoint onViewport) const;
    MapSpot current() const { return spotOf(contents_, layout_, selected_); }
    bool setSelected(MapSpot spot);
    void show(MapSpot spot);
    bool tick(MapSpot spot, QPoint onViewport);
    int edgeAt(QPoint onViewport) const;  // the column that can be sized there; -1: none
    void sizeTo(int x);
    void endSizing(bool keep);
    void startDrag();
    std::optional<MapDrop> dropAt(const QDropEvent& event) const;
    void setOutline(const std::optional<MapOutline>& outline);
    void scrollNearEdge(QPoint onViewport);
    // Keys (mapkeys.cpp)
    bool useKey(int key, bool control, bool held);
    bool enter(int key, bool control);
    MapSpot above(MapSpot level) const;
    MapSpot lowest(MapSpot from) const;
    MapSpot beside(MapSpot from, int step) const;

    MapOwner& owner_;
    MapContents contents_;
    MapLayout layout_;
    struct Widths;
    std::unique_ptr<Widths> widths_;
    MapItem selected_;
    MapSpot last_;  // where the selected item was
    bool renameByClick_ = false;
    QBasicTimer rename_, scroll_;
    QPoint pressed_, scrolling_;
    bool pressedOnItem_ = false, pressedOnSelected_ = false;
    int sized_ = -1, widthBefore_ = 0;  // the column whose width is dragged
    std::optional<MapOutline> outline_;
};

}  // namespace windows
