#include "dataserver/local/engine/rowowners.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <limits>

#include "dataserver/local/build/treepass.h"
#include "dataserver/local/context.h"
#include "dataserver/local/engine/blockruns.h"

namespace local {
namespace {

constexpr std::size_t CategoriesAtOnce = 256;  // read, before their rows are looked at on all cores

// Gives how many rows there are.
std::uint32_t fill(const RowSet& rows, std::uint32_t number, std::uint32_t* owners) {
    std::uint32_t count = 0;
    for (unsigned word = rows.first; word < rows.last; ++word)
        for (Word left = rows.words[word]; left != 0; left &= left - 1, ++count)
            owners[word * WordRows + static_cast<unsigned>(std::countr_zero(left))] = number;
    return count;
}

// Shares out the rows of some blocks among numbered categories: a row goes to the first that claims it.
class RowShares {
  public:
    RowShares(std::size_t rows, std::uint32_t blockCount, std::size_t categories)
        : numbers((rows + WordRows - 1) / WordRows * WordRows),
          owns(categories + 1),
          blocks(firstBlocks(blockCount)),
          claims_(blockCount),
          owned_(blockCount),
          left_(blockCount) {
        for (std::size_t block = 0; block < left_.size(); ++block)
            left_[block] = static_cast<std::uint32_t>(
                std::min<std::size_t>(rows - block * cubestore::BlockRows, cubestore::BlockRows));
    }

    bool isAnyLeft() const {
        return std::ranges::any_of(left_, [](std::uint32_t rows) { return rows != 0; });
    }
    // `rows` must stay until settle() was called.
    void claim(std::uint32_t number, std::size_t block, const PackedBlock& rows) {
        claims_[block].push_back({number, &rows});
    }
    // False: a block is damaged.
    bool settle();

    std::vector<std::uint32_t> numbers;   // for each row that of its owner; 0: none
    std::vector<std::atomic<bool>> owns;  // by number, whether any row is its own
    const std::vector<std::uint16_t> blocks;

  private:
    struct Claim {
        std::uint32_t number;
        const PackedBlock* rows;
    };
    std::vector<std::vector<Claim>> claims_;
    std::vector<RowSet> owned_;
    std::vector<std::uint32_t> left_;  // how many rows of each block nobody owns yet
};

bool RowShares::settle() {
    std::atomic<bool> damaged = false;
    runBlocks(blocks, [&](std::span<const std::uint16_t> some, unsigned) {
        BitmapBlock unpacked;
        RowSet its;
        for (const unsigned block : some) {
            for (const Claim& claim : claims_[block]) {
                if (left_[block] == 0) break;
                if (!unpackBlock(*claim.rows, unpacked)) damaged = true;
                readBits(unpacked, its);
                its.subtract(owned_[block]);
                if (its.empty()) continue;
                left_[block] -= fill(its, claim.number, &numbers[block * std::size_t{cubestore::BlockRows}]);
                owned_[block].unite(its);
                owns[claim.number] = true;
            }
            claims_[block].clear();
        }
    });
    return !damaged;
}

}  // namespace

Result<RowOwners> RowOwners::make(CubeConnection& cube, std::uint32_t dimension, const Piece& piece, Blocks wanted) {
    const DimensionEntry* entry = cube.dimensions.find(dimension);
    if (!entry) return fail(Error::NotFound, Location::Dimension, dimension);
    auto categories = categoriesOf(cube, *entry);
    if (!categories) return failed(categories);

    // Children come first, so the rows that nobody owns when a category's turn comes are filed at itself. The lowest
    // ones come before all others, since mostly no rows are left for these.
    std::ranges::stable_partition(*categories, [](const CategoryRecord& one) { return one.children == 0; });
    const std::uint32_t blocks = wanted.last - wanted.first;
    const std::size_t firstRow = wanted.first * std::size_t{cubestore::BlockRows};
    const std::size_t rows = std::min(piece.rows - firstRow, blocks * std::size_t{cubestore::BlockRows});
    RowShares shares(rows, blocks, categories->size());
    std::vector<PackedRun> runs(std::min(CategoriesAtOnce, categories->size()));
    for (std::size_t begin = 0; begin < categories->size() && shares.isAnyLeft(); begin += CategoriesAtOnce) {
        const std::size_t end = std::min(begin + CategoriesAtOnce, categories->size());
        for (std::size_t i = begin; i < end; ++i) {
            PackedRun& run = runs[i - begin];
            const auto firstBlock = static_cast<std::uint16_t>(piece.firstBlock() + wanted.first);
            LOCAL_TRY(cube.bitmaps.read({(*categories)[i].id, piece.partition, firstBlock, Plane::Rows}, blocks, run));
            for (const PackedBlock& block : run)
                shares.claim(static_cast<std::uint32_t>(i + 1), block.head.block - std::size_t{firstBlock}, block);
        }
        if (!shares.settle()) return fail(Error::PackedBlockDamaged, Location::Bitmap, dimension);
    }

    // Only categories with rows of their own keep a number.
    RowOwners owners;
    owners.firstRow_ = firstRow;
    std::vector<std::uint32_t> kept(shares.owns.size());
    for (std::size_t i = 0; i < categories->size(); ++i) {
        if (!shares.owns[i + 1]) continue;
        kept[i + 1] = static_cast<std::uint32_t>(owners.categories_.size());
        owners.categories_.push_back((*categories)[i].id);
    }
    owners.narrow(shares.numbers, kept, shares.blocks);
    LOCAL_TRY(owners.findAbove(cube));
    return owners;
}

void RowOwners::narrow(std::span<const std::uint32_t> numbers, std::span<const std::uint32_t> kept,
                       std::span<const std::uint16_t> blocks) {
    if (owners() <= std::numeric_limits<std::uint16_t>::max())
        numbers_ = std::vector<std::uint16_t>(numbers.size());
    else
        numbers_ = std::vector<std::uint32_t>(numbers.size());
    std::visit(
        [&](auto& all) {
            runBlocks(blocks, [&](std::span<const std::uint16_t> some, unsigned) {
                const std::size_t first = some.front() * std::size_t{cubestore::BlockRows};
                const std::size_t last = std::min(numbers.size(), first + some.size() * cubestore::BlockRows);
                for (std::size_t row = first; row < last; ++row)
                    all[row] = static_cast<std::remove_cvref_t<decltype(all[0])>>(kept[numbers[row]]);
            });
        },
        numbers_);
}

Result<> RowOwners::findAbove(CubeConnection& cube) {
    aboveFrom_ = {0, 0};
    for (std::size_t owner = 1; owner < owners(); ++owner) {
        const std::size_t begin = above_.size();
        above_.push_back(categories_[owner]);
        // Each one found is asked for its parents in turn; there are few, so looking through them is quick.
        for (std::size_t next = begin; next < above_.size(); ++next) {
            auto record = cube.categories.get(above_[next]);
            if (!record) return failed(record);
            auto parents = cube.links.parents(*record, Link::Main);
            if (!parents) return failed(parents);
            for (const std::uint32_t parent : *parents)
                if (std::find(above_.begin() + static_cast<std::ptrdiff_t>(begin), above_.end(), parent) ==
                    above_.end())
                    above_.push_back(parent);
        }
        aboveFrom_.push_back(static_cast<std::uint32_t>(above_.size()));
    }
    below_.reserve(above_.size());
    for (std::uint32_t owner = 1; owner < owners(); ++owner)
        for (const std::uint32_t category : above(owner)) below_.push_back({category, owner});
    std::ranges::sort(below_);
    return {};
}

std::size_t RowOwners::bytes() const {
    const std::size_t numbers = visit([](const auto& all) { return all.size() * sizeof all[0]; });
    return sizeof *this + numbers + (categories_.size() + above_.size() + aboveFrom_.size()) * sizeof(std::uint32_t) +
           below_.size() * sizeof(Below);
}

}  // namespace local
