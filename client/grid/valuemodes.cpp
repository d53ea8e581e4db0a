// Cells as shares of their totals.
#include <map>

#include "client/grid/cellreader.h"
#include "client/grid/valuemodes.h"
#include "dataserver/util/arithmetic.h"

namespace grid {

namespace {

// A true flag means that this part of the cell's address is replaced by its total. RowTotal keeps
// the row and replaces the column, so a cell of 20 in a row that totals 80 becomes 0.25.
constexpr Replaced modes[] = {
    {ValueMode::RowTotal, false, true, false, TotalOf::WholeAxis},
    {ValueMode::ColumnTotal, true, false, false, TotalOf::WholeAxis},
    {ValueMode::LayerTotal, true, true, false, TotalOf::WholeAxis},
    {ValueMode::GrandTotal, true, true, true, TotalOf::WholeAxis},
    {ValueMode::RowSubtotal, false, true, false, TotalOf::InnermostGroup},
    {ValueMode::ColumnSubtotal, true, false, false, TotalOf::InnermostGroup},
};

// Where the total of each row or column is found among the few that there are.
struct Totals {
    // `places` has one entry for each position of the half, an index into the `count` totals in
    // `side`.
    Side side;
    std::vector<std::uint32_t> places;
    std::uint32_t count = 0;
};

// States pass through; a total of 0 gives a division by zero.
QmdsValue share(const QmdsValue& value, const QmdsValue& total) {
    // The cell's own state wins over the total's: a missing cell stays missing even where the
    // total has a state of its own.
    const qmds::Number part = qmds::unpack(value), whole = qmds::unpack(total);
    if (!part.present()) return value;
    return whole.present() ? qmds::pack(qmds::divide(part, whole)) : total;
}

}  // namespace

const Replaced& replacedBy(ValueMode mode) {
    // The result of the search is used unchecked, so a new mode needs its line in the table before
    // it is passed here.
    return *std::ranges::find(modes, mode, &Replaced::mode);
}

void CellReader::divideByTotals(const Half& rows, const Half& columns, std::span<QmdsValue> out) const {
    const Replaced& replaced = replacedBy(state_.settings.valueMode);
    const auto totalsOf = [&](const Half& half) {
        Totals totals;
        std::map<Tuple, std::uint32_t> known;
        for (const Position position : half.positions) {
            Tuple tuple = totalAt(state_, half.axis, position, list_, replaced.which);
            // Positions with the same total share one place, so that total is read once. Totals A,
            // A, B give the places 0, 0, 1 and a count of 2.
            const auto [place, isNew] = known.try_emplace(std::move(tuple), totals.count);
            // The tuple may have been moved into the map by now, so it is taken from the map's
            // key.
            if (isNew) totals.side.add(totals.count++, place->first);
            totals.places.push_back(place->second);
        }
        totals.side.close();
        return totals;
    };
    const auto asItIs = [](const Half& half) {
        // Nothing is replaced here, so each position is its own total and the places count up from
        // 0.
        Totals totals{half.side, {}, static_cast<std::uint32_t>(half.positions.size())};
        for (std::uint32_t place = 0; place < totals.count; ++place) totals.places.push_back(place);
        return totals;
    };
    const Totals rowTotals = replaced.rows ? totalsOf(rows) : asItIs(rows);
    const Totals columnTotals = replaced.columns ? totalsOf(columns) : asItIs(columns);
    const Tuple layer = replaced.layer
                            ? totalAt(state_, state_.axis(AxisId::Layers), layer_, List::Current, TotalOf::WholeAxis)
                            : layerTuple_;
    // The product is taken in std::size_t, as two 32-bit counts could overflow. What the reading
    // leaves untouched stays Missing.
    std::vector<QmdsValue> totals(std::size_t{rowTotals.count} * columnTotals.count,
                                  QmdsValue::absent(qmds::State::Missing));
    readCells(state_.cube, rowTotals.side, columnTotals.side, layer, columnTotals.count, totals);
    std::size_t cell = 0;
    // `out` must already hold the cells, row by row, and is overwritten in place. With 3 column
    // totals, row place 1 and column place 2 lead to total 1 * 3 + 2 = 5.
    for (const std::uint32_t row : rowTotals.places)
        for (const std::uint32_t column : columnTotals.places) {
            out[cell] = share(out[cell], totals[std::size_t{row} * columnTotals.count + column]);
            ++cell;
        }
}

}  // namespace grid
