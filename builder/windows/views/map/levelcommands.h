// What views offer for dimensions, levels and drill paths: inserting levels, and making and deleting paths. The kinds
// of these objects name them as their commands().
#pragma once

#include "builder/windows/shell/objectkind.h"

namespace windows {

std::span<const ObjectHandler> dimensionCommands();
std::span<const ObjectHandler> levelCommands();
std::span<const ObjectHandler> drillDownCommands();
// Of measures and sources: shows on the map what belongs to them.
std::span<const ObjectHandler> scopeCommands();

// A new level above this one, above the first of a drill path, or below all of a dimension.
Edit<LwLevel> newLevelAt(const LwObject& place);

// Lets the user fill a new object in. OK shows it in the active view and returns it; an empty one: it was cancelled.
template <class T>
T insertObject(BuilderWindow& window, Edit<T> made, ObjectType kind);

extern template LwLevel insertObject(BuilderWindow&, Edit<LwLevel>, ObjectType);
extern template LwMeasure insertObject(BuilderWindow&, Edit<LwMeasure>, ObjectType);
extern template LwView insertObject(BuilderWindow&, Edit<LwView>, ObjectType);
extern template LwDimension insertObject(BuilderWindow&, Edit<LwDimension>, ObjectType);

}  // namespace windows
