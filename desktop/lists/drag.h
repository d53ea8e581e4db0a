// The start of each drag in the suite.
#pragma once

#include <functional>
#include <memory>
#include <string>

#include <Qt>

class QDropEvent;
class QMimeData;
class QPoint;
class QWidget;

namespace desktop {

// Drags what `data` holds away from a widget; a label with this text and icon hangs below the pointer. Returns when it
// was dropped, with what the place that took it did, or Qt::IgnoreAction.
Qt::DropAction startDrag(QWidget& from, std::unique_ptr<QMimeData> data, const std::string& text, const char* icon = "",
                         Qt::DropActions actions = Qt::CopyAction | Qt::MoveAction);

// Whether what is dragged comes from a window of this program: its data then live until the drop has been dealt with.
bool isOwnDrag(const QDropEvent& event);

}  // namespace desktop
