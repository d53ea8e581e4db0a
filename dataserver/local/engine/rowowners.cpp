#include "dataserver/local/engine/rowowners.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <limits>
#include <numeric>
#include <optional>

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

// Those that have no owner yet.
RowSet openRows(std::span<const std::uint32_t> owners) {
    RowSet rows;
    rows.fill(static_cast<unsigned>(owners.size()));
    for (unsigned row = 0; row < owners.size(); ++row)
        rows.words[row / WordRows] &= ~(Word{owners[row] != 0} << row % WordRows);
    rows.trim();
    return rows;
}

// Shares out the rows of some blocks among numbered categories: a row goes to the first that claims it.
class RowShares {
  public:
    // The first `lowest` categories have none of the others below them.
    RowShares(std::size_t rows, std::uint32_t blockCount, std::size_t categories, std::size_t lowest)
        : numbers(std::make_unique_for_overwrite<std::uint32_t[]>(blockCount * std::size_t{cubestore::BlockRows})),
          owns(categories + 1),
          overlaps(lowest + 1),
          lowest_(lowest),
          claims_(blockCount),
          rows_(blockCount),
          left_(blockCount) {
        for (std::size_t block = 0; block < left_.size(); ++block)
            left_[block] = rows_[block] = static_cast<std::uint32_t>(
                std::min<std::size_t>(rows - block * cubestore::BlockRows, cubestore::BlockRows));
        // Many threads get the memory from the system in less time.
        runBlocks(firstBlocks(blockCount), [this](std::span<const std::uint16_t> some, unsigned) {
            std::fill_n(&numbers[some.front() * std::size_t{cubestore::BlockRows}], some.size() * cubestore::BlockRows,
                        0);
        });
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

    std::unique_ptr<std::uint32_t[]> numbers;  // for each row that of its owner; 0: none
    std::vector<std::atomic<bool>> owns;       // by number, whether any row is its own
    std::vector<std::atomic<bool>> overlaps;   // so, of the lowest, whether an earlier one has some of its rows

  private:
    struct Claim {
        std::uint32_t number;
        const PackedBlock* rows;
    };
    bool settle(std::size_t block);

    const std::size_t lowest_;
    std::vector<std::vector<Claim>> claims_;
    std::vector<std::uint32_t> rows_, left_;  // how many each block has, and how many of them nobody owns yet
};

bool RowShares::settle() {
    std::atomic<bool> damaged = false;
    runBlocks(firstBlocks(static_cast<std::uint32_t>(left_.size())),
              [&](std::span<const std::uint16_t> some, unsigned) {
                  for (const unsigned block : some) {
                      if (!settle(block)) damaged = true;
                      claims_[block].clear();
                  }
              });
    return !damaged;
}

// Rows are filed at leaves with few exceptions, and a leaf's are all its own: these are numbered as they are unpacked.
// Of what lies higher only the rows that are left over are looked at.
bool RowShares::settle(std::size_t block) {
    const std::span its(&numbers[block * cubestore::BlockRows], rows_[block]);
    std::optional<RowSet> open;
    for (const Claim& claim : claims_[block]) {
        unsigned given = 0;
        if (claim.number <= lowest_) {
            const cubestore::BitmapHead& head = claim.rows->head;
            const auto numbered = numberBits(claim.rows->packed, head.firstByte, head.lastByte,
                                             head.status & cubestore::Unpacked, claim.number, its.data());
            if (!numbered) return false;
            given = numbered->given;
            if (numbered->taken != 0) overlaps[claim.number] = true;
        } else {
            if (left_[block] == 0) return true;
            if (!open) open = openRows(its);
            BitmapBlock unpacked;
            RowSet rows;
            if (!unpackBlock(*claim.rows, unpacked)) return false;
            readBits(unpacked, rows);
            rows.intersect(*open);
            given = fill(rows, claim.number, its.data());
            open->subtract(rows);
        }
        if (given > left_[block]) return false;
        left_[block] -= given;
        if (given != 0) owns[claim.number] = true;
    }
    return true;
}

}  // namespace

Result<NumberedRows> numberRows(CubeConnection& cube, const Piece& piece, RowOwners::Blocks wanted,
                                const OwnerCategories& categories) {
    const std::uint32_t blocks = wanted.last - wanted.first;
    const std::size_t rows = std::min(piece.rows - wanted.first * std::size_t{cubestore::BlockRows},
                                      blocks * std::size_t{cubestore::BlockRows});
    RowShares shares(rows, blocks, categories.ids.size(), categories.lowest);
    std::vector<PackedRun> runs(std::min(CategoriesAtOnce, categories.ids.size()));
    for (std::size_t begin = 0; begin < categories.ids.size(); begin += CategoriesAtOnce) {
        if (!shares.isAnyLeft() && !(categories.findsOverlaps && begin < categories.lowest)) break;
        const std::size_t end = std::min(begin + CategoriesAtOnce, categories.ids.size());
        for (std::size_t i = begin; i < end; ++i) {
            PackedRun& run = runs[i - begin];
            const auto firstBlock = static_cast<std::uint16_t>(piece.firstBlock() + wanted.first);
            TRY(cube.bitmaps.read({categories.ids[i], piece.partition, firstBlock, Plane::Rows}, blocks, run));
            for (const PackedBlock& block : run)
                shares.claim(static_cast<std::uint32_t>(i + 1), block.head.block - std::size_t{firstBlock}, block);
        }
        if (!shares.settle()) return fail(Error::PackedBlockDamaged, Location::Bitmap, categories.ids[begin]);
    }
    const std::span numbers(shares.numbers.get(), (rows + WordRows - 1) / WordRows * WordRows);
    return NumberedRows{std::move(shares.numbers),
                        numbers,
                        {shares.owns.begin(), shares.owns.end()},
                        {shares.overlaps.begin(), shares.overlaps.end()}};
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
    std::vector<std::uint32_t> kept(rows->owns.size());
    for (std::size_t i = 0; i < all.ids.size(); ++i) {
        if (!rows->owns[i + 1]) continue;
        kept[i + 1] = static_cast<std::uint32_t>(owners.categories_.size());
        owners.categories_.push_back(all.ids[i]);
    }
    owners.narrow(rows->numbers, kept);
    TRY(owners.findAbove(cube));
    return owners;
}

RowOwners RowOwners::of(std::span<const std::vector<std::uint32_t>> above, std::vector<std::uint16_t> numbers) {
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

RowOwners RowOwners::of(std::span<const std::vector<std::uint32_t>> above, std::span<const std::uint32_t> numbers) {
    RowOwners owners = of(above, std::vector<std::uint16_t>());
    std::vector<std::uint32_t> same(above.size() + 1);
    std::iota(same.begin(), same.end(), 0u);
    owners.narrow(numbers, same);
    return owners;
}

void RowOwners::narrow(std::span<const std::uint32_t> numbers, std::span<const std::uint32_t> kept) {
    if (owners() <= std::numeric_limits<std::uint16_t>::max())
        numbers_ = std::vector<std::uint16_t>(numbers.size());
    else
        numbers_ = std::vector<std::uint32_t>(numbers.size());
    std::visit(
        [&](auto& all) {
            const auto blocks = firstBlocks(
                static_cast<std::uint32_t>((numbers.size() + cubestore::BlockRows - 1) / cubestore::BlockRows));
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
