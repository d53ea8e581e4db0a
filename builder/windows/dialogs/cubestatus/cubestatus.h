// What became of Dimvaults: which are built, which failed, and how the rows of one are divided.
#pragma once

#include "builder/modelaccess/cube.h"

namespace windows {

using namespace modelaccess;

class BuilderWindow;

enum CubeStatusCommand : int { CubeStatusList = 7348 };

// All Dimvaults with their states; they can be switched on and off there.
void showCubeStatus(BuilderWindow& window);
// The partitions of one, from which people get to their categories.
void showPartitions(BuilderWindow& window, const LwCube& cube);

// What the status window's lists leave in sight.
struct StatusFilter {
    enum class Status { Any, Errors, Warnings, Successful } status = Status::Any;
    enum class Creation { Any, Enabled, Disabled } creation = Creation::Any;
    bool passes(const LwCube& cube) const;
    // Also a group that doesn't pass itself, for its members.
    bool shows(const LwCube& cube) const;
};

}  // namespace windows
