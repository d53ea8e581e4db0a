/*
 * Works out how cells look and how their numbers are written, and keeps the results. Positions are
 * first turned into line numbers, and a pair of line numbers leads to one shared Cell, which
 * resolve() fills from the formats of row, column and layer. What depends on the single value, the
 * style of an exception, is asked for on each call and laid over the shared look. The caches refer
 * to each other and to the formats as they stood, so forget() empties them together, and prepare()
 * does so before it changes formats or looks for automatic exceptions.
 */
#include "client/formats/celllooks.h"

#include <algorithm>
#include <tuple>

#include "client/cube/currency.h"
#include "client/formats/calculations/expressiontree.h"
#include "client/grid/gridstate.h"

namespace formats {

using grid::AxisId;

CellLooks::CellLooks(grid::Grid& report, FormatList& formats, const support::Region& region)
    : report_(report),
      formats_(formats),
      region_(region),
      exceptions_(report, formats),
      rows_(report, AxisId::Rows),
      columns_(report, AxisId::Columns),
      layers_(report, AxisId::Layers) {}

// meetings_ points into cells_ and is indexed by the numbers that Lines gives out, so none of the
// three may outlive the others. References handed out by cell(), exception() and heading() end
// here too.
void CellLooks::forget() {
    for (Lines* lines : {&rows_, &columns_, &layers_}) lines->forget();
    meetings_.clear();
    cells_.clear();
    headings_.clear();
    exceptions_.forget();
}

// Looks already resolved would not follow a change of the formats, so they go first.
void CellLooks::prepare() {
    forget();
    formats_.slantCalculations(report_.mode() == grid::Mode::Explorer);
    exceptions_.findAutomatic();
}

// ---- Cells

const CellLook& CellLooks::cell(grid::Position row, grid::Position column, const QmdsValue& value) {
    // The Cell is shared by many positions, but the style is not: two values in the same Cell may
    // fall into different ranges. Style 0 means that no exception applies.
    Cell& cell = find(row, column);
    const int style = styleAt(cell, row, column, value);
    return style == 0 ? cell.look : styledAs(cell, style);
}

const CellLook* CellLooks::exception(grid::Position row, grid::Position column, const QmdsValue& value) {
    Cell& cell = find(row, column);
    const int style = styleAt(cell, row, column, value);
    return style == 0 ? nullptr : &styledAs(cell, style);
}

// Worked out at the first use of a style in this Cell. A map leaves its elements in place when
// others are added, so the returned reference holds until forget().
const CellLook& CellLooks::styledAs(Cell& cell, int style) {
    const auto known = cell.styled.find(style);
    return known != cell.styled.end() ? known->second : cell.styled.emplace(style, styled(cell, style)).first->second;
}

CellLooks::Cell& CellLooks::find(grid::Position row, grid::Position column) {
    const std::uint32_t rowLine = rows_.at(row), columnLine = columns_.at(column);
    // at() may have met a new line just now, so the table grows to the number of lines known so
    // far. Each row's list grows by itself, when a column beyond its end is asked for.
    if (rowLine >= meetings_.size()) meetings_.resize(rows_.size());
    std::vector<Cell*>& ofRow = meetings_[rowLine];
    if (columnLine >= ofRow.size()) ofRow.resize(columns_.size());
    Cell*& cell = ofRow[columnLine];
    // cells_ is a deque because emplace_back leaves earlier elements where they are; in a vector,
    // growth would break the pointers in meetings_.
    if (cell == nullptr) cell = &cells_.emplace_back(resolve(rows_[rowLine], columns_[columnLine]));
    return *cell;
}

// Gathers what holds for all positions of the two lines. Tests are looked up with the formats of
// the lines themselves, not with those that meet() may put in their place for a layer of
// percentages.
CellLooks::Cell CellLooks::resolve(const LineFacts& row, const LineFacts& column) {
    const Meeting cell = meet(row, column);
    const NumberFormat number = this->number(cell);
    const Align align = formats_.alignment(part(cell, Format::Alignment)).numbers;
    const Look look{formats_.font(part(cell, Format::ValueFont)), formats_.pattern(part(cell, Format::ValuePattern)),
                    align == Align::Default ? Align::Right : align};
    Cell resolved{{look, number, writer(number, cell.measure)}, cell.measure, {}, {}};
    Exceptions::Test* tests[] = {exceptions_.find(AxisId::Rows, row.format, cell.measure),
                                 exceptions_.find(AxisId::Columns, column.format, cell.measure)};
    // What a member's format says goes before what is said of a whole axis.
    const auto rank = [](grid::FormatId format) { return format == grid::NoFormat ? 0 : format; };
    // Only a smaller rank swaps, so rows go first on a tie. With row format 3 and column format 7,
    // the column's test is asked first.
    if (rank(row.format) < rank(column.format)) std::swap(tests[0], tests[1]);
    // Row and column may lead to the same test, which is then kept once. As there are two at most,
    // comparing with the front is enough.
    for (Exceptions::Test* const test : tests)
        if (test != nullptr && (resolved.tests.empty() || resolved.tests.front() != test))
            resolved.tests.push_back(test);
    return resolved;
}

// A layer of percentages makes all its cells percentages.
CellLooks::Meeting CellLooks::meet(LineFacts row, LineFacts column) {
    // Row and column come by value, since their formats and calculated category may be replaced
    // below.
    const LineFacts layer = layers_[layers_.at(report_.current(AxisId::Layers).position)];
    Meeting cell;
    // The first line that knows a measure sets it, and a later one replaces it only if it is a
    // measure itself. If the row brings 5 without being a measure and the column is measure 8, the
    // cell gets 8.
    for (const LineFacts& line : {row, column, layer})
        if (line.measure != 0 && (cell.measure == 0 || line.isMeasure)) cell.measure = line.measure;
    if (cell.measure == 0) cell.measure = report_.cube().line().measure().id();
    const auto* ofLayer = formats_.number(formats_.format(layer.format), 0);
    // Both formats are replaced, so fonts, patterns and alignment come from the layer's format as
    // well.
    if (ofLayer != nullptr && isPercent(ofLayer->value.mask)) row.format = column.format = layer.format;
    if (row.calculated == 0) row.calculated = layer.calculated;
    cell.row = row;
    cell.column = column;
    return cell;
}

// The format that was made later goes first where both say something.
AtomReference CellLooks::part(const Meeting& cell, Format::Part part) const {
    const AtomReference ofRow = formats_.format(cell.row.format).parts[part],
                        ofColumn = formats_.format(cell.column.format).parts[part];
    // If neither has the part, the column's empty reference is returned.
    if (!formats_.has(ofRow) || !formats_.has(ofColumn)) return formats_.has(ofRow) ? ofRow : ofColumn;
    return cell.row.format >= cell.column.format ? ofRow : ofColumn;
}

// ---- Numbers

namespace {

using Chosen = Atom<NumberFormat>;

// Where rows and columns both say how numbers are written: percentages go before other numbers, what the user chose
// before what a calculation was given, more decimals before fewer; else the format that was made later wins.
const NumberFormat& choose(const Chosen& later, const Chosen& earlier) {
    // Tuples compare from left to right, and false is below true. A percentage without decimals
    // beats a plain number with 3; between two plain numbers of the user, 2 decimals beat 1. A
    // full tie goes to the later format.
    const auto rank = [](const Chosen& each) {
        return std::tuple(isPercent(each.value.mask), each.owner != OfCalculation, each.value.decimals);
    };
    return rank(earlier) > rank(later) ? earlier.value : later.value;
}

}  // namespace

NumberFormat CellLooks::number(const Meeting& cell) const {
    // Leaves before the value mode is looked at, so ranks do not become percentages.
    if (cell.row.isRank || cell.column.isRank) return {.mask = NumberMask::Automatic};
    const Chosen* const row = formats_.number(formats_.format(cell.row.format), cell.measure);
    const Chosen* const column = formats_.number(formats_.format(cell.column.format), cell.measure);
    NumberFormat number;
    if (row != nullptr && column != nullptr) {
        number = cell.row.format >= cell.column.format ? choose(*row, *column) : choose(*column, *row);
    } else if (const Chosen* const only = row != nullptr ? row : column; only == nullptr) {
        number = cubeNumber(cell);
    } else {
        // Each measure that crosses a calculation is written in its own way.
        const bool crossesMeasure = (row != nullptr ? cell.column : cell.row).isMeasure;
        // A quotient's format gives way to that of the measure it crosses, but a percentage stays
        // one, since growth or a share is a percentage of whichever measure.
        const bool isOwn = only->owner == OfCalculation && crossesMeasure && !isPercent(only->value.mask);
        number = isOwn ? cubeNumber(cell) : only->value;
    }
    // In the other value modes, cells show shares and no longer the measure's own unit. Only the
    // text for blanks is carried over.
    if (report_.settings().valueMode == grid::ValueMode::Values || isPercent(number.mask)) return number;
    constexpr int decimalsOfShares = 2;
    return {.mask = NumberMask::Percent, .decimals = decimalsOfShares, .blank = number.blank};
}

CellLooks::Numbers CellLooks::numbersOf(grid::Position row, grid::Position column, QmdsId measure) {
    // Worked out anew on each call, as the measure given may differ from the one a cached Cell was
    // resolved for.
    Meeting cell = meet(rows_[rows_.at(row)], columns_[columns_.at(column)]);
    if (measure != 0) cell.measure = measure;
    return {number(cell), cell.measure};
}

// As the cube tells it: a calculated category may have a format that goes before the measure's.
NumberFormat CellLooks::cubeNumber(const Meeting& cell) const {
    QmdsId teller = cell.row.calculated != 0 ? cell.row.calculated : cell.column.calculated;
    // Where two calculated categories cross, the cube decides which of the three tells the format.
    if (cell.row.calculated != 0 && cell.column.calculated != 0)
        teller = report_.cube().formatOf(std::vector{cell.row.calculated, cell.column.calculated, cell.measure});
    // If the teller is the measure itself, or its text cannot be parsed, the measure's format from
    // the list applies.
    if (teller != 0 && teller != cell.measure)
        if (const auto told = parseCubeFormat(report_.cube().category(teller).text(cube::Text::Format))) return *told;
    return formats_.numberOf(cell.measure);
}

// In which a measure's values are told; empty where the cube names none.
cube::Currency CellLooks::currencyOf(QmdsId measure) const {
    const std::vector<cube::Currency>& all = report_.cube().currencies();
    if (all.empty()) return {};
    const QmdsId shown = report_.cube().displayCurrency(measure).currency;
    // 0 as the display currency stands for the default one.
    const auto found = std::ranges::find_if(
        all, [shown](const cube::Currency& each) { return shown == 0 ? each.isDefault() : each.id() == shown; });
    return found == all.end() ? cube::Currency() : *found;
}

// Money is written as the people do whose money it is.
NumberWriter CellLooks::writer(const NumberFormat& number, QmdsId measure) const {
    const bool isMoney = (flagsOf(number.mask) & support::Currency) != 0;
    const cube::Currency currency = isMoney ? currencyOf(measure) : cube::Currency();
    // Without a currency, money is written in the user's region like other numbers.
    return currency ? NumberWriter(currency.region(), number, currency.symbol()) : NumberWriter(region_, number);
}

// ---- New members

namespace {

// What a new calculation's numbers are, as far as its operation tells; nothing where they stay what they were.
std::optional<NumberFormat> numberOfResult(Token operation, const NumberFormat& ofMeasure) {
    constexpr int leastDecimals = 2;
    switch (operation) {
        case Token::Percent:
        case Token::PercentOfBase:
        case Token::CumulativePercent:
        case Token::Share:
        case Token::Growth:
            return NumberFormat{.mask = NumberMask::Percent, .decimals = leastDecimals};
        case Token::Divide:
        case Token::Average:
        case Token::Power:
            // A quotient of whole numbers is seldom whole: a measure with 0 decimals gives 2,
            // while one with 3 keeps 3.
            return NumberFormat{.mask = ofMeasure.mask, .decimals = std::max(ofMeasure.decimals, leastDecimals)};
        default:
            return {};
    }
}

}  // namespace

// Starts from the parts of the base member's format, or from an empty format if there is no base,
// then sets the fonts for calculations.
grid::FormatId CellLooks::newFormat(grid::MemberKind kind, grid::MemberRef base, grid::PoolNumber expression) {
    const Format ofBase = base.member == 0 ? Format() : formats_.format(report_.axis(base.axis).format(base.member));
    Format format;
    format.parts = ofBase.parts;
    format.parts[Format::ValueFont] = format.parts[Format::LabelFont] = formats_.calculationFont();
    if (kind == grid::MemberKind::Rank) {
        format.parts[Format::Alignment] = formats_.add(Alignment{Align::Left, Align::Center, Align::Center});
    } else if (const auto bytes = report_.pool().bytes(expression); !bytes.empty()) {
        format.numbers = ofBase.numbers;
        QmdsId measure = firstMeasure(report_.state(), expression);
        if (measure == 0) measure = report_.currentMeasure();
        // The result's format replaces all number formats of the base by one entry under measure
        // 0. The mark OfCalculation lets number() and choose() put the user's choices before it.
        // For sums and the like nothing is returned, and the base's formats stay.
        if (const auto number = numberOfResult(readExpression(bytes).token, formats_.numberOf(measure)))
            format.numbers = {{0, formats_.add(*number, OfCalculation)}};
    }
    return formats_.add(format);
}

}  // namespace formats
