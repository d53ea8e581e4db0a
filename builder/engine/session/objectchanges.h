// What operations did to the objects of the model, each object once. Whoever shows them reads only these anew.
//
// The model notes it while it works, see ChangeScope::note. The host hears it when the outermost operation has
// succeeded, in Host::objectsChanged.
#pragma once

#include <cstddef>
#include <cstdint>
#include <unordered_map>

namespace engine {

using ObjectId = std::uint32_t;

enum class ObjectFate : std::uint8_t {
    Changed,
    Moved,  // it has another place or parent, and may have changed
    Made,
    Deleted,
};

class ObjectChanges {
  public:
    static constexpr std::size_t Most = 10'000;  // beyond that, nobody asks which
    static ObjectChanges ofEverything();

    void add(ObjectId object, ObjectFate fate);
    void add(const ObjectChanges& later);
    // What becomes of the objects when all of it is taken back.
    ObjectChanges undone() const;

    bool everything() const { return everything_; }
    bool empty() const { return !everything_ && objects_.empty(); }
    const std::unordered_map<ObjectId, ObjectFate>& objects() const { return objects_; }  // none with everything()

  private:
    std::unordered_map<ObjectId, ObjectFate> objects_;
    bool everything_ = false;
};

}  // namespace engine
