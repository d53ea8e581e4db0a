// What people read about associations, and which of them an object can have beside each other. No widget.
#pragma once

#include "builder/modelaccess/association.h"

namespace windows {

using namespace modelaccess;

const char* roleName(AssociationRole role);     // "Order by"
const char* roleCaption(AssociationRole role);  // "Order By association"
const char* typeName(AssociationType type);     // "Column"
std::string nameOf(const Association& association);

// Whether an association can stand beside these of the same role: None, or why not. Two columns of one source, or two
// items of the package, would leave open which of them counts.
Outcome canStandBeside(const LwModel& model, const std::vector<Association>& others, const Association& wanted);

}  // namespace windows
