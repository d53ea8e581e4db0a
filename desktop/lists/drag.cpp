/*
 * Starts a drag from a widget and waits for its end. If the running application has a dragger,
 * that takes over the data and the whole drag; otherwise a QDrag gets the data and a label painted
 * here, and its exec returns what the target did. A drag counts as the program's own when Qt knows
 * its source or its data have a parent.
 */
#include "desktop/lists/drag.h"

#include <QDrag>
#include <QDropEvent>
#include <QIcon>
#include <QMimeData>
#include <QPainter>
#include <QWidget>

#include "desktop/application.h"
#include "desktop/drawing.h"
#include "desktop/icons/icon.h"
#include "desktop/palette.h"
#include "desktop/text.h"

namespace desktop {
namespace {

constexpr int IconSize = 16;
// As a hot spot these negative values put the label's corner 12 to the right of the pointer and 16
// below it.
constexpr QPoint BelowPointer{-12, -16};

QPixmap labelOf(const QWidget& from, const QString& text, const QIcon& icon) {
    const QFontMetrics metrics = from.fontMetrics();
    const int left = space::Near + (icon.isNull() ? 0 : IconSize + space::Near - 2);
    const QSize size(left + metrics.horizontalAdvance(text) + space::Near, metrics.height() + space::Near);
    // The pixmap is made in device pixels but painted in logical ones: at a ratio of 2, a size of
    // 100 by 20 gets 200 by 40 pixels.
    QPixmap label(size * from.devicePixelRatio());
    label.setDevicePixelRatio(from.devicePixelRatio());
    label.fill(from.palette().color(QPalette::Base));
    QPainter painter(&label);
    drawFrame(painter, QRect(QPoint(), size), tone(from.palette(), Tone::StrongLine));
    icon.paint(&painter, QRect(space::Near, (size.height() - IconSize) / 2, IconSize, IconSize));
    painter.setFont(from.font());
    painter.setPen(from.palette().color(QPalette::Text));
    painter.drawText(QRect(QPoint(left, 0), size), Qt::AlignVCenter | Qt::TextSingleLine, text);
    return label;
}

}  // namespace

Qt::DropAction startDrag(QWidget& from, std::unique_ptr<QMimeData> data, const std::string& text, const char* icon,
                         Qt::DropActions actions) {
    const Application* application = Application::running();
    if (application && application->dragger()) return application->dragger()(from, std::move(data), actions);
    auto* drag = new QDrag(&from);  // deletes itself and the data when the drop has been dealt with
    drag->setMimeData(data.release());
    drag->setPixmap(labelOf(from, qt(text), desktop::icon(icon)));
    drag->setHotSpot(BelowPointer);
    // Where moving is allowed it is the default action, otherwise copying.
    return drag->exec(actions, actions & Qt::MoveAction ? Qt::MoveAction : Qt::CopyAction);
}

// What a program carries out itself, without the desktop, has its source as its parent.
bool isOwnDrag(const QDropEvent& event) {
    return event.source() || event.mimeData()->parent();
}

}  // namespace desktop
