#include "dataserver/local/engine/cellpass.h"

#include <algorithm>
#include <bit>
#include <unordered_map>
#include <unordered_set>

#include "dataserver/local/context.h"
#include "dataserver/local/engine/blockruns.h"
#include "dataserver/local/engine/cellrequest.h"
#include "dataserver/local/engine/rollupgroups.h"

namespace local {
namespace {

// Below so many cells it is quicker to select the rows of each.
constexpr std::size_t FewCells = 24;
// Places that a thread may have: about what its cache holds.
constexpr std::size_t MostPlaces = 1 << 17;

// What the rows of one place add up to. The first is enough for nearly all sums, and quick: a piece has fewer than 2^23
// rows, their values fit in 32 bits.
struct NarrowSum {
    using Value = std::int32_t;
    std::int64_t sum = 0;
    std::uint64_t rows = 0;

    void add(std::int64_t value) {
        sum += value;
        ++rows;
    }
    void addTo(Total& total) const {
        total.sum += sum;
        total.rows += rows;
    }
};
struct WideSum {
    using Value = std::int64_t;
    __int128 sum = 0;
    std::uint64_t rows = 0;

    void add(std::int64_t value) {
        sum += value;
        ++rows;
    }
    void addTo(Total& total) const {
        total.sum += sum;
        total.rows += rows;
    }
};
template <bool Largest, class Number>
struct Extreme {
    using Value = Number;
    std::int64_t value = Largest ? std::numeric_limits<std::int64_t>::min() : std::numeric_limits<std::int64_t>::max();
    std::uint64_t rows = 0;

    void add(std::int64_t other) {
        value = Largest ? std::max(value, other) : std::min(value, other);
        ++rows;
    }
    void addTo(Total& total) const {
        if constexpr (Largest)
            total.largest = std::max(total.largest, value);
        else
            total.smallest = std::min(total.smallest, value);
        total.rows += rows;
    }
};

// Adds to the places of 64 rows what their owners say.
template <class Number>
void addPlaces(const void* owners, std::size_t firstRow, const std::uint32_t* places, std::uint32_t* of) {
    const Number* const numbers = static_cast<const Number*>(owners) + firstRow;
    for (unsigned row = 0; row < WordRows; ++row) of[row] += places[numbers[row]];
}
using AddPlaces = void (*)(const void*, std::size_t, const std::uint32_t*, std::uint32_t*);

}  // namespace

RowQuery CellGroup::query(std::size_t cell) const {
    RowQuery query{column, fold, ownRows, partition, {}};
    for (std::size_t i = 0; i < dimensions; ++i)
        if (const std::uint32_t id = categories[cell * dimensions + i]; id != 0) query.categories.push_back(id);
    std::ranges::sort(query.categories);
    return query;
}

// A dimension in which the cells differ.
struct CellPass::Axis {
    std::size_t dimension = 0;
    std::vector<std::uint32_t> categories;  // different ones, ascending
    std::vector<std::uint32_t> of;          // for each cell, its place among them

    // Of the piece at hand. Place 0 is for rows of no cell.
    std::shared_ptr<const RowOwners> owners;
    const void* numbers = nullptr;
    AddPlaces addPlaces = nullptr;
    std::vector<std::uint32_t> placeOf;                // for each owner, times `stride`
    std::vector<std::vector<std::uint32_t>> placesOf;  // for each category, the places that make it up
    std::uint32_t places = 0, stride = 0;

    void findPlaces(const RollupGroups& groups, bool ownRows);
};

struct CellPass::Job {
    const CellGroup& group;
    std::size_t first;  // cell
    std::span<Total> totals;
    RowQuery common;  // what all cells share
    std::vector<Axis> axes;
    std::size_t places = 1;
};

// Owners that lie in the same categories of the axis share a place.
void CellPass::Axis::findPlaces(const RollupGroups& groups, bool ownRows) {
    std::unordered_map<std::uint32_t, std::vector<std::uint32_t>> membersOf;  // a category and where it counts
    std::vector<std::uint32_t> everywhere;
    for (std::uint32_t i = 0; i < categories.size(); ++i) {
        if (categories[i] == 0) {
            everywhere.push_back(i);
        } else if (const RollupGroup* group = groups.find(categories[i])) {
            for (const std::uint32_t member : group->members) membersOf[member].push_back(i);
        } else {
            membersOf[categories[i]].push_back(i);
        }
    }
    placesOf.assign(categories.size(), {});
    placeOf.assign(owners->owners(), 0);
    places = 1;
    std::vector<std::uint32_t> alone(categories.size());  // places of owners that lie in one category only
    std::unordered_map<std::string, std::uint32_t> shared;
    std::vector<std::uint32_t> in;
    for (std::size_t owner = 0; owner < owners->owners(); ++owner) {
        in = everywhere;
        for (const std::uint32_t category : owners->above(owner)) {
            const auto found = membersOf.find(category);
            if (found != membersOf.end()) in.insert(in.end(), found->second.begin(), found->second.end());
            if (ownRows) break;  // the owner itself comes first
        }
        if (in.empty()) continue;
        std::ranges::sort(in);
        in.erase(std::ranges::unique(in).begin(), in.end());
        std::uint32_t& place = in.size() == 1
                                   ? alone[in[0]]
                                   : shared[{reinterpret_cast<const char*>(in.data()), in.size() * sizeof in[0]}];
        if (place == 0) {
            place = places++;
            for (const std::uint32_t category : in) placesOf[category].push_back(place);
        }
        placeOf[owner] = place;
    }
}

Result<> CellPass::run(CellGroup& group) {
    group.totals.assign(group.cells(), {});
    return run(group, 0, group.cells(), group.totals);
}

Result<> CellPass::oneByOne(const CellGroup& group, std::size_t first, std::size_t last, std::span<Total> totals) {
    for (std::size_t cell = first; cell < last; ++cell) {
        if (!goesOn_()) return fail(Error::Interrupted, Location::Query);
        auto total = stored_.total(group.query(cell));
        if (!total) return failed(total);
        totals[cell - first] = *total;
    }
    return {};
}

Result<> CellPass::run(const CellGroup& group, std::size_t first, std::size_t last, std::span<Total> totals) {
    if (last - first < FewCells) return oneByOne(group, first, last, totals);
    Job job{group, first, totals, {group.column, group.fold, group.ownRows, group.partition, {}}, {}, 1};
    std::vector<std::uint32_t> categories(last - first);
    for (std::size_t dimension = 0; dimension < group.dimensions; ++dimension) {
        for (std::size_t cell = first; cell < last; ++cell)
            categories[cell - first] = group.categories[cell * group.dimensions + dimension];
        Axis axis;
        axis.dimension = dimension;
        axis.categories = categories;
        std::ranges::sort(axis.categories);
        axis.categories.erase(std::ranges::unique(axis.categories).begin(), axis.categories.end());
        if (axis.categories.size() == 1) {
            if (categories[0] != 0) job.common.categories.push_back(categories[0]);
            continue;
        }
        for (const std::uint32_t category : categories)
            axis.of.push_back(static_cast<std::uint32_t>(std::ranges::lower_bound(axis.categories, category) -
                                                         axis.categories.begin()));
        job.axes.push_back(std::move(axis));
    }
    std::ranges::sort(job.common.categories);

    auto parts = stored_.partsOf(job.common);
    if (!parts) return failed(parts);
    for (const StoredCells::Part& part : *parts) {
        if (!goesOn_()) return fail(Error::Interrupted, Location::Query);
        auto fits = addPiece(job, part);
        if (!fits) return failed(fits);
        if (*fits) continue;
        // Too much for one pass.
        std::ranges::fill(totals, Total());
        const std::size_t middle = (first + last) / 2;
        LOCAL_TRY(run(group, first, middle, totals.first(middle - first)));
        return run(group, middle, last, totals.subspan(middle - first));
    }
    return {};
}

Result<bool> CellPass::layOut(Job& job, const Piece& piece) {
    job.places = 1;
    for (Axis& axis : job.axes) {
        auto owners = stored_.columns().owners(cube_.dimensions[axis.dimension].id, piece);
        if (!owners) return failed(owners);
        axis.owners = std::move(*owners);
        axis.owners->visit([&axis](const auto& numbers) {
            axis.numbers = numbers.data();
            axis.addPlaces = addPlaces<std::remove_cvref_t<decltype(numbers[0])>>;
        });
        axis.findPlaces(cube_.state<RollupGroups>(), job.group.ownRows);
        axis.stride = static_cast<std::uint32_t>(job.places);
        job.places *= axis.places;
        if (job.places > MostPlaces) return false;
        for (std::uint32_t& place : axis.placeOf) place *= axis.stride;
    }
    return true;
}

Result<bool> CellPass::addPiece(Job& job, const StoredCells::Part& part) {
    auto values = stored_.columns().values(job.group.column, part.piece);
    if (!values) return failed(values);
    if ((*values)->isEmpty()) return true;
    auto selection = stored_.select(job.common, part);
    if (!selection) return failed(selection);
    // Which cell a denied row belongs to is only known when each is selected for itself.
    if (selection->mayDeny()) return false;
    auto fits = layOut(job, part.piece);
    if (!fits || !*fits) return fits;
    const bool narrow = (*values)->isNarrow();
    const auto addAs = [&]<class Narrow, class Wide>() {
        if (narrow)
            addRowsOf<Narrow>(job, *selection, **values);
        else
            addRowsOf<Wide>(job, *selection, **values);
    };
    switch (job.group.fold) {
        case Fold::Sum:
            addAs.operator()<NarrowSum, WideSum>();
            break;
        case Fold::Smallest:
            addAs.operator()<Extreme<false, std::int32_t>, Extreme<false, std::int64_t>>();
            break;
        case Fold::Largest:
            addAs.operator()<Extreme<true, std::int32_t>, Extreme<true, std::int64_t>>();
            break;
    }
    return true;
}

template <class Sums>
void CellPass::addRowsOf(Job& job, const Selection& selection, const MeasureColumns& values) {
    struct Worker {
        std::vector<Sums> sums;
        std::vector<std::uint8_t> failed;  // highest state of each place; empty: none
    };
    std::vector<Worker> all(workers());

    const auto placesOf = [&job](std::size_t firstRow, std::uint32_t* places) {
        std::fill_n(places, WordRows, 0);
        for (const Axis& axis : job.axes) axis.addPlaces(axis.numbers, firstRow, axis.placeOf.data(), places);
    };
    runBlocks(selection.blocks(), [&](std::span<const std::uint16_t> blocks, unsigned number) {
        Worker& worker = all[number];
        if (worker.sums.empty()) worker.sums.resize(job.places);
        Sums* const sums = worker.sums.data();
        RowSet rows;
        bool denied = false;
        alignas(64) std::array<typename Sums::Value, WordRows> numbers;
        alignas(64) std::array<std::uint32_t, WordRows> places;
        for (const unsigned block : blocks) {
            const MeasureColumns::Block stored = values.block(block);
            if (!stored.hasNumbers && !stored.states) continue;
            selection.select(block, rows, denied);
            for (unsigned word = rows.first; word < rows.last; ++word) {
                const Word selected = rows.words[word];
                if (selected == 0) continue;
                placesOf(block * std::size_t{cubestore::BlockRows} + word * WordRows, places.data());
                if (stored.states) {
                    if (worker.failed.empty()) worker.failed.resize(job.places);
                    for (Word left = selected; left != 0; left &= left - 1) {
                        const auto row = static_cast<unsigned>(std::countr_zero(left));
                        std::uint8_t state = 0;
                        for (unsigned plane = 0; plane < StatePlanes; ++plane)
                            state |= static_cast<std::uint8_t>((stored.states[plane * BlockWords + word] >> row & 1)
                                                               << plane);
                        std::uint8_t& worst = worker.failed[places[row]];
                        worst = std::max(worst, state);
                    }
                }
                if (!stored.hasNumbers) continue;
                valuesOf(stored, word, numbers.data());
                Word left = stored.numbers ? selected & stored.numbers[word] : selected;
                if (left == ~Word{0}) {
                    for (unsigned row = 0; row < WordRows; ++row) sums[places[row]].add(numbers[row]);
                    continue;
                }
                for (; left != 0; left &= left - 1) {
                    const auto row = static_cast<unsigned>(std::countr_zero(left));
                    sums[places[row]].add(numbers[row]);
                }
            }
        }
    });

    std::vector<Total> places(job.places);
    for (const Worker& worker : all) {
        for (std::size_t place = 0; place < worker.sums.size(); ++place) worker.sums[place].addTo(places[place]);
        for (std::size_t place = 0; place < worker.failed.size(); ++place)
            places[place].failed = std::max(places[place].failed, worker.failed[place]);
    }
    // A cell takes every combination of the places that make up its categories.
    const auto collect = [&job, &places](const auto& self, std::size_t cell, std::size_t axis, std::size_t place,
                                         Total& total) -> void {
        if (axis == job.axes.size()) return total.merge(places[place]);
        const Axis& one = job.axes[axis];
        for (const std::uint32_t part : one.placesOf[one.of[cell]])
            self(self, cell, axis + 1, place + part * std::size_t{one.stride}, total);
    };
    for (std::size_t cell = 0; cell < job.totals.size(); ++cell) collect(collect, cell, 0, 0, job.totals[cell]);
}

namespace {

bool alike(const CellGroup& group, const RowQuery& query) {
    return group.column == query.column && group.fold == query.fold && group.ownRows == query.ownRows &&
           group.partition == query.partition;
}

}  // namespace

Result<> prefetch(CubeConnection& cube, StoredCells& stored, const std::vector<RowQuery>& queries,
                  const std::function<bool()>& goesOn) {
    if (queries.size() < FewCells) return {};
    std::vector<CellGroup> groups;
    std::unordered_set<RowQuery, RowQuery::Hash> seen;
    std::unordered_map<std::uint32_t, std::size_t> dimensions;
    std::vector<std::uint32_t> categories(cube.dimensions.size());
    for (const RowQuery& query : queries) {
        if (stored.find(query) || !seen.insert(query).second) continue;
        std::ranges::fill(categories, 0);
        bool single = true;
        for (const std::uint32_t category : query.categories) {
            auto [known, isNew] = dimensions.try_emplace(category);
            if (isNew) {
                auto coordinate = coordinateOf(cube, category);
                if (!coordinate) return failed(coordinate);
                known->second = coordinate->dimension;
            }
            single &= categories[known->second] == 0;
            categories[known->second] = category;
        }
        if (!single) continue;  // two categories of a dimension: left to whoever asks for it
        auto group = std::ranges::find_if(groups, [&](const CellGroup& one) { return alike(one, query); });
        if (group == groups.end())
            group = groups.insert(
                group, {query.column, query.fold, query.ownRows, query.partition, categories.size(), {}, {}});
        group->categories.insert(group->categories.end(), categories.begin(), categories.end());
    }
    CellPass pass(cube, stored, goesOn);
    for (CellGroup& group : groups) {
        LOCAL_TRY(pass.run(group));
        for (std::size_t cell = 0; cell < group.cells(); ++cell) stored.keep(group.query(cell), group.totals[cell]);
    }
    return {};
}

}  // namespace local
