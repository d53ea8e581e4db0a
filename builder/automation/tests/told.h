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

// The rule: methods succeed with some object, numbers of 1, texts of "text" and true. A name without its class holds
// for all classes.
struct Called {
    automation::Values arguments{};
    int error = 0;
};
const std::map<std::string, Called>& calledMethods();

bool takesAnyObject(const std::string& member);  // and does nothing with a wrong one
bool notInText(const std::string& member);       // which another process won't read

// Packages lose their queries as soon as a model is saved without their database, so these classes have a walk of their
// own.
inline const std::vector<std::string> OfPackages{
    "lwAttribute",        "lwAttributes", "lwBIFramewellQuery", "lwBIFramewellSource",
    "lwFramewellQueries", "lwFilter",     "lwFilters"};
// Objects whose settings can all be changed.
inline const std::vector<std::string> PreferredIds{"/235", "/321", "/359", "/363", "/425", "/445", "/511", "/803"};

}  // namespace loomauto
