// Metadata packages for scripts: what they have in folders isn't in the model, so folders and their items keep a state.
#pragma once

#include "builder/automation/rows.h"
#include "builder/modelaccess/packagebrowser.h"

namespace loomauto {

// The item of a package that an object stands for; none when it is another object.
std::optional<PackageEntry> packageItem(const Object& object);

}  // namespace loomauto
