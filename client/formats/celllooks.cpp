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
      rows_(report, AxisId::Rows),
      columns_(report, AxisId::Columns),
      layers_(report, AxisId::Layers) {}

void CellLooks::forget() {
    for (Lines* lines : {&rows_, &columns_, &layers_}) lines->forget();
    meetings_.clear();
    cells_.clear();
    headings_.clear();
}

// ---- Cells

const CellLook& CellLooks::cell(grid::Position row, grid::Position column, const QmdsValue&) {
    const std::uint32_t rowLine = rows_.at(row), columnLine = columns_.at(column);
    if (rowLine >= meetings_.size()) meetings_.resize(rows_.size());
    auto& ofRow = meetings_[rowLine];
    if (columnLine >= ofRow.size()) ofRow.resize(columns_.size());
    const CellLook*& look = ofRow[columnLine];
    if (look == nullptr) look = &resolve(rowLine, columnLine);
    return *look;
}

const CellLook& CellLooks::resolve(std::uint32_t row, std::uint32_t column) {
    const Meeting cell = meet(rows_[row], columns_[column]);
    const NumberFormat number = this->number(cell);
    const Align align = formats_.alignment(part(cell, Format::Alignment)).numbers;
    cells_.push_back({{formats_.font(part(cell, Format::ValueFont)), formats_.pattern(part(cell, Format::ValuePattern)),
                       align == Align::Default ? Align::Right : align},
                      number,
                      writer(number, cell.measure)});
    return cells_.back();
}

// A layer of percentages makes all its cells percentages.
CellLooks::Meeting CellLooks::meet(LineFacts row, LineFacts column) {
    const LineFacts layer = layers_[layers_.at(report_.current(AxisId::Layers).position)];
    Meeting cell;
    for (const LineFacts& line : {row, column, layer})
        if (line.measure != 0 && (cell.measure == 0 || line.isMeasure)) cell.measure = line.measure;
    if (cell.measure == 0) cell.measure = report_.cube().line().measure().id();
    const auto* ofLayer = formats_.number(formats_.format(layer.format), 0);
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
    if (ofRow == NoAtom || ofColumn == NoAtom) return ofRow == NoAtom ? ofColumn : ofRow;
    return cell.row.format >= cell.column.format ? ofRow : ofColumn;
}

// ---- Numbers

namespace {

using Chosen = FormatList::Owned<NumberFormat>;

// Where rows and columns both say how numbers are written: percentages go before other numbers, what the user chose
// before what a calculation was given, more decimals before fewer; else the format that was made later wins.
const NumberFormat& choose(const Chosen& later, const Chosen& earlier) {
    const auto rank = [](const Chosen& each) {
        return std::tuple(isPercent(each.value.mask), each.owner != OfCalculation, each.value.decimals);
    };
    return rank(earlier) > rank(later) ? earlier.value : later.value;
}

}  // namespace

NumberFormat CellLooks::number(const Meeting& cell) {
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
        const bool isOwn = only->owner == OfCalculation && crossesMeasure && !isPercent(only->value.mask);
        number = isOwn ? cubeNumber(cell) : only->value;
    }
    if (report_.settings().valueMode == grid::ValueMode::Values || isPercent(number.mask)) return number;
    constexpr int decimalsOfShares = 2;
    return {.mask = NumberMask::Percent, .decimals = decimalsOfShares, .blank = number.blank};
}

// As the cube tells it: a calculated category may have a format that goes before the measure's.
NumberFormat CellLooks::cubeNumber(const Meeting& cell) {
    QmdsId teller = cell.row.calculated != 0 ? cell.row.calculated : cell.column.calculated;
    if (cell.row.calculated != 0 && cell.column.calculated != 0)
        teller = report_.cube().formatOf(std::vector{cell.row.calculated, cell.column.calculated, cell.measure});
    if (teller != 0 && teller != cell.measure)
        if (const auto told = parseCubeFormat(report_.cube().category(teller).text(cube::Text::Format))) return *told;
    return formats_.numberOf(cell.measure);
}

// Money is written as the people do whose money it is.
NumberWriter CellLooks::writer(const NumberFormat& number, QmdsId measure) const {
    const bool isMoney = (flagsOf(number.mask) & support::Currency) != 0;
    if (!isMoney || report_.cube().currencies().empty()) return {region_, number};
    const cube::Currency currency(report_.cube(), report_.cube().displayCurrency(measure).currency);
    return currency ? NumberWriter(currency.region(), number, currency.symbol()) : NumberWriter(region_, number);
}

// ---- Headings

const Look& CellLooks::heading(grid::Place place) {
    const grid::Axis& axis = report_.axis(place.axis);
    const grid::MemberId member = axis.at(place.position, place.level);
    const grid::FormatId id = axis.isOther(place.position) ? axis.formatAt(place.position) : axis.format(member);
    const auto [known, isNew] = headings_.try_emplace({place.axis, id});
    if (!isNew) return known->second;
    const Format& format = formats_.format(id);
    const Alignment& alignment = formats_.alignment(format.parts[Format::Alignment]);
    const bool isColumn = place.axis == AxisId::Columns;
    Align align = isColumn ? alignment.columns : alignment.rows;
    if (align == Align::Default) align = isColumn ? Align::Center : Align::Left;
    known->second = {formats_.font(format.parts[Format::LabelFont]),
                     formats_.pattern(format.parts[Format::LabelPattern]), align};
    return known->second;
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
            return NumberFormat{.mask = ofMeasure.mask, .decimals = std::max(ofMeasure.decimals, leastDecimals)};
        default:
            return {};
    }
}

}  // namespace

grid::FormatId CellLooks::newFormat(grid::MemberKind kind, grid::MemberRef base, grid::PoolNumber expression) {
    const Format ofBase = base.member == 0 ? Format() : formats_.format(report_.axis(base.axis).format(base.member));
    Format format;
    format.parts = ofBase.parts;
    Font font = formats_.defaults().font;
    font.italic = report_.mode() == grid::Mode::Explorer;
    format.parts[Format::ValueFont] = format.parts[Format::LabelFont] = formats_.add(font, OfDefaults);
    if (kind == grid::MemberKind::Rank) {
        format.parts[Format::Alignment] = formats_.add(Alignment{Align::Left, Align::Center, Align::Center});
    } else if (const auto bytes = report_.pool().bytes(expression); !bytes.empty()) {
        format.numbers = ofBase.numbers;
        QmdsId measure = firstMeasure(report_.state(), expression);
        if (measure == 0) measure = report_.currentMeasure();
        if (const auto number = numberOfResult(readExpression(bytes).token, formats_.numberOf(measure)))
            format.numbers = {{0, formats_.add(*number, OfCalculation)}};
    }
    return formats_.add(format);
}

}  // namespace formats
