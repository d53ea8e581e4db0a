// What hosts and the text model start: builds, populations, and the housekeeping around them.
//
// The functions that begin with IL serve hosts: they take checkpoints, and back the model out when an action failed
// after it had changed it. Those that begin with Act are the actions themselves, as statements of a text model call
// them.
#pragma once

#include <string_view>

#include "builder/engine/build/modelcheck.h"
#include "builder/engine/model/cube.h"
#include "builder/engine/model/pendingprocess.h"

namespace engine {

// When a job is done that a killed program would have left undone.
enum class JobEnd : std::uint8_t { Built, Saved };
// Every cube of the model for null, or one.
Outcome ILActBuildCubes(Ref<CubeDefinition> cube = {}, JobEnd end = JobEnd::Built);
Outcome ILActPopulateAll();
Outcome ILActPopulateFromQuery(Ref<Query> query);

enum class BuildPlace : std::uint8_t { Here, BuildServer };
// An empty work path means that of the preferences.
Outcome ActBuildCubes(std::string_view workPath = {}, BuildPlace place = BuildPlace::Here,
                      Ref<CubeDefinition> cube = {});
Outcome ActPopulateAll();
Outcome ActPopulateFromQuery(Ref<Query> query);

// Writes the model's changes into a built cube, without rows: what `parts` says. With `onlyMetadata` the categories are
// taken as they are; else the sources are read for new ones first.
struct MetadataParts;
Outcome UpdateSingleCube(Ref<CubeDefinition> cube, const MetadataParts& parts, bool onlyMetadata);

// Deletes the categories of a dimension that no build has used since a date (YYYYMMDD).
Outcome ActHouseClean(Ref<Dimension> dimension, std::uint32_t date);

enum class Compression : std::uint8_t { AsCubeSays, Always };
// Packs a built file: the cube's own, or the one that was reserved for it.
Outcome ActCompressCube(Ref<CubeDefinition> cube, std::string_view path = {},
                        Compression compression = Compression::AsCubeSays);

// Whether the built files of all cubes are still those that the model knows: their status tells afterwards.
Outcome ActMDCCheck();
// The same, and cubes without a good file are new again.
Outcome ActMDCClean();
// Takes the file that is there for the cube's own.
Outcome ActMDCAdopt(Ref<CubeDefinition> cube);

// The partitions of a built cube: how its rows are divided. None for a cube that was never built, and for groups whose
// members are cubes on their own. NoPartitionStatus when the file isn't there.
struct CubePartition {
    std::uint16_t level = 0;
    ObjectId head = 0;  // the category whose rows it has
    std::uint32_t rows = 0;
};
Outcome cubePartitions(Ref<CubeDefinition> cube, std::vector<CubePartition>& partitions);
// The same as lines of the log.
Outcome ReportCubePartitionStatus(std::string_view cubeName);

// How the last build went. Cubes that couldn't be made don't end a build, nor do values that couldn't be read.
struct BuildReport {
    std::uint32_t incompleteCubes = 0, conversionErrors = 0;
    long seconds = 0;
};
const BuildReport& lastBuild();

}  // namespace engine
