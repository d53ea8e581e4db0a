/*
 * Splits a partition into pieces and unpacks stored bitmaps into columns of rows and of measures.
 * Rows go block by block into one column. A measure is read by sections: first its lowest value
 * plane, whose block heads tell how many planes there are and which states occur, then the other
 * planes; all places are laid out from the heads, and only then is each block unpacked into its
 * place. Workers read sections side by side, each with a reader of its own, and the sections join
 * the shared columns only after all have succeeded.
 */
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

// Value planes are numbered from Values up to the one before Sign, so a larger count would run
// into the sign plane.
constexpr unsigned MostPlanes = Plane::Sign - Plane::Values;

// The block of a run that has the given number, if it is there; `next` walks along.
const PackedBlock* take(const PackedRun& run, std::size_t& next, std::uint16_t block) {
    while (next < run.size() && run[next].head.block < block) ++next;
    // A missing block leaves `next` at the first higher one, which a later call can still take.
    // Block numbers must therefore be asked for in ascending order.
    return next < run.size() && run[next].head.block == block ? &run[next] : nullptr;
}

}  // namespace

// A partition of 1100 full blocks gives pieces 0, 1 and 2 with 512, 512 and 76 blocks; one without
// rows gives no pieces.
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
    // Keeps its memory from call to call; being per thread, it isn't shared by threads that read
    // rows at the same time.
    static thread_local PackedRun run;
    TRY(cube.bitmaps.read({owner, piece.partition, piece.firstBlock(), plane}, piece.blocks(), run));
    Column column(piece.rows);
    BitmapBlock block;
    RowSet rows;
    for (const PackedBlock& packed : run) {
        TRY(unpackBlock(packed, block));
        readBits(block, rows);
        // The run counts blocks from the start of the partition, the column from the start of the
        // piece: block 515 is block 3 of piece 1.
        column.append(packed.head.block - piece.firstBlock(), rows);
    }
    return column;
}

// Puts the planes of a measure together, section by section. What rows without a number have in the first planes is
// their state; it is taken out, so that sums need not look at it.
class MeasureReader {
  public:
    using Section = MeasureColumns::Section;
    static constexpr std::uint32_t SectionBlocks = MeasureColumns::SectionBlocks;

    MeasureReader(CubeConnection& cube, std::uint32_t owner, const Piece& piece)
        : cube_(cube), owner_(owner), piece_(piece) {}

    // Can be called for one section after another. What runs still hold of an earlier section
    // isn't looked at, since layOut takes only blocks found in the lowest plane and only planes
    // below the count.
    Result<Section> read(std::uint32_t section) {
        first_ = section * SectionBlocks;
        count_ = std::min(SectionBlocks, piece_.blocks() - first_);
        const std::uint8_t lowest[] = {Plane::Values};
        TRY(readPlanes(lowest, 0));
        unsigned planes = 0;
        std::uint32_t status = 0;
        // The lowest plane's head speaks for the whole block: emptyBlocks holds its number of
        // value planes. The section reads as many as its largest block needs.
        for (const PackedBlock& block : runs_[0]) {
            planes = std::max<unsigned>(planes, block.head.emptyBlocks);
            status |= block.head.status;
        }
        hasSigns_ = (status & cubestore::NegativeExists) != 0;
        // Must come before the count is used, as a Source has room for only MostPlanes planes.
        if (planes > MostPlanes) return fail(Error::PackedBlockDamaged, Location::Bitmap, owner_);
        if (runs_[0].size() != 0) {
            // States sit in the lowest planes, so these are read even where the numbers need
            // fewer.
            planes = std::max(planes, StatePlanes);
            // The order has to match Present and Sign. With 5 planes, run 1 holds Rows, run 2 the
            // signs and runs 3 to 6 the value planes 1 to 4, so plane p is found in run Sign + p.
            std::vector<std::uint8_t> further = {Plane::Rows, Plane::Sign};
            for (unsigned plane = 1; plane < planes; ++plane)
                further.push_back(static_cast<std::uint8_t>(Plane::Values + plane));
            TRY(readPlanes(further, Present));
        }
        Section made;
        layOut(planes, made);
        for (unsigned block = 0; block < count_; ++block)
            if (!assemble(made, block)) return fail(Error::PackedBlockDamaged, Location::Bitmap, owner_);
        return made;
    }

    // Of the piece's sections those that have some of these blocks and weren't read yet, on all cores.
    static Result<> read(CubeConnection& cube, std::uint32_t owner, const Piece& piece,
                         std::span<const std::uint16_t> blocks, MeasureColumns& columns) {
        std::vector<std::uint32_t> missing;
        for (const std::uint16_t block : blocks) {
            const std::uint32_t section = block / SectionBlocks;
            // A section that was read has heads even if it holds no values, so no heads means not
            // read yet. Only the last entry is compared, so blocks must ascend, or a section could
            // be listed twice. Were sections 8 blocks long, blocks 3, 5 and 9 would give sections
            // 0 and 1.
            if (columns.sections_[section].heads.empty() && (missing.empty() || missing.back() != section))
                missing.push_back(section);
        }
        std::vector<Result<Section>> read(missing.size());
        std::vector<std::optional<MeasureReader>> readers(workers());
        platform::WorkPool::shared().run(missing.size(), [&](std::size_t i, unsigned worker) {
            // Made at a worker's first section and kept for its next ones, so that the buffers are
            // used again.
            if (!readers[worker]) readers[worker].emplace(cube, owner, piece);
            read[i] = readers[worker]->read(missing[i]);
        });
        // Nothing is kept unless all is sound.
        for (auto& section : read)
            if (!section) return failed(section);
        for (std::size_t i = 0; i < missing.size(); ++i) columns.add(missing[i], std::move(*read[i]));
        return {};
    }

  private:
    using Head = MeasureColumns::Head;
    // Points into runs_, so it holds only until these are read again. Null means that the plane
    // has nothing stored for the block.
    struct Source {
        const PackedBlock* present = nullptr;
        const PackedBlock* sign = nullptr;
        std::array<const PackedBlock*, MostPlanes> planes{};
    };

    Result<> readPlanes(std::span<const std::uint8_t> planes, std::size_t firstRun) {
        std::vector<BitmapKey> keys;
        for (const std::uint8_t plane : planes)
            keys.push_back({owner_, piece_.partition, static_cast<std::uint16_t>(piece_.firstBlock() + first_), plane});
        // Never shrinks: the lowest plane's run must survive the second call.
        runs_.resize(std::max(runs_.size(), firstRun + keys.size()));
        return cube_.bitmaps.read(keys, count_, std::span(runs_).subspan(firstRun, keys.size()));
    }

    // What each block has is told by the heads, so all places are known before anything is unpacked.
    void layOut(unsigned planes, Section& section) {
        sources_.assign(count_, {});
        section.heads.resize(count_);
        std::vector<std::size_t> next(runs_.size());
        std::size_t words = 0;
        for (std::uint32_t block = 0; block < sources_.size(); ++block) {
            const auto number = static_cast<std::uint16_t>(piece_.firstBlock() + first_ + block);
            const PackedBlock* lowest = take(runs_[0], next[0], number);
            // Without a block in the lowest plane there is no status to go by; the head stays as
            // it was made, and assemble passes the block over.
            if (!lowest) continue;
            Source& source = sources_[block];
            Head& head = section.heads[block];
            source.present = take(runs_[Present], next[Present], number);
            if (hasSigns_) source.sign = take(runs_[Sign], next[Sign], number);
            source.planes[0] = lowest;
            for (unsigned plane = 1; plane < planes; ++plane)
                source.planes[plane] = take(runs_[Sign + plane], next[Sign + plane], number);

            const std::uint32_t status = lowest->head.status;
            const bool failed = status & (cubestore::ZeroDivideExists | cubestore::ErrorExists);
            head.hasNumbers = status & (cubestore::ValueExists | cubestore::ZeroExists);
            // Numbers need a plane of their own only where the block also has missing or failed
            // rows.
            head.someNumbers = head.hasNumbers && (failed || (status & cubestore::MissingExists));
            head.negative = source.sign && source.sign->head.lastByte >= 0;
            head.states = failed;
            // Only planes with something in them get a place. If `used` has bits 0, 1 and 3, these
            // planes take places 0, 1 and 2; numbers, signs and states follow, as far as the block
            // has them. assemble writes in this same order, so the two must change together.
            if (status & cubestore::ValueExists)
                for (unsigned plane = 0; plane < planes; ++plane)
                    if (source.planes[plane] && source.planes[plane]->head.lastByte >= 0) head.used |= Word{1} << plane;
            head.offset = static_cast<std::uint32_t>(words);
            words += (head.planes() + head.someNumbers + head.negative + (head.states ? StatePlanes : 0)) *
                     std::size_t{BlockWords};
        }
        section.words.resize(words);
    }

    // False only when the block can't be unpacked. A plane that isn't stored gives zeros. block_
    // and rows_ are scratch space, so no two threads may share a reader.
    bool unpack(const PackedBlock* packed, Word* words) {
        if (packed && readWhole(*packed, words)) return true;
        std::fill_n(words, BlockWords, 0);
        if (!packed) return true;
        if (!unpackBlock(*packed, block_)) return false;
        readBits(block_, rows_);
        // Copies the words from first up to but not including last; the rest were cleared above.
        std::copy(&rows_.words[rows_.first], rows_.words.data() + rows_.last, words + rows_.first);
        return true;
    }

    bool assemble(Section& section, unsigned number) {
        const Head& head = section.heads[number];
        const Source& source = sources_[number];
        if (!source.planes[0]) return true;
        Word* const words = section.words.data() + head.offset;
        alignas(64) Word present[BlockWords];
        if (!unpack(source.present, present)) return false;

        Word* next = words;
        // Each round drops the lowest set bit, so planes are written in ascending order and `next`
        // ends up behind the last one.
        for (std::uint64_t left = head.used; left != 0; left &= left - 1, next += BlockWords)
            if (!unpack(source.planes[static_cast<unsigned>(std::countr_zero(left))], next)) return false;
        Word* const numbers = head.someNumbers ? next : nullptr;
        Word* const negative = next + (numbers ? BlockWords : 0);
        if (head.negative && !unpack(source.sign, negative)) return false;
        if (numbers || head.states)
            if (!separateStates(source, present, numbers,
                                head.states ? negative + head.negative * BlockWords : nullptr))
                return false;
        // Clears the state bits that rows without a number have in the value planes.
        // separateStates unpacks those planes anew, so it doesn't depend on them here.
        for (Word* plane = words; plane != next; plane += BlockWords) kernels().intersect(plane, present, BlockWords);
        if (head.negative) kernels().intersect(negative, present, BlockWords);
        return true;
    }

    // Numbers are the present ones and the zeros, whose state is 0. States that only mean "no value" are left out.
    bool separateStates(const Source& source, const Word* present, Word* numbers, Word* states) {
        alignas(64) Word bits[StatePlanes][BlockWords];
        for (unsigned plane = 0; plane < StatePlanes; ++plane)
            if (!unpack(source.planes[plane], bits[plane])) return false;
        for (unsigned word = 0; word < BlockWords; ++word) {
            // Matches a state bit by bit against the lowest planes, among rows that aren't
            // present. State 5, binary 101, needs a bit in planes 0 and 2 and none in the other
            // state planes.
            const auto inState = [&](qmds::State state) {
                Word rows = ~present[word];
                for (unsigned plane = 0; plane < StatePlanes; ++plane)
                    rows &= static_cast<unsigned>(state) >> plane & 1 ? bits[plane][word] : ~bits[plane][word];
                return rows;
            };
            const Word zero = inState(qmds::State::Zero);
            if (numbers) numbers[word] = present[word] | zero;
            if (!states) continue;
            // Leaves the rows whose state is a failure. All others get 0 in the state planes.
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
    std::uint32_t first_ = 0, count_ = 0;  // the blocks at hand
    bool hasSigns_ = false;
    // Of the lowest value plane, then these two, then the further value planes.
    static constexpr std::size_t Present = 1, Sign = 2;
    std::vector<PackedRun> runs_;
    std::vector<Source> sources_;
    BitmapBlock block_;
    RowSet rows_;
};

// `blocks` counts from the start of the piece and must ascend. If a section can't be read,
// `columns` stays as it was.
Result<> readMeasure(CubeConnection& cube, std::uint32_t owner, const Piece& piece,
                     std::span<const std::uint16_t> blocks, MeasureColumns& columns) {
    return MeasureReader::read(cube, owner, piece, blocks, columns);
}

}  // namespace local
