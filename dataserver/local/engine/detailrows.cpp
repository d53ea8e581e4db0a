/*
 * Brings up single rows with what their columns hold, piece by piece. forEachPiece() groups the
 * columns of a query into streams that share one selection of rows, adds the owners for the
 * dimensions asked for, and hands the piece to the caller. For a virtual cube it does so member by
 * member, with queries translated for each and a joint that ties the member's time dimension to
 * the whole. DetailReader then walks a stream: enter() a block, read() a word of 64 rows, and take
 * each value() from it.
 */
#include "dataserver/local/engine/detailrows.h"

#include <algorithm>

#include "dataserver/local/context.h"
#include "dataserver/local/virtual/virtualcube.h"

namespace local {

void RowStream::select(unsigned block, RowSet& rows) const {
    bool denied = false;
    rows_.select(block, rows, denied);
    if (rows.empty()) return;
    // Collects the rows for which some column has a number or a state. It starts at zero, so a
    // stream without columns yields no rows.
    alignas(64) std::array<Word, BlockWords> filled{};
    for (const Column& column : columns_) {
        const MeasureColumns::Block values = column.values->block(block);
        for (unsigned word = rows.first; word < rows.last; ++word) {
            // A block that has numbers but no mask has one in every row.
            if (values.hasNumbers) filled[word] |= values.numbers ? values.numbers[word] : ~Word{0};
            // The planes lie one after another, each BlockWords long, and hold one bit of a row's
            // state. Any bit set means that there is a state, so they can simply be joined.
            for (unsigned plane = 0; values.states && plane < StatePlanes; ++plane)
                filled[word] |= values.states[plane * BlockWords + word];
        }
    }
    kernels().intersect(&rows.words[rows.first], &filled[rows.first], rows.last - rows.first);
    // Last, since the step before may have emptied words at either end.
    rows.trim();
}

namespace {

// Sorts a copy, so the caller's query keeps its order.
RowQuery rowsOf(const DetailQuery& query, const DetailColumn& column) {
    RowQuery rows;
    rows.column = column.stored.owner;
    rows.categories = query.categories;
    std::ranges::sort(rows.categories);
    return rows;
}

// Member by member, each with the queries as it understands them.
Result<> forEachPieceOfMembers(CubeConnection& cube, std::span<const DetailQuery> queries,
                               std::span<const std::uint32_t> dimensions,
                               const std::function<Result<>(const DetailPiece& piece)>& use) {
    struct Place {
        std::size_t query, column;
    };
    // Queries are flattened to one entry per column, with `places` and `rows` in step. Two queries
    // of 2 and 1 columns give (0, 0), (0, 1), (1, 0), so answer number 2 leads back to the first
    // column of the second query.
    std::vector<Place> places;
    std::vector<RowQuery> rows;
    for (std::size_t query = 0; query < queries.size(); ++query)
        for (std::size_t column = 0; column < queries[query].columns.size(); ++column) {
            places.push_back({query, column});
            rows.push_back(rowsOf(queries[query], queries[query].columns[column]));
        }
    Members& members = cube.virtualCube->members;
    return cube.virtualCube->cells.forEachMember(
        rows, [&](std::size_t number, CubeConnection& member, std::span<const MemberCells::Asked> asked) -> Result<> {
            // As long as the caller's list, so that query numbers stay valid. A query that this
            // member has no columns for stays empty and gets no stream.
            std::vector<DetailQuery> mine(queries.size());
            for (const MemberCells::Asked& one : asked) {
                if (!one.agrees) return fail(Error::MeasureColumnsWrong, Location::Query, one.rows.column);
                const auto [query, place] = places[one.query];
                DetailColumn column = queries[query].columns[place];
                column.stored.owner = one.rows.column;
                mine[query].categories = one.rows.categories;
                mine[query].columns.push_back(column);
            }
            DetailPiece::Joint joint;
            // The joint holds the position in `dimensions`, not the dimension itself. If time
            // wasn't asked for, it stays SIZE_MAX and matches none.
            for (std::size_t i = 0; i < dimensions.size(); ++i)
                if (members.isTime(dimensions[i]))
                    joint = {i, members[number].anchor, members[number].head, members.topOfTime(),
                             members[number].above};
            // The streams point at columns in `mine`, which ends with this call, so `use` must not
            // keep them.
            return forEachPiece(member, mine, dimensions, [&](const DetailPiece& piece) {
                DetailPiece joined = piece;
                joined.joint = joint;
                joined.member = number;
                return use(joined);
            });
        });
}

}  // namespace

Result<> forEachPiece(CubeConnection& cube, std::span<const DetailQuery> queries,
                      std::span<const std::uint32_t> dimensions,
                      const std::function<Result<>(const DetailPiece& piece)>& use) {
    if (cube.virtualCube) return forEachPieceOfMembers(cube, queries, dimensions, use);
    StoredCells& stored = cellsOf(cube).stored();
    // What each column needs of each piece. All columns have the same pieces.
    struct Wanted {
        std::size_t query;
        const DetailColumn* column;
        RowQuery rows;
        std::vector<StoredCells::Part> parts;
    };
    std::vector<Wanted> all;
    for (std::size_t query = 0; query < queries.size(); ++query)
        for (const DetailColumn& column : queries[query].columns) {
            Wanted wanted{query, &column, rowsOf(queries[query], column), {}};
            wanted.rows.partition = RowQuery::AllDetails;
            wanted.parts = TRY(stored.partsOf(wanted.rows));
            all.push_back(std::move(wanted));
        }
    for (std::size_t number = 0; !all.empty() && number < all.front().parts.size(); ++number) {
        // Position `number` means the same piece in the parts of every column.
        DetailPiece piece;
        piece.piece = all.front().parts[number].piece;
        for (const Wanted& wanted : all) {
            const StoredCells::Part& part = wanted.parts[number];
            // Values come first, so a column that is empty in this piece costs no selection.
            auto values = TRY(stored.columns().values(wanted.rows.column, part.piece));
            if (values->isEmpty()) continue;
            // Columns share a stream only if both query and copies agree, as the rows selected
            // depend on these.
            auto stream = std::ranges::find_if(
                piece.streams, [&](const RowStream& one) { return one.takes(wanted.query, part.copiesBelow); });
            if (stream == piece.streams.end()) {
                auto rows = TRY(stored.select(wanted.rows, part));
                stream = piece.streams.insert(stream, RowStream(wanted.query, part.copiesBelow, std::move(rows)));
            }
            stream->add({wanted.column, std::move(values)});
        }
        // An empty range that any block widens. In a piece of 10 blocks, rows in blocks 3 and 5
        // turn {10, 0} into {3, 6}. If `last` is still 0, no stream has rows and the piece is
        // skipped; otherwise owners are asked for in this range only.
        RowOwners::Blocks used{piece.piece.blocks(), 0};
        for (const RowStream& stream : piece.streams)
            for (const std::uint32_t block : stream.blocks())
                used = {std::min(used.first, block), std::max(used.last, block + 1)};
        if (used.last == 0) continue;
        for (const std::uint32_t dimension : dimensions) {
            auto owners = TRY(stored.columns().owners(dimension, piece.piece, used));
            piece.owners.push_back(std::move(owners));
        }
        TRY(use(piece));
    }
    return {};
}

// Needs enter() first, which sets the block.
void DetailReader::read(unsigned word) {
    for (std::size_t i = 0; i < values_.size(); ++i) {
        const MeasureColumns& columns = *stream_->columns()[i].values;
        Values& values = values_[i];
        const MeasureColumns::Block block = columns.block(block_);
        values.numbers = !block.hasNumbers ? 0 : block.numbers ? block.numbers[word] : ~Word{0};
        for (unsigned plane = 0; plane < StatePlanes; ++plane)
            values.states[plane] = block.states ? block.states[plane * BlockWords + word] : 0;
        // The numbers of an earlier word may remain in `all`, but value() doesn't look at them
        // while their bits are 0.
        if (values.numbers == 0) continue;
        if (!columns.isNarrow()) {
            valuesOf(block, word, values.all.data());
            continue;
        }
        // Narrow columns hold 32 bits a value, so they are read into a buffer of that width and
        // then widened.
        std::array<std::int32_t, WordRows> narrow;
        valuesOf(block, word, narrow.data());
        std::ranges::copy(narrow, values.all.begin());
    }
}

// A number goes before a state, and a stored 0 is reported as State::Zero. Needs the word to have
// been read.
StoredValue DetailReader::value(std::size_t column, unsigned bit) const {
    const Values& values = values_[column];
    if (values.numbers >> bit & 1)
        return {values.all[bit], values.all[bit] == 0 ? qmds::State::Zero : qmds::State::Number};
    // Puts the state together from one bit per plane, the lowest first: bits set in planes 0 and 1
    // make 3. No bits at all means an empty value.
    unsigned state = 0;
    for (unsigned plane = 0; plane < StatePlanes; ++plane)
        state |= static_cast<unsigned>(values.states[plane] >> bit & 1) << plane;
    return state == 0 ? StoredValue{} : StoredValue{0, static_cast<qmds::State>(state)};
}

}  // namespace local
