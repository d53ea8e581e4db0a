// Finds the value of any cell: chooses the way in which it is computed, and computes the other cells that the way
// needs.
//
//   a calculated category among the coordinates    its program, over the same cell at other categories
//   a measure calculated from totals               its program, over the same cell of other measures
//   a time state of its own                        the periods one by one, or one of them in place of all
//   a display currency                             the periods that have a rate, converted one by one
//   a value that comes from elsewhere              the cell that it comes from, or a share of it
//   else                                           stored rows, added up as the measure says
//
// Rows may be filed at a period that has others below it: a build puts those without a readable date at the top of the
// time dimension. They belong to no single period below, and yet no total along time leaves them out:
//
//   sums                    include what they add up to
//   averages                include it, too, but the number of periods stays; what can't be added up, such as a price
//                           or a largest value, counts like that of one more period
//   smallest and largest    look at what can be added up only where no period has a value: a part is no period's total
//   a display currency      converts them at the period's rate, or at the mean of the rates below it
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <unordered_map>
#include <utility>
#include <vector>

#include "dataserver/local/engine/conversion.h"
#include "dataserver/local/engine/measurerows.h"
#include "dataserver/local/engine/periods.h"
#include "dataserver/local/engine/rowsource.h"
#include "dataserver/local/records/table.h"
#include "dataserver/util/program.h"

namespace local {

class Dispatcher {
  public:
    Dispatcher(CubeConnection& cube, StoredCells& stored)
        : cube_(cube), measures_(cube, stored), periods_(cube, stored), conversion_(cube, periods_, measures_) {}

    // Failures of the cell itself (a division by zero, a calculation that needs itself) are states of the number.
    Result<qmds::Number> compute(const CellRequest& request, RowSource& rows);

    // Computes nothing, but finds out which totals the cells will need.
    Result<> collect(const CellRequest& request, std::vector<RowQuery>& wanted);

    // Programs and columns are read anew.
    void forget();

    // The calculated coordinate that governs the cell; null when there is none.
    const Coordinate* governing(const CellRequest& request) const;

    MeasureRows& measures() { return measures_; }

  private:
    using Number = qmds::Number;
    Result<Number> compute(CellRequest request, bool alongTime);
    const MeasureEntry& measureOf(const CellRequest& request) const;

    // Calculations. Operands that are missing count as 0 unless their measure may be missing.
    Result<Number> calculated(const CellRequest& request);
    bool isTooDeep() const;
    tl::unexpected<DriverFailure> postpone(const CellRequest& request);
    Result<Number> calculatedCategory(const CellRequest& request, const Coordinate& calculated);
    Result<Number> calculatedMeasure(const CellRequest& request);
    Result<Number> operand(const CellRequest& request, bool& zeroed);
    // Whether the stored measures that a calculated one is made of have anything in the cell.
    Result<bool> hasStoredValues(CellRequest cell);
    Result<const qmds::Program*> programOf(std::uint32_t object, qmds::Kind kind);
    Result<Number> evaluate(std::uint32_t object, qmds::Kind kind, const std::vector<QmdsValue>& operands, bool zeroed);

    // Along time.
    Result<Number> overPeriods(const CellRequest& request, std::size_t time, qmds::RollupKind kind);
    Result<std::optional<Number>> averageOfRows(const CellRequest& request, std::size_t periods);
    Result<std::optional<std::vector<Number>>> valuesAt(const CellRequest& request, std::size_t time,
                                                        const std::vector<Coordinate>& periods);

    // Values that come from elsewhere.
    struct Shares;
    Result<ValueParts> allocated(const CellRequest& request);
    Result<bool> hasAllocatedMembers(std::uint32_t measure, const std::vector<std::uint32_t>& members);
    Result<ValueParts> memberByMember(const CellRequest& request, std::size_t special,
                                      const std::vector<std::uint32_t>& members);
    Result<bool> replaceByOnlyMembers(CellRequest& request);
    Result<ValueParts> shared(const CellRequest& sources, const Shares& shares);
    Result<Number> ratioOf(const CellRequest& sources, const Shares& shares, std::size_t watched);

    CubeConnection& cube_;
    MeasureRows measures_;
    Periods periods_;
    Conversion conversion_;
    RowSource* rows_ = nullptr;  // of the cell in hand

    std::vector<std::uint32_t> path_;  // calculations under way
    std::size_t pathBefore_ = 0;       // of these, those that wait for a postponed one
    struct Postponed {
        CellRequest request;
        std::vector<std::uint32_t> path;
    };
    std::optional<Postponed> postponed_;
    std::map<std::vector<std::uint32_t>, Number> calculated_;
    std::unordered_map<std::uint32_t, qmds::Program> programs_;
    qmds::Evaluator evaluator_;
};

// The order in which calculated categories of several dimensions govern a cell, as the client has set it.
struct CalculationOrder {
    std::vector<std::uint32_t> categories;
};

}  // namespace local
