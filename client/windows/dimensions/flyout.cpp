/*
 * Shows the categories of one dimension in a popup, with a second list behind an entry's arrow,
 * and passes the chosen category to the caller. The popup gets the pointer and the keys for both
 * lists: eventFilter sends the second list's mouse events to the same handlers, which work with
 * screen positions and ask listAt whose they are. choose closes the flyout before it reports the
 * category. The way to the category is kept on the dimension line, and the next flyout for that
 * place starts from it.
 */
#include "client/windows/dimensions/flyout.h"

#include <algorithm>

#include <QKeyEvent>
#include <QMouseEvent>

#include "client/cube/cube.h"
#include "desktop/guard.h"

namespace windows {
namespace {

constexpr std::chrono::milliseconds LeavesAfter{400}, ScrollsEvery{100};
constexpr int PageStep = 11;
constexpr int WheelNotch = 120;

std::size_t placeOnLine(const cube::DimensionLine& line, const cube::Dimension& dimension) {
    // Measures are looked up by the active measure place, other dimensions by themselves.
    return dimension.isMeasures() ? line.activeMeasurePlace() : line.find(dimension);
}

}  // namespace

Flyout* Flyout::open(QWidget& from, const FlyoutRequest& request, Chosen chosen) {
    const std::size_t place = request.place.value_or(placeOnLine(request.cube.line(), request.dimension));
    // A dimension that isn't on the line gets no flyout, so callers have to check for null.
    if (place == cube::DimensionLine::None) return nullptr;
    auto* flyout = new Flyout(from, request, place, std::move(chosen));
    flyout->openAt(request.at, false);
    return flyout;
}

Flyout::Flyout(QWidget& from, const FlyoutRequest& request, std::size_t place, Chosen chosen)
    : FlyoutList(request.cube, flyoutOf(request.cube.line().shown(place), request.cube.line().drillPath(place)), &from,
                 Qt::Popup),
      request_(request),
      place_(place),
      chosen_(std::move(chosen)) {
    // Closing deletes the object. No one else owns it, and pointers to it have to notice that it
    // goes.
    setAttribute(Qt::WA_DeleteOnClose);
    setAttribute(Qt::WA_NoMouseReplay);  // the click that closes it does nothing else
    setFocusPolicy(Qt::StrongFocus);
    setFocus();
    leaves_.setSingleShot(true);
    leaves_.setInterval(LeavesAfter);
    connect(&leaves_, &QTimer::timeout, this, &QWidget::close);
    scrolls_.setInterval(ScrollsEvery);
    // Repeats until the list can't scroll further. scrolled_ and strip_ are set by mousePressEvent
    // before it starts this timer.
    connect(&scrolls_, &QTimer::timeout, this, [this] {
        if (!scrolled_->scroll(strip_)) scrolls_.stop();
    });
}

// ---- The list behind an arrow

void Flyout::openBehind(int entry) {
    // The pointer sends many moves over the same arrow; the list that is open already stays.
    if (behind_ && opener_ == entry) return;
    closeBehind();
    desktop::guarded([&] {
        behind_ = std::make_unique<FlyoutList>(
            request_.cube, listBehind(request_.cube, content(), static_cast<std::size_t>(entry)), this, Qt::ToolTip);
        opener_ = entry;
        behind_->installEventFilter(this);
        const QRect opener = placeOf(entry);
        behind_->openAt({mapToGlobal(opener.topLeft()), opener.size()}, true);
    });
}

void Flyout::closeBehind() {
    // The timer may be scrolling the list that is about to be deleted, so it stops first.
    scrolls_.stop();
    behind_.reset();
    opener_ = None;
}

// The popup gets all of the pointer, and shares it with the list behind an arrow.
FlyoutList* Flyout::listAt(const QPoint& onScreen) {
    if (behind_ && behind_->geometry().contains(onScreen)) return behind_.get();
    return geometry().contains(onScreen) ? this : nullptr;
}

bool Flyout::eventFilter(QObject* object, QEvent* event) {
    // Once closeBehind has run, behind_ is null and no object matches it.
    if (object != behind_.get()) return FlyoutList::eventFilter(object, event);
    switch (event->type()) {
        case QEvent::MouseMove:
            mouseMoveEvent(static_cast<QMouseEvent*>(event));
            return true;
        case QEvent::MouseButtonPress:
            mousePressEvent(static_cast<QMouseEvent*>(event));
            return true;
        case QEvent::MouseButtonRelease:
            mouseReleaseEvent(static_cast<QMouseEvent*>(event));
            return true;
        default:
            return false;
    }
}

// ---- Pointer

void Flyout::mouseMoveEvent(QMouseEvent* event) {
    const QPoint onScreen = event->globalPosition().toPoint();
    FlyoutList* list = listAt(onScreen);
    if (!list) {
        // Back over the folder that opened it, the flyout stays.
        if (request_.at.contains(onScreen)) return leaves_.stop();
        // The callback may have closed this flyout and opened another, so nothing more is done
        // here.
        if (elsewhere_ && elsewhere_(onScreen)) return;
        // Not restarted while it runs: the 400 ms count from when the pointer left, not from its
        // last move.
        if (!leaves_.isActive()) leaves_.start();
        return;
    }
    leaves_.stop();
    const QPoint where = list->mapFromGlobal(onScreen);
    const int entry = list->entryAt(where);
    if (entry != None) list->setCurrent(entry);
    // Only entries of the first list have a list behind them that opens or closes here.
    if (list != this) return;
    if (isOnArrow(where))
        openBehind(entry);
    else if (behind_ && entry != None && entry != opener_)
        closeBehind();
}

void Flyout::mousePressEvent(QMouseEvent* event) {
    const QPoint onScreen = event->globalPosition().toPoint();
    FlyoutList* list = listAt(onScreen);
    if (!list) {
        close();
        return;
    }
    strip_ = list->stripAt(list->mapFromGlobal(onScreen));
    // Strip 0 is no scroll strip, so the press counts for an entry. What is chosen is decided at
    // the release.
    isPressed_ = strip_ == 0;
    if (isPressed_) return;
    // Scrolling moves the entry away from the list that hangs on it.
    if (list == this) closeBehind();
    scrolled_ = list;
    // The first step comes at once, the next ones every 100 ms while the button is held.
    if (list->scroll(strip_)) scrolls_.start();
}

void Flyout::mouseReleaseEvent(QMouseEvent* event) {
    scrolls_.stop();
    // A release counts only after a press that began here outside the strips, so letting go after
    // scrolling chooses nothing.
    if (!std::exchange(isPressed_, false)) return;
    const QPoint onScreen = event->globalPosition().toPoint();
    FlyoutList* list = listAt(onScreen);
    if (!list) return;
    const QPoint where = list->mapFromGlobal(onScreen);
    const int entry = list->entryAt(where);
    if (entry == None) return;
    if (list->isOnArrow(where))
        openBehind(entry);
    else
        choose(*list, entry);
}

void Flyout::wheelEvent(QWheelEvent* event) {
    FlyoutList* list = listAt(event->globalPosition().toPoint());
    if (!list) return;
    if (list == this) closeBehind();
    // Two notches up, 240, scroll by -6. A touchpad's smaller 40 gives 0 notches and moves by a
    // single entry, -1.
    const int notches = event->angleDelta().y() / WheelNotch;
    list->scroll(notches != 0 ? -3 * notches : event->angleDelta().y() > 0 ? -1 : 1);
}

// ---- Keys

FlyoutList& Flyout::active() {
    // The list behind gets the keys only once it has a current entry. One that the pointer merely
    // opened leaves them with the first list.
    return behind_ && behind_->current() != None ? *behind_ : *this;
}

void Flyout::keyPressEvent(QKeyEvent* event) {
    FlyoutList& list = active();
    switch (event->key()) {
        case Qt::Key_Up:
            return list.moveBy(-1);
        case Qt::Key_Down:
            return list.moveBy(1);
        case Qt::Key_PageUp:
            return list.moveBy(-PageStep);
        case Qt::Key_PageDown:
            return list.moveBy(PageStep);
        case Qt::Key_Home:
            return list.setCurrent(0);
        case Qt::Key_End:
            return list.setCurrent(list.count() - 1);
        case Qt::Key_Right:
            if (&list != this || current() == None || !content().opens(static_cast<std::size_t>(current()))) return;
            openBehind(current());
            // Gives the new list a current entry, which makes it the active one for the next key.
            // It is null if it couldn't be made.
            if (behind_) behind_->setCurrent(0);
            return;
        case Qt::Key_Left:
            return closeBehind();
        case Qt::Key_Space:
            // In the middle of typing, a space belongs to the text; otherwise it chooses, as
            // Return does.
            if (list.isTyping()) return list.type(event->text());
            [[fallthrough]];
        case Qt::Key_Return:
        case Qt::Key_Enter:
            if (list.current() != None) choose(list, list.current());
            return;
        case Qt::Key_Escape:
            close();
            return;
        default:
            if (!event->text().isEmpty() && event->text().front().isPrint())
                desktop::guarded([&] { list.type(event->text()); });
    }
}

// ---- The choice

void Flyout::choose(const FlyoutList& list, int entry) {
    const auto at = static_cast<std::size_t>(entry);
    // Looked up before closing, since `list` may be the one behind the arrow, which goes with the
    // flyout.
    const cube::Category category = request_.cube.category(list.content().ids[at]);
    cube::DimensionLine& line = request_.cube.line();
    // Copies: the flyout is gone when the choice has been dealt with.
    desktop::guarded(
        [&line, category, way = wayTo(request_.cube, list.content(), at), chosen = chosen_, place = place_, this] {
            close();
            chosen(category);
            // The way is kept only if the choice took effect. If the line shows something else by
            // now, the path would lead to the wrong category.
            if (line.shown(place) == category) line.setDrillPath(place, way);
        });
}

}  // namespace windows
