#include "client/page/page.h"

#include "client/page/surface.h"

namespace page {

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
    return active() != nullptr && active()->key(key);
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
    for (const auto& frame : frames_) frame->hear(hint, info);
    if (hint == grid::Hint::SelectionChanged || hint == grid::Hint::PlaceMoved) drawAgain();
    if (hint == grid::Hint::Anything || hint == grid::Hint::Drilled) layOutAgain();
}

}  // namespace page
