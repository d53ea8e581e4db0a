// Calculations as records: made, copied, compared and dropped with all that they own; and what they name.
#pragma once

#include <functional>

#include "builder/engine/expr/expression.h"

namespace engine {

Ref<Calculation> CalcCreate(std::string_view text = {});
Ref<Calculation> CalcClone(Ref<Calculation> calculation);
// With its tokens and the calculations inside it. The objects that it names stay.
void CalcRemove(Ref<Calculation> calculation);
// Whether two have the same tokens; two without any are equal, none and one are not.
bool sameCalculation(Ref<Calculation> a, Ref<Calculation> b);

// Visits the objects that a calculation names, also in calculations inside it, until one gives true. Gives that.
bool anyOperand(Ref<Calculation> calculation, const std::function<bool(Ref<Object>)>& visit);
// Whether it names an object, directly or through the calculations of measures and columns that it names.
bool refersTo(Ref<Calculation> calculation, Ref<Object> object);

}  // namespace engine
