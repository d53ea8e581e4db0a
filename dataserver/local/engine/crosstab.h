// The cells of a crosstab that have rows, found in one pass over these: the work grows with the rows that are there,
// not with the cells.
//
// Rows are added up by their places on the axes (cellaxis.h), side by side when these are few, else in hash tables.
// What a place has then goes to the cells that it is part of. Nobody looks at the others.
#pragma once

#include <cstdint>
#include <functional>
#include <vector>

#include "dataserver/local/engine/storedcells.h"
#include "dataserver/local/errors.h"

namespace local {

class CubeConnection;

struct Crosstab {
    // Some categories of a dimension, in any order; 0: all rows.
    struct Axis {
        std::size_t dimension = 0;
        std::vector<std::uint32_t> categories;
        // For each of them, what it adds to a cell's number.
        std::vector<std::uint64_t> steps;
    };
    RowQuery common;  // what all cells share
    std::uint64_t firstCell = 0;
    std::vector<Axis> axes;  // one or more
};

class CrosstabPass {
  public:
    // `goesOn` is asked now and then; when it says no, the work ends with Interrupted.
    CrosstabPass(CubeConnection& cube, StoredCells& stored, std::function<bool()> goesOn)
        : cube_(cube), stored_(stored), goesOn_(std::move(goesOn)) {}

    struct Cell {
        std::uint64_t number;
        Total total;
    };
    // The cells in portions of about one size; a cell of the same number always comes in the same one.
    using Portions = std::vector<std::vector<Cell>>;

    // False: the cells must be asked for one by one, since some may be denied, there are too many places, or few cells.
    Result<bool> run(const Crosstab& crosstab, Portions& found);

  private:
    struct Job;
    // False: only the rows tell.
    Result<bool> addUpperTotals(Job& job);
    Result<bool> addPiece(Job& job, const StoredCells::Part& part);

    CubeConnection& cube_;
    StoredCells& stored_;
    std::function<bool()> goesOn_;
};

}  // namespace local
