/*
 * Folds a run of changes into one net fate per object; past the limit it drops the list for a
 * flag, which adding never clears and which makes each further add do nothing.
 */
#include "builder/engine/session/objectchanges.h"

#include <algorithm>

namespace engine {

ObjectChanges ObjectChanges::ofEverything() {
    ObjectChanges changes;
    changes.everything_ = true;
    return changes;
}

void ObjectChanges::add(ObjectId object, ObjectChange change) {
    if (everything_) return;
    const auto [known, added] = objects_.try_emplace(object, change);
    if (added) {
        if (objects_.size() > Most) *this = ofEverything();
        return;
    }
    ObjectFate& before = known->second.fate;
    const ObjectFate fate = change.fate;
    // What was made here stays Made through later changes; deleted again, it leaves no entry.
    if (before == ObjectFate::Made) {
        if (fate == ObjectFate::Deleted) objects_.erase(known);
    } else if (before == ObjectFate::Deleted) {
        if (fate == ObjectFate::Made) before = ObjectFate::Moved;  // it came back
    } else {
        // Needs the order of the enum: Changed after Moved stays Moved, and Deleted outranks both.
        before = std::max(before, fate);
    }
}

void ObjectChanges::add(const ObjectChanges& later) {
    if (later.everything_) *this = ofEverything();
    for (const auto& [object, change] : later.objects_) add(object, change);
}

ObjectChanges ObjectChanges::undone() const {
    ObjectChanges back = *this;
    for (auto& [object, change] : back.objects_) {
        if (change.fate == ObjectFate::Made)
            change.fate = ObjectFate::Deleted;
        else if (change.fate == ObjectFate::Deleted)
            change.fate = ObjectFate::Made;
    }
    return back;
}

}  // namespace engine
