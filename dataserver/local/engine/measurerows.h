// How the cells of a measure are made of stored rows: which rows and columns they need, and what value the totals of
// these give.
#pragma once

#include <array>
#include <optional>
#include <unordered_map>
#include <vector>

#include "dataserver/local/build/measureplan.h"
#include "dataserver/local/engine/cellrequest.h"
#include "dataserver/local/engine/rowsource.h"
#include "dataserver/util/value.h"

namespace local {

// What such a measure stores, or how it was made, can't be summed up: only single rows tell.
bool needsDetails(const MeasureRecord& measure);
Fold foldOf(const ValueColumn& column);

// What a value is made of: itself, or the totals of the measure's hidden columns.
using ValueParts = std::array<qmds::Number, 3>;
ValueParts missingParts();

class MeasureRows {
  public:
    MeasureRows(CubeConnection& cube, const StoredCells& stored) : cube_(cube), stored_(stored) {}

    // Whether rows are all that the measure's cells need, at coordinates that aren't calculated.
    bool isPlain(std::size_t measure) const;
    const std::vector<ValueColumn>& columnsOf(std::size_t measure);
    // Everything but the column. Nothing: no row lies at all of the coordinates.
    std::optional<RowQuery> rowsOf(const CellRequest& request) const;

    Result<ValueParts> read(const CellRequest& request, RowSource& rows);
    void add(const MeasureRecord& measure, ValueParts& total, const ValueParts& more) const;
    qmds::Number finish(const MeasureRecord& measure, const ValueParts& parts) const;

    void forget() { columns_.clear(); }

  private:
    CubeConnection& cube_;
    const StoredCells& stored_;
    std::unordered_map<std::size_t, std::vector<ValueColumn>> columns_;
};

}  // namespace local
