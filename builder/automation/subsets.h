// What a cube or user class shows of dimensions and measures, as scripts ask for it.
#pragma once

#include "builder/modelaccess/settings.h"

namespace loomauto {

using namespace modelaccess;

bool shows(const Subset& subset, const LwMeasure& measure);
void show(Subset& subset, const LwMeasure& measure, bool shown);

ViewKind viewKind(const Subset& subset, const LwDimension& dimension);
// Also the predefined views, which stand for all categories and for none.
LwView viewOf(const Subset& subset, const LwDimension& dimension);
void setView(Subset& subset, const LwDimension& dimension, ViewKind kind, const LwView& view = {});

}  // namespace loomauto
