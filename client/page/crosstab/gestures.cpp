// What the pointer does in a crosstab: selecting, sizing, drilling, and dragging members out.
#include <algorithm>
#include <cstdlib>

#include "client/page/crosstab/crosstab.h"
#include "client/page/page.h"

namespace page {

using grid::AxisId;
using grid::MemberRef;
using grid::NoPosition;
using grid::Position;

namespace {

// As stored: at 96 dots an inch.
constexpr int DragDistance = 10;  // so far the button may shake before a click becomes a drag
constexpr int ScrollStep = 12;    // each time that the pointer is sent again beyond an edge

bool extends(const Pointer& pointer) {
    return pointer.keys & Qt::ShiftModifier;
}
bool toggles(const Pointer& pointer) {
    return pointer.keys & Qt::ControlModifier;
}

}  // namespace

bool Crosstab::pointer(const Pointer& pointer) {
    switch (pointer.act) {
        case Pointer::Act::Press:
            press(pointer);
            return true;
        case Pointer::Act::Move:
            if (gesture_) move(pointer);
            return gesture_ != nullptr;
        case Pointer::Act::Release:
            if (gesture_) release(pointer);
            return true;
        case Pointer::Act::Menu:
            openMenu(pointer);
            return true;
        case Pointer::Act::DoubleClick:
            giveUp();
            if (pointer.hit.what == Hit::What::Edge) fit(pointer.hit);
            return pointer.hit.what == Hit::What::Edge || drill(pointer.hit);
    }
    return false;
}

void Crosstab::press(const Pointer& pointer) {
    const Hit& hit = pointer.hit;
    giveUp();
    if (hit.what == Hit::What::Edge) return beginSizing(pointer);
    if (hit.what != Hit::What::Heading && hit.what != Hit::What::Cell) {
        page().selection().clear();
        makeCurrent({});
        return;
    }
    gesture_ = std::make_unique<Gesture>(Gesture{.from = hit, .last = hit, .at = pointer.at});
    if (extends(pointer) && anchor_) {
        extendTo(hit);
    } else if (toggles(pointer)) {
        select(hit, !isSelected(hit));
        anchor_ = hit;
    } else if (isSelected(hit)) {
        gesture_->kind = Gesture::Kind::Dragging;
    } else {
        selectOnly(hit);
    }
    makeCurrent(hit);
}

void Crosstab::move(const Pointer& pointer) {
    Gesture& gesture = *gesture_;
    if (gesture.kind == Gesture::Kind::Sizing) return size(pointer.at);
    if (gesture.kind == Gesture::Kind::Dragging) {
        const int far = std::max(std::abs(pointer.at.x - gesture.at.x), std::abs(pointer.at.y - gesture.at.y));
        if (far < scale_(DragDistance)) return;
        const std::vector<MemberRef> members = page().selection().members();
        gesture_.reset();  // the drag takes over the pointer
        if (members.empty()) return;  // a key has taken back what was selected
        const std::string label = report().axis(members.front().axis).label(members.front().member);
        return page().host().startDrag(report().pack(members), label);
    }
    if (scrollNear(pointer.at, 0)) page().host().pointAgain();
    const Hit& hit = pointer.hit;
    if (hit.row == gesture.last.row && hit.column == gesture.last.column) return;
    if (hit.what != Hit::What::Heading && hit.what != Hit::What::Cell) return;
    gesture.last = hit;
    extendTo(hit);
}

void Crosstab::release(const Pointer& pointer) {
    const std::unique_ptr<Gesture> gesture = std::move(gesture_);
    if (gesture->kind == Gesture::Kind::Dragging) selectOnly(pointer.hit ? pointer.hit : gesture->from);
    if (gesture->kind == Gesture::Kind::Sizing) endSizing(*gesture);
}

void Crosstab::giveUp() {
    const std::unique_ptr<Gesture> gesture = std::move(gesture_);
    if (gesture == nullptr || gesture->kind != Gesture::Kind::Sizing) return;
    areSizesOld_ = true;
    page().layOutAgain();
}

void Crosstab::openMenu(const Pointer& pointer) {
    const Hit& hit = pointer.hit;
    if (hit.what == Hit::What::Heading || hit.what == Hit::What::Cell) {
        if (!isSelected(hit)) page().selection().clear();
        makeCurrent(hit);
    }
    page().host().openMenu(hit, pointer.at);
}

// ---- Selecting

void Crosstab::select(const Hit& hit, bool on) {
    const auto selectAt = [&](grid::Place place, int blank) {
        if (const grid::MemberId member = report().axis(place.axis).at(place.position, place.level))
            page().selection().select(MemberRef{place.axis, member, blank}, on);
    };
    if (hit.what == Hit::What::Heading) return selectAt(hit.place, hit.blank);
    selectAt({AxisId::Rows, hit.row, 0}, 0);
    selectAt({AxisId::Columns, hit.column, 0}, 0);
}

bool Crosstab::isSelected(const Hit& hit) const {
    if (hit.what == Hit::What::Cell)
        return selection().has(grid::Place{AxisId::Rows, hit.row, 0}) &&
               selection().has(grid::Place{AxisId::Columns, hit.column, 0});
    if (hit.blank == 0) return selection().has(hit.place);
    const grid::MemberId member = report().axis(hit.place.axis).at(hit.place.position, hit.place.level);
    return selection().has(MemberRef{hit.place.axis, member, hit.blank});
}

void Crosstab::selectOnly(const Hit& hit) {
    page().selection().clear();
    if (hit.what == Hit::What::Heading || hit.what == Hit::What::Cell) select(hit, true);
    anchor_ = hit;
}

void Crosstab::extendTo(const Hit& hit) {
    grid::Selection& selection = page().selection();
    const auto extend = [&](AxisId axis, Position from, Position to, int level) {
        if (from != NoPosition && to != NoPosition) selection.range({axis, from, level}, {axis, to, level});
    };
    selection.clear();
    if (anchor_.what == Hit::What::Heading) {
        const bool isRow = anchor_.place.axis == AxisId::Rows;
        const Position to = isRow ? hit.row : hit.column;
        extend(anchor_.place.axis, anchor_.place.position, to == NoPosition ? anchor_.place.position : to,
               anchor_.place.level);
    } else {
        extend(AxisId::Rows, anchor_.row, hit.row == NoPosition ? anchor_.row : hit.row, 0);
        extend(AxisId::Columns, anchor_.column, hit.column == NoPosition ? anchor_.column : hit.column, 0);
    }
}

// Nothing, too, can be current.
void Crosstab::makeCurrent(const Hit& hit) {
    const bool isHeading = hit.what == Hit::What::Heading && hit.blank == 0;
    const bool isCell = hit.what == Hit::What::Cell;
    for (const AxisId axis : {AxisId::Rows, AxisId::Columns}) {
        grid::Place place{axis, NoPosition, 0};
        if (isHeading && hit.place.axis == axis) place = hit.place;
        if (isCell) place.position = axis == AxisId::Rows ? hit.row : hit.column;
        report().setCurrent(place);
    }
}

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

// ---- Drilling

// Down on all that can be; when nothing can, up.
bool Crosstab::drill(const Hit& hit) {
    std::vector<grid::Place> places;
    if (hit.what == Hit::What::Heading && hit.blank == 0) places = {hit.place};
    if (hit.what == Hit::What::Cell) places = {{AxisId::Rows, hit.row, 0}, {AxisId::Columns, hit.column, 0}};
    grid::Editor& edit = report().edit();
    const bool isDown = std::ranges::any_of(places, [&](grid::Place place) { return edit.canDrillDown(place); });
    grid::Change change(report(), isDown ? grid::UndoText::DrillDown : grid::UndoText::DrillUp);
    bool isDone = false;
    for (const grid::Place& place : places) {
        if (!(isDown ? edit.canDrillDown(place) : edit.canDrillUp(place))) continue;
        isDone = (isDown ? edit.drillDown(place) : edit.drillUp(place)) == grid::Outcome::Done || isDone;
    }
    if (!isDone) return false;
    if (report().mode() == grid::Mode::Explorer) page().selection().clear();
    change.done();
    return true;
}

}  // namespace page
