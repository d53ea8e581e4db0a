// Runs over the whole model: from source rows to categories and cube files, and the checks around them.
//
//     generateCategories(model);
//     const BuildResult result = buildCubes(model, {.cube = model.cubes().find("Sales")});
//
// The program's LwHost hears how far a run is; its answer stops the run and says whether the changes so far stay. A
// stopped run throws an LwError that isCancelled(), or 34845 when it had read rows. One that fails leaves the model as
// it was before. Runs can't start while a Savepoint lives.
#pragma once

#include "builder/modelaccess/model.h"

namespace modelaccess {

// ---- From rows to cubes

struct GenerateOptions {
    LwDataSource source{};   // only this one; none: all that make categories
    std::uint32_t rows = 0;  // for a trial: so many of each source; 0: all
};
// Makes the categories that are in the data, and no cubes (populate).
void generateCategories(const LwModel& model, const GenerateOptions& options = {});

struct BuildOptions {
    LwCube cube{};           // only this one; none: all. Members of groups are made with their group alone
    std::uint32_t rows = 0;  // for a trial: so many of each source; 0: all
    // Saving the model is a part of the job: who resumes it after a kill between both gives no cube its rows twice.
    bool isSavedNext = false;
};
// What went wrong without ending the build. Messages told the host of each.
struct BuildResult {
    std::uint32_t incompleteCubes = 0;   // that couldn't be made; their files are as before
    std::uint32_t conversionErrors = 0;  // values that couldn't be read as numbers or dates
    long seconds = 0;
};
// Makes categories and cube files.
BuildResult buildCubes(const LwModel& model, const BuildOptions& options = {});

// Which of the model's changes go into built cubes, without their rows.
struct UpdateOptions {
    LwCube cube{};  // only this one; none: all that were built here
    bool texts = true;
    bool structure = true;  // categories and measures, with what user classes see of them
    bool drillThrough = true;
    bool currencies = true;
};
void updateCubes(const LwModel& model, const UpdateOptions& options = {});

// The number of rows of the last trial, for dialogs that ask for it again.
std::uint32_t lastTrialRows();

// ---- Designing

// Proposes dimensions and measures from the first rows of all sources.
void designModel(const LwModel& model);
// From a data file to a cube of its name: a source of the kind that the file's extension tells, a proposed model, and
// one cube, built.
LwCube demonstrate(const LwModel& model, const std::string& path, CharacterType characters = CharacterType::Ansi);

// ---- Checks and housekeeping

struct CheckLine {
    std::string text{};
    bool isError = false;  // else a warning
};
// What is wrong with the model and its sources; nothing: all is well.
std::vector<CheckLine> checkModel(const LwModel& model);
// Whether the built files are still there and those of their cubes: a cube without a good one is new again.
void checkCubeFiles(const LwModel& model);

struct CleanOptions {
    LwDimension dimension{};  // only this one; none: all
    std::uint32_t date = 0;   // YYYYMMDD
};
// Deletes the categories that no build has used since a date.
void cleanHouse(const LwModel& model, const CleanOptions& options);
void resetPartitions(const LwModel& model);  // forgets all partitions that were set by hand

// Currencies and their rates from the sources that have them.
void loadCurrencyRates(const LwModel& model);

// Writes the partitions of a built cube into the log.
void logPartitions(const LwModel& model, std::string_view cube);

}  // namespace modelaccess
