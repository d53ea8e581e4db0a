/*
 * Builds tab-separated text from a grid, for one cell or for a block with its headings. For a
 * block it first collects the positions on both axes, then writes the column headings from the
 * highest level down to 0, and then the rows. Values are read from the cube in runs of
 * neighbouring rows, to keep both the number of reads and the memory low. Both ways end in
 * plainNumber, which makes each value fit for a spreadsheet.
 */
#include "client/page/actions/copytext.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <vector>

#include "client/grid/grid.h"
#include "client/grid/selection.h"
#include "client/grid/valuetext.h"
#include "client/support/region.h"
#include "dataserver/util/value.h"

namespace actions {
namespace {

using grid::AxisId;
using grid::Position;
using Positions = std::vector<Position>;

// Limits how many rows of values are held in memory at a time.
constexpr Position RowsAtOnce = 1000;

Positions selectedPositions(const grid::Axis& axis, const grid::Selection& selection) {
    Positions positions;
    // With nothing selected on the axis, each of its positions is taken.
    const bool isWhole = selection.count(axis.id()) == 0;
    for (Position position = 0; position < axis.count(); ++position) {
        bool isIn = isWhole;
        // One selected level is enough to take the position, so the search stops at the first.
        for (int level = 0; level < axis.levels(position) && !isIn; ++level)
            isIn = selection.has(grid::Place{axis.id(), position, level});
        if (isIn) positions.push_back(position);
    }
    return positions;
}

// Positions may differ in depth, and the deepest decides how many heading cells are set aside.
// Without positions it is 0.
int mostLevels(const grid::Axis& axis, const Positions& positions) {
    int most = 0;
    for (const Position position : positions) most = std::max(most, axis.levels(position));
    return most;
}

// A heading stands where it begins, as in the report.
std::string heading(const grid::Axis& axis, Position before, Position position, int level) {
    // If startsAfter answers 1, levels 1 and 0 may get their text and level 2 stays blank. The
    // blank still takes up a cell, so the columns stay in line.
    const bool stands =
        level < axis.levels(position) && axis.startsAfter(before, position) >= level && !axis.joined(position, level);
    if (!stands) return {};
    std::string label = axis.label(axis.at(position, level));
    // A tab or line break inside a label would be taken for the end of a cell or row.
    std::ranges::replace_if(
        label, [](char each) { return each == '\t' || each == '\n' || each == '\r'; }, ' ');
    return label;
}

std::string plainNumber(const QmdsValue& value, const std::string& decimalSign) {
    // A missing value becomes an empty cell, other states keep their word, and only real numbers
    // go on to the steps below.
    if (qmds::isMissing(value.state)) return {};
    std::string text = grid::valueText(value);
    if (!qmds::isPresent(value.state)) return text;
    // Spreadsheets keep so many digits, and take longer numbers for texts.
    constexpr int mostDigits = 15;
    // Leading zeros count as digits here. 0.1234567890123456 has 17 and becomes 0.123456789012346,
    // while 1234567890123456789 becomes 1.23456789012346e+18.
    if (std::ranges::count_if(text, [](char each) { return each >= '0' && each <= '9'; }) > mostDigits) {
        std::array<char, 64> shorter;
        const double number = qmds::unpack(value).toDouble();
        const auto end = std::to_chars(shorter.data(), shorter.data() + shorter.size(), number,
                                       std::chars_format::general, mostDigits);
        text.assign(shorter.data(), end.ptr);
    }
    // The decimal sign is put in last, because to_chars writes a point whatever the region.
    if (const std::size_t point = text.find('.'); point != std::string::npos) text.replace(point, 1, decimalSign);
    return text;
}

}  // namespace

std::string copyText(const grid::Grid& grid, Cell cell, const support::Region& region) {
    QmdsValue value;
    // Spans include both ends, so the same number twice means a single row or column.
    grid.cells().read({cell.row, cell.row}, {cell.column, cell.column}, {&value, 1});
    return plainNumber(value, region.value("sDecimal", "."));
}

std::string copyText(const grid::Grid& grid, const grid::Selection& selection, const support::Region& region) {
    const grid::Axis &rowAxis = grid.axis(AxisId::Rows), &columnAxis = grid.axis(AxisId::Columns);
    const Positions rows = selectedPositions(rowAxis, selection), columns = selectedPositions(columnAxis, selection);
    const std::string decimalSign = region.value("sDecimal", ".");
    const int rowLevels = mostLevels(rowAxis, rows);
    std::string text;
    for (int level = mostLevels(columnAxis, columns) - 1; level >= 0; --level) {
        // These tabs stand above the row headings. With 2 row levels there is one, and the tab
        // before the first column heading puts that heading in the third cell, above its values.
        text.append(std::max(rowLevels - 1, 0), '\t');
        Position before = grid::NoPosition;
        for (const Position column : columns) {
            text += '\t' + heading(columnAxis, before, column, level);
            before = column;
        }
        text += '\n';
    }
    // The column headings may stand alone, but front() and back() below need at least one
    // position.
    if (rows.empty() || columns.empty()) return text;

    // The span also covers unselected columns between the first and the last. They are read, too,
    // and passed over when the text is written.
    const grid::Span across{columns.front(), columns.back()};
    std::vector<QmdsValue> values;
    Position before = grid::NoPosition;
    for (std::size_t at = 0; at < rows.size();) {
        const Position first = rows[at];
        // Rows 4, 5, 6 and 9 are read as 4 to 6 and then 9. The first row fits its own run, so
        // each round moves on by at least one.
        const Position last = std::min(first + RowsAtOnce, rowAxis.count()) - 1;
        // Only so far as rows follow closely.
        std::size_t end = at;
        while (end < rows.size() && rows[end] <= last && rows[end] - first == static_cast<Position>(end - at)) ++end;
        const grid::Span down{first, rows[end - 1]};
        values.resize(static_cast<std::size_t>(down.count()) * across.count());
        grid.cells().read(down, across, values);
        for (; at < end; ++at) {
            for (int level = rowLevels - 1; level >= 0; --level)
                text += heading(rowAxis, before, rows[at], level) + (level > 0 ? "\t" : "");
            // This is the last row copied, not the one above it in the report, and it is carried
            // over from run to run so that a heading isn't repeated where a new run begins.
            before = rows[at];
            const QmdsValue* row = &values[static_cast<std::size_t>(rows[at] - first) * across.count()];
            for (const Position column : columns) text += '\t' + plainNumber(row[column - across.first], decimalSign);
            text += '\n';
        }
    }
    return text;
}

}  // namespace actions
