/*
 * Fills a block of cells in passes, each of which writes only the cells that are its own. The
 * constructor works out once what stands on the layer; for each block, describe() then gives every
 * row and column a kind and collects the coordinates of the plain ones. Plain cells are read from
 * the cube first, then calculations, ranks and forecasts are laid over what is still missing.
 * Forecasts read their history through a second reader over List::Actual, so read() can be entered
 * again from within itself.
 */
#include "client/grid/cellreader.h"

#include <algorithm>
#include <map>
#include <optional>

#include "client/grid/expressions.h"
#include "client/grid/forecast.h"
#include "client/grid/totals.h"
#include "client/support/setquery.h"
#include "dataserver/util/arithmetic.h"

namespace grid {

// The layer is a position of List::Current whatever list the rows and columns are read from.
// Without leaves it stays plain and adds no coordinates.
CellReader::CellReader(const GridState& state, List list, Position layer) : state_(state), list_(list), layer_(layer) {
    std::vector<Axis::Home> leaves;
    state.axis(AxisId::Layers).leavesAt(layer, List::Current, leaves);
    if (!leaves.empty()) layerLine_ = lineOf(state.axis(AxisId::Layers), layer, leaves, layerTuple_);
}

// ---- What stands on rows and columns

CellReader::Line CellReader::lineOf(const Axis& axis, Position position, const std::vector<Axis::Home>& leaves,
                                    Tuple& tuple) const {
    if (leaves.empty()) {  // "Other"
        // Having no leaves is not enough to be "Other": a position outside the list has none
        // either, and is given the kind that no pass fills.
        if (position < 0 || position >= axis.count(list_)) return {Kind::None};
        tuple = gatheredTuple(axis);
        return {};
    }
    Line line;
    for (const Axis::Home& leaf : leaves) {
        // A leaf that adds its coordinates leaves the kind as it is, so a line stays plain only
        // when all its leaves do so.
        if (addCoordinates(state_, axis, leaf, tuple.ids)) continue;
        // The calculation may be the leaf or stand over it.
        MemberTree::Node node = leaf.node;
        while (axis.group(leaf).tree->category(node) != 0) node = axis.group(leaf).tree->parent(node);
        const MemberId member = axis.member({leaf.block, leaf.group, node});
        const MemberKind kind = axis.kind(member);
        const Kind here = kind == MemberKind::Rank         ? Kind::Rank
                          : kind == MemberKind::Forecast   ? Kind::Forecast
                          : kind == MemberKind::Calculated ? Kind::Calculated
                                                           : Kind::None;
        // This check has to come before the next one, which would let a forecast simply replace a
        // rank found earlier.
        if (here >= Kind::Rank && line.kind >= Kind::Rank) return {Kind::None};  // they have no value together
        // The order of the enumerators decides which member makes the line special: with a
        // calculated member in one group and a rank in another, the line becomes a rank, in
        // whichever order they are found.
        if (here > line.kind) line = {here, member};
    }
    return line;
}

CellReader::Half CellReader::describe(AxisId id, const Positions& positions) const {
    Half half{state_.axis(id), positions, {}, {}, true};
    std::vector<Axis::Home> leaves;
    Tuple tuple;
    for (std::size_t i = 0; i < positions.size(); ++i) {
        tuple.ids.clear();
        tuple.rollups.clear();
        half.axis.leavesAt(positions[i], list_, leaves);
        const Line line = lineOf(half.axis, positions[i], leaves, tuple);
        if (line.kind == Kind::Plain) {
            // The index within the block goes along with the coordinates, since lines that are not
            // plain are left out and would otherwise shift those after them.
            half.side.add(static_cast<std::uint32_t>(i), tuple);
        } else if (half.isPlain) {
            half.isPlain = false;
            // The lines are only stored from the first special one on. If that is the third of
            // five, all five entries are made here, and the first two are rightly plain by
            // default.
            half.lines.resize(positions.size());
        }
        if (!half.isPlain) half.lines[i] = line;
    }
    half.side.close();
    return half;
}

void CellReader::read(const Positions& rows, const Positions& columns, std::span<QmdsValue> out) const {
    // A cell that no later pass fills reads as missing; the passes rely on this and simply skip
    // what has no value.
    std::fill(out.begin(), out.end(), QmdsValue::absent(qmds::State::Missing));
    const Half rowHalf = describe(AxisId::Rows, rows), columnHalf = describe(AxisId::Columns, columns);
    if (layerLine_.kind == Kind::Plain) {
        readCells(state_.cube, rowHalf.side, columnHalf.side, layerTuple_, columns.size(), out);
        // Dividing has to come before the other passes, while the block holds nothing but cells
        // from the cube. Ranks and the results of programs must not be divided here.
        if (state_.settings.valueMode != ValueMode::Values) divideByTotals(rowHalf, columnHalf, out);
    }
    if (rowHalf.isPlain && columnHalf.isPlain && layerLine_.kind == Kind::Plain) return;
    readCalculated(rowHalf, columnHalf, out);
    readRanks(rowHalf, columnHalf, out);
    readForecasts(rowHalf, columnHalf, out);
}

namespace {

template <class Half>
auto lineAt(const Half& half, std::size_t place) {
    // A plain half has no stored lines to index, so a default one is returned. The type is taken
    // from the vector because Line is private to CellReader and can't be named here.
    return half.isPlain ? typename decltype(half.lines)::value_type() : half.lines[place];
}

}  // namespace

// ---- Calculations

namespace {

Position positionFor(const Axis& axis, Position position, List list) {
    // Calculations are asked in actual positions; "Other" is passed on as its own marker instead
    // of being converted.
    return axis.isOther(position, list) ? OtherPosition : axis.toActual(position, list);
}

}  // namespace

void CellReader::readCalculated(const Half& rows, const Half& columns, std::span<QmdsValue> out) const {
    std::vector<std::uint8_t> programs;
    std::vector<std::size_t> cells;
    const Position layer = state_.axis(AxisId::Layers).toActual(layer_);
    for (std::size_t row = 0; row < rows.positions.size(); ++row)
        for (std::size_t column = 0; column < columns.positions.size(); ++column) {
            // The highest kind of row, column and layer decides. Where a calculated row meets a
            // rank, the cell is left to readRanks().
            const Kind most = std::max({lineAt(rows, row).kind, lineAt(columns, column).kind, layerLine_.kind});
            if (most != Kind::Calculated) continue;
            QmdsValue& value = out[row * columns.positions.size() + column];
            // All programs are written into one buffer. If it holds 40 bytes and a program that
            // fails leaves it at 52, it is cut back to 40 below; otherwise the stray bytes would
            // be run as part of the next program.
            const auto before = programs.size();
            switch (state_.calculations->program(positionFor(rows.axis, rows.positions[row], list_),
                                                 positionFor(columns.axis, columns.positions[column], list_), layer,
                                                 programs)) {
                case CellProgram::Program:
                    cells.push_back(row * columns.positions.size() + column);
                    // This continues the loop over the columns and so passes by the cut, which
                    // keeps the finished program.
                    continue;
                case CellProgram::Error:
                    value = QmdsValue::absent(qmds::State::Error);
                    break;
                default:
                    break;
            }
            programs.resize(before);
        }
    if (cells.empty()) return;
    // One call runs all programs. It gets their number, and its values are matched to the cells by
    // order alone, so a cell may be noted only when its program stays in the buffer.
    const std::vector<QmdsValue> values = state_.cube.values(programs, static_cast<std::uint32_t>(cells.size()));
    for (std::size_t i = 0; i < cells.size(); ++i) out[cells[i]] = values[i];
}

// ---- Ranks

void CellReader::readRanks(const Half& rows, const Half& columns, std::span<QmdsValue> out) const {
    if (rows.isPlain && columns.isPlain) return;
    for (std::size_t row = 0; row < rows.positions.size(); ++row)
        for (std::size_t column = 0; column < columns.positions.size(); ++column) {
            const Line ofRow = lineAt(rows, row), ofColumn = lineAt(columns, column);
            if (ofRow.kind != Kind::Rank && ofColumn.kind != Kind::Rank) continue;
            QmdsValue& value = out[row * columns.positions.size() + column];
            // If both are ranks, the row counts as the rank and the column as the other, so the
            // check below catches that case too.
            const Line& other = ofRow.kind == Kind::Rank ? ofColumn : ofRow;
            if (other.kind == Kind::Rank || other.kind == Kind::Forecast) {
                value = QmdsValue::absent(NoCommonValue);
                continue;
            }
            const bool isRow = ofRow.kind == Kind::Rank;
            // The rank's own axis gives the key of the ranking, the other axis the place that is
            // ranked. For a rank in column 5 and a cell in row 2, that is the key of column 5 and
            // the actual position of row 2.
            const Half &own = isRow ? rows : columns, &ranked = isRow ? columns : rows;
            const int ordinal =
                state_.ranking.ordinal(own.axis.key(own.positions[isRow ? row : column], list_),
                                       ranked.axis.toActual(ranked.positions[isRow ? column : row], list_));
            // Without an ordinal above 0 the cell stays missing.
            if (ordinal > 0) value = QmdsValue::int32(ordinal);
        }
}

// ---- Forecasts

// Where each category of the forecast's dimension stands in time; none where the members stand in that order already.
CellReader::Times CellReader::timesFor(const Axis& axis, MemberId forecast) const {
    const Group& group = axis.group(axis.home(forecast));
    const bool isSorted = axis.content().sort.by != SortBy::Nothing || group.order ||
                          state_.ranking.results()->isOrdered[static_cast<std::size_t>(axis.id())];
    Times times;
    // An empty result tells historyOf() to take the members in the order in which they stand.
    if (!isSorted && state_.mode == Mode::Explorer) return times;
    const std::span<const QmdsId> categories = group.tree->categories();
    // The first category of a time dimension speaks for the whole group. Calculations have
    // category 0 and are passed over, and a group without time gives an empty result.
    const auto plain = std::ranges::find_if(
        categories, [&](QmdsId each) { return each != 0 && state_.cube.category(each).dimension().isTime(); });
    if (plain == categories.end()) return times;
    const cube::Category root = state_.cube.category(*plain).dimension().root();
    // The numbers follow the order in which the query gives the categories. The root is skipped
    // without using up a number, so if it is followed by two periods, these get 0 and 1.
    for (const QmdsId each : state_.cube.run(support::SetQuery::withDescendants(root.id())).ids)
        if (each != root.id()) times.emplace(each, static_cast<Position>(times.size()));
    return times;
}

// The positions that differ from this one only in the forecast's group, at its plain members of the lowest level.
CellReader::Positions CellReader::historyOf(const Axis& axis, Position position, MemberId forecast,
                                            const Times& times) const {
    const Axis::Home home = axis.home(forecast);
    const MemberTree& tree = *axis.group(home).tree;
    // Neighbouring leaves of the group lie `inner` positions apart. With inner 3, the forecast at
    // actual position 20 and leaf 4, the period at leaf 1 is at 20 + (1 - 4) * 3 = 11.
    const Position inner = axis.inner(home.block, home.group), actual = axis.toActual(position, list_);
    const Position here = tree.leavesOf(home.node).first;
    std::vector<std::pair<Position, Position>> periods;  // by their time
    for (Position leaf = 0; leaf < tree.leaves(); ++leaf) {
        const Axis::Home each{home.block, home.group, tree.leaf(leaf)};
        const bool isLowest = tree.depthOf(each.node) == tree.depth();
        MemberTree::Node above = each.node;  // in Reporter reports members may stand below the forecast itself
        while (above != MemberTree::NoNode && tree.category(above) != 0) above = tree.parent(above);
        // The walk reaches NoNode only if neither the leaf nor anything over it is a calculation.
        // This keeps the forecast's own steps out of the history they are made from.
        if (!isLowest || above != MemberTree::NoNode || axis.isSummary(each)) continue;
        const auto time = times.find(tree.category(each.node));
        if (time == times.end() && !times.empty()) continue;  // it stands among the periods, but is none
        periods.emplace_back(times.empty() ? 0 : time->second, actual + (leaf - here) * inner);
    }
    // Without times every period carries 0, and only a stable sort then keeps the order of the
    // leaves.
    std::ranges::stable_sort(periods, {}, &std::pair<Position, Position>::first);
    Positions history;
    for (const auto& [time, place] : periods) history.push_back(place);
    return history;
}

std::vector<MemberId> CellReader::forecastHistory(const Axis& axis, Position position) const {
    std::vector<MemberId> periods;
    for (int level = 0; level < axis.levels(position, list_); ++level) {
        const MemberId forecast = axis.at(position, level, list_);
        if (axis.kind(forecast) != MemberKind::Forecast) continue;
        // historyOf() returns actual positions, so it is called on a reader of that list, with the
        // position converted to match.
        const CellReader actual(state_, List::Actual, layer_);
        int lowest = 0;
        while (axis.home(position, lowest, list_).group != axis.home(forecast).group) ++lowest;
        for (const Position period :
             actual.historyOf(axis, axis.toActual(position, list_), forecast, timesFor(axis, forecast)))
            periods.push_back(axis.at(period, lowest, List::Actual));
        // Only the first forecast found on the way through the levels is answered for.
        break;
    }
    return periods;
}

void CellReader::readForecasts(const Half& rows, const Half& columns, std::span<QmdsValue> out) const {
    const CellReader actual(state_, List::Actual, layer_);
    // Written once for both directions: `along` is the side with the forecasts, `across` the side
    // they run over. The flag only decides how blocks are laid out and indexed.
    const auto project = [&](const Half& along, const Half& across, bool isColumn) {
        Positions others;
        for (const Position position : across.positions) others.push_back(across.axis.toActual(position, list_));
        Positions history;
        std::optional<Times> times;
        std::vector<QmdsValue> values;
        for (std::size_t place = 0; place < along.positions.size(); ++place) {
            const Line line = lineAt(along, place);
            if (line.kind != Kind::Forecast) continue;
            // Steps of one forecast share their history.
            if (!times) times = timesFor(along.axis, line.member);
            Positions periods = historyOf(along.axis, along.positions[place], line.member, *times);
            // The history is read again only when the periods differ from those of the forecast
            // before. An empty history equals the initial one, so nothing is read for it.
            if (periods != history) {
                history = std::move(periods);
                values.assign(history.size() * others.size(), {});
                // This may lead back into readForecasts(), but only for forecasts on the other
                // side, as the periods hold none on this one; so it comes to an end.
                isColumn ? actual.read(others, history, values) : actual.read(history, others, values);
            }
            const auto step = readForecast(state_.pool.bytes(along.axis.own(line.member).expression));
            // Without a readable step the loop doesn't run, and the cells stay missing.
            for (std::size_t other = 0; other < others.size() && step; ++other) {
                // Blocks lie row by row. With 4 columns, a forecast in column 3 and row 2 writes
                // to 2 * 4 + 3 = 11.
                QmdsValue& value =
                    isColumn ? out[other * along.positions.size() + place] : out[place * others.size() + other];
                const Kind across_ = lineAt(across, other).kind;
                if (across_ >= Kind::Rank) {
                    value = QmdsValue::absent(NoCommonValue);
                    continue;
                }
                // The period counts from 0, and all steps up to it are projected to get the last:
                // period 2 needs room for three values.
                std::vector<double> numbers, future(static_cast<std::size_t>(step->period) + 1);
                for (std::size_t i = 0; i < history.size(); ++i) {
                    const QmdsValue& past =
                        isColumn ? values[other * history.size() + i] : values[i * others.size() + other];
                    if (qmds::isPresent(past.state)) numbers.push_back(qmds::unpack(past).toDouble());
                }
                // A single period without a value is enough to leave the cell missing, since
                // closing the gap would shift the later periods in time.
                if (numbers.size() == history.size() && grid::project(ForecastMethod(step->method), numbers, future))
                    value = QmdsValue::float64(future.back());
            }
        }
    };
    if (!columns.isPlain) project(columns, rows, true);
    if (!rows.isPlain) project(rows, columns, false);
}

}  // namespace grid
