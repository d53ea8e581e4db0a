/*
 * Turns presses, moves, keys and drops on the diagram into changes of the model. Dragging the
 * right half of a box draws a line, and dragging the left half carries the selection as a drag
 * that this or another diagram can take. While the pointer moves, a plan is made for its position
 * and kept in plan_, and paintOver shows it. Letting go takes the plan out and carries it out.
 * line_ is set only while a line is being drawn, and it decides whether moves and releases belong
 * to the line.
 */
#include "builder/diagram/diagrameditor.h"

#include <algorithm>

#include <QApplication>
#include <QDropEvent>
#include <QMouseEvent>
#include <QPainter>
#include <QTimer>
#include <QToolTip>

#include "builder/diagram/objectdrag.h"
#include "builder/language/preferences.h"
#include "desktop/drawing.h"
#include "desktop/guard.h"
#include "desktop/lists/drag.h"
#include "desktop/palette.h"
#include "desktop/text.h"

namespace diagram {

using desktop::guarded;

// Tells another diagram also as whose members categories were taken.
class DiagramEditor::Drag : public windows::ObjectDrag {
  public:
    Drag(std::vector<LwObject> objects, std::vector<Carried> carried)
        : ObjectDrag(std::move(objects)), carried(std::move(carried)) {}
    // For each object, the special category it was dragged from, if any. carriedBy gets at it by
    // casting the drop's data back to this class.
    const std::vector<Carried> carried;
};

DiagramEditor::DiagramEditor(DiagramHost& host, QWidget* parent) : DiagramPane(parent), host_(host) {
    viewport()->setAcceptDrops(true);
    handlers_ = handlersOf(*this);
    // chosen_ keeps what the commands ask for, so it must go whenever the selection changes.
    // refresh() drops it too, before the boxes are made anew.
    connect(this, &DiagramPane::selectionChanged, this, [this] { chosen_.reset(); });
    connect(this, &DiagramPane::activated, this,
            desktop::guard([this](const LwObject& object) { host_.showProperties(object); }));
}

void DiagramEditor::refresh() {
    chosen_.reset();
    DiagramPane::refresh();
}

// ---- Lines from the right half of a box, drags from the left one

void DiagramEditor::beginDrag(const Press& press) {
    // The exact centre counts as the right half. Parent boxes neither draw lines nor can be
    // dragged.
    if (press.world.x >= press.box.centre.x && press.box.kind != BoxKind::Parent) {
        line_ = Grip{press.box, press.name};
        return viewport()->update();
    }
    if (press.box.kind == BoxKind::Parent) return;
    std::vector<Carried> carried;
    for (const BoxName& name : selection()) {
        const std::optional<Box> box = layout().find(name);
        if (!box || box->kind == BoxKind::Parent) continue;
        Carried& one = carried.emplace_back(Carried{.object = box->object()});
        // A member's path ends with itself, so the path without its last step is the special
        // category that shows it: for a, b, c that is a, b.
        if (box->kind == BoxKind::Category && box->node.member)
            one.special =
                layout().find({BoxKind::Category, {name.path.begin(), name.path.end() - 1}})->node.row.category;
    }
    const std::vector<LwObject> objects = selectedObjects();
    const char* icon = press.box.kind == BoxKind::Level ? "level" : "category";
    if (!objects.empty())
        desktop::startDrag(*viewport(), std::make_unique<Drag>(objects, std::move(carried)), press.box.object().name(),
                           icon, Qt::CopyAction | Qt::MoveAction);
}

Point DiagramEditor::worldAt(const QPoint& at) const {
    // The strip above the tree isn't part of the world. With a strip of 20, a pointer at height 50
    // is looked up at 30; landing() adds the strip again.
    return place().toWorld({at.x(), at.y() - headHeight()});
}

// The pointer tells which half of a box it is on.
void DiagramEditor::showHalf(const QPoint& at) {
    const Press press = pressAt(at);
    // Uses the same halves as beginDrag, but promises no line while a view is shown.
    const bool draws =
        press.name && press.box.kind != BoxKind::Parent && !view() && press.world.x >= press.box.centre.x;
    viewport()->setCursor(draws ? Qt::CrossCursor : Qt::ArrowCursor);
}

void DiagramEditor::mouseMoveEvent(QMouseEvent* event) {
    if (!line_) {
        if (event->buttons() == Qt::NoButton) showHalf(event->pos());
        return DiagramPane::mouseMoveEvent(event);
    }
    guarded([&] {
        pointer_ = event->pos();
        // Scrolls first, so that the pointer is converted with the position the diagram has
        // afterwards.
        scrollTowards(pointer_);
        Point to = worldAt(pointer_);
        // In the strip above the tree the height tells nothing.
        if (line_->box.kind == BoxKind::Level && headHeight() > 0) to.y = line_->box.centre.y;
        setPlan(planLine(layout(), *line_, to));
        viewport()->setCursor(plan_ ? Qt::CrossCursor : Qt::ForbiddenCursor);
    });
}

void DiagramEditor::mouseReleaseEvent(QMouseEvent* event) {
    renaming_.stop();
    // In milliseconds. The wait leaves time for a second click, which stops the timer and opens
    // the object instead.
    constexpr int RenameDelay = 500;
    const bool byClick = language::GetMainPreferences()[MessageId::KeyAutoEdit].number() != 0;
    // Compared with the distance at which a drag starts: if that is 10, a move by 3 and 4 makes 7
    // and still counts as a click.
    const bool still = (event->pos() - pressed().at).manhattanLength() < QApplication::startDragDistance();
    if (!line_ && wasSelected_ && byClick && still && event->button() == Qt::LeftButton)
        renaming_.start(RenameDelay, this);
    DiagramPane::mouseReleaseEvent(event);
    endLine(true);
}

void DiagramEditor::endLine(bool carry) {
    if (!line_) return;
    // Line and plan are taken out before anything is carried out, so an event that arrives
    // meanwhile, say during a question, finds no line to end a second time.
    const Grip from = *std::exchange(line_, std::nullopt);
    const Plan plan = std::exchange(plan_, {});
    viewport()->unsetCursor();
    viewport()->update();
    if (!carry) return;
    if (!plan.reason.empty()) QToolTip::showText(QCursor::pos(), desktop::qt(plan.reason), viewport());
    // Only a connection needs the box where the line began. Other plans are carried out with no
    // carried objects, since a line brings none.
    guarded([&] { plan.kind == Plan::Kind::Connect ? connectAll(plan, from) : carryOut(plan, {}); });
}

void DiagramEditor::mousePressEvent(QMouseEvent* event) {
    renaming_.stop();
    // A line still open here is dropped without being carried out.
    endLine(false);
    const BoxName name = pressAt(event->pos()).name;
    // Must be read before the base class changes the selection. It is true only if this box alone
    // was selected, so a first click selects and a later one renames.
    wasSelected_ = name && selection() == std::vector{name};
    DiagramPane::mousePressEvent(event);
}

void DiagramEditor::mouseDoubleClickEvent(QMouseEvent* event) {
    renaming_.stop();
    // Another release follows a double click; without this it would start the renaming again.
    wasSelected_ = false;
    DiagramPane::mouseDoubleClickEvent(event);
}

void DiagramEditor::keyPressEvent(QKeyEvent* event) {
    if (event->key() == Qt::Key_F2) return beginRename();
    if (event->key() == Qt::Key_Escape && line_) return endLine(false);
    DiagramPane::keyPressEvent(event);
}

void DiagramEditor::timerEvent(QTimerEvent* event) {
    if (event->timerId() != renaming_.timerId()) return DiagramPane::timerEvent(event);
    // The timer would fire again and again, so it is stopped before the name is edited. Other
    // timers belong to the base class.
    renaming_.stop();
    beginRename();
}

// ---- Drops

std::vector<Carried> DiagramEditor::carriedBy(const QDropEvent& event) const {
    // Nothing can be dropped on a closed diagram or while a view is shown.
    if (!isOpen() || view()) return {};
    std::vector<Carried> carried;
    if (const auto* drag = dynamic_cast<const Drag*>(event.mimeData()))
        carried = drag->carried;
    else
        for (const LwObject& object : windows::ObjectDrag::of(*event.mimeData())) carried.push_back({.object = object});
    const LwDimension own = base().dimension();
    for (const Carried& one : carried) {
        const auto level = one.object.as<LwLevel>();
        const auto category = one.object.as<LwCategory>();
        // All or nothing: one object of another dimension, or one that is neither level nor
        // category, refuses the whole drop.
        if ((!level && !category) || (level ? level.dimension() : category.dimension()) != own) return {};
    }
    return carried;
}

void DiagramEditor::dragEnterEvent(QDragEnterEvent* event) {
    guarded([&] { event->setAccepted(!carriedBy(*event).empty()); });
}

void DiagramEditor::dragMoveEvent(QDragMoveEvent* event) {
    guarded([&] {
        pointer_ = event->position().toPoint();
        setPlan(planDrop(layout(), carriedBy(*event), worldAt(pointer_), selection()));
        event->setDropAction(Qt::MoveAction);
        // Without a plan for this place the pointer shows that nothing can be dropped here.
        event->setAccepted(bool(plan_));
    });
}

void DiagramEditor::dragLeaveEvent(QDragLeaveEvent*) {
    setPlan({});
}

// Carried out when the drag has ended, since a question may be asked.
void DiagramEditor::dropEvent(QDropEvent* event) {
    guarded([&] {
        const Plan plan = std::exchange(plan_, {});
        viewport()->update();
        if (!plan) return event->ignore();
        event->setDropAction(Qt::MoveAction);
        event->accept();
        // What is carried is read now, while the event still exists, and goes along as a copy.
        // With the editor as context, the call is dropped if the editor is destroyed first.
        QTimer::singleShot(0, this,
                           desktop::guard([this, plan, carried = carriedBy(*event)] { carryOut(plan, carried); }));
    });
}

void DiagramEditor::setPlan(Plan plan) {
    plan_ = std::move(plan);
    viewport()->update();
}

// ---- What the plan shows

// A frame round what is connected or empty, a bar where others make room.
QRect DiagramEditor::landing() const {
    if (plan_.kind == Plan::Kind::Connect) return rectOf(plan_.target);
    // Only the centre is given, so the box has its usual size.
    const Box made{.centre = plan_.place};
    const QRect box = Painting::rectOf(made.area(), place()).translated(0, headHeight());
    constexpr int Bar = 3;
    if (plan_.kind == Plan::Kind::NewLevel || plan_.kind == Plan::Kind::MoveLevel) {
        // A level's bar stands upright. With a strip of 30 it begins at 2 and is 26 high, which
        // leaves 2 free at either end; without a strip it is as high as the box.
        const int top = headHeight() > 0 ? 2 : box.y(), height = headHeight() > 0 ? headHeight() - 4 : box.height();
        return {box.center().x() - Bar / 2, top, Bar, height};
    }
    return plan_.between ? QRect(box.x(), box.center().y() - Bar / 2, box.width(), Bar) : box;
}

void DiagramEditor::paintOver(QPainter& painter) {
    if (!line_ && !plan_) return;
    const QColor highlight = palette().color(QPalette::Highlight);
    // While no plan fits, the line simply follows the pointer, as a landing place of one pixel.
    const QRect landing = plan_ ? this->landing() : QRect(pointer_, QSize(1, 1));
    const QRect from = rectOf(line_ ? line_->name : plan_.target);
    // Drawn only if the landing place lies wholly to the right of the box, so no line runs
    // backwards across it.
    if (!from.isEmpty() && landing.left() > from.right()) {
        painter.setPen(QPen(highlight, 2));
        painter.setRenderHint(QPainter::Antialiasing);
        painter.drawLine(QPoint(from.right(), from.center().y()), QPoint(landing.left(), landing.center().y()));
        painter.setRenderHint(QPainter::Antialiasing, false);
    }
    if (plan_) desktop::drawFrame(painter, landing, highlight, 3);
}

}  // namespace diagram
