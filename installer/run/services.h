// The services of an installed package, which are stopped before its files are replaced or removed.
#pragma once

#include <string>

#include "installer/model/package.h"

namespace installer {

// Stops and removes those that its programs have noted in "logs" below a location. Throws RunEnded when one goes on and
// the user doesn't want to.
void stopServices(Package& package, const std::string& location);
// Of a registered package: lets its configuration program take them down.
void unconfigure(Package& package);

}  // namespace installer
