#include "dataserver/local/engine/columnreader.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <optional>
#include <vector>

#include "dataserver/local/context.h"
#include "dataserver/local/engine/blockruns.h"

namespace local {
namespace {

constexpr unsigned MostPlanes = Plane::Sign - Plane::Values;

// The block of a run that has the given number, if it is there; `next` walks along.
const PackedBlock* take(const PackedRun& run, std::size_t& next, std::uint16_t block) {
    while (next < run.size() && run[next].head.block < block) ++next;
    return next < run.size() && run[next].head.block == block ? &run[next] : nullptr;
}

}  // namespace

Result<Column> readRows(CubeConnection& cube, std::uint32_t owner, std::uint8_t plane, const Piece& piece) {
    static thread_local PackedRun run;
    LOCAL_TRY(cube.bitmaps.read({owner, piece.partition, piece.firstBlock(), plane}, piece.blocks(), run));
    Column column(piece.rows);
    BitmapBlock block;
    RowSet rows;
    for (const PackedBlock& packed : run) {
        LOCAL_TRY(unpackBlock(packed, block));
        readBits(block, rows);
        column.append(packed.head.block - piece.firstBlock(), rows);
    }
    return column;
}

// Puts the planes of a measure together, block by block. What rows without a number have in the first planes is their
// state; it is taken out, so that sums need not look at it.
class MeasureReader {
  public:
    MeasureReader(CubeConnection& cube, std::uint32_t owner, const Piece& piece)
        : cube_(cube), owner_(owner), piece_(piece), columns_(piece.blocks()) {}

    Result<MeasureColumns> read() {
        LOCAL_TRY(readPlane(Plane::Values, runs_[0]));
        unsigned planes = 0;
        std::uint32_t status = 0;
        for (const PackedBlock& block : runs_[0]) {
            planes = std::max<unsigned>(planes, block.head.emptyBlocks);
            status |= block.head.status;
        }
        if (planes > MostPlanes) return fail(Error::PackedBlockDamaged, Location::Bitmap, owner_);
        if (runs_[0].size() == 0) return std::move(columns_);
        planes = std::max(planes, StatePlanes);
        LOCAL_TRY(readPlane(Plane::Rows, present_));
        if (status & cubestore::NegativeExists) LOCAL_TRY(readPlane(Plane::Sign, sign_));
        for (unsigned plane = 1; plane < planes; ++plane)
            LOCAL_TRY(readPlane(static_cast<std::uint8_t>(Plane::Values + plane), runs_[plane]));

        layOut(planes);
        std::atomic<bool> damaged = false;
        runBlocks(firstBlocks(piece_.blocks()), [&](std::span<const std::uint16_t> blocks, unsigned) {
            Scratch scratch;
            for (const unsigned block : blocks)
                if (!assemble(block, scratch)) damaged = true;
        });
        if (damaged) return fail(Error::PackedBlockDamaged, Location::Bitmap, owner_);
        return std::move(columns_);
    }

  private:
    using Head = MeasureColumns::Head;
    struct Source {
        const PackedBlock* present = nullptr;
        const PackedBlock* sign = nullptr;
        std::array<const PackedBlock*, MostPlanes> planes{};
    };
    struct Scratch {
        BitmapBlock block;
        RowSet rows;
    };

    Result<> readPlane(std::uint8_t plane, PackedRun& run) {
        return cube_.bitmaps.read({owner_, piece_.partition, piece_.firstBlock(), plane}, piece_.blocks(), run);
    }

    // What each block has is told by the heads, so all places are known before anything is unpacked.
    void layOut(unsigned planes) {
        sources_.resize(piece_.blocks());
        std::array<std::size_t, MostPlanes + 2> next{};
        std::size_t words = 0;
        for (unsigned block = 0; block < piece_.blocks(); ++block) {
            const auto number = static_cast<std::uint16_t>(piece_.firstBlock() + block);
            const PackedBlock* lowest = take(runs_[0], next[0], number);
            if (!lowest) continue;
            Source& source = sources_[block];
            Head& head = columns_.heads_[block];
            source.present = take(present_, next[MostPlanes], number);
            source.sign = take(sign_, next[MostPlanes + 1], number);
            source.planes[0] = lowest;
            for (unsigned plane = 1; plane < planes; ++plane)
                source.planes[plane] = take(runs_[plane], next[plane], number);

            const std::uint32_t status = lowest->head.status;
            const bool failed = status & (cubestore::ZeroDivideExists | cubestore::ErrorExists);
            head.hasNumbers = status & (cubestore::ValueExists | cubestore::ZeroExists);
            head.someNumbers = head.hasNumbers && (failed || (status & cubestore::MissingExists));
            head.negative = source.sign && source.sign->head.lastByte >= 0;
            head.states = failed;
            if (status & cubestore::ValueExists)
                for (unsigned plane = 0; plane < planes; ++plane)
                    if (source.planes[plane] && source.planes[plane]->head.lastByte >= 0) head.used |= Word{1} << plane;
            head.offset = static_cast<std::uint32_t>(words);
            words += (head.planes() + head.someNumbers + head.negative + (head.states ? StatePlanes : 0)) *
                     std::size_t{BlockWords};
            columns_.hasNumbers_ |= head.hasNumbers;
            columns_.used_ |= head.used;
        }
        columns_.words_.resize(words);
    }

    static bool unpack(const PackedBlock* packed, Scratch& scratch, Word* words) {
        std::fill_n(words, BlockWords, 0);
        if (!packed) return true;
        if (!unpackBlock(*packed, scratch.block)) return false;
        readBits(scratch.block, scratch.rows);
        std::copy(&scratch.rows.words[scratch.rows.first], scratch.rows.words.data() + scratch.rows.last,
                  words + scratch.rows.first);
        return true;
    }

    bool assemble(unsigned number, Scratch& scratch) {
        const Head& head = columns_.heads_[number];
        const Source& source = sources_[number];
        if (!source.planes[0]) return true;
        Word* const words = columns_.words_.data() + head.offset;
        alignas(64) Word present[BlockWords];
        if (!unpack(source.present, scratch, present)) return false;

        Word* next = words;
        for (std::uint64_t left = head.used; left != 0; left &= left - 1, next += BlockWords)
            if (!unpack(source.planes[static_cast<unsigned>(std::countr_zero(left))], scratch, next)) return false;
        Word* const numbers = head.someNumbers ? next : nullptr;
        Word* const negative = next + (numbers ? BlockWords : 0);
        if (head.negative && !unpack(source.sign, scratch, negative)) return false;
        if (numbers || head.states)
            if (!separateStates(source, present, numbers, head.states ? negative + head.negative * BlockWords : nullptr,
                                scratch))
                return false;
        for (Word* plane = words; plane != next; plane += BlockWords) kernels().intersect(plane, present, BlockWords);
        if (head.negative) kernels().intersect(negative, present, BlockWords);
        return true;
    }

    // Numbers are the present ones and the zeros, whose state is 0. States that only mean "no value" are left out.
    static bool separateStates(const Source& source, const Word* present, Word* numbers, Word* states,
                               Scratch& scratch) {
        alignas(64) Word bits[StatePlanes][BlockWords];
        for (unsigned plane = 0; plane < StatePlanes; ++plane)
            if (!unpack(source.planes[plane], scratch, bits[plane])) return false;
        for (unsigned word = 0; word < BlockWords; ++word) {
            const auto inState = [&](qmds::State state) {
                Word rows = ~present[word];
                for (unsigned plane = 0; plane < StatePlanes; ++plane)
                    rows &= static_cast<unsigned>(state) >> plane & 1 ? bits[plane][word] : ~bits[plane][word];
                return rows;
            };
            const Word zero = inState(qmds::State::Zero);
            if (numbers) numbers[word] = present[word] | zero;
            if (!states) continue;
            const Word failed = ~(present[word] | zero | inState(qmds::State::Missing) | inState(qmds::State::Unset) |
                                  inState(qmds::State::Skipped) | inState(qmds::State::NotApplicable));
            for (unsigned plane = 0; plane < StatePlanes; ++plane)
                states[plane * BlockWords + word] = bits[plane][word] & failed;
        }
        return true;
    }

    CubeConnection& cube_;
    const std::uint32_t owner_;
    const Piece piece_;
    MeasureColumns columns_;
    PackedRun present_, sign_;
    std::array<PackedRun, MostPlanes> runs_;
    std::vector<Source> sources_;
};

Result<MeasureColumns> readMeasure(CubeConnection& cube, std::uint32_t owner, const Piece& piece) {
    return MeasureReader(cube, owner, piece).read();
}

}  // namespace local
