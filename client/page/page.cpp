#include "client/page/page.h"

#include <utility>

#include "client/page/surface.h"

namespace page {

namespace {

// As stored: at 96 dots an inch.
constexpr int DropWidth = 3;     // of the frame round what a drop would replace
constexpr int CloseToEdge = 20;  // so close to an edge a drag scrolls

}  // namespace

Page::Page(grid::Grid& grid, PageHost& host) : grid_(grid), host_(host), selection_(grid) {}
Page::~Page() = default;

Frame* Page::add(std::string_view name) {
    const Kind* kind = kinds().find(name);
    if (kind == nullptr) return nullptr;
    frames_.push_back(kind->make(*this));
    layOutAgain();
    return frames_.back().get();
}

Frame* Page::active() const {
    return frames_.empty() ? nullptr : frames_.front().get();
}

void Page::layOutAgain() {
    needsLayout_ = true;
    host_.repaint();
}

void Page::layOut(const Surface& surface, Rect window) {
    std::vector<std::unique_ptr<Drawing>> drawings;
    for (const auto& frame : frames_) drawings.push_back(frame->layOut(surface, window, {}));
    drawings_ = std::move(drawings);
    needsLayout_ = false;
}

void Page::draw(Surface& surface) const {
    for (const auto& drawing : drawings_) drawing->draw(surface);
    if (!offer_) return;
    if (offer_.how == grid::Insert::Replace)
        surface.frame(offer_.mark, {.ink = Tone::Mark, .width = surface.scale()(DropWidth)});
    else
        surface.fill(offer_.mark, Tone::Mark);
}

Hit Page::hit(Point point) const {
    for (const auto& drawing : drawings_)
        if (const Hit hit = drawing->hit(point); hit.frame != nullptr) return hit;
    return {};
}

bool Page::pointer(Pointer::Act act, Point at, Qt::KeyboardModifiers keys) {
    const Pointer pointer{act, at, keys, hit(at)};
    Frame* const frame = pressed_ != nullptr ? pressed_ : pointer.hit.frame;
    if (act == Pointer::Act::Press) pressed_ = frame;
    if (act == Pointer::Act::Release) pressed_ = nullptr;
    return frame != nullptr && frame->pointer(pointer);
}

bool Page::key(const Key& key) {
    if (!carried_.empty()) return carryOn(key);
    if (key.key == Qt::Key_M && key.keys == Qt::ControlModifier) return carrySelection();
    return active() != nullptr && active()->key(key);
}

// ---- Drags

bool Page::dragOver(Point at, const Dragged& dragged) {
    carried_.clear();
    const Rect before = offer_.mark;
    Frame* const frame = hit(at).frame;
    offer_ = frame == nullptr ? DropOffer() : frame->drop(at, dragged);
    if (frame != nullptr && frame->scrollNear(at, CloseToEdge)) host_.pointAgain();
    if (offer_.mark != before) drawAgain();
    return static_cast<bool>(offer_);
}

void Page::dragLeave() {
    carried_.clear();
    if (std::exchange(offer_, {})) drawAgain();
}

grid::Outcome Page::drop() {
    const DropOffer offer = offer_;
    dragLeave();
    return offer ? offer.drop() : grid::Outcome::NoTarget;
}

bool Page::carrySelection() {
    const std::vector<grid::MemberRef> members = selection_.members();
    return !members.empty() && carry({grid_.unpack(grid_.pack(members)), false});
}

bool Page::carry(const Dragged& dragged) {
    dragLeave();
    if (active() == nullptr) return false;
    carried_ = active()->offers(dragged);
    if (carried_.empty()) return false;
    offer_ = carried_[at_ = 0];
    drawAgain();
    return true;
}

bool Page::carryOn(const Key& key) {
    const std::size_t count = carried_.size();
    if (key.key == Qt::Key_Escape) return dragLeave(), true;
    if (key.key == Qt::Key_Return || key.key == Qt::Key_Enter) return drop(), true;
    if (key.key == Qt::Key_Right || key.key == Qt::Key_Down) at_ = (at_ + 1) % count;
    if (key.key == Qt::Key_Left || key.key == Qt::Key_Up) at_ = (at_ + count - 1) % count;
    offer_ = carried_[at_];
    drawAgain();
    return true;
}

Scrolling Page::scrolling(Direction direction) const {
    return active() == nullptr ? Scrolling() : active()->scrolling(direction);
}
void Page::scrollTo(Direction direction, std::int64_t place) {
    if (active() != nullptr) active()->scrollTo(direction, place);
    layOutAgain();
}
void Page::scrollBy(Direction direction, int distance) {
    if (active() != nullptr) active()->scrollBy(direction, distance);
    layOutAgain();
}

void Page::hear(grid::Hint hint, const grid::HintInfo& info) {
    if (hint == grid::Hint::Anything || hint == grid::Hint::Drilled) dragLeave();  // the places are no longer there
    for (const auto& frame : frames_) frame->hear(hint, info);
    if (hint == grid::Hint::SelectionChanged || hint == grid::Hint::PlaceMoved) drawAgain();
    if (hint == grid::Hint::Anything || hint == grid::Hint::Drilled) layOutAgain();
}

}  // namespace page
