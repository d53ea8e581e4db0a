// What a category shows of itself. Only this library includes it.
#pragma once

#include "builder/modelaccess/category.h"
#include "builder/modelaccess/record.h"

namespace modelaccess {

CategoryRow rowOf(engine::Ref<engine::Category> category, std::uint32_t depth);

}  // namespace modelaccess
