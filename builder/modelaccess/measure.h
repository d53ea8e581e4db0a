// Measures and their folders. Their settings stand in settings.h.
#pragma once

#include "builder/modelaccess/list.h"

namespace modelaccess {

class LwAssociation;
struct MeasureSettings;

class LwMeasure : public HandleOf<ObjectType::Measure, ObjectType::CalculatedMeasure> {
  public:
    using Settings = MeasureSettings;
    using HandleOf::HandleOf;

    ObjectList<LwMeasure> measures() const { return {*this, ObjectType::Measure}; }  // in this folder
    ObjectList<LwAssociation> associations() const { return {*this, ObjectType::Association}; }
};

}  // namespace modelaccess
