// A report's page: its frames, where they stand, and what is selected in them. It works without a window; whoever has
// one draws the page, hands on pointer and keys, and is asked through PageHost.
//
//     Page page(report, host);
//     page.add("Crosstab");
//     Surface surface(image, Target::Screen, Theme(palette), Scale::screen());
//     page.layOut(surface, {0, 0, 800, 600});
//     page.draw(surface);
//
// Places are those of the surface: device pixels on the screen, hundredths of an inch on paper and in the page view.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include <pugixml.hpp>

#include "client/formats/celllooks.h"
#include "client/grid/grid.h"
#include "client/page/chartpalette.h"
#include "client/page/crosstab/settings.h"
#include "client/page/frame.h"
#include "client/page/places.h"
#include "client/page/surface.h"
#include "client/page/tileextents.h"
#include "client/report/reportpart.h"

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
    virtual void goToLayer() {}  // the dialog
    virtual void editTitle() {}  // the window in which it is written
    // The list of a dimension's categories, at a place of the page: to choose another one for its place on the
    // dimension line.
    virtual void openDimension(std::size_t /*place*/, Rect) {}
    // A field over a heading; begun is what the user typed to open it. `done` gets the text, unless the user gave up.
    virtual void editLabel(Rect, const std::string& /*label*/, bool /*isBegun*/,
                           std::function<void(const std::string&)> /*done*/) {}
    // The pointer rests beyond an edge while something is dragged: its last move is to be sent again in a moment.
    virtual void pointAgain() {}
};

// Added to its report, a page is in its file and in each step back, and hears what happens to it.
class Page : public report::ReportPart {
  public:
    Page(grid::Grid& report, PageHost& host);
    ~Page() override;
    Page(const Page&) = delete;
    Page& operator=(const Page&) = delete;

    grid::Grid& report() const { return report_; }
    PageHost& host() const { return host_; }
    // How the report's cells and headings look; both outlive the page. Without them all is plain.
    void use(formats::CellLooks& looks, const formats::FormatList& formats);
    formats::CellLooks* looks() const { return looks_; }
    const formats::FormatList* formats() const { return formats_; }

    grid::Selection& selection() { return selection_; }
    const grid::Selection& selection() const { return selection_; }

    // ---- Frames
    // A new one is active from then on. Null when nobody has registered that kind.
    Frame* add(std::string_view kind);
    void remove(Frame& frame);
    // Another kind in its stead, at the same place and of the same size and ground. Null as above, and nothing changes.
    Frame* replace(Frame& frame, std::string_view kind);
    const std::vector<std::unique_ptr<Frame>>& frames() const { return frames_; }
    // The one that keys and commands are for; null on an empty page.
    Frame* active() const { return active_; }
    void setActive(Frame& frame);
    // In the page view displays may lie over each other. Moves one in front of all others, or behind them.
    void restack(Frame& frame, bool inFront);
    bool isPageView() const { return isPageView_; }
    // Strips and footers of another part of the report, which keeps them. From the top down stand those that were added
    // first, then the layers, then the displays.
    void addStrip(Frame& strip, Role role = Role::Strip);
    void removeStrip(Frame& strip);

    // ---- How they stand. On the screen displays fill the window; laid out for a preview, the page shows how it will
    // be printed, and its frames can be moved and sized.
    std::optional<Tiling> tiling() const { return tiling_; }
    void tile(std::optional<Tiling> tiling);
    void setPaper(const Paper& paper);
    const Paper& paper() const { return paper_; }
    const formats::Pattern& ground() const { return ground_; }
    void setGround(const formats::Pattern& pattern);
    TileExtents& tileExtents() { return tileExtents_; }
    const ChartPalette& palette() const { return palette_; }
    void setPalette(const ChartPalette& palette);
    // So many rows or columns a chart shows that doesn't scroll: a preference.
    int chartLimit() const { return chartLimit_; }
    void setChartLimit(int limit) { chartLimit_ = limit; }

    // What new crosstabs begin with: the user's preferences.
    const CrosstabSettings& newCrosstabs() const { return newCrosstabs_; }
    void setNewCrosstabs(const CrosstabSettings& settings) { newCrosstabs_ = settings; }

    // What a report begins with; none: a crosstab.
    void setFirstDisplay(std::function<void(Page&)> add) { addFirstDisplay_ = std::move(add); }

    // ---- The window
    // To be called whenever the page needs it, before it is drawn: fetches the values in sight, and throws what the
    // cube throws. Until it has succeeded the page is drawn as it was.
    bool needsLayout() const { return needsLayout_; }
    void layOut(const Surface& surface, Rect window);
    void draw(Surface& surface) const;
    Hit hit(Point point) const;
    std::string tip(Point point) const;

    // These answer whether the page had a use for it. They change the report and may throw what the cube throws.
    bool pointer(Pointer::Act act, Point at, Qt::KeyboardModifiers keys = {});
    bool key(const Key& key);
    // Sends the last move, or the last drag over the page, once more: what PageHost::pointAgain asks for.
    void moveAgain();
    // Opens the field over the current heading, which begins with what was typed already.
    bool editLabel(const std::string& typed = {});
    std::optional<Rect> currentPlace() const;  // of the cell or heading, when it is in sight

    Scrolling scrolling(Direction direction) const;
    void scrollTo(Direction direction, std::int64_t place);
    void scrollBy(Direction direction, int distance);
    void scrollBy(Point at, Direction direction, int distance);  // the frame below the pointer, as a wheel does

    // ---- Drags over the page. The mark shows where it would land until it is dropped or leaves.
    bool dragOver(Point at, const Dragged& dragged);  // whether anything would take it there
    void dragLeave();
    grid::Outcome drop();  // where it was last
    // The same by keys: arrows go from one possible place to the next, Enter drops, Escape ends. Panes call this, too.
    bool carry(const Dragged& dragged);
    bool carrySelection();
    // Also from outside the page: the dimension line does it.
    grid::Outcome dropOnLayers(const Dragged& dragged);

    // ---- On paper. Long and wide frames go on over as many sheets as they need.
    struct Shown {
        Frame* frame = nullptr;
        Rect place{};
        PagePart part{};
    };
    using Sheet = std::vector<Shown>;
    std::vector<Sheet> sheets(const Surface& surface);
    void draw(Surface& surface, const Sheet& sheet);
    void print(Surface& surface);

    // ---- Of a report
    std::vector<std::string> elements() const override { return {"ChartLayout", "DisplayPattern"}; }
    void write(pugi::xml_node report) const override;
    Item item() const override { return Item::View; }
    // Frames that stay stay the same objects.
    void read(pugi::xml_node report) override;
    void hear(grid::Hint hint, const grid::HintInfo& info = {}) override;

    // ---- For frames
    void drawAgain() const { host_.repaint(); }
    grid::Inserts allowed(grid::Place place, const Dragged& dragged) const;
    // What was dropped takes its place, in one step.
    grid::Outcome insert(grid::Place place, grid::Insert how, const Dragged& dragged);
    void layOutAgain();

  private:
    struct Standing {
        Frame* frame;
        Rect place;
        std::unique_ptr<Drawing> drawing;
    };
    Frame& adopt(std::unique_ptr<Frame> frame, const std::string& kind, Role role);
    Frame& adoptAgain(std::unique_ptr<Frame>& frame) {
        frames_.push_back(std::move(frame));
        return *frames_.back();
    }
    std::vector<Frame*> displays() const;
    void forget(Frame& frame);
    bool moveFrame(Pointer::Act act, Point at);
    void drawHandles(Surface& surface, const Rect& place) const;
    std::vector<std::pair<Frame*, Rect>> arrange(const Surface& surface, Rect area);
    void updateLayerStrip();
    void updateMeasurePlaces();
    bool carryOn(const Key& key);

    grid::Grid& report_;
    PageHost& host_;
    formats::CellLooks* looks_ = nullptr;
    const formats::FormatList* formats_ = nullptr;
    grid::Selection selection_;

    std::vector<Frame*> strips_;  // of others
    std::vector<std::unique_ptr<Frame>> frames_;
    std::vector<std::unique_ptr<Frame>> gone_;  // until the next layout: one of them may have asked for the change
    Frame* active_ = nullptr;
    Frame* layerStrip_ = nullptr;
    Frame* pressed_ = nullptr;  // gets the pointer until its button is released
    std::optional<Tiling> tiling_ = Tiling::Square;
    bool mustTile_ = true;  // in the page view, where frames keep their places otherwise
    Paper paper_;
    formats::Pattern ground_;
    TileExtents tileExtents_;
    ChartPalette palette_;
    int chartLimit_ = 500;
    CrosstabSettings newCrosstabs_;
    std::function<void(Page&)> addFirstDisplay_ = [](Page& page) { page.add("Crosstab"); };

    std::vector<Standing> standing_;  // as the window was laid out last
    bool needsLayout_ = true;
    // The report is another one since the last layout. What is seen isn't there any more, so nothing can be hit.
    bool isOutdated_ = false;
    bool isPageView_ = false;

    // A frame of the page view on its way.
    struct Moving {
        Frame* frame;
        Handle handle;
        Point from;
        Rect place;
    };
    std::optional<Moving> moving_;
    std::function<void()> lastMove_;

    DropOffer offer_;
    std::vector<DropOffer> carried_;  // the possible places; empty: nothing is carried
    std::size_t at_ = 0;              // of them, the one that offer_ shows
};

}  // namespace page
