/*
 * Answers totals one at a time and keeps account of what they cost. A total that stored_ knows is
 * returned at once; for others, the blocks read are added up in rows. When that sum reaches a
 * share of a whole pass, the recent queries show which categories vary, these become the axes of a
 * crosstab, and its cells are worked out together and put into stored_. A failure on this side
 * road is dropped, and the total is then asked for as usual.
 */
#include "dataserver/local/engine/cellwalk.h"

#include <algorithm>

#include "dataserver/local/context.h"
#include "dataserver/local/engine/rollupgroups.h"

namespace local {
namespace {

// What a cell costs, in rows of a pass; for the pass, there is something beside its rows, too.
constexpr std::uint64_t RowsOfCell = 2000, RowsOfBlock = 15, RowsOfPass = 200'000;
constexpr std::uint64_t PartOfPass = 4;  // this part of its cost is spent before it is made
constexpr std::size_t FewestCells = 100, MostCells = 1 << 15;

}  // namespace

Result<Total> CellWalk::total(const RowQuery& query) {
    if (const Total* known = stored_.find(query)) {
        ++found_;
        return *known;
    }
    // With partitions of 1,000,000 rows, a pass is priced at 1,200,000 and tried once spent_
    // reaches 300,000. A cell that reads 100 blocks adds 3,500, so the 87th such cell sets it off;
    // with patience_ at 2, it takes twice as much.
    std::uint64_t rows = RowsOfPass;
    for (const PartitionEntry& partition : cube_.partitions) rows += partition.rows;
    // What can't be read for the cells around may be nothing to this one.
    if (spent_ * PartOfPass >= rows * patience_) (void)workOutAround(query);
    const std::uint64_t before = stored_.blocksRead();
    const auto total = stored_.total(query);
    const std::uint64_t read = stored_.blocksRead() - before;
    if (read == 0) return total;
    spent_ += RowsOfCell + read * RowsOfBlock;
    recent_[queries_++ % recent_.size()] = query;
    return total;
}

Result<> CellWalk::workOutAround(const RowQuery& query) {
    // The last pass was worth it when it has saved as much as it took.
    patience_ = found_ * RowsOfCell * PartOfPass >= spent_ ? 1 : patience_ * 2;
    // Reset before anything can fail or turn out unsuitable, so that the next attempt waits for
    // new costs in any case.
    spent_ = found_ = 0;
    auto cells = TRY(cellsAround(query));
    if (!cells) return {};
    std::size_t count = 1;
    for (const Crosstab::Axis& axis : cells->axes) count *= axis.categories.size();
    CrosstabPass::Portions found;
    const bool isDone = TRY(CrosstabPass(cube_, stored_, [] { return true; }).run(*cells, found));
    if (!isDone) return {};
    // Cells that the pass does not report keep a default Total and are kept as well, so they are
    // found later, too.
    std::vector<Total> totals(count);
    for (const auto& portion : found)
        for (const CrosstabPass::Cell& cell : portion) totals[cell.number] = cell.total;
    stored_.makeRoom(count);
    for (std::size_t cell = 0; cell < count; ++cell) {
        RowQuery one = cells->common;
        // The first axis runs fastest, as in the steps that cellsAround sets: with axes of 12 and
        // 5 categories, cell 29 is number 5 on the first (29 % 12) and 2 on the second (29 / 12).
        std::size_t left = cell;
        for (const Crosstab::Axis& axis : cells->axes) {
            one.categories.push_back(axis.categories[left % axis.categories.size()]);
            left /= axis.categories.size();
        }
        // Queries carry their categories in ascending order, and a kept one has to match the one
        // asked for.
        std::ranges::sort(one.categories);
        stored_.keep(std::move(one), totals[cell]);
    }
    return {};
}

Result<std::optional<Crosstab>> CellWalk::cellsAround(const RowQuery& query) {
    if (cube_.virtualCube || cube_.isUpdatable() || query.ownRows || query.filedAt != 0) return std::nullopt;
    const auto isAlike = [&](const RowQuery& other) {
        return other.column == query.column && other.fold == query.fold && other.partition == query.partition &&
               !other.ownRows && other.filedAt == 0 && other.categories.size() == query.categories.size();
    };
    Crosstab cells{.common = query, .firstCell = 0, .axes = {}};
    std::size_t count = 1;
    for (const std::uint32_t id : query.categories) {
        if (RollupGroups::isId(id)) return std::nullopt;
        // A category varies if a similar recent query did without it: after {10, 21, 30}, the
        // query {10, 20, 30} varies in 20 alone.
        const bool varies = std::ranges::any_of(recent_, [&](const RowQuery& other) {
            return isAlike(other) && !std::ranges::binary_search(other.categories, id);
        });
        if (!varies) continue;
        const auto category = TRY(cube_.categories.get(id));
        const std::size_t dimension = cube_.dimensions.indexOf(category.dimension);
        if (std::ranges::find(cells.axes, dimension, &Crosstab::Axis::dimension) != cells.axes.end())
            return std::nullopt;
        // Gets what the earlier axes leave of MostCells: after one of 100 categories, 327. A
        // larger layer comes back empty, and the category stays fixed.
        Ids beside = TRY(layerOf(category, MostCells / count));
        if (std::ranges::find(beside, id) == beside.end()) continue;
        std::erase(cells.common.categories, id);
        Crosstab::Axis axis{dimension, std::move(beside), {}};
        for (std::size_t i = 0; i < axis.categories.size(); ++i) axis.steps.push_back(i * count);
        count *= axis.categories.size();
        cells.axes.push_back(std::move(axis));
    }
    return count < FewestCells ? std::nullopt : std::optional(std::move(cells));
}

Result<CellWalk::Ids> CellWalk::layerOf(const CategoryRecord& category, std::size_t most) {
    std::size_t depth = 0;
    for (Ids above = TRY(cube_.links.parents(category, Link::Main)); !above.empty(); ++depth)
        above = TRY(cube_.links.parents(TRY(cube_.categories.get(above.front())), Link::Main));
    const DimensionEntry* dimension = cube_.dimensions.find(category.dimension);
    Ids layer{dimension ? dimension->root : 0};
    for (; depth > 0; --depth) {
        Ids next;
        for (const std::uint32_t id : layer) {
            const auto parent = TRY(cube_.categories.get(id));
            if (next.size() + parent.children > most) return Ids();
            const Ids children = TRY(cube_.links.children(parent, Link::Main));
            next.insert(next.end(), children.begin(), children.end());
        }
        layer = std::move(next);
    }
    // A category with several parents in the layer above was gathered once under each.
    std::ranges::sort(layer);
    layer.erase(std::ranges::unique(layer).begin(), layer.end());
    return layer;
}

}  // namespace local
