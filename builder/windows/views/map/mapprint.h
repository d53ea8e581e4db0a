// The dimension map on paper, in the size that it has on the screen. Where it is too large it goes on on further pages:
// first all rows of the columns at the left, then those beside them.
#pragma once

#include <vector>

#include "builder/windows/views/map/mappainter.h"
#include "desktop/printing/printjob.h"

namespace windows {

// A part of the map that has room on one page. The last row of a page stands at the top of the next one again, and so
// does a column that is cut at the edge.
struct MapPage {
    int firstColumn = 0, lastColumn = 0;
    int firstRow = 0, endRow = 0;  // with row 0 come the headings
    bool operator==(const MapPage&) const = default;
};
// `title` is the height that the first page keeps free.
std::vector<MapPage> pagesOf(const MapLayout& layout, QSize page, int title);

class MapPrint : public desktop::PrintJob {
  public:
    MapPrint(const MapContents& contents, const MapLayout& layout, const QFont& font, std::string title);

    int layOut(QPainter& painter, const QRect& area) override;
    void paint(QPainter& painter, const QRect& area, int page) override;

  private:
    const MapLayout& layout_;
    const QFont font_;
    const std::string title_;
    const MapPainter map_;
    double scale_ = 1;  // dots of the printer for one pixel
    std::vector<MapPage> pages_;
};

}  // namespace windows
