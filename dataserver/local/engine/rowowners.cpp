#include "dataserver/local/engine/rowowners.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <limits>
#include <mutex>
#include <numeric>
#include <optional>

#include "dataserver/local/build/treepass.h"
#include "dataserver/local/context.h"
#include "dataserver/local/engine/blockruns.h"
#include "platform/threads/relay.h"

namespace local {
namespace {

// How the work is dealt out: some categories are read together, and some blocks claimed together, whose numbers stay in
// the processor's cache.
constexpr std::size_t CategoriesAtOnce = 32, BlocksAtOnce = 16;

// Gives how many rows there are.
template <class Number>
std::uint32_t fill(const RowSet& rows, Number number, Number* owners) {
    std::uint32_t count = 0;
    for (unsigned word = rows.first; word < rows.last; ++word)
        for (Word left = rows.words[word]; left != 0; left &= left - 1, ++count)
            owners[word * WordRows + static_cast<unsigned>(std::countr_zero(left))] = number;
    return count;
}

// Those that have no owner yet.
template <class Number>
RowSet openRows(std::span<const Number> owners) {
    RowSet rows;
    rows.fill(static_cast<unsigned>(owners.size()));
    for (unsigned row = 0; row < owners.size(); ++row)
        rows.words[row / WordRows] &= ~(Word{owners[row] != 0} << row % WordRows);
    rows.trim();
    return rows;
}

// Set by many threads, which would wait for each other if each wrote it each time.
using Marks = std::vector<std::atomic<bool>>;
void mark(std::atomic<bool>& one) {
    if (!one.load(std::memory_order_relaxed)) one.store(true, std::memory_order_relaxed);
}

// Shares out the rows of some blocks among numbered categories: a row goes to the first that claims it.
template <class Number>
class RowShares {
  public:
    // The first `lowest` categories have none of the others below them.
    RowShares(std::size_t rows, std::uint32_t firstBlock, std::uint32_t blocks, std::size_t categories,
              std::size_t lowest)
        : numbers(blocks * std::size_t{cubestore::BlockRows}),
          owns(categories + 1),
          overlaps(lowest + 1),
          lowest_(lowest),
          firstBlock_(firstBlock),
          blocks_(blocks),
          rowsLeft_(rows) {
        for (std::size_t block = 0; block < blocks; ++block) {
            const std::size_t first = block * cubestore::BlockRows;
            const std::size_t some = std::min<std::size_t>(rows - first, cubestore::BlockRows);
            blocks_[block] = {{&numbers[first], some}, static_cast<std::uint32_t>(some), {}};
        }
    }

    std::size_t rowsLeft() const { return rowsLeft_; }  // that nobody owns yet
    std::size_t parts() const { return (blocks_.size() + BlocksAtOnce - 1) / BlocksAtOnce; }
    // In a part of the blocks, which one thread at a time may do. Nobody has numbered it yet when it begins.
    void begin(std::size_t part);
    // The next categories, the first of them with this number, claim their rows. False: a block is damaged.
    bool settle(std::size_t part, std::size_t number, std::span<const PackedRun> runs);

    platform::LargeArray<Number> numbers;  // for each row that of its owner; 0: none
    Marks owns;                            // by number, whether any row is its own
    Marks overlaps;                        // so, of the lowest, whether an earlier one has some of its rows

  private:
    struct Block {
        std::span<Number> numbers;
        std::uint32_t left = 0;      // rows that nobody owns yet
        std::optional<RowSet> open;  // these, once somebody needed to know
    };
    std::span<Block> blocksOf(std::size_t part) {
        const std::size_t first = part * BlocksAtOnce;
        return std::span(blocks_).subspan(first, std::min(BlocksAtOnce, blocks_.size() - first));
    }
    bool settle(std::size_t number, const PackedBlock& claim, Block& block);

    const std::size_t lowest_;
    const std::uint32_t firstBlock_;
    std::vector<Block> blocks_;
    std::atomic<std::size_t> rowsLeft_;
};

template <class Number>
void RowShares<Number>::begin(std::size_t part) {
    const std::size_t first = part * BlocksAtOnce * cubestore::BlockRows;
    std::fill_n(&numbers[first], std::min(BlocksAtOnce * cubestore::BlockRows, numbers.size() - first), Number{0});
}

template <class Number>
bool RowShares<Number>::settle(std::size_t part, std::size_t number, std::span<const PackedRun> runs) {
    const std::span<Block> blocks = blocksOf(part);
    const auto first = static_cast<std::uint32_t>(firstBlock_ + part * BlocksAtOnce);
    const auto leftIn = [blocks] {
        std::size_t left = 0;
        for (const Block& block : blocks) left += block.left;
        return left;
    };
    const std::size_t before = leftIn();
    for (std::size_t i = 0; i < runs.size(); ++i)
        for (const PackedBlock& claim : runs[i].between(first, first + static_cast<std::uint32_t>(blocks.size()) - 1))
            if (!settle(number + i, claim, blocks[claim.head.block - first])) return false;
    rowsLeft_ -= before - leftIn();
    return true;
}

// Rows are filed at leaves with few exceptions, and a leaf's are all its own: these are numbered as they are unpacked.
// Of what lies higher only the rows that are left over are looked at.
template <class Number>
bool RowShares<Number>::settle(std::size_t number, const PackedBlock& claim, Block& block) {
    unsigned given = 0;
    if (number <= lowest_) {
        const cubestore::BitmapHead& head = claim.head;
        const auto numbered = numberBits(claim.packed, head.firstByte, head.lastByte, head.status & cubestore::Unpacked,
                                         static_cast<Number>(number), block.numbers.data());
        if (!numbered) return false;
        given = numbered->given;
        if (numbered->taken != 0) mark(overlaps[number]);
    } else {
        if (block.left == 0) return true;
        if (!block.open) block.open = openRows<Number>(block.numbers);
        BitmapBlock unpacked;
        RowSet rows;
        if (!unpackBlock(claim, unpacked)) return false;
        readBits(unpacked, rows);
        rows.intersect(*block.open);
        given = fill(rows, static_cast<Number>(number), block.numbers.data());
        block.open->subtract(rows);
    }
    if (given > block.left) return false;
    block.left -= given;
    if (given != 0) mark(owns[number]);
    return true;
}

template <class Number>
Result<NumberedRows> numberRowsAs(CubeConnection& cube, const Piece& piece, RowOwners::Blocks wanted,
                                  const OwnerCategories& categories) {
    const std::uint32_t blocks = wanted.last - wanted.first, firstBlock = piece.firstBlock() + wanted.first;
    const std::size_t rows = std::min(piece.rows - wanted.first * std::size_t{cubestore::BlockRows},
                                      blocks * std::size_t{cubestore::BlockRows});
    RowShares<Number> shares(rows, firstBlock, blocks, categories.ids.size(), categories.lowest);
    const std::size_t lots =
        std::max<std::size_t>(1, (categories.ids.size() + CategoriesAtOnce - 1) / CategoriesAtOnce);
    std::vector<std::vector<PackedRun>> read(std::min<std::size_t>(lots, workers() + 2));
    std::mutex lock;
    Result<> done;
    const auto failWith = [&](Result<> failure) {
        const std::scoped_lock guard(lock);
        if (done) done = std::move(failure);
    };
    const auto readSome = [&](std::size_t lot, std::size_t slot) {
        const std::size_t first = lot * CategoriesAtOnce;
        std::vector<BitmapKey> keys;
        if (shares.rowsLeft() != 0 || (categories.findsOverlaps && first < categories.lowest))
            for (std::size_t i = first; i < std::min(first + CategoriesAtOnce, categories.ids.size()); ++i)
                keys.push_back(
                    {categories.ids[i], piece.partition, static_cast<std::uint16_t>(firstBlock), Plane::Rows});
        read[slot].resize(keys.size());
        if (auto some = cube.bitmaps.read(keys, blocks, read[slot]); !some) failWith(std::move(some));
    };
    const auto settleSome = [&](std::size_t lot, std::size_t slot, std::size_t part) {
        if (lot == 0) shares.begin(part);
        if (!shares.settle(part, lot * CategoriesAtOnce + 1, read[slot]))
            failWith(fail(Error::PackedBlockDamaged, Location::Bitmap, categories.ids[lot * CategoriesAtOnce]));
    };
    platform::runRelay({lots, read.size(), shares.parts()}, readSome, settleSome);
    TRY(std::move(done));
    return NumberedRows{std::move(shares.numbers),
                        {shares.owns.begin(), shares.owns.end()},
                        {shares.overlaps.begin(), shares.overlaps.end()},
                        shares.rowsLeft() != 0};
}

}  // namespace

Result<NumberedRows> numberRows(CubeConnection& cube, const Piece& piece, RowOwners::Blocks wanted,
                                const OwnerCategories& categories) {
    const auto number = categories.ids.size() <= std::numeric_limits<std::uint16_t>::max()
                            ? numberRowsAs<std::uint16_t>
                            : numberRowsAs<std::uint32_t>;
    return number(cube, piece, wanted, categories);
}

Result<RowOwners> RowOwners::make(CubeConnection& cube, std::uint32_t dimension, const Piece& piece, Blocks wanted) {
    const DimensionEntry* entry = cube.dimensions.find(dimension);
    if (!entry) return fail(Error::NotFound, Location::Dimension, dimension);
    auto categories = categoriesOf(cube, *entry);
    if (!categories) return failed(categories);

    // Children come first, so the rows that nobody owns when a category's turn comes are filed at itself. The lowest
    // ones come before all others, since mostly no rows are left for these.
    const auto higher =
        std::ranges::stable_partition(*categories, [](const CategoryRecord& one) { return one.children == 0; });
    OwnerCategories all{{}, categories->size() - higher.size(), false};
    std::ranges::transform(*categories, std::back_inserter(all.ids), &CategoryRecord::id);
    auto rows = numberRows(cube, piece, wanted, all);
    if (!rows) return failed(rows);

    // Only categories with rows of their own keep a number.
    RowOwners owners;
    owners.firstRow_ = wanted.first * std::size_t{cubestore::BlockRows};
    owners.leavesRows_ = rows->leavesRows;
    std::vector<std::uint32_t> kept(rows->owns.size());
    for (std::size_t i = 0; i < all.ids.size(); ++i) {
        if (!rows->owns[i + 1]) continue;
        kept[i + 1] = static_cast<std::uint32_t>(owners.categories_.size());
        owners.categories_.push_back(all.ids[i]);
    }
    owners.numbers_ = std::move(rows->numbers);
    owners.renumber(kept);
    TRY(owners.findAbove(cube));
    return owners;
}

Result<std::optional<RowOwners>> RowOwners::of(CubeConnection& cube, const Piece& piece,
                                               std::span<const std::uint32_t> categories) {
    auto numbered = TRY(numberRows(cube, piece, {0, piece.blocks()},
                                   {{categories.begin(), categories.end()}, categories.size(), true}));
    if (std::ranges::count(numbered.overlaps, true) != 0) return std::nullopt;
    std::vector<std::vector<std::uint32_t>> above(1);
    for (const std::uint32_t category : categories) above.push_back({category});
    RowOwners owners = of(above, std::move(numbered.numbers));
    std::ranges::copy(categories, owners.categories_.begin() + 1);
    return owners;
}

RowOwners RowOwners::of(std::span<const std::vector<std::uint32_t>> above, RowNumbers numbers) {
    RowOwners owners;
    owners.categories_.resize(above.size());
    owners.aboveFrom_.assign(1, 0);
    for (const auto& some : above) {
        owners.above_.insert(owners.above_.end(), some.begin(), some.end());
        owners.aboveFrom_.push_back(static_cast<std::uint32_t>(owners.above_.size()));
    }
    owners.findBelow();
    owners.numbers_ = std::move(numbers);
    return owners;
}

namespace {

// `to` may be `from`.
template <class From, class To>
void renumberRows(const platform::LargeArray<From>& from, std::span<const std::uint32_t> numbers,
                  platform::LargeArray<To>& to) {
    runBlocks(firstBlocks(static_cast<std::uint32_t>(from.size() / cubestore::BlockRows)),
              [&](std::span<const std::uint16_t> some, unsigned) {
                  const std::size_t first = some.front() * std::size_t{cubestore::BlockRows};
                  for (std::size_t row = first; row < first + some.size() * cubestore::BlockRows; ++row)
                      to[row] = static_cast<To>(numbers[from[row]]);
              });
}

}  // namespace

// What a row has is its place among `kept`, which tells its number. Mostly nothing changes.
void RowOwners::renumber(std::span<const std::uint32_t> kept) {
    bool isSame = true;
    for (std::uint32_t i = 0; i < kept.size(); ++i) isSame &= kept[i] == i || kept[i] == 0;
    auto* const wide = std::get_if<platform::LargeArray<std::uint32_t>>(&numbers_);
    if (wide && owners() <= std::numeric_limits<std::uint16_t>::max()) {
        platform::LargeArray<std::uint16_t> narrow(wide->size());
        renumberRows(*wide, kept, narrow);
        numbers_ = std::move(narrow);
    } else if (!isSame) {
        std::visit([kept](auto& all) { renumberRows(all, kept, all); }, numbers_);
    }
}

Result<> RowOwners::findAbove(CubeConnection& cube) {
    aboveFrom_ = {0, 0};
    for (std::size_t owner = 1; owner < owners(); ++owner) {
        const std::size_t begin = above_.size();
        above_.push_back(categories_[owner]);
        // Each one found is asked for its parents in turn; there are few, so looking through them is quick.
        for (std::size_t next = begin; next < above_.size(); ++next) {
            auto record = TRY(cube.categories.get(above_[next]));
            auto parents = TRY(cube.links.parents(record, Link::Main));
            for (const std::uint32_t parent : parents)
                if (std::find(above_.begin() + static_cast<std::ptrdiff_t>(begin), above_.end(), parent) ==
                    above_.end())
                    above_.push_back(parent);
        }
        aboveFrom_.push_back(static_cast<std::uint32_t>(above_.size()));
    }
    findBelow();
    return {};
}

void RowOwners::findBelow() {
    below_.reserve(above_.size());
    for (std::uint32_t owner = 1; owner < owners(); ++owner)
        for (const std::uint32_t category : above(owner)) below_.push_back({category, owner});
    std::ranges::sort(below_);
}

std::size_t RowOwners::bytes() const {
    const std::size_t numbers = visit([](const auto& all) { return all.size() * sizeof all[0]; });
    return sizeof *this + numbers + (categories_.size() + above_.size() + aboveFrom_.size()) * sizeof(std::uint32_t) +
           below_.size() * sizeof(Below);
}

}  // namespace local
