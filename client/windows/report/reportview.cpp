/*
 * Keeps a picture of the report's page ready for painting, and turns window events into calls on
 * that page. A call of repaint() only books prepare(), which lays out and draws into picture_ and
 * then sets the scroll bars; paintEvent just copies the picture. When paged_ has a value, the page
 * is drawn on a sheet of paper, and drawPage() leaves pagePlace_, pageUnit_ and pageScroll_
 * behind. From these, point() and inWindow() convert between window and page, so positions fit the
 * picture drawn last. What the page wants from its window comes back through the PageHost methods.
 */
#include "client/windows/report/reportview.h"

#include <algorithm>
#include <limits>
#include <memory>

#include <QDragEnterEvent>
#include <QHelpEvent>
#include <QMimeData>
#include <QPainter>
#include <QScopedValueRollback>
#include <QScrollBar>
#include <QTimer>
#include <QToolTip>

#include "client/charts/displays.h"
#include "client/page/crosstab/crosstab.h"
#include "client/report/report.h"
#include "client/windows/dimensions/flyout.h"
#include "client/windows/drags.h"
#include "desktop/dialogs/busy.h"
#include "desktop/dialogs/edits.h"
#include "desktop/drawing.h"
#include "desktop/guard.h"
#include "desktop/lists/drag.h"
#include "desktop/palette.h"
#include "desktop/text.h"

namespace windows {
namespace {

constexpr int PointAgainAfter = 50;  // milliseconds, while something is dragged beyond an edge or under way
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

// Scroll bars count in int, while the page's places have 64 bits. A place of 3,000,000,000 ends at
// 2,147,483,647 here; a bare cast would make it negative. Only the upper end is limited.
int scrollValue(std::int64_t place) {
    return static_cast<int>(std::min<std::int64_t>(place, std::numeric_limits<int>::max()));
}

}  // namespace

// The view keeps a reference to the report, which must therefore outlive it.
ReportView::ReportView(report::Report& report, const Wishes& wishes)
    : report_(report), page_(report.grid(), *this), texts_(report, page_) {
    page_.setNewCrosstabs(wishes.crosstab);
    page_.setChartLimit(wishes.chartLimit);
    // The number is copied into the function, because wishes may be gone by the time the page
    // calls it.
    page_.setFirstDisplay(
        [first = wishes.firstDisplay](page::Page& page) { charts::add(page, charts::displayOf(first)); });
    setObjectName("report");
    setFrameShape(QFrame::NoFrame);
    // Without tracking, moves arrive only while a button is down, and the cursor couldn't change
    // its shape on the way.
    viewport()->setMouseTracking(true);
    // Qt then doesn't clear the viewport before painting, so paintEvent has to cover all of it.
    viewport()->setAttribute(Qt::WA_OpaquePaintEvent);
    setAcceptDrops(true);
    page_.use(report.looks(), report.formats());
    for (const page::Direction direction : {page::Direction::Across, page::Direction::Down}) {
        const bool down = direction == page::Direction::Down;
        connect(down ? verticalScrollBar() : horizontalScrollBar(), &QScrollBar::valueChanged, this,
                desktop::guard([this, direction](int place) { scroll(direction, place); }));
    }
    report_.add(page_);
    report_.add(*this);
    repaint();
}

// page_ is a member and still whole here; it has to leave the report before it is destroyed.
ReportView::~ReportView() {
    report_.remove(*this);
    report_.remove(page_);
}

// ---- The picture

void ReportView::repaint() {
    // One timer serves all calls that come before it fires: ten changes in one handler give one
    // picture. Zero milliseconds means as soon as control is back in the event loop, and the timer
    // dies with this view.
    if (mustPrepare_) return;
    mustPrepare_ = true;
    QTimer::singleShot(0, this, [this] { prepare(); });
}

// While something is under way the report may be half changed, and the last picture stays.
void ReportView::prepare() {
    // mustPrepare_ stays true while waiting, so that calls of repaint() in the meantime add no
    // timers of their own.
    if (desktop::Busy::running()) {
        QTimer::singleShot(PointAgainAfter, this, [this] { prepare(); });
        return;
    }
    // Cleared before drawing, so that a repaint() asked for during the layout books a new run
    // instead of being lost.
    mustPrepare_ = false;
    // In device pixels: a viewport of 800 by 600 at a ratio of 1.5 needs a picture of 1200 by 900.
    // For an empty viewport nothing is drawn; resizeEvent asks again once it has a size.
    const QSize size = viewport()->size() * devicePixelRatioF();
    if (size.isEmpty()) return;
    // picture_ is assigned only after drawn() has returned. If that fails, the old picture stays
    // together with the scroll bars that belong to it.
    if (!desktop::guarded([&] { picture_ = drawn(size); })) return;
    showScrollBars();
    viewport()->update();
}

QImage ReportView::drawn(const QSize& size) {
    const double density = devicePixelRatioF();
    QImage picture(size, QImage::Format_RGB32);
    picture.setDevicePixelRatio(density);
    if (paged_) {
        drawPage(picture);
        return picture;
    }
    {
        // This block ends the surface before drawHint() opens a painter on the same picture, since
        // Qt allows a paint device only one active painter. A new image has undefined pixels,
        // hence the fill before anything else.
        const page::Rect window{0, 0, size.width(), size.height()};
        page::Surface surface(picture, page::Target::Screen, page::Theme(palette()), page::Scale::screen(density));
        surface.fill(window, page::Tone::Ground);
        page_.layOut(surface, window);
        page_.draw(surface);
    }
    drawHint(picture);
    return picture;
}

// A new Reporter report doesn't show by itself how it begins, nor why there are no figures yet.
void ReportView::drawHint(QImage& picture) const {
    const auto lacks = [this](grid::AxisId axis, grid::List list) {
        return report_.grid().axis(axis).count(list) == 0;
    };
    if (dynamic_cast<const page::Crosstab*>(page_.active()) == nullptr) return;  // charts say so themselves
    const bool lacksRows = lacks(grid::AxisId::Rows, grid::List::Actual);
    const bool lacksColumns = lacks(grid::AxisId::Columns, grid::List::Actual);
    // The hidden cases are reached only when both axes have entries in Actual; an axis without any
    // has nothing to hide.
    QString hint;
    if (lacksRows && lacksColumns)
        hint = QStringLiteral("Drag folders from the dimension line to the left and the upper edge.");
    else if (lacksColumns)
        hint = QStringLiteral("Drag a folder from the dimension line to the upper edge, too.");
    else if (lacksRows)
        hint = QStringLiteral("Drag a folder from the dimension line to the left edge, too.");
    else if (lacks(grid::AxisId::Rows, grid::List::Current))
        hint = QStringLiteral("All rows are hidden.");
    else if (lacks(grid::AxisId::Columns, grid::List::Current))
        hint = QStringLiteral("All columns are hidden.");
    if (hint.isEmpty()) return;
    if (lacksRows && lacksColumns && report_.grid().mode() == grid::Mode::Reporter)
        hint += QStringLiteral("\nExplorer reports show figures at once: the preferences can open every cube as one.");
    QPainter painter(&picture);
    painter.setFont(font());
    painter.setPen(desktop::tone(palette(), desktop::Tone::Quiet));
    painter.drawText(viewport()->rect(), Qt::AlignCenter | Qt::TextWordWrap, hint);
}

// The paper is a picture of its own, which lies on the desk.
void ReportView::drawPage(QImage& picture) {
    // Page coordinates count a hundred to the inch, so a margin of 7.5 tenths of an inch becomes
    // 75. Fractions are cut off.
    constexpr double UnitsPerInch = 100;
    const report::PageLayout& layout = report_.pageLayout();
    const report::PageSize sheet = layout.sheet(), printable = layout.printable();
    const auto margin = [](float tenths) { return static_cast<int>(tenths / report::TenthsInAnInch * UnitsPerInch); };
    const int left = margin(layout.margins.left), top = margin(layout.margins.top);
    const page::Rect area{left, top, left + printable.width, top + printable.height};
    const page::Size size{sheet.width, sheet.height};
    if (!(page_.paper().size == size && page_.paper().printable == area)) page_.setPaper({size, area});
    pagePlace_ = page::placePage({picture.width(), picture.height()}, {sheet.width, sheet.height}, *paged_);
    // A sheet 850 units wide that is given 1275 pixels makes 1.5 pixels for each unit.
    pageUnit_ = double(pagePlace_.width()) / sheet.width;

    QImage paper(pagePlace_.width(), pagePlace_.height(), QImage::Format_RGB32);
    paper.fill(Qt::white);  // the sheet may end within the last pixels
    // The first product is the pixels that an inch of paper gets; divided by the image's own
    // resolution it becomes a zoom. With 1.5 pixels for each unit and 96 dots per inch this is 1.5
    // * 100 / 96 = 1.5625.
    const double zoom = pageUnit_ * UnitsPerInch / paper.logicalDpiX();
    {
        page::Surface surface(paper, page::Target::Preview, page::Theme::paper(), page::Scale::paper(1, zoom));
        surface.fill({0, 0, sheet.width, sheet.height}, formats::White);
        page_.layOut(surface, area);
        page_.draw(surface);
    }
    // The gap above the paper is counted again below it. With top 20, bottom 1320 and a picture
    // 900 high, 440 pixels are out of sight. The clamp matters after the window has grown, when
    // the old position may lie beyond the new end.
    const int hidden = std::max(0, pagePlace_.bottom + pagePlace_.top - picture.height());
    pageScroll_ = std::clamp(pageScroll_, 0, hidden);
    // pagePlace_ is in device pixels, so the painter must not scale by the density. The ratio is
    // set again after the painter has ended, or paintEvent would show the picture too large.
    picture.setDevicePixelRatio(1);
    QPainter painter(&picture);
    painter.fillRect(picture.rect(), palette().dark());
    const QPoint corner(pagePlace_.left, pagePlace_.top - pageScroll_);
    painter.drawImage(corner, paper);
    painter.setPen(desktop::tone(palette(), desktop::Tone::StrongLine, QPalette::Window));
    painter.drawRect(QRect(corner, paper.size()).adjusted(-1, -1, 0, 0));
    painter.end();
    picture.setDevicePixelRatio(devicePixelRatioF());
}

// Another fit gives the paper another height, so the old scroll position would mean a different
// place on it.
void ReportView::showPaged(std::optional<page::Fit> fit) {
    paged_ = fit;
    pageScroll_ = 0;
    repaint();
}

// Both bars end here. Changes made by showScrollBars() itself are dropped, or they would come back
// to the page as wishes to scroll. With a sheet shown, the direction doesn't matter, as the
// horizontal bar then has the range 0 to 0.
void ReportView::scroll(page::Direction direction, int place) {
    if (showsPlace_) return;
    if (!paged_) return page_.scrollTo(direction, place);
    pageScroll_ = place;
    repaint();
}

// The bars tell their own changes to the window, which shows and hides them.
void ReportView::showScrollBars() {
    const QScopedValueRollback showing(showsPlace_, true);
    // A page as wide as the window would else grow and shrink with its bar.
    setVerticalScrollBarPolicy(paged_ == page::Fit::Width ? Qt::ScrollBarAlwaysOn : Qt::ScrollBarAsNeeded);
    for (const page::Direction direction : {page::Direction::Across, page::Direction::Down}) {
        const bool isDown = direction == page::Direction::Down;
        QScrollBar& bar = *(isDown ? verticalScrollBar() : horizontalScrollBar());
        page::Scrolling scrolling = page_.scrolling(direction);
        if (paged_) {
            const int height = picture_.height(), hidden = pagePlace_.bottom + pagePlace_.top - height;
            scrolling = {
                .place = pageScroll_, .most = isDown ? std::max(0, hidden) : 0, .page = height, .step = NotchDistance};
        }
        // The range comes before the value, because a bar clips its value to the range it has:
        // with an old end of 100, a place of 300 would become 100.
        bar.setRange(0, scrollValue(scrolling.most));
        bar.setPageStep(scrolling.page);
        bar.setSingleStep(scrolling.step);
        bar.setValue(scrollValue(scrolling.place));
    }
}

// After a resize the picture may still be smaller than the viewport, and before the first
// prepare() there is none; the fill covers what it leaves free.
void ReportView::paintEvent(QPaintEvent*) {
    QPainter painter(viewport());
    painter.fillRect(viewport()->rect(), palette().base());
    painter.drawImage(0, 0, picture_);
}

void ReportView::resizeEvent(QResizeEvent* event) {
    QAbstractScrollArea::resizeEvent(event);
    repaint();
}

// Colours and font are drawn into the picture, so painting the old one again wouldn't show the
// change.
void ReportView::changeEvent(QEvent* event) {
    QAbstractScrollArea::changeEvent(event);
    if (event->type() == QEvent::PaletteChange || event->type() == QEvent::FontChange) prepare();
}

// ---- Pointer and keys

page::Point ReportView::point(const QPointF& place) const {
    // At a ratio of 2, the place (400, 300) is the pixel (800, 600). With the paper at left 100
    // and top 20, scrolled by 50, at 1.5 pixels for each unit, that gives (800 - 100) / 1.5 = 466
    // and (600 + 30) / 1.5 = 420.
    QPointF scaled = place * devicePixelRatioF();
    if (paged_) scaled = (scaled - QPointF(pagePlace_.left, pagePlace_.top - pageScroll_)) / pageUnit_;
    return {static_cast<int>(scaled.x()), static_cast<int>(scaled.y())};
}

// The reverse of point(), but in whole window coordinates that are rounded outwards, so the result
// covers the place entirely.
QRect ReportView::inWindow(page::Rect place) const {
    const double unit = (paged_ ? pageUnit_ : 1) / devicePixelRatioF();
    QRectF scaled(place.left * unit, place.top * unit, place.width() * unit, place.height() * unit);
    if (paged_) scaled.translate(QPointF(pagePlace_.left, pagePlace_.top - pageScroll_) / devicePixelRatioF());
    return scaled.toAlignedRect();
}

// The page tells whether the act changed anything; a move without effect thus doesn't refresh
// title and commands.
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

// A menu asked for by key has no hit and opens below the current place, or near the viewport's
// corner if there is none. For the mouse the page is asked first, and openMenu() is its way back
// with what was hit.
void ReportView::contextMenuEvent(QContextMenuEvent* event) {
    if (event->reason() == QContextMenuEvent::Keyboard) {  // for what is current
        const std::optional<page::Rect> place = page_.currentPlace();
        const QPoint corner(desktop::space::Near, desktop::space::Near);
        emit menuWanted({}, viewport()->mapToGlobal(place ? inWindow(*place).bottomLeft() : corner));
        return;
    }
    page_.pointer(page::Pointer::Act::Menu, point(event->pos()), event->modifiers());
}

bool ReportView::viewportEvent(QEvent* event) {
    if (event->type() == QEvent::ToolTip) {
        const auto& help = static_cast<QHelpEvent&>(*event);
        // The text depends on the place under the pointer, so it is asked for each time. An empty
        // one hides a tip still showing.
        QToolTip::showText(help.globalPos(), desktop::qt(page_.tip(point(help.pos()))), viewport());
        return true;
    }
    return QAbstractScrollArea::viewportEvent(event);
}

// Keys that the page doesn't use go on to the base class.
void ReportView::keyPressEvent(QKeyEvent* event) {
    if (page_.key({.key = event->key(), .keys = event->modifiers(), .text = desktop::utf8(event->text())}))
        emit changed();
    else
        QAbstractScrollArea::keyPressEvent(event);
}

void ReportView::wheelEvent(QWheelEvent* event) {
    const bool isFine = !event->pixelDelta().isNull();
    // Touchpads give pixels, which are taken as they are. A plain wheel gives 120 for a notch,
    // which becomes 120 * 60 / 120 = 60 pixels; half a notch gives 30.
    QPoint distance = isFine ? event->pixelDelta() : event->angleDelta() * NotchDistance / WheelNotch;
    if (event->modifiers() & Qt::ShiftModifier) distance = distance.transposed();
    distance *= devicePixelRatioF();
    if (paged_) {
        // Turning the wheel away from the user gives positive distances but must lead towards the
        // start, hence the minus. The bar passes its new value on to scroll().
        verticalScrollBar()->setValue(verticalScrollBar()->value() - distance.y());
        return event->accept();
    }
    // The page gets the place under the pointer along with the distance, not just the distance.
    const page::Point below = point(event->position());
    if (distance.x()) page_.scrollBy(below, page::Direction::Across, -distance.x());
    if (distance.y()) page_.scrollBy(below, page::Direction::Down, -distance.y());
    event->accept();
}

void ReportView::openMenu(const page::Hit& hit, page::Point where) {
    emit menuWanted(hit, viewport()->mapToGlobal(inWindow({where.x, where.y, where.x, where.y}).topLeft()));
}

// The function given to the flyout holds the number of the place by value and no local reference,
// so it may be called after this method has returned.
void ReportView::openDimension(std::size_t place, page::Rect where) {
    const QRect below = inWindow(where);
    cube::Cube& cube = report_.cube();
    Flyout::open(*this,
                 {.at = {viewport()->mapToGlobal(below.topLeft()), below.size()},
                  .cube = cube,
                  .dimension = cube.line().dimension(place),
                  .place = place},
                 [this, place](const cube::Category& chosen) {
                     actions::showOnLine({report_, page_}, place, chosen);
                 });
}

void ReportView::editLabel(page::Rect place, const std::string& label, bool isBegun,
                           std::function<void(const std::string&)> done) {
    // The viewport owns the edit as its parent. The text is entered after this method has
    // returned, so done is moved into the slot.
    auto* edit = new desktop::InPlaceEdit(label, inWindow(place), viewport());
    if (isBegun) edit->deselect();  // the next letter follows the first one
    connect(edit, &desktop::InPlaceEdit::entered, this,
            desktop::guard([done = std::move(done)](const std::string& text) { done(text); }));
}

// ---- Drags

void ReportView::startDrag(const std::string& bundle, const std::string& label) {
    desktop::startDrag(*viewport(), packed(bundle), label);
}

void ReportView::dragEnterEvent(QDragEnterEvent* event) {
    // A subset is tried first, then a bundle. If the data is neither, the event isn't accepted and
    // dragged_ keeps its old content. Assigning it whole also resets copies.
    if (const auto subset = unpackedSubset(*event->mimeData(), report_)) {
        dragged_ = {.what = *subset};
        event->accept();
        return;
    }
    grid::Bundle bundle = unpacked(*event->mimeData(), report_.grid());
    if (!bundle) return;
    dragged_ = {.what = std::move(bundle)};
    event->accept();
}

void ReportView::dragMoveEvent(QDragMoveEvent* event) {
    // Kept for dropEvent, which may have to repeat the last move. The Ctrl key is read at each
    // move, so the user can change between moving and copying on the way.
    pointer_ = event->position();
    dragged_.copies = event->modifiers() & Qt::ControlModifier;
    event->setAccepted(page_.dragOver(point(pointer_), dragged_));
}

// A pointer at rest sends no moves, so the page asks for this one. Each call brings a single
// repetition.
void ReportView::pointAgain() {
    QTimer::singleShot(PointAgainAfter, this, desktop::guard([this] { page_.moveAgain(); }));
}

void ReportView::dragLeaveEvent(QDragLeaveEvent*) {
    page_.dragLeave();
}

void ReportView::dropEvent(QDropEvent* event) {
    // dropSubset() hands over the number under which the subset is to be dropped, which may differ
    // from the one dragged so far. The page therefore has to see a move with the new number before
    // it drops.
    const auto put = [this](int subset) {
        dragged_.what = subset;
        page_.dragOver(point(pointer_), dragged_);
        return page_.drop();
    };
    const bool isSubset = std::holds_alternative<int>(dragged_.what);
    const grid::Outcome outcome = isSubset ? dropSubset(*event->mimeData(), {report_, page_}, put) : page_.drop();
    event->setAccepted(outcome == grid::Outcome::Done);
    emit changed();
}

// The kind of hint doesn't matter here: each one leads to the same signal.
void ReportView::hear(grid::Hint, const grid::HintInfo&) {
    emit changed();
}

}  // namespace windows
