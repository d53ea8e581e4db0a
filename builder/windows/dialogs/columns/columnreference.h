// Where the columns of all sources are used: a tree of sources and columns, with the objects that each one feeds.
#pragma once

#include "builder/modelaccess/object.h"

namespace windows {

class BuilderWindow;

// Opens with this source or column in sight; an empty one: with none.
void showColumnReference(BuilderWindow& window, const modelaccess::LwObject& shown);

}  // namespace windows
