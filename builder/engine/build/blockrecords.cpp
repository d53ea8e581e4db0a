/*
 * Turns the rows of a block into records, with threads that each write a piece of one shared
 * buffer. The constructor settles where the numbers and values of each column lie. addTo then
 * makes the plan learn the categories of open rows, writes the pieces in parallel, repeats alone
 * those that met an unknown category, and closes the gaps. The threads share the plan, so they
 * must not make it find new places.
 */
#include "builder/engine/build/blockrecords.h"

#include <cstring>

namespace engine {

BlockRecords::BlockRecords(CubePlan& plan, const RowPlaces& places, const ValuesOf& valuesOf)
    : plan_(plan), places_(places) {
    for (const CubePlan::DimensionPlan& dimension : plan.dimensions())
        numbers_.push_back(places.of(*dimension.categories));
    const auto column = [&valuesOf](Ref<Measure> measure) {
        const std::vector<double>* const values = valuesOf(measure);
        return values ? values->data() : nullptr;
    };
    for (const CubePlan::MeasurePlan& measure : plan.measures()) {
        if (measure.slot < 0 || measure.hidden) continue;
        const bool weighs = measure.measure->weight && !measure.weighedByCell;
        columns_.push_back({static_cast<std::size_t>(measure.slot), column(measure.measure), measure.ownWeight, weighs,
                            weighs ? column(measure.measure->weight) : nullptr});
    }
}

void BlockRecords::addTo(WorkSet& records) {
    // Most categories come for the first time in rows that were open.
    for (std::size_t piece = 0; piece < places_.pieces(); ++piece)
        for (const std::uint32_t row : places_.openRows(piece)) takes(row, true);

    // Each piece writes where its records lie when no row is left out.
    const std::size_t size = plan_.layout().size();
    // Room for every row, even those that the cube leaves out; the surplus is given back at the
    // end.
    std::byte* const room = records.add(places_.rows());
    std::vector<std::optional<std::size_t>> written(places_.pieces());
    places_.inPieces([&](const RowPiece& piece, unsigned) {
        written[piece.number] = write(piece, room + piece.first * size, false);
    });
    std::size_t count = 0;
    for (std::size_t number = 0; number < written.size(); ++number) {
        const RowPiece piece = places_.piece(number);
        std::byte* const first = room + piece.first * size;
        // The repeated pass may find places, so it always has a result to dereference. It starts
        // the piece over, and earlier moves haven't reached its room, since records only move
        // towards the front.
        const std::size_t added = written[number] ? *written[number] : *write(piece, first, true);
        // If piece 0 has rows 0 to 99 and 90 were taken, piece 1 moves from record 100 to 90. Both
        // ranges can overlap, hence memmove.
        if (count != piece.first) std::memmove(room + count * size, first, added * size);
        count += added;
    }
    records.drop(places_.rows() - count);
}

// Whether the cube takes a row. The plan has to find the place of each category once, which changes it: threads, which
// may not do that, get no answer then.
std::optional<bool> BlockRecords::takes(std::size_t row, bool mayFind) {
    if (places_.isDiscarded(row)) return false;
    for (std::size_t i = 0; i < numbers_.size(); ++i) {
        CubePlan::DimensionPlan& dimension = plan_.dimensions()[i];
        const CategoryNumber number = numbers_[i] ? numbers_[i][row] : NoCategory;
        // Has to stand before place(), which would enter the unknown category into the plan.
        if (!mayFind && !plan_.knowsPlace(dimension, number)) return std::nullopt;
        if (plan_.place(dimension, number) == CubePlan::DroppedRow) return false;
    }
    return true;
}

// Tells how many records there are.
std::optional<std::size_t> BlockRecords::write(const RowPiece& piece, std::byte* records, bool mayFind) {
    std::vector<std::size_t> rows;
    rows.reserve(piece.end - piece.first);
    for (std::size_t row = piece.first; row < piece.end; ++row) {
        const std::optional<bool> taken = takes(row, mayFind);
        if (!taken) return std::nullopt;
        if (!*taken) continue;
        // Counts the rows taken, not those seen: if the first row of a piece is left out, the
        // second one fills record 0.
        const RecordView record(records + rows.size() * plan_.layout().size(), plan_.layout());
        for (std::size_t i = 0; i < numbers_.size(); ++i)
            plan_.file(plan_.dimensions()[i], i, numbers_[i] ? numbers_[i][row] : NoCategory, record);
        rows.push_back(row);
    }
    writeValues(records, rows);
    return rows.size();
}

void BlockRecords::writeValues(std::byte* records, const std::vector<std::size_t>& rows) const {
    const RecordLayout& layout = plan_.layout();
    for (const Column& column : columns_)
        for (std::size_t i = 0; i < rows.size(); ++i) {
            const RecordView record(records + i * layout.size(), layout);
            double& value = record.value(column.slot) = column.values ? column.values[rows[i]] : NoValue;
            if (column.ownWeight < 0) continue;
            // A value without a weight doesn't count.
            const double weight = !column.weighs ? 1 : column.weights ? column.weights[rows[i]] : NoValue;
            // A value of 5 without a weight becomes missing, and so does its weight. A missing
            // value with weight 3 loses the weight too, so sums of weights cover only values that
            // count. Nothing is multiplied here.
            if (std::isnan(weight)) value = NoValue;
            record.value(column.ownWeight) = std::isnan(value) ? NoValue : weight;
        }
}

}  // namespace engine
