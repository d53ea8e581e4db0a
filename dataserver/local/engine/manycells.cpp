#include "dataserver/local/engine/manycells.h"

#include <algorithm>

#include "dataserver/local/context.h"

namespace local {

using qmds::Number;
using qmds::State;

namespace {

constexpr std::size_t MostWanted = 200'000;  // totals to be found in one go

}  // namespace

ManyCells::ManyCells(CubeConnection& cube, std::function<bool()> goesOn)
    : cube_(cube), all_(cellsOf(cube)), goesOn_(std::move(goesOn)), plainMeasures_(cube.measures.size(), -1) {
    if (!goesOn_) goesOn_ = [] { return true; };
}

const ManyCells::Known& ManyCells::lookUp(std::uint32_t id) {
    const auto [place, isNew] = known_.try_emplace(id);
    Known& known = place->second;
    if (!isNew) return known;
    if (const std::size_t measure = cube_.measures.indexOf(id); measure != cube_.measures.size()) {
        known.measure = static_cast<std::uint32_t>(measure);
        known.plain = cube_.measures[measure].visible;
        return known;
    }
    std::vector<Coordinate> found;
    std::size_t none = CellRequest::NoMeasure;
    if (!all_.add(id, none, found)) return known;  // the single query tells why
    const Coordinate& one = found.front();
    const DimensionEntry& dimension = cube_.dimensions[one.dimension];
    const CategoryRecord& category = one.category;
    const bool isRoot = id == dimension.root;
    if (const auto shutOut = all_.isShutOut(one); !shutOut || *shutOut) return known;
    known.plain = !(dimension.flags & qmds::FlagMeasure) && !one.isCalculated() && !one.spansPartitions &&
                  (isRoot || one.isGroup || category.parents != 0 || category.alternateParents != 0);
    known.reverses = (category.flags & qmds::FlagDebit) != 0;
    known.dimension = one.dimension;
    known.category = isRoot ? 0 : id;
    known.partition = category.partition;
    known.partitionLevel = category.partitionLevel;
    return known;
}

bool ManyCells::isPlain(std::size_t measure) {
    signed char& plain = plainMeasures_[measure];
    // Rows filed at the coordinates themselves are asked for by single queries.
    if (plain < 0) plain = all_.measures().isPlain(measure) && cube_.measures[measure].rollup != 0;
    return plain != 0;
}

ManyCells::Plain& ManyCells::groupOf(std::size_t measure, std::uint16_t partition) {
    const auto found = std::ranges::find_if(
        plain_, [&](const Plain& one) { return one.measure == measure && one.group.partition == partition; });
    if (found != plain_.end()) return *found;
    Plain& added = plain_.emplace_back();
    added.measure = measure;
    added.group.partition = partition;
    added.group.dimensions = cube_.dimensions.size();
    return added;
}

// False: the cell needs more than rows, or a closer look.
bool ManyCells::addPlain(std::size_t cell) {
    if (!contextIsPlain_) return false;
    row_ = context_;
    std::size_t measure = CellRequest::NoMeasure;
    for (const std::uint32_t id : idsOf(cell)) {
        const Known& known = lookUp(id);
        if (!known.plain) return false;
        if (known.measure != Nowhere) {
            if (measure != CellRequest::NoMeasure) return false;
            measure = known.measure;
            continue;
        }
        const Known*& named = row_[known.dimension];
        if (!named || named->category == 0)
            named = &known;
        else if (known.category != 0 && known.category != named->category)
            return false;
    }
    for (std::size_t i = 0; i < row_.size(); ++i)
        if (!row_[i]) row_[i] = unnamed_[i];
    if (measure == CellRequest::NoMeasure) measure = cube_.measures.indexOf(all_.context().measure);
    if (measure == cube_.measures.size() || !isPlain(measure)) return false;

    std::uint16_t level = 0, partition = cube_.partitions.size() == 1 ? cube_.partitions[0].number : 0;
    bool reversed = false;
    for (const Known* known : row_) {
        if (!known) continue;
        reversed |= known->reverses;
        if (known->partitionLevel == 0 || known->partitionLevel < level) continue;
        if (known->partitionLevel == level && known->partition != partition) return false;
        level = known->partitionLevel;
        partition = known->partition;
    }
    if (cube_.partitions.size() > 1 && (needsDetails(cube_.measures[measure]) || all_.stored().isMasked()))
        partition = RowQuery::AllDetails;
    Plain& plain = groupOf(measure, partition);
    for (const Known* known : row_) plain.group.categories.push_back(known ? known->category : 0);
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
        std::vector<ValueParts> parts(plain.cells.size(), missingParts());
        for (std::size_t column = 0; column < columns.size(); ++column) {
            plain.group.column = columns[column].owner;
            plain.group.fold = foldOf(columns[column]);
            LOCAL_TRY(pass.run(plain.group));
            for (std::size_t i = 0; i < parts.size(); ++i)
                parts[i][column] = plain.group.totals[i].number(plain.group.fold, columns[column].decimals);
        }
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
        for (; lot < cells.size() && wanted.size() < MostWanted; ++lot) {
            auto request = all_.request(idsOf(cells[lot]));
            if (request) (void)all_.dispatcher().collect(*request, wanted);
            if (!goesOn_()) return fail(Error::Interrupted, Location::Query);
        }
        LOCAL_TRY(prefetch(cube_, all_.stored(), wanted, goesOn_));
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
    context_.assign(cube_.dimensions.size(), nullptr);
    for (const std::uint32_t id : all_.context().categories) {
        const Known& known = lookUp(id);
        contextIsPlain_ &= known.plain && known.measure == Nowhere && (!context_[known.dimension]);
        if (contextIsPlain_) context_[known.dimension] = &known;
    }
    unnamed_.assign(cube_.dimensions.size(), nullptr);
    for (std::size_t i = 0; i < cube_.dimensions.size(); ++i) {
        const DimensionEntry& dimension = cube_.dimensions[i];
        if ((dimension.flags & qmds::FlagMeasure) || dimension.effectiveRoot == 0) continue;
        unnamed_[i] = &lookUp(dimension.effectiveRoot);
        contextIsPlain_ &= unnamed_[i]->plain;
    }
    std::vector<std::uint32_t> others;
    for (std::size_t cell = 0; cell < size(); ++cell)
        if (!addPlain(cell)) others.push_back(static_cast<std::uint32_t>(cell));
    LOCAL_TRY(computePlain(values));
    return computeOthers(others, values);
}

}  // namespace local
