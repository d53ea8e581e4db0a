/*
 * Answers queries for totals and category counts by going through the stored rows, and remembers
 * each answer under its query. A query is split into parts, one for each piece of the partitions
 * it reads; each part gets a selection, whose blocks are added up, by several workers when there
 * are many. Cubes that are made of others hand the work to the cells of their virtual cube. What
 * is remembered holds only for the mask and the data it was read with, so clear() drops columns
 * and totals together.
 */
#include "dataserver/local/engine/storedcells.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <cassert>
#include <cstring>

#include "dataserver/cubestore/checksum.h"
#include "dataserver/local/context.h"
#include "dataserver/local/engine/blockruns.h"
#include "dataserver/local/engine/countedcategories.h"
#include "dataserver/local/engine/uppertotals.h"
#include "dataserver/local/virtual/virtualcube.h"

namespace local {
namespace {

constexpr std::size_t MostTotals = 1 << 16;  // kept from cell to cell
// What a cell costs, against learning the owner of a category's rows.
constexpr std::uint64_t CategoriesPerCell = 4, BlocksPerCategory = 2, BlocksOfAnyCell = 16;

}  // namespace

// The partition takes the low 16 bits, ownRows bit 16 and the fold those above, so the three don't
// overlap in one part. The rotation makes the order of the categories count, which is why they
// have to be sorted for equal queries to meet. The low bits of a product depend on the low bits of
// its factors alone, so they are dropped at the end.
std::size_t RowQuery::Hash::operator()(const RowQuery& query) const {
    constexpr std::uint64_t Mix = 0x9e3779b97f4a7c15;
    std::uint64_t hash = query.column;
    const auto add = [&hash](std::uint64_t part) { hash = (std::rotl(hash, 23) ^ part) * Mix; };
    add(static_cast<std::uint64_t>(query.fold) << 17 | static_cast<std::uint64_t>(query.ownRows) << 16 |
        query.partition);
    add(query.filedAt);
    for (const std::uint32_t category : query.categories) add(category);
    return hash >> 16;
}

const Total* StoredCells::find(const RowQuery& query) const {
    const auto found = totals_.find(query);
    return found == totals_.end() ? nullptr : &found->second;
}

// Whether a partition has any value of the column.
Result<bool> StoredCells::holds(std::uint32_t column, const PartitionRecord& partition) {
    for (const Piece& piece : piecesOf(partition)) {
        auto values = TRY(columns_.values(column, piece));
        if (!values->isEmpty()) return true;
    }
    return false;
}

Result<std::vector<StoredCells::Part>> StoredCells::partsOf(const RowQuery& query) {
    // The order is part of a query's identity: the same categories in another order would be
    // worked out and kept a second time.
    assert(std::ranges::is_sorted(query.categories));
    std::vector<Part> parts;
    for (const PartitionEntry& partition : cube_.partitions) {
        if (query.partition != RowQuery::AllDetails && query.partition != partition.number) continue;
        std::vector<std::uint32_t> copies;
        if (query.partition == RowQuery::AllDetails)
            for (const PartitionEntry& finer : cube_.partitions) {
                // A partition of a higher level holds the rows below its head, and this one only
                // their sums. For example, with this partition at level 1 and one at level 2 whose
                // head is 500, rows below 500 are left out here, or they would count twice. That
                // applies only if the finer partition has values of this column; otherwise nothing
                // would replace them.
                if (finer.head == 0 || finer.level <= partition.level) continue;
                auto held = TRY(holds(query.column, finer));
                if (held) copies.push_back(finer.head);
            }
        for (const Piece& piece : piecesOf(partition)) parts.push_back({piece, copies});
    }
    return parts;
}

Result<Selection> StoredCells::select(const RowQuery& query, const Part& part) {
    Selection selection(part.piece.rows);
    for (const std::uint32_t category : query.categories) {
        // With ownRows every category counts only for rows filed at itself; filedAt asks the same
        // of a single one, while the others take in the rows below them.
        auto rows = TRY(columns_.rows(category, query.ownRows || category == query.filedAt, part.piece));
        selection.restrictTo(std::move(rows));
    }
    for (const std::uint32_t head : part.copiesBelow) {
        auto rows = TRY(columns_.rows(head, false, part.piece));
        selection.leaveOut(std::move(rows));
    }
    if (maskOf_) {
        auto mask = TRY(maskOf_(part.piece));
        selection.setMask(std::move(mask));
    }
    return selection;
}

Result<std::uint64_t> StoredCells::cellsToSelect(std::span<const CellAxis> axes, std::span<const Part> parts) {
    std::uint64_t categories = 0;
    for (const CellAxis& axis : axes)
        for (const Part& part : parts)
            categories += TRY(columns_.ownersToRead(cube_.dimensions[axis.dimension].id, part.piece, axis.categories));
    const std::uint64_t spent = blocksSelected_ / BlocksPerCategory;
    // Blocks selected so far are credited at two to a category. With 100 categories to read and 40
    // blocks selected, 20 are paid for, and (100 - 20) / 4 = 20 more cells may be selected. At 200
    // blocks the result is 0. The comparison also keeps the unsigned difference from wrapping.
    return categories > spent ? (categories - spent) / CategoriesPerCell : 0;
}

// Tries the cheapest source first: a total that is known, then the upper totals, then the virtual
// cube, and at last the rows. Whatever is found is kept for the next call.
Result<Total> StoredCells::total(const RowQuery& query) {
    if (const Total* known = find(query)) return *known;
    // Upper totals know nothing of the mask and would let hidden rows through.
    if (!isMasked()) {
        auto upper = TRY(cube_.state<UpperTotals>().total(query));
        if (upper) {
            keep(query, *upper);
            return *upper;
        }
    }
    if (cube_.virtualCube) {
        auto united = cube_.virtualCube->cells.totals({&query, 1}, [] { return true; });
        if (!united) return failed(united);
        keep(query, united->front());
        return united->front();
    }
    Total sum;
    for (const Part& part : TRY(partsOf(query))) {
        auto selection = TRY(select(query, part));
        const auto blocks = selection.blocks();
        blocksRead_ += blocks.size();
        // The first 16 blocks of each part are free: 20 blocks add 4, and 10 add nothing. The
        // minimum keeps the difference from going below zero.
        blocksSelected_ += blocks.size() - std::min<std::uint64_t>(blocks.size(), BlocksOfAnyCell);
        auto values = TRY(columns_.values(query.column, part.piece, blocks));
        // A piece without values adds nothing, but its rows must still be looked at when one of
        // them could deny the cell.
        if (values->isEmpty() && !selection.mayDeny()) continue;
        const auto add = [&](std::span<const std::uint16_t> blocks, Total& total) {
            RowSet rows;
            bool denied = false;
            for (const unsigned block : blocks) {
                selection.select(block, rows, denied);
                addRows(values->block(block), rows, query.fold, total);
            }
            // Raises the state and never lowers it, so a higher one that adding the rows has set
            // stays.
            if (denied) total.failed = std::max(total.failed, static_cast<std::uint8_t>(qmds::State::Denied));
        };
        if (blocks.size() < FewRuns * RunBlocks) {
            add(blocks, sum);
            continue;
        }
        // Each worker adds to a total of its own, so no locking is needed; they are merged when
        // all blocks are done.
        std::vector<Total> totals(workers());
        runBlocks(blocks, [&](std::span<const std::uint16_t> some, unsigned worker) { add(some, totals[worker]); });
        for (const Total& total : totals) sum.merge(total);
    }
    keep(query, sum);
    return sum;
}

namespace {

using Ids = std::unordered_set<std::uint32_t>;

// The rows hold the ids themselves.
template <class Value>
void addStoredIds(const MeasureColumns::Block& block, const RowSet& rows, Ids& ids) {
    std::array<Value, WordRows> values;
    // Rows next to each other often repeat an id, so the last one is remembered to spare the set a
    // lookup. An id of 0 is not counted.
    Value last = 0;
    for (unsigned word = rows.first; word < rows.last; ++word) {
        if (rows.words[word] == 0) continue;
        valuesOf(block, word, values.data());
        for (Word left = rows.words[word]; left != 0; left &= left - 1) {
            const Value id = values[static_cast<unsigned>(std::countr_zero(left))];
            if (id != last && id != 0) ids.insert(static_cast<std::uint32_t>(id));
            last = id;
        }
    }
}

void addOwners(const CountedCategories& counted, std::size_t firstRow, const RowSet& rows, Ids& ids) {
    counted.owners().visit([&](const auto& numbers) {
        std::size_t last = 0;
        for (unsigned word = rows.first; word < rows.last; ++word)
            for (Word left = rows.words[word]; left != 0; left &= left - 1) {
                // The owners are numbered over the whole piece, while the bits count from the
                // start of the block; firstRow joins the two.
                const std::size_t owner =
                    numbers[firstRow + word * WordRows + static_cast<unsigned>(std::countr_zero(left))];
                if (owner != last) ids.insert(counted.ofOwner(owner).begin(), counted.ofOwner(owner).end());
                last = owner;
            }
    });
}

}  // namespace

// Puts the number of different categories into the row count of a total, so that it can be kept in
// the same map as the sums.
Result<Total> StoredCells::countCategories(const RowQuery& query) {
    if (const Total* known = find(query)) return *known;
    auto counted =
        TRY(cube_.virtualCube ? cube_.virtualCube->cells.countedCategories(query) : countedCategories(query));
    Total count;
    count.rows = counted.categories.size();
    if (counted.denied) count.failed = static_cast<std::uint8_t>(qmds::State::Denied);
    keep(query, count);
    return count;
}

// Collects the categories themselves, as the counts of two parts can't be added: a category may
// have rows in both. The ids come either from the values, if the cube stores them there, or from
// the owner of each row, by way of the counted level. Only the second way needs that level.
Result<StoredCells::Counted> StoredCells::countedCategories(const RowQuery& query) {
    const bool storedIds = (cube_.main.content & Content::CategoryCountIds) != 0;
    const MeasureEntry* measure = cube_.measures.find(query.column);
    const LevelEntry* level = measure ? cube_.levels.find(measure->countedLevel()) : nullptr;
    if (!storedIds && !level) return fail(Error::NoCountedLevel, Location::Query, query.column);
    auto parts = TRY(partsOf(query));
    std::vector<Ids> found(workers());
    std::atomic<bool> denies = false;
    for (const Part& part : parts) {
        auto selection = TRY(select(query, part));
        auto values = TRY(columns_.values(query.column, part.piece));
        if (values->isEmpty() && !selection.mayDeny()) continue;
        std::optional<CountedCategories> counted;
        if (!storedIds) {
            auto owners = TRY(columns_.owners(level->dimension, part.piece));
            counted = TRY(CountedCategories::make(cube_, std::move(owners), level->id));
        }
        runBlocks(selection.blocks(), [&](std::span<const std::uint16_t> blocks, unsigned worker) {
            RowSet rows;
            bool denied = false;
            for (const unsigned block : blocks) {
                const MeasureColumns::Block stored = values->block(block);
                // A block without numbers has nothing to count, and is selected only to learn
                // whether the mask denies one of its rows.
                if (!stored.hasNumbers && !selection.mayDeny()) continue;
                selection.select(block, rows, denied);
                if (!stored.hasNumbers) continue;
                // Rows without a number of this column must not count their category. Only the
                // words from first to last are in use, so both sides start at first.
                if (stored.numbers && !rows.empty())
                    kernels().intersect(&rows.words[rows.first], stored.numbers + rows.first, rows.last - rows.first);
                if (storedIds && values->isNarrow())
                    addStoredIds<std::int32_t>(stored, rows, found[worker]);
                else if (storedIds)
                    addStoredIds<std::int64_t>(stored, rows, found[worker]);
                else
                    addOwners(*counted, block * std::size_t{cubestore::BlockRows}, rows, found[worker]);
            }
            if (denied) denies = true;
        });
    }
    // All sets flow into that of worker 0, where ids found by several workers fall together.
    for (std::size_t worker = 1; worker < found.size(); ++worker) found.front().merge(found[worker]);
    return Counted{std::move(found.front()), denies};
}

// Takes the ids by value because it sorts them: records are filed under the checksum of the
// ascending ids, so the caller's order doesn't matter.
Result<qmds::Number> StoredCells::cell(std::vector<std::uint32_t> ids) {
    const auto missing = qmds::Number::absent(qmds::State::Missing);
    if (!cube_.file) return missing;
    std::ranges::sort(ids);
    const std::size_t length = ids.size() * sizeof ids[0];
    std::uint32_t key = cubestore::checksum(nullptr, 0, ids.data(), length);
    std::vector<std::uint8_t> stored(length + sizeof(QmdsValue));
    const auto size = static_cast<std::uint32_t>(stored.size());
    cubestore::StorageRecord record{&key, sizeof key, 0, stored.data(), size};
    auto found = cube_.file.call(&cubestore::StorageOps::GetCell, Location::Query, &record, 1);
    if (!found && (found.error().notFound() || found.error().number == Error::NotSupported)) return missing;
    if (!found) return failed(found);
    // Different ids can share a checksum, so the ids in the record are compared too. For two ids
    // the record has 8 bytes of ids before the value; another length or other ids mean that the
    // cell asked for isn't there.
    if (record.dataSize != size || std::memcmp(stored.data(), ids.data(), length) != 0) return missing;
    QmdsValue value;
    std::memcpy(&value, stored.data() + length, sizeof value);
    return qmds::unpack(value);
}

Result<std::vector<std::uint32_t>> StoredCells::categoriesWithRows(std::uint32_t dimension) {
    if (cube_.virtualCube) return cube_.virtualCube->cells.categoriesWithRows(dimension);
    std::vector<std::uint32_t> categories;
    for (const PartitionEntry& partition : cube_.partitions)
        for (const Piece& piece : piecesOf(partition)) {
            auto owners = TRY(columns_.owners(dimension, piece));
            for (std::size_t owner = 1; owner < owners->owners(); ++owner)
                categories.push_back(owners->category(owner));
        }
    // A category can own rows in several pieces and partitions, and is listed once for each until
    // the duplicates go. Sorting has to come first, as unique only drops neighbours.
    std::ranges::sort(categories);
    categories.erase(std::ranges::unique(categories).begin(), categories.end());
    return categories;
}

Result<bool> StoredCells::haveOtherRows(std::span<const std::uint32_t> categories, const RowOwners& owners,
                                        const Piece& piece) {
    for (std::size_t i = 0; owners.leavesRows() && i < categories.size(); ++i) {
        // Categories that the owners know are passed over, since their rows are told of already.
        // Only for the rest are the rows read, and the first block that isn't empty settles the
        // answer.
        if (categories[i] == 0 || !owners.below(categories[i]).empty()) continue;
        const auto rows = TRY(columns_.rows(categories[i], false, piece));
        for (unsigned block = 0; block < rows->blocks(); ++block)
            if (!rows->isEmpty(block)) return true;
    }
    return false;
}

void StoredCells::clear() {
    columns_.clear();
    totals_.clear();
    if (cube_.virtualCube) cube_.virtualCube->cells.forget();
}

// Drops all totals at once when there are more than 65536. Pointers that find() returned don't
// outlive this, so it must not run while a cell still uses one.
void StoredCells::trim() {
    if (totals_.size() > MostTotals) totals_.clear();
}

void StoredCells::makeRoom(std::size_t totals) {
    // Checks before the totals are added, so that a batch doesn't push out its own first results
    // halfway.
    if (totals_.size() + totals > MostTotals) totals_.clear();
}

}  // namespace local
