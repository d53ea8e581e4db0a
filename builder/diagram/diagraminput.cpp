// What a diagram does with mouse and keys.
#include <algorithm>

#include <QApplication>
#include <QContextMenuEvent>
#include <QHelpEvent>
#include <QMouseEvent>
#include <QStatusTipEvent>
#include <QToolTip>
#include <QWheelEvent>

#include "builder/diagram/diagrampane.h"
#include "builder/diagram/objectdrag.h"
#include "builder/language/preferences.h"
#include "desktop/guard.h"
#include "desktop/lists/drag.h"
#include "desktop/text.h"

namespace diagram {

using desktop::guarded;

// Takes a point of the viewport. Below the strip of heads the layout is asked for the box. A point
// in the strip has a negative pixel.y, and there the column alone decides, since heads are painted
// at a place of their own. Where no box is hit the name stays empty, which callers test.
DiagramPane::Press DiagramPane::pressAt(const QPoint& at) const {
    Press press;
    press.at = at;
    if (!layout_) return press;
    const Point pixel{at.x(), at.y() - headHeight()};
    press.world = place_.toWorld(pixel);
    if (pixel.y >= 0) {
        if (const std::optional<Box> box = layout_->at(press.world, place_.scale, press.name)) press.box = *box;
        return press;
    }
    for (const Box& head : heads_)
        if (std::abs(press.world.x - head.centre.x) <= HalfWidth) {
            press.box = head;
            press.name = {BoxKind::Level, {base_.id(), head.object().id()}};
        }
    return press;
}

// ---- The mouse

void DiagramPane::mousePressEvent(QMouseEvent* event) {
    guarded([&] {
        press_ = pressAt(event->pos());
        // A right click on a box outside the selection selects it; on a selected one it leaves the
        // whole selection as it is for the menu.
        if (event->button() == Qt::RightButton) {
            const bool known = std::ranges::find(selection_, press_.name) != selection_.end();
            if (press_.name && !known) select({press_.name});
        }
        if (event->button() != Qt::LeftButton || !layout_) return;
        const bool add = event->modifiers() & Qt::ShiftModifier;
        if (!press_.name) {
            if (!add) select({});
            doing_ = Doing::Banding;
            band_ = press_.at;
            return;
        }
        // Two pixels beside the sign still count.
        const QRect sign = Painting::signOf(press_.box, rectOf(press_.name));
        // An empty sign is ruled out first, because an empty QRect widened by two pixels on each
        // side contains points.
        if (!sign.isEmpty() && sign.adjusted(-2, -2, 2, 2).contains(press_.at)) {
            const NodeKind kind = press_.box.node.kind;
            // Passes the opposite of the present state, so a click toggles. It returns before
            // doing_ is set, so no drag starts from a sign.
            return setFolded(press_.name, kind != NodeKind::Collapsed && kind != NodeKind::SuppressedCollapsed);
        }
        click(press_, add);
        doing_ = Doing::Pressing;
        holding_.start(QApplication::startDragTime(), this);
    });
}

// A plain click on a box that is already selected keeps the others selected, so that all can be
// dragged together. With A and B selected, a plain click on B leaves both, and a toggling one
// leaves A.
void DiagramPane::click(const Press& press, bool toggle) {
    std::vector<BoxName> selection = selection_;
    const auto known = std::ranges::find(selection, press.name);
    if (!toggle) {
        if (known == selection.end()) select({press.name});
        return;
    }
    if (known == selection.end())
        selection.push_back(press.name);
    else
        selection.erase(known);
    select(std::move(selection));
}

void DiagramPane::mouseMoveEvent(QMouseEvent* event) {
    guarded([&] {
        tellPointer(event->pos());
        if (doing_ == Doing::Banding) {
            band_ = event->pos();
            scrollTowards(band_);
            return viewport()->update();
        }
        if (doing_ != Doing::Pressing) return;
        if ((event->pos() - press_.at).manhattanLength() < QApplication::startDragDistance()) return;
        // State and timer are cleared before the drag begins, so that the timer can't begin it a
        // second time. With Ctrl held the press just ends.
        doing_ = Doing::Nothing;
        holding_.stop();
        if (!(event->modifiers() & Qt::ControlModifier)) beginDrag(press_);
    });
}

void DiagramPane::mouseReleaseEvent(QMouseEvent*) {
    guarded([&] {
        holding_.stop();
        scrolling_.stop();
        if (std::exchange(doing_, Doing::Nothing) == Doing::Banding) selectBand();
    });
}

void DiagramPane::mouseDoubleClickEvent(QMouseEvent* event) {
    const Press press = pressAt(event->pos());
    const QRect sign = Painting::signOf(press.box, rectOf(press.name));
    // Qt sends a double click in place of the second press, so on a sign or on empty ground it is
    // handled as a press: two quick clicks on a sign fold and unfold it.
    if (!press.name || event->button() != Qt::LeftButton || sign.adjusted(-2, -2, 2, 2).contains(press.at))
        return mousePressEvent(event);
    doing_ = Doing::Nothing;
    holding_.stop();
    emit activated(press.box.object());
}

// Drags the whole selection, each object once; the pressed box gives just the name and the icon.
// Parent boxes can't be dragged.
void DiagramPane::beginDrag(const Press& press) {
    if (press.box.kind == BoxKind::Parent) return;
    const std::vector<LwObject> objects = selectedObjects();
    if (objects.empty()) return;
    const char* icon = press.box.kind == BoxKind::Level ? "level" : "category";
    desktop::startDrag(*viewport(), std::make_unique<windows::ObjectDrag>(objects), press.box.object().name(), icon);
}

// What has its centre inside.
void DiagramPane::selectBand() {
    // Comes first so that the band disappears even when nothing gets selected.
    viewport()->update();
    const QRect band = QRect(press_.at, band_).normalized().translated(0, -headHeight());
    // Pressing and releasing at one point gives a band of 1 by 1 pixel, which is a click. A flat
    // band, say 50 by 1, still selects.
    if (band.width() < 2 && band.height() < 2) return;
    const Point from = place_.toWorld({band.left(), band.top()}), to = place_.toWorld({band.right(), band.bottom()});
    const Area area{from.x, from.y, to.x, to.y};
    const Picture picture = layout_->picture(area);
    // Adds to what is selected; without Shift the press has emptied it. isSelected() keeps a box
    // from getting in twice.
    std::vector<BoxName> selection = selection_;
    for (const Box& box : picture.boxes)
        if (area.contains(box.centre) && !isSelected(picture, box)) selection.push_back(picture.nameOf(box));
    select(std::move(selection));
}

void DiagramPane::scrollTowards(const QPoint& at) {
    towards_ = at;
    // An active timer isn't started again, or steady mouse moves would put off its next tick.
    if (viewport()->rect().contains(at))
        scrolling_.stop();
    else if (!scrolling_.isActive())
        scrolling_.start(30, this);
}

void DiagramPane::timerEvent(QTimerEvent* event) {
    if (event->timerId() == holding_.timerId()) {
        holding_.stop();
        if (std::exchange(doing_, Doing::Nothing) == Doing::Pressing) guarded([this] { beginDrag(press_); });
    } else if (event->timerId() == scrolling_.timerId()) {
        const QRect inside = viewport()->rect();
        // How far the pointer is outside, 0 in a direction where it is inside, so the view scrolls
        // faster the farther out it is. With the right edge at 399 and the pointer at 430, each
        // tick asks for 31 pixels.
        const QPoint beyond = towards_ - QPoint(std::clamp(towards_.x(), inside.left(), inside.right()),
                                                std::clamp(towards_.y(), inside.top(), inside.bottom()));
        // Comparing the origin before and after gives what the view really moved. From 1000 to
        // 1300 at scale 10, the band's fixed corner shifts by -30 pixels.
        const Point before = place_.origin;
        place_.moveBy({beyond.x() * place_.scale.x, beyond.y() * place_.scale.y});
        // The band goes on from the same place of the diagram.
        press_.at += QPoint(static_cast<int>((before.x - place_.origin.x) / place_.scale.x),
                            static_cast<int>((before.y - place_.origin.y) / place_.scale.y));
        placeChanged();
    } else {
        QAbstractScrollArea::timerEvent(event);
    }
}

// Ctrl with the wheel zooms at the pointer, measured from below the heads; without Ctrl the base
// class scrolls.
void DiagramPane::wheelEvent(QWheelEvent* event) {
    if (!(event->modifiers() & Qt::ControlModifier)) return QAbstractScrollArea::wheelEvent(event);
    const QPoint at = event->position().toPoint() - QPoint(0, headHeight());
    if (event->angleDelta().y() > 0)
        place_.zoomIn({at.x(), at.y()});
    else if (event->angleDelta().y() < 0)
        place_.zoomOut({at.x(), at.y()});
    event->accept();
    placeChanged();
}

void DiagramPane::contextMenuEvent(QContextMenuEvent* event) {
    QPoint where = event->globalPos();
    // A menu key has no place of its own, so the menu opens at the centre of the first selected
    // box, or near the corner when none is found.
    if (event->reason() == QContextMenuEvent::Keyboard) {
        const QRect box = selection_.empty() ? QRect() : rectOf(selection_.front());
        where = viewport()->mapToGlobal(box.isEmpty() ? QPoint(5, 5) : box.center());
    }
    emit menuWanted(where);
}

// ---- What is told of the box below the pointer

void DiagramPane::tellPointer(const QPoint& at) {
    const Press press = pressAt(at);
    const QString text = press.name ? Painting::labelOf(press.box) : QString();
    // Moves come pixel by pixel, so a tip is sent just when the text changes. An empty text clears
    // the last one.
    if (text == told_) return;
    told_ = text;
    QStatusTipEvent tip(text);
    QApplication::sendEvent(this, &tip);
}

void DiagramPane::leaveEvent(QEvent* event) {
    if (!told_.isEmpty()) {
        told_.clear();
        QStatusTipEvent tip{QString()};
        QApplication::sendEvent(this, &tip);
    }
    QAbstractScrollArea::leaveEvent(event);
}

// A whole name where it was cut, and ids where the user's preferences ask for them.
QString DiagramPane::tipAt(const QPoint& at) const {
    constexpr int WithIds = 4;
    const Press press = pressAt(at);
    if (!press.name) return {};
    const QString name = Painting::labelOf(press.box);
    if (language::GetMainPreferences()[MessageId::KeyDlgTitle].number() & WithIds)
        return name + QStringLiteral(" [%1]").arg(press.box.object().id());
    return painting_.isCut(press.box, place_) ? name : QString();
}

bool DiagramPane::viewportEvent(QEvent* event) {
    if (event->type() != QEvent::ToolTip) return QAbstractScrollArea::viewportEvent(event);
    const auto* help = static_cast<QHelpEvent*>(event);
    // An empty text makes QToolTip hide the tip that is shown.
    guarded([&] { QToolTip::showText(help->globalPos(), tipAt(help->pos()), viewport()); });
    return true;
}

// ---- Keys

void DiagramPane::keyPressEvent(QKeyEvent* event) {
    const int key = event->key();
    const bool arrow = key == Qt::Key_Left || key == Qt::Key_Right || key == Qt::Key_Up || key == Qt::Key_Down;
    guarded([&] {
        if (arrow && event->modifiers() & Qt::ControlModifier) return selectBeside(key);
        if (key == Qt::Key_Home) return fit();
        if (key == Qt::Key_Z && !(event->modifiers() & (Qt::ControlModifier | Qt::AltModifier)))
            return event->modifiers() & Qt::ShiftModifier ? zoomOut() : zoomIn();
        // holding_ may still tick, but then finds that doing_ has changed and begins nothing.
        if (key == Qt::Key_Escape && doing_ != Doing::Nothing) {
            doing_ = Doing::Nothing;
            scrolling_.stop();
            return viewport()->update();
        }
        const LwObject object = selectedObject();
        if ((key == Qt::Key_Return || key == Qt::Key_Enter) && object) {
            emit activated(object);
            return;
        }
        QAbstractScrollArea::keyPressEvent(event);
    });
}

void DiagramPane::selectBeside(int key) {
    if (!layout_) return;
    // Goes from the box selected last; with no selection the base gets selected.
    BoxName name = selection_.empty() ? BoxName{BoxKind::Category, {base_.id()}} : selection_.back();
    const std::optional<Box> box = layout_->find(name);
    if (!selection_.empty() && box) {
        // The parent is the path without its last id: {1, 5, 9} gives {1, 5}. The base has one id,
        // and there Left changes nothing.
        if (key == Qt::Key_Left && name.path.size() > 1) {
            name = {BoxKind::Category, {name.path.begin(), name.path.end() - 1}};
        } else if (key == Qt::Key_Right) {
            name = layout_->firstChild(name);
        } else if (key != Qt::Key_Left) {
            name = layout_->beside(name, key == Qt::Key_Down ? 1 : -1);
        }
    }
    select({name});
    if (const std::optional<Box> now = layout_->find(name)) bringIntoSight(*now);
}

// ---- The rest

void DiagramPane::resizeEvent(QResizeEvent* event) {
    QAbstractScrollArea::resizeEvent(event);
    place_.size = {viewport()->width(), viewport()->height() - headHeight()};
    place_.clamp();
    placeChanged();
}

void DiagramPane::changeEvent(QEvent* event) {
    // The height of the heads depends on the font, so a new look needs a new layout, too.
    if (event->type() == QEvent::FontChange || event->type() == QEvent::PaletteChange) preferencesChanged();
    QAbstractScrollArea::changeEvent(event);
}

}  // namespace diagram
