// What the pointer does in a crosstab besides what it does in every display: sizing, and scrolling at the edges.
#include "client/page/crosstab/crosstab.h"
#include "client/page/page.h"

namespace page {

using grid::AxisId;

namespace {

// As stored: at 96 dots an inch.
constexpr int DragDistance = 10;
constexpr int ScrollStep = 12;  // each time that the pointer is sent again beyond an edge

}  // namespace

bool Crosstab::pointer(const Pointer& pointer) {
    const bool isEdge = pointer.hit.what == Hit::What::Edge;
    switch (pointer.act) {
        case Pointer::Act::Press:
            giveUp();
            // A press on an edge never reaches the common handling, so sizing and selecting can't
            // begin together.
            isEdge ? beginSizing(pointer) : handling_.press(pointer);
            return true;
        case Pointer::Act::Move: {
            if (sizing_) return size(pointer.at), true;
            const bool wasActive = handling_.isActive();
            // Asking for the pointer again keeps the scrolling going while the pointer rests
            // beyond the edge. It stops once scrollNear has nothing left to scroll.
            if (handling_.isSelecting() && scrollNear(pointer.at, 0)) page().host().pointAgain();
            handling_.move(pointer, scale_(DragDistance));
            return wasActive;
        }
        case Pointer::Act::Release:
            // Moving the sizing out first leaves sizing_ empty while endSizing runs.
            if (const std::unique_ptr<Sizing> sizing = std::move(sizing_)) endSizing(*sizing);
            handling_.release(pointer);
            return true;
        case Pointer::Act::Menu:
            handling_.menu(pointer);
            return true;
        case Pointer::Act::DoubleClick:
            giveUp();
            if (isEdge) fit(pointer.hit);
            return isEdge || handling_.drill(pointer.hit);
    }
    return false;
}

void Crosstab::giveUp() {
    handling_.giveUp();
    // Every press comes through here, so a new layout is asked for only if a sizing was really
    // broken off.
    if (std::exchange(sizing_, nullptr) == nullptr) return;
    areSizesOld_ = true;
    page().layOutAgain();
}

// `close` widens the reaction inwards: with members from 100 to 500 and a value of 20, places
// below 120 scroll back and those from 480 on scroll forth, as far as the side still can. With 0
// the pointer must have left the members. Both directions are handled before the one new layout.
bool Crosstab::scrollNear(Point point, int close) {
    bool isScrolled = false;
    for (const Direction direction : {Direction::Across, Direction::Down}) {
        const bool isDown = direction == Direction::Down;
        const Side& side = layout_.side(isDown ? AxisId::Rows : AxisId::Columns);
        const int place = isDown ? point.y : point.x;
        const Band& members = side.band(Part::Members);
        const bool back = place < members.begin + close && side.scrolled > 0;
        const bool forth = place >= members.end - close && side.scrolled < side.most;
        if (!back && !forth) continue;
        scrollBy(direction, scale_(back ? -ScrollStep : ScrollStep));
        isScrolled = true;
    }
    if (isScrolled) page().layOutAgain();
    return isScrolled;
}

}  // namespace page
