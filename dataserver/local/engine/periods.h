// The periods of the time dimension that a cell is about.
//
// Rows may be filed at a period that has others below it: a build puts those without a readable date at the top of the
// time dimension. Such rows belong to no single period below, so their period comes beside those without any below.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <unordered_set>
#include <vector>

#include "dataserver/local/engine/cellrequest.h"
#include "dataserver/util/value.h"

namespace local {

class StoredCells;

class Periods {
  public:
    Periods(CubeConnection& cube, StoredCells& stored) : cube_(cube), stored_(stored) {}

    struct Found {
        std::vector<Coordinate> leaves;
        std::vector<Coordinate> summaries;  // with others below them; each stands for the rows filed at itself
        // Summaries that are removed periods whose rows a leaf has taken over.
        std::unordered_set<std::uint32_t> ofLeaves;
    };
    // Order: all that there are. For values and amounts it counts down to where the measure is known.
    enum class Use : std::uint8_t { Order, Values, Amounts };
    // Those that lie at or below all coordinates of the time dimension, each once.
    Result<std::shared_ptr<const Found>> of(const CellRequest& request, std::size_t time, Use use);
    // Those below one period, whatever the measure.
    Result<Found> below(const Coordinate& period) { return find(0, {period}, Use::Order); }
    // Whether rows are filed at the period itself.
    Result<bool> hasRows(const Coordinate& period);

    // Puts the first, last or current period in the place of the one asked for. False: there is none.
    Result<bool> replace(CellRequest& request, std::size_t time, qmds::RollupKind kind);

    void forget() {
        known_.clear();
        withRows_.reset();
    }

  private:
    Result<Found> find(std::uint32_t measure, const std::vector<Coordinate>& asked, Use use);
    Result<bool> isLeftOut(const CategoryRecord& period);
    Result<std::uint32_t> periodOfGroup(const CellRequest& request, std::size_t time, qmds::RollupKind kind);

    CubeConnection& cube_;
    StoredCells& stored_;
    std::map<std::vector<std::uint32_t>, std::shared_ptr<const Found>> known_;  // by use and the coordinates above
    std::optional<std::vector<std::uint32_t>> withRows_;                        // ascending
};

}  // namespace local
