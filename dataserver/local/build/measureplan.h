// What becomes of the values that a program sends for one row: which columns a cube keeps for each measure, and what
// each column stores. Worked out once, when rows begin to come.
//
//   rollup               columns
//   none, sum, min, max  the value, with the measure's decimals
//   count                1 for each value; of the non-zero ones only
//   any, all             1 for a value, else 0
//   average              hidden: sum, number of values
//   weighted average     hidden: value x weight, weight; of the rows that have both
//   variance, deviation  hidden: sum, number of values, squares
//   category count       where the value is not zero, the id of the row's category on the counted level
//
// Counts, and measures that are calculated before they are rolled up, are derived in detail rows only. Rows that sum up
// others come with their totals; what can't be summed up isn't stored there, and readers go to the detail rows.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "dataserver/api/records.h"
#include "dataserver/local/build/rowbuffer.h"
#include "dataserver/local/errors.h"
#include "dataserver/local/records/storedrecords.h"
#include "dataserver/util/program.h"

namespace local {

class CubeConnection;

// What a column stores of its measure's value.
enum class Stored : std::uint8_t { Value, Presence, NonZero, HasValue, Square, Product, Weight, CountedCategory };

struct ValueColumn {
    std::uint32_t owner;  // whose bitmaps keep it: the measure, or a hidden column
    std::uint16_t decimals;
    Stored stored;
    bool detailOnly;          // nothing is stored in rows that sum up others
    qmds::RollupKind rollup;  // how rows of equal categories become one
};

// Flags that only measures have; the others are qmds::ObjectFlag.
constexpr std::uint32_t NotMoney = 0x1000, MissingPeriodsDontCount = 0x8000;

// Such a measure has no rows: its program runs on the totals of others. Averages and the like have, whatever their
// program.
bool isCalculatedFromTotals(const MeasureRecord& measure);
// Whether time is to the measure like any other dimension: no single period counts for more than its rows.
bool isAlikeInTime(const MeasureRecord& measure);
// A measure of scale n comes in units of 10^-n.
void applyScale(qmds::Number& number, int scale);

// The columns of a measure, given the measure that weights it. None for one that is calculated from totals. Whoever
// reads hidden columns takes their decimals from here.
std::vector<ValueColumn> columnsOf(const MeasureRecord& measure, const MeasureRecord* weight);

// Gives averages and deviations their hidden columns, as far as they have none, and checks the weights.
Result<> layOutColumns(CubeConnection& cube);

class MeasurePlan {
  public:
    static Result<MeasurePlan> make(CubeConnection& cube);

    const std::vector<ValueColumn>& columns() const { return columns_; }
    std::size_t measureOf(std::size_t column) const { return sources_[column].measure; }

    // `values` has one for each measure of the cube, `row` takes one for each column. Columns of counted categories get
    // the number 1 where the row has one: which it is only the row's categories tell.
    Result<> shape(std::span<const QmdsValue> values, bool detail, std::span<StoredValue> row);

    // Whether all columns store values as they come, one for each measure.
    bool isSimple() const { return isSimple_; }
    // Of a simple plan: fills in these rows. False when a value needs shape(). Threads may do it at once.
    bool take(const QmdsValue* values, std::size_t first, std::size_t end, RowBuffer& rows) const;

    // Makes one value of those of two rows of equal categories; false when the rows have to stay apart.
    bool merge(std::size_t column, StoredValue& into, StoredValue other) const;

  private:
    struct Measure {
        std::int16_t scale;
        bool calculated;  // its value comes from its program alone
        bool missing;     // as an operand it may be missing; else it counts as 0
        std::optional<qmds::Program> program;
        std::vector<std::size_t> operands;  // for each of the program's
    };
    struct Source {
        std::size_t measure, factor;  // by which its value is multiplied: the weight, or itself
        std::uint16_t factorDecimals;
    };

    Result<> addProgram(CubeConnection& cube, std::size_t measure, std::vector<std::size_t>& path);
    Result<> read(std::size_t measure, const QmdsValue& value);
    Result<> calculate();
    Result<StoredValue> value(const ValueColumn& column, const Source& source, bool detail) const;

    bool isSimple_ = false;
    std::vector<Measure> measures_;
    std::vector<std::size_t> order_;  // measures with a program, each behind its operands
    std::vector<ValueColumn> columns_;
    std::vector<Source> sources_;        // of each column
    std::vector<qmds::Number> numbers_;  // of the row at hand, one for each measure
    std::vector<QmdsValue> operands_;
    qmds::Evaluator evaluator_;
};

}  // namespace local
