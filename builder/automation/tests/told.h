// What is told of single members: where they differ from the rule, and with which arguments methods are called.
#pragma once

#include <set>

#include "builder/automation/tests/walk.h"

namespace loomauto {

// The rule: what is written reads back at once and changes no other property. It enters the model with Update, and not
// before.
struct Differs {
    const char* how = "";
    automation::Value value{};  // none: any that fits
};
const std::map<std::string, Differs>& differences();

// The rule: methods succeed, with numbers of 1, texts of "text" and true. An object of the model stands by its id.
struct Called {
    automation::Values arguments{};
    int error = 0;
};
const std::map<std::string, Called>& calledMethods();

}  // namespace loomauto
