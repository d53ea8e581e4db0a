/*
 * Adds up rows by their place on the axes and then gives each place's total to the cells it is
 * part of. CrosstabPass::run() names the axes, tries the totals that UpperTotals holds, and
 * otherwise goes through the stored parts piece by piece. Both roads end in Job::addPlace(), which
 * writes to lists kept apart by worker and by portion of the cell numbers. Once all totals are in,
 * the lists are united portion by portion into the caller's result. In either road an axis needs
 * its owners first, then its places, then its steps.
 */
#include "dataserver/local/engine/crosstab.h"

#include <algorithm>
#include <bit>
#include <numeric>

#include "dataserver/local/context.h"
#include "dataserver/local/engine/placepass.h"
#include "dataserver/local/engine/placesums.h"
#include "dataserver/local/engine/rollupgroups.h"
#include "dataserver/local/engine/uppertotals.h"

namespace local {
namespace {

// The steps to the cells that each place of an axis is part of.
class AxisSteps {
  public:
    // Also names the axis' categories.
    AxisSteps(const Crosstab::Axis& asked, CellAxis& axis) {
        // Sorts indices rather than categories, so that each step stays with its category.
        // Categories {7, 3, 7} with steps {0, 1, 2} give the order 1, 0, 2, the axis categories
        // {3, 7}, and the steps {1} for 3 and {0, 2} for 7. A category asked for twice thus
        // becomes one entry that leads to two cells.
        std::vector<std::uint32_t> order(asked.categories.size());
        std::iota(order.begin(), order.end(), 0u);
        if (!std::ranges::is_sorted(asked.categories))
            std::ranges::stable_sort(order, {}, [&](std::uint32_t i) { return asked.categories[i]; });
        std::vector<Entry> steps;
        for (const std::uint32_t i : order) {
            if (axis.categories.empty() || axis.categories.back() != asked.categories[i])
                axis.categories.push_back(asked.categories[i]);
            steps.emplace_back(static_cast<std::uint32_t>(axis.categories.size() - 1), asked.steps[i]);
        }
        ofCategory_ = Lists<std::uint64_t>(axis.categories.size(), steps);
    }

    // Needs the places that findPlaces() has just set. They change with the owners of each piece,
    // so the steps by place are made anew each time, while those by category stay.
    void follow(const CellAxis& axis) {
        std::vector<Entry> steps;
        for (std::size_t i = 0; i < axis.categories.size(); ++i)
            for (const std::uint32_t place : axis.placesOf[i])
                for (const std::uint64_t step : ofCategory_[i]) steps.emplace_back(place, step);
        ofPlace_ = Lists<std::uint64_t>(axis.places, steps);
    }
    std::span<const std::uint64_t> operator[](std::uint64_t place) const { return ofPlace_[place]; }

  private:
    using Entry = std::pair<std::uint32_t, std::uint64_t>;
    Lists<std::uint64_t> ofCategory_, ofPlace_;
};

// 64 portions take six bits, and 64 - 6 = 58 leaves just the top six of the hash, 0 to 63.
constexpr unsigned CellPortions = 64, PortionShift = 58;

// Makes one of all that came for the same cell.
void uniteCells(std::vector<CrosstabPass::Cell>& cells) {
    // More than twice as many slots as cells, so a free one always ends the search: 3 cells get 8
    // slots, none get 1. A slot of 0 is free, which is why places count from 1.
    std::vector<std::uint32_t> places(std::bit_ceil(2 * cells.size() + 1));  // in the united ones, from 1 on
    const std::size_t mask = places.size() - 1;
    std::uint32_t united = 0;
    for (const CrosstabPass::Cell& cell : cells) {
        // Takes the low bits, since the cells of a portion all share the top ones.
        std::size_t at = placeHash(cell.number) & mask;
        while (places[at] != 0 && cells[places[at] - 1].number != cell.number) at = (at + 1) & mask;
        if (places[at] != 0) {
            cells[places[at] - 1].total.merge(cell.total);
            continue;
        }
        // The list is packed in place. `united` never passes the cell being read, so no unread
        // cell is overwritten.
        cells[united] = cell;
        places[at] = ++united;
    }
    cells.resize(united);
}

}  // namespace

// What one run gathers. Each worker appends only to its own lists, so adding needs no lock.
struct CrosstabPass::Job {
    const Crosstab& crosstab;
    std::vector<CellAxis> axes;
    std::vector<AxisSteps> steps;
    std::vector<std::vector<Cell>> cells =
        std::vector<std::vector<Cell>>(workers() * std::size_t{CellPortions});  // of each worker and portion

    // Gives what a place has to all cells that it is part of. Place 0 of an axis is part of none.
    void addPlace(std::uint64_t place, const Total& total, unsigned worker, std::uint64_t cell, std::size_t axis = 0) {
        // The place is a number with one digit per axis, the first axis lowest. With 3 places on
        // the first axis, place 7 is 7 % 3 = 1 there and 7 / 3 = 2 on the next. The steps found on
        // the way add up to the cell's number.
        if (axis == axes.size()) {
            cells[worker * std::size_t{CellPortions} + (placeHash(cell) >> PortionShift)].push_back({cell, total});
            return;
        }
        for (const std::uint64_t step : steps[axis][place % axes[axis].places])
            addPlace(place / axes[axis].places, total, worker, cell + step, axis + 1);
    }
};

Result<bool> CrosstabPass::run(const Crosstab& crosstab, Portions& found) {
    Job job{.crosstab = crosstab, .axes = {}, .steps = {}};
    for (const Crosstab::Axis& asked : crosstab.axes) {
        CellAxis& axis = job.axes.emplace_back();
        axis.dimension = asked.dimension;
        job.steps.emplace_back(asked, axis);
    }
    auto isKnown = TRY(addUpperTotals(job));
    auto parts = TRY(isKnown ? std::vector<StoredCells::Part>() : stored_.partsOf(crosstab.common));
    std::uint64_t cells = 1;
    for (const CellAxis& axis : job.axes) cells *= axis.categories.size();
    // Counts the combinations of different categories, 50 for axes of 10 and 5, and leaves it to
    // the caller to ask for the cells singly when they are fewer than a pass is worth.
    if (cells < TRY(stored_.cellsToSelect(job.axes, parts))) return false;
    for (const StoredCells::Part& part : parts) {
        if (!goesOn_()) return fail(Error::Interrupted, Location::Query);
        auto done = addPiece(job, part);
        if (!done || !*done) return done;
    }
    // First touched here, so that a pass given up earlier leaves the caller's result as it was.
    found.assign(CellPortions, {});
    // Equal cell numbers have equal hashes and so share a portion. Each portion can therefore be
    // united by itself, side by side with the others.
    platform::WorkPool::shared().run(CellPortions, [&](std::size_t portion, unsigned) {
        for (std::size_t i = portion; i < job.cells.size(); i += CellPortions)
            found[portion].insert(found[portion].end(), job.cells[i].begin(), job.cells[i].end());
        uniteCells(found[portion]);
    });
    return true;
}

Result<bool> CrosstabPass::addUpperTotals(Job& job) {
    if (stored_.isMasked()) return false;
    UpperTotals& upper = cube_.state<UpperTotals>();
    const RowQuery& common = job.crosstab.common;
    auto totals = TRY(upper.totals(common));
    if (!totals || !upper.know(common.categories)) return false;
    for (std::size_t i = 0; i < job.axes.size(); ++i) {
        CellAxis& axis = job.axes[i];
        axis.owners = upper.branches(cube_.dimensions[axis.dimension].id);
        if (!axis.owners || !upper.know(axis.categories)) return false;
        axis.findPlaces(cube_.state<RollupGroups>(), false);
        job.steps[i].follow(axis);
    }
    // The last way out with false. Nothing has been added to a cell yet, so run() can still count
    // the stored parts without counting anything twice.
    if (!numberPlaces(job.axes)) return false;
    // Builds the number that addPlace() takes apart again, so both must keep the same order of
    // axes.
    const auto join = [&axes = job.axes](std::uint64_t place, std::size_t axis, std::uint64_t next) {
        return place + next * axes[axis].stride;
    };
    const std::vector<std::uint32_t> cells = upper.cellsOf(common.categories);
    withPlaces<std::uint64_t>(job.axes, join, [&](const auto& placeOf) {
        // Work is handed out in runs of 4096, rounded up: 5000 cells make two runs, the second
        // from 4096 to 4999.
        constexpr std::size_t AtOnce = 4096;
        platform::WorkPool::shared().run((cells.size() + AtOnce - 1) / AtOnce, [&](std::size_t some, unsigned worker) {
            for (std::size_t i = some * AtOnce; i < std::min(cells.size(), (some + 1) * AtOnce); ++i)
                job.addPlace(placeOf(cells[i]), (*totals)[cells[i]], worker, job.crosstab.firstCell);
        });
    });
    return true;
}

Result<bool> CrosstabPass::addPiece(Job& job, const StoredCells::Part& part) {
    auto selection = TRY(stored_.select(job.crosstab.common, part));
    // Which cell a denied row belongs to is only known when each is selected for itself.
    if (selection.mayDeny()) return false;
    auto values = TRY(stored_.columns().values(job.crosstab.common.column, part.piece, selection.blocks()));
    if (values->isEmpty()) return true;
    for (std::size_t i = 0; i < job.axes.size(); ++i) {
        CellAxis& axis = job.axes[i];
        auto owners = TRY(stored_.columns().owners(cube_.dimensions[axis.dimension].id, part.piece, axis.categories));
        axis.owners = std::move(owners);
        if (TRY(stored_.haveOtherRows(axis.categories, *axis.owners, part.piece))) return false;
        axis.findPlaces(cube_.state<RollupGroups>(), false);
        job.steps[i].follow(axis);
    }
    // Comes after the loop, because an axis' share in the number depends on how many places the
    // others have.
    if (!numberPlaces(job.axes)) return false;
    TRY(addUpByPlace(job.axes, job.crosstab.common.fold, selection, *values, goesOn_,
                     [&](std::uint64_t place, const Total& total, unsigned worker) {
                         job.addPlace(place, total, worker, job.crosstab.firstCell);
                     }));
    return true;
}

}  // namespace local
