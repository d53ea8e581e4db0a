/*
 * Adds up the totals of many cells at once. prefetch() sorts row queries into groups that differ
 * only in their categories, has CellPass::run() fill in the totals and gives them to StoredCells
 * to keep. A group is answered by the virtual cube, from upper totals, or from the rows; for the
 * last, a Job describes the cells by axes, and addPiece() selects, lays out and adds part after
 * part. Totals are merged from part to part, so they must start empty. A range that doesn't fit
 * into one pass is halved.
 */
#include "dataserver/local/engine/cellpass.h"

#include <algorithm>
#include <limits>
#include <optional>
#include <unordered_map>
#include <unordered_set>

#include "dataserver/local/context.h"
#include "dataserver/local/engine/cellaxis.h"
#include "dataserver/local/engine/cellrequest.h"
#include "dataserver/local/engine/placesums.h"
#include "dataserver/local/engine/placetable.h"
#include "dataserver/local/engine/rollupgroups.h"
#include "dataserver/local/engine/uppertotals.h"
#include "dataserver/local/virtual/virtualcube.h"

namespace local {
namespace {

// Places that a thread may have: about what its cache holds.
constexpr std::size_t MostPlaces = 1 << 17;

}  // namespace

// The group has the ids in the order of its dimensions, the query has them ascending, so that
// equal cells give equal queries. {0, 70, 12} becomes 12, 70; the 0 sets no condition.
RowQuery CellGroup::query(std::size_t cell) const {
    RowQuery query{column, fold, ownRows, partition, filedAt, {}};
    for (std::size_t i = 0; i < dimensions; ++i)
        if (const std::uint32_t id = categories[cell * dimensions + i]; id != 0) query.categories.push_back(id);
    std::ranges::sort(query.categories);
    return query;
}

// `totals` and `of` count cells from `first`, `group` from its own start. Only a dimension with
// two or more different categories gets an axis. Places, strides and `needed` hold for one part
// and are set anew by layOut().
struct CellPass::Job {
    const CellGroup& group;
    std::size_t first;  // cell
    std::span<Total> totals;
    RowQuery common;  // what all cells share
    std::vector<CellAxis> axes;
    std::vector<std::vector<std::uint32_t>> of;  // on each axis, for each cell, its place among the categories
    std::size_t places = 1;
    bool stopped = false;
    std::optional<PlaceTable> needed;  // of so many combinations of places that only some are kept

    // Calls use(place) for every combination of the places that make up a cell's categories. use() may stop it: false.
    template <class Use>
    bool forEachPlace(std::size_t cell, Use&& use, std::size_t axis = 0, std::size_t place = 0) const {
        if (axis == axes.size()) return use(static_cast<std::uint32_t>(place));
        // `placesOf` has plain numbers, so the stride is applied here, while layOut() has already
        // multiplied it into `placeOf`. With strides 1 and 3, parts 2 and 1 meet at 2 + 1 * 3 = 5,
        // as they do for a row.
        const CellAxis& one = axes[axis];
        for (const std::uint32_t part : one.placesOf[of[axis][cell]])
            if (!forEachPlace(cell, use, axis + 1, place + part * one.stride)) return false;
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
    // One more than the combinations kept, because every row goes through the table, even one at a
    // combination no cell needs. At most 131071 are kept, so `places` stays within MostPlaces.
    places = needed->size() + std::size_t{1};
    return true;
}

Result<> CellPass::run(CellGroup& group) {
    if (cube_.virtualCube) {
        std::vector<RowQuery> queries;
        for (std::size_t cell = 0; cell < group.cells(); ++cell) queries.push_back(group.query(cell));
        group.totals = TRY(cube_.virtualCube->cells.totals(queries, goesOn_));
        return {};
    }
    group.totals.assign(group.cells(), {});
    auto isKnown = addUpperTotals(group);
    if (!isKnown || *isKnown) return isKnown ? Result<>() : failed(isKnown);
    return run(group, 0, group.cells(), group.totals);
}

Result<bool> CellPass::addUpperTotals(CellGroup& group) {
    constexpr std::size_t MostSteps = 1 << 25;  // many cells are quicker to find by one pass over the rows
    if (stored_.isMasked() || group.cells() == 0) return false;
    UpperTotals& upper = cube_.state<UpperTotals>();
    auto totals = TRY(upper.totals(group.query(0)));
    // 1000 cells and 40000 upper cells make 40 million steps, more than the limit of some 33.5
    // million, so the rows are read. These checks precede the first merge, as a false must leave
    // the totals empty.
    if (!totals || group.cells() * upper.cells() > MostSteps || !upper.know(group.categories)) return false;
    for (std::size_t cell = 0; cell < group.cells(); ++cell)
        for (const std::uint32_t known : upper.cellsOf(group.query(cell).categories))
            group.totals[cell].merge((*totals)[known]);
    return true;
}

Result<> CellPass::oneByOne(const CellGroup& group, std::size_t first, std::size_t last, std::span<Total> totals) {
    for (std::size_t cell = first; cell < last; ++cell) {
        if (!goesOn_()) return fail(Error::Interrupted, Location::Query);
        auto total = TRY(stored_.total(group.query(cell)));
        totals[cell - first] = total;
    }
    return {};
}

Result<std::size_t> CellPass::selectSome(const Job& job, std::span<const StoredCells::Part> parts) {
    constexpr std::size_t AtOnce = 64;
    const std::size_t last = job.first + job.totals.size();
    std::size_t next = job.first;
    // The limit is asked for before each batch. Should it stay at 200, 150 cells are selected in
    // batches of 64, 64 and 22, while of 300 none is.
    while (next < last && last - next < TRY(stored_.cellsToSelect(job.axes, parts))) {
        const std::size_t some = std::min(AtOnce, last - next);
        TRY(oneByOne(job.group, next, next + some, job.totals.subspan(next - job.first, some)));
        next += some;
    }
    return next;
}

Result<> CellPass::run(const CellGroup& group, std::size_t first, std::size_t last, std::span<Total> totals) {
    // This ends the recursion, too: each call below hands on a smaller range, and an empty one
    // does nothing here.
    if (last - first < FewCells) return oneByOne(group, first, last, totals);
    Job job{.group = group, .first = first, .totals = totals, .common = {}, .axes = {}, .of = {}, .needed = {}};
    job.common = {group.column, group.fold, group.ownRows, group.partition, group.filedAt, {}};
    std::vector<std::uint32_t> categories(last - first);
    for (std::size_t dimension = 0; dimension < group.dimensions; ++dimension) {
        for (std::size_t cell = first; cell < last; ++cell)
            categories[cell - first] = group.categories[cell * group.dimensions + dimension];
        CellAxis axis;
        axis.dimension = dimension;
        axis.categories = categories;
        std::ranges::sort(axis.categories);
        axis.categories.erase(std::ranges::unique(axis.categories).begin(), axis.categories.end());
        if (axis.categories.size() == 1) {
            if (categories[0] != 0) job.common.categories.push_back(categories[0]);
            continue;
        }
        // Categories 9, 4, 9 leave {4, 9} on the axis and give 1, 0, 1 here; the binary search
        // needs them sorted.
        std::vector<std::uint32_t>& of = job.of.emplace_back();
        for (const std::uint32_t category : categories)
            of.push_back(static_cast<std::uint32_t>(std::ranges::lower_bound(axis.categories, category) -
                                                    axis.categories.begin()));
        job.axes.push_back(std::move(axis));
    }
    std::ranges::sort(job.common.categories);

    auto parts = TRY(stored_.partsOf(job.common));
    // The rest is set up afresh, since `of` counts from the old first cell and fewer cells may
    // differ in fewer dimensions.
    if (const std::size_t next = TRY(selectSome(job, parts)); next != first)
        return run(group, next, last, totals.subspan(next - first));
    for (const StoredCells::Part& part : parts) {
        if (!goesOn_()) return fail(Error::Interrupted, Location::Query);
        auto fits = TRY(addPiece(job, part));
        // This comes before `fits`, because addPiece() gives true after an interrupted pass, too,
        // though its sums are incomplete.
        if (job.stopped) return fail(Error::Interrupted, Location::Query);
        if (fits) continue;
        // Too much for one pass.
        std::ranges::fill(totals, Total());
        // Both halves go through all parts again, so what earlier parts had added is wiped first;
        // otherwise it would count twice. 40 cells become twice 20, which is below FewCells, so
        // they are selected one by one.
        const std::size_t middle = (first + last) / 2;
        TRY(run(group, first, middle, totals.first(middle - first)));
        return run(group, middle, last, totals.subspan(middle - first));
    }
    return {};
}

Result<bool> CellPass::layOut(Job& job, const Piece& piece) {
    job.places = 1;
    job.needed.reset();
    for (CellAxis& axis : job.axes) {
        const std::uint32_t dimension = cube_.dimensions[axis.dimension].id;
        ColumnCache& columns = stored_.columns();
        axis.owners = TRY(job.group.ownRows ? columns.owners(dimension, piece)
                                            : columns.owners(dimension, piece, axis.categories));
        if (TRY(stored_.haveOtherRows(axis.categories, *axis.owners, piece))) return false;
        axis.findPlaces(cube_.state<RollupGroups>(), job.group.ownRows);
        // Axes of 3, 5 and 4 places get the strides 1, 3 and 15, with 60 places in all. The
        // product is checked at each axis because places are numbered in 32 bits.
        axis.stride = job.places;
        job.places *= axis.places;
        if (job.places > std::numeric_limits<std::uint32_t>::max()) return false;
        // With the stride multiplied in once for each owner, a row's place is a mere sum.
        for (std::uint32_t& place : axis.placeOf) place *= static_cast<std::uint32_t>(axis.stride);
    }
    return job.places <= MostPlaces || job.keepNeededPlaces();
}

Result<bool> CellPass::addPiece(Job& job, const StoredCells::Part& part) {
    auto selection = TRY(stored_.select(job.common, part));
    // Which cell a denied row belongs to is only known when each is selected for itself.
    if (selection.mayDeny()) return false;
    auto values = TRY(stored_.columns().values(job.group.column, part.piece, selection.blocks()));
    if (values->isEmpty()) return true;
    auto fits = layOut(job, part.piece);
    if (!fits || !*fits) return fits;
    withSums(job.group.fold, values->isNarrow(), [&]<class Sums>() { addRowsOf<Sums>(job, selection, *values); });
    return true;
}

template <class Sums>
void CellPass::addRowsOf(Job& job, const Selection& selection, const MeasureColumns& values) {
    std::vector<PlaceSums<Sums>> all(workers());
    const auto addWith = [&](const auto& placeOf) {
        job.stopped = !passOverRows(
            selection, values, goesOn_,
            [&](const auto& stored, const RowSet& rows, std::size_t first, unsigned worker) {
                all[worker].begin(job.places);
                all[worker].add(stored, rows, [&placeOf, first](unsigned row) { return placeOf(first + row); });
            });
    };
    const auto sum = [](std::uint32_t place, std::size_t, std::uint32_t next) { return place + next; };
    withPlaces<std::uint32_t>(job.axes, sum, [&](const auto& placeOf) {
        // With `needed`, rows here and cells below both translate a combination through the table;
        // without it, both use its number directly.
        if (!job.needed) return addWith(placeOf);
        addWith([&needed = *job.needed, &placeOf](std::size_t row) { return needed[placeOf(row)]; });
    });

    std::vector<Total> places(job.places);
    for (const PlaceSums<Sums>& one : all)
        for (std::size_t place = 0; place < places.size(); ++place) one.addTo(places[place], place);
    // A place can belong to several cells, as a month's does to the month and its year, so rows
    // are added once and merged often. What earlier parts gave stays in the totals.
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
            // A category can recur in many queries, so its dimension is looked up once and
            // remembered.
            auto [known, isNew] = dimensions.try_emplace(category);
            if (isNew) {
                auto coordinate = TRY(coordinateOf(cube, category));
                known->second = coordinate.dimension;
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
        // One id for each dimension, zeros included, because cells() divides by that width. With 3
        // dimensions, cell 2 has entries 6 to 8.
        group->categories.insert(group->categories.end(), categories.begin(), categories.end());
    }
    CellPass pass(cube, stored, goesOn);
    for (CellGroup& group : groups) {
        TRY(pass.run(group));
        for (std::size_t cell = 0; cell < group.cells(); ++cell) stored.keep(group.query(cell), group.totals[cell]);
    }
    return {};
}

}  // namespace local
