// Draws the dimension map, on the screen and on paper alike.
#pragma once

#include <QFont>
#include <QPalette>

#include "builder/windows/views/map/maplayout.h"

class QPainter;

namespace windows {

class MapPainter {
  public:
    MapPainter(const MapContents& contents, const MapLayout& layout, const QPalette& palette, const QFont& font);

    // The selected item, and whether the map has the focus. None on paper.
    void setSelected(MapSpot selected, bool focus) { selected_ = selected, focus_ = focus; }

    // What lies within `clip`, in the layout's coordinates. Columns go on down to its lower edge.
    void paintLevels(QPainter& painter, const QRect& clip) const;
    void paintHeadings(QPainter& painter, const QRect& clip) const;

    // Fonts by MapMeasures::Text.
    static QFont fontOf(const QFont& font, MapMeasures::Text text);
    // Whether the text has no room in its box.
    bool isCut(MapSpot spot) const;
    // The box that the user ticks; empty when there is none.
    QRect tickOf(MapSpot spot) const;

  private:
    struct Label {
        QString text{};
        MapTick tick = MapTick::None;
        std::vector<const char*> icons{};
        MapMeasures::Text font = MapMeasures::Text::Level;
        bool quiet = false;
    };
    Label labelOf(MapSpot spot) const;
    struct Room {
        int begin = 0, text = 0, wanted = 0;  // where it begins; the width that its text has, and needs
    };
    static Room roomOf(const QRect& place, const Label& label, const QFontMetrics& metrics);
    void paintLabel(QPainter& painter, const QRect& place, const Label& label, const QColor& ground) const;
    QColor groundOf(MapSpot spot, QRgb own, const QColor& usual) const;

    const MapContents& contents_;
    const MapLayout& layout_;
    const QPalette palette_;
    const QFont fonts_[3];
    MapSpot selected_;
    bool focus_ = false;
};

}  // namespace windows
