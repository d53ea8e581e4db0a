/*
 * Orders rows by category, packs them into bitmap blocks and hands back one result for each block.
 * write runs the steps in turn: orderRows fills ranks_ and order_, mergeRows may shorten order_,
 * then the pool packs the blocks. Sorting rearranges only the row numbers in order_, while the
 * columns of the buffer stay in place. Each worker has its own BlockPacker and each block its own
 * output, so the tasks need no locks. In a BlockPacker, begin must come before categories and
 * values.
 */
#include "dataserver/local/build/blockwriter.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>
#include <memory>
#include <numeric>

#include "dataserver/local/records/storedrecords.h"
#include "platform/threads/workpool.h"

namespace local {
namespace {

using cubestore::BlockBytes;
using cubestore::BlockRows;

constexpr unsigned DigitBits = 11;
constexpr std::size_t Digits = 1u << DigitBits;
// Planes 0 to 62 take magnitudes up to 2^63 - 1; the word that transpose gives for bit 63 is not
// kept.
constexpr int ValuePlanes = 63;
constexpr int GroupsOf64 = BlockRows / 64;

struct KeyedRow {
    std::uint64_t key;
    std::uint32_t row;
};

// Stable sort by the low `bits` bits of the keys.
void sortByKey(std::vector<KeyedRow>& rows, std::vector<KeyedRow>& scratch, unsigned bits) {
    scratch.resize(rows.size());
    for (unsigned shift = 0; shift < bits; shift += DigitBits) {
        std::array<std::uint32_t, Digits> places{};
        for (const KeyedRow& row : rows) ++places[(row.key >> shift) % Digits];
        // When one digit has all rows, the pass would only copy them. Empty input ends here too,
        // as the counts are all 0.
        if (std::ranges::find(places, rows.size()) != places.end()) continue;  // all alike
        // Turns counts into first places: 2, 0, 3 become 0, 2, 2. Filling them in row order keeps
        // the sort stable, on which the passes for higher digits rest.
        std::exclusive_scan(places.begin(), places.end(), places.begin(), 0u);
        for (const KeyedRow& row : rows) scratch[places[(row.key >> shift) % Digits]++] = row;
        rows.swap(scratch);
    }
}

// The places of the given ids in ascending order.
std::vector<std::uint32_t> ranksOf(std::span<const std::uint32_t> ids) {
    // The ids 30, 10, 20 give byId 1, 2, 0 and from it the ranks 2, 0, 1.
    std::vector<std::uint32_t> byId(ids.size());
    std::iota(byId.begin(), byId.end(), 0u);
    std::ranges::sort(byId, {}, [&](std::uint32_t number) { return ids[number]; });
    std::vector<std::uint32_t> ranks(ids.size());
    for (std::uint32_t rank = 0; rank < byId.size(); ++rank) ranks[byId[rank]] = rank;
    return ranks;
}

// Each number must be below `most`, as it indexes seen; 4, 1, 4 counts as 2.
std::size_t differentOnes(std::span<const std::uint32_t> numbers, std::size_t most) {
    std::vector<bool> seen(most);
    std::size_t different = 0;
    for (const std::uint32_t number : numbers) {
        different += !seen[number];
        seen[number] = true;
    }
    return different;
}

// Row i becomes bit 63 - i of word k, where k is the place of the bit in the row's word.
void transpose(std::array<std::uint64_t, 64>& words) {
    // Reversed rows turn a transposition at one diagonal into one at the other.
    std::reverse(words.begin(), words.end());
    // Squares of 32 by 32 bits are exchanged first, then of 16 and so on down to 1, with the mask
    // narrowed to match. `at` visits the rows whose number lacks the step bit, for step 2 these
    // are 0, 1, 4, 5 and so on.
    std::uint64_t mask = 0x00000000FFFFFFFFull;
    for (unsigned step = 32; step != 0; step >>= 1, mask ^= mask << step) {
        for (unsigned at = 0; at < 64; at = (at + step + 1) & ~step) {
            const std::uint64_t swap = ((words[at] >> step) ^ words[at + step]) & mask;
            words[at] ^= swap << step;
            words[at + step] ^= swap;
        }
    }
}

// Packs one block. Each worker keeps its own, for the memory.
class BlockPacker {
  public:
    // A fresh head keeps the fields of the last block out of this one. firstPosition is the number
    // of rows that the block has already.
    void begin(PackedBlocks& out, std::uint16_t partition, std::uint16_t block, std::uint32_t firstPosition) {
        out_ = &out;
        head_ = {};
        head_.partition = partition;
        head_.block = block;
        first_ = firstPosition;
    }

    // The rows of each category. `order` names the block's rows in the buffer.
    void categories(std::span<const std::uint32_t> order, const std::vector<std::uint32_t>& numbers,
                    const std::vector<std::uint32_t>& ranks, std::span<const std::uint32_t> ids) {
        rows_.resize(order.size());
        for (std::size_t i = 0; i < order.size(); ++i)
            rows_[i] = {ranks[numbers[order[i]]], static_cast<std::uint32_t>(first_ + i)};
        // The dimension that leads the row order arrives sorted and skips this. The sort is
        // stable, so the positions within a category stay ascending.
        if (!std::ranges::is_sorted(rows_, {}, &KeyedRow::key))
            sortByKey(rows_, scratch_, static_cast<unsigned>(std::bit_width(ranks.size())));
        positions_.resize(order.size());
        std::ranges::transform(rows_, positions_.begin(), [](const KeyedRow& row) { return row.row; });
        for (std::size_t begin = 0; begin < rows_.size();) {
            std::size_t end = begin + 1;
            while (end < rows_.size() && rows_[end].key == rows_[begin].key) ++end;
            // Leads from the place in the block back to the row in the buffer: with first_ 100,
            // place 103 is order[3].
            const std::uint32_t row = order[rows_[begin].row - first_];
            add(ids[numbers[row]], Plane::Rows, packPositions({&positions_[begin], end - begin}, packed_));
            begin = end;
        }
    }

    // `isNew`: the rows that the block has already get missing values.
    void values(std::span<const std::uint32_t> order, const std::vector<std::int64_t>& numbers,
                const std::vector<qmds::State>& states, std::uint32_t owner, bool isNew) {
        std::uint64_t used = 0;  // planes with a set bit
        std::uint32_t status = 0;
        // The packer is reused, so these must be cleared. planes_ need not be, as only the groups
        // filled below are packed from it.
        present_.fill(0);
        negative_.fill(0);
        const std::size_t start = isNew ? 0 : first_;
        const std::size_t end = first_ + order.size();
        // With 100 rows present and 30 new ones, this visits groups 1 and 2, for places 100 to 127
        // and 128 to 129. A new column starts at group 0.
        for (std::size_t group = start / 64; group * 64 < end; ++group) {
            std::array<std::uint64_t, 64> words{};
            for (std::size_t at = std::max(group * 64, start); at < std::min(end, group * 64 + 64); ++at) {
                // Row 0 is a filler here: for places before first_ the state is Missing, and
                // neither numbers nor states is looked up.
                const std::uint32_t row = at < first_ ? 0 : order[at - first_];
                const qmds::State state = at < first_ ? qmds::State::Missing : states[row];
                const std::uint64_t bit = 1ull << (63 - at % 64);
                // A value that is no number puts the code of its state into the planes; its bit in
                // present_ stays clear and tells it from a number.
                auto magnitude = static_cast<std::uint64_t>(state);
                if (state == qmds::State::Number) {
                    const std::int64_t number = numbers[row];
                    magnitude = static_cast<std::uint64_t>(number < 0 ? -number : number);
                    present_[group] |= bit;
                    if (number < 0) negative_[group] |= bit;
                }
                status |= statusOf(state);
                words[at % 64] = magnitude;
                used |= magnitude;
            }
            transpose(words);
            for (int plane = 0; plane < ValuePlanes; ++plane) planes_[plane][group] = words[plane];
        }
        const std::size_t begin = start / 64;
        const std::size_t groups = (end + 63) / 64 - begin;
        if (std::ranges::any_of(negative_, [](std::uint64_t word) { return word != 0; }))
            status |= cubestore::NegativeExists;
        if (status & cubestore::ValueExists) add(owner, Plane::Rows, packWords(present_, 0, GroupsOf64));
        // The first plane tells of the others, so it is there even when it has no bits.
        const int planes = std::bit_width(used);
        for (int plane = 0; plane < std::max(planes, 1); ++plane) {
            // Magnitudes 4 and 1 give used 5: planes is 3, but only planes 0 and 2 are written, as
            // plane 1 has no bits.
            if (plane > 0 && !(used >> plane & 1)) continue;
            const PackedBits bits = packWords(planes_[plane], begin, groups);
            if (plane == 0) {
                // The number of planes travels in the head of the first plane alone, so it is
                // reset right after.
                head_.emptyBlocks = static_cast<std::uint8_t>(planes);
                add(owner, Plane::Values, bits, status);
                head_.emptyBlocks = 0;
            } else {
                add(owner, static_cast<std::uint8_t>(Plane::Values + plane), bits);
            }
        }
        if (status & cubestore::NegativeExists) add(owner, Plane::Sign, packWords(negative_, 0, GroupsOf64));
    }

  private:
    using Words = std::array<std::uint64_t, GroupsOf64>;

    static std::uint32_t statusOf(qmds::State state) {
        // The order of this table must follow the codes of qmds::State; codes past its end count
        // as errors.
        constexpr std::uint32_t Status[] = {cubestore::ZeroExists, cubestore::ValueExists, cubestore::MissingExists,
                                            cubestore::ZeroDivideExists};
        const auto code = static_cast<std::size_t>(state);
        return code < std::size(Status) ? Status[code] : cubestore::ErrorExists;
    }

    PackedBits packWords(const Words& words, std::size_t begin, std::size_t count) {
        alignas(8) std::uint8_t block[BlockBytes] = {};
        for (std::size_t at = begin; at < begin + count; ++at) {
            // On a little-endian machine the swap puts the top bit of the word, which is its first
            // row, into the first byte.
            const std::uint64_t bytes = __builtin_bswap64(words[at]);
            std::memcpy(block + at * 8, &bytes, 8);
        }
        return packBlock(block, packed_);
    }

    // Copies from packed_, which the next packing overwrites, so each result must be added before
    // another is made. Heads and bytes have to grow in the same order, as the lengths in the heads
    // divide the bytes.
    void add(std::uint32_t owner, std::uint8_t plane, const PackedBits& bits, std::uint32_t status = 0) {
        head_.owner = owner;
        head_.plane = plane;
        setBits(head_, bits, status);
        out_->heads.push_back(head_);
        out_->bytes.insert(out_->bytes.end(), packed_, packed_ + bits.length);
    }

    PackedBlocks* out_ = nullptr;
    cubestore::BitmapHead head_{};
    std::size_t first_ = 0;
    std::vector<KeyedRow> rows_, scratch_;
    std::vector<std::uint16_t> positions_;
    std::array<Words, ValuePlanes> planes_;
    Words present_, negative_;
    std::uint8_t packed_[BlockBytes];
};

}  // namespace

void BlockWriter::orderRows(const RowBuffer& buffer) {
    const std::size_t rows = buffer.rows();
    const std::size_t dimensions = buffer.dimensions();
    ranks_.resize(dimensions);
    std::vector<std::size_t> different(dimensions);
    std::vector<unsigned> bits(dimensions);
    platform::WorkPool::shared().run(dimensions, [&](std::size_t dimension, unsigned) {
        const auto ids = layout_.categories[dimension];
        ranks_[dimension] = ranksOf(ids);
        different[dimension] = differentOnes(buffer.categories(dimension), ids.size());
        // Ranks go up to size - 1: 1000 categories need 10 bits, a single one needs none.
        bits[dimension] = static_cast<unsigned>(std::bit_width(ids.size() - 1));
    });
    std::vector<std::size_t> byWeight(dimensions);
    std::iota(byWeight.begin(), byWeight.end(), 0u);
    std::ranges::stable_sort(byWeight, std::greater<>(), [&](std::size_t dimension) { return different[dimension]; });

    // From the least to the most important dimension, as many at a time as fit into a key.
    order_.resize(rows);
    std::iota(order_.begin(), order_.end(), 0u);
    // Each sort must keep the order of equal keys, or the earlier ones would be lost. With widths
    // of 10, 12 and 20 bits from the most to the least important and room for 32, the last two are
    // sorted first, then the first alone.
    for (std::size_t end = dimensions; end > 0;) {
        const std::size_t last = end;
        unsigned used = 0;
        while (end > 0 && used + bits[byWeight[end - 1]] <= platform::KeySort::mostBits(rows))
            used += bits[byWeight[--end]];
        sort_.sort(order_, used, [&](std::span<const std::uint32_t> places, std::uint64_t* keys) {
            std::fill_n(keys, places.size(), 0);
            for (std::size_t i = end; i < last; ++i) {
                const auto& numbers = buffer.categories(byWeight[i]);
                const auto& ranks = ranks_[byWeight[i]];
                // More important dimensions end in higher bits: ranks 5 and 1, the second 2 bits
                // wide, give 5 * 4 + 1 = 21.
                for (std::size_t row = 0; row < places.size(); ++row)
                    keys[row] = keys[row] << bits[byWeight[i]] | ranks[numbers[places[row]]];
            }
        });
    }
}

void BlockWriter::mergeRows(RowBuffer& buffer, const MergeValues& merge) {
    const auto alike = [&](std::uint32_t one, std::uint32_t other) {
        for (std::size_t dimension = 0; dimension < buffer.dimensions(); ++dimension)
            if (buffer.categories(dimension)[one] != buffer.categories(dimension)[other]) return false;
        return true;
    };
    // A refusal may come at a late column, so results wait here and the row changes only when all
    // columns agree.
    std::vector<StoredValue> merged(buffer.columns());
    std::size_t kept = 0;
    // Comparing neighbours is enough, since orderRows puts equal categories side by side. If the
    // order is 4, 7, 2 and 7 merges into 4, order_ ends as 4, 2.
    for (std::size_t at = 1; at < order_.size(); ++at) {
        const std::uint32_t row = order_[kept];
        const std::uint32_t other = order_[at];
        bool one = alike(row, other);
        for (std::size_t column = 0; one && column < merged.size(); ++column) {
            merged[column] = buffer.value(column, row);
            one = merge(column, merged[column], buffer.value(column, other));
        }
        if (!one) {
            order_[++kept] = other;
            continue;
        }
        for (std::size_t column = 0; column < merged.size(); ++column) buffer.setValue(column, row, merged[column]);
    }
    // Without rows, kept + 1 would add a row that does not exist.
    if (!order_.empty()) order_.resize(kept + 1);
}

std::vector<PackedBlocks> BlockWriter::write(RowBuffer& buffer, std::uint16_t partition, std::uint32_t before, bool all,
                                             const MergeValues& merge) {
    orderRows(buffer);
    if (merge) mergeRows(buffer, merge);
    const std::size_t firstBlock = before / BlockRows;
    const std::size_t skipped = before % BlockRows;  // rows that the first block has already
    const std::size_t whole = (skipped + order_.size()) / BlockRows * BlockRows;
    // With a quarter block present and two blocks of new rows, whole is two blocks, so one and
    // three quarters are written. The minimum keeps the difference from wrapping when even the
    // first block is not filled; then nothing is written.
    written_ = all ? order_.size() : whole - std::min(whole, skipped);
    const std::size_t blocks = written_ == 0 ? 0 : (skipped + written_ + BlockRows - 1) / BlockRows;
    std::vector<PackedBlocks> packed(blocks);
    auto& pool = platform::WorkPool::shared();
    std::vector<std::unique_ptr<BlockPacker>> packers(pool.threads());
    pool.run(blocks, [&](std::size_t block, unsigned worker) {
        if (!packers[worker]) packers[worker] = std::make_unique<BlockPacker>();
        BlockPacker& packer = *packers[worker];
        // The first block takes fewer new rows by `skipped`, so the later ones begin that much
        // earlier in order_.
        const std::size_t begin = block == 0 ? 0 : block * BlockRows - skipped;
        const std::size_t end = std::min(written_, (block + 1) * BlockRows - skipped);
        const std::span<const std::uint32_t> order(order_.data() + begin, end - begin);
        packer.begin(packed[block], partition, static_cast<std::uint16_t>(firstBlock + block),
                     static_cast<std::uint32_t>(block == 0 ? skipped : 0));
        for (std::size_t dimension = 0; dimension < buffer.dimensions(); ++dimension)
            packer.categories(order, buffer.categories(dimension), ranks_[dimension], layout_.categories[dimension]);
        for (std::size_t column = 0; column < buffer.columns(); ++column)
            packer.values(order, buffer.numbers(column), buffer.states(column), layout_.columns[column],
                          !layout_.isNew.empty() && layout_.isNew[column]);
    });
    // Must wait until the pool is done, as the packers read the buffer. Rows merged into others
    // are no longer in order_, so they are not among those kept.
    buffer.keep(std::span(order_).subspan(written_));
    return packed;
}

}  // namespace local
