// What the pointer does in a crosstab: selecting, sizing, drilling, and dragging members out.
#include <algorithm>
#include <cstdlib>

#include <QImage>
#include <QPalette>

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
constexpr int Padding = 8, RoundLabel = 10;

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
            gesture_.reset();
            if (pointer.hit.what == Hit::What::Edge) fit(pointer.hit);
            return pointer.hit.what == Hit::What::Edge || drill(pointer.hit);
    }
    return false;
}

void Crosstab::press(const Pointer& pointer) {
    const Hit& hit = pointer.hit;
    gesture_.reset();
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
    if (gesture.kind == Gesture::Kind::Resizing) {
        const bool isDown = gesture.from.cursor == Cursor::RowHeight;
        const int moved = isDown ? pointer.at.y - gesture.at.y : pointer.at.x - gesture.at.x;
        return size(gesture, scale_.stored(gesture.size + moved));
    }
    if (gesture.kind == Gesture::Kind::Dragging) {
        const int far = std::max(std::abs(pointer.at.x - gesture.at.x), std::abs(pointer.at.y - gesture.at.y));
        if (far < scale_(DragDistance)) return;
        const std::vector<MemberRef> members = page().selection().members();
        const std::string label = report().axis(members.front().axis).label(members.front().member);
        gesture_.reset();  // the drag takes over the pointer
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
    if (gesture->kind == Gesture::Kind::Resizing && gesture->isChanged) gesture->change->done();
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

// ---- Sizing

void Crosstab::beginSizing(const Pointer& pointer) {
    const Hit& edge = pointer.hit;
    gesture_ = std::make_unique<Gesture>(Gesture{.kind = Gesture::Kind::Resizing, .from = edge, .at = pointer.at});
    gesture_->size = edge.cursor == Cursor::RowHeight ? edge.area.height() : edge.area.width();
    if (!edge.isLevelEdge) gesture_->members = sizedWith(edge);
    gesture_->change = std::make_unique<grid::Change>(report(), grid::UndoText::DragSize);
}

// A selected row or column is sized with all others that are selected.
std::vector<MemberRef> Crosstab::sizedWith(const Hit& edge) const {
    const grid::Axis& axis = report().axis(edge.place.axis);
    const MemberRef own{axis.id(), axis.at(edge.place.position, edge.place.level), edge.blank};
    if (!selection().has(own)) return {own};
    std::vector<MemberRef> members = selection().members(axis.id());
    for (MemberRef& each : members) {  // an outer heading stands for the last row or column below it
        const grid::Axis::Home home = each.blank == 0 ? axis.home(each.member) : grid::Axis::Home();
        const Position first = home ? axis.next(each.member) : NoPosition;
        if (first == NoPosition) continue;
        const int level = axis.innermostLevel(home.block, home.group) + axis.group(home).levelCount() -
                          axis.group(home).tree->depthOf(home.node);
        each.member = axis.at(axis.span(first, level).last, 0);
    }
    return members;
}

void Crosstab::size(Gesture& gesture, int stored) {
    const int extent = std::max(1, stored);
    const grid::Place& place = gesture.from.place;
    if (gesture.from.isLevelEdge) {
        const grid::Axis& axis = report().axis(place.axis);
        for (int block = 0; block < static_cast<int>(axis.content().blocks.size()); ++block)
            if (const Position first = axis.toShown(axis.firstOf(block)); first != NoPosition)
                report().edit().setLevelExtent({place.axis, first, place.level}, extent);
        mustFit_ = true;
    } else {
        report().edit().setExtent(gesture.members, extent);
    }
    gesture.isChanged = areSizesOld_ = true;
    page().layOutAgain();
}

// As large as its texts in sight need.
void Crosstab::fit(const Hit& edge) {
    QImage nothing(1, 1, QImage::Format_RGB32);
    const Surface surface(nothing, Target::Screen, Theme(QPalette()), scale_);
    const CrosstabDrawing drawing(*this, layout_, scale_, true);
    const CellTexts& texts = drawing.texts();
    const auto extent = [&](const CellTexts::Text& text) {
        return surface.extent(text.text, texts.looks()[static_cast<std::size_t>(text.look)].font);
    };
    const bool isRow = edge.place.axis == AxisId::Rows;
    const Side& side = layout_.side(edge.place.axis);

    Gesture sized{.kind = Gesture::Kind::Resizing, .from = edge};
    grid::Change change(report(), {support::TextId::UndoAutoResize, support::TextId::RedoAutoResize});
    const auto labelSize = [&](std::size_t heading, bool isAcross) {
        const Size size = extent(texts.heading(side, heading));
        return isAcross == isRow ? size.width + 2 * scale_(Padding) : size.height + scale_(RoundLabel);
    };
    if (edge.isLevelEdge) {
        int needed = 0;
        for (std::size_t i = 0; i < side.headings.size(); ++i)
            if (side.headings[i].level == edge.place.level) needed = std::max(needed, labelSize(i, true));
        if (needed == 0) return;
        size(sized, scale_.stored(needed));
        return change.done();
    }
    for (const MemberRef& member : sizedWith(edge)) {
        int needed = 0;
        for (std::size_t i = 0; i < side.headings.size(); ++i) {
            const Heading& heading = side.headings[i];
            const Position position = view(side.axis).position(heading.index);
            if (heading.blank == 0 && report().axis(side.axis).at(position, 0) == member.member &&
                side.isOneLine(heading))
                needed = std::max(needed, labelSize(i, false));
        }
        for (std::size_t i = 0; i < side.lines.size() && !isRow; ++i)
            for (std::size_t row = 0; row < layout_.rows.lines.size(); ++row)
                if (report().axis(side.axis).at(view(side.axis).position(side.lines[i].index), 0) == member.member)
                    needed = std::max(needed, extent(texts.cell(row, i)).width + 2 * scale_(Padding));
        if (needed == 0) continue;  // out of sight
        sized.members = {member};
        size(sized, scale_.stored(needed));
    }
    if (sized.isChanged) change.done();
}

}  // namespace page
