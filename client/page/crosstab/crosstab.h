// The crosstab of a report: headings of rows and columns with the cells where they meet. It knows how far it is
// scrolled, how large its rows, columns and headings are, and what pointer and keys do to it. Where things stand is
// told by Layout, how they look by CrosstabDrawing.
#pragma once

#include <array>
#include <memory>
#include <optional>
#include <vector>

#include "client/grid/axisview.h"
#include "client/grid/grid.h"
#include "client/page/crosstab/axissizes.h"
#include "client/page/crosstab/drawing.h"
#include "client/page/crosstab/dropzones.h"
#include "client/page/crosstab/settings.h"
#include "client/page/frame.h"
#include "client/page/handling.h"
#include "client/page/surface.h"

namespace page {

std::unique_ptr<Frame> makeCrosstab(Page& page);

class Crosstab final : public Frame {
  public:
    explicit Crosstab(Page& page);

    std::unique_ptr<Drawing> layOut(const Surface& surface, Rect room, const PagePart& part) override;

    std::vector<PagePart> pages(const Surface& surface, Rect paper) override;

    void write(pugi::xml_node element) const override;
    void read(pugi::xml_node element) override;

    bool pointer(const Pointer& pointer) override;
    bool key(const Key& key) override;
    bool editLabel(const std::string& typed) override;
    std::optional<Rect> currentPlace() const override;
    std::string tip(const Hit& hit) const override;
    DropOffer drop(Point point, const Dragged& dragged) override;
    std::vector<DropOffer> offers(const Dragged& dragged) override;
    bool scrollNear(Point point, int close) override;

    Scrolling scrolling(Direction direction) const override;
    void scrollTo(Direction direction, std::int64_t place) override;
    void scrollBy(Direction direction, int distance) override;

    void hear(grid::Hint hint, const grid::HintInfo& info) override;

    const CrosstabSettings& settings() const { return settings_; }
    void set(const CrosstabSettings& settings);

    grid::Grid& report() const;
    const grid::Selection& selection() const;
    const grid::AxisView& view(grid::AxisId axis) const { return views_[static_cast<std::size_t>(axis)]; }
    Scale scale() const { return scale_; }  // of the window
    // Whether the heading on a level is a total of an Explorer report, which stands out.
    bool isTotal(const grid::AxisView& view, grid::Position index, int level) const;

    // ---- How members look that nobody has formatted, and the others
    formats::CellLooks* looks() const;  // null: nobody formats this report
    const formats::Font& defaultFont() const;
    const formats::Look& headingLook(grid::Place place) const;
    const formats::Look& plainCell() const { return plainCell_; }

    bool wraps(int level) const;  // labels of rows, into several lines
    // How far the label of a row is moved to the right in an indented layout.
    int indentOf(const Heading& heading, Scale scale) const;
    // While an edge is dragged: the size of a row, column or blank that follows it, and the positions in sight.
    std::optional<int> draggedExtent(const grid::MemberRef& member) const;
    grid::Span draggedIn(grid::AxisId axis) const;
    // Whether any heading over a row or column is selected, or the blank that it is.
    bool isSelected(grid::AxisId axis, const Line& line) const;

  private:
    // Where nobody sized them, in coordinates.
    struct Measures {
        std::array<int, 2> usual{};              // rows, columns
        std::array<std::vector<int>, 2> levels;  // of their headings, the innermost first
        bool operator==(const Measures&) const = default;
    };
    Measures usualMeasures(const Surface& surface) const;
    Measures widened(Measures measures, const Surface& surface, const CrosstabDrawing& drawing) const;
    // Headings leave the cells at least a third of the width.
    static Measures limited(Measures measures, Rect room);
    void arrange(const Measures& measures, const Surface& surface, Rect room);
    Layout arranged(const Measures& measures, const std::array<AxisSizes, 2>& sizes, Rect room,
                    const PagePart& part) const;
    std::array<AxisSizes, 2> sizesOf(const Measures& measures, const Surface& surface) const;
    bool keepsTotal(grid::AxisId axis) const;
    grid::Position floatingColumn() const;  // before which the headings of the rows stand; none: before all
    void updateViews();

    // ---- Where the window is scrolled to
    void bringIntoSight();
    void keepInMind();
    void follow(bool isDrilled);
    void followBoundary();

    // ---- Rows, columns or a level of headings that are being sized, from press to release
    struct Sizing {
        Hit from{};
        Point at{};
        int size = 0;                 // in the window, at first
        int extent = grid::NoExtent;  // as it will be stored
        std::vector<grid::MemberRef> members{};
    };
    void giveUp();
    void beginSizing(const Pointer& pointer);
    void size(Point to);
    void endSizing(const Sizing& sizing);
    void setExtent(const Hit& edge, const std::vector<grid::MemberRef>& members, int extent);
    Measures withDraggedLevel(Measures measures) const;
    std::vector<grid::MemberRef> sizedWith(const Hit& edge) const;
    void fit(const Hit& edge);

    // ---- Drops
    struct Landing {
        DropTarget zones;
        grid::Place place;
        int innermost = 0;  // of the levels that the heading spans
    };
    std::optional<Landing> targetAt(Point point, const Dragged& dragged) const;
    Landing targetOf(const Side& side, const Heading& heading, const Dragged& dragged) const;
    Landing targetOf(const Side& side, Rect area, grid::Position position, const Dragged& dragged) const;
    DropOffer dropOnCorner(Point point, const Dragged& dragged);
    DropOffer offer(const Landing& target, grid::Insert how, const Dragged& dragged);

    // ---- Keys
    Hit current() const { return handling_.current(); }  // it may be out of sight
    bool keyInPlace(const Key& key);                     // one that doesn't go anywhere
    void step(grid::AxisId axis, grid::Position by);
    void stepAcross(grid::AxisId headings, int by);

    CrosstabSettings settings_;
    formats::Look plainCell_{{}, {}, formats::Align::Right};
    formats::Look plainHeadings_[2]{{{}, {}, formats::Align::Left}, {{}, {}, formats::Align::Center}};
    std::array<grid::AxisView, 2> views_;

    struct Scrolled {
        grid::Position first = 0;
        int offset = 0;  // how much of it lies out of sight
    };
    std::array<Scrolled, 2> scrolled_;
    std::array<AxisSizes, 2> sizes_;
    Layout layout_;                  // of the window
    Measures measures_, sizedWith_;  // those in use, and those of sizes_
    Scale scale_ = Scale::screen();
    // Of all pages; as large as any of them needs.
    Measures onPaper_;
    std::array<AxisSizes, 2> paperSizes_;
    bool areSizesOld_ = true;
    bool mustFit_ = true;    // something changed since the sizes were chosen
    bool mustShow_ = false;  // the current place shall come into sight

    // The current members, so that they stay where they were on the screen while others come and go.
    struct Remembered {
        grid::PoolNumber expression = 0;
        grid::Position position = grid::NoPosition;
        std::optional<int> place{};  // in the window, if it was in sight
        std::uint64_t version = 0;
    };
    std::array<Remembered, 2> remembered_;
    // The group of columns behind the headings of the rows, so that these stay before it.
    grid::PoolNumber behindBoundary_ = 0;
    bool floatsNext_ = false;  // the next columns come to stand before the headings of the rows

    Handling handling_;
    std::unique_ptr<Sizing> sizing_;
};

}  // namespace page
