// One pass over a data source: its rows become categories of all dimensions that it feeds, and records of the cubes.
//
//     block of rows → categories and values (threads) → what is left (in order) → records of each cube (threads)
//
// What depends on order (new categories, messages, discarded rows) happens row by row in between.
#pragma once

#include <memory>

#include "builder/engine/build/childlimit.h"
#include "builder/engine/build/cubeplan.h"
#include "builder/engine/build/rowplaces.h"

namespace engine {

// A cube that is built, and what came for it so far.
struct CubeWork {
    CubePlan plan;
    std::optional<WorkSet> records;
    std::uint64_t rows = 0;  // of its sources, whether or not it shows them
    bool isWritten = false;  // by a build that was killed later
};

// What all passes of a build share.
struct BuildState {
    BuildCategories categories;
    std::deque<CubeWork> cubes;
    std::uint32_t conversionErrors = 0;
    std::vector<std::string> oddValues;  // what they were, a sentence for each column
};

class SourcePass {
  public:
    // For these cubes, or for categories only. An empty path means the query's own.
    SourcePass(BuildState& build, Ref<Query> query, std::string path, std::vector<CubeWork*> cubes)
        : build_(build), query_(query), path_(std::move(path)), cubes_(std::move(cubes)) {}

    Outcome run();

    std::uint32_t rows() const { return findings_.row; }

  private:
    struct MeasureFeed {
        Ref<Measure> measure;
        std::vector<ColumnReader> readers{};  // one for each thread; none: each row counts once
        bool counts = false;                  // whether there is a value, not which
        bool whole = false;
        double lowest = 0, highest = 0;
        Ref<Column> column{};
        std::vector<double> values{};  // of the block in hand
        struct OddRows {
            std::vector<std::uint32_t> errors, rounded;
        };
        std::vector<OddRows> odd{};  // by piece of the block
    };

    Outcome readRows();
    void prepareMeasures();
    Outcome readBlock(std::size_t records);
    void readValues(MeasureFeed& feed, const RowPiece& piece, unsigned worker) const;
    void reportErrors(std::size_t rows);
    void noteOpenQuotes(std::size_t rows);
    Outcome report(Outcome error);

    BuildState& build_;
    Ref<Query> query_;
    std::string path_;
    std::vector<CubeWork*> cubes_;
    std::string name_;  // as messages show it
    PassFindings findings_;
    unsigned elements_ = 1;
    std::optional<RowPlaces> places_;
    std::deque<MeasureFeed> measures_;
    ChildLimit childLimit_;
};

}  // namespace engine
