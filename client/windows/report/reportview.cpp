#include "client/windows/report/reportview.h"

#include <limits>
#include <memory>

#include <QDragEnterEvent>
#include <QHelpEvent>
#include <QMimeData>
#include <QPainter>
#include <QScrollBar>
#include <QTimer>
#include <QToolTip>

#include "client/report/report.h"
#include "client/windows/drags.h"
#include "desktop/dialogs/edits.h"
#include "desktop/guard.h"
#include "desktop/lists/drag.h"
#include "desktop/text.h"

namespace windows {
namespace {

constexpr int PointAgainAfter = 50;  // milliseconds, while something is dragged beyond an edge
constexpr int WheelNotch = 120;      // of a mouse that has no finer steps
constexpr int NotchDistance = 60;    // pixels

Qt::CursorShape shape(page::Cursor cursor) {
    switch (cursor) {
        case page::Cursor::ColumnWidth:
            return Qt::SplitHCursor;
        case page::Cursor::RowHeight:
            return Qt::SplitVCursor;
        case page::Cursor::Move:
            return Qt::SizeAllCursor;
        case page::Cursor::Text:
            return Qt::IBeamCursor;
        case page::Cursor::DrillDown:
        case page::Cursor::DrillUp:
        case page::Cursor::DrillDownOrThrough:
        case page::Cursor::DrillThrough:
            return Qt::PointingHandCursor;
        case page::Cursor::Arrow:
            break;
    }
    return Qt::ArrowCursor;
}

int scrollValue(std::int64_t place) {
    return static_cast<int>(std::min<std::int64_t>(place, std::numeric_limits<int>::max()));
}

}  // namespace

ReportView::ReportView(report::Report& report) : report_(report), page_(report.grid(), *this) {
    setObjectName("report");
    setFrameShape(QFrame::NoFrame);
    viewport()->setMouseTracking(true);
    viewport()->setAttribute(Qt::WA_OpaquePaintEvent);
    setAcceptDrops(true);
    page_.use(report.looks(), report.formats());
    for (const page::Direction direction : {page::Direction::Across, page::Direction::Down}) {
        const bool down = direction == page::Direction::Down;
        connect(down ? verticalScrollBar() : horizontalScrollBar(), &QScrollBar::valueChanged, this,
                desktop::guard([this, direction](int place) { page_.scrollTo(direction, place); }));
    }
    report_.add(page_);
    report_.add(*this);
    repaint();
}

ReportView::~ReportView() {
    report_.remove(*this);
    report_.remove(page_);
}

// ---- The picture

void ReportView::repaint() {
    if (mustPrepare_) return;
    mustPrepare_ = true;
    QTimer::singleShot(0, this, [this] { prepare(); });
}

void ReportView::prepare() {
    mustPrepare_ = false;
    const double density = devicePixelRatioF();
    const QSize size = viewport()->size() * density;
    if (size.isEmpty()) return;
    QImage picture(size, QImage::Format_RGB32);
    picture.setDevicePixelRatio(density);
    const bool isWhole = desktop::guarded([&] {
        const page::Rect window{0, 0, picture.width(), picture.height()};
        page::Surface surface(picture, page::Target::Screen, page::Theme(palette()), page::Scale::screen(density));
        surface.fill(window, page::Tone::Ground);
        page_.layOut(surface, window);
        page_.draw(surface);
    });
    if (!isWhole) return;
    picture_ = std::move(picture);
    showScrollBars();
    viewport()->update();
}

void ReportView::showScrollBars() {
    for (const page::Direction direction : {page::Direction::Across, page::Direction::Down}) {
        QScrollBar& bar = *(direction == page::Direction::Down ? verticalScrollBar() : horizontalScrollBar());
        const page::Scrolling scrolling = page_.scrolling(direction);
        const QSignalBlocker quiet(bar);
        bar.setRange(0, scrollValue(scrolling.most));
        bar.setPageStep(scrolling.page);
        bar.setSingleStep(scrolling.step);
        bar.setValue(scrollValue(scrolling.place));
    }
}

void ReportView::paintEvent(QPaintEvent*) {
    QPainter painter(viewport());
    painter.fillRect(viewport()->rect(), palette().base());
    painter.drawImage(0, 0, picture_);
}

void ReportView::resizeEvent(QResizeEvent* event) {
    QAbstractScrollArea::resizeEvent(event);
    repaint();
}

void ReportView::changeEvent(QEvent* event) {
    QAbstractScrollArea::changeEvent(event);
    if (event->type() == QEvent::PaletteChange || event->type() == QEvent::FontChange) prepare();
}

// ---- Pointer and keys

page::Point ReportView::point(const QPointF& place) const {
    const QPointF scaled = place * devicePixelRatioF();
    return {static_cast<int>(scaled.x()), static_cast<int>(scaled.y())};
}

void ReportView::send(page::Pointer::Act act, const QMouseEvent& event) {
    if (page_.pointer(act, point(event.position()), event.modifiers())) emit changed();
}

void ReportView::mousePressEvent(QMouseEvent* event) {
    if (event->button() == Qt::LeftButton) send(page::Pointer::Act::Press, *event);
}

void ReportView::mouseMoveEvent(QMouseEvent* event) {
    if (event->buttons() == Qt::NoButton)
        viewport()->setCursor(shape(page_.hit(point(event->position())).cursor));
    else
        send(page::Pointer::Act::Move, *event);
}

void ReportView::mouseReleaseEvent(QMouseEvent* event) {
    if (event->button() == Qt::LeftButton) send(page::Pointer::Act::Release, *event);
}

void ReportView::mouseDoubleClickEvent(QMouseEvent* event) {
    if (event->button() == Qt::LeftButton) send(page::Pointer::Act::DoubleClick, *event);
}

void ReportView::contextMenuEvent(QContextMenuEvent* event) {
    page_.pointer(page::Pointer::Act::Menu, point(event->pos()), event->modifiers());
}

bool ReportView::viewportEvent(QEvent* event) {
    if (event->type() == QEvent::ToolTip) {
        const auto& help = static_cast<QHelpEvent&>(*event);
        QToolTip::showText(help.globalPos(), desktop::qt(page_.tip(point(help.pos()))), viewport());
        return true;
    }
    return QAbstractScrollArea::viewportEvent(event);
}

// What is typed over a heading becomes its label.
void ReportView::keyPressEvent(QKeyEvent* event) {
    const std::string text = desktop::utf8(event->text());
    const bool isTyped = !event->text().isEmpty() && event->text().front().isPrint() &&
                         !(event->modifiers() & (Qt::ControlModifier | Qt::AltModifier));
    if (page_.key({.key = event->key(), .keys = event->modifiers(), .text = text}) ||
        (isTyped && page_.editLabel(text)))
        emit changed();
    else
        QAbstractScrollArea::keyPressEvent(event);
}

void ReportView::wheelEvent(QWheelEvent* event) {
    const bool isFine = !event->pixelDelta().isNull();
    QPoint distance = isFine ? event->pixelDelta() : event->angleDelta() * NotchDistance / WheelNotch;
    if (event->modifiers() & Qt::ShiftModifier) distance = distance.transposed();
    distance *= devicePixelRatioF();
    if (distance.x()) page_.scrollBy(page::Direction::Across, -distance.x());
    if (distance.y()) page_.scrollBy(page::Direction::Down, -distance.y());
    event->accept();
}

void ReportView::openMenu(const page::Hit& hit, page::Point where) {
    const double density = devicePixelRatioF();
    emit menuWanted(hit, viewport()->mapToGlobal(QPointF(where.x / density, where.y / density).toPoint()));
}

void ReportView::editLabel(page::Rect place, const std::string& label, std::function<void(const std::string&)> done) {
    const double density = devicePixelRatioF();
    const QRectF scaled(place.left / density, place.top / density, place.width() / density, place.height() / density);
    auto* edit = new desktop::InPlaceEdit(label, scaled.toAlignedRect(), viewport());
    connect(edit, &desktop::InPlaceEdit::entered, this,
            desktop::guard([done = std::move(done)](const std::string& text) { done(text); }));
}

// ---- Drags

void ReportView::startDrag(const std::string& bundle, const std::string& label) {
    desktop::startDrag(*viewport(), packed(bundle), label);
}

void ReportView::dragEnterEvent(QDragEnterEvent* event) {
    grid::Bundle bundle = unpacked(*event->mimeData(), report_.grid());
    if (!bundle) return;
    dragged_ = {.what = std::move(bundle)};
    event->accept();
}

void ReportView::dragMoveEvent(QDragMoveEvent* event) {
    pointer_ = event->position();
    dragged_.copies = event->modifiers() & Qt::ControlModifier;
    event->setAccepted(page_.dragOver(point(pointer_), dragged_));
}

void ReportView::pointAgain() {
    QTimer::singleShot(PointAgainAfter, this, desktop::guard([this] { page_.dragOver(point(pointer_), dragged_); }));
}

void ReportView::dragLeaveEvent(QDragLeaveEvent*) {
    page_.dragLeave();
}

void ReportView::dropEvent(QDropEvent* event) {
    event->setAccepted(page_.drop() == grid::Outcome::Done);
    emit changed();
}

void ReportView::hear(grid::Hint, const grid::HintInfo&) {
    emit changed();
}

}  // namespace windows
