// What a calculated cell is made of, in words:
//
//     Filter:       Channels , Revenue
//     Value:        10
//     Calculation:  ([Drinks, 2025] = 60 + [Bread, 2025] = 60) / ([Drinks, 2024] = 6 + [Bread, 2024] = 6)
#include <algorithm>
#include <set>

#include "client/formats/calculations/cellprogram.h"
#include "client/grid/cellreader.h"
#include "client/grid/gridstate.h"
#include "client/grid/valuetext.h"
#include "client/support/texts/texts.h"
#include "platform/text/text.h"

namespace formats {

namespace {

using support::TextId;

using grid::AxisId;

constexpr std::size_t MostText = 32767;

struct Written {
    Token operation;
    TextId text;
    int precedence;  // an operand that doesn't bind more strongly stands in brackets
    const char* joint = ", ";
};
// The end of an operation looks it up here without a test for a miss, so each one that
// CellComposer closes needs a row. Precedences go from 1, the weakest, to 6, and stay below
// Strongest.
constexpr Written operations[] = {
    {Token::Add, TextId::PlusSign, 1},       {Token::Subtract, TextId::MinusSign, 1},
    {Token::Multiply, TextId::TimesSign, 2}, {Token::Divide, TextId::DivisionSign, 2},
    {Token::Power, TextId::PowerSign, 3},    {Token::Negate, TextId::NegativeSign, 5},
    {Token::Average, TextId::AverageOf, 6},  {Token::Maximum, TextId::MaximumOf, 6},
    {Token::Minimum, TextId::MinimumOf, 6},  {Token::Percent, TextId::PercentOf, 2},
    {Token::Share, TextId::ShareOf, 2, ","}, {Token::PercentOfBase, TextId::PercentOf, 2},
    {Token::Growth, TextId::GrowthOf, 2},    {Token::CumulativePercent, TextId::PercentOf, 2},
    {Token::Rank, TextId::RankOfValue, 6},
};
bool isInfix(Token operation) {
    return operation == Token::Add || operation == Token::Subtract || operation == Token::Multiply ||
           operation == Token::Divide || operation == Token::Power;
}

// Puts the cells' values in when all are known, in one question to the cube.
class Explanation : public CellOutput {
  public:
    // Works as a stack of texts: cell, number and forecast push one, and end replaces those since
    // the matching begin by a single one. What is left after a complete composition is the whole
    // calculation.
    Explanation(const grid::Grid& report, const CellPlace& place)
        : report_(report), cube_(report.cube()), place_(place), program_(cells_) {}

    // The text gets the byte Place where the value belongs, while the same coordinates go into
    // cells_ as a program of their own, closed by End. count_ tells the cube how many programs
    // there are.
    void cell(const std::vector<Coordinate>& coordinates) override {
        std::string names;
        for (const Coordinate& coordinate : coordinates) {
            std::string labels;
            for (const QmdsId id : coordinate.rollup)
                labels += (labels.empty() ? "" : ", ") + cube_.category(id).label();
            const bool isOne = coordinate.rollup.empty();
            names += (names.empty() ? "" : ", ") +
                     (isOne ? cube_.category(coordinate.id).label() : text(TextId::RollupOf, {labels}));
            // A rollup's text is as strong as that of a plain cell, so only this flag lets
            // isCalculation tell them apart.
            holdsRollup_ |= !isOne;
            dimensions.insert(coordinate.dimension);
        }
        program_.cell(coordinates);
        cells_.push_back(static_cast<std::uint8_t>(qmds::Opcode::End));
        ++count_;
        operands_.push_back({"[" + names + "] = " + Place, Strongest});
    }
    // With 5 a number needs no brackets in an infix operation, but as it is below Strongest, a
    // constant alone still counts as a calculation.
    void number(const QmdsValue& value) override { operands_.push_back({grid::valueText(value), 5}); }
    bool explains() const override { return true; }
    void forecast(const ExpressionTree& tree, AxisId id, const QmdsValue& value) override {
        constexpr TextId methods[] = {TextId::ForecastByTrend, TextId::ForecastByGrowth,
                                      TextId::ForecastByAutoregression};
        const auto [periods, period, method] = tree.numbers;
        // A method outside 0 to 2 is described as the nearest one, which keeps the index inside
        // the table. The period counts from 0 and is shown from 1.
        const auto known = static_cast<std::size_t>(std::clamp(method, 0, 2));
        const grid::Axis& other = report_.axis(crossing(id));
        const std::string label = other.fullLabel(other.toShown(place_.on(other.id())));
        operands_.push_back({text(TextId::ForecastOfValue, {text(methods[known]), std::to_string(period + 1),
                                                            historyOn(id), label, grid::valueText(value)}),
                             Strongest});
        holdsForecast_ = true;
    }
    // Operations nest, so each start is kept: in (A + B) / C both begin at 0, and the sum has
    // shrunk to one operand before C is pushed.
    void begin(Token) override { begins_.push_back(operands_.size()); }
    void operand(Token operation, std::size_t index) override {
        // The base of a growth was named already.
        if (operation == Token::Growth && index == 2) operands_.pop_back();
    }
    void end(Token operation) override {
        const Written& written = *std::ranges::find(operations, operation, &Written::operation);
        const std::size_t first = begins_.back();
        begins_.pop_back();
        // Equal strength gets brackets, too: B * C as a divisor gives A / (B * C), as 2 isn't
        // greater than 2, while in a sum it stays bare, as 2 is greater than 1.
        const auto wrapped = [&](const Operand& operand, int precedence) {
            return operand.precedence > precedence ? operand.text : "(" + operand.text + ")";
        };
        std::string joined;
        // In A - B - C the text so far is only A when B comes and needs no brackets; when C comes,
        // i is 2 and A - B gets them. A chain that is associative goes without.
        for (std::size_t i = first; i < operands_.size(); ++i) {
            if (operation == Token::Negate)
                joined = std::string(text(written.text)) + wrapped(operands_[i], written.precedence);
            else if (!isInfix(operation))
                joined += (i == first ? "" : written.joint) + operands_[i].text;
            else if (i == first)
                joined = wrapped(operands_[i], written.precedence);
            else  // A - B - C is (A - B) - C
                joined = (i > first + 1 && !infoOf(operation)->isAssociative ? "(" + joined + ")" : joined) +
                         std::string(text(written.text)) + wrapped(operands_[i], written.precedence);
        }
        // A function's text takes the joined operands as its argument. The result carries the
        // operation's own precedence, by which the next operation outwards decides on brackets.
        const bool isFunction = !isInfix(operation) && operation != Token::Negate;
        operands_.resize(first);
        operands_.push_back({isFunction ? text(written.text, {joined}) : joined, written.precedence});
    }

    // Reads the last operand, so it may be called only after a composition that ended in Program.
    // The text is gone through byte by byte, and all but Place is copied unchanged.
    std::string whole() const {
        const std::vector<QmdsValue> values = cube_.values(cells_, count_);
        std::string whole;
        std::size_t next = 0;
        for (const char letter : operands_.back().text)
            whole += letter == Place ? grid::valueText(values[next++]) : std::string(1, letter);
        return whole;
    }

    // A plain cell has nothing to explain but its value.
    bool isCalculation() const { return operands_.back().precedence != Strongest || holdsRollup_ || holdsForecast_; }

    // Filled by cell and read by explain, which keeps these dimensions out of the filter.
    std::set<QmdsId> dimensions;

  private:
    static constexpr char Place = '\1';  // of a value that isn't known yet
    static constexpr int Strongest = 7;
    struct Operand {
        std::string text;
        int precedence;
    };

    std::string historyOn(AxisId id) const {
        const grid::Axis& axis = report_.axis(id);
        // The positions in place_ count in the actual list, so the history is read from that one,
        // too.
        const grid::CellReader reader(report_.state(), grid::List::Actual, place_.layer);
        std::string labels;
        for (const grid::MemberId period : reader.forecastHistory(axis, place_.on(id)))
            labels += (labels.empty() ? "" : ", ") + axis.label(period);
        return labels;
    }

    const grid::Grid& report_;
    const cube::Cube& cube_;
    const CellPlace place_;
    std::vector<std::uint8_t> cells_;
    // Writes into cells_ through a reference. An Explanation must therefore not be copied: the
    // copy would still write into the bytes of the first.
    ProgramOutput program_;
    std::uint32_t count_ = 0;
    bool holdsRollup_ = false, holdsForecast_ = false;
    std::vector<Operand> operands_;
    std::vector<std::size_t> begins_;
};

}  // namespace

namespace {

// As the menu calls it, without the mark of its key.
std::string captionOf(grid::ValueMode mode) {
    using enum grid::ValueMode;
    constexpr std::pair<grid::ValueMode, TextId> captions[] = {
        {RowTotal, TextId::PercentOfRowTotal},       {ColumnTotal, TextId::PercentOfColumnTotal},
        {LayerTotal, TextId::PercentOfLayerTotal},   {GrandTotal, TextId::PercentOfGrandTotal},
        {RowSubtotal, TextId::PercentOfRowSubtotal}, {ColumnSubtotal, TextId::PercentOfColumnSubtotal}};
    for (const auto& [each, caption] : captions) {
        if (each != mode) continue;
        std::string plain(text(caption));
        std::erase(plain, '&');
        return plain;
    }
    // Values has no caption and ends here; explain takes the empty text as no mode to name.
    return {};
}

}  // namespace

// The value as the report shows it; as plain digits where the cell is hidden.
std::string Calculator::shownText(const CellPlace& place) const {
    const auto shown = [&](AxisId id) {
        const grid::Axis& axis = report_.axis(id);
        const bool isOther = place.on(id) == grid::OtherPosition;
        return axis.toShown(isOther ? static_cast<grid::Position>(axis.gathered()->find(0)) : place.on(id));
    };
    const grid::Position row = shown(AxisId::Rows), column = shown(AxisId::Columns);
    const bool isShown = row != grid::NoPosition && column != grid::NoPosition;
    QmdsValue value;
    // A hidden cell has no shown row and column by which a format could be found, so it is read by
    // its actual place.
    if (!isShown) {
        report_.cells().read({place.row, place.row}, {place.column, place.column}, {&value, 1}, grid::List::Actual);
        return grid::valueText(value);
    }
    report_.cells().read({row, row}, {column, column}, {&value, 1});
    grid::CellFormats* const formats = report_.state().formats;
    return formats == nullptr ? grid::valueText(value) : formats->text(row, column, value);
}

std::string Calculator::explain(grid::Position row, grid::Position column, grid::Position layer) {
    const CellPlace place{row, column, layer};
    const cube::Cube& cube = report_.cube();
    Explanation explanation(report_, place);
    // showsShares keeps its default, so that a percentage mode is explained as a division by its
    // total.
    if (CellComposer(*this, place, explanation).compose(termsAt(place)) != grid::CellProgram::Program)
        return std::string(text(TextId::CantExplain));
    std::string filter;
    // Only dimensions that no cell of the calculation names belong to the filter. If the cells
    // name Drinks and 2025, the products and years drop out and the channels stay.
    for (std::size_t i = 0; i < cube.line().size(); ++i)
        if (!explanation.dimensions.contains(cube.line().dimension(i).id()))
            filter += (filter.empty() ? "" : " , ") + cube.line().shown(i).label();
    std::string shown = shownText(place);
    if (const std::string mode = captionOf(report_.settings().valueMode); !mode.empty()) shown += "  (" + mode + ")";
    std::string whole = text(TextId::CellExplanation, {filter, shown});
    // The question to the cube is asked only here; for a plain cell the value shown above says it
    // all.
    if (explanation.isCalculation()) whole += text(TextId::CalculationExplanation, {explanation.whole()});
    // One limit holds for all the parts together, so a long calculation is cut first, as it stands
    // last.
    return std::string(platform::cutAtCharacter(whole, MostText));
}

}  // namespace formats
