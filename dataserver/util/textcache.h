// The texts of cube objects, kept in the object cache: one record holds all texts of one object that were read so far.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "dataserver/util/objectcache.h"
#include "dataserver/util/value.h"

namespace qmds {

// A view on an object cache; costs nothing to make.
class TextCache {
  public:
    explicit TextCache(ObjectCache& cache) : cache_(cache) {}

    struct Lookup {
        bool known = false;                    // some text of the object is here: add to its record
        std::optional<std::string_view> text;  // valid until the cache changes
        ObjectCache::Slot slot = 0;
    };
    Lookup find(std::uint32_t owner, std::uint32_t object, TextKind kind);

    // Adds a text that find() didn't give. False when it can't be kept: memory is short, the object's texts are longer
    // than 65,535 bytes, or the kind is there already.
    bool add(std::uint32_t owner, std::uint32_t object, TextKind kind, std::string_view text);

    // The two halves of add(), for callers that know whether the object has a record.
    bool addRecord(std::uint32_t owner, std::uint32_t object, TextKind kind, std::string_view text,
                   const ObjectCache::Slot* slot = nullptr);
    bool addToRecord(std::uint32_t owner, std::uint32_t object, TextKind kind, std::string_view text);

  private:
    ObjectCache& cache_;
};

}  // namespace qmds
