/*
 * Answers queries from a table of totals in the cube's file, by merging the cells that lie in all
 * categories asked for. UpperCells turns that table into bytes and back, and refuses bytes that
 * don't fit together. UpperTotals loads it at the first question that it may answer, and works out
 * the branches of each cell from the cell's number. Only totals() loads, so it has to come before
 * know(), branches() and cellsOf(); total() keeps to that order.
 */
#include "dataserver/local/engine/uppertotals.h"

#include <algorithm>
#include <cstring>

#include "dataserver/local/context.h"
#include "dataserver/local/engine/storedcells.h"

namespace local {
namespace {

constexpr std::uint32_t Form = 1;
// Keeps branch numbers within 0 to 65535, as load() stores them in 16 bits.
constexpr std::uint32_t MostBranches = 1 << 16;

// Takes numbers off the front; running over the end makes it unsound for good.
class Numbers {
  public:
    // Only a view: the bytes must outlive this.
    explicit Numbers(std::span<const std::uint8_t> bytes) : rest_(bytes) {}
    std::uint32_t next() {
        std::uint32_t number = 0;
        // From here on each call gives 0, so read() can go on without a check per number and ask
        // isSound() once at the end.
        if (rest_.size() < sizeof number) {
            isSound_ = false;
            return 0;
        }
        std::memcpy(&number, rest_.data(), sizeof number);
        rest_ = rest_.subspan(sizeof number);
        return number;
    }
    // How many things follow, of so many numbers each at least.
    std::uint32_t count(std::size_t numbers) {
        const std::uint32_t count = next();
        // Keeps a damaged count from making a vector huge. With 40 bytes left, which are 10
        // numbers, and 2 for each thing, at most 5 things are believed.
        if (count <= rest_.size() / sizeof count / numbers) return count;
        isSound_ = false;
        return 0;
    }
    bool isSound() const { return isSound_; }
    bool isOver() const { return rest_.empty(); }

  private:
    std::span<const std::uint8_t> rest_;
    bool isSound_ = true;
};

// The value that a fold keeps. Total::sum has 128 bits but the record 64, so for sums the caller
// lends a variable and moves the value between the two itself.
std::int64_t& valueOf(Total& total, Fold fold, std::int64_t& sum) {
    return fold == Fold::Smallest ? total.smallest : fold == Fold::Largest ? total.largest : sum;
}

}  // namespace

std::optional<std::vector<std::uint8_t>> UpperCells::write() const {
    std::vector<std::uint8_t> bytes;
    // Bytes go out as they lie in memory. A 64-bit value makes two numbers, the low half first on
    // a little-endian machine, which is how read() joins them.
    const auto put = [&bytes](const auto& number) {
        const auto* first = reinterpret_cast<const std::uint8_t*>(&number);
        bytes.insert(bytes.end(), first, first + sizeof number);
    };
    const auto putCount = [&](std::size_t count) { put(static_cast<std::uint32_t>(count)); };
    put(Form);
    putCount(dimensions.size());
    for (const Dimension& dimension : dimensions) {
        put(dimension.id);
        putCount(dimension.above.size());
        for (const auto& above : dimension.above) {
            putCount(above.size());
            for (const std::uint32_t category : above) put(category);
        }
    }
    putCount(cells.size());
    for (const std::uint32_t cell : cells) put(cell);
    putCount(columns.size());
    for (const Column& column : columns) {
        put(column.owner);
        putCount(static_cast<std::size_t>(column.fold));
        // A copy, because valueOf() wants something that it may change.
        for (Total total : column.totals) {
            auto sum = static_cast<std::int64_t>(total.sum);
            // One sum beyond 64 bits gives up the whole record, as a cut one would be a wrong
            // answer.
            if (sum != total.sum) return std::nullopt;
            put(valueOf(total, column.fold, sum));
            put(static_cast<std::uint32_t>(total.rows));
            put(std::uint32_t{total.failed});
        }
    }
    return bytes;
}

std::optional<UpperCells> UpperCells::read(std::span<const std::uint8_t> bytes) {
    Numbers numbers(bytes);
    UpperCells read;
    if (numbers.next() != Form) return std::nullopt;
    // A dimension takes at least two numbers, its id and its count of branches.
    read.dimensions.resize(numbers.count(2));
    std::uint64_t places = 1;
    for (Dimension& dimension : read.dimensions) {
        dimension.id = numbers.next();
        dimension.above.resize(numbers.count(1));
        places *= dimension.above.size();
        // Checked at each step, so the product of two numbers below 2^32 can't overflow its 64
        // bits. A dimension without branches is refused too, since load() divides by the count.
        if (places == 0 || places > UINT32_MAX || dimension.above.size() > MostBranches) return std::nullopt;
        for (auto& above : dimension.above) {
            above.resize(numbers.count(1));
            for (std::uint32_t& category : above) category = numbers.next();
        }
    }
    read.cells.resize(numbers.count(1));
    for (std::uint32_t& cell : read.cells) cell = numbers.next();
    // Dimensions of 3 and 4 branches make 12 places, so cells are 0 to 11. A higher one would
    // stand for no combination of branches.
    if (std::ranges::any_of(read.cells, [&](std::uint32_t cell) { return cell >= places; })) return std::nullopt;
    constexpr std::size_t NumbersOfTotal = 4;
    // Owner, fold and four numbers per cell: with 3 cells a column takes 14.
    read.columns.resize(numbers.count(2 + NumbersOfTotal * read.cells.size()));
    for (Column& column : read.columns) {
        column.owner = numbers.next();
        const std::uint32_t fold = numbers.next();
        // Has to come before the cast, as valueOf() would take an unknown fold for a sum.
        if (fold > static_cast<std::uint32_t>(Fold::Largest)) return std::nullopt;
        column.fold = static_cast<Fold>(fold);
        column.totals.resize(read.cells.size());
        for (Total& total : column.totals) {
            // The low half is read first, as declarators are worked out from left to right.
            const std::uint64_t low = numbers.next(), high = numbers.next();
            std::int64_t sum = 0;
            valueOf(total, column.fold, sum) = static_cast<std::int64_t>(high << 32 | low);
            total.sum = sum;
            total.rows = numbers.next();
            total.failed = static_cast<std::uint8_t>(numbers.next());
        }
    }
    // Catches all that ran over the end above, and bytes left over as well.
    if (!numbers.isSound() || !numbers.isOver()) return std::nullopt;
    return read;
}

Result<> UpperTotals::load() {
    if (isLoaded_) return {};
    auto bytes = readExtension(cube_, Key);
    // A cube without the record gets an empty table, so that totals() finds no column and the rows
    // are asked. Other failures are passed on.
    const bool isAbsent = !bytes && (bytes.error().notFound() || bytes.error().number == Error::NotSupported);
    if (!bytes && !isAbsent) return failed(bytes);
    auto stored = isAbsent ? UpperCells() : UpperCells::read(*bytes);
    if (!stored) return fail(Error::WrongRecord, Location::Query);
    // Set only after a sound read, so a load that failed is tried again by the next query.
    isLoaded_ = true;
    stored_ = std::move(*stored);
    // Takes cell numbers apart. With 3 and 4 branches, cell 7 is branch 7 / 1 % 3 = 1 of the first
    // dimension and 7 / 3 % 4 = 2 of the second.
    std::uint32_t step = 1;
    for (const UpperCells::Dimension& dimension : stored_.dimensions) {
        const auto count = static_cast<std::uint32_t>(dimension.above.size());
        auto& branchOf = branchOf_.emplace_back();
        for (const std::uint32_t cell : stored_.cells)
            branchOf.push_back(static_cast<std::uint16_t>(cell / step % count));
        branches_.push_back(std::make_shared<const RowOwners>(
            RowOwners::of(dimension.above, platform::LargeArray<std::uint16_t>(branchOf.begin(), branchOf.end()))));
        step *= count;
    }
    if (branchOf_.empty()) return {};
    // Goes one past the last branch, so that each has an end. Cells in branches 0, 0 and 2 of
    // three give 0, 2, 2, 3: branch 1 is empty. The search relies on ascending cells, whose last
    // branch then never falls.
    for (std::uint32_t branch = 0; branch <= branches_.back()->owners(); ++branch)
        firstOf_.push_back(
            static_cast<std::uint32_t>(std::ranges::lower_bound(branchOf_.back(), branch) - branchOf_.back().begin()));
    return {};
}

Result<const std::vector<Total>*> UpperTotals::totals(const RowQuery& query) {
    // While a cube changes, only its rows are up to date. Single rows, and those that somebody may not see, aren't told
    // apart here.
    if (cube_.isUpdatable() || !cube_.file || query.ownRows || query.filedAt != 0) return nullptr;
    // The table covers the first partition only.
    if (cube_.partitions.empty() || query.partition != cube_.partitions[0].number) return nullptr;
    // Comes after the checks that need no file. The pointer returned below leads into stored_,
    // which is filled just once.
    TRY(load());
    for (const UpperCells::Column& column : stored_.columns)
        if (column.owner == query.column && column.fold == query.fold) return &column.totals;
    return nullptr;
}

// An empty list is known too, and means all rows.
bool UpperTotals::know(std::span<const std::uint32_t> categories) const {
    return std::ranges::all_of(categories, [this](std::uint32_t id) {
        return id == 0 || std::ranges::any_of(branches_, [id](const auto& some) { return !some->below(id).empty(); });
    });
}

std::shared_ptr<const RowOwners> UpperTotals::branches(std::uint32_t dimension) const {
    const auto found = std::ranges::find(stored_.dimensions, dimension, &UpperCells::Dimension::id);
    return found == stored_.dimensions.end() ? nullptr : branches_[found - stored_.dimensions.begin()];
}

std::vector<std::uint32_t> UpperTotals::cellsOf(std::span<const std::uint32_t> categories) const {
    // What each category leaves of its dimension.
    std::vector<std::pair<std::size_t, std::vector<char>>> wanted;
    for (const std::uint32_t category : categories)
        for (std::size_t i = 0; i < branches_.size(); ++i) {
            // A category that no dimension knows sets no condition here and would let every cell
            // pass, so know() must have agreed before.
            const auto below = branches_[i]->below(category);
            if (below.empty()) continue;
            // One flag for each branch. Two categories of the same dimension make two entries, and
            // a cell has to meet both.
            wanted.emplace_back(i, std::vector<char>(branches_[i]->owners()));
            for (const auto& [_, branch] : below) wanted.back().second[branch] = true;
        }
    std::vector<std::uint32_t> cells;
    const auto addFrom = [&](std::uint32_t first, std::uint32_t end) {
        for (std::uint32_t cell = first; cell < end; ++cell)
            if (std::ranges::all_of(wanted, [&](const auto& one) { return one.second[branchOf_[one.first][cell]]; }))
                cells.push_back(cell);
    };
    // Without dimensions the subtraction wraps around, but then nothing is wanted and nothing is
    // found.
    const auto last = std::ranges::find(wanted, branches_.size() - 1, [](const auto& one) { return one.first; });
    if (last == wanted.end()) {
        addFrom(0, static_cast<std::uint32_t>(stored_.cells.size()));
    } else {
        // Cells are sorted by the last dimension.
        for (std::size_t branch = 0; branch < last->second.size(); ++branch)
            if (last->second[branch]) addFrom(firstOf_[branch], firstOf_[branch + 1]);
    }
    // Ascending and without repeats, as the ranges above don't overlap.
    return cells;
}

Result<std::optional<Total>> UpperTotals::total(const RowQuery& query) {
    auto totals = TRY(this->totals(query));
    if (!totals || !know(query.categories)) return std::nullopt;
    // If no cell matches, this stays a total of no rows, which is an answer; nothing means that
    // the rows must be read.
    Total sum;
    for (const std::uint32_t cell : cellsOf(query.categories)) sum.merge((*totals)[cell]);
    return sum;
}

}  // namespace local
