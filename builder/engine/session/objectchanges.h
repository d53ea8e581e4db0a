// What operations did to the objects of the model, each object once. Whoever shows them reads only these anew.
//
// The host hears it at the end of each change, in Host::objectsChanged; see model/changenotice.h.
#pragma once

#include <cstddef>
#include <cstdint>
#include <unordered_map>

#include "builder/engine/model/object.h"

namespace engine {

enum class ObjectFate : std::uint8_t {
    Changed,
    Moved,  // it has another place or parent, and may have changed
    Made,
    Deleted,
};
struct ObjectChange {
    ObjectFate fate = ObjectFate::Changed;
    ObjectType type = ObjectType::None;  // None: the model itself
};

class ObjectChanges {
  public:
    static constexpr std::size_t Most = 10'000;  // beyond that, nobody asks which
    static ObjectChanges ofEverything();

    void add(ObjectId object, ObjectChange change);
    void add(const ObjectChanges& later);
    // What becomes of the objects when all of it is taken back.
    ObjectChanges undone() const;

    bool everything() const { return everything_; }
    bool empty() const { return !everything_ && objects_.empty(); }
    const std::unordered_map<ObjectId, ObjectChange>& objects() const { return objects_; }  // none with everything()

  private:
    std::unordered_map<ObjectId, ObjectChange> objects_;
    bool everything_ = false;
};

}  // namespace engine
