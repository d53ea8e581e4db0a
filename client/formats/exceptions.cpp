/*
 * Finds the range of an exception rule that a cell or heading falls into, and the cells that stand
 * out by themselves. find() turns the rule of a format or an axis into a Test, kept by the rule's
 * name. rangeAt() compares a value with that Test and reads a driver's values from the grid as
 * they are asked for. findAutomatic() works apart from this: it fills marked_, which
 * automaticStyle() looks up. Both stores hold results of an earlier state, so forget() has to run
 * once the report or its rules change.
 */
#include "client/formats/exceptions.h"

#include <algorithm>
#include <limits>

#include "client/grid/gridstate.h"
#include "client/support/texts/texts.h"

namespace formats {

using grid::AxisId;
using grid::Position;

namespace {

constexpr Position Stretch = 512;

// The row takes the upper 32 bits and the column the lower ones: row 2, column 3 gives 2 * 2^32 +
// 3. The column is narrowed first, so that it can't reach into the row's half.
std::uint64_t keyOf(Position row, Position column) {
    return static_cast<std::uint64_t>(row) << 32 | static_cast<std::uint32_t>(column);
}

}  // namespace

void Exceptions::forget() {
    tests_.clear();
    marked_.clear();
}

// ---- Rules

Exceptions::Test* Exceptions::find(AxisId axis, grid::FormatId format, QmdsId measure) {
    // The entry for the measure itself wins wherever it stands in the list; one for measure 0 only
    // fills a name that is still empty. The axis is asked last.
    std::string_view name;
    for (const auto& each : formats_.format(format).exceptions)
        if (each.measure == measure || (each.measure == 0 && name.empty())) name = each.what;
    if (name.empty()) name = formats_.ruleOf(axis, measure);
    // The name alone is the key, so both axes and all measures under one rule share a Test and the
    // values it has read.
    if (const auto known = tests_.find(name); known != tests_.end()) return &known->second;
    const ExceptionRule* rule = name.empty() ? nullptr : formats_.findRule(name);
    if (rule == nullptr) return nullptr;
    Test test{.rule = *rule, .styles = {}, .driverAxis = {}, .values = {}};
    // One style for each range, in the order of the ranges, so that an index from rangeAt() fits
    // both lists.
    for (const ExceptionRange& range : rule->ranges)
        test.styles.push_back(range.hides() ? 0 : formats_.findStyle(range.style));
    // Rows are searched first. Without a hit driverAxis may still be set, so it is the driver that
    // tells whether there is one.
    for (const AxisId each : {AxisId::Rows, AxisId::Columns}) {
        if (rule->driver == 0 || test.driver != grid::NoPosition) break;
        test.driver = report_.axis(each).findActual(rule->driver);
        test.driverAxis = each;
    }
    // Entries of a map stay where they are when others are added, so the pointer holds until
    // forget().
    return &tests_.emplace(std::string(name), std::move(test)).first->second;
}

// The value where the driver's row or column meets a position of the other axis; null when there is no driver.
const QmdsValue* Exceptions::drivingValue(Test& test, Position crossing) {
    if (test.driver == grid::NoPosition || crossing == grid::NoPosition) return nullptr;
    // Position 700 belongs to the stretch from 512. With 800 positions on the axis, 512 to 799 are
    // read at once, and the value is number 188 of these 288.
    const Position first = crossing / Stretch * Stretch;
    const auto [values, isNew] = test.values.try_emplace(first);
    if (isNew) {
        const grid::Span driver{test.driver, test.driver};
        const bool isRow = *test.driverAxis == AxisId::Rows;
        const Position count = report_.axis(grid::crossing(*test.driverAxis)).count(grid::List::Actual);
        const grid::Span others{first, std::min(first + Stretch, count) - 1};
        values->second.resize(static_cast<std::size_t>(others.count()));
        report_.cells().read(isRow ? driver : others, isRow ? others : driver, values->second, grid::List::Actual);
    }
    return &values->second[static_cast<std::size_t>(crossing - first)];
}

namespace {

// Gives the index by the distance from the first range. A value that is absent gives -1, like one
// that no range holds.
int rangeOf(const ExceptionRule& rule, const QmdsValue* value) {
    if (value == nullptr) return -1;
    const qmds::Number number = qmds::unpack(*value);
    const ExceptionRange* range = number.present() ? rule.find(number.toDouble()) : nullptr;
    return range == nullptr ? -1 : static_cast<int>(range - rule.ranges.data());
}

}  // namespace

int Exceptions::rangeAt(Test& test, Position row, Position column, const QmdsValue& value) {
    if (test.rule.driver == 0) return rangeOf(test.rule, &value);
    if (test.driver == grid::NoPosition) return -1;
    // With the driver in a row only the cell's column matters, so all cells of a column get the
    // same answer; with a driver in a column it is the row.
    return rangeAt(test, grid::crossing(*test.driverAxis), *test.driverAxis == AxisId::Rows ? column : row);
}

int Exceptions::rangeAt(Test& test, AxisId axis, Position position) {
    if (test.driver == grid::NoPosition || *test.driverAxis == axis) return -1;
    // The driver was found in the actual list, so the position has to be brought over from the
    // current list before the two can meet.
    return rangeOf(test.rule, drivingValue(test, report_.axis(axis).toActual(position)));
}

// ---- What stands out by itself

int Exceptions::automaticStyle(Position row, Position column) const {
    const auto found = marked_.empty() ? marked_.end() : marked_.find(keyOf(row, column));
    if (found == marked_.end()) return 0;
    const bool isHigh = found->second == Verdict::High;
    return formats_.findStyle(
        support::text(isHigh ? support::TextId::HighExceptionsStyle : support::TextId::LowExceptionsStyle));
}

namespace {

// Each level needs a home with a category; a single one without keeps the position out of the
// comparison.
bool isPlain(const grid::Axis& axis, Position position) {
    for (int level = 0; level < axis.levels(position); ++level)
        if (const auto home = axis.home(position, level); !home || axis.category(home) == 0) return false;
    return true;
}

bool isTotal(const grid::Axis& axis, Position position) {
    for (int level = 0; level < axis.levels(position); ++level)
        if (const auto home = axis.home(position, level); home && axis.isSummary(home)) return true;
    return false;
}

}  // namespace

// Totals part an axis into stretches of figures that can be compared.
std::vector<grid::Span> Exceptions::runs(const grid::Axis& axis) const {
    std::vector<grid::Span> runs;
    Position first = 0;
    // The round behind the last position acts as a total and closes the last run. Of 5 positions
    // with a total at 2, the runs are 0 to 1 and 3 to 4; totals side by side leave no empty run.
    for (Position position = 0; position <= axis.count(); ++position) {
        if (position < axis.count() && !isTotal(axis, position)) continue;
        if (position > first) runs.push_back({first, position - 1});
        first = position + 1;
    }
    return runs;
}

// Adds to marked_ without clearing it, so marks of an earlier call stay until forget().
void Exceptions::findAutomatic() {
    const grid::Settings& settings = report_.settings();
    const grid::Axis &rows = report_.axis(AxisId::Rows), &columns = report_.axis(AxisId::Columns);
    if (!settings.automaticExceptions || !settings.automaticData || report_.mode() != grid::Mode::Explorer) return;
    if (rows.holdsMeasures() || columns.holdsMeasures() || rows.count() < 2 || columns.count() < 2) return;
    const std::vector<grid::Span> columnRuns = runs(columns);
    for (const grid::Span& rowRun : runs(rows))
        for (const grid::Span& columnRun : columnRuns) markBlock(rowRun, columnRun);
}

void Exceptions::markBlock(grid::Span rows, grid::Span columns) {
    const grid::Axis &rowAxis = report_.axis(AxisId::Rows), &columnAxis = report_.axis(AxisId::Columns);
    const auto width = static_cast<std::size_t>(columns.count());
    std::vector<QmdsValue> cells(static_cast<std::size_t>(rows.count()) * width);
    report_.cells().read(rows, columns, cells);
    std::vector<bool> isPlainColumn;
    for (Position column = columns.first; column <= columns.last; ++column)
        isPlainColumn.push_back(isPlain(columnAxis, column));
    // What isn't plain or has no number stays NaN but keeps its place, so that the index of a
    // verdict still leads back to its cell.
    std::vector<double> values(cells.size(), std::numeric_limits<double>::quiet_NaN());
    for (std::size_t i = 0; i < cells.size(); ++i) {
        if (i % width == 0 && !isPlain(rowAxis, rows.first + static_cast<Position>(i / width))) {
            // Goes to the last cell of the row, and the loop's own step then enters the next: with
            // a width of 4, i goes from 4 to 7, then to 8.
            i += width - 1;
            continue;
        }
        const qmds::Number number = qmds::unpack(cells[i]);
        if (isPlainColumn[i % width] && number.present()) values[i] = number.toDouble();
    }
    // Time in the rows goes before time in the columns when both hold it.
    const Expectation expectation = rowAxis.holdsTime()      ? Expectation::DownColumns
                                    : columnAxis.holdsTime() ? Expectation::AlongRows
                                                             : Expectation::Totals;
    const std::vector<Verdict> verdicts = standOut({values, static_cast<std::size_t>(rows.count()), width}, expectation,
                                                   deviationsOf(report_.settings().sensitivity));
    for (std::size_t i = 0; i < verdicts.size(); ++i)
        if (verdicts[i] != Verdict::Normal)
            marked_[keyOf(rows.first + static_cast<Position>(i / width),
                          columns.first + static_cast<Position>(i % width))] = verdicts[i];
}

}  // namespace formats
