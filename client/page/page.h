// A report's page: its frames, where they stand, and what is selected in them. It works without a window; whoever has
// one draws the page, hands on pointer and keys, and is asked through PageHost.
//
//     Page page(grid, host);
//     page.add("Crosstab");
//     Surface surface(image, Target::Screen, Theme(palette), Scale::screen());
//     page.layOut(surface, {0, 0, 800, 600});
//     page.draw(surface);
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "client/grid/grid.h"
#include "client/page/frame.h"

namespace page {

// What a page asks of its window. Each function has a body for a page without one.
class PageHost {
  public:
    virtual ~PageHost() = default;

    // Something looks different: the page is to be drawn again, and laid out before if it needs that.
    virtual void repaint() {}
    // The selected members leave as a drag, in the text that Grid::unpack reads. Returns when it has ended.
    virtual void startDrag(const std::string& /*bundle*/, const std::string& /*label*/) {}
    // The menu for what was hit, at a point of the page.
    virtual void openMenu(const Hit&, Point) {}
    // A field over a heading. `done` gets what was typed, unless the user gave up.
    virtual void editLabel(Rect, const std::string& /*label*/, std::function<void(const std::string&)> /*done*/) {}
    // The pointer rests beyond an edge while something is dragged: its last move is to be sent again in a moment.
    virtual void pointAgain() {}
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

    // These answer whether the page had a use for it. They change the report and may throw what the cube throws.
    bool pointer(Pointer::Act act, Point at, Qt::KeyboardModifiers keys = {});
    bool key(const Key& key);

    // ---- Drags over the page. The mark shows where it would land until it is dropped or leaves.
    bool dragOver(Point at, const Dragged& dragged);  // whether anything would take it there
    void dragLeave();
    grid::Outcome drop();  // where it was last
    // The same by keys: arrows go from one possible place to the next, Enter drops, Escape ends. Panes call this, too.
    bool carry(const Dragged& dragged);
    bool carrySelection();

    Scrolling scrolling(Direction direction) const;
    void scrollTo(Direction direction, std::int64_t place);
    void scrollBy(Direction direction, int distance);

    // What the grid tells its host.
    void hear(grid::Hint hint, const grid::HintInfo& info = {});

    // ---- For frames
    void drawAgain() const { host_.repaint(); }
    void layOutAgain();

  private:
    Frame* active() const;
    bool carryOn(const Key& key);

    grid::Grid& grid_;
    PageHost& host_;
    grid::Selection selection_;
    std::vector<std::unique_ptr<Frame>> frames_;
    std::vector<std::unique_ptr<Drawing>> drawings_;
    DropOffer offer_;
    std::vector<DropOffer> carried_;  // the possible places; empty: nothing is carried
    std::size_t at_ = 0;              // of them, the one that offer_ shows
    Frame* pressed_ = nullptr;        // gets the pointer until its button is released
    bool needsLayout_ = true;
};

}  // namespace page
