// What the files of categories, drill paths and views share. Only this library includes it.
#pragma once

#include "builder/engine/dimension/view.h"
#include "builder/modelaccess/record.h"

namespace modelaccess {

using language::MessageId;

// Empty for the texts that only stand where a label is missing, like "<<Category Code>>".
std::string labelToStore(const std::string& label);

// Tells the user that a calculation names a category that cubes leave out.
void warnOfSuppressed(engine::Ref<engine::Calculation> calculation, engine::Ref<engine::Object> owner);

// Ends with exactly this status in the view; Shown takes it off. Refused for what only follows from others.
Outcome setViewStatus(engine::Ref<engine::View> view, engine::Ref<engine::Object> categoryOrLevel,
                      engine::ViewStatus status);

}  // namespace modelaccess
