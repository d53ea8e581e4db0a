// The rows that a subcube takes from its source, piece by piece.
//
// Measures come in lanes: those of a lane take their values from the same categories' rows. Most share one lane. A
// measure that is known only above a new root has a lane of its own, and so have measures that aren't rolled up, since
// any kept category may hold their values.
#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <utility>
#include <vector>

#include "dataserver/local/build/measureplan.h"
#include "dataserver/local/engine/cells.h"
#include "dataserver/local/subcube/subcubeplan.h"

namespace local {

// Calls use(row) for each row of a block.
template <class Use>
void forEachRow(const RowSet& rows, Use&& use) {
    for (unsigned word = rows.first; word < rows.last; ++word)
        for (Word left = rows.words[word]; left != 0; left &= left - 1)
            use(word * WordRows + static_cast<unsigned>(std::countr_zero(left)));
}

struct LaneColumn {
    ValueColumn stored;      // in the source
    std::size_t target = 0;  // place among the columns of the subcube
};

struct Lane {
    bool ownRows = false;             // rows count at the category at which they are filed, nowhere else
    std::vector<std::uint32_t> from;  // for each dimension the category whose rows are taken; 0: all
    double ratio = 1;                 // what share of the values is taken
    std::vector<LaneColumn> columns;

    // The rows lie above the subcube's root, which gets them.
    bool isAllocated(const SubcubePlan& plan, std::size_t dimension) const {
        return !ownRows && from[dimension] != 0 && from[dimension] != plan.dimensions()[dimension].root;
    }
};

Result<std::vector<Lane>> lanesOf(CubeConnection& source, const SubcubePlan& plan);

// The rows of a piece from which some columns of a lane take their values.
class RowStream {
  public:
    struct Column {
        const LaneColumn* column;
        std::shared_ptr<const MeasureColumns> values;
    };

    RowStream(const Lane& lane, std::vector<std::uint32_t> copies, Selection rows)
        : lane_(&lane), copies_(std::move(copies)), rows_(std::move(rows)) {}

    const Lane& lane() const { return *lane_; }
    const std::vector<Column>& columns() const { return columns_; }
    bool takes(const Lane& lane, const std::vector<std::uint32_t>& copies) const {
        return lane_ == &lane && copies_ == copies;
    }
    void add(Column column) { columns_.push_back(std::move(column)); }

    // Those rows of a block in which one of the columns has something.
    void select(unsigned block, RowSet& rows) const;

  private:
    const Lane* lane_;
    std::vector<std::uint32_t> copies_;
    Selection rows_;
    std::vector<Column> columns_;
};

struct SourcePiece {
    Piece piece;
    std::vector<std::shared_ptr<const RowOwners>> owners;  // for each dimension of the plan
    std::vector<RowStream> streams;
};

// Calls use() for each piece that has rows to take.
Result<> forEachPiece(CubeConnection& source, const SubcubePlan& plan, const std::vector<Lane>& lanes,
                      const std::function<Result<>(const SourcePiece& piece)>& use);

}  // namespace local
