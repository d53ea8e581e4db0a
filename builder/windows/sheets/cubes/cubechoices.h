// The rules for the settings of a Dimvault: what can be chosen now, and what a choice brings along. No widget.
#pragma once

#include "builder/modelaccess/edit.h"
#include "builder/modelaccess/model.h"
#include "builder/windows/sheets/shared/choice.h"

namespace windows {

using namespace modelaccess;

enum class CubeForm { Single, Group, Member };

// What the rules depend on outside the Dimvault itself.
struct CubeFacts {
    bool isNew = true, isMember = false;  // of a group, which says most for it
    bool canPartitionByTime = false;
    bool serverSources = false;  // a build server could read all sources
    LwDimension time{};          // the dimension by which it would be partitioned
};
CubeFacts factsOf(const LwModel& model, const LwCube& cube);
CubeForm formOf(const CubeSettings& settings, const CubeFacts& facts);

// Levels by which a dimension can divide a group, each once; and from one of them on down its first drill path.
std::vector<LwLevel> groupLevels(const LwDimension& dimension, bool timePartitioned);
std::vector<LwLevel> levelsFrom(const LwLevel& level);

struct CubeChoices {
    bool writesFolder = false;  // a group's members lie in one
    Choice own;                 // what members leave to their group
    Choice optimize, makeCube, server, multiProcess, incremental;
    Choice alternate, alternateFile;
    Choice partitions, group;  // whole pages
    Choice timePartitioned, dimension, limits;
};
CubeChoices choicesFor(const CubeSettings& now, const CubeFacts& facts);

// After a change: resets what no longer goes with it.
void settle(CubeSettings& settings, const CubeFacts& facts);

}  // namespace windows
