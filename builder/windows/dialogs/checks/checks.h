// Runs that ask something before or tell something afterwards: builds, trials, updates, checks, Clean House.
#pragma once

#include "builder/modelaccess/runs.h"

namespace windows {

using namespace modelaccess;

class BuilderWindow;

// Makes Dimvaults. When that fails, what is wrong with the model is shown.
void createCubes(BuilderWindow& window, const BuildOptions& options);
// Asks what goes into built Dimvaults, of one or of all.
void askUpdate(BuilderWindow& window, const LwCube& cube = {});
void showCheck(BuilderWindow& window, const std::vector<CheckLine>& lines);
// Asks from which date on categories stay, in one dimension or in all.
void askCleanHouse(BuilderWindow& window, const LwDimension& dimension = {});

// The day on which the model's data was last read, as YYYYMMDD; 0: never.
std::uint32_t lastBuild(const LwModel& model);

}  // namespace windows
