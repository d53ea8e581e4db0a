// The categories of a block's rows, in each dimension that the open source feeds.
//
// Threads look rows up side by side, each some pieces of the block. Rows with new texts then wait for settle(), which
// asks for them in the order of the source: making a category may change what later rows find. Of equal new rows in a
// piece only the first is asked for, as long as that is all the same.
#pragma once

#include <deque>

#include "builder/engine/build/dimensionfeed.h"
#include "platform/threads/workpool.h"

namespace engine {

class BuildCategories;

// Some rows of a block, which one thread works on.
struct RowPiece {
    std::size_t number = 0, first = 0, end = 0;
};

class RowPlaces {
  public:
    RowPlaces(Ref<Query> query, BuildCategories& categories, PassFindings& findings);

    bool hasDimensions() const { return !dimensions_.empty(); }

    void begin(std::size_t rows);
    std::size_t rows() const { return rows_; }
    std::size_t pieces() const { return open_.size(); }
    RowPiece piece(std::size_t number) const;
    // Calls work(piece, worker) for all pieces of the block, on all cores.
    template <class Work>
    void inPieces(const Work& work) const {
        platform::WorkPool::shared().run(pieces(),
                                         [&](std::size_t number, unsigned worker) { work(piece(number), worker); });
    }
    void lookUp(const RowPiece& piece, unsigned worker);
    // Fails with the session's error.
    Outcome settle();

    // By row; null for a dimension that the source doesn't feed.
    const CategoryNumber* of(const CategoryNumbers& categories) const;
    bool isDiscarded(std::size_t row) const { return discarded_[row]; }
    // The rows of a piece whose texts came for the first time, and discarded ones.
    const std::vector<std::uint32_t>& openRows(std::size_t piece) const { return open_[piece]; }

  private:
    struct Dimension {
        DimensionFeed feed;
        std::vector<CategoryNumber> places{};  // by row
        bool forgot = false;                   // answers for rows of this block
    };

    Outcome ask(std::size_t row, bool& inOrder);
    void settleRepeated(const RowPiece& piece, std::size_t end);

    PassFindings& findings_;
    std::deque<Dimension> dimensions_;
    std::size_t rows_ = 0;
    std::vector<std::vector<std::uint32_t>> open_;  // by piece: rows to ask for, and discarded ones
    std::vector<char> discarded_;                   // by row
};

}  // namespace engine
