/*
 * Defaults for kinds of objects that bring nothing of their own. An object is edited through a
 * copy of its name and description, and the model isn't touched until update() writes back what
 * differs. Properties and a new object both run through an ObjectSheet, the one over edit(), the
 * other over insert(). Drops are left to the common rules.
 */
#include "builder/windows/shell/objectkind.h"

#include "builder/windows/shell/builderwindow.h"
#include "builder/windows/shell/objectdrops.h"
#include "builder/windows/shell/objectsheet.h"

namespace windows {
namespace {

// Name and description, which every object has.
class NamedObject : public EditedObject {
  public:
    explicit NamedObject(const LwObject& object)
        : object_(object), name_(object.name()), description_(object.description()) {}

    LwObject object() const override { return object_; }
    std::string& name() override { return name_; }
    std::string* description() override { return &description_; }
    bool isChanged() const override { return name_ != object_.name() || description_ != object_.description(); }
    void verify() override {}
    void update() override {
        // Each text is written only when it differs from the object's own, so changing just the
        // description doesn't rename anything.
        const ChangeGuard toldOnce;
        if (name_ != object_.name()) object_.rename(name_);
        if (description_ != object_.description()) object_.describe(description_);
    }

  private:
    LwObject object_;
    std::string name_, description_;
};

}  // namespace

std::unique_ptr<EditedObject> ObjectKind::edit(const LwObject& object) const {
    return std::make_unique<NamedObject>(object);
}

bool ObjectKind::showProperties(const LwObject& object, BuilderWindow& window) const {
    return ObjectSheet(window, *this, edit(object)).run();
}

LwObject ObjectKind::make(const LwObject& selected, BuilderWindow& window) const {
    ObjectSheet sheet(window, *this, insert(selected, window));
    // The object is asked for after run(), since a new one comes into the model only with OK.
    return sheet.run() ? sheet.edited().object() : LwObject();
}

bool ObjectKind::takes(const LwObject& target, const LwObject& dragged) const {
    return takesDrop(target, dragged);
}
LwObject ObjectKind::take(const LwObject& target, const LwObject& dragged, const LwModel& model) const {
    return carryOutDrop(model, target, dragged);
}

}  // namespace windows
