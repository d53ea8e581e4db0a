/*
 * Shows a window of at most twelve entries onto a list that may be very long, and finds entries by
 * typed letters. The first entry in sight, the current one and the width are its state. placed()
 * derives the rectangles from these, and painting, hit tests and size go through it, so they
 * agree. A change of the first entry has to pass through fit(), which measures the new names and
 * resizes the widget.
 */
#include "client/windows/dimensions/flyoutlist.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include <QApplication>
#include <QHelpEvent>
#include <QPainter>
#include <QScreen>
#include <QToolTip>

#include "client/cube/cube.h"
#include "desktop/dialogs/busy.h"
#include "desktop/drawing.h"
#include "desktop/palette.h"
#include "desktop/text.h"

namespace windows {
namespace {

using desktop::Tone;
using desktop::Towards;
namespace space = desktop::space;

constexpr int MostInSight = 12;
// Leaves the same blank above and below the one pixel of the line.
constexpr int LineRoom = 2 * space::Tight + 1;  // of a line between two groups
constexpr int ArrowRoom = 24;
constexpr int MostTextWidth = 480;
constexpr int NarrowestInLines = 8;

}  // namespace

FlyoutList::FlyoutList(const cube::Cube& cube, FlyoutContent content, QWidget* parent, Qt::WindowFlags flags)
    : QWidget(parent, flags), cube_(cube), content_(std::move(content)) {
    setMouseTracking(true);
    // Qt then doesn't clear the background, so paintEvent has to fill the whole rectangle itself.
    setAttribute(Qt::WA_OpaquePaintEvent);
    fit();
}

std::string FlyoutList::name(int entry) const {
    return cube_.category(content_.ids[static_cast<std::size_t>(entry)]).label();
}

// ---- Where entries stand

int FlyoutList::rowHeight() const {
    return fontMetrics().height() + 8;
}

bool FlyoutList::scrolls() const {
    return count() > MostInSight;
}

// Lines set the category itself apart from the way above and the entries below. With own = 2 they
// stand above entries 2 and 3, but not above the first entry in sight, where there is nothing to
// divide. Rows begin below the frame and the upper strip, or a small margin when nothing scrolls.
std::vector<FlyoutList::Placed> FlyoutList::placed() const {
    std::vector<Placed> all;
    const int own = content_.own == FlyoutContent::None ? None : static_cast<int>(content_.own);
    int y = 1 + (scrolls() ? rowHeight() : space::Tight);
    for (int entry = first_; entry < std::min(first_ + MostInSight, count()); ++entry) {
        const bool hasLine = own != None && entry > first_ && (entry == own || entry == own + 1);
        if (hasLine) y += LineRoom;
        all.push_back({entry, {1, y, width() - 2, rowHeight()}, hasLine});
        y += rowHeight();
    }
    return all;
}

QSize FlyoutList::sizeHint() const {
    const std::vector<Placed> all = placed();
    // QRect::bottom() is the last pixel inside, hence the 1 for the first pixel below. An empty
    // list still gets the height of one row.
    const int end = all.empty() ? rowHeight() : all.back().rect.bottom() + 1;
    return {width_, end + (scrolls() ? rowHeight() : space::Tight) + 1};
}

int FlyoutList::textWidth(int entry) const {
    return static_cast<int>(std::ceil(QFontMetricsF(fontOf(entry)).horizontalAdvance(desktop::qt(name(entry)))));
}

// Measures the names in sight, not the whole list, as reading them all would be slow. Longer names
// that scroll into view widen the list up to the limit; the old width_ in the maximum keeps it
// from shrinking again.
void FlyoutList::fit() {
    int text = 0;
    for (const Placed& each : placed()) text = std::max(text, textWidth(each.entry));
    const int wanted = std::min(text, MostTextWidth) + space::Edge + ArrowRoom + 2;
    width_ = std::max({width_, wanted, NarrowestInLines * fontMetrics().height()});
    resize(sizeHint());
    update();
}

// The gaps that hold the lines belong to no entry, so a point there gives None as well.
int FlyoutList::entryAt(const QPoint& where) const {
    for (const Placed& each : placed())
        if (each.rect.contains(where)) return each.entry;
    return None;
}

QRect FlyoutList::placeOf(int entry) const {
    for (const Placed& each : placed())
        if (each.entry == entry) return each.rect;
    return {};
}

bool FlyoutList::isOnArrow(const QPoint& where) const {
    const int entry = entryAt(where);
    return entry != None && content_.opens(static_cast<std::size_t>(entry)) && where.x() >= width() - ArrowRoom;
}

int FlyoutList::stripAt(const QPoint& where) const {
    if (!scrolls() || !rect().contains(where)) return 0;
    if (where.y() <= rowHeight()) return -1;
    return where.y() >= height() - rowHeight() - 1 ? 1 : 0;
}

bool FlyoutList::scroll(int by) {
    // With 30 entries the first in sight stops at 18, so that the last page is full. A list of
    // twelve or fewer stays at 0.
    const int first = std::clamp(first_ + by, 0, std::max(0, count() - MostInSight));
    if (first == first_) return false;
    first_ = first;
    fit();
    return true;
}

void FlyoutList::setCurrent(int entry) {
    if (entry == current_) return;
    current_ = entry;
    if (entry != None && entry < first_) scroll(entry - first_);
    // Scrolls just far enough: from first_ = 0, entry 12 asks for a step of 1, and entries 1 to 12
    // are in sight. None is -1 and gets past both conditions without scrolling.
    if (entry >= first_ + MostInSight) scroll(entry - first_ - MostInSight + 1);
    update();
}

bool FlyoutList::isTyping() const {
    return typed_.isValid() && typed_.elapsed() < QApplication::keyboardInputInterval();
}

// The letter must not be empty, since front() needs a character. "a" and again "a" count as one
// letter and search from the entry after the current one, so repeated keys walk through the
// matches. "ab" searches from the current entry, which stays current if it still fits.
void FlyoutList::type(const QString& letter) {
    // Has to be asked before the clock starts anew, or every letter would seem to continue a word.
    const bool isMore = isTyping();
    typed_.start();
    letters_ = isMore ? letters_ + letter : letter;
    const bool isSame = letters_.count(letters_.front(), Qt::CaseInsensitive) == letters_.size();
    search(isSame ? letters_.left(1) : letters_, isSame ? current_ + 1 : current_);
}

// Names are read in runs, since they may be a million.
void FlyoutList::search(const QString& letters, int from) {
    constexpr int Run = 1024;
    std::optional<desktop::Busy> busy;
    // Raises None to 0 and wraps a start behind the last entry to the first. The division by
    // count() is safe because the loop isn't entered for an empty list.
    const auto entryAfter = [&](int steps) { return (std::max(from, 0) + steps) % count(); };
    for (int done = 0; done < count() && (!busy || busy->step()); done += Run) {
        std::vector<QmdsId> ids;
        const int length = std::min(Run, count() - done);
        for (int i = 0; i < length; ++i) ids.push_back(content_.ids[static_cast<std::size_t>(entryAfter(done + i))]);
        const cube::CategoryRows rows = cube_.read(ids, {.texts = {cube::Text::Label}});
        for (int i = 0; i < length; ++i)
            if (desktop::qt(rows.texts[0][static_cast<std::size_t>(i)]).startsWith(letters, Qt::CaseInsensitive))
                return setCurrent(entryAfter(done + i));
        // Comes after a first run without a match, so a search that ends within 1024 names does
        // without it.
        if (!busy) busy.emplace(desktop::Busy::Stop::Escape);
    }
}

void FlyoutList::openAt(const QRect& opener, bool isBeside) {
    const QRect screen = this->screen()->availableGeometry();
    // Beside its opener, the list is raised by its frame and top margin, so that the first entry
    // of a list without strips is level with the opener.
    QPoint place = isBeside ? QPoint(opener.right(), opener.top() - space::Tight - 1)
                            : QPoint(opener.left(), opener.bottom() + space::Tight);
    // Without room on the right, a list beside its opener changes to the left side, while one
    // below aligns its right edge with the opener's.
    if (place.x() + width() > screen.right()) place.rx() = (isBeside ? opener.left() : opener.right()) - width() + 1;
    if (place.y() + height() > screen.bottom())
        place.ry() = isBeside ? screen.bottom() - height() : opener.top() - space::Tight - height();
    // Comes last so that the upper left corner stays on the screen, even if the list is larger
    // than the room there.
    place.rx() = std::max(place.x(), screen.left());
    place.ry() = std::max(place.y(), screen.top());
    move(place);
    show();
}

// ---- How they look

QFont FlyoutList::fontOf(int entry) const {
    QFont own = font();
    own.setBold(static_cast<std::size_t>(entry) == content_.own);
    // For a list without alternate links the limit is the largest std::size_t, which no entry
    // reaches.
    own.setItalic(static_cast<std::size_t>(entry) >= content_.alternate);
    return own;
}

void FlyoutList::draw(QPainter& painter, const Placed& each) const {
    const QRect& rect = each.rect;
    if (each.hasLine)
        painter.fillRect(rect.left(), rect.top() - space::Tight - 1, rect.width(), 1,
                         desktop::tone(palette(), Tone::ThinLine));
    if (each.entry == current_) painter.fillRect(rect, desktop::tone(palette(), Tone::Selected));
    const QFont font = fontOf(each.entry);
    painter.setFont(font);
    painter.setPen(palette().color(QPalette::Text));
    const QRect text = rect.adjusted(space::Edge, 0, -ArrowRoom, 0);
    painter.drawText(
        text, Qt::AlignVCenter | Qt::TextSingleLine,
        QFontMetrics(font).elidedText(desktop::qt(name(each.entry)), Qt::ElideRight, std::max(text.width(), 0)));
    if (content_.opens(static_cast<std::size_t>(each.entry)))
        desktop::drawArrow(painter, {rect.right() - ArrowRoom, rect.top(), ArrowRoom, rect.height()}, Towards::Right,
                           desktop::tone(palette(), Tone::Quiet));
}

// A name that is cut shows whole as a tip.
bool FlyoutList::event(QEvent* event) {
    if (event->type() != QEvent::ToolTip) return QWidget::event(event);
    const auto& help = static_cast<QHelpEvent&>(*event);
    const int entry = entryAt(help.pos());
    // The same room that draw() leaves for the text; the two must change together, or tips would
    // miss names that are cut.
    const bool isCut = entry != None && textWidth(entry) > width() - 2 - space::Edge - ArrowRoom;
    // An empty text makes Qt hide a tip that still shows for another entry.
    QToolTip::showText(help.globalPos(), isCut ? desktop::qt(name(entry)) : QString(), this);
    return true;
}

void FlyoutList::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    painter.fillRect(rect(), palette().base());
    desktop::drawFrame(painter, rect(), desktop::tone(palette(), Tone::StrongLine));
    for (const Placed& each : placed()) draw(painter, each);
    if (!scrolls()) return;
    const auto arrow = [&](int y, Towards towards, bool isPossible) {
        desktop::drawArrow(painter, {0, y, width(), rowHeight()}, towards,
                           desktop::tone(palette(), isPossible ? Tone::Quiet : Tone::ThinLine));
    };
    // An arrow turns paler where the list ends, but its strip keeps its place, so the rows don't
    // shift.
    arrow(1, Towards::Up, first_ > 0);
    arrow(height() - rowHeight() - 1, Towards::Down, first_ + MostInSight < count());
}

}  // namespace windows
