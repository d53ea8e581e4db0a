// What is dragged when a view offers something that isn't in the model yet. Dropped on a view of its kind, it enters
// the model.
//
//     if (const auto* offered = OfferedDrag::of(data); offered && offered->kind == ObjectType::Measure)
//     offered->take();
#pragma once

#include <functional>

#include <QMimeData>

#include "builder/modelaccess/codes.h"

namespace windows {

class OfferedDrag : public QMimeData {
  public:
    OfferedDrag(modelaccess::ObjectType kind, std::function<void()> take) : kind(kind), take(std::move(take)) {
        // Desktops only carry what has a format.
        setData(QStringLiteral("application/x-mirvane-offered-object"), QByteArray());
    }
    // Null when something else is dragged.
    static const OfferedDrag* of(const QMimeData& data) { return dynamic_cast<const OfferedDrag*>(&data); }

    const modelaccess::ObjectType kind;
    const std::function<void()> take;
};

}  // namespace windows
