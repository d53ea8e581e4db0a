// Bitmaps as the engine works on them: unpacked once, held in pieces of 512 blocks, each piece in one stretch of
// memory.
//
// RowSet is some rows of one block. Column says which rows of a partition belong to a category; MeasureColumns holds
// the values of a measure, plane by plane. Any number of threads may read them. Columns never change; values of further
// blocks are added by whoever asks the cache for them, between passes over the rows.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "dataserver/local/engine/kernels.h"
#include "dataserver/local/records/bitmaps.h"
#include "dataserver/util/value.h"
#include "platform/largearray.h"

namespace local {

inline constexpr std::uint32_t PieceBlocks = 512;
inline constexpr unsigned StatePlanes = 4;  // a state is a number of four bits

// Rows of one block. Words outside of [first, last) are not looked at.
struct RowSet {
    alignas(64) std::array<Word, BlockWords> words;
    unsigned first = 0;
    unsigned last = 0;

    bool empty() const { return first >= last; }
    void clear() { first = last = 0; }
    // The first `rows` rows.
    void fill(unsigned rows);
    bool test(unsigned row) const {
        const unsigned word = row / WordRows;
        return word >= first && word < last && (words[word] >> row % WordRows & 1) != 0;
    }
    unsigned count() const { return empty() ? 0 : kernels().count(&words[first], last - first); }

    void intersect(const RowSet& other);
    void subtract(const RowSet& other);
    void unite(const RowSet& other);

    // Drops empty words at both ends.
    void trim();
};

// The rows of a stored block, in the engine's order of bits.
void readBits(const BitmapBlock& block, RowSet& rows);
// The same for all words of a block that is stored as it is. False: it isn't.
bool readWhole(const PackedBlock& packed, Word* words);

// The rows of one category in a piece of a partition.
class Column {
  public:
    // `rows` is how many rows the piece has.
    explicit Column(std::uint32_t rows);

    // Each block once; those left out are empty.
    void append(unsigned block, const RowSet& rows);

    std::uint32_t blocks() const { return static_cast<std::uint32_t>(blocks_.size()); }
    unsigned rowsOf(unsigned block) const;
    bool isEmpty(unsigned block) const { return blocks_[block].form == Form::Empty; }
    // The blocks that have rows, one bit each.
    using BlockSet = std::array<Word, PieceBlocks / WordRows>;
    const BlockSet& filled() const { return filled_; }

    void load(unsigned block, RowSet& rows) const;
    void intersect(unsigned block, RowSet& rows) const;  // rows &= this
    void subtract(unsigned block, RowSet& rows) const;   // rows &= ~this
    void unite(unsigned block, RowSet& rows) const;      // rows |= this

    std::size_t bytes() const;

  private:
    enum class Form : std::uint8_t { Empty, Full, List, Words };
    struct Block {
        Form form = Form::Empty;
        std::uint8_t first = 0;   // Words: from this word on
        std::uint8_t length = 0;  // Words, or rows of a List
        std::uint32_t offset = 0;
    };

    std::uint32_t rows_;
    BlockSet filled_{};
    std::vector<Block> blocks_;
    std::vector<std::uint16_t> lists_;
    std::vector<Word> words_;
};

// The values of one measure in a piece of a partition, in sections that are read when they are needed first.
class MeasureColumns {
  public:
    static constexpr std::uint32_t SectionBlocks = 32;

    struct Block {
        Planes planes;                   // magnitudes; 0 in rows without a number
        const Word* numbers = nullptr;   // rows with a number, 0 included; null: all or none
        const Word* negative = nullptr;  // null: none
        const Word* states = nullptr;    // four planes with the states of rows that failed; null: none
        bool hasNumbers = false;
    };

    // Values of more planes than this don't fit in 32 bits.
    static constexpr unsigned NarrowPlanes = 31;

    explicit MeasureColumns(std::uint32_t blocks)
        : blocks_(blocks), sections_((blocks + SectionBlocks - 1) / SectionBlocks) {}

    // Of a section that was read.
    Block block(unsigned number) const;
    std::uint32_t blocks() const { return blocks_; }
    // These two are about what was read.
    bool isNarrow() const { return used_ >> NarrowPlanes == 0; }
    bool isEmpty() const { return isEmpty_; }

    std::size_t bytes() const { return bytes_; }

  private:
    friend class MeasureReader;
    struct Head {
        std::uint64_t used = 0;
        std::uint32_t offset = 0;  // of the first plane; what else there is lies behind the planes, in this order
        bool hasNumbers = false, someNumbers = false, negative = false, states = false;
        unsigned planes() const;
    };
    struct Section {
        std::vector<Head> heads;  // empty: not read yet
        platform::LargeArray<Word> words;
    };

    void add(std::uint32_t number, Section section);

    std::uint32_t blocks_;
    std::vector<Section> sections_;
    std::uint64_t used_ = 0;  // by any block
    bool isEmpty_ = true;
    std::size_t bytes_ = 0;
};

// The values of the 64 rows of one word. 32 bits are enough for up to NarrowPlanes.
inline void valuesOf(const MeasureColumns::Block& block, unsigned word, std::int32_t* values) {
    kernels().rebuild(block.planes, word, block.negative ? block.negative[word] : 0, values);
}
inline void valuesOf(const MeasureColumns::Block& block, unsigned word, std::int64_t* values) {
    rebuild(block.planes, word, block.negative ? block.negative[word] : 0, values);
}

}  // namespace local
