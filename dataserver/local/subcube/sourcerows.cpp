/*
 * Finds out which source rows feed each stored column of a subcube, and hands them to a callback
 * piece by piece. lanesOf() groups the columns by the categories whose rows they take and by the
 * ratio that shareOf() works out for shared values. forEachPiece() then looks up the parts for
 * each column and gathers columns with the same lane and copies into one stream, whose select()
 * later narrows a block to rows that hold something. Streams point into the lanes, so these must
 * outlive the pieces and stay where they are.
 */
#include "dataserver/local/subcube/sourcerows.h"

#include <algorithm>

namespace local {
namespace {

// These are compared with the kind of an allocation as it is stored, so the numbers must not
// change.
enum AllocationKind : std::uint16_t { AlwaysMissing = 1, SameValue = 2, SharedValue = 3 };

// How large a measure's value at the subcube's top is, compared with that at `above` in one dimension.
Result<double> shareOf(CubeConnection& source, const SubcubePlan& plan, std::uint32_t measure, std::size_t dimension,
                       std::uint32_t above) {
    double values[2];
    // The first turn fills values[0] with the cell at the plan's roots, the second values[1] with
    // the same cell moved up to `above` in this one dimension. Dimensions with root 0 are left out
    // of the cell.
    for (const bool whole : {false, true}) {
        std::vector<std::uint32_t> cell{measure};
        for (std::size_t i = 0; i < plan.dimensions().size(); ++i)
            if (const std::uint32_t root = plan.dimensions()[i].root; root != 0)
                cell.push_back(whole && i == dimension ? above : root);
        auto value = cellsOf(source).value(cell);
        if (!value) return failed(value);
        const qmds::Number number = qmds::unpack(*value);
        values[whole] = number.present() ? number.toDouble() : 0;
    }
    // 20 at the root and 80 above give 0.25. A missing value counts as 0, and a total of 0 gives
    // the share 0 rather than a division by zero.
    return values[1] == 0 ? 0 : values[0] / values[1];
}

// The lane that a measure belongs to, without columns. Nothing: the measure is always missing in the subcube.
Result<std::optional<Lane>> laneOf(CubeConnection& source, const SubcubePlan& plan, const MeasureEntry& measure) {
    Lane lane;
    lane.ownRows = measure.rollup == static_cast<std::uint16_t>(qmds::RollupKind::None);
    auto record = source.categories.get(measure.id);
    if (!record) return failed(record);
    const bool allocated = source.main.storedAllocations > 0 && (record->linkFlags & LinkFlag::Allocated);
    for (std::size_t i = 0; i < plan.dimensions().size(); ++i) {
        const SubcubePlan::Dimension& dimension = plan.dimensions()[i];
        lane.from.push_back(lane.ownRows || dimension.isWhole ? 0 : dimension.root);
        // A measure that isn't rolled up keeps 0 for each dimension, whatever its allocations are.
        if (!allocated || lane.ownRows) continue;
        auto allocation = source.rights.allocation(measure.id, dimension.root);
        // No allocation at this root is an ordinary case and leaves the root in place; other
        // errors end the search.
        if (!allocation && !allocation.error().notFound()) return failed(allocation);
        if (!allocation || allocation->source == 0) continue;
        if (allocation->kind == AlwaysMissing) return std::nullopt;
        lane.from.back() = allocation->source;
        if (allocation->kind != SharedValue) continue;
        auto share = shareOf(source, plan, allocation->allocationMeasure, i, allocation->source);
        if (!share) return failed(share);
        // Shares in several dimensions multiply: 0.25 in one and 0.5 in another leave a ratio of
        // 0.125.
        lane.ratio *= *share;
    }
    return lane;
}

}  // namespace

Result<std::vector<Lane>> lanesOf(CubeConnection& source, const SubcubePlan& plan) {
    std::vector<Lane> lanes;
    // Numbers the subcube's columns across all lanes, in the order of the plan's measures.
    std::size_t target = 0;
    for (const SubcubePlan::Measure& kept : plan.measures()) {
        const MeasureEntry& measure = source.measures[kept.place];
        const auto& columns = cellsOf(source).dispatcher().columnsOf(kept.place);
        if (columns.empty()) continue;
        auto lane = laneOf(source, plan, measure);
        if (!lane) return failed(lane);
        if (!*lane) {
            // A measure that is always missing still takes up its column numbers, or those of the
            // measures behind it would shift.
            target += columns.size();
            continue;
        }
        // Columns play no part in the comparison, since they are what a lane collects. Ratios are
        // compared exactly: 0.25 and 0.5 of the same rows make two lanes.
        auto place = std::ranges::find_if(lanes, [&](const Lane& one) {
            return one.ownRows == (*lane)->ownRows && one.from == (*lane)->from && one.ratio == (*lane)->ratio;
        });
        // Insertion may move the vector's elements, so the iterator has to be taken anew from its
        // result.
        if (place == lanes.end()) place = lanes.insert(lanes.end(), std::move(**lane));
        for (const ValueColumn& column : columns) place->columns.push_back({column, target++});
    }
    return lanes;
}

void RowStream::select(unsigned block, RowSet& rows) const {
    bool denied = false;
    rows_.select(block, rows, denied);
    if (rows.empty()) return;
    // One bit for each row of the block, set as soon as one column has a number or a state there.
    alignas(64) std::array<Word, BlockWords> filled{};
    for (const Column& column : columns_) {
        const MeasureColumns::Block values = column.values->block(block);
        for (unsigned word = rows.first; word < rows.last; ++word) {
            // Numbers without a bitmap mean that each row has one, so the whole word is set.
            if (values.hasNumbers) filled[word] |= values.numbers ? values.numbers[word] : ~Word{0};
            // A row without a number still counts if it has a bit in one of the state planes.
            for (unsigned plane = 0; values.states && plane < StatePlanes; ++plane)
                filled[word] |= values.states[plane * BlockWords + word];
        }
    }
    // Only words from first to last can hold chosen rows. Some at the edges may be empty
    // afterwards, hence the trim.
    kernels().intersect(&rows.words[rows.first], &filled[rows.first], rows.last - rows.first);
    rows.trim();
}

Result<> forEachPiece(CubeConnection& source, const SubcubePlan& plan, const std::vector<Lane>& lanes,
                      const std::function<Result<>(const SourcePiece& piece)>& use) {
    StoredCells& stored = cellsOf(source).stored();
    // What each column needs of each piece. All columns have the same pieces.
    struct Wanted {
        const Lane* lane;
        const LaneColumn* column;
        RowQuery query;
        std::vector<StoredCells::Part> parts;
    };
    std::vector<Wanted> all;
    for (const Lane& lane : lanes)
        for (const LaneColumn& column : lane.columns) {
            Wanted wanted{&lane, &column, {}, {}};
            wanted.query.column = column.stored.owner;
            wanted.query.partition = RowQuery::AllDetails;
            std::ranges::copy_if(lane.from, std::back_inserter(wanted.query.categories),
                                 [](std::uint32_t category) { return category != 0; });
            auto parts = stored.partsOf(wanted.query);
            if (!parts) return failed(parts);
            wanted.parts = std::move(*parts);
            all.push_back(std::move(wanted));
        }
    // The first column sets the count for all, and the same number must mean the same piece in
    // each list of parts.
    for (std::size_t number = 0; !all.empty() && number < all.front().parts.size(); ++number) {
        SourcePiece piece;
        piece.piece = all.front().parts[number].piece;
        for (const Wanted& wanted : all) {
            const StoredCells::Part& part = wanted.parts[number];
            auto values = stored.columns().values(wanted.query.column, part.piece);
            if (!values) return failed(values);
            // An empty column opens no stream, so a piece in which all are empty is passed over
            // below.
            if ((*values)->isEmpty()) continue;
            auto stream = std::ranges::find_if(
                piece.streams, [&](const RowStream& one) { return one.takes(*wanted.lane, part.copiesBelow); });
            // The rows are selected once, for the first column that needs them; later ones with
            // the same lane and copies join its stream.
            if (stream == piece.streams.end()) {
                auto rows = stored.select(wanted.query, part);
                if (!rows) return failed(rows);
                stream = piece.streams.insert(stream, RowStream(*wanted.lane, part.copiesBelow, std::move(*rows)));
            }
            stream->add({wanted.column, std::move(*values)});
        }
        if (piece.streams.empty()) continue;
        // Owners are fetched only once it is clear that the piece has rows, and in the plan's
        // order, so that owners[i] belongs to dimension i.
        for (const SubcubePlan::Dimension& dimension : plan.dimensions()) {
            auto owners = stored.columns().owners(source.dimensions[dimension.place].id, piece.piece);
            if (!owners) return failed(owners);
            piece.owners.push_back(std::move(*owners));
        }
        LOCAL_TRY(use(piece));
    }
    return {};
}

}  // namespace local
