/*
 * Sorts the stored columns of a subcube's measures by the source rows they are read from, and then
 * walks those rows. lanesOf() asks laneOf() which categories bound a measure's rows, joins
 * measures with equal answers and fills one query for each distinct lane. forEachPiece() passes
 * these queries on together with the ids of the plan's dimensions, so both must be given the same
 * plan.
 */
#include "dataserver/local/subcube/lanes.h"

#include <algorithm>
#include <iterator>
#include <optional>

namespace local {
namespace {

// The lane that a measure belongs to, without columns. Nothing: the measure is always missing in the subcube.
Result<std::optional<Lane>> laneOf(CubeConnection& source, const SubcubePlan& plan, const SubcubePlan::Measure& kept) {
    Lane lane;
    const MeasureEntry& measure = source.measures[kept.place];
    lane.ownRows = measure.rollup == static_cast<std::uint16_t>(qmds::RollupKind::None);
    auto record = TRY(source.categories.get(measure.id));
    const bool allocated = source.main.storedAllocations > 0 && (record.linkFlags & LinkFlag::Allocated);
    for (std::size_t i = 0; i < plan.dimensions().size(); ++i) {
        const SubcubePlan::Dimension& dimension = plan.dimensions()[i];
        lane.from.push_back(lane.ownRows || dimension.isWhole ? 0 : dimension.root);
        // A copy names its categories itself: they replace the root, and the next line keeps
        // allocations from replacing them in turn.
        if (kept.copy != 0 && kept.from[i] != 0) lane.from.back() = kept.from[i];
        if (!allocated || kept.copy != 0) continue;
        auto allocation = TRY(ifPresent(source.rights.allocation(measure.id, dimension.root)));
        if (!allocation || allocation->source == 0) continue;
        if (allocation->kind == AlwaysMissing) return std::nullopt;
        lane.from.back() = allocation->source;
    }
    return lane;
}

}  // namespace

Result<Lanes> lanesOf(CubeConnection& source, const SubcubePlan& plan) {
    Lanes all;
    for (const SubcubePlan::Measure& kept : plan.measures()) {
        if (!kept.calculation.empty()) continue;
        const auto columns = cellsOf(source).measures().columnsOf(kept.place);
        const std::size_t first = all.columns;
        // Counted before a lane can turn out to be missing, so that later columns keep their
        // numbers: if a missing measure has columns 0 and 1, the next one still starts at 2.
        all.columns += columns.size();
        if (columns.empty()) continue;
        auto lane = TRY(laneOf(source, plan, kept));
        if (!lane) continue;
        // A lane and its query share one index, so both lists must grow together.
        const auto number = static_cast<std::size_t>(std::ranges::find(all.lanes, *lane) - all.lanes.begin());
        if (number == all.lanes.size()) {
            DetailQuery& query = all.queries.emplace_back();
            // 0 stands for no restriction and has no place in a query: from {0, 7} gives the
            // categories {7}.
            std::ranges::copy_if(lane->from, std::back_inserter(query.categories),
                                 [](std::uint32_t category) { return category != 0; });
            all.lanes.push_back(std::move(*lane));
        }
        for (std::size_t i = 0; i < columns.size(); ++i) all.queries[number].columns.push_back({columns[i], first + i});
    }
    return all;
}

Result<> forEachPiece(CubeConnection& source, const SubcubePlan& plan, const Lanes& lanes,
                      const std::function<Result<>(const DetailPiece& piece)>& use) {
    std::vector<std::uint32_t> dimensions;
    for (const SubcubePlan::Dimension& one : plan.dimensions()) dimensions.push_back(source.dimensions[one.place].id);
    return forEachPiece(source, lanes.queries, dimensions, use);
}

}  // namespace local
