/*
 * Places child windows by a layout given in fractions of the area, and keeps them there when the
 * area changes size. arrange() stores the layout, and put() works out one window's rectangle from
 * it, for arrange(), for open() and after a resize. put() also notes the result in the window's
 * `placed_`; resizeEvent() compares this with the present geometry to tell which windows the user
 * has moved.
 */
#include "desktop/frames/framearea.h"

#include <QEvent>
#include <QPointer>
#include <QStyle>

#include "desktop/frames/childwindow.h"
#include "desktop/icons/icon.h"
#include "desktop/text.h"

namespace desktop {
namespace {

// Without any Qt shows its own sign.
QIcon noIcon() {
    QPixmap clear(16, 16);
    clear.fill(Qt::transparent);
    return clear;
}

}  // namespace

FrameArea::FrameArea(QWidget* parent) : QMdiArea(parent) {
    setObjectName("area");
    setFrameShape(QFrame::NoFrame);
    setBackground(palette().dark());
}

// `icon` must not be null, as its first character is read; an empty one gives the transparent
// icon.
ChildWindow* FrameArea::open(QWidget* view, int kind, const std::string& title, const char* icon) {
    auto* window = new ChildWindow(kind);
    window->setAttribute(Qt::WA_DeleteOnClose);
    if (view->objectName().isEmpty()) view->setObjectName(qt(title));
    window->setWidget(view);
    window->setObjectName(qt(title));
    window->setWindowTitle(qt(title));
    window->setWindowIcon(*icon ? desktop::icon(icon) : noIcon());
    // Added before put(), which counts the windows of the same kind in the area's list, and placed
    // before it is shown.
    addSubWindow(window);
    put(*window);
    window->show();
    view->setFocus();
    return window;
}

ChildWindow* FrameArea::find(int kind) const {
    for (ChildWindow* window : windows())
        if (window->kind() == kind) return window;
    return nullptr;
}

std::vector<ChildWindow*> FrameArea::windows() const {
    std::vector<ChildWindow*> windows;
    // The cast is unchecked, so nothing but a ChildWindow may be added to the area; open() keeps
    // to that.
    for (QMdiSubWindow* window : subWindowList(CreationOrder)) windows.push_back(static_cast<ChildWindow*>(window));
    return windows;
}

ChildWindow* FrameArea::active() const {
    return static_cast<ChildWindow*>(activeSubWindow());
}

void FrameArea::show(ChildWindow& window) {
    if (window.isMinimized()) window.showNormal();
    setActiveSubWindow(&window);
}

std::vector<MenuEntry> FrameArea::entries() {
    std::vector<MenuEntry> entries;
    for (ChildWindow* window : windows()) {
        const std::string title = utf8(window->windowTitle().replace(u'&', QStringLiteral("&&")));
        // The first nine windows get the keys 1 to 9, the tenth 0, and the eleventh 1 again. A "&"
        // in a title is doubled to show as itself: "&1 R&&D".
        entries.push_back({.caption = "&" + std::to_string((entries.size() + 1) % 10) + " " + title,
                           .run =
                               [this, window = QPointer(window)] {
                                   // The window may have been closed since the entries were made;
                                   // the pointer is null then and nothing happens.
                                   if (window) show(*window);
                               },
                           .state = CommandState::ticked(window == active())});
    }
    return entries;
}

void FrameArea::arrange(std::span<const Placing> layout) {
    // Kept for windows that are opened later and for changes of size.
    layout_.assign(layout.begin(), layout.end());
    for (ChildWindow* window : windows()) {
        if (window->isMinimized() || window->isMaximized()) window->showNormal();
        put(*window);
    }
    // Where they overlap, the layout's first ones are in front, but for the active one.
    QMdiSubWindow* active = activeSubWindow();
    // Runs backwards, as each raise() puts a window above those raised before.
    for (std::size_t i = layout_.size(); i-- > 0;)
        for (ChildWindow* window : windows())
            if (window->kind() == layout_[i].kind) window->raise();
    if (active) active->raise();
}

void FrameArea::put(ChildWindow& window) {
    // Counts the windows of this kind opened earlier: the third one stands two title heights lower
    // and further right.
    int before = 0;
    for (const ChildWindow* other : windows()) {
        if (other == &window) break;
        before += other->kind() == window.kind();
    }
    const int offset = before * style()->pixelMetric(QStyle::PM_TitleBarHeight, nullptr, &window);
    const float width = static_cast<float>(viewport()->width()), height = static_cast<float>(viewport()->height());
    for (const auto& [kind, place] : layout_) {
        if (kind != window.kind()) continue;
        const int left = static_cast<int>(width * place.x) + offset, top = static_cast<int>(height * place.y) + offset;
        // Edges are computed rather than widths, so neighbours meet without a gap: in 1001 pixels,
        // a window up to 0.25 ends at 250, where the one from 0.25 begins. The far edges stop at
        // the viewport's, so an offset window gets smaller instead of reaching out.
        const int right = std::min(static_cast<int>(width * (place.x + place.width)) + offset, viewport()->width());
        const int bottom = std::min(static_cast<int>(height * (place.y + place.height)) + offset, viewport()->height());
        window.setGeometry(left, top, right - left, bottom - top);
        // Read back instead of taken from the numbers above, since a minimum size may have changed
        // them; resizeEvent() would otherwise take the window for a moved one.
        window.placed_ = window.geometry();
        return;
    }
}

void FrameArea::resizeEvent(QResizeEvent* event) {
    // Collected before the base handler, which may itself change the geometry of windows. A window
    // that the user has moved isn't in the list and stays where it is.
    std::vector<ChildWindow*> standing;
    for (ChildWindow* window : windows())
        if (window->geometry() == window->placed_) standing.push_back(window);
    QMdiArea::resizeEvent(event);
    for (ChildWindow* window : standing) put(*window);
}

void FrameArea::changeEvent(QEvent* event) {
    // The background is a copy of the palette's brush and doesn't follow a new palette by itself.
    if (event->type() == QEvent::PaletteChange) setBackground(palette().dark());
    QMdiArea::changeEvent(event);
}

}  // namespace desktop
