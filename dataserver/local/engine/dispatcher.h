// Finds the value of any cell: chooses the way in which it is computed, and computes the other cells that the way
// needs.
//
//   a calculated category among the coordinates    its program, over the same cell at other categories
//   a measure calculated from totals               its program, over the same cell of other measures
//   a time state of its own                        the periods one by one, or one of them in place of all
//   a display currency                             the periods that have a rate, converted one by one
//   a value that comes from elsewhere              the cell that it comes from, or a share of it
//   else                                           stored rows, added up as the measure says
#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <unordered_map>
#include <vector>

#include "dataserver/local/build/measureplan.h"
#include "dataserver/local/engine/cellrequest.h"
#include "dataserver/local/engine/storedcells.h"
#include "dataserver/local/table.h"
#include "dataserver/util/program.h"

namespace local {

// What such a measure stores, or how it was made, can't be summed up: only single rows tell.
bool needsDetails(const MeasureRecord& measure);
Fold foldOf(const ValueColumn& column);

class Dispatcher {
  public:
    Dispatcher(CubeConnection& cube, StoredCells& stored) : cube_(cube), stored_(stored) {}

    // Failures of the cell itself (a division by zero, a calculation that needs itself) are states of the number.
    Result<qmds::Number> compute(const CellRequest& request);

    // Computes nothing, but finds out which totals the cells will need.
    Result<> collect(const CellRequest& request, std::vector<RowQuery>& wanted);

    // Programs and columns are read anew.
    void forget();

    // The calculated coordinate that governs the cell; null when there is none.
    const Coordinate* governing(const CellRequest& request) const;

    // The parts of fromRows(), for whoever has the totals already.
    using Number = qmds::Number;
    // What a value is made of: itself, or the totals of the measure's hidden columns.
    using Parts = std::array<Number, 3>;
    // Whether rows are all that the measure's cells need, at coordinates that aren't calculated.
    bool isPlain(std::size_t measure) const;
    const std::vector<ValueColumn>& columnsOf(std::size_t measure);
    // Everything but the column. Nothing: no row lies at all of the coordinates.
    std::optional<RowQuery> rowsOf(const CellRequest& request) const;
    Number finish(const MeasureRecord& measure, const Parts& parts) const;

  private:
    Result<Number> compute(CellRequest request, bool alongTime);
    const MeasureEntry& measureOf(const CellRequest& request) const;

    // Calculations. Operands that are missing count as 0 unless their measure may be missing.
    Result<Number> calculatedCategory(const CellRequest& request, const Coordinate& calculated);
    Result<Number> calculatedMeasure(const CellRequest& request);
    Result<Number> operand(const CellRequest& request, bool& zeroed);
    Result<const qmds::Program*> programOf(std::uint32_t object, qmds::Kind kind);
    Result<Number> evaluate(std::uint32_t object, qmds::Kind kind, const std::vector<QmdsValue>& operands, bool zeroed);

    // Along time.
    using Periods = std::shared_ptr<const std::vector<Coordinate>>;
    Result<Periods> leafPeriods(const CellRequest& request, std::size_t time);
    Result<std::vector<Coordinate>> findLeafPeriods(const std::vector<Coordinate>& all);
    Result<std::optional<Number>> averageOfRows(const CellRequest& request, std::size_t time, std::size_t periods);
    Result<bool> rowsAreAtLeafPeriods(std::size_t time);
    Result<Number> overPeriods(const CellRequest& request, std::size_t time, qmds::RollupKind kind);
    Result<bool> replacePeriod(CellRequest& request, std::size_t time, qmds::RollupKind kind);
    Result<std::uint32_t> periodOfGroup(const CellRequest& request, std::size_t time, qmds::RollupKind kind);
    Result<Parts> converted(const CellRequest& request);
    Result<> convertBelow(const CellRequest& request, std::size_t time, std::vector<std::uint32_t>& path, Parts& total);
    Result<std::optional<double>> rateOf(std::uint32_t period, std::uint32_t currency, bool isLeaf);
    Result<Number> convert(const Number& amount, std::uint32_t period, std::uint32_t currency, double rate,
                           const MeasureRecord& measure);

    // Values that come from elsewhere.
    Result<Parts> allocated(const CellRequest& request);
    Result<bool> hasAllocatedMembers(std::uint32_t measure, const std::vector<std::uint32_t>& members);
    Result<Parts> memberByMember(const CellRequest& request, std::size_t special,
                                 const std::vector<std::uint32_t>& members);
    Result<std::vector<std::uint32_t>> membersOf(const Coordinate& special);
    struct Shares;
    Result<Parts> shared(const CellRequest& sources, const Shares& shares);
    Result<Number> ratioOf(const CellRequest& sources, const Shares& shares, std::size_t watched);

    // Stored rows.
    Result<Parts> fromRows(const CellRequest& request);
    void addParts(const MeasureRecord& measure, Parts& total, const Parts& more) const;

    CubeConnection& cube_;
    StoredCells& stored_;
    std::vector<RowQuery>* wanted_ = nullptr;

    std::vector<std::uint32_t> path_;  // calculations under way
    std::map<std::vector<std::uint32_t>, Number> calculated_;
    std::unordered_map<std::uint32_t, qmds::Program> programs_;
    std::unordered_map<std::size_t, std::vector<ValueColumn>> columns_;
    std::map<std::vector<std::uint32_t>, Periods> leafPeriods_;  // by the coordinates above them
    std::optional<bool> rowsAreAtLeafPeriods_;
    qmds::Evaluator evaluator_;
};

// The order in which calculated categories of several dimensions govern a cell, as the client has set it.
struct CalculationOrder {
    std::vector<std::uint32_t> categories;
};

}  // namespace local
