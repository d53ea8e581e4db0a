// A page on the sales cube of dataserver/api/tests/salescube.h, used as a person would, with a window that only notes
// what it is asked. Each character is 6 by 15 pixels large.
#pragma once

#include <functional>
#include <optional>
#include <sstream>
#include <string>
#include <vector>

#include "client/cube/tests/cubefixture.h"
#include "client/grid/grid.h"
#include "client/page/page.h"
#include "client/page/surface.h"

namespace page {

// Sets up cube, grid and page, and is the host of both grid and page: hints from the grid are
// passed on to the page, and what the page asks for is noted in the public fields. Helpers find
// places by what the pointer would hit, then send pointer and key events and lay out again after
// each.
class PageTest : public cube::CubeTest, public PageHost, public grid::Host {
  protected:
    // The grid needs the cube and the page needs the grid, so the order is fixed.
    void SetUp() override {
        CubeTest::SetUp();
        report_.emplace(sales(), *this);
        report_->fillByDefault();
        page_.emplace(*report_, *this);
        page_->add("Crosstab");
        layOut();
    }

    grid::Grid& report() { return *report_; }
    Page& page() { return *page_; }

    // Clears the flag last, so afterwards it tells only of repaints that were asked for since this
    // layout.
    void layOut() {
        page_->layOut(surface_, {0, 0, size.width, size.height});
        mustPaint = false;
    }
    // As the window does before it paints.
    void settle() {
        while (page_->needsLayout()) layOut();
    }

    // The first place from the top left where the pointer hits what is looked for.
    Point find(const std::function<bool(const Hit&)>& isWanted) {
        settle();
        // Looks at odd coordinates only, so something one pixel wide at an even one is missed.
        for (int y = 1; y < size.height; y += 2)
            for (int x = 1; x < size.width; x += 2)
                if (isWanted(page_->hit({x, y}))) return {x, y};
        // The test is marked as failed but goes on, with an empty point.
        ADD_FAILURE() << "not in sight";
        return {};
    }
    Point cell(grid::Position row, grid::Position column) {
        return find(
            [&](const Hit& hit) { return hit.what == Hit::What::Cell && hit.row == row && hit.column == column; });
    }
    Point heading(grid::AxisId axis, const std::string& label) {
        // If several headings bear the label, the one nearest the top wins, then the leftmost.
        return find([&](const Hit& hit) {
            const grid::Axis& on = report().axis(axis);
            return hit.what == Hit::What::Heading && hit.place.axis == axis &&
                   on.label(on.at(hit.place.position, hit.place.level)) == label;
        });
    }

    void click(Point at, Qt::KeyboardModifiers keys = {}) { drag(at, at, keys); }
    // Lays out between the events, as a window might. With equal points no Move is sent, which
    // makes it a click.
    void drag(Point from, Point to, Qt::KeyboardModifiers keys = {}) {
        page_->pointer(Pointer::Act::Press, from, keys);
        settle();
        if (from != to) page_->pointer(Pointer::Act::Move, to, keys);
        settle();
        page_->pointer(Pointer::Act::Release, to, keys);
        settle();
    }
    // A whole click comes first, as from a real mouse, so the place is already selected when the
    // second event arrives.
    void doubleClick(Point at) {
        click(at);
        page_->pointer(Pointer::Act::DoubleClick, at);
        settle();
    }
    void press(int key, Qt::KeyboardModifiers keys = {}) {
        page_->key({.key = key, .keys = keys});
        settle();
    }

    std::string text() {
        // Rows are parted by a bar and cells by a blank, so a whole report fits into one short
        // literal.
        std::ostringstream out;
        report().writeText(out, {.column = " ", .line = "|", .quote = ""});
        return out.str();
    }
    std::string stored() {
        pugi::xml_document document;
        report().write(document.append_child("ReportSpecification"));
        std::ostringstream out;
        document.print(out, "", pugi::format_raw);
        return out.str();
    }
    std::vector<std::string> selected(grid::AxisId axis) {
        std::vector<std::string> labels;
        for (const grid::MemberRef& each : page_->selection().members(axis))
            labels.push_back(report().axis(axis).label(each.member));
        return labels;
    }

    Size size{800, 600};
    bool mustPaint = false;
    int changes = 0;
    std::vector<std::string> drags;                  // bundles that left the page
    // Empty until the page has opened a field; calling it before that throws.
    std::function<void(const std::string&)> rename;  // enters a label into the field that was opened

  private:
    void repaint() override { mustPaint = true; }
    void startDrag(const std::string& bundle, const std::string&) override { drags.push_back(bundle); }
    // Only keeps the callback. No label changes until the test calls `rename`.
    void editLabel(Rect, const std::string&, bool, std::function<void(const std::string&)> done) override {
        rename = std::move(done);
    }
    void tell(grid::Hint hint, const grid::HintInfo& info) override {
        // The grid is filled before the page exists, and hints from that time have nobody to go
        // to.
        if (page_) page_->hear(hint, info);
    }
    void changed(const grid::UndoText&) override { ++changes; }

    // Members are destroyed from the last to the first, so the page goes before the grid it refers
    // to.
    Surface surface_ = Surface::measuring({6, 15});
    std::optional<grid::Grid> report_;
    std::optional<Page> page_;
};

}  // namespace page
