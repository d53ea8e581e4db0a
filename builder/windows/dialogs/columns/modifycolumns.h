// Lines the model's columns up with the fields that a source has by now.
#pragma once

#include "builder/modelaccess/source.h"

namespace windows {

using namespace modelaccess;

class BuilderWindow;

// Files of fixed width don't tell their fields, and those of packages follow the package.
bool canModifyColumns(const LwDataSource& source);
// Reads the source. False: the user has cancelled, and the model is as before. In a sheet, that one's OK makes the step
// for Undo.
bool modifyColumns(BuilderWindow& window, const LwDataSource& source, bool inSheet = false);

// Compares all sources with their columns, and offers this dialog for each that differs.
void checkColumns(BuilderWindow& window);

}  // namespace windows
