/*
 * Holds the numbers that a chart draws, together with their scales. update() comes first: it
 * filters the axes, works out which rows and columns are wanted, reads their values into a block
 * per measure and derives the scales from these; the other methods answer from what it left. Two
 * ways of counting meet here: an index counts only the rows or columns that the filters let
 * through, a position counts all of the axis. rows_ and columns_ translate between them.
 */
#include "client/charts/chartdata.h"

#include <algorithm>
#include <cmath>

#include "client/grid/grid.h"
#include "client/grid/gridstate.h"
#include "client/grid/valuetext.h"
#include "client/page/page.h"

namespace charts {

using grid::AxisId;
using grid::NoPosition;
using grid::Position;

namespace {

constexpr std::int64_t MostForScale = 100'000;  // of more values only those in sight count
constexpr int MostBars = 32767, MostOfMany = 180;
constexpr int LimitOfPoints = 5000;
constexpr int Steps = 6, StepsOfField = 9;

}  // namespace

ChartData::ChartData(page::Page& page, const ChartKind& kind)
    : page_(page),
      kind_(kind),
      rows_(page.report().axis(AxisId::Rows)),
      columns_(page.report().axis(AxisId::Columns)) {}

// ---- What is shown

Position ChartData::currentRow() const {
    // If the current row is filtered out and has no index of its own, the first row stands in for
    // it. NoPosition comes back only when there are no rows at all.
    const Position current = rows_.index(page_.report().current(AxisId::Rows).position);
    return rows_.count() == 0 ? NoPosition : std::max(current, 0);
}

int ChartData::limit() const {
    // Charts of points may show ten times as many, up to a fixed end: a limit of 100 gives 1000, a
    // limit of 600 gives 5000 and not 6000.
    return kind_.shape == Shape::Points ? std::min(10 * page_.chartLimit(), LimitOfPoints) : page_.chartLimit();
}

bool ChartData::scrolls() const {
    // There must be more columns than fit at once; a setting of 0 or less counts as one visible
    // column.
    return kind_.scrolls() && settings_.scrolling.scrolls && !isNested_ &&
           columns_.count() > std::max(settings_.scrolling.mostVisible, 1);
}

// Gives indexes, with `last` included, so an axis without entries has -1 there. On paper nothing
// can be scrolled, so the part in sight is then chosen as for a chart that doesn't scroll.
ChartRange ChartData::inSight(bool isPaper) const {
    ChartRange range{.rows = {0, rows_.count() - 1}, .columns = {0, columns_.count() - 1}};
    if (kind_.isSingle) range.rows = {currentRow(), currentRow()};
    range.rows.last = std::min(range.rows.last, range.rows.first + limit() - 1);
    const ScrollSettings& scrolling = settings_.scrolling;
    if (!scrolls() || isPaper) {
        // A chart set to scroll keeps all its columns here, whether they fit or go to paper. Only
        // the others are cut at the limit.
        if (!kind_.scrolls() || !scrolling.scrolls) range.columns.last = std::min(range.columns.last, limit() - 1);
        // Rows are cut first, columns only if that isn't enough. 400 × 100 = 40000 is too many,
        // but 180 × 100 fits and the columns stay. 1000 × 1000 ends at 180 × 180 = 32400, just
        // under the limit. The product is taken in 64 bits because two large counts would overflow
        // an int.
        if (std::int64_t{range.rows.count()} * range.columns.count() > MostBars && !kind_.isSingle) {
            range.rows.last = std::min(range.rows.last, MostOfMany - 1);
            if (std::int64_t{range.rows.count()} * range.columns.count() > MostBars)
                range.columns.last = std::min(range.columns.last, MostOfMany - 1);
        }
        return range;
    }
    const int count = std::max(scrolling.mostVisible, 1);
    // The total stays in sight while the others scroll, and takes one of the visible places. With
    // a single place it would crowd out everything else, hence the check of `count`.
    range.hasTotal = scrolling.keepsSummary && count > 1 && isTotal(columns_.count() - 1);
    const Position behind = columns_.count() - (range.hasTotal ? 1 : 0);
    const int regular = count - (range.hasTotal ? 1 : 0);
    // Stops the scrolling at the end. With 20 columns, the last a total, and 6 visible, `behind`
    // is 19 and `regular` 5, so `first` is at most 14 and the range then runs to 18; the total is
    // the sixth.
    range.columns.first = std::clamp(scrolling.first, 0, std::max(behind - regular, 0));
    range.columns.last = std::min(range.columns.first + regular, behind) - 1;
    return range;
}

// Takes an index, not a position. Only Explorer mode has totals in this sense; in other modes the
// answer is false for every column.
bool ChartData::isTotal(Position column) const {
    const grid::Axis& axis = columns_.axis();
    const grid::Axis::Home home = axis.home(columns_.position(column), 0);
    return page_.report().mode() == grid::Mode::Explorer && home && axis.isSummary(home);
}

// ---- Values

std::size_t ChartData::measurePlace(int measure) const {
    // With two measures these are the first two of the line, whichever is active. If the line has
    // only one, both come out as that one.
    const cube::DimensionLine& line = page_.report().cube().line();
    if (!kind_.hasTwoMeasures()) return line.activeMeasurePlace();
    return line.firstMeasurePlace() +
           std::min<std::size_t>(static_cast<std::size_t>(measure), line.measurePlaces() - 1);
}

void ChartData::update(const ChartSettings& settings, bool isNested) {
    const bool isExplorer = page_.report().mode() == grid::Mode::Explorer;
    // The filters come before everything else, since the counts and indexes used below depend on
    // them. They go by the new settings passed in; settings_ still holds the old ones here.
    rows_.setFilter({.withoutSummaries = isExplorer && !kind_.isSingle && (isNested || !settings.showsRowSummary),
                     .withoutNestedSummaries = isNested || (isExplorer && !kind_.isSingle && !settings.showsRowSummary),
                     .withoutRanks = settings.hidesRanks && !kind_.isSingle});
    columns_.setFilter({.withoutSummaries = isExplorer && (isNested || !settings.showsColumnSummary),
                        .withoutNestedSummaries = isNested || (isExplorer && !settings.showsColumnSummary),
                        .withoutRanks = settings.hidesRanks});
    // The current row counts only where the chart shows a single row. In other charts, moving to
    // another row makes nothing old.
    const Versions versions{rows_.axis().version(), columns_.axis().version(), page_.report().cube().line().version(),
                            kind_.isSingle && !isNested ? currentRow() : NoPosition};
    // Must come before the comparison below, which would otherwise take mere scrolling for a
    // change and read everything again.
    settings_.scrolling.first = settings.scrolling.first;  // all columns are read already
    isOld_ = isOld_ || versions != versions_ || isNested != isNested_ || !(settings == settings_);
    settings_ = settings;
    isNested_ = isNested;
    // Only now, as inSight() and scrolls() go by the settings and the nesting just stored.
    const ChartRange range = inSight(false);
    // Tells whether something is left out that can't be reached. Columns that can be scrolled to
    // don't count, nor do the other rows of a single-row chart.
    isCut_ = !isNested && ((!kind_.isSingle && range.rows.count() < rows_.count()) ||
                           (!scrolls() && range.columns.count() < columns_.count()));
    // Reads more than is in sight where the chart scrolls, so that scrolling finds its values
    // already there.
    grid::Span rows = range.rows, columns = scrolls() || isNested ? grid::Span{0, columns_.count() - 1} : range.columns;
    if (isNested) rows = {0, rows_.count() - 1};
    // 1000 rows by 200 columns are 200000 values, too many to hold, so only the part in sight is
    // read. That part moves with scrolling, which is why such a chart is read again at each update
    // even if nothing else changed.
    const bool isTooLarge = std::int64_t{rows.count()} * columns.count() > MostForScale;
    if (isTooLarge) rows = range.rows, columns = range.columns;
    if (!isOld_ && !isTooLarge) return;
    for (int measure = 0; measure < measures(); ++measure)
        blocks_[static_cast<std::size_t>(measure)] = read(rows, columns, measure);
    // Needs the new blocks, so it follows the reading. The scales therefore cover all that was
    // read, which can be more than is in sight.
    findScales();
    versions_ = versions;
    isOld_ = false;
}

ChartData::Block ChartData::read(grid::Span rows, grid::Span columns, int measure) const {
    Block block{rows, columns, {}};
    // Also catches the single-row chart without rows, whose range begins at NoPosition.
    if (rows.count() <= 0 || columns.count() <= 0 || rows.first < 0) return {};
    grid::Cells& cells = page_.report().cells();
    // The cells are read in one piece from the first to the last position, filtered ones included,
    // and the loop below picks out those shown. For rows at positions 0, 2 and 5 six rows are read
    // and three are kept.
    const grid::Span allRows{rows_.position(rows.first), rows_.position(rows.last)};
    const grid::Span allColumns{columns_.position(columns.first), columns_.position(columns.last)};
    const auto width = static_cast<std::size_t>(allColumns.count());
    std::vector<QmdsValue> values(static_cast<std::size_t>(allRows.count()) * width,
                                  QmdsValue::absent(qmds::State::Unset));
    const grid::GridState& state = page_.report().state();
    // If data are fetched only on demand and nobody has asked, nothing is read and the values stay
    // absent.
    if (state.settings.automaticData || state.isDataAsked)
        cells.read(allRows, allColumns, measurePlace(measure), values);
    block.values.reserve(static_cast<std::size_t>(rows.count()) * static_cast<std::size_t>(columns.count()));
    for (Position row = rows.first; row <= rows.last; ++row)
        for (Position column = columns.first; column <= columns.last; ++column)
            block.values.push_back(values[static_cast<std::size_t>(rows_.position(row) - allRows.first) * width +
                                          static_cast<std::size_t>(columns_.position(column) - allColumns.first)]);
    return block;
}

// The values lie row by row. In a block from row 10 and column 5 with 4 columns, row 12 and column
// 6 are at 2 × 4 + 1 = 9. The pointer goes into the block and holds only until the next update().
const QmdsValue* ChartData::Block::find(Position row, Position column) const {
    if (!rows.has(row) || !columns.has(column) || values.empty()) return nullptr;
    return &values[static_cast<std::size_t>(row - rows.first) * static_cast<std::size_t>(columns.count()) +
                   static_cast<std::size_t>(column - columns.first)];
}

// Takes indexes. Whatever can't be drawn gives Missing: a place outside the block, an absent value
// or a text.
double ChartData::number(Position row, Position column, int measure) const {
    const QmdsValue* value = blocks_[static_cast<std::size_t>(measure)].find(row, column);
    if (value == nullptr) return Missing;
    const qmds::Number number = qmds::unpack(*value);
    return number.present() && number.kind != qmds::Number::Kind::Text ? number.toDouble() : Missing;
}

// Takes positions, unlike number(), because the looks of a cell go by position; only the search in
// the block needs indexes. A value that wasn't read is written as an absent one.
std::string ChartData::valueText(Position row, Position column, int measure) const {
    const QmdsValue* found = blocks_[static_cast<std::size_t>(measure)].find(rows_.index(row), columns_.index(column));
    const QmdsValue value = found != nullptr ? *found : QmdsValue::absent(qmds::State::Unset);
    formats::CellLooks* looks = page_.looks();
    if (looks == nullptr) return grid::valueText(value);
    if (!kind_.hasTwoMeasures()) return looks->cell(row, column, value).text(value);
    // With two measures the format has to come from the measure that this value belongs to, so its
    // id is looked up and passed along.
    const QmdsId shown = page_.report().cube().line().shown(measurePlace(measure)).id();
    return looks->writerOf(looks->numbersOf(row, column, shown)).text(value);
}

// The range of a stack comes from its sums, group by group.
void ChartData::findScales() {
    // Both scales are always set. A chart with one measure works out the second from the same
    // block as the first.
    for (int axis = 0; axis < 2; ++axis) {
        const auto index = static_cast<std::size_t>(axis);
        // If the second scale follows, it takes over the settings of the first, but its range
        // still comes from its own values.
        const ScaleSettings& told = settings_.scales[settings_.secondScaleFollows ? 0 : index];
        const GridSettings& lines = settings_.grids[settings_.secondScaleFollows ? 0 : index];
        const Block& block = blocks_[kind_.hasTwoMeasures() ? index : 0];
        // Filled row by row, as the number of columns passed to valueRange() tells it how long
        // each row is.
        std::vector<double> figures;
        for (Position row = block.rows.first; row <= block.rows.last; ++row)
            for (Position column = block.columns.first; column <= block.columns.last; ++column)
                figures.push_back(number(row, column, kind_.hasTwoMeasures() ? axis : 0));
        const Shape shape = kind_.shape == Shape::Stack ? Shape::Stack : Shape::Bars;
        const Range range = valueRange(shape, figures, block.columns.count(), 0);
        // Points are left out: their scale isn't made to begin at zero, whatever the setting says.
        const bool fromZero = settings_.drawsFromZero && kind_.shape != Shape::Points;
        AxisScale scale = range.isEmpty() ? AxisScale()
                                          : roundScale(range.least, range.most,
                                                       kind_.shape == Shape::Field ? StepsOfField : Steps, fromZero);
        // A typed scale replaces the one found from the values. The number of lines is set after
        // it, so that it holds for both kinds; a negative number means no lines.
        if (told.isManual) scale = typedScale(told.least, told.most, lines.lines);
        if (!lines.isAutomatic) scale.lines = std::max(0, lines.lines);
        scales_[index] = scale;
    }
}

}  // namespace charts
