/*
 * Turns stored bitmaps into the engine's order of bits and does set arithmetic on them, block by
 * block. A RowSet is the working set: it is filled from a block, then cut or extended by other
 * sets or columns, and its bounds keep the kernels off words that hold nothing valid.
 * Column::append packs such a set into a compact form, and intersect, subtract and unite apply
 * that form directly to another set. Measure values come in sections whose heads tell which parts
 * exist; block() turns a head into pointers.
 */
#include "dataserver/local/engine/column.h"

#include <algorithm>
#include <bit>
#include <cassert>
#include <cstring>

namespace local {
namespace {

using cubestore::BlockRows;

// As many rows of a block as are worth naming one by one.
constexpr unsigned LongestList = 64;

// Swaps neighbouring bits, then pairs, then halves of each byte, while the bytes stay in place:
// 0x80 becomes 0x40, 0x10 and at last 0x01. So the highest bit of a stored byte ends up as its
// lowest.
Word reverseBytewise(Word word) {
    word = (word >> 1 & 0x5555555555555555) | (word & 0x5555555555555555) << 1;
    word = (word >> 2 & 0x3333333333333333) | (word & 0x3333333333333333) << 2;
    return (word >> 4 & 0x0f0f0f0f0f0f0f0f) | (word & 0x0f0f0f0f0f0f0f0f) << 4;
}

// Makes the words from `first` to before `last` part of the set, empty as far as they are new.
void widen(RowSet& rows, unsigned first, unsigned last) {
    // The words of an empty set are leftovers. Collapsing its bounds at `first` makes the code
    // below clear the whole new stretch; otherwise old bits would show up in it.
    if (rows.empty()) {
        rows.first = rows.last = first;
    }
    // A gap between the old and the new stretch is cleared, too: a set of word 5 alone, widened to
    // words 1 and 2, gets zeros in 1 to 4.
    if (first < rows.first) {
        std::fill(&rows.words[first], &rows.words[rows.first], 0);
        rows.first = first;
    }
    if (last > rows.last) {
        std::fill(&rows.words[rows.last], rows.words.data() + last, 0);
        rows.last = last;
    }
}

// Without an overlap, first ends up at or behind last, which counts as empty; callers check for
// that or call trim(), which then resets both.
void narrow(RowSet& rows, unsigned first, unsigned last) {
    rows.first = std::max(rows.first, first);
    rows.last = std::min(rows.last, last);
}

}  // namespace

void RowSet::fill(unsigned rows) {
    first = 0;
    last = (rows + WordRows - 1) / WordRows;
    std::fill_n(words.begin(), last, ~Word{0});
    // The last word must not name rows beyond the end, or count() would include them: 130 rows
    // take three words, the third of which is 3.
    if (rows % WordRows != 0) words[last - 1] = (Word{1} << rows % WordRows) - 1;
}

void RowSet::trim() {
    while (first < last && words[first] == 0) ++first;
    while (first < last && words[last - 1] == 0) --last;
    if (first >= last) clear();
}

void RowSet::intersect(const RowSet& other) {
    narrow(*this, other.first, other.last);
    if (!empty()) kernels().intersect(&words[first], &other.words[first], last - first);
    trim();
}

void RowSet::subtract(const RowSet& other) {
    const unsigned from = std::max(first, other.first);
    const unsigned to = std::min(last, other.last);
    if (from < to) kernels().subtract(&words[from], &other.words[from], to - from);
    trim();
}

void RowSet::unite(const RowSet& other) {
    if (other.empty()) return;
    widen(*this, other.first, other.last);
    kernels().unite(&words[other.first], &other.words[other.first], other.last - other.first);
}

void readBits(const BitmapBlock& block, RowSet& rows) {
    if (block.isEmpty()) return rows.clear();
    // lastByte belongs to the block, last does not belong to the set: bytes 10 to 17 give first =
    // 1 and last = 3.
    rows.first = static_cast<unsigned>(block.head.firstByte) / 8;
    rows.last = static_cast<unsigned>(block.head.lastByte) / 8 + 1;
    for (unsigned word = rows.first; word < rows.last; ++word) {
        Word bits;
        std::memcpy(&bits, block.bits + word * 8, 8);
        rows.words[word] = reverseBytewise(bits);
    }
    rows.trim();
}

bool readWhole(const PackedBlock& packed, Word* words) {
    // The size is checked along with the flag, as the loop reads a full block. On false, the words
    // are left untouched.
    if (!(packed.head.status & cubestore::Unpacked) || packed.packed.size() != BlockWords * sizeof(Word)) return false;
    for (unsigned word = 0; word < BlockWords; ++word) {
        Word bits;
        std::memcpy(&bits, packed.packed.data() + word * sizeof bits, sizeof bits);
        words[word] = reverseBytewise(bits);
    }
    return true;
}

Column::Column(std::uint32_t rows) : rows_(rows), blocks_(Bitmaps::blocksOf(rows)) {}

unsigned Column::rowsOf(unsigned block) const {
    return std::min<std::uint32_t>(BlockRows, rows_ - block * std::uint32_t{BlockRows});
}

void Column::append(unsigned block, const RowSet& rows) {
    const unsigned count = rows.count();
    if (count == 0 || block >= blocks_.size()) return;
    Block& head = blocks_[block];
    assert(head.form == Form::Empty);
    filled_[block / WordRows] |= Word{1} << block % WordRows;
    // A list pays if its 2 bytes a row are less than 8 bytes for each word of the stretch: over 6
    // words, 20 rows become a list (40 < 48), 24 rows do not. LongestList also bounds the buffer
    // in intersect().
    const unsigned length = rows.last - rows.first;
    if (count == rowsOf(block)) {
        head.form = Form::Full;
    } else if (count <= LongestList && count * sizeof(std::uint16_t) < length * sizeof(Word)) {
        head = {Form::List, 0, static_cast<std::uint8_t>(count), static_cast<std::uint32_t>(lists_.size())};
        // Taking the lowest bit first gives ascending rows. intersect() and unite() rely on that
        // when they take the bounds from a list's ends.
        for (unsigned word = rows.first; word < rows.last; ++word)
            for (Word left = rows.words[word]; left != 0; left &= left - 1)
                lists_.push_back(
                    static_cast<std::uint16_t>(word * WordRows + static_cast<unsigned>(std::countr_zero(left))));
    } else {
        head = {Form::Words, static_cast<std::uint8_t>(rows.first), static_cast<std::uint8_t>(length),
                static_cast<std::uint32_t>(words_.size())};
        words_.insert(words_.end(), &rows.words[rows.first], rows.words.data() + rows.last);
    }
}

void Column::load(unsigned block, RowSet& rows) const {
    // What the caller left in the set must go, as unite() adds to it.
    rows.clear();
    if (blocks_[block].form == Form::Full)
        rows.fill(rowsOf(block));
    else
        unite(block, rows);
}

void Column::intersect(unsigned block, RowSet& rows) const {
    const Block& head = blocks_[block];
    switch (head.form) {
        case Form::Full:
            return;
        case Form::Empty:
            return rows.clear();
        case Form::Words:
            narrow(rows, head.first, head.first + head.length);
            // words_ holds just the stretch from head.first on. With first = 3, offset = 100 and
            // rows from word 5, the kernel starts at words_[102].
            if (!rows.empty())
                kernels().intersect(&rows.words[rows.first], &words_[head.offset + rows.first - head.first],
                                    rows.last - rows.first);
            return rows.trim();
        case Form::List: {
            // The survivors are noted before the set is cleared, then entered into fresh words.
            // The work thus depends on the length of the list, not on the stretch that the set
            // covered.
            std::array<std::uint16_t, LongestList> kept;
            unsigned count = 0;
            for (unsigned i = 0; i < head.length; ++i)
                if (const std::uint16_t row = lists_[head.offset + i]; rows.test(row)) kept[count++] = row;
            rows.clear();
            if (count == 0) return;
            widen(rows, kept[0] / WordRows, kept[count - 1] / WordRows + 1);
            for (unsigned i = 0; i < count; ++i) rows.words[kept[i] / WordRows] |= Word{1} << kept[i] % WordRows;
        }
    }
}

void Column::subtract(unsigned block, RowSet& rows) const {
    const Block& head = blocks_[block];
    switch (head.form) {
        case Form::Empty:
            return;
        case Form::Full:
            return rows.clear();
        case Form::Words: {
            const unsigned from = std::max<unsigned>(rows.first, head.first);
            const unsigned to = std::min<unsigned>(rows.last, head.first + head.length);
            if (from < to) kernels().subtract(&rows.words[from], &words_[head.offset + from - head.first], to - from);
            break;
        }
        case Form::List:
            for (unsigned i = 0; i < head.length; ++i)
                if (const std::uint16_t row = lists_[head.offset + i]; rows.test(row))
                    rows.words[row / WordRows] &= ~(Word{1} << row % WordRows);
    }
    rows.trim();
}

void Column::unite(unsigned block, RowSet& rows) const {
    const Block& head = blocks_[block];
    switch (head.form) {
        case Form::Empty:
            return;
        case Form::Full:
            return rows.fill(rowsOf(block));
        case Form::Words:
            // New words must be zero before the kernel ORs into them.
            widen(rows, head.first, head.first + head.length);
            return kernels().unite(&rows.words[head.first], &words_[head.offset], head.length);
        case Form::List: {
            const std::uint16_t* list = &lists_[head.offset];
            widen(rows, list[0] / WordRows, list[head.length - 1] / WordRows + 1);
            for (unsigned i = 0; i < head.length; ++i) rows.words[list[i] / WordRows] |= Word{1} << list[i] % WordRows;
        }
    }
}

std::size_t Column::bytes() const {
    // Capacity rather than size, since spare room takes memory as well.
    return sizeof *this + blocks_.size() * sizeof(Block) + lists_.capacity() * sizeof(std::uint16_t) +
           words_.capacity() * sizeof(Word);
}

// A plane is stored just for the bits set in `used`: 0b1011 means three planes.
unsigned MeasureColumns::Head::planes() const {
    return static_cast<unsigned>(std::popcount(used));
}

void MeasureColumns::add(std::uint32_t number, Section section) {
    for (const Head& head : section.heads) {
        // Stays true as long as no block has a number or a failed row; a measure with nothing but
        // failures isn't empty.
        isEmpty_ &= !head.hasNumbers && !head.states;
        used_ |= head.used;
    }
    bytes_ += section.heads.size() * sizeof(Head) + section.words.size() * sizeof(Word);
    sections_[number] = std::move(section);
}

MeasureColumns::Block MeasureColumns::block(unsigned number) const {
    const Section& section = sections_[number / SectionBlocks];
    const Head& head = section.heads[number % SectionBlocks];
    Block block;
    block.hasNumbers = head.hasNumbers;
    block.planes = {section.words.data() + head.offset, head.used};
    // Parts that are absent take no room, so each position depends on those before it. With three
    // planes, no `numbers` and a `negative`, the latter starts 3 * BlockWords behind the offset.
    // The order of the calls to take() is therefore the layout itself, and the pointers stay tied
    // to the section's memory.
    const Word* next = block.planes.words + std::size_t{head.planes()} * BlockWords;
    const auto take = [&next](bool there, unsigned planes) {
        const Word* words = there ? next : nullptr;
        if (there) next += std::size_t{planes} * BlockWords;
        return words;
    };
    block.numbers = take(head.someNumbers, 1);
    block.negative = take(head.negative, 1);
    block.states = take(head.states, StatePlanes);
    return block;
}

}  // namespace local
