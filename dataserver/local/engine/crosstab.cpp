#include "dataserver/local/engine/crosstab.h"

#include <algorithm>
#include <numeric>

#include "dataserver/local/context.h"
#include "dataserver/local/engine/cellaxis.h"
#include "dataserver/local/engine/placesums.h"
#include "dataserver/local/engine/rollupgroups.h"

namespace local {
namespace {

// So many places of each thread lie side by side: about what its cache holds.
constexpr std::uint64_t MostPlaces = 1 << 17;
// More couldn't be numbered.
constexpr std::uint64_t MostScattered = std::uint64_t{1} << 62;

// The steps to the cells that each place of an axis is part of.
class AxisSteps {
  public:
    // Also names the axis' categories.
    AxisSteps(const Crosstab::Axis& asked, CellAxis& axis) {
        std::vector<std::uint32_t> order(asked.categories.size());
        std::iota(order.begin(), order.end(), 0u);
        std::ranges::stable_sort(order, {}, [&](std::uint32_t i) { return asked.categories[i]; });
        for (const std::uint32_t i : order) {
            if (axis.categories.empty() || axis.categories.back() != asked.categories[i]) {
                axis.categories.push_back(asked.categories[i]);
                ofCategory_.emplace_back();
            }
            ofCategory_.back().push_back(asked.steps[i]);
        }
    }

    void follow(const CellAxis& axis) {
        ofPlace_.assign(axis.places, {});
        for (std::size_t i = 0; i < axis.categories.size(); ++i)
            for (const std::uint32_t place : axis.placesOf[i])
                ofPlace_[place].insert(ofPlace_[place].end(), ofCategory_[i].begin(), ofCategory_[i].end());
    }
    const std::vector<std::uint64_t>& operator[](std::uint64_t place) const { return ofPlace_[place]; }

  private:
    std::vector<std::vector<std::uint64_t>> ofCategory_, ofPlace_;
};

}  // namespace

struct CrosstabPass::Job {
    const Crosstab& crosstab;
    std::vector<CellAxis> axes;
    std::vector<AxisSteps> steps;
    std::uint64_t places = 1;  // of the piece at hand
    ScatteredPlaces<Total> cells{workers()};
    bool stopped = false;

    // Gives what a place has to all cells that it is part of. Place 0 of an axis is part of none.
    void addPlace(std::uint64_t place, const Total& total, unsigned worker, std::uint64_t cell, std::size_t axis = 0) {
        if (axis == axes.size()) return cells.at(worker, cell).merge(total);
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
    auto parts = stored_.partsOf(crosstab.common);
    if (!parts) return failed(parts);
    for (const StoredCells::Part& part : *parts) {
        if (!goesOn_()) return fail(Error::Interrupted, Location::Query);
        auto done = addPiece(job, part);
        if (!done || !*done) return done;
        if (job.stopped) return fail(Error::Interrupted, Location::Query);
    }
    found.assign(ScatteredPlaces<Total>::Portions, {});
    job.cells.take([&](std::uint64_t cell, const Total& total, std::size_t portion, unsigned) {
        found[portion].push_back({cell, total});
    });
    return true;
}

Result<bool> CrosstabPass::addPiece(Job& job, const StoredCells::Part& part) {
    auto values = stored_.columns().values(job.crosstab.common.column, part.piece);
    if (!values) return failed(values);
    if ((*values)->isEmpty() && !stored_.isMasked()) return true;
    auto selection = stored_.select(job.crosstab.common, part);
    if (!selection) return failed(selection);
    // Which cell a denied row belongs to is only known when each is selected for itself.
    if (selection->mayDeny()) return false;
    if ((*values)->isEmpty() || selection->blocks().empty()) return true;
    job.places = 1;
    for (std::size_t i = 0; i < job.axes.size(); ++i) {
        CellAxis& axis = job.axes[i];
        auto owners = stored_.columns().owners(cube_.dimensions[axis.dimension].id, part.piece);
        if (!owners) return failed(owners);
        axis.owners = std::move(*owners);
        axis.findPlaces(cube_.state<RollupGroups>(), false);
        job.steps[i].follow(axis);
        axis.stride = job.places;
        if (axis.places > MostScattered / job.places) return false;
        job.places *= axis.places;
    }
    withSums(job.crosstab.common.fold, (*values)->isNarrow(), [&]<class Sums>() {
        if (job.places <= MostPlaces)
            addSideBySide<Sums>(job, *selection, **values);
        else
            addScattered<Sums>(job, *selection, **values);
    });
    return true;
}

template <class Sums>
void CrosstabPass::addSideBySide(Job& job, const Selection& selection, const MeasureColumns& values) {
    for (CellAxis& axis : job.axes)
        for (std::uint32_t& place : axis.placeOf) place *= static_cast<std::uint32_t>(axis.stride);
    std::vector<PlaceSums<Sums>> all(workers());
    const auto sum = [](std::uint32_t place, std::size_t, std::uint32_t next) { return place + next; };
    withPlaces<std::uint32_t>(job.axes, sum, [&](const auto& placeOf) {
        job.stopped = !passOverRows(
            selection, values, goesOn_,
            [&](const auto& stored, const RowSet& rows, std::size_t first, unsigned worker) {
                all[worker].begin(job.places);
                all[worker].add(stored, rows, [&placeOf, first](unsigned row) { return placeOf(first + row); });
            });
    });
    constexpr std::size_t AtOnce = 4096;
    platform::WorkPool::shared().run((job.places + AtOnce - 1) / AtOnce, [&](std::size_t some, unsigned worker) {
        for (std::size_t place = some * AtOnce; place < std::min<std::size_t>(job.places, (some + 1) * AtOnce);
             ++place) {
            Total total;
            for (const PlaceSums<Sums>& one : all) one.addTo(total, place);
            if (total.rows != 0 || total.failed != 0) job.addPlace(place, total, worker, job.crosstab.firstCell);
        }
    });
}

template <class Sums>
void CrosstabPass::addScattered(Job& job, const Selection& selection, const MeasureColumns& values) {
    ScatteredPlaces<FailingSums<Sums>> all(workers());
    const auto join = [&axes = job.axes](std::uint64_t place, std::size_t axis, std::uint64_t next) {
        return place == 0 || next == 0 ? 0 : place + next * axes[axis].stride;
    };
    withPlaces<std::uint64_t>(job.axes, join, [&](const auto& placeOf) {
        job.stopped = !passOverRows(selection, values, goesOn_,
                                    [&](const auto& stored, const RowSet& rows, std::size_t first, unsigned worker) {
                                        visitValues<typename Sums::Value>(
                                            stored, rows,
                                            [&](unsigned row, std::int64_t value) {
                                                if (const std::uint64_t place = placeOf(first + row))
                                                    all.at(worker, place).sums.add(value);
                                            },
                                            [&](unsigned row, std::uint8_t state) {
                                                const std::uint64_t place = placeOf(first + row);
                                                if (place == 0) return;
                                                std::uint8_t& worst = all.at(worker, place).failed;
                                                worst = std::max(worst, state);
                                            });
                                    });
    });
    all.take([&](std::uint64_t place, const FailingSums<Sums>& sums, std::size_t, unsigned worker) {
        Total total;
        sums.sums.addTo(total);
        total.failed = sums.failed;
        job.addPlace(place, total, worker, job.crosstab.firstCell);
    });
}

}  // namespace local
