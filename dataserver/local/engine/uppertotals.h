// The totals of a cube's upper categories, kept in its file since the last commit. First questions are mostly about
// these and get their answers without a row being read.
//
// Each dimension is cut at some height. A branch is what lies at or below one category there, or is filed at one above;
// rows of the same branches, one of each dimension, share a cell. Totals are exact, so those of some cells add up to
// what their rows give, to the last digit. Categories that aren't made of whole branches are unknown here.
//
//     auto total = cube.state<UpperTotals>().total(query);   // nothing: only the rows tell
//
// The cube keeps them as extension record 7, in numbers of 32 bits:
//
//     record      form | dimensions | cells | columns
//     dimensions  how many | for each its id, how many branches, and these
//     branch      how many categories have all of its rows | their ids
//     cells       how many | for each its branches as one number, in which the first dimension counts in steps of 1
//     columns     how many | for each its owner, its fold, and a total for each cell
//     total       value (two numbers) | rows | the highest state that failed
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "dataserver/local/engine/rowowners.h"
#include "dataserver/local/engine/total.h"
#include "dataserver/local/errors.h"
#include "dataserver/local/files/extensions.h"

namespace local {

class CubeConnection;
struct RowQuery;

struct UpperCells {
    struct Dimension {
        std::uint32_t id = 0;
        // For each branch the categories that have all of its rows. Branch 0 is for rows that lie nowhere in the tree.
        std::vector<std::vector<std::uint32_t>> above;
    };
    struct Column {
        std::uint32_t owner = 0;
        Fold fold = Fold::Sum;
        std::vector<Total> totals;  // of each cell
    };
    std::vector<Dimension> dimensions;
    std::vector<std::uint32_t> cells;  // ascending
    std::vector<Column> columns;

    // Nothing when a total is too large for the form.
    std::optional<std::vector<std::uint8_t>> write() const;
    // Nothing when the bytes are unsound.
    static std::optional<UpperCells> read(std::span<const std::uint8_t> bytes);
};

class UpperTotals {
  public:
    static constexpr ExtensionKey Key{7, 0, 0};

    explicit UpperTotals(CubeConnection& cube) : cube_(cube) {}

    // What the rows of a query add up to.
    Result<std::optional<Total>> total(const RowQuery& query);

    // The parts of total(), for passes over many cells. First of all the totals of a query's column: null when only the
    // rows tell.
    Result<const std::vector<Total>*> totals(const RowQuery& query);
    // Whether these are made of whole branches. 0 is: all rows.
    bool know(std::span<const std::uint32_t> categories) const;
    // The branches of a dimension, of which each cell is one, as if cells were rows. Null: it isn't cut.
    std::shared_ptr<const RowOwners> branches(std::uint32_t dimension) const;
    // The cells that belong to all of these categories.
    std::vector<std::uint32_t> cellsOf(std::span<const std::uint32_t> categories) const;
    std::size_t cells() const { return stored_.cells.size(); }

  private:
    Result<> load();

    CubeConnection& cube_;
    bool isLoaded_ = false;
    UpperCells stored_;
    // Of each of its dimensions.
    std::vector<std::shared_ptr<const RowOwners>> branches_;
    std::vector<std::vector<std::uint16_t>> branchOf_;  // each cell
    std::vector<std::uint32_t> firstOf_;                // cell of each branch of the last dimension, and the end
};

}  // namespace local
