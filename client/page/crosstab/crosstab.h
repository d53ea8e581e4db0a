// The crosstab of a report: headings of rows and columns with the cells where they meet. It knows how far it is
// scrolled, how large its rows, columns and headings are, and what pointer and keys do to it. Where things stand is
// told by Layout, how they look by CrosstabDrawing.
#pragma once

#include <array>

#include "client/grid/axisview.h"
#include "client/grid/grid.h"
#include "client/page/crosstab/axissizes.h"
#include "client/page/crosstab/drawing.h"
#include "client/page/crosstab/settings.h"
#include "client/page/frame.h"
#include "client/page/surface.h"

namespace page {

std::unique_ptr<Frame> makeCrosstab(Page& page);

class Crosstab final : public Frame {
  public:
    explicit Crosstab(Page& page);

    std::unique_ptr<Drawing> layOut(const Surface& surface, Rect room, const PagePart& part) override;

    Scrolling scrolling(Direction direction) const override;
    void scrollTo(Direction direction, std::int64_t place) override;
    void scrollBy(Direction direction, int distance) override;

    void hear(grid::Hint hint, const grid::HintInfo& info) override;

    const CrosstabSettings& settings() const { return settings_; }
    void set(const CrosstabSettings& settings);

    grid::Grid& report() const;
    const grid::Selection& selection() const;
    // Whether any heading over a row or column is selected, or the blank that it is.
    bool isSelected(grid::AxisId axis, const Line& line) const;
    const grid::AxisView& view(grid::AxisId axis) const { return views_[static_cast<std::size_t>(axis)]; }

  private:
    // Where nobody sized them, in coordinates.
    struct Measures {
        std::array<int, 2> usual{};              // rows, columns
        std::array<std::vector<int>, 2> levels;  // of their headings, the innermost first
        bool operator==(const Measures&) const = default;
    };
    Measures usualMeasures(const Surface& surface) const;
    Measures widened(Measures measures, const Surface& surface, const CrosstabDrawing& drawing) const;
    std::unique_ptr<CrosstabDrawing> draw(const Measures& measures, Scale scale, Rect room, const PagePart& part);
    AxisSizes sizesOf(grid::AxisId axis, const Measures& measures, Scale scale) const;
    bool keepsTotal(grid::AxisId axis) const;
    void updateViews();

    CrosstabSettings settings_;
    std::array<grid::AxisView, 2> views_;

    // ---- The window
    struct Scrolled {
        grid::Position first = 0;
        int offset = 0;  // how much of it lies out of sight
    };
    std::array<Scrolled, 2> scrolled_;
    std::array<Scrolling, 2> scrolling_;
    std::array<AxisSizes, 2> sizes_;
    Measures measures_;
    Scale scale_ = Scale::screen();
    bool mustFit_ = true;  // something changed since the sizes were chosen
};

}  // namespace page
