// Works out many totals in one pass over the rows, instead of one selection for each.
//
// In each dimension the cells differ in, an axis (cellaxis.h) leads from a row to a place; a cell is the sum of some
// places. Every thread adds up rows in places of its own.
#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <vector>

#include "dataserver/local/engine/storedcells.h"
#include "dataserver/local/errors.h"

namespace local {

class CubeConnection;

// Cells that differ in nothing but their categories.
struct CellGroup {
    std::uint32_t column = 0;  // so with the next four: as in RowQuery
    Fold fold = Fold::Sum;
    bool ownRows = false;
    std::uint16_t partition = 0;
    std::uint32_t filedAt = 0;
    std::size_t dimensions = 0;
    std::vector<std::uint32_t> categories;  // for each cell one of each dimension; 0: all rows
    std::vector<Total> totals;              // the result, one for each cell

    std::size_t cells() const { return categories.size() / dimensions; }
    RowQuery query(std::size_t cell) const;
};

// Below so many cells it is quicker to select the rows of each.
inline constexpr std::size_t FewCells = 24;

class CellPass {
  public:
    // `goesOn` is asked now and then; when it says no, the work ends with Interrupted.
    CellPass(CubeConnection& cube, StoredCells& stored, std::function<bool()> goesOn)
        : cube_(cube), stored_(stored), goesOn_(std::move(goesOn)) {}

    Result<> run(CellGroup& group);

  private:
    struct Job;

    // False: only the rows tell.
    Result<bool> addUpperTotals(CellGroup& group);
    Result<> run(const CellGroup& group, std::size_t first, std::size_t last, std::span<Total> totals);
    Result<> oneByOne(const CellGroup& group, std::size_t first, std::size_t last, std::span<Total> totals);
    // Until the pass is worth it. Gives the first cell that is left for it.
    Result<std::size_t> selectSome(const Job& job, std::span<const StoredCells::Part> parts);
    // False: the cells don't fit into one pass.
    Result<bool> addPiece(Job& job, const StoredCells::Part& part);
    Result<bool> layOut(Job& job, const Piece& piece);
    template <class Sums>
    void addRowsOf(Job& job, const Selection& selection, const MeasureColumns& values);

    CubeConnection& cube_;
    StoredCells& stored_;
    std::function<bool()> goesOn_;
};

// Works out the totals of all queries and has `stored` keep them.
Result<> prefetch(CubeConnection& cube, StoredCells& stored, const std::vector<RowQuery>& queries,
                  const std::function<bool()>& goesOn);

}  // namespace local
