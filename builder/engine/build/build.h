// One run over the sources of the model: it makes categories, and cubes from all rows that feed them.
//
// Leaving a Build on any way releases the files that it reserved. What it changed in the model is the caller's to keep
// or to back out.
#pragma once

#include "builder/engine/build/partitionplan.h"
#include "builder/engine/build/sourcepass.h"

namespace engine {

class CellSink;
struct MetadataParts;

class Build {
  public:
    Build() = default;
    ~Build();
    Build(const Build&) = delete;
    Build& operator=(const Build&) = delete;

    // Every cube of the model for null, or one.
    Outcome makeCubes(Ref<CubeDefinition> only);
    // Only categories, from all sources for null, or one.
    Outcome populate(Ref<Query> only);

    // Writes changes of the model into the built file of a cube, or of each member of a group.
    Outcome update(Ref<CubeDefinition> cube, const MetadataParts& parts);

    // What went wrong without ending the build.
    std::uint32_t conversionErrors() const { return state_.conversionErrors; }
    const std::vector<std::string>& oddValues() const { return state_.oddValues; }
    std::uint32_t incompleteCubes() const { return incomplete_; }

  private:
    enum class Phase { Categories, Cubes };

    Outcome planCubes(Ref<CubeDefinition> only);
    Outcome readSources(Phase phase);
    Outcome readSource(Ref<Query> query);
    Outcome markCategories();
    Outcome makeAll();
    Outcome noteStamps();
    Outcome fetchMetadata() const;
    // Writes one cube. Its failure doesn't end the build, but for the user's wish.
    Outcome make(CubeWork& work);
    Outcome makeGroup(CubeWork& work);
    Outcome makeControlCube(CubeWork& work);
    void tellOfEmptyMeasures(const CubePlan& plan);
    Outcome tryToMake(CubeWork& work, Ref<Cube> cube);
    Outcome updateFile(Ref<Cube> cube, const MetadataParts& parts);
    Outcome load(CubeWork& work);
    struct WritePass {
        std::size_t number;
        const PartitionPass* division;  // null in the last one
        const MergeRules& rules;
    };
    bool isStopped() const;
    std::vector<PartitionPass> passesFor(CubeWork& work, const CellSink& sink);
    Outcome writeCells(CubeWork& work, CellSink& sink);
    Outcome writePass(CubeWork& work, CellSink& sink, const WritePass& pass, std::int64_t& written);
    Outcome reportOverflows(const CubePlan& plan, const std::vector<std::uint32_t>& overflows);

    WorkRoom roomFor(const char* letter);

    WorkDirectories directories_;  // outlives the records
    unsigned sets_ = 0;
    BuildState state_;
    std::uint32_t incomplete_ = 0;
    std::vector<Ref<Measure>> emptyMeasures_;  // that the user knows of
    bool hasUpdated_ = false;                  // a cube that keeps its rows has got the new ones
};

}  // namespace engine
