// Drags and drops of a tree.
#include <chrono>

#include <QDropEvent>
#include <QMimeData>
#include <QPainter>
#include <QPointer>
#include <QTimer>

#include "desktop/drawing.h"
#include "desktop/guard.h"
#include "desktop/lists/drag.h"
#include "desktop/lists/tree.h"
#include "desktop/lists/treemodel.h"

namespace desktop {
namespace {

constexpr int MarkWidth = 3;
constexpr std::chrono::milliseconds Rest{500};

// What comes from another program is gone when its drop has been answered.
std::shared_ptr<QMimeData> copyOf(const QMimeData& data) {
    auto copy = std::make_shared<QMimeData>();
    for (const QString& format : data.formats()) copy->setData(format, data.data(format));
    return copy;
}

}  // namespace

void Tree::startDrag(Qt::DropActions actions) {
    guarded([&] {
        const std::vector<RowId> rows = selected();
        if (rows.empty()) return;
        auto data = model_->source().drag(rows);
        if (!data) return;
        const Look look = model_->source().look(current() ? current() : rows.front(), 0);
        desktop::startDrag(*this, std::move(data), look.text, look.icon, actions);
    });
}

// Near the edges of a row it lands beside it, else on it; where that is refused, on the nearest place that takes it.
std::optional<DropPlace> Tree::landingOf(const QDropEvent& event) const {
    const QPoint where = event.position().toPoint();
    const QModelIndex index = indexAt(where);
    std::vector<DropPlace> places;
    if (!index.isValid())
        places = {{Root, DropPlace::On}};
    else {
        const QRect row = visualRect(index);
        const RowId id = model_->row(index);
        const bool upper = where.y() < row.center().y();
        const DropPlace beside{id, upper ? DropPlace::Before : DropPlace::Behind}, on{id, DropPlace::On};
        const bool nearEdge = std::min(where.y() - row.top(), row.bottom() - where.y()) < row.height() / 4;
        places = nearEdge ? std::vector{beside, on} : std::vector{on, beside};
    }
    std::optional<DropPlace> landing;
    guarded([&] {
        for (const DropPlace& place : places)
            if (!landing && model_->source().accepts(*event.mimeData(), place)) landing = place;
    });
    return landing;
}

void Tree::follow(QDropEvent& event) {
    const auto landing = landingOf(event);
    if (std::exchange(landing_, landing) != landing) viewport()->update();
    // A closed branch opens when the pointer rests on it.
    const QPersistentModelIndex below = indexAt(event.position().toPoint());
    if (below != resting_) {
        resting_ = below;
        QTimer::singleShot(Rest, this, [this, below] {
            if (below.isValid() && below == resting_ && state() == DraggingState) expand(below);
        });
    }
    event.setAccepted(landing.has_value());
}

void Tree::dragEnterEvent(QDragEnterEvent* event) {
    setState(DraggingState);
    follow(*event);
    // Places that take it may come later. What comes from elsewhere may also be meant for the window round this tree.
    if (isOwnDrag(*event)) event->accept();
}

void Tree::dragMoveEvent(QDragMoveEvent* event) {
    QTreeView::dragMoveEvent(event);  // scrolls near the edges
    follow(*event);
}

void Tree::dragLeaveEvent(QDragLeaveEvent* event) {
    QTreeView::dragLeaveEvent(event);
    landing_.reset();
    resting_ = QModelIndex();
    viewport()->update();
}

void Tree::dropEvent(QDropEvent* event) {
    follow(*event);
    resting_ = QModelIndex();
    stopAutoScroll();
    setState(NoState);
    viewport()->update();
    const auto landing = std::exchange(landing_, {});
    if (!landing) return;
    // Carried out when the drag has ended. Until then data of this program live on.
    const QPointer<const QMimeData> own(isOwnDrag(*event) ? event->mimeData() : nullptr);
    const auto foreign = own ? nullptr : copyOf(*event->mimeData());
    QMetaObject::invokeMethod(this, guard([this, own, foreign, landing] {
                                  if (const QMimeData* data = own ? own.data() : foreign.get())
                                      model_->source().drop(*data, *landing);
                              }),
                              Qt::QueuedConnection);
}

// A frame round the row on which it lands, or a bar between two rows.
void Tree::drawLanding() {
    if (!landing_) return;
    QPainter painter(viewport());
    const QColor colour = palette().color(QPalette::Highlight);
    if (landing_->row == Root) return desktop::drawFrame(painter, viewport()->rect(), colour, MarkWidth);
    QRect row = visualRect(model_->find(landing_->row));
    row.setRight(viewport()->width() - 1);
    if (landing_->where == DropPlace::On) return desktop::drawFrame(painter, row, colour, MarkWidth);
    const int y = landing_->where == DropPlace::Before ? row.top() : row.bottom() + 1;
    painter.fillRect(row.left(), y - MarkWidth / 2, row.width(), MarkWidth, colour);
}

}  // namespace desktop
