// The strip above the displays that names the layer in sight and leads to the others. It is there while the report has
// layers, and looks as the current layer is formatted.
#pragma once

#include <optional>

#include "client/grid/grid.h"
#include "client/page/frame.h"

namespace page {

class LayerStrip final : public Frame {
  public:
    using Frame::Frame;

    int height(const Surface& surface, int width) const override;
    std::unique_ptr<Drawing> layOut(const Surface& surface, Rect room, const PagePart& part) override;

    bool pointer(const Pointer& pointer) override;
    void scrollBy(Direction direction, int distance) override;  // to the next layer or the one before
    DropOffer drop(Point point, const Dragged& dragged) override;
    std::string tip(const Hit& hit) const override;

    grid::Position layer() const;
    grid::Position count() const;
    void show(grid::Position layer);  // in a step of its own; round the ends

  private:
    struct Slide {
        Rect track;
        grid::Position from;  // the layer at first
    };
    void press(const Pointer& pointer);
    bool drill();
    void slideTo(int x);

    grid::Position anchor_ = 0;  // of a range that Shift selects
    bool mayDrag_ = false;
    std::optional<Slide> slide_;  // from press to release
    int turned_ = 0;              // of the wheel, since the last layer
};

}  // namespace page
