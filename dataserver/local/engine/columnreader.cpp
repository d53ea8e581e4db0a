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

std::vector<Piece> piecesOf(const PartitionRecord& partition) {
    constexpr std::uint32_t PieceRows = PieceBlocks * cubestore::BlockRows;
    std::vector<Piece> pieces;
    for (std::uint32_t first = 0; first < partition.rows;) {
        const std::uint32_t rows = std::min(PieceRows, partition.rows - first);
        pieces.push_back({partition.number, static_cast<std::uint16_t>(pieces.size()), rows});
        first += rows;
    }
    return pieces;
}

Result<Column> readRows(CubeConnection& cube, std::uint32_t owner, std::uint8_t plane, const Piece& piece) {
    static thread_local PackedRun run;
    TRY(cube.bitmaps.read({owner, piece.partition, piece.firstBlock(), plane}, piece.blocks(), run));
    Column column(piece.rows);
    BitmapBlock block;
    RowSet rows;
    for (const PackedBlock& packed : run) {
        TRY(unpackBlock(packed, block));
        readBits(block, rows);
        column.append(packed.head.block - piece.firstBlock(), rows);
    }
    return column;
}

// Puts the planes of a measure together, block by block. What rows without a number have in the first planes is their
// state; it is taken out, so that sums need not look at it.
class MeasureReader {
  public:
    MeasureReader(CubeConnection& cube, std::uint32_t owner, const Piece& piece, MeasureColumns& columns)
        : cube_(cube), owner_(owner), piece_(piece), columns_(columns) {}

    // Neighbouring sections are read together.
    Result<> read(std::span<const std::uint16_t> blocks) {
        std::vector<bool> wanted(columns_.sections_.size() + 1);
        for (const std::uint16_t block : blocks) wanted[block / SectionBlocks] = true;
        for (std::uint32_t section = 0; section < columns_.sections_.size(); ++section) {
            const auto isMissing = [&](std::uint32_t one) {
                return wanted[one] && columns_.sections_[one].heads.empty();
            };
            if (!isMissing(section)) continue;
            const std::uint32_t first = section;
            while (isMissing(section + 1)) ++section;
            first_ = first * SectionBlocks;
            end_ = std::min((section + 1) * SectionBlocks, columns_.blocks_);
            TRY(read());
        }
        return {};
    }

  private:
    using Head = MeasureColumns::Head;
    static constexpr std::uint32_t SectionBlocks = MeasureColumns::SectionBlocks;
    using Section = MeasureColumns::Section;
    struct Source {
        const PackedBlock* present = nullptr;
        const PackedBlock* sign = nullptr;
        std::array<const PackedBlock*, MostPlanes> planes{};
    };
    struct Scratch {
        BitmapBlock block;
        RowSet rows;
    };

    // The blocks from first_ to before end_.
    Result<> read() {
        TRY(readPlane(Plane::Values, runs_[0]));
        unsigned planes = 0;
        std::uint32_t status = 0;
        for (const PackedBlock& block : runs_[0]) {
            planes = std::max<unsigned>(planes, block.head.emptyBlocks);
            status |= block.head.status;
        }
        if (planes > MostPlanes) return fail(Error::PackedBlockDamaged, Location::Bitmap, owner_);
        if (runs_[0].size() != 0) {
            planes = std::max(planes, StatePlanes);
            TRY(readPlane(Plane::Rows, present_));
            if (status & cubestore::NegativeExists) TRY(readPlane(Plane::Sign, sign_));
            for (unsigned plane = 1; plane < planes; ++plane)
                TRY(readPlane(static_cast<std::uint8_t>(Plane::Values + plane), runs_[plane]));
        }
        // Nothing is kept unless all is sound.
        std::vector<Section> sections((end_ - first_ + SectionBlocks - 1) / SectionBlocks);
        layOut(planes, sections);
        std::atomic<bool> damaged = false;
        runBlocks(firstBlocks(end_ - first_), [&](std::span<const std::uint16_t> blocks, unsigned) {
            Scratch scratch;
            for (const unsigned block : blocks)
                if (!assemble(sections[block / SectionBlocks], block, scratch)) damaged = true;
        });
        if (damaged) return fail(Error::PackedBlockDamaged, Location::Bitmap, owner_);
        for (const Section& section : sections) {
            for (const Head& head : section.heads) {
                columns_.isEmpty_ &= !head.hasNumbers && !head.states;
                columns_.used_ |= head.used;
            }
            columns_.bytes_ += section.heads.size() * sizeof(Head) + section.words.size() * sizeof(Word);
        }
        std::ranges::move(sections, columns_.sections_.begin() + first_ / SectionBlocks);
        return {};
    }
    Result<> readPlane(std::uint8_t plane, PackedRun& run) {
        const auto first = static_cast<std::uint16_t>(piece_.firstBlock() + first_);
        return cube_.bitmaps.read({owner_, piece_.partition, first, plane}, end_ - first_, run);
    }

    // What each block has is told by the heads, so all places are known before anything is unpacked.
    void layOut(unsigned planes, std::vector<Section>& sections) {
        sources_.assign(end_ - first_, {});
        std::array<std::size_t, MostPlanes + 2> next{};
        std::size_t words = 0;
        for (std::uint32_t block = 0; block < sources_.size(); ++block) {
            Section& section = sections[block / SectionBlocks];
            if (block % SectionBlocks == 0) {
                section.heads.resize(std::min<std::size_t>(SectionBlocks, sources_.size() - block));
                words = 0;
            }
            const auto number = static_cast<std::uint16_t>(piece_.firstBlock() + first_ + block);
            const PackedBlock* lowest = take(runs_[0], next[0], number);
            if (!lowest) continue;
            Source& source = sources_[block];
            Head& head = section.heads[block % SectionBlocks];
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
            section.words.resize(words);
        }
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

    bool assemble(Section& section, unsigned number, Scratch& scratch) const {
        const Head& head = section.heads[number % SectionBlocks];
        const Source& source = sources_[number];
        if (!source.planes[0]) return true;
        Word* const words = section.words.data() + head.offset;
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
    MeasureColumns& columns_;
    std::uint32_t first_ = 0, end_ = 0;  // blocks that are read at the moment
    PackedRun present_, sign_;
    std::array<PackedRun, MostPlanes> runs_;
    std::vector<Source> sources_;
};

Result<> readMeasure(CubeConnection& cube, std::uint32_t owner, const Piece& piece,
                     std::span<const std::uint16_t> blocks, MeasureColumns& columns) {
    return MeasureReader(cube, owner, piece, columns).read(blocks);
}

}  // namespace local
