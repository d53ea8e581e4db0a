// What is dragged when model objects are, from whichever view to whichever other.
//
//     desktop::startDrag(*this, std::make_unique<ObjectDrag>(column), column.name());    // where the drag begins
//     for (const LwObject& object : ObjectDrag::of(*event.mimeData())) ...               // where it ends
//
// Objects mean something only to the program whose model is open, so nothing of them leaves it.
#pragma once

#include <vector>

#include <QMimeData>

#include "builder/modelaccess/object.h"

namespace windows {

class ObjectDrag : public QMimeData {
  public:
    explicit ObjectDrag(std::vector<modelaccess::LwObject> objects) : objects_(std::move(objects)) {
        // Desktops only carry what has a format.
        setData(QStringLiteral("application/x-mirvane-model-object"), QByteArray());
    }
    explicit ObjectDrag(const modelaccess::LwObject& object) : ObjectDrag(std::vector{object}) {}

    const std::vector<modelaccess::LwObject>& objects() const { return objects_; }

    // None when something else is dragged, or objects of another program.
    static std::vector<modelaccess::LwObject> of(const QMimeData& data) {
        const auto* drag = dynamic_cast<const ObjectDrag*>(&data);
        return drag ? drag->objects_ : std::vector<modelaccess::LwObject>();
    }

  private:
    std::vector<modelaccess::LwObject> objects_;
};

}  // namespace windows
