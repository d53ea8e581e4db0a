// One pass over a data source: its rows become categories of all dimensions that it feeds, and records of the cubes.
//
//     block of rows → categories, by dimension (threads) ─┐
//                  └→ values, by measure (threads) ───────┴→ records of each cube
//
// What depends on order (new categories, messages, discarded rows) happens row by row in between.
#pragma once

#include <memory>

#include "builder/engine/build/cubeplan.h"
#include "builder/engine/build/dimensionfeed.h"

namespace engine {

// A cube that is built, and what came for it so far.
struct CubeWork {
    CubePlan plan;
    std::optional<WorkSet> records;
};

// What all passes of a build share.
struct BuildState {
    BuildCategories categories;
    std::deque<CubeWork> cubes;
    std::uint32_t conversionErrors = 0;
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
        std::optional<ColumnReader> reader;  // none: each row counts once
        bool counts = false;                 // whether there is a value, not which
        bool whole = false;
        double lowest = 0, highest = 0;
        Ref<Column> column{};
        std::vector<double> values{};  // of the block in hand
        std::vector<std::uint32_t> errors{}, rounded{};
    };

    Outcome readRows();
    void prepareMeasures();
    Outcome readBlock(std::size_t records);
    Outcome fileRows(std::size_t rows);
    void readValues(MeasureFeed& feed, std::size_t rows) const;
    void reportErrors();
    void noteOpenQuotes();
    void addRecords(CubeWork& cube, std::size_t rows);
    const std::vector<double>* valuesOf(Ref<Measure> measure) const;  // of the block; null without a column
    Outcome report(Outcome error);

    BuildState& build_;
    Ref<Query> query_;
    std::string path_;
    std::vector<CubeWork*> cubes_;
    std::string name_;  // as messages show it
    PassFindings findings_;
    unsigned elements_ = 1;
    std::deque<DimensionFeed> dimensions_;
    std::vector<std::vector<CategoryNumber>> places_;  // by dimension and row
    std::vector<char> discarded_;                      // by row
    std::deque<MeasureFeed> measures_;
};

}  // namespace engine
