// Measures and their folders. Their settings stand in settings.h.
#pragma once

#include "builder/modelaccess/list.h"

namespace modelaccess {

class LwAssociation;
class LwDimension;
class LwLevel;
struct MeasureSettings;

class LwMeasure : public HandleOf<ObjectType::Measure, ObjectType::CalculatedMeasure> {
  public:
    using Settings = MeasureSettings;
    using HandleOf::HandleOf;

    ObjectList<LwMeasure> measures() const { return {*this, ObjectType::Measure}; }  // in this folder
    ObjectList<LwAssociation> associations() const { return {*this, ObjectType::Association}; }
    bool isFromPackage() const;
    // Without a folder out of the one that it lies in. The user is asked when a cube may be out of step afterwards.
    void moveToFolder(const LwMeasure& folder) const;

    // The level at which its values arrive in a dimension; none: at the root. It follows from the sources. For a
    // measure of a package another one can be chosen.
    LwLevel leafLevel(const LwDimension& dimension) const;
    LwLevel chosenLevel(const LwDimension& dimension) const;                     // override level
    void chooseLevel(const LwDimension& dimension, const LwLevel& level) const;  // none: ends the choice
};

}  // namespace modelaccess
