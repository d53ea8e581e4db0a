// A report's page: its frames, where they stand, and what is selected in them. It works without a window; whoever has
// one draws the page, hands on pointer and keys, and is asked through PageHost.
//
//     Page page(grid, host);
//     page.add("Crosstab");
//     Surface surface(image, Target::Screen, Theme(palette), Scale::screen());
//     page.layOut(surface, {0, 0, 800, 600});
//     page.draw(surface);
#pragma once

#include <memory>
#include <string_view>
#include <vector>

#include "client/grid/grid.h"
#include "client/page/frame.h"

namespace page {

// What a page asks of its window. Each function has a body for a page without one.
class PageHost {
  public:
    virtual ~PageHost() = default;

    // Something looks different: the page is to be drawn again, laid out before if it says so.
    virtual void repaint() {}
};

class Page {
  public:
    Page(grid::Grid& grid, PageHost& host);
    ~Page();
    Page(const Page&) = delete;
    Page& operator=(const Page&) = delete;

    grid::Grid& report() const { return grid_; }
    PageHost& host() const { return host_; }
    grid::Selection& selection() { return selection_; }
    const grid::Selection& selection() const { return selection_; }

    // Null when nobody has registered that kind.
    Frame* add(std::string_view kind);
    const std::vector<std::unique_ptr<Frame>>& frames() const { return frames_; }

    // ---- The window
    // To be called whenever the page needs it, before it is drawn: fetches the values in sight, and throws what the
    // cube throws. Until it has succeeded the page is drawn as it was.
    bool needsLayout() const { return needsLayout_; }
    void layOut(const Surface& surface, Rect window);
    void draw(Surface& surface) const;
    Hit hit(Point point) const;

    Scrolling scrolling(Direction direction) const;
    void scrollTo(Direction direction, std::int64_t place);
    void scrollBy(Direction direction, int distance);

    // What the grid tells its host.
    void hear(grid::Hint hint, const grid::HintInfo& info = {});

  private:
    void changed(bool needsLayout);
    Frame* active() const;

    grid::Grid& grid_;
    PageHost& host_;
    grid::Selection selection_;
    std::vector<std::unique_ptr<Frame>> frames_;
    std::vector<std::unique_ptr<Drawing>> drawings_;
    bool needsLayout_ = true;
};

}  // namespace page
