// Tells which rows and columns of a crosstab hold nothing but empty cells.
#include <algorithm>
#include <atomic>
#include <mutex>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "dataserver/local/engine/cells.h"
#include "dataserver/local/engine/idlist.h"
#include "dataserver/local/engine/listedcells.h"
#include "dataserver/local/operation.h"

#define QMDS_DRIVER_PREFIX qmdsmv
#include "dataserver/api/driverexports.h"

namespace local {
namespace {

// Limits how many cells are collected and computed together, about a million. Between batches the
// items already settled are known, so later batches can leave out their cells.
constexpr std::size_t CellsAtOnce = 1 << 20;

enum ItemAnswer : std::uint8_t { Keep = 0, OnlyEmptyCells = 2 };

// The items of one axis, each a few ids.
class Axis {
  public:
    // Checks the caller's array and keeps pointers into it without copying, so it must outlive the
    // axis. It holds items + 1 offsets followed by the ids. An axis needs valid input and room for
    // answers even if it isn't asked for.
    static Result<Axis> make(const QmdsZeroCheckCount* count, const std::uint32_t* array, bool asked,
                             std::uint8_t* answers) {
        if (!count || count->items == 0 || count->reserved != 0 || !array || !answers)
            return fail(Error::InvalidArgument, Location::ZeroCheck);
        Axis axis;
        // The sum is made in std::size_t, so that the largest 32-bit count doesn't wrap to 0.
        axis.offsets_ = {array, count->items + std::size_t{1}};
        // Offsets that fall would give an item a negative length. Equal neighbours are allowed and
        // mean an item without ids.
        if (!std::ranges::is_sorted(axis.offsets_)) return fail(Error::InvalidArgument, Location::ZeroCheck);
        axis.ids_ = array + axis.offsets_.size();
        axis.asked_ = asked;
        // Each flag starts as false, meaning no filled cell was seen. Atomics can't be copied, so
        // the vector gets its final size here and an Axis can only be moved.
        axis.filled_ = std::vector<std::atomic<bool>>(count->items);
        axis.answers_ = answers;
        return axis;
    }

    std::size_t size() const { return filled_.size(); }
    // Offsets 0, 1, 3 give item 1 the two ids from ids_[1] on. The extra offset at the end spares
    // the last item a special case.
    std::span<const QmdsId> idsOf(std::size_t item) const {
        return {ids_ + offsets_[item], offsets_[item + 1] - offsets_[item]};
    }
    // The lists whose combinations the items are, if they are such.
    std::optional<ListedCells::Lists> lists() const {
        // Only the ends of the items are passed on, which implies that the first one starts at 0.
        if (offsets_.front() != 0) return std::nullopt;
        return listsOf({ids_, offsets_.back()}, offsets_.subspan(1));
    }
    // Nobody knows yet whether the item is to be kept.
    bool isOpen(std::size_t item) const { return asked_ && !filled_[item].load(std::memory_order_relaxed); }
    // Flags go from false to true and not back, and no other data depends on them, so relaxed
    // order will do. A thread that reads an old false merely looks at one cell too many.
    void keep(std::size_t item) { filled_[item].store(true, std::memory_order_relaxed); }
    // May run only after the doubtful cells are settled, since whatever is still open is then
    // reported as empty. An axis that wasn't asked for is not open, so all its items get Keep.
    void answer() const {
        for (std::size_t item = 0; item < size(); ++item) answers_[item] = isOpen(item) ? OnlyEmptyCells : Keep;
    }

  private:
    std::span<const std::uint32_t> offsets_;
    const QmdsId* ids_ = nullptr;
    bool asked_ = false;
    std::vector<std::atomic<bool>> filled_;
    std::uint8_t* answers_ = nullptr;
};

// Cells are numbered row by row: those of one item of the second axis follow one another.
class ZeroCheck final : public ListedCells::Receiver {
  public:
    ZeroCheck(CubeConnection& cube, std::uint32_t empty, std::span<const QmdsId> fixed, Axis first, Axis second)
        : cube_(cube), empty_(empty), fixed_(fixed), first_(std::move(first)), second_(std::move(second)) {}

    // First looks at all cells at once, then singly at those whose value didn't settle the matter.
    // The caller's answers are written at the very end, so a failure in either step leaves them
    // untouched.
    Result<> run() {
        TRY(ask());
        for (const auto& [cell, value] : doubtful_) {
            // Another cell may have settled both items since this one was put aside, which saves a
            // costly look at its rows.
            if (!wants(cell)) continue;
            auto filled = TRY(isFilled(idsOf(cell), value));
            if (filled) keep(cell);
        }
        first_.answer();
        second_.answer();
        return {};
    }

    bool common(const CellBlock&, const QmdsValue& value) override { return (statusOf(value) & empty_) != 0; }
    // Sorts a value into one of three: doubtful cells are put aside, filled ones keep their row
    // and column, and empty ones change nothing. Several threads may call this, hence the lock
    // around the list and the atomic flags.
    void value(std::uint64_t cell, const QmdsValue& value) override {
        const CellStatus status = statusOf(value);
        // With DisableMaxZeroSuppress a 0 made of 5 and -5 must not count as empty, which the
        // value alone can't show. If zeros don't count as empty anyway, the cell is filled and
        // needs no closer look.
        const bool mayHideNumbers = status == StatusZero && (cube_.options & Option::DisableMaxZeroSuppress);
        if (value.state == qmds::State::Error || ((status & empty_) && mayHideNumbers)) {
            const std::scoped_lock lock(mutex_);
            doubtful_.emplace_back(cell, value);
        } else if (!(status & empty_)) {
            keep(cell);
        }
    }
    // The column is the remainder and the row the quotient by the number of columns: with 22
    // columns, cell 47 is column 3 of row 2. A cell is worth computing as long as at least one of
    // the two is open.
    bool wants(std::uint64_t cell) const override {
        return first_.isOpen(cell % first_.size()) || second_.isOpen(cell / first_.size());
    }

  private:
    void keep(std::uint64_t cell) {
        first_.keep(cell % first_.size());
        second_.keep(cell / first_.size());
    }

    // The span points into ids_, which the next call overwrites, so it has to be used before then.
    // value() doesn't call this, as that buffer has no lock.
    std::span<const QmdsId> idsOf(std::uint64_t cell) {
        ids_.assign(fixed_.begin(), fixed_.end());
        for (const auto some : {first_.idsOf(cell % first_.size()), second_.idsOf(cell / first_.size())})
            ids_.insert(ids_.end(), some.begin(), some.end());
        return ids_;
    }

    Result<> ask() {
        // steps_ is a member, so the count of steps runs on over all batches instead of starting
        // again with each.
        const auto goesOn = [this] { return cube_.goesOn(++steps_); };
        auto lists = second_.lists(), columns = first_.lists();
        // If both axes are combinations of lists, the cells can be computed from the lists without
        // naming each one. The second axis goes first, to fit the numbering in which the columns
        // change fastest. Each fixed id is a list of one and leaves the numbering as it is.
        if (lists && columns) {
            lists->insert(lists->end(), columns->begin(), columns->end());
            for (const QmdsId id : fixed_) lists->push_back({id});
            return ListedCells(cube_, goesOn).compute(*lists, *this);
        }
        // Counted in 64 bits: 100,000 rows by 100,000 columns are 10,000,000,000 cells, more than
        // 32 bits hold.
        const std::uint64_t cells = std::uint64_t{first_.size()} * second_.size();
        for (std::uint64_t cell = 0; cell < cells;) {
            ManyCells some(cube_, goesOn);
            std::vector<std::uint64_t> numbers;
            // This inner loop moves cell on, so the outer one has no step of its own. Settled
            // cells are skipped, and numbers therefore remembers which cell each value belongs to.
            for (; cell < cells && numbers.size() < CellsAtOnce; ++cell)
                if (wants(cell)) {
                    some.add(idsOf(cell));
                    numbers.push_back(cell);
                }
            std::vector<QmdsValue> values(numbers.size());
            TRY(some.compute(values));
            // Hands the values to the same method that receives them from ListedCells, so both
            // ways judge cells alike.
            for (std::size_t i = 0; i < values.size(); ++i) value(numbers[i], values[i]);
        }
        return {};
    }

    // Cells that can't be asked for look like failed ones; asked for alone, they say why.
    Result<bool> isFilled(std::span<const QmdsId> ids, const QmdsValue& value) {
        if (value.state != qmds::State::Error) return hasOtherNumbers(ids);
        // If the cell can't be asked for, TRY ends the check with the actual error. If it can, its
        // value is an error like any other and counts as filled unless its status is among the
        // empty ones.
        TRY(cellsOf(cube_).value(ids));
        return (statusOf(value) & empty_) == 0;
    }

    // Behind a cell whose value is 0: do its rows hold anything but zeros?
    Result<bool> hasOtherNumbers(std::span<const QmdsId> ids) {
        // All rows are zero exactly if both the smallest and the largest number are 0. For 5 and
        // -5 the smallest is already -5, which answers the question without asking for the
        // largest.
        Cells& cells = cellsOf(cube_);
        auto request = TRY(cells.request(ids));
        std::vector<RowQuery> queries;
        TRY(cells.dispatcher().collect(request, queries));
        for (RowQuery& query : queries)
            for (const Fold fold : {Fold::Smallest, Fold::Largest}) {
                query.fold = fold;
                auto total = TRY(cells.stored().total(query));
                // Without rows there is no smallest or largest number to look at, so such a query
                // can't make the cell filled.
                if (total.rows > 0 && (fold == Fold::Smallest ? total.smallest : total.largest) != 0) return true;
            }
        return false;
    }

    CubeConnection& cube_;
    const std::uint32_t empty_;  // the CellStatus that count as empty
    std::span<const QmdsId> fixed_;
    Axis first_, second_;
    std::mutex mutex_;
    std::vector<std::pair<std::uint64_t, QmdsValue>> doubtful_;  // cells that need a closer look
    std::vector<QmdsId> ids_;
    std::uint32_t steps_ = 0;
};

}  // namespace
}  // namespace local

using namespace local;

extern "C" QmdsStatus qmdsmvZeroCheck(void* driver, QmdsConnection connection, const QmdsZeroCheckOptions* options,
                                      std::uint32_t axes, const QmdsId* context, const QmdsId* fixed,
                                      const QmdsZeroCheckCount* firstCount, const std::uint32_t* first,
                                      const QmdsZeroCheckCount* secondCount, const std::uint32_t* second,
                                      QmdsZeroCheckResult* result) {
    enum : std::uint32_t { FirstAxis = 1, SecondAxis = 2, BothAxes = 3 };
    using Answer = Result<qmds::Status>;
    return failedIfNotFound(operation(driver, connection, Location::ZeroCheck, [&](CubeConnection& cube) -> Answer {
        // Tested before the arguments, so a cube with the check switched off gives this status
        // even for a malformed request.
        if (cube.options & Option::DisableZeroCheck) return qmds::StatusNotSupported;
        if (!options || !result || axes == 0 || axes > BothAxes)
            return fail(Error::InvalidArgument, Location::ZeroCheck);
        // Collects the chosen kinds as bits, so that one test against a cell's status tells
        // whether it is empty. With no kind chosen nothing could be left out, which is refused
        // below.
        std::uint32_t empty = 0;
        for (const auto& [chosen, status] : {std::pair{options->zero, StatusZero},
                                             {options->missing, StatusMissing},
                                             {options->divisionByZero, StatusZeroDivide},
                                             {options->overflow, StatusOverflow}})
            if (chosen) empty |= status;
        if (empty == 0) return fail(Error::InvalidArgument, Location::ZeroCheck);
        auto firstAxis = TRY(Axis::make(firstCount, first, axes & FirstAxis, result->first));
        auto secondAxis = TRY(Axis::make(secondCount, second, axes & SecondAxis, result->second));

        Cells& cells = cellsOf(cube);
        TRY(cells.begin());
        // The context has to be in place before the check runs, as the cells themselves name only
        // the fixed ids and those of their two items.
        TRY(cells.setContext(idList(context)));
        ZeroCheck check(cube, empty, idList(fixed), std::move(firstAxis), std::move(secondAxis));
        TRY(check.run());
        return qmds::StatusOk;
    }));
}
