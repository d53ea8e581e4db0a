// Looks of cells and headings where exceptions have a say, and what these hide and tell.
#include <algorithm>
#include <array>
#include <charconv>

#include "client/formats/celllooks.h"
#include "client/grid/cellreader.h"
#include "client/support/texts/texts.h"

namespace formats {

using grid::AxisId;
using support::TextId;

// ---- Cells

// The user's own exceptions go before the automatic ones.
int CellLooks::styleAt(const Cell& cell, grid::Position row, grid::Position column, const QmdsValue& value) {
    // A cell without a common value has nothing to compare with the ranges, so automatic styles
    // are left out too.
    if (value.state == grid::NoCommonValue) return 0;
    // resolve() has put the tests in order, and the first one with a style wins. A range whose
    // style is 0 does not end the search: the next test is asked, and the automatic style comes
    // last.
    for (Exceptions::Test* const test : cell.tests) {
        const int range = exceptions_.rangeAt(*test, row, column, value);
        if (range >= 0 && test->styles[static_cast<std::size_t>(range)] != 0)
            return test->styles[static_cast<std::size_t>(range)];
    }
    return exceptions_.automaticStyle(row, column);
}

// Lays an exception's style over the cell's look: what the definition leaves open stays as the
// cell had it. An alignment of Default counts as left open.
CellLook CellLooks::styled(const Cell& cell, int style) const {
    const StyleDefinition definition = formats_.definition(style);
    Look look = cell.look;
    if (definition.font) look.font = *definition.font;
    if (definition.pattern) look.pattern = *definition.pattern;
    if (definition.alignment && definition.alignment->numbers != Align::Default)
        look.align = definition.alignment->numbers;
    const NumberFormat number = definition.number.value_or(cell.look.number);
    // The writer is made anew because the style may bring in or drop a currency, which changes
    // region and symbol.
    return {look, number, writer(number, cell.measure)};
}

// ---- Headings

// An exception that is driven by a row or column marks the headings that cross it.
Exceptions::Test* CellLooks::testOf(grid::Place heading) {
    // Exceptions mark only the innermost level, 0, of rows and columns.
    if (heading.axis == AxisId::Layers || heading.level != 0) return nullptr;
    Lines& lines = heading.axis == AxisId::Rows ? rows_ : columns_;
    const LineFacts& line = lines[lines.at(heading.position)];
    // A line that is not a measure itself is looked up under the report's current measure, even if
    // it carries one.
    Exceptions::Test* const test =
        exceptions_.find(heading.axis, line.format, line.isMeasure ? line.measure : report_.currentMeasure());
    // Without a driver, the cells' own values decide, and a heading has none.
    return test == nullptr || test->rule.driver == 0 ? nullptr : test;
}

const Look& CellLooks::heading(grid::Place place) {
    const grid::Axis& axis = report_.axis(place.axis);
    const bool isOther = axis.isOther(place.position);
    // An "other" position is asked for its format directly, not through a member at a level.
    const grid::FormatId id =
        isOther ? axis.formatAt(place.position) : axis.format(axis.at(place.position, place.level));
    Exceptions::Test* const test = testOf(place);
    const int range = test == nullptr ? -1 : exceptions_.rangeAt(*test, place.axis, place.position);
    const int style = range < 0 ? 0 : test->styles[static_cast<std::size_t>(range)];
    // Headings with the same axis, format and style share one Look. A new one is entered empty and
    // filled through the reference below; the map keeps it in place when more are added.
    const auto [known, isNew] = headings_.try_emplace({place.axis, id, style});
    Look& look = known->second;
    if (!isNew) return look;

    const auto& parts = formats_.format(id).parts;
    const StyleDefinition definition = formats_.definition(style);
    const Alignment alignment = definition.alignment.value_or(formats_.alignment(parts[Format::Alignment]));
    const bool isColumn = place.axis == AxisId::Columns;
    look.font = definition.font.value_or(formats_.font(parts[Format::LabelFont]));
    look.pattern = definition.pattern.value_or(formats_.pattern(parts[Format::LabelPattern]));
    look.align = isColumn ? alignment.columns : alignment.rows;
    // Layers are treated like rows here, so they also start at the left.
    if (look.align == Align::Default) look.align = isColumn ? Align::Center : Align::Left;
    return look;
}

// ---- What exceptions hide

namespace {

// The order of the visits is a contract between hidingRanges() and hidingRangesOf(): the range
// visited as number n, counted from 0, is entry n of the one and bit n of the other. Both must
// therefore go through this function, with the same rules in the list.
template <class Visit>
void forEachHidingRange(const FormatList& formats, Visit&& visit) {
    for (const ExceptionRule& rule : formats.rules())
        for (std::size_t i = 0; i < std::min(rule.ranges.size(), ExceptionRule::MostRanges); ++i)
            if (rule.ranges[i].hides()) visit(rule, rule.ranges[i]);
}

}  // namespace

std::vector<grid::HidingRange> CellLooks::hidingRanges() {
    std::vector<grid::HidingRange> ranges;
    const QmdsId measure = report_.currentMeasure();
    forEachHidingRange(formats_, [&](const ExceptionRule& rule, const ExceptionRange& range) {
        // Anything not found on the rows is put down to the columns, including rules without a
        // driver, for which the axis means nothing.
        const bool isOnRows =
            rule.driver != 0 && report_.axis(AxisId::Rows).findActual(rule.driver) != grid::NoPosition;
        // rows and columns tell whether the rule is set for the whole axis; what single formats
        // name is left to hidingRangesOf().
        ranges.push_back({.low = range.low,
                          .high = range.high,
                          .rows = formats_.ruleOf(AxisId::Rows, measure) == rule.name,
                          .columns = formats_.ruleOf(AxisId::Columns, measure) == rule.name,
                          .driver = rule.driver,
                          .driverAxis = isOnRows ? AxisId::Rows : AxisId::Columns});
    });
    return ranges;
}

// If rule A hides with two ranges and rule B with one, a format that names B gives 4, and one that
// names A gives 1 + 2 = 3.
std::uint32_t CellLooks::hidingRangesOf(grid::FormatId format) {
    const QmdsId measure = report_.currentMeasure();
    std::uint32_t bits = 0, bit = 1;
    forEachHidingRange(formats_, [&](const ExceptionRule& rule, const ExceptionRange&) {
        // An entry under measure 0 holds for all measures.
        for (const auto& each : formats_.format(format).exceptions)
            if ((each.measure == measure || each.measure == 0) && each.what == rule.name) bits |= bit;
        // Moves on for ranges that the format does not name, too, or later bits would belong to
        // the wrong entries.
        bit <<= 1;
    });
    return bits;
}

// ---- Explanations

namespace {

std::string boundText(double bound) {
    if (bound >= ExceptionRange::Open) return std::string(support::text(TextId::NoUpperBound));
    if (bound <= -ExceptionRange::Open) return std::string(support::text(TextId::NoLowerBound));
    constexpr int decimals = 3;
    // Bounds here lie below 1e308 in size, so sign, 308 digits, point and 3 decimals take at most
    // 313 characters, and to_chars has room. 12.5 becomes "12.500", with a point in every region.
    std::array<char, 400> text;
    const auto end = std::to_chars(text.data(), text.data() + text.size(), bound, std::chars_format::fixed, decimals);
    return {text.data(), end.ptr};
}

}  // namespace

std::string CellLooks::tell(const Exceptions::Test& test, int range) const {
    // The empty text tells explain() that this test has no say.
    if (range < 0) return {};
    const ExceptionRange& found = test.rule.ranges[static_cast<std::size_t>(range)];
    std::string told;
    const auto add = [&told](TextId name, const std::string& what) {
        told += support::text(name);
        told += what + '\n';
    };
    add(TextId::ExceptionName, test.rule.name);
    // driverAxis is read only when the driver has a position. That position counts in the actual
    // list, not in the one now shown, so label and lookup must name that list.
    if (test.driver != grid::NoPosition) {
        const grid::Axis& axis = report_.axis(*test.driverAxis);
        add(TextId::ExceptionDriver, axis.label(axis.at(test.driver, 0, grid::List::Actual)));
    }
    add(TextId::ExceptionRangeName, boundText(found.low) + ", " + boundText(found.high));
    add(TextId::ExceptionStyleName, found.style);
    return told + '\n';
}

std::string CellLooks::explain(grid::Position row, grid::Position column, const QmdsValue& value) {
    const Cell& cell = find(row, column);
    std::string told;
    // Once a test has told something, the others are not evaluated. A range counts here even if
    // its style is 0, while styleAt() would go on to the next test.
    for (Exceptions::Test* const test : cell.tests)
        if (told.empty()) told = tell(*test, exceptions_.rangeAt(*test, row, column, value));
    // The currency is told even if no exception applies, and is left out where the cube names
    // none.
    const cube::Currency currency = currencyOf(cell.measure);
    if (!currency) return told;
    std::string name = currency.country();
    if (currency.isDefault()) name += support::text(TextId::DefaultCurrency);
    return told + support::text(TextId::ExplainedCurrency, {name});
}

std::string CellLooks::explain(grid::Place heading) {
    Exceptions::Test* const test = testOf(heading);
    // testOf() gives driven rules only, so the other headings explain nothing.
    return test == nullptr ? std::string() : tell(*test, exceptions_.rangeAt(*test, heading.axis, heading.position));
}

}  // namespace formats
