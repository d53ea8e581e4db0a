/*
 * Values for all combinations of some lists of ids, told to a receiver by cell number. divide()
 * sorts each list into parts of like ids and notes what an id adds to the number; it must run
 * first, as the rest reads what it left in parts_, isCommon_ and plainIds_. computeBlocks() then
 * combines one part of each list at a time. plainBlock() makes a crosstab of such a block where it
 * can, which compute() runs for each column of the measure; other blocks go through ManyCells cell
 * by cell. listsOf() works the other way and finds the lists behind given cells.
 */
#include "dataserver/local/engine/listedcells.h"

#include <algorithm>
#include <ranges>
#include <utility>

#include "dataserver/local/context.h"
#include "dataserver/local/engine/blockruns.h"

namespace local {
namespace {

constexpr std::size_t CellsAtOnce = 1 << 20;  // of those that are computed one by one
constexpr std::size_t FilledAtOnce = 1 << 15;

class Values final : public ListedCells::Receiver {
  public:
    explicit Values(std::span<QmdsValue> values) : values_(values) {}
    bool common(const CellBlock& block, const QmdsValue& value) override {
        block.fill(values_, value);
        return true;
    }
    void value(std::uint64_t cell, const QmdsValue& value) override { values_[cell] = value; }

  private:
    std::span<QmdsValue> values_;
};

}  // namespace

// The product of the list lengths: a block without lists has one cell, one with an empty list has
// none.
std::uint64_t CellBlock::size() const {
    std::uint64_t cells = 1;
    for (const auto& some : steps) cells *= some.size();
    return cells;
}

// All lists but the last one that has several ids give the rows that are dealt out to all cores.
void CellBlock::fill(std::span<QmdsValue> values, const QmdsValue& value) const {
    // Lists with one id only shift the start of the block. With steps {5}, {0, 100} and {0, 1},
    // first is 5 and the cells are 5, 6, 105 and 106.
    std::uint64_t first = 0;
    std::vector<std::span<const std::uint64_t>> lists;
    for (const auto& some : steps)
        if (some.size() == 1)
            first += some.front();
        else
            lists.push_back(some);
    if (lists.empty()) {
        values[first] = value;
        return;
    }
    const auto row = lists.back();
    lists.pop_back();
    // A task fills about FilledAtOnce cells: 327 rows of 100 cells, but a single row when that row
    // alone is longer.
    const std::uint64_t rows = size() / row.size(), atOnce = std::max<std::uint64_t>(1, FilledAtOnce / row.size());
    platform::WorkPool::shared().run((rows + atOnce - 1) / atOnce, [&](std::size_t some, unsigned) {
        for (std::uint64_t i = some * atOnce; i < std::min(rows, (some + 1) * atOnce); ++i) {
            // i is taken apart like a number with mixed digits, last list first. With lists of 2
            // and 3 ids, i = 4 gives 4 % 3 = 1, then 1 % 2 = 1: the second id of both.
            std::uint64_t cell = first, left = i;
            for (const auto list : lists | std::views::reverse) {
                cell += list[left % list.size()];
                left /= list.size();
            }
            for (const std::uint64_t step : row) values[cell + step] = value;
        }
    });
}

ListedCells::ListedCells(CubeConnection& cube, std::function<bool()> goesOn)
    : cube_(cube), all_(cellsOf(cube)), goesOn_(std::move(goesOn)), plainIds_(cube) {
    if (!goesOn_) goesOn_ = [] { return true; };
}

Result<> ListedCells::compute(const Lists& lists, std::span<QmdsValue> values) {
    // values is indexed by cell number, so it needs room for the product of all list lengths.
    Values receiver(values);
    return compute(lists, receiver);
}

Result<> ListedCells::compute(const Lists& lists, Receiver& receiver) {
    TRY(divide(lists));
    std::vector<const Part*> chosen;
    return computeBlocks(receiver, chosen);
}

Result<> ListedCells::divide(const Lists& lists) {
    std::vector<std::uint32_t> common = all_.context().categories;
    isCommon_.clear();
    for (const auto& list : lists) {
        // A lone measure stays out, as it chooses what is added up and doesn't narrow the rows.
        isCommon_.push_back(list.size() == 1 && !cube_.measures.find(list.front()));
        if (isCommon_.back()) common.push_back(list.front());
    }
    const bool isPlain = TRY(plainIds_.setContext(common));
    // If this is false, the ids aren't looked up below: each list becomes one part of the default
    // kind, and plainBlock() turns it down.
    contextIsPlain_ = isPlain && !cube_.virtualCube;

    parts_.assign(lists.size(), {});
    // From the last list to the first: lists of 2, 3 and 4 ids have the steps 12, 4 and 1, so the
    // ids at places 1, 2 and 3 make cell 12 + 8 + 3 = 23.
    std::uint64_t step = 1;
    for (std::size_t i = lists.size(); i-- > 0; step *= lists[i].size())
        for (std::size_t at = 0; at < lists[i].size(); ++at) {
            PlainIds::Id kind;
            if (contextIsPlain_) {
                const PlainIds::Id found = TRY(plainIds_.get(lists[i][at]));
                if (found.plain) kind = found;
            }
            // The category leaves the kind before the comparison, otherwise different categories
            // of one dimension would not fall into the same part.
            const std::uint32_t category = std::exchange(kind.category, 0);
            auto part = std::ranges::find(parts_[i], kind, &Part::kind);
            if (part == parts_[i].end()) part = parts_[i].insert(part, Part{kind, {}, {}, {}});
            part->ids.push_back(lists[i][at]);
            part->categories.push_back(category);
            part->steps.push_back(at * step);
        }
    return {};
}

// Chooses one part of each list after the other.
Result<> ListedCells::computeBlocks(Receiver& receiver, std::vector<const Part*>& chosen) {
    // Each call settles one list, so 2 parts in one list and 3 in the next give 6 blocks. An empty
    // list has no parts; then no block is reached and nothing is told.
    if (chosen.size() < parts_.size()) {
        for (const Part& part : parts_[chosen.size()]) {
            chosen.push_back(&part);
            TRY(computeBlocks(receiver, chosen));
            chosen.pop_back();
        }
        return {};
    }
    if (auto block = plainBlock(chosen)) {
        auto done = compute(*block, receiver);
        // An error and a finished block both end here. After false, no cell of the block has got a
        // value of its own yet, so computeEach() can start from the beginning.
        if (!done || *done) return done ? Result<>() : failed(done);
    }
    return computeEach(chosen, receiver);
}

// Nothing: some cells need more than rows, or a closer look, or there are few.
std::optional<ListedCells::Block> ListedCells::plainBlock(std::span<const Part* const> chosen) {
    if (!contextIsPlain_) return std::nullopt;
    Block block;
    block.measure = cube_.measures.indexOf(all_.context().measure);
    block.reversed = plainIds_.contextReverses();
    bool hasMeasure = false;
    std::vector<const PlainIds::Id*> row(plainIds_.context().begin(), plainIds_.context().end());
    std::vector<bool> named(row.size());
    std::vector<std::uint32_t>& common = block.crosstab.common.categories;
    for (std::size_t i = 0; i < chosen.size(); ++i) {
        const Part& part = *chosen[i];
        // Comes before the lists that are skipped below, because fill() needs the steps of all of
        // them.
        block.cells.steps.push_back(part.steps);
        if (!part.kind.plain) return std::nullopt;
        if (isCommon_[i]) continue;
        const bool isAlone = part.ids.size() == 1;
        // A lone id needs no axis: its step moves the whole crosstab instead.
        if (isAlone) block.crosstab.firstCell += part.steps.front();
        if (part.kind.measure != PlainIds::NoMeasure) {
            // A block has room for one measure. A second list with a measure, or a part of several
            // ids with one, is left to computeEach().
            if (std::exchange(hasMeasure, true) || !isAlone) return std::nullopt;
            block.measure = part.kind.measure;
            continue;
        }
        const std::size_t dimension = part.kind.dimension;
        if (named[dimension]) return std::nullopt;
        named[dimension] = true;
        row[dimension] = &part.kind;
        block.reversed |= part.kind.reverses;
        if (isAlone)
            common.push_back(part.categories.front());
        else
            block.crosstab.axes.push_back({dimension, part.categories, part.steps});
    }
    for (std::size_t i = 0; i < row.size(); ++i)
        if (row[i] && !named[i]) common.push_back(row[i]->category);
    std::erase(common, 0u);
    std::ranges::sort(common);
    // A measure that isn't found has an index past the end, which must be caught before
    // cube_.measures is read with it.
    if (block.measure >= cube_.measures.size() || !plainIds_.isPlainMeasure(block.measure)) return std::nullopt;
    if (block.cells.size() < FewCells) return std::nullopt;
    const auto partition = plainIds_.partitionOf(block.measure, row);
    if (!partition) return std::nullopt;
    block.crosstab.common.partition = *partition;
    return block;
}

// False: the cells must be asked for one by one.
Result<bool> ListedCells::compute(Block& block, Receiver& receiver) {
    MeasureRows& rows = all_.measures();
    const MeasureEntry& measure = cube_.measures[block.measure];
    const Cells::Look look = all_.lookOf(block.measure);
    const auto shown = [&](const ValueParts& parts) {
        return all_.shown(look, block.reversed, rows.finish(measure, parts));
    };
    const auto& columns = rows.columnsOf(block.measure);
    std::vector<CrosstabPass::Portions> found(columns.size());
    // One pass for each column. If one can't be done this way, the whole block is given back,
    // which is possible because nothing has been told so far.
    for (std::size_t column = 0; column < columns.size(); ++column) {
        block.crosstab.common.column = columns[column].owner;
        block.crosstab.common.fold = foldOf(columns[column]);
        auto done = CrosstabPass(cube_, all_.stored(), goesOn_).run(block.crosstab, found[column]);
        if (!done || !*done) return done;
    }
    // Must be told before the threads start, because their values replace it in the cells that
    // have rows.
    if (!receiver.common(block.cells, shown(missingParts()))) return false;
    platform::WorkPool::shared().run(found.front().size(), [&](std::size_t portion, unsigned) {
        // A cell may have rows in some columns only.
        if (columns.size() > 1)
            for (auto& some : found) std::ranges::sort(some[portion], {}, &CrosstabPass::Cell::number);
        // The next cell of each column. With cells 3 and 7 in one column and 7 and 9 in another, 3
        // gets the first part alone, 7 both and 9 the second alone. This needs a cell to be in the
        // same portion for all columns.
        std::vector<std::size_t> next(columns.size());
        for (;;) {
            // The largest number marks the end: it remains when no column has a cell left.
            std::uint64_t cell = ~std::uint64_t{0};
            for (std::size_t column = 0; column < columns.size(); ++column)
                if (next[column] < found[column][portion].size())
                    cell = std::min(cell, found[column][portion][next[column]].number);
            if (cell == ~std::uint64_t{0}) return;
            ValueParts parts = missingParts();
            for (std::size_t column = 0; column < columns.size(); ++column) {
                const auto& some = found[column][portion];
                if (next[column] == some.size() || some[next[column]].number != cell) continue;
                parts[column] = some[next[column]++].total.number(foldOf(columns[column]), columns[column].decimals);
            }
            receiver.value(cell, shown(parts));
        }
    });
    return true;
}

Result<> ListedCells::computeEach(std::span<const Part* const> chosen, Receiver& receiver) {
    std::vector<std::uint64_t> numbers;
    std::vector<std::uint32_t> ids(chosen.size());
    std::optional<ManyCells> cells(std::in_place, cube_, goesOn_);
    const auto tell = [&]() -> Result<> {
        std::vector<QmdsValue> values(numbers.size(), QmdsValue::absent(qmds::State::Unset));
        // Not compute(), which could recognise the same lists again and come back here without
        // end.
        TRY(cells->computeEach(values));
        for (std::size_t i = 0; i < values.size(); ++i) receiver.value(numbers[i], values[i]);
        numbers.clear();
        // A ManyCells keeps what was added to it, so the next lot needs a new one.
        cells.emplace(cube_, goesOn_);
        return {};
    };
    std::vector<std::size_t> at(chosen.size());
    for (std::size_t list = 0;;) {
        std::uint64_t cell = 0;
        for (std::size_t i = 0; i < chosen.size(); ++i) {
            ids[i] = chosen[i]->ids[at[i]];
            cell += chosen[i]->steps[at[i]];
        }
        if (receiver.wants(cell)) {
            cells->add(ids);
            numbers.push_back(cell);
            if (numbers.size() == CellsAtOnce) TRY(tell());
        }
        // Counts up with the last list fastest. A list that runs over goes back to 0 and moves the
        // one before it; when the first runs over, list is 0 and the last lot is told.
        for (list = chosen.size(); list > 0; --list) {
            if (++at[list - 1] < chosen[list - 1]->ids.size()) break;
            at[list - 1] = 0;
        }
        if (list == 0) return tell();
    }
}

std::optional<ListedCells::Lists> listsOf(std::span<const std::uint32_t> ids, std::span<const std::uint32_t> ends) {
    const std::size_t cells = ends.size(), width = cells == 0 ? 0 : ends[0];
    if (width == 0 || ids.size() != cells * width) return std::nullopt;
    // All cells must have equally many ids: with a width of 3 the ends are 3, 6, 9.
    for (std::size_t cell = 0; cell < cells; ++cell)
        if (ends[cell] != (cell + 1) * width) return std::nullopt;
    if (width == 1) return ListedCells::Lists{{ids.begin(), ids.end()}};
    const auto idOf = [&](std::size_t cell, std::size_t list) { return ids[cell * width + list]; };

    // An id of each list stays for as many cells as the lists that change faster have combinations.
    struct Column {
        std::size_t list, stays;
    };
    std::vector<Column> columns;
    for (std::size_t list = 0; list < width; ++list) {
        std::size_t stays = 1;
        while (stays < cells && idOf(stays, list) == idOf(0, list)) ++stays;
        columns.push_back({list, stays});
    }
    // The slowest list comes first, so that the cell numbers ListedCells gives are the places of
    // the cells in ids. For (A,x), (A,y), (B,x), (B,y) the stays are 2 and 1, and the lists {A, B}
    // and {x, y}.
    std::ranges::stable_sort(columns, std::ranges::greater(), &Column::stays);
    ListedCells::Lists lists;
    std::size_t whole = cells;  // cells after which the list begins anew
    for (const auto& [list, stays] : columns) {
        if (whole % stays != 0) return std::nullopt;
        auto& found = lists.emplace_back();
        // The first round gives the list. The loops below compare it with each cell, since later
        // rounds may differ.
        for (std::size_t cell = 0; cell < whole; cell += stays) found.push_back(idOf(cell, list));
        for (std::size_t cell = 0, at = 0; cell < cells; at = at + 1 == found.size() ? 0 : at + 1)
            for (const std::size_t end = cell + stays; cell < end; ++cell)
                if (idOf(cell, list) != found[at]) return std::nullopt;
        whole = stays;
    }
    // More than 1 is left when neighbouring cells are the same: (A,x) twice has stays of 2 for
    // both lists. Such cells aren't combinations of the lists found.
    if (whole != 1) return std::nullopt;
    return lists;
}

}  // namespace local
