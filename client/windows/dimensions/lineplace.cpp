// Where the dimension line stands, and the drags that lead there: of the line itself by an empty spot, of its lower
// edge for more rows, and of categories onto it.
#include <QApplication>
#include <QBoxLayout>
#include <QDropEvent>
#include <QMimeData>
#include <QStatusTipEvent>
#include <QToolButton>

#include "client/cube/cube.h"
#include "client/page/page.h"
#include "client/report/report.h"
#include "client/windows/dimensions/dimensionbar.h"
#include "client/windows/dimensions/folder.h"
#include "client/windows/drags.h"
#include "desktop/guard.h"
#include "desktop/lists/drag.h"
#include "desktop/text.h"

namespace windows {
namespace {

using LineSide = actions::DimensionFolders::Side;
using support::TextId;

constexpr int EdgeWidth = 4;  // in which the line can be made higher
constexpr int FloatingWidth = 600;

}  // namespace

// ---- The line itself

void DimensionBar::showEvent(QShowEvent* event) {
    // Once home_ is set, later shows, such as those that stand() causes, end at the next line and
    // don't install the filter twice.
    QWidget::showEvent(event);
    if (home_ || isWindow()) return;
    home_ = parentWidget();
    home_->installEventFilter(this);
    // Queued, because stand() takes the line out of its layout and shows it again, which has to
    // wait until this show event is through.
    QMetaObject::invokeMethod(
        this, [this] { stand(); }, Qt::QueuedConnection);
}

// Brings the widget in line with kept_, so callers change kept_ first and then come here. The
// report's widget stays the parent in both states, whether the line is a tool window or a part of
// the layout.
void DimensionBar::stand() {
    if (!home_) return;
    auto* places = qobject_cast<QBoxLayout*>(home_->layout());
    if (kept_.isFloating) {
        const auto [left, top, right, bottom] = kept_.corners;
        if (!isWindow()) setParent(home_, Qt::Tool);
        setWindowTitle(desktop::qt(std::string(support::text(TextId::DimensionLineTitle)) + scene_.report.name()));
        // Corners without a width get FloatingWidth: left 100 and right 100 give 600 pixels. The
        // height never falls below the size hint.
        QRect place(left, top, right > left ? right - left : FloatingWidth,
                    std::max(bottom - top, sizeHint().height()));
        // The screen on which it was left may be gone.
        if (!QApplication::screenAt(place.center())) place.moveCenter(home_->window()->geometry().center());
        setGeometry(place);
        show();
    } else if (places) {
        // Taken out first, so that count() covers the others alone: with two of them left, index 2
        // puts the line last.
        places->removeWidget(this);
        if (isWindow()) setParent(home_, Qt::Widget);
        places->insertWidget(kept_.side == LineSide::Above ? 0 : places->count(), this);
        show();
    }
    lay();
}

void DimensionBar::keepPlace() {
    // closeEvent() clears isFloating while the line is still a window, and a move in between must
    // not be recorded.
    if (!isWindow() || !isVisible() || !kept_.isFloating) return;
    const QRect place = geometry();
    // The far corners are position plus size, since QRect::right() is one less: x 100 and width
    // 600 give 700, from which stand() gets 600 again.
    kept_.corners = {place.x(), place.y(), place.x() + place.width(), place.y() + place.height()};
}

void DimensionBar::moveEvent(QMoveEvent*) {
    keepPlace();
}

// Closed, the floating line goes back to the report.
void DimensionBar::closeEvent(QCloseEvent* event) {
    QWidget::closeEvent(event);
    if (!isWindow()) return;
    kept_.isFloating = false;
    // Qt hides the widget once this handler returns, so a show() from here would be undone;
    // stand() waits in the queue until then.
    QMetaObject::invokeMethod(
        this, [this] { stand(); }, Qt::QueuedConnection);
}

// A floating line is hidden while its report is.
bool DimensionBar::eventFilter(QObject* object, QEvent* event) {
    if (object == home_ && isWindow()) {
        if (event->type() == QEvent::Hide) hide();
        if (event->type() == QEvent::Show) show();
    }
    return QWidget::eventFilter(object, event);
}

void DimensionBar::mousePressEvent(QMouseEvent* event) {
    if (event->button() != Qt::LeftButton) return;
    grabbed_ = event->position().toPoint();
    // Decided once at the press, so a drag stays one for rows or one for the place wherever the
    // mouse goes. With a height of 40 the edge begins at y 36.
    sizesRows_ = !isWindow() && grabbed_->y() >= height() - EdgeWidth;
}

void DimensionBar::mouseMoveEvent(QMouseEvent* event) {
    const QPoint at = event->position().toPoint();
    if (!grabbed_) return setCursor(!isWindow() && at.y() >= height() - EdgeWidth ? Qt::SplitVCursor : Qt::ArrowCursor);
    if (sizesRows_) {
        // y counts from the top of the line and so gives the rows directly: at a row height of 20,
        // y 50 makes 2 rows, and y -30 is held at 1.
        const int rows = std::clamp(at.y() / rowHeight(), 1, 10);
        if (std::exchange(rows_, rows) == rows) return;
        updateGeometry();
        lay();
    } else if ((at - *grabbed_).manhattanLength() >= QApplication::startDragDistance()) {
        setCursor(Qt::ClosedHandCursor);
    }
}

// Near the upper or lower edge of the report it stands there; elsewhere it floats.
void DimensionBar::mouseReleaseEvent(QMouseEvent* event) {
    const auto grabbed = std::exchange(grabbed_, std::nullopt);
    setCursor(Qt::ArrowCursor);
    const QPoint at = event->position().toPoint();
    // A drag for rows ends here, its flag taken back in the same test. A press that hardly moved
    // counts as a click and leaves the place alone.
    if (!grabbed || !home_ || std::exchange(sizesRows_, false) ||
        (at - *grabbed).manhattanLength() < QApplication::startDragDistance())
        return;
    const QPoint onScreen = event->globalPosition().toPoint(), inHome = home_->mapFromGlobal(onScreen);
    // In a report 400 high the line docks above up to y 100 and below from y 300; between these it
    // floats.
    const int quarter = home_->height() / 4;
    const bool isInside = home_->rect().contains(inHome);
    kept_.isFloating = !isInside || (inHome.y() > quarter && inHome.y() < home_->height() - quarter);
    if (kept_.isFloating) {
        // The grabbed point stays under the mouse: released at (500, 300) after a grab at (20,
        // 10), the corner is (480, 290).
        const QPoint corner = onScreen - *grabbed;
        const int width = isWindow() ? this->width() : FloatingWidth;
        kept_.corners = {corner.x(), corner.y(), corner.x() + width, corner.y() + height()};
    } else {
        kept_.side = inHome.y() <= quarter ? LineSide::Above : LineSide::Below;
    }
    stand();
}

// ---- Categories

Folder* DimensionBar::folderAt(const QPoint& where) const {
    for (const auto& folder : folders_)
        if (folder->isVisible() && folder->geometry().contains(where)) return folder.get();
    return nullptr;
}

void DimensionBar::drag(const Folder& folder) {
    const cube::Category shown = scene_.report.cube().line().shown(folder.place());
    const QmdsId id = shown.id();
    desktop::startDrag(*this, packed(scene_.report.grid().pack({&id, 1}, {})), shown.label(), "", Qt::CopyAction);
}

// A folder takes the categories of its dimension. The button before them does what the strip of layers does: members
// of this very report move there, unless Ctrl is held.
DimensionBar::Landing DimensionBar::landingOf(const QDropEvent& event) const {
    Landing landing;
    desktop::guarded([&] {
        const bool isOverLayers = layers_->geometry().contains(event.position().toPoint());
        // A subset found here outlasts the return for an empty bundle below. It may be
        // ForeignSubset, which is enough to mark the button; dropEvent() reads the data again.
        if (const auto subset = unpackedSubset(*event.mimeData(), scene_.report); subset && isOverLayers)
            landing = {.effect = TextId::DropSubsetsAsLayers, .dragged = {.what = *subset, .copies = true}};
        grid::Bundle bundle = unpacked(*event.mimeData(), scene_.report.grid());
        if (bundle.categories.empty()) return;
        const QPoint at = event.position().toPoint();
        if (Folder* folder = folderAt(at)) {
            const cube::Category category = scene_.report.cube().category(bundle.categories.front());
            if (category.dimension() != scene_.report.cube().line().dimension(folder->place())) return;
            landing = {.effect = TextId::DropFilters, .folder = folder, .category = category};
        } else if (isOverLayers) {
            const bool isOwn = !bundle.originals.empty(), copies = event.modifiers() & Qt::ControlModifier;
            if (isOwn && scene_.report.grid().mode() == grid::Mode::Explorer) return;
            landing.effect = isOwn && !copies ? TextId::DropMovesToLayers : TextId::DropAsLayers;
            landing.dragged = {.what = std::move(bundle), .copies = !isOwn || copies};
        }
    });
    return landing;
}

void DimensionBar::mark(const Landing& landing) {
    for (const auto& folder : folders_) folder->setMarks(false, folder.get() == landing.folder);
    layers_->setDown(landing.effect && !landing.folder);
    QStatusTipEvent status(landing.effect ? desktop::qt(support::text(*landing.effect)) : QString());
    // A floating line is a window of its own, so the tip goes to the report's window instead.
    QApplication::sendEvent(home_ ? home_->window() : window(), &status);
}

void DimensionBar::dragEnterEvent(QDragEnterEvent* event) {
    // Qt sends no moves to a widget that refused the enter, so data of whatever format is let in
    // here and judged by position in dragMoveEvent().
    event->setAccepted(!event->mimeData()->formats().isEmpty());
}

void DimensionBar::dragMoveEvent(QDragMoveEvent* event) {
    const Landing landing = landingOf(*event);
    mark(landing);
    event->setAccepted(landing.effect.has_value());
}

void DimensionBar::dragLeaveEvent(QDragLeaveEvent*) {
    mark({});
}

void DimensionBar::dropEvent(QDropEvent* event) {
    const Landing landing = landingOf(*event);
    mark({});
    event->setDropAction(Qt::CopyAction);
    event->setAccepted(landing.effect.has_value());
    if (!landing.effect) return;
    // An int in dragged is a subset. dropSubset() turns a foreign one into a key of this report
    // before the lambda places it, so ForeignSubset itself doesn't reach dropOnLayers().
    desktop::guarded([&] {
        if (landing.folder)
            choose(landing.category);
        else if (std::holds_alternative<int>(landing.dragged.what))
            dropSubset(*event->mimeData(), scene_,
                       [this](int subset) { return scene_.page.dropOnLayers({.what = subset, .copies = true}); });
        else
            scene_.page.dropOnLayers(landing.dragged);
    });
}

}  // namespace windows
