// The cell values of an open cube: what every query goes through, from the exported operations to rankings and the
// check for empty cells.
//
//     auto& cells = cellsOf(cube);
//     TRY(cells.begin());                    // once for each operation
//     auto value = cells.value(categories);  // in the query context
//
// A cell's road, from here down: Dispatcher chooses how it is computed; MeasureRows knows which rows and columns its
// measure needs; a RowSource reads them, or only notes them; StoredCells finds the partition and adds up the rows that
// Selection leaves over from the columns of the coordinates; Kernels run the loops. ManyCells is the broad road beside
// it: one CellPass over the rows for a whole crosstab.
#pragma once

#include <cstdint>
#include <span>
#include <utility>
#include <vector>

#include "dataserver/local/engine/dispatcher.h"
#include "dataserver/util/value.h"

namespace local {

// A measure and categories that hold for every cell until others are set.
struct QueryContext {
    std::uint32_t measure = 0;  // 0: none
    std::vector<std::uint32_t> categories;

    bool empty() const { return measure == 0 && categories.empty(); }
};

// Flags of a value that is shown, beside those of qmds::ValueFlag.
enum ShownFlag : std::uint8_t {
    HasDrillThrough = 0x02,
    MeasureVisible = 0x08,
    NotInCube = 0x40,
};

// How empty a value is, in the bits in which checks for empty cells tell it.
enum CellStatus : std::uint32_t {
    StatusZero = 0x1,
    StatusMissing = 0x2,
    StatusZeroDivide = 0x4,
    StatusOverflow = 0x8,
    StatusFilled = 0x400,  // anything else
};
// Of a value as value() gives it.
CellStatus statusOf(const QmdsValue& value);

class Cells {
  public:
    explicit Cells(CubeConnection& cube)
        : cube_(cube), stored_(cube), walk_(cube, stored_), dispatcher_(cube, stored_) {}

    // Sees to it that answers are about the data as they are now.
    Result<> begin();

    // Categories and at most one measure. Nothing changes when it fails.
    Result<> setContext(std::span<const std::uint32_t> ids);
    const QueryContext& context() const { return context_; }
    void restoreContext(QueryContext context) { context_ = std::move(context); }
    // Missing cells stay missing, also those of measures that are never missing.
    void showMissing(bool show) { showsMissing_ = show; }

    // The cell of the context at these categories and measure, as it is shown. What the user's classes may not see is
    // denied; a cell that can't be computed is an error of state. Failures are wrong requests.
    // `alone`: nobody has seen to it yet that the stored rows behind it are read in one go.
    Result<QmdsValue> value(std::span<const std::uint32_t> ids, bool alone = true);

    // The parts of value(): the request behind some ids, and what is shown of a number.
    Result<CellRequest> request(std::span<const std::uint32_t> ids);
    struct Look {
        std::uint8_t flags = 0;  // that all of the measure's cells have
        bool mayBeMissing = false, reversible = false;
    };
    Look lookOf(std::size_t measure) const;
    QmdsValue shown(const Look& look, bool reversed, const qmds::Number& number) const;

    StoredCells& stored() { return stored_; }
    Dispatcher& dispatcher() { return dispatcher_; }
    MeasureRows& measures() { return dispatcher_.measures(); }

    void forget();

    // Adds one id to a request, if the user's classes may see it.
    Result<> add(std::uint32_t id, std::size_t& measure, std::vector<Coordinate>& coordinates);
    // Whether the filters of the user's classes take away all that lies at the coordinate.
    Result<bool> isShutOut(const Coordinate& coordinate);

  private:
    CubeConnection& cube_;
    StoredCells stored_;
    CellWalk walk_;
    Dispatcher dispatcher_;
    QueryContext context_;
    bool showsMissing_ = false;
};

// Leaves the connection's context as it was, whatever a query puts in its place.
class ContextForNow {
  public:
    explicit ContextForNow(Cells& cells) : cells_(cells), before_(cells.context()) {}
    ContextForNow(const ContextForNow&) = delete;
    ContextForNow& operator=(const ContextForNow&) = delete;
    ~ContextForNow() {
        cells_.restoreContext(std::move(before_));
        cells_.showMissing(false);
    }

  private:
    Cells& cells_;
    QueryContext before_;
};

Cells& cellsOf(CubeConnection& cube);
// To be called when data, categories, links or the user class in force change: everything that was read is forgotten.
void forgetCells(CubeConnection& cube);

}  // namespace local
