/*
 * Walks the calculations of one cell and sends cells, numbers and operations to a CellOutput in
 * postfix order. The public compose sets up terms_ and starts at calculation 0; a calculation puts
 * its coordinates into terms_ and passes control on through composeNext, and behind the last one
 * the gathered coordinates go out as a cell. The methods under it leave terms_ as they found it,
 * because the next operand, or the total of a share, goes through the same terms again. result_,
 * depth_ and steps_ belong to the whole walk and are not reset, so a composer serves one cell.
 */
#include "client/formats/calculations/cellcomposer.h"

#include <algorithm>

namespace formats {

using grid::CellProgram;

namespace {

// Beyond these a report is damaged: calculations refer to each other in a ring, or double at each step.
constexpr int MostLevels = 100, MostSteps = 100'000;

// Along the axis that the value mode replaces by its total there is nothing to add up.
bool canAccumulate(grid::AxisId own, grid::ValueMode mode) {
    using enum grid::ValueMode;
    // For a calculation on the rows, ColumnTotal can accumulate and RowTotal can't; on the columns
    // it is the other way round. LayerTotal and GrandTotal pass on both.
    return own == grid::AxisId::Rows ? mode != RowTotal && mode != RowSubtotal
                                     : mode != ColumnTotal && mode != ColumnSubtotal;
}

}  // namespace

CellProgram CellComposer::compose(CellTerms terms) {
    terms_ = std::move(terms);
    if (!terms_.canMeet()) return CellProgram::Missing;
    // A share is value / total, made by going through the calculations twice. It is left out where
    // no calculation is there or none says that a value is left.
    const bool isShare = calculator_.report().settings().valueMode != grid::ValueMode::Values && showsShares_ &&
                         !terms_.calculations.empty() &&
                         leavesValue(*terms_.calculations.front().tree, 0).value_or(false);
    if (isShare) output_.begin(Token::Percent);
    composeNext(0);
    if (isShare) {
        output_.operand(Token::Percent, 0);
        terms_ = calculator_.totalTerms(place_, std::move(terms_));
        composeNext(0);
        output_.operand(Token::Percent, 1);
        output_.end(Token::Percent);
    }
    return result_;
}

// Percentages are shares already, and a constant changes nothing: the last operand that says something decides.
std::optional<bool> CellComposer::leavesValue(const ExpressionTree& tree, std::size_t index) {
    // Too many steps answer true. The walk that follows goes on counting in steps_ and so ends in
    // Error at its first step.
    if (++steps_ > MostSteps) return true;
    const ExpressionTree& what = calculator_.resolved(tree);
    if (what.token == Token::Percent) return false;
    // A category hands the question on to the next calculation, which fills in the rest of the
    // cell; behind the last one a plain value is left.
    if (what.info().shape == Shape::References)
        return index + 1 == terms_.calculations.size() ||
               leavesValue(*terms_.calculations[index + 1].tree, index + 1).value_or(false);
    if (what.info().shape == Shape::Parts) return std::nullopt;
    // In A - 10 the constant has no operands and gives no answer, so A is asked next and decides.
    for (auto operand = what.operands.rbegin(); operand != what.operands.rend(); ++operand)
        if (const auto answer = leavesValue(*operand, index)) return answer;
    return std::nullopt;
}

// With columns X / Y in front of rows A + B, X enters the coordinates first, then A + B puts out
// the cells [X, A] and [X, B]. The same follows for Y, which makes four cells, two additions and
// one division.
void CellComposer::composeNext(std::size_t index) {
    if (index < terms_.calculations.size())
        compose(*terms_.calculations[index].tree, index);
    else
        output_.cell(terms_.coordinates);
}

void CellComposer::compose(const ExpressionTree& tree, std::size_t index) {
    // Tested before depth_ goes up, so that each level counted is taken back at the end. An Error
    // makes all later calls return here, while Missing lets the walk run on and can still turn
    // into Error.
    if (depth_ == MostLevels || ++steps_ > MostSteps) result_ = CellProgram::Error;
    if (result_ == CellProgram::Error) return;
    ++depth_;
    switch (tree.token) {
        case Token::Constant:
            output_.number(QmdsValue::float64(tree.constant));
            break;
        case Token::Reference:
        case Token::Group:
            composeAt(tree.references, tree.token == Token::Group, index);
            break;
        case Token::Expression:
            composeReferred(tree.references.front(), index);
            break;
        case Token::Intersection:
            composeMeeting(tree, index);
            break;
        case Token::PercentOfBase:
        case Token::Growth:
            composeParts(tree, index);
            break;
        case Token::Accumulate:
        case Token::CumulativePercent:
            composeRunningTotal(tree, index);
            break;
        case Token::Rank:
            // A rank that stands here itself has no pool number by which composeReferred could ask
            // the grid for it, so only an explanation can go on.
            if (!output_.explains() || tree.operands.empty()) {
                result_ = CellProgram::Error;
                break;
            }
            output_.begin(tree.token);
            compose(tree.operands.front(), index);
            output_.end(tree.token);
            break;
        case Token::Forecast:
            if (output_.explains())
                output_.forecast(tree, terms_.calculations[index].axis, calculator_.gridValue(place_));
            else
                result_ = CellProgram::Error;
            break;
        case Token::Nothing:
            result_ = CellProgram::Error;
            break;
        default:
            // An operand is announced behind its own output, which lets a writer of postfix code
            // put the operator there.
            output_.begin(tree.token);
            for (std::size_t i = 0; i < tree.operands.size(); ++i) {
                compose(tree.operands[i], index);
                output_.operand(tree.token, i);
            }
            output_.end(tree.token);
    }
    --depth_;
}

// Ranks and forecasts are the grid's.
void CellComposer::composeReferred(grid::PoolNumber expression, std::size_t index) {
    // A reference to another expression adds no coordinate, so the index stays the same. A ring of
    // such references ends when depth_ reaches MostLevels.
    const ExpressionTree& tree = calculator_.tree(expression);
    const grid::AxisId axis = terms_.calculations[index].axis;
    if (tree.token == Token::Forecast)
        output_.forecast(tree, axis, calculator_.gridValue(expression, axis, place_));
    else if (tree.token == Token::Rank && !output_.explains())
        output_.number(calculator_.gridValue(expression, axis, place_));
    else
        compose(tree, index);
}

void CellComposer::composeAt(const std::vector<grid::PoolNumber>& references, bool asOne, std::size_t index) {
    const std::size_t before = terms_.coordinates.size();
    const grid::AxisId axis = terms_.calculations[index].axis;
    // References 7 and 8 make two coordinates that narrow the cell together. As a group they make
    // one, whose id is that of 7 and whose rollup holds both.
    for (const grid::PoolNumber reference : references) {
        const QmdsId id = calculator_.idOf(reference);
        if (id == 0) result_ = CellProgram::Missing;
        if (!asOne || terms_.coordinates.size() == before)
            terms_.coordinates.push_back({id, calculator_.dimensionOf(id), axis});
        if (asOne) terms_.coordinates.back().rollup.push_back(id);
    }
    composeNext(index + 1);
    terms_.coordinates.resize(before);
}

// Where several calculations of one member meet, each is one of the cell's.
void CellComposer::composeMeeting(const ExpressionTree& tree, std::size_t index) {
    // A copy, because add shifts the entries while the loop still needs the one at index. Axis,
    // isRaised and hasRank are taken over from it; tree, type and dimension are the operand's own.
    const std::vector<Calculation> before = terms_.calculations;
    for (const ExpressionTree& operand : tree.operands) {
        Calculation calculation = before[index];
        calculation.tree = &operand;
        calculation.type = calculator_.typeOf(operand);
        calculation.dimension = calculator_.dimensionOf(operand);
        terms_.add(calculation, index + 1);
    }
    // The operands can bring in calculations that exclude each other, which the test at the start
    // of the walk couldn't know.
    if (!terms_.canMeet()) result_ = CellProgram::Missing;
    composeNext(index + 1);
    terms_.calculations = before;
}

void CellComposer::composeParts(const ExpressionTree& tree, std::size_t index) {
    const ExpressionTree &first = tree.operands[0], &second = tree.operands[1];
    output_.begin(tree.token);
    if (tree.token == Token::PercentOfBase) {
        compose(first, index);
        output_.operand(tree.token, 0);
        composeAtBase(tree, index);
        output_.operand(tree.token, 1);
    } else {
        // The earlier value goes out twice, as it is both subtracted and divided by: 50 followed
        // by 60 gives the operands 60, 50, 50 and so (60 - 50) / |50| = 0.2.
        const ExpressionTree* operands[] = {&second, &first, &first};  // from earlier to later
        for (std::size_t i = 0; i < std::size(operands); ++i) {
            compose(*operands[i], index);
            output_.operand(tree.token, i);
        }
    }
    output_.end(tree.token);
}

// The value where the base stands in the place of the other axis' member of its dimension.
void CellComposer::composeAtBase(const ExpressionTree& percentage, std::size_t index) {
    const ExpressionTree &value = percentage.operands[0], &base = percentage.operands[1];
    // Coordinates and calculations both change for the base, so all terms are saved. The search
    // below also needs the tree that stood at index before.
    const CellTerms before = terms_;
    const grid::AxisId own = terms_.calculations[index].axis;
    if (percentage.isOfSubtotals) {
        terms_ = calculator_.subtotalTerms(place_, std::move(terms_), crossing(own));
        // Calculations in front of this one may have made room for the total.
        const auto isIt = [&](const Calculation& each) {
            return each.axis == own && each.tree == before.calculations[index].tree;
        };
        index = static_cast<std::size_t>(std::ranges::find_if(terms_.calculations, isIt) - terms_.calculations.begin());
    } else {
        const QmdsId dimension = calculator_.dimensionOf(base);
        // Of layers only where the other axis has nothing of that dimension: else they narrow the base, too.
        const auto isThere = [&](const auto& term) {
            return term.axis == crossing(own) && term.dimension == dimension;
        };
        const bool keepsLayer =
            std::ranges::any_of(terms_.coordinates, isThere) || std::ranges::any_of(terms_.calculations, isThere);
        // With 2025 on the columns and a row that shows Sales as a percentage of 2024, 2025 goes
        // and 2024 comes in as a calculation of the columns, so that the base is the cell [2024,
        // Sales]. Terms of the own axis stay.
        const auto isReplaced = [&](const auto& term) {
            return term.axis != own && term.dimension == dimension &&
                   !(keepsLayer && term.axis == grid::AxisId::Layers);
        };
        std::erase_if(terms_.coordinates, isReplaced);
        // Calculations up to index are being worked out already. Leaving them alone keeps index
        // valid for the call of compose below.
        const auto behind = terms_.calculations.begin() + static_cast<std::ptrdiff_t>(index) + 1;
        terms_.calculations.erase(std::remove_if(behind, terms_.calculations.end(), isReplaced),
                                  terms_.calculations.end());
        terms_.add({&base, calculator_.typeOf(base), crossing(own), dimension}, index + 1);
    }
    compose(value, index);
    terms_ = before;
}

// It enters as a number, which only a calculation that is worked out last can do.
void CellComposer::composeRunningTotal(const ExpressionTree& tree, std::size_t index) {
    const Calculation calculation = terms_.calculations[index];
    // The number is worked out from place_ and not from terms_, so the coordinates of a
    // calculation in front of it would have no effect.
    if (index != 0 || calculation.axis == grid::AxisId::Layers ||
        !canAccumulate(calculation.axis, calculator_.report().settings().valueMode)) {
        result_ = CellProgram::Missing;
        return;
    }
    const bool isPercent = tree.token == Token::CumulativePercent;
    // The base is only left out of the sum; it is still what the sum is divided by.
    const ExpressionTree* except = isPercent && tree.leavesBaseOut ? &tree.operands[1] : nullptr;
    if (isPercent) output_.begin(tree.token);
    output_.number(calculator_.runningTotal(calculation, tree.operands[0], place_, except));
    if (!isPercent) return;
    output_.operand(tree.token, 0);
    composeAtBase(tree, index);
    output_.operand(tree.token, 1);
    output_.end(tree.token);
}

}  // namespace formats
