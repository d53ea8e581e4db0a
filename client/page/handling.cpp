/*
 * Turns presses, moves and keys into changes of the page's selection and of the report's current
 * places. A press on a member opens gesture_, moves either extend the selection or hand over to a
 * drag, and release closes it. anchor_ outlives the gesture, so that Shift extends from the same
 * start by pointer and by key. A cell stands for its row member and its column member together.
 */
#include "client/page/handling.h"

#include <algorithm>
#include <cstdlib>

#include "client/page/page.h"

namespace page {

using grid::AxisId;
using grid::MemberRef;
using grid::NoPosition;
using grid::Position;

namespace {

bool isMember(const Hit& hit) {
    return hit.what == Hit::What::Heading || hit.what == Hit::What::Cell;
}

}  // namespace

grid::Grid& Handling::report() const {
    return page_.report();
}
grid::Selection& Handling::selection() const {
    return page_.selection();
}

// ---- From press to release

void Handling::press(const Pointer& pointer) {
    const Hit& hit = pointer.hit;
    giveUp();
    if (!isMember(hit)) {
        selection().clear();
        // An empty hit leaves neither axis with a current position.
        makeCurrent({});
        return;
    }
    gesture_ = {.from = hit, .last = hit, .at = pointer.at};
    // Shift leaves the anchor alone, so repeated Shift clicks extend from the same start. Without
    // an anchor the press is handled as if Shift were not held.
    if (pointer.keys & Qt::ShiftModifier && anchor_) {
        extendTo(hit);
    } else if (pointer.keys & Qt::ControlModifier) {
        select(hit, !isSelected(hit));
        anchor_ = hit;
    } else if (isSelected(hit)) {
        // The selection stays whole here, since all of it may be about to be dragged; release
        // narrows it if no drag came of the press.
        gesture_->isDragging = true;
    } else {
        selectOnly(hit);
    }
    makeCurrent(hit);
}

void Handling::move(const Pointer& pointer, int far) {
    if (!gesture_) return;
    Gesture& gesture = *gesture_;
    if (gesture.isDragging) {
        // The larger of the two distances counts: with far = 4, a move of 3 across and 3 down is
        // still a click.
        if (std::max(std::abs(pointer.at.x - gesture.at.x), std::abs(pointer.at.y - gesture.at.y)) < far) return;
        const std::vector<MemberRef> members = selection().members();
        // Must be emptied before the drag starts, or a later release would take the gesture for a
        // click and narrow the selection.
        gesture_.reset();             // the drag takes over the pointer
        if (members.empty()) return;  // a key has taken back what was selected
        const std::string label = report().axis(members.front().axis).label(members.front().member);
        return page_.host().startDrag(report().pack(members), label);
    }
    const Hit& hit = pointer.hit;
    // Moves within the same row and column change nothing, so the selection is not rebuilt for
    // them.
    if ((hit.row == gesture.last.row && hit.column == gesture.last.column) || !isMember(hit)) return;
    gesture.last = hit;
    extendTo(hit);
}

void Handling::release(const Pointer& pointer) {
    const std::optional<Gesture> gesture = std::exchange(gesture_, {});
    // A gesture still marked as dragging never went far enough to start one, so it was a click on
    // a selected member: only that one stays selected.
    if (gesture && gesture->isDragging) selectOnly(pointer.hit ? pointer.hit : gesture->from);
}

void Handling::menu(const Pointer& pointer) {
    if (isMember(pointer.hit)) {
        // A member outside the selection becomes current but is not selected; one inside it keeps
        // the selection for the menu.
        if (!isSelected(pointer.hit)) selection().clear();
        makeCurrent(pointer.hit);
    }
    page_.host().openMenu(pointer.hit, pointer.at);
}

// ---- Selecting

void Handling::select(const Hit& hit, bool on) {
    // Positions are looked up as member ids first, and a place without a member is skipped.
    const auto selectAt = [&](grid::Place place, int blank) {
        if (const grid::MemberId member = report().axis(place.axis).at(place.position, place.level))
            selection().select(MemberRef{place.axis, member, blank}, on);
    };
    if (hit.what == Hit::What::Heading) return selectAt(hit.place, hit.blank);
    selectAt({AxisId::Rows, hit.row, 0}, 0);
    selectAt({AxisId::Columns, hit.column, 0}, 0);
}

bool Handling::isSelected(const Hit& hit) const {
    // A cell counts as selected only when both its row and its column are.
    if (hit.what == Hit::What::Cell)
        return selection().has(grid::Place{AxisId::Rows, hit.row, 0}) &&
               selection().has(grid::Place{AxisId::Columns, hit.column, 0});
    // A place has no blank number, so a heading with one has to be looked up as a MemberRef.
    if (hit.blank == 0) return selection().has(hit.place);
    const grid::MemberId member = report().axis(hit.place.axis).at(hit.place.position, hit.place.level);
    return selection().has(MemberRef{hit.place.axis, member, hit.blank});
}

void Handling::selectOnly(const Hit& hit) {
    selection().clear();
    if (isMember(hit)) select(hit, true);
    anchor_ = hit;
}

// Rebuilds the selection from the anchor each time, so it can shrink as well as grow. A heading
// anchor ranges along its own axis and level; a cell anchor ranges along both axes. A position
// missing from the hit falls back to the anchor's: from a cell at row 2, column 1, a hit with row
// 5 and no column selects rows 2 to 5 and column 1.
void Handling::extendTo(const Hit& hit) {
    const auto extend = [&](AxisId axis, Position from, Position to, int level) {
        if (from != NoPosition && to != NoPosition) selection().range({axis, from, level}, {axis, to, level});
    };
    selection().clear();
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

// Sets both axes each time: a heading clears the other axis, and a heading with a blank number
// clears both.
void Handling::makeCurrent(const Hit& hit) {
    const bool isHeading = hit.what == Hit::What::Heading && hit.blank == 0;
    const bool isCell = hit.what == Hit::What::Cell;
    for (const AxisId axis : {AxisId::Rows, AxisId::Columns}) {
        grid::Place place{axis, NoPosition, 0};
        if (isHeading && hit.place.axis == axis) place = hit.place;
        if (isCell) place.position = axis == AxisId::Rows ? hit.row : hit.column;
        report().setCurrent(place);
    }
}

// ---- Keys

Hit Handling::current() const {
    const grid::Place row = report().current(AxisId::Rows), column = report().current(AxisId::Columns);
    Hit hit{.row = row.position, .column = column.position};
    if (hit.row == NoPosition && hit.column == NoPosition) return hit;
    const bool isCell = hit.row != NoPosition && hit.column != NoPosition;
    hit.what = isCell ? Hit::What::Cell : Hit::What::Heading;
    if (!isCell) hit.place = hit.row != NoPosition ? row : column;
    return hit;
}

// Reads current(), so the current place must already have moved. Without Shift only the anchor
// follows; the selection stays.
void Handling::follow(const Key& key) {
    if (!(key.keys & Qt::ShiftModifier))
        anchor_ = current();
    else if (anchor_)
        extendTo(current());
}

bool Handling::keyInPlace(const Key& key) {
    switch (key.key) {
        case Qt::Key_Space:
            if (!current()) return false;
            // Toggling leaves the anchor where it is, while selectOnly moves it here.
            if (key.keys & Qt::ControlModifier)
                select(current(), !isSelected(current()));
            else
                selectOnly(current());
            return true;
        case Qt::Key_Return:
        case Qt::Key_Enter:
            return drill(current());
        default:
            return false;
    }
}

// ---- Drilling

bool Handling::drill(const Hit& hit) {
    std::vector<grid::Place> places;
    if (hit.what == Hit::What::Heading && hit.blank == 0) places = {hit.place};
    if (hit.what == Hit::What::Cell) places = {{AxisId::Rows, hit.row, 0}, {AxisId::Columns, hit.column, 0}};
    grid::Editor& edit = report().edit();
    // One direction holds for all places: if a cell's row can drill down and its column only up,
    // the row goes down and the column is skipped.
    const bool isDown = std::ranges::any_of(places, [&](grid::Place place) { return edit.canDrillDown(place); });
    grid::Change change(report(), isDown ? grid::UndoText::DrillDown : grid::UndoText::DrillUp);
    bool isDone = false;
    for (const grid::Place& place : places) {
        if (!(isDown ? edit.canDrillDown(place) : edit.canDrillUp(place))) continue;
        // The call stands left of the ||, so a success at the first place doesn't keep the second
        // from being drilled.
        isDone = (isDown ? edit.drillDown(place) : edit.drillUp(place)) == grid::Outcome::Done || isDone;
    }
    if (!isDone) return false;
    if (report().mode() == grid::Mode::Explorer) selection().clear();
    change.done();
    return true;
}

// Prefers down to up as Handling::drill does, so the cursor shows the direction a drill would
// take.
Cursor drillCursor(grid::Grid& report, std::initializer_list<grid::Place> places) {
    const grid::Editor& edit = report.edit();
    if (std::ranges::any_of(places, [&](grid::Place place) { return edit.canDrillDown(place); }))
        return Cursor::DrillDown;
    const bool isUp = std::ranges::any_of(places, [&](grid::Place place) { return edit.canDrillUp(place); });
    return isUp ? Cursor::DrillUp : Cursor::Arrow;
}

}  // namespace page
