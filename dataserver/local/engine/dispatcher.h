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

#include <array>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <unordered_map>
#include <utility>
#include <vector>

#include "dataserver/local/build/measureplan.h"
#include "dataserver/local/engine/cellrequest.h"
#include "dataserver/local/engine/storedcells.h"
#include "dataserver/local/records/table.h"
#include "dataserver/util/program.h"

namespace local {

struct CurrencyEntry;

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
    Result<Number> calculated(const CellRequest& request);
    bool isTooDeep() const;
    tl::unexpected<Failure> postpone(const CellRequest& request);
    Result<Number> calculatedCategory(const CellRequest& request, const Coordinate& calculated);
    Result<Number> calculatedMeasure(const CellRequest& request);
    Result<Number> operand(const CellRequest& request, bool& zeroed);
    Result<const qmds::Program*> programOf(std::uint32_t object, qmds::Kind kind);
    Result<Number> evaluate(std::uint32_t object, qmds::Kind kind, const std::vector<QmdsValue>& operands, bool zeroed);

    // Along time.
    struct Periods {
        std::vector<Coordinate> leaves;
        std::vector<Coordinate> summaries;  // with others below them; each stands for the rows filed at itself
    };
    // Order: all that there are. For values and amounts it counts down to where the measure is known.
    enum class Use : std::uint8_t { Order, Values, Amounts };
    using SharedPeriods = std::shared_ptr<const Periods>;
    Result<SharedPeriods> periodsOf(const CellRequest& request, std::size_t time, Use use);
    Result<Periods> findPeriods(std::uint32_t measure, const std::vector<Coordinate>& asked, Use use);
    Result<bool> isLeftOut(const CategoryRecord& period);
    Result<bool> hasRows(const Coordinate& period);
    Result<std::optional<Number>> averageOfRows(const CellRequest& request, std::size_t periods);
    Result<std::optional<std::vector<Number>>> valuesAt(const CellRequest& request, std::size_t time,
                                                        const std::vector<Coordinate>& periods);
    Result<Number> overPeriods(const CellRequest& request, std::size_t time, qmds::RollupKind kind);
    Result<bool> replacePeriod(CellRequest& request, std::size_t time, qmds::RollupKind kind);
    Result<std::uint32_t> periodOfGroup(const CellRequest& request, std::size_t time, qmds::RollupKind kind);
    Result<Parts> converted(const CellRequest& request);
    Result<> convertBelow(const CellRequest& request, std::size_t time, std::vector<std::uint32_t>& path, Parts& total);
    Result<std::optional<double>> rateOf(std::uint32_t period, std::uint32_t currency, bool isLeaf);
    Result<double> referenceRate(std::uint32_t period);
    Result<double> meanRate(const Coordinate& summary, const CurrencyEntry& currency);
    Result<Number> convert(const Number& amount, std::uint32_t period, std::uint32_t currency, double rate,
                           const MeasureRecord& measure);
    Result<Number> convertAtMean(const Number& amount, const Coordinate& period, std::uint32_t currency,
                                 const MeasureRecord& measure);

    // Values that come from elsewhere.
    enum class Below : std::uint8_t { Own, Missing, Same, Shared };  // what a measure has below a category
    Result<Below> valuesBelow(std::uint32_t measure, std::uint32_t category);
    Result<Parts> allocated(const CellRequest& request);
    Result<bool> hasAllocatedMembers(std::uint32_t measure, const std::vector<std::uint32_t>& members);
    Result<Parts> memberByMember(const CellRequest& request, std::size_t special,
                                 const std::vector<std::uint32_t>& members);
    Result<std::vector<std::uint32_t>> membersOf(const Coordinate& special);
    Result<bool> replaceByOnlyMembers(CellRequest& request);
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
    std::size_t pathBefore_ = 0;       // of these, those that wait for a postponed one
    struct Postponed {
        CellRequest request;
        std::vector<std::uint32_t> path;
    };
    std::optional<Postponed> postponed_;
    std::map<std::vector<std::uint32_t>, Number> calculated_;
    std::unordered_map<std::uint32_t, qmds::Program> programs_;
    std::unordered_map<std::size_t, std::vector<ValueColumn>> columns_;
    std::map<std::vector<std::uint32_t>, SharedPeriods> periods_;  // by what they are for and the coordinates above
    std::map<std::pair<std::uint32_t, std::uint32_t>, double> meanRates_;  // by period and currency
    std::optional<std::vector<std::uint32_t>> periodsWithRows_;            // ascending
    qmds::Evaluator evaluator_;
};

// The order in which calculated categories of several dimensions govern a cell, as the client has set it.
struct CalculationOrder {
    std::vector<std::uint32_t> categories;
};

}  // namespace local
