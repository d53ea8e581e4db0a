#include "dataserver/local/engine/cellpass.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <limits>
#include <optional>
#include <thread>
#include <unordered_map>
#include <unordered_set>

#include "dataserver/local/context.h"
#include "dataserver/local/engine/blockruns.h"
#include "dataserver/local/engine/cellrequest.h"
#include "dataserver/local/engine/placetable.h"
#include "dataserver/local/engine/rollupgroups.h"
#include "dataserver/local/virtual/virtualcube.h"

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

}  // namespace

RowQuery CellGroup::query(std::size_t cell) const {
    RowQuery query{column, fold, ownRows, partition, filedAt, {}};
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
    std::atomic<bool> stopped = false;
    std::optional<PlaceTable> needed;  // of so many combinations of places that only some are kept

    // Calls use(place) for every combination of the places that make up a cell's categories. use() may stop it: false.
    template <class Use>
    bool forEachPlace(std::size_t cell, Use&& use, std::size_t axis = 0, std::size_t place = 0) const {
        if (axis == axes.size()) return use(static_cast<std::uint32_t>(place));
        const Axis& one = axes[axis];
        for (const std::uint32_t part : one.placesOf[one.of[cell]])
            if (!forEachPlace(cell, use, axis + 1, place + part * std::size_t{one.stride})) return false;
        return true;
    }
    bool keepNeededPlaces();
};

// The cells lie so thinly that most combinations belong to none. False: too many are needed all the same.
bool CellPass::Job::keepNeededPlaces() {
    needed.emplace(MostPlaces);
    for (std::size_t cell = 0; cell < totals.size(); ++cell)
        if (!forEachPlace(cell, [this](std::uint32_t place) {
                needed->add(place);
                return needed->size() < MostPlaces;
            }))
            return false;
    places = needed->size() + std::size_t{1};
    return true;
}

// Owners that lie in the same categories of the axis share a place. Nearly all of a large dimension lie in none of
// them, or only in one that has all rows; these aren't looked at one by one.
void CellPass::Axis::findPlaces(const RollupGroups& groups, bool ownRows) {
    std::unordered_map<std::uint32_t, std::vector<std::uint32_t>> membersOf;  // a category and where it counts
    std::vector<std::uint32_t> everywhere, common;                            // common: of all owners but 0
    const auto add = [&](std::uint32_t category, std::uint32_t i) {
        const bool hasAll = !ownRows && owners->below(category).size() + 1 == owners->owners();
        (hasAll ? common : membersOf[category]).push_back(i);
    };
    for (std::uint32_t i = 0; i < categories.size(); ++i) {
        if (categories[i] == 0) {
            everywhere.push_back(i);
            common.push_back(i);
        } else if (const RollupGroup* group = groups.find(categories[i])) {
            for (const std::uint32_t member : group->members) add(member, i);
        } else {
            add(categories[i], i);
        }
    }
    placesOf.assign(categories.size(), {});
    places = 1;
    std::vector<std::uint32_t> alone(categories.size());  // places of owners that lie in one category only
    std::unordered_map<std::string, std::uint32_t> shared;
    const auto placeFor = [&](std::vector<std::uint32_t>& in) {
        if (in.empty()) return std::uint32_t{0};
        std::ranges::sort(in);
        in.erase(std::ranges::unique(in).begin(), in.end());
        std::uint32_t& place = in.size() == 1
                                   ? alone[in[0]]
                                   : shared[{reinterpret_cast<const char*>(in.data()), in.size() * sizeof in[0]}];
        if (place == 0) {
            place = places++;
            for (const std::uint32_t category : in) placesOf[category].push_back(place);
        }
        return place;
    };
    const std::uint32_t commonPlace = placeFor(common);
    placeOf.assign(owners->owners(), commonPlace);
    placeOf[0] = placeFor(everywhere);
    std::vector<std::uint32_t> in;
    for (const auto& [asked, members] : membersOf)
        for (const auto& [_, owner] : owners->below(asked)) {
            if (placeOf[owner] != commonPlace) continue;  // it was found below another one
            in = common;
            for (const std::uint32_t category : owners->above(owner)) {
                const auto found = membersOf.find(category);
                if (found != membersOf.end()) in.insert(in.end(), found->second.begin(), found->second.end());
                if (ownRows) break;  // the owner itself comes first
            }
            placeOf[owner] = placeFor(in);
        }
}

Result<> CellPass::run(CellGroup& group) {
    if (cube_.virtualCube) {
        std::vector<RowQuery> queries;
        for (std::size_t cell = 0; cell < group.cells(); ++cell) queries.push_back(group.query(cell));
        auto totals = cube_.virtualCube->cells.totals(queries, goesOn_);
        if (!totals) return failed(totals);
        group.totals = std::move(*totals);
        return {};
    }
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
    Job job{.group = group, .first = first, .totals = totals, .common = {}, .axes = {}, .needed = {}};
    job.common = {group.column, group.fold, group.ownRows, group.partition, group.filedAt, {}};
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
        if (job.stopped) return fail(Error::Interrupted, Location::Query);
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
    job.needed.reset();
    for (Axis& axis : job.axes) {
        auto owners = stored_.columns().owners(cube_.dimensions[axis.dimension].id, piece);
        if (!owners) return failed(owners);
        axis.owners = std::move(*owners);
        axis.findPlaces(cube_.state<RollupGroups>(), job.group.ownRows);
        axis.stride = static_cast<std::uint32_t>(job.places);
        job.places *= axis.places;
        if (job.places > std::numeric_limits<std::uint32_t>::max()) return false;
        for (std::uint32_t& place : axis.placeOf) place *= axis.stride;
    }
    return job.places <= MostPlaces || job.keepNeededPlaces();
}

Result<bool> CellPass::addPiece(Job& job, const StoredCells::Part& part) {
    auto values = stored_.columns().values(job.group.column, part.piece);
    if (!values) return failed(values);
    if ((*values)->isEmpty() && !stored_.isMasked()) return true;
    auto selection = stored_.select(job.common, part);
    if (!selection) return failed(selection);
    // Which cell a denied row belongs to is only known when each is selected for itself.
    if (selection->mayDeny()) return false;
    if ((*values)->isEmpty()) return true;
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

// The places of one thread.
template <class Sums>
class CellPass::Places {
  public:
    void begin(std::size_t places) {
        if (sums_.empty()) sums_.resize(places);
    }

    // placeOf(row) tells where a row of the block belongs.
    template <class PlaceOf>
    void add(const MeasureColumns::Block& stored, const RowSet& rows, PlaceOf placeOf) {
        for (unsigned word = rows.first; word < rows.last; ++word) {
            Word selected = rows.words[word];
            if (selected == 0) continue;
            const unsigned first = word * WordRows;
            if (stored.states)
                addFailed(stored.states + word, selected, [&](unsigned row) { return placeOf(first + row); });
            if (stored.numbers) selected &= stored.numbers[word];
            if (!stored.hasNumbers || selected == 0) continue;
            valuesOf(stored, word, values_.data());
            Sums* const sums = sums_.data();
            if (selected == ~Word{0}) {
                for (unsigned row = 0; row < WordRows; ++row) sums[placeOf(first + row)].add(values_[row]);
                continue;
            }
            for (; selected != 0; selected &= selected - 1) {
                const auto row = static_cast<unsigned>(std::countr_zero(selected));
                sums[placeOf(first + row)].add(values_[row]);
            }
        }
    }

    void addTo(std::vector<Total>& totals) const {
        for (std::size_t place = 0; place < sums_.size(); ++place) sums_[place].addTo(totals[place]);
        for (std::size_t place = 0; place < failed_.size(); ++place)
            totals[place].failed = std::max(totals[place].failed, failed_[place]);
    }

  private:
    template <class PlaceOf>
    void addFailed(const Word* states, Word selected, PlaceOf placeOf) {
        if (failed_.empty()) failed_.resize(sums_.size());
        for (; selected != 0; selected &= selected - 1) {
            const auto row = static_cast<unsigned>(std::countr_zero(selected));
            unsigned state = 0;
            for (unsigned plane = 0; plane < StatePlanes; ++plane)
                state |= static_cast<unsigned>(states[plane * BlockWords] >> row & 1) << plane;
            std::uint8_t& worst = failed_[placeOf(row)];
            worst = std::max(worst, static_cast<std::uint8_t>(state));
        }
    }

    std::vector<Sums> sums_;
    std::vector<std::uint8_t> failed_;  // highest state of each place; empty: none
    alignas(64) std::array<typename Sums::Value, WordRows> values_;
};

// Calls use(placeOf), where placeOf(row) adds up what the axes say of a row of the piece. One or two axes, which nearly
// all crosstabs have, are looked up without a loop over them.
template <class Use>
void CellPass::withPlaces(const std::vector<Axis>& axes, Use use) {
    if (axes.empty()) return use([](std::size_t) { return 0u; });
    axes[0].owners->visit([&](const auto& first) {
        const auto one = [numbers = first.data(), places = axes[0].placeOf.data()](std::size_t row) {
            return places[numbers[row]];
        };
        if (axes.size() == 1) return use(one);
        axes[1].owners->visit([&](const auto& second) {
            const auto two = [one, numbers = second.data(), places = axes[1].placeOf.data()](std::size_t row) {
                return one(row) + places[numbers[row]];
            };
            if (axes.size() == 2) return use(two);
            use([&](std::size_t row) {
                std::uint32_t place = two(row);
                for (std::size_t i = 2; i < axes.size(); ++i) place += axes[i].placeOf[axes[i].owners->owner(row)];
                return place;
            });
        });
    });
}

template <class Sums>
void CellPass::addRowsOf(Job& job, const Selection& selection, const MeasureColumns& values) {
    std::vector<Places<Sums>> all(workers());
    // Only the calling thread may ask whether to go on.
    const auto caller = std::this_thread::get_id();
    const auto addWith = [&](const auto& placeOf) {
        runBlocks(selection.blocks(), [&](std::span<const std::uint16_t> blocks, unsigned worker) {
            if (std::this_thread::get_id() == caller && !job.stopped && !goesOn_()) job.stopped = true;
            if (job.stopped) return;
            all[worker].begin(job.places);
            RowSet rows;
            bool denied = false;
            for (const unsigned block : blocks) {
                const MeasureColumns::Block stored = values.block(block);
                if (!stored.hasNumbers && !stored.states) continue;
                selection.select(block, rows, denied);
                all[worker].add(stored, rows, [&, first = block * std::size_t{cubestore::BlockRows}](unsigned row) {
                    return placeOf(first + row);
                });
            }
        });
    };
    withPlaces(job.axes, [&](const auto& placeOf) {
        if (!job.needed) return addWith(placeOf);
        addWith([&needed = *job.needed, &placeOf](std::size_t row) { return needed[placeOf(row)]; });
    });

    std::vector<Total> places(job.places);
    for (const Places<Sums>& one : all) one.addTo(places);
    for (std::size_t cell = 0; cell < job.totals.size(); ++cell)
        job.forEachPlace(cell, [&](std::uint32_t place) {
            job.totals[cell].merge(places[job.needed ? (*job.needed)[place] : place]);
            return true;
        });
}

namespace {

bool alike(const CellGroup& group, const RowQuery& query) {
    return group.column == query.column && group.fold == query.fold && group.ownRows == query.ownRows &&
           group.partition == query.partition && group.filedAt == query.filedAt;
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
                group,
                {query.column, query.fold, query.ownRows, query.partition, query.filedAt, categories.size(), {}, {}});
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
