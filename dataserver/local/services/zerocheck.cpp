// Tells which rows and columns of a crosstab hold nothing but empty cells.
#include <algorithm>
#include <span>
#include <utility>
#include <vector>

#include "dataserver/local/engine/cells.h"
#include "dataserver/local/engine/idlist.h"
#include "dataserver/local/engine/manycells.h"
#include "dataserver/local/operation.h"

#define QMDS_DRIVER_PREFIX qmdsmv
#include "dataserver/api/driverexports.h"

namespace local {
namespace {

constexpr std::size_t CellsAtOnce = 1 << 20;

enum ItemAnswer : std::uint8_t { Keep = 0, OnlyEmptyCells = 2 };

// The items of one axis, each a few ids.
class Axis {
  public:
    static Result<Axis> make(const QmdsZeroCheckCount* count, const std::uint32_t* array, bool asked,
                             std::uint8_t* answers) {
        if (!count || count->items == 0 || count->reserved != 0 || !array || !answers)
            return fail(Error::InvalidArgument, Location::ZeroCheck);
        Axis axis;
        axis.offsets_ = {array, count->items + std::size_t{1}};
        if (!std::ranges::is_sorted(axis.offsets_)) return fail(Error::InvalidArgument, Location::ZeroCheck);
        axis.ids_ = array + axis.offsets_.size();
        axis.asked_ = asked;
        axis.filled_.resize(count->items);
        axis.answers_ = answers;
        return axis;
    }

    std::size_t size() const { return filled_.size(); }
    std::span<const QmdsId> idsOf(std::size_t item) const {
        return {ids_ + offsets_[item], offsets_[item + 1] - offsets_[item]};
    }
    // Nobody knows yet whether the item is to be kept.
    bool isOpen(std::size_t item) const { return asked_ && !filled_[item]; }
    void keep(std::size_t item) { filled_[item] = true; }
    void answer() const {
        for (std::size_t item = 0; item < size(); ++item) answers_[item] = isOpen(item) ? OnlyEmptyCells : Keep;
    }

  private:
    std::span<const std::uint32_t> offsets_;
    const QmdsId* ids_ = nullptr;
    bool asked_ = false;
    std::vector<bool> filled_;
    std::uint8_t* answers_ = nullptr;
};

class ZeroCheck {
  public:
    ZeroCheck(CubeConnection& cube, std::uint32_t empty, std::span<const QmdsId> fixed, Axis first, Axis second)
        : cube_(cube), empty_(empty), fixed_(fixed), first_(std::move(first)), second_(std::move(second)) {}

    // Cells whose row and column are known to be kept aren't asked for.
    Result<> run() {
        for (std::size_t row = 0; row < second_.size(); ++row) {
            for (std::size_t column = 0; column < first_.size(); ++column)
                if (first_.isOpen(column) || second_.isOpen(row)) places_.emplace_back(column, row);
            if (places_.size() >= CellsAtOnce || row + 1 == second_.size()) LOCAL_TRY(ask());
        }
        first_.answer();
        second_.answer();
        return {};
    }

  private:
    std::span<const QmdsId> idsOf(const std::pair<std::size_t, std::size_t>& place) {
        ids_.assign(fixed_.begin(), fixed_.end());
        for (const auto some : {first_.idsOf(place.first), second_.idsOf(place.second)})
            ids_.insert(ids_.end(), some.begin(), some.end());
        return ids_;
    }

    Result<> ask() {
        ManyCells cells(cube_, [this] { return cube_.goesOn(++steps_); });
        for (const auto& place : places_) cells.add(idsOf(place));
        std::vector<QmdsValue> values(cells.size());
        LOCAL_TRY(cells.compute(values));
        for (std::size_t i = 0; i < values.size(); ++i) {
            const auto& [column, row] = places_[i];
            if (!first_.isOpen(column) && !second_.isOpen(row)) continue;
            auto filled = isFilled(places_[i], values[i]);
            if (!filled) return failed(filled);
            if (!*filled) continue;
            first_.keep(column);
            second_.keep(row);
        }
        places_.clear();
        return {};
    }

    Result<bool> isFilled(const std::pair<std::size_t, std::size_t>& place, const QmdsValue& value) {
        // Cells that can't be asked for look like failed ones; asked for alone, they say why.
        if (value.state == qmds::State::Error)
            if (auto single = cellsOf(cube_).value(idsOf(place)); !single) return failed(single);
        const CellStatus status = statusOf(value);
        if ((status & empty_) == 0) return true;
        if (status != StatusZero || !(cube_.options & Option::DisableMaxZeroSuppress)) return false;
        return hasOtherNumbers(idsOf(place));
    }

    // Behind a cell whose value is 0: do its rows hold anything but zeros?
    Result<bool> hasOtherNumbers(std::span<const QmdsId> ids) {
        Cells& cells = cellsOf(cube_);
        auto request = cells.request(ids);
        if (!request) return failed(request);
        std::vector<RowQuery> queries;
        LOCAL_TRY(cells.dispatcher().collect(*request, queries));
        for (RowQuery& query : queries)
            for (const Fold fold : {Fold::Smallest, Fold::Largest}) {
                query.fold = fold;
                auto total = cells.stored().total(query);
                if (!total) return failed(total);
                if (total->rows > 0 && (fold == Fold::Smallest ? total->smallest : total->largest) != 0) return true;
            }
        return false;
    }

    CubeConnection& cube_;
    const std::uint32_t empty_;  // the CellStatus that count as empty
    std::span<const QmdsId> fixed_;
    Axis first_, second_;
    std::vector<std::pair<std::size_t, std::size_t>> places_;  // of the cells that are asked for next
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
        if (cube.options & Option::DisableZeroCheck) return qmds::StatusNotSupported;
        if (!options || !result || axes == 0 || axes > BothAxes)
            return fail(Error::InvalidArgument, Location::ZeroCheck);
        std::uint32_t empty = 0;
        for (const auto& [chosen, status] : {std::pair{options->zero, StatusZero},
                                             {options->missing, StatusMissing},
                                             {options->divisionByZero, StatusZeroDivide},
                                             {options->overflow, StatusOverflow}})
            if (chosen) empty |= status;
        if (empty == 0) return fail(Error::InvalidArgument, Location::ZeroCheck);
        auto firstAxis = Axis::make(firstCount, first, axes & FirstAxis, result->first);
        if (!firstAxis) return failed(firstAxis);
        auto secondAxis = Axis::make(secondCount, second, axes & SecondAxis, result->second);
        if (!secondAxis) return failed(secondAxis);

        Cells& cells = cellsOf(cube);
        LOCAL_TRY(cells.begin());
        LOCAL_TRY(cells.setContext(idList(context)));
        ZeroCheck check(cube, empty, idList(fixed), std::move(*firstAxis), std::move(*secondAxis));
        LOCAL_TRY(check.run());
        return qmds::StatusOk;
    }));
}
