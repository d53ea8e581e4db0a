/*
 * Values for many cells, with as few passes over the rows as it can. compute() hands cells that
 * are all combinations of some lists to ListedCells; the others go to computeEach(). There
 * addPlain() gathers the cells that need nothing but rows into groups by measure and partition,
 * which computePlain() reads together. What is left goes to computeOthers(), which fetches rows
 * ahead and then asks Cells for one value after the other. Values are written at the place where
 * the cell was added.
 */
#include "dataserver/local/engine/manycells.h"

#include <algorithm>
#include <cassert>

#include "dataserver/local/context.h"
#include "dataserver/local/engine/listedcells.h"

namespace local {

using qmds::Number;
using qmds::State;

namespace {

constexpr std::size_t MostWanted = 200'000;  // totals to be found in one go

}  // namespace

ManyCells::ManyCells(CubeConnection& cube, std::function<bool()> goesOn)
    : cube_(cube), all_(cellsOf(cube)), goesOn_(std::move(goesOn)), plainIds_(cube) {
    if (!goesOn_) goesOn_ = [] { return true; };
}

ManyCells::Plain& ManyCells::groupOf(std::size_t measure, std::uint16_t partition) {
    const auto found = std::ranges::find_if(
        plain_, [&](const Plain& one) { return one.measure == measure && one.group.partition == partition; });
    if (found != plain_.end()) return *found;
    Plain& added = plain_.emplace_back();
    added.measure = measure;
    added.group.partition = partition;
    added.group.dimensions = cube_.dimensions.size();
    // The reference holds until the next group is added, as plain_ may move then.
    return added;
}

// False: the cell needs more than rows, or a closer look.
bool ManyCells::addPlain(std::size_t cell) {
    row_.assign(cube_.dimensions.size(), nullptr);
    std::size_t measure = CellRequest::NoMeasure;
    bool reversed = plainIds_.contextReverses();
    for (const std::uint32_t id : idsOf(cell)) {
        const auto found = plainIds_.find(id);
        // No group is touched before all checks have passed, so a cell that is turned down here
        // leaves nothing behind.
        if (!found || !(*found)->plain) return false;
        const PlainIds::Id& known = **found;
        if (known.measure != PlainIds::NoMeasure) {
            if (measure != CellRequest::NoMeasure) return false;
            measure = known.measure;
            continue;
        }
        reversed |= known.reverses;
        const PlainIds::Id*& named = row_[known.dimension];
        // Category 0 gives way to any other one: 0 and 7 in either order give 7, and 7 twice is
        // fine, but 7 and 9 leave the cell to computeOthers().
        if (!named || named->category == 0)
            named = &known;
        else if (known.category != 0 && known.category != named->category)
            return false;
    }
    // The context counts just for dimensions that the cell doesn't name itself.
    for (std::size_t i = 0; i < row_.size(); ++i)
        if (!row_[i]) row_[i] = plainIds_.context()[i];
    if (measure == CellRequest::NoMeasure) measure = cube_.measures.indexOf(all_.context().measure);
    if (measure == cube_.measures.size() || !plainIds_.isPlainMeasure(measure)) return false;
    const auto partition = plainIds_.partitionOf(measure, row_);
    if (!partition) return false;
    Plain& plain = groupOf(measure, *partition);
    // One entry for each dimension, also where there is no category. With 3 dimensions the third
    // cell of a group has entries 6 to 8; cells and reversed must grow in the same order.
    for (const PlainIds::Id* known : row_) plain.group.categories.push_back(known ? known->category : 0);
    plain.cells.push_back(static_cast<std::uint32_t>(cell));
    plain.reversed.push_back(reversed);
    return true;
}

Result<> ManyCells::computePlain(std::span<QmdsValue> values) {
    CellPass pass(cube_, all_.stored(), goesOn_);
    MeasureRows& rows = all_.measures();
    for (Plain& plain : plain_) {
        const MeasureEntry& measure = cube_.measures[plain.measure];
        const auto& columns = rows.columnsOf(plain.measure);
        // Columns are read one after the other, so the parts of all cells are kept until the last
        // one is there and finish() can join them.
        std::vector<ValueParts> parts(plain.cells.size(), missingParts());
        for (std::size_t column = 0; column < columns.size(); ++column) {
            plain.group.column = columns[column].owner;
            plain.group.fold = foldOf(columns[column]);
            TRY(pass.run(plain.group));
            for (std::size_t i = 0; i < parts.size(); ++i)
                parts[i][column] = plain.group.totals[i].number(plain.group.fold, columns[column].decimals);
        }
        all_.stored().trim();
        const Cells::Look look = all_.lookOf(plain.measure);
        for (std::size_t i = 0; i < parts.size(); ++i)
            values[plain.cells[i]] = all_.shown(look, plain.reversed[i], rows.finish(measure, parts[i]));
    }
    return {};
}

// Finds out what the cells need of stored rows and gets it in one go, then computes them one by one. Cells that need
// much come in several lots.
Result<> ManyCells::computeOthers(std::span<const std::uint32_t> cells, std::span<QmdsValue> values) {
    while (!cells.empty()) {
        std::vector<RowQuery> wanted;
        std::size_t lot = 0;
        // wanted is empty at first, so a lot has at least one cell and the loop comes to an end.
        // The last cell of a lot may take it beyond MostWanted.
        for (; lot < cells.size() && wanted.size() < MostWanted; ++lot) {
            auto request = all_.request(idsOf(cells[lot]));
            // A cell whose request fails adds nothing here; it gets its state Error below and
            // doesn't stop the others.
            if (request) (void)all_.dispatcher().collect(*request, wanted);
            if (!goesOn_()) return fail(Error::Interrupted, Location::Query);
        }
        TRY(prefetch(cube_, all_.stored(), wanted, goesOn_));
        for (const std::uint32_t cell : cells.first(lot)) {
            if (!goesOn_()) return fail(Error::Interrupted, Location::Query);
            auto value = all_.value(idsOf(cell), false);
            values[cell] = value ? *value : QmdsValue::absent(State::Error);
        }
        all_.stored().trim();
        cells = cells.subspan(lot);
    }
    return {};
}

Result<> ManyCells::compute(std::span<QmdsValue> values) {
    assert(values.size() == size());
    // ListedCells numbers its cells in the order in which they were added here, so values can be
    // passed on as it is. With fewer than FewCells cells, plainBlock() would take no block anyway.
    if (const auto lists = size() < FewCells ? std::nullopt : listsOf(ids_, ends_))
        return ListedCells(cube_, goesOn_).compute(*lists, values);
    return computeEach(values);
}

Result<> ManyCells::computeEach(std::span<QmdsValue> values) {
    assert(values.size() == size());
    auto contextIsPlain = TRY(plainIds_.setContext(all_.context().categories));
    std::vector<std::uint32_t> others;
    // If the context isn't plain, no cell can be, and all go to computeOthers().
    for (std::size_t cell = 0; cell < size(); ++cell)
        if (!contextIsPlain || !addPlain(cell)) others.push_back(static_cast<std::uint32_t>(cell));
    TRY(computePlain(values));
    return computeOthers(others, values);
}

}  // namespace local
