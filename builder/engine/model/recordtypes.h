// The types of all records that a model's store may hold.
#pragma once

#include <string_view>

#include "platform/recordstore/recordstore.h"

namespace engine {

// Registers them all, in a fixed order. To be called before the first store is opened; again does nothing.
void registerRecordTypes();
// The type behind a name such as "rgLevel"; several names may share one. 0: none.
recordstore::TypeId recordTypeNamed(std::string_view name);

}  // namespace engine
