// What the model asks of the parts that read sources and build cubes. They fill these functions while the library
// loads; beside each stands what a missing one means. So the model works without them.
#pragma once

#include <functional>

#include "builder/engine/model/cube.h"
#include "builder/engine/model/source.h"

namespace engine {

struct SourceServices {
    // Reads a query-definition file into a query's database definition, with the sign-ons that it names. Missing:
    // 36054.
    std::function<Outcome(Ref<Query> query, Ref<DatabaseDefinition> into, const std::string& definitionPath,
                          const std::string& dataPath, const std::string& dataRange)>
        readDefinition;
    // Whether a file can stand in for a query's own. Missing: any file can.
    std::function<Outcome(Ref<Query> query, const std::string& path)> checkAlternateFile;
    // Makes the queries of a package source anew. Missing: nothing is made.
    std::function<Outcome(Ref<PackageSource> source)> generateQueries;
    // Forgets all queries of a package source. Missing: they stay.
    std::function<void(Ref<PackageSource> source)> resetQueries;
    // Fills a package's folder. Missing: it stays empty.
    std::function<Outcome(Ref<Folder> folder)> fillFolder;
};
SourceServices& sourceServices();

struct CubeFileHeader {
    std::uint32_t creationStamp = 0;
    ObjectId mainDimension = 0;
    CubeStatus status = CubeStatus::Ok;
};
struct CubeServices {
    // The header of a built cube file. Missing: 35511, no data server.
    std::function<Outcome(Ref<CubeDefinition> cube, const std::string& path, CubeFileHeader& header)> readHeader;
    std::function<Outcome(Ref<CubeDefinition> cube, const std::string& path, CubeStatus status)> writeStatus;
    // A running build takes a member of a group up, or forgets it. Missing: nobody builds.
    std::function<Outcome(Ref<Cube> cube)> memberMade;
    std::function<void(Ref<Cube> cube)> memberGone;
    std::function<bool(Ref<Cube> cube)> excludedFromBuild;
    // Whether a build of the open model was interrupted. Missing: none was.
    std::function<bool()> buildPending;
    // Gives up what an interrupted build could go on with.
    std::function<void()> forgetPending;
};
CubeServices& cubeServices();

}  // namespace engine
