// The types of all records that a model's store may hold.
#pragma once

#include <string_view>

#include "platform/recordstore/recordstore.h"

namespace engine {

// Registers them all, in a fixed order. To be called before the first store is opened; again does nothing.
void registerRecordTypes();

}  // namespace engine
