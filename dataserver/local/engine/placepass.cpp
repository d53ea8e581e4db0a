/*
 * Sorts the selected rows of a piece into numbered places and hands out one total for each.
 * numberPlaces must run first, since its strides turn a row's places on the axes into one number.
 * addUpByPlace then chooses between two ways of keeping sums, while the fold and the width of the
 * values settle their type. Either way goes over the cores twice: each worker first fills sums of
 * its own, without locks, then those of all workers are joined and passed to `use`.
 */
#include "dataserver/local/engine/placepass.h"

#include <algorithm>
#include <cassert>

#include "dataserver/local/engine/placesums.h"

namespace local {
namespace {

// So many places of each thread lie side by side: about what its cache holds.
constexpr std::uint64_t MostPlaces = 1 << 17;
// Places side by side are all looked at in the end, which is worth it for so many rows.
constexpr std::uint64_t PlacesOfRow = 1;
constexpr std::size_t SampledBlocks = 16;

// About how many rows are selected, from some of the blocks.
std::uint64_t estimateRows(const Selection& selection) {
    const auto blocks = selection.blocks();
    // The step is more than blocks / 16, so at most 16 blocks are looked at. Of 100 blocks it is
    // 7: blocks 0, 7 and so on up to 98 are counted, and their rows times 7 stand for the whole.
    // With fewer than 16 blocks the step is 1 and the count exact.
    const std::size_t step = blocks.size() / SampledBlocks + 1;
    std::uint64_t rows = 0;
    RowSet some;
    bool denied = false;
    for (std::size_t i = 0; i < blocks.size(); i += step) {
        selection.select(blocks[i], some, denied);
        rows += some.count();
    }
    return rows * step;
}

// Mostly refers to what addUpByPlace was given, so it must not outlive that call.
struct Pass {
    std::span<CellAxis> axes;
    std::uint64_t places;
    const Selection& selection;
    const MeasureColumns& values;
    const std::function<bool()>& goesOn;
    const std::function<void(std::uint64_t, const Total&, unsigned)>& use;
};

// False: it was stopped.
template <class Sums>
bool addSideBySide(const Pass& pass) {
    // With the strides multiplied in beforehand, a row's place is a mere sum. The products fit in
    // 32 bits because this way is taken for at most MostPlaces places.
    for (CellAxis& axis : pass.axes)
        for (std::uint32_t& place : axis.placeOf) place *= static_cast<std::uint32_t>(axis.stride);
    std::vector<PlaceSums<Sums>> all(workers());
    bool finished = false;
    const auto sum = [](std::uint32_t place, std::size_t, std::uint32_t next) { return place + next; };
    withPlaces<std::uint32_t>(pass.axes, sum, [&](const auto& placeOf) {
        finished = passOverRows(pass.selection, pass.values, pass.goesOn,
                                [&](const auto& stored, const RowSet& rows, std::size_t first, unsigned worker) {
                                    // Allocates on a worker's first block only. A worker that gets
                                    // none keeps empty sums, which addTo passes over below.
                                    all[worker].begin(pass.places);
                                    all[worker].add(stored, rows,
                                                    [&placeOf, first](unsigned row) { return placeOf(first + row); });
                                });
    });
    constexpr std::size_t AtOnce = 4096;
    // Each place falls into one chunk, so `use` hears of it once: 10000 places make 3 chunks, the
    // last from 8192 on. This runs after a stop, too, with partial totals, which count only if
    // true is returned.
    platform::WorkPool::shared().run((pass.places + AtOnce - 1) / AtOnce, [&](std::size_t some, unsigned worker) {
        const std::uint64_t end = std::min<std::uint64_t>(pass.places, (some + 1) * AtOnce);
        for (std::uint64_t place = some * AtOnce; place < end; ++place) {
            Total total;
            for (const PlaceSums<Sums>& one : all) one.addTo(total, place);
            // Failed values aren't counted in total.rows, so a place that has nothing else is let
            // through by its state.
            if (total.rows != 0 || total.failed != 0) pass.use(place, total, worker);
        }
    });
    return finished;
}

template <class Sums>
bool addScattered(const Pass& pass) {
    ScatteredPlaces<FailingSums<Sums>> all(workers());
    bool finished = false;
    // A 0 on one axis makes the whole place 0, which is skipped below, so such rows take no room
    // in the tables. With strides 1 and 1000, places 3 and 2 give 2003, but 3 and 0 give 0.
    const auto join = [axes = pass.axes](std::uint64_t place, std::size_t axis, std::uint64_t next) {
        return place == 0 || next == 0 ? 0 : place + next * axes[axis].stride;
    };
    withPlaces<std::uint64_t>(pass.axes, join, [&](const auto& placeOf) {
        finished = passOverRows(pass.selection, pass.values, pass.goesOn,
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
        pass.use(place, total, worker);
    });
    return finished;
}

}  // namespace

std::optional<std::uint64_t> numberPlaces(std::span<CellAxis> axes) {
    constexpr std::uint64_t Most = std::uint64_t{1} << 62;
    std::uint64_t places = 1;
    for (CellAxis& axis : axes) {
        axis.stride = places;
        // Divides instead of multiplying, so that the check can't overflow itself. Axes of 10, 20
        // and 5 places get the strides 1, 10 and 200 and make 1000 places.
        if (axis.places > Most / places) return std::nullopt;
        places *= axis.places;
    }
    return places;
}

Result<> addUpByPlace(std::span<CellAxis> axes, Fold fold, const Selection& selection, const MeasureColumns& values,
                      const std::function<bool()>& goesOn,
                      const std::function<void(std::uint64_t place, const Total& total, unsigned worker)>& use) {
    const std::uint64_t places = axes.empty() ? 1 : axes.back().stride * axes.back().places;
    assert(axes.size() < 2 || axes[1].stride == axes[0].places);
    // Without axes there is just place 0, which addScattered would drop. Otherwise the places are
    // compared with MostPlaces first, which saves the sampling when they are too many anyway. 5000
    // places for about 4000 rows go into hash tables.
    const bool sideBySide = axes.empty() || (places <= MostPlaces && places <= PlacesOfRow * estimateRows(selection));
    const Pass pass{axes, places, selection, values, goesOn, use};
    bool finished = false;
    withSums(fold, values.isNarrow(),
             [&]<class Sums>() { finished = sideBySide ? addSideBySide<Sums>(pass) : addScattered<Sums>(pass); });
    return finished ? Result<>() : fail(Error::Interrupted, Location::Query);
}

}  // namespace local
