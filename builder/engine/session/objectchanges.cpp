#include "builder/engine/session/objectchanges.h"

#include <algorithm>

namespace engine {

ObjectChanges ObjectChanges::ofEverything() {
    ObjectChanges changes;
    changes.everything_ = true;
    return changes;
}

void ObjectChanges::add(ObjectId object, ObjectFate fate) {
    if (everything_) return;
    const auto [known, added] = objects_.try_emplace(object, fate);
    if (added) {
        if (objects_.size() > Most) *this = ofEverything();
        return;
    }
    ObjectFate& before = known->second;
    if (before == ObjectFate::Made) {
        if (fate == ObjectFate::Deleted) objects_.erase(known);
    } else if (before == ObjectFate::Deleted) {
        if (fate == ObjectFate::Made) before = ObjectFate::Moved;  // it came back
    } else {
        before = std::max(before, fate);
    }
}

void ObjectChanges::add(const ObjectChanges& later) {
    if (later.everything_) *this = ofEverything();
    for (const auto& [object, fate] : later.objects_) add(object, fate);
}

ObjectChanges ObjectChanges::undone() const {
    ObjectChanges back = *this;
    for (auto& [object, fate] : back.objects_) {
        if (fate == ObjectFate::Made)
            fate = ObjectFate::Deleted;
        else if (fate == ObjectFate::Deleted)
            fate = ObjectFate::Made;
    }
    return back;
}

}  // namespace engine
