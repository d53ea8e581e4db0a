// Single rows as they came, for whoever takes rows away or shows them: where each one is filed, and what its columns
// hold. Totals have a quicker road, CellPass.
//
//     forEachPiece(cube, queries, dimensions, [&](const DetailPiece& piece) -> Result<> {
//         DetailReader reader(piece.streams[0]);
//         for (unsigned block = 0; block < piece.piece.blocks(); ++block) {
//             reader.enter(block);
//             forEachWord ... reader.rowsOf(word), reader.read(word), reader.value(column, bit)
//
// A row comes once for each query, even when partitions hold copies of it. Hidden rows don't come.
#pragma once

#include <array>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <utility>
#include <vector>

#include "dataserver/local/build/measureplan.h"
#include "dataserver/local/engine/cells.h"

namespace local {

struct DetailColumn {
    ValueColumn stored;
    std::size_t place = 0;  // the caller's own number for it
};
struct DetailQuery {
    std::vector<std::uint32_t> categories;  // rows must belong to all
    std::vector<DetailColumn> columns;
};

// The rows of a piece in which some columns of a query have something.
class RowStream {
  public:
    struct Column {
        const DetailColumn* column;
        std::shared_ptr<const MeasureColumns> values;
    };

    RowStream(std::size_t query, std::vector<std::uint32_t> copies, Selection rows)
        : query_(query), copies_(std::move(copies)), rows_(std::move(rows)) {}

    std::size_t query() const { return query_; }
    const std::vector<Column>& columns() const { return columns_; }
    bool takes(std::size_t query, const std::vector<std::uint32_t>& copies) const {
        return query_ == query && copies_ == copies;
    }
    void add(Column column) { columns_.push_back(std::move(column)); }

    // The blocks that may have rows.
    std::vector<std::uint16_t> blocks() const { return rows_.blocks(); }

    void select(unsigned block, RowSet& rows) const;

  private:
    std::size_t query_;
    std::vector<std::uint32_t> copies_;
    Selection rows_;
    std::vector<Column> columns_;
};

struct DetailPiece {
    Piece piece;
    std::vector<std::shared_ptr<const RowOwners>> owners;  // for each dimension that was named
    std::vector<RowStream> streams;
    std::size_t member = 0;  // of a virtual cube, where the rows lie

    // In a member of a virtual cube the time dimension goes on above the member's own top. What the member files above
    // its top counts there alone, and what lies beside it at the root.
    struct Joint {
        std::size_t dimension = SIZE_MAX;
        std::uint32_t top = 0, head = 0;       // one category, in the member and in the virtual cube
        std::uint32_t root = 0;                // of the virtual cube's time dimension
        std::span<const std::uint32_t> above;  // the head and what it counts into
    } joint;

    // The category of an owner, and all that have its rows.
    std::uint32_t category(std::size_t dimension, std::size_t owner) const {
        const std::uint32_t mine = owners[dimension]->category(owner);
        if (dimension != joint.dimension) return mine;
        if (mine == joint.top) return joint.head;
        if (mine == 0) return mine;  // outside of the tree
        return isBelowTop(owner) || std::ranges::binary_search(joint.above, mine) ? mine : joint.root;
    }
    std::vector<std::uint32_t> above(std::size_t dimension, std::size_t owner) const {
        const auto mine = owners[dimension]->above(owner);
        std::vector<std::uint32_t> all(mine.begin(), mine.end());
        if (dimension != joint.dimension) return all;
        if (isBelowTop(owner)) {
            if (category(dimension, owner) == joint.head) all.clear();
            all.insert(all.end(), joint.above.begin(), joint.above.end());
        } else {
            std::erase_if(all, [this](std::uint32_t id) { return !std::ranges::binary_search(joint.above, id); });
            if (std::ranges::find(all, joint.root) == all.end()) all.push_back(joint.root);
        }
        return all;
    }
    bool isBelowTop(std::size_t owner) const {
        const auto mine = owners[joint.dimension]->above(owner);
        return std::ranges::find(mine, joint.top) != mine.end();
    }
    std::size_t ownerOf(std::size_t dimension, unsigned block, unsigned word, unsigned bit) const {
        return owners[dimension]->owner(block * std::size_t{cubestore::BlockRows} + word * WordRows + bit);
    }
    // Those of all rows of a word.
    void ownersOf(std::size_t dimension, unsigned block, unsigned word,
                  std::array<std::uint32_t, WordRows>& all) const {
        owners[dimension]->read(block * std::size_t{cubestore::BlockRows} + word * WordRows, all);
    }
};

// Calls use() for each piece that has rows for a query.
Result<> forEachPiece(CubeConnection& cube, std::span<const DetailQuery> queries,
                      std::span<const std::uint32_t> dimensions,
                      const std::function<Result<>(const DetailPiece& piece)>& use);

// The values of a stream, 64 rows at a time.
class DetailReader {
  public:
    explicit DetailReader(const RowStream& stream) : stream_(&stream), values_(stream.columns().size()) {}

    const RowStream& stream() const { return *stream_; }
    void enter(unsigned block) {
        block_ = block;
        stream_->select(block, rows_);
    }
    Word rowsOf(unsigned word) const { return word >= rows_.first && word < rows_.last ? rows_.words[word] : 0; }

    void read(unsigned word);
    StoredValue value(std::size_t column, unsigned bit) const;

  private:
    struct Values {
        Word numbers = 0;
        std::array<Word, StatePlanes> states{};
        std::array<std::int64_t, WordRows> all{};
    };
    const RowStream* stream_;
    std::vector<Values> values_;
    unsigned block_ = 0;
    RowSet rows_;
};

// Calls use(word, bit) for each row of a block that some reader has, with that word read by all of them.
template <class Use>
Result<> forEachRow(std::span<DetailReader> readers, unsigned block, Use&& use) {
    for (DetailReader& reader : readers) reader.enter(block);
    for (unsigned word = 0; word < BlockWords; ++word) {
        Word any = 0;
        for (DetailReader& reader : readers)
            if (const Word some = reader.rowsOf(word)) {
                reader.read(word);
                any |= some;
            }
        for (; any != 0; any &= any - 1) TRY(use(word, static_cast<unsigned>(std::countr_zero(any))));
    }
    return {};
}

}  // namespace local
