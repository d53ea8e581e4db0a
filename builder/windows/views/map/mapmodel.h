// The dimension map of the open model: what it shows, and what drops change.
#pragma once

#include "builder/modelaccess/edit.h"
#include "builder/modelaccess/host.h"
#include "builder/modelaccess/model.h"
#include "builder/windows/views/map/mapdrop.h"

namespace windows {

using namespace modelaccess;

// All of it. Of `before` those columns are taken over whose dimensions `changes` doesn't name.
MapContents mapOf(const LwModel& model, bool counts);
MapContents mapOf(const LwModel& model, bool counts, MapContents before, const Changes& changes);

// Carries a drop out: one step for Undo, whole or not at all. What was made or moved.
LwObject carryOut(const LwModel& model, const MapContents& contents, const MapDrop& drop, const LwObject& dragged);

}  // namespace windows
