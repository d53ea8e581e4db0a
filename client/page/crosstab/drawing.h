// One window or page of a crosstab with all its texts. Painting asks the cube nothing; only what is selected and
// current is looked up at that moment, so that a click needs no new layout.
#pragma once

#include <initializer_list>
#include <optional>
#include <string>
#include <vector>

#include "client/page/crosstab/layout.h"
#include "client/page/frame.h"
#include "client/page/surface.h"

namespace page {

class Crosstab;

class CrosstabDrawing final : public Drawing {
  public:
    // Fetches the values and labels in sight.
    CrosstabDrawing(Crosstab& crosstab, Layout layout, Scale scale, bool isWindow);

    const Layout& layout() const { return layout_; }
    const std::string& cell(std::size_t row, std::size_t column) const {
        return cells_[row * layout_.columns.lines.size() + column];
    }
    const std::string& label(const Side& side, std::size_t heading) const {
        return (side.axis == grid::AxisId::Rows ? rowLabels_ : columnLabels_)[heading];
    }

    void draw(Surface& surface) const override;
    Hit hit(Point point) const override;

  private:
    void fetch();
    std::vector<std::string> labelsOf(const Side& side) const;

    void drawCells(Surface& surface, Part across, Part down) const;
    void drawSelection(Surface& surface, Part across, Part down) const;
    void drawHeadings(Surface& surface, const Side& side, Part part) const;
    void drawBorders(Surface& surface) const;
    void drawMark(Surface& surface) const;
    Rect labelPlace(const Surface& surface, const Side& side, const Heading& heading) const;
    Stroke behind(const Surface& surface, const Side& side, const Line& line) const;
    bool isTotal(const Side& side, const Line& line) const;

    // Those at the end of a row or column, and of a level of headings.
    std::optional<Hit> edgeAt(const Side& side, int along, int level) const;
    std::optional<Hit> levelEdgeAt(const Side& side, int across) const;
    Hit headingAt(const Side& side, Point point) const;
    Hit cellAt(Point point) const;
    Cursor drillCursor(std::initializer_list<grid::Place> places) const;

    Crosstab& crosstab_;
    Layout layout_;
    Scale scale_;
    bool isWindow_;
    std::vector<std::string> cells_;  // row by row
    std::vector<std::string> rowLabels_, columnLabels_;
    std::vector<bool> rowTotals_, columnTotals_;  // of each line
};

}  // namespace page
