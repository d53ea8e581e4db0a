// Turns rows into the packed bitmap blocks that a cube keeps: for each category the rows that are filed at it, for each
// value column the rows with a number, the bits of the magnitudes, and the sign.
//
// Rows are ordered before they get their places, by the categories of the dimension with the most different ones
// first: their bitmaps shrink to runs, and most lie in few blocks. The work is done on all cores and finished when
// the call returns.
#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <vector>

#include "dataserver/cubestore/bitmaphead.h"
#include "dataserver/local/build/rowbuffer.h"
#include "dataserver/local/records/bitmaps.h"
#include "platform/threads/keysort.h"

namespace local {

// Blocks of many bitmaps, their packed bytes one after the other.
struct PackedBlocks {
    std::vector<cubestore::BitmapHead> heads;
    std::vector<std::uint8_t> bytes;  // packedLength of each head in turn
};

// What the numbers in a RowBuffer stand for.
struct RowLayout {
    std::vector<std::span<const std::uint32_t>> categories;  // for each dimension: ids of its numbered categories
    std::vector<std::uint32_t> columns;                      // owner of each value column
    std::vector<bool> isNew =
        {};  // columns without values for the rows before, which get missing ones in a common block
};

// Makes one value of those of two rows that are filed at the same categories. False: they must stay apart.
using MergeValues = std::function<bool(std::size_t column, StoredValue& into, StoredValue other)>;

class BlockWriter {
  public:
    explicit BlockWriter(RowLayout layout) : layout_(std::move(layout)) {}
    void setLayout(RowLayout layout) { layout_ = std::move(layout); }

    // Takes rows out of the buffer, orders and packs them: all, or as many as make whole blocks. They follow the
    // `before` rows that the partition has; of a block that has rows already only the new bits come out. With `merge`,
    // rows with equal categories become one. Gives one entry for each block.
    std::vector<PackedBlocks> write(RowBuffer& buffer, std::uint16_t partition, std::uint32_t before, bool all,
                                    const MergeValues& merge = {});
    // Rows that the last call wrote.
    std::size_t written() const { return written_; }

  private:
    void orderRows(const RowBuffer& buffer);
    void mergeRows(RowBuffer& buffer, const MergeValues& merge);

    RowLayout layout_;
    std::vector<std::vector<std::uint32_t>> ranks_;  // for each dimension: place of each numbered category by id
    std::vector<std::uint32_t> order_;               // rows of the buffer in the order of their places
    platform::KeySort sort_;
    std::size_t written_ = 0;
};

}  // namespace local
