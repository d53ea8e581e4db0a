// One window or page of a crosstab, painted from its layout and texts. Only what is selected and current is looked up
// at that moment, so that a click needs no new layout.
#pragma once

#include <optional>
#include <vector>

#include "client/page/crosstab/celltexts.h"
#include "client/page/crosstab/layout.h"
#include "client/page/frame.h"
#include "client/page/surface.h"

namespace page {

class Crosstab;

class CrosstabDrawing final : public Drawing {
  public:
    CrosstabDrawing(Crosstab& crosstab, Layout layout, Scale scale, bool isWindow);

    const Layout& layout() const { return layout_; }
    const CellTexts& texts() const { return texts_; }

    void draw(Surface& surface) const override;
    Hit hit(Point point) const override;

  private:
    void drawCells(Surface& surface, Part across, Part down) const;
    void drawCellGrounds(Surface& surface, Part across, Part down) const;
    void drawCellLines(Surface& surface, Part across, Part down) const;
    void drawCellTexts(Surface& surface, Part across, Part down) const;
    void drawSelection(Surface& surface, Part across, Part down) const;
    void drawHeadings(Surface& surface, const Side& side, Part part) const;
    void drawHeadingLines(Surface& surface, const Side& side, Part part) const;
    void drawHeadingTexts(Surface& surface, const Side& side, Part part) const;
    void drawBorders(Surface& surface) const;
    void drawMark(Surface& surface) const;
    Rect labelPlace(const Surface& surface, const Side& side, const Heading& heading, const formats::Font& font) const;
    std::optional<Stroke> behind(const Surface& surface, const Side& side, const Line& line) const;

    // Those at the end of a row or column, and of a level of headings.
    std::optional<Hit> edgeAt(const Side& side, int along, int level) const;
    std::optional<Hit> levelEdgeAt(const Side& side, int across) const;
    Hit headingAt(const Side& side, Point point) const;
    Hit cellAt(Point point) const;

    Crosstab& crosstab_;
    Layout layout_;
    Scale scale_;
    bool isWindow_;
    CellTexts texts_;
    std::vector<bool> rowTotals_, columnTotals_;  // of each line
};

}  // namespace page
