#include "desktop/frames/childwindow.h"

#include <QAction>
#include <QMenu>
#include <QMouseEvent>

#include "desktop/frames/framearea.h"

namespace desktop {
namespace {

// Both directions are alike: from and to along the one, and along the other.
struct Extent {
    int from, to;
    bool overlaps(const Extent& other) const { return from < other.to && other.from < to; }
};
Extent across(const QRect& rect) {
    return {rect.left(), rect.right() + 1};
}
Extent down(const QRect& rect) {
    return {rect.top(), rect.bottom() + 1};
}

// The nearest of the lines for an edge, as the way to it; 0 when none is near.
class Nearest {
  public:
    explicit Nearest(int range) : best_(range) {}
    void consider(int edge, int line) {
        const int way = line - edge;
        if (way == 0 || std::abs(way) >= std::abs(best_)) return;
        best_ = way;
        found_ = true;
    }
    int way() const { return found_ ? best_ : 0; }

  private:
    int best_;
    bool found_ = false;
};

Extent snappedAlong(Extent before, Extent now, Extent sideways, int length,
                    std::span<const std::pair<Extent, Extent>> others, int range) {
    if (now.from == before.from && now.to == before.to) return now;
    const bool whole = now.to - now.from == before.to - before.from;
    Nearest from(range), to(range);
    from.consider(now.from, 0);
    to.consider(now.to, length);
    for (const auto& [along, besides] : others) {
        if (!sideways.overlaps(besides)) continue;
        from.consider(now.from, along.to);
        to.consider(now.to, along.from);
    }
    if (!whole)
        return {now.from + (now.from != before.from ? from.way() : 0), now.to + (now.to != before.to ? to.way() : 0)};
    const bool byFrom = from.way() && (!to.way() || std::abs(from.way()) <= std::abs(to.way()));
    const int way = byFrom ? from.way() : to.way();
    return {now.from + way, now.to + way};
}

}  // namespace

QRect snapped(const QRect& before, const QRect& now, const QSize& area, std::span<const QRect> others, int range) {
    if (range <= 0) return now;
    std::vector<std::pair<Extent, Extent>> horizontal, vertical;
    for (const QRect& other : others) {
        horizontal.emplace_back(across(other), down(other));
        vertical.emplace_back(down(other), across(other));
    }
    const Extent x = snappedAlong(across(before), across(now), down(now), area.width(), horizontal, range);
    const Extent y = snappedAlong(down(before), down(now), across(now), area.height(), vertical, range);
    return {QPoint(x.from, y.from), QPoint(x.to - 1, y.to - 1)};
}

// Many desktops close with Ctrl+W, which is a command of the programs: with two meanings it would do nothing.
ChildWindow::ChildWindow(int kind) : kind_(kind) {
    for (QAction* action : systemMenu()->actions())
        if (action->shortcuts().contains(QKeySequence("Ctrl+W"))) action->setShortcut(QKeySequence("Ctrl+F4"));
}

// Qt reckons the next place from where the mouse was pressed, so correcting this one doesn't add up.
void ChildWindow::mouseMoveEvent(QMouseEvent* event) {
    const QRect before = geometry();
    QMdiSubWindow::mouseMoveEvent(event);
    const auto* area = dynamic_cast<const FrameArea*>(mdiArea());
    if (!area || geometry() == before || isMaximized() || isMinimized()) return;
    std::vector<QRect> others;
    for (const ChildWindow* window : area->windows())
        if (window != this && window->isVisible()) others.push_back(window->geometry());
    setGeometry(snapped(before, geometry(), area->viewport()->size(), others, area->snapRange()));
}

}  // namespace desktop
