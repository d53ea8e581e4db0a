// Runs over the whole model, from source rows to categories and cube files.
//
//     generateCategories(model);
//     const BuildResult result = buildCubes(model, {.cube = model.cubes().find("Sales")});
//
// The program's LwHost hears how far a run is; its answer stops the run and says whether the changes so far stay. A
// stopped run throws an LwError that isCancelled(). One that fails leaves the model as it was before. Runs can't start
// while a Savepoint lives.
#pragma once

#include "builder/modelaccess/model.h"

namespace modelaccess {

struct GenerateOptions {
    LwDataSource source{};   // only this one; none: all that make categories
    std::uint32_t rows = 0;  // for a trial: so many of each source; 0: all
};
// Makes the categories that are in the data, and no cubes (populate).
void generateCategories(const LwModel& model, const GenerateOptions& options = {});

struct BuildOptions {
    LwCube cube{};           // only this one; none: all. Members of groups are made with their group alone
    std::uint32_t rows = 0;  // for a trial: so many of each source; 0: all
};
// What went wrong without ending the build. Messages told the host of each.
struct BuildResult {
    std::uint32_t incompleteCubes = 0;   // that couldn't be made; their files are as before
    std::uint32_t conversionErrors = 0;  // values that couldn't be read as numbers or dates
    long seconds = 0;
};
// Makes categories and cube files.
BuildResult buildCubes(const LwModel& model, const BuildOptions& options = {});

// The number of rows of the last trial, for dialogs that ask for it again.
std::uint32_t lastTrialRows();

}  // namespace modelaccess
