// What the cells of a report on a random shop must be: worked out from its headings and the shop's rows alone.
#pragma once

#include <algorithm>
#include <cmath>
#include <optional>
#include <utility>
#include <vector>

#include "client/formats/calculations/calculator.h"
#include "client/grid/grid.h"
#include "client/grid/ordering.h"
#include "client/grid/tests/randomshop.h"
#include "client/grid/valuemodes.h"

namespace report {

// Works out a cell without the grid's own reading of cells, to have something to compare that
// with. cell() collects what the headings on the three axes say, as coordinates and calculations.
// value() then works through the calculations, and what remains are coordinates that select rows
// of the shop. An empty Value means that the cell shows no number; Unknown means that there is
// nothing to compare. The grid, the calculator and the shop are held by reference and must outlive
// it.
class PlainCells {
  public:
    using Value = std::optional<double>;
    struct Unknown {};  // thrown for what this doesn't work out

    PlainCells(grid::Grid& report, formats::Calculator& calculator, const grid::RandomShop& shop)
        : report_(report), calculator_(calculator), shop_(shop) {}

    // Positions of the actual lists; OtherPosition for what 80/20 gathered.
    Value cell(grid::Position row, grid::Position column) {
        // Rows and columns come in as actual positions, but the current layer doesn't and is
        // translated. A negative one is no place in the list and stays as it is.
        const grid::Position layer = report_.current(AxisId::Layers).position;
        place_ = {{AxisId::Rows, row},
                  {AxisId::Columns, column},
                  {AxisId::Layers, layer < 0 ? layer : report_.axis(AxisId::Layers).toActual(layer)}};
        Cell cell, total;
        for (const auto& [axis, position] : place_) add(axis, position, cell);
        const auto isBusiness = [](const Calculation& each) { return each.type == formats::Type::BusinessFunction; };
        if (std::ranges::count_if(cell.calculations, isBusiness) > 1) return {};  // they have no value together
        const grid::ValueMode mode = report_.settings().valueMode;
        // isPercentage() may throw Unknown, but it is asked only when a value mode is on. With
        // plain values those cells are still worked out.
        if (mode == grid::ValueMode::Values || isPercentage(cell)) return value(cell, 0);
        // The total is the same cell with the headings of the replaced axes exchanged for their
        // totals. A cell of 20 in a total of 80 must show 0.25; without a total, or with one of 0,
        // it shows nothing.
        for (const auto& [axis, position] : place_)
            grid::replacedBy(mode).on(axis) ? addTotal(axis, position, total) : add(axis, position, total);
        const Value part = value(cell, 0), whole = value(total, 0);
        return part && whole && *whole != 0 ? Value(*part / *whole) : Value();
    }

  private:
    using AxisId = grid::AxisId;
    using Axis = grid::Axis;
    using Token = formats::Token;
    using Tree = formats::ExpressionTree;

    // A row of the shop must match one category of anyOf, and it must do so for every coordinate
    // of the cell.
    struct Coordinate {
        AxisId axis;
        std::vector<QmdsId> anyOf;
    };
    struct Calculation {
        AxisId axis;
        Tree tree;
        formats::Type type;
        bool isRaised = false;
    };
    struct Cell {
        std::vector<Coordinate> coordinates;
        std::vector<Calculation> calculations;  // the one that is worked out last in front
    };

    // ---- What stands at a place
    void add(AxisId id, grid::Position position, Cell& cell) {
        const Axis& axis = report_.axis(id);
        // A gathered position stands for several categories at once, so they make one coordinate
        // with alternatives instead of several that would exclude each other.
        if (position == grid::OtherPosition) return cell.coordinates.push_back({id, axis.gatheredCategories()});
        std::vector<Axis::Home> leaves;
        axis.leavesAt(position, grid::List::Actual, leaves);
        for (const Axis::Home& leaf : leaves) add(axis, leaf, cell);
    }
    void add(const Axis& axis, Axis::Home at, Cell& cell) {
        // Climbs from the leaf to the top, as a nested heading is narrowed by those above it. A
        // node without a category must be a calculation.
        for (; at.node != grid::MemberTree::NoNode; at.node = axis.group(at).tree->parent(at.node)) {
            if (const QmdsId category = axis.category(at)) {
                cell.coordinates.push_back({axis.id(), {category}});
            } else {
                const grid::Member& own = axis.own(at);
                if (axis.kind(axis.member(at)) != grid::MemberKind::Calculated) throw Unknown();
                const formats::Type type = calculator_.typeOf(Tree::expression(own.expression));
                add({axis.id(), calculator_.tree(own.expression), type, own.precedence}, 0, cell);
            }
            // In a group with an owner the parents would add nothing, so the climb ends after the
            // first node.
            if (axis.group(at).owner != 0) return;  // in Explorer reports a member says all by itself
        }
    }
    // The one of the higher type is worked out last.
    static void add(const Calculation& made, std::size_t from, Cell& cell) {
        // Raised ones go before the others, then higher types before lower ones. An equal one
        // doesn't give way, so the new one lands behind it: type 3 put into 3, 1 gives 3, 3, 1.
        // Those before "from" are being worked out already and keep their indexes.
        const auto goesBefore = [&](const Calculation& other) {
            return made.isRaised != other.isRaised ? made.isRaised : made.type > other.type;
        };
        auto& all = cell.calculations;
        all.insert(std::find_if(all.begin() + static_cast<std::ptrdiff_t>(from), all.end(), goesBefore), made);
    }
    void addTotal(AxisId id, grid::Position position, Cell& cell) {
        const Axis& axis = report_.axis(id);
        const auto which = grid::replacedBy(report_.settings().valueMode).which;
        std::vector<Axis::Home> leaves;
        axis.leavesAt(position, grid::List::Actual, leaves);
        // What was gathered needs a leaf as well, so that the loop runs and makes its total.
        if (position == grid::OtherPosition) leaves.push_back({0, 0, 0});
        for (const Axis::Home& leaf : leaves) {
            const grid::Group& group = axis.group(leaf);
            // For the innermost group only the last leaf gives way to its total, while the outer
            // ones still narrow it. The comparison is by address, so leaf must stay a reference
            // into leaves.
            const bool isInner = which == grid::TotalOf::InnermostGroup && &leaf != &leaves.back();
            // A measure says which figure is meant; without it the total would be one of something
            // else.
            if (isInner || shop_.isMeasure(axis.category(leaf))) {  // stays as it is
                add(axis, leaf, cell);
                continue;
            }
            // The total of a group is its owner. Without an owner it is made of the members at the
            // top, and end() jumps over what lies below each, which would be counted as part of
            // them anyway.
            std::vector<QmdsId> tops{group.owner};
            for (grid::MemberTree::Node node = 0; node < group.tree->size() && group.owner == 0;
                 node = group.tree->end(node))
                tops.push_back(group.tree->category(node));
            // Zeros come from a lacking owner and from members without a category. If nothing else
            // is left, the total is not narrowed by this axis.
            std::erase(tops, 0u);
            if (!tops.empty()) cell.coordinates.push_back({id, tops});
        }
    }
    // Which value modes leave as it is.
    static bool isPercentage(const Cell& cell) {
        if (cell.calculations.empty()) return false;
        const Tree& last = cell.calculations.front().tree;
        const auto isSimple = [](const Tree& each) { return each.token == Token::Reference; };
        // Only a single calculation with plain references is decided here, and this comes before
        // the look at the token, so an unclear case is never taken for an ordinary one.
        if (cell.calculations.size() > 1 || !std::ranges::all_of(last.operands, isSimple)) throw Unknown();
        return last.token == Token::Percent;
    }

    // ---- What it is worth
    Value value(const Cell& cell, std::size_t index) {
        // The index counts the calculations already begun. With a ratio in front of a difference,
        // the ratio is taken from two differences: each operand of the ratio comes back here with
        // the next index. Past the last one, the coordinates alone decide.
        if (index < cell.calculations.size()) return value(cell.calculations[index].tree, cell, index);
        QmdsId measure = 0;
        grid::Through through = shop_.all();
        const auto narrow = [&](const std::vector<QmdsId>& anyOf) {
            if (anyOf.size() == 1 && shop_.isMeasure(anyOf[0])) {
                // The same measure may be named twice, two different ones may not.
                if (measure != 0 && measure != anyOf[0]) throw Unknown();
                measure = anyOf[0];
                return;
            }
            through.narrow(together(anyOf));
        };
        for (const Coordinate& each : cell.coordinates) narrow(each.anyOf);
        const cube::DimensionLine& line = report_.cube().line();
        // Categories in the dimension line filter the whole report, so they narrow this cell too.
        // The line's measure counts only if no heading named one.
        for (std::size_t place = 0; place < line.firstMeasurePlace(); ++place) narrow({line.shown(place).id()});
        if (measure == 0) narrow({line.measure().id()});
        return shop_.value(measure, through);
    }
    // Alternatives widen the selection, whereas narrow() then intersects it with the others. They
    // must exist in the shop and belong to one dimension, and the list must not be empty.
    grid::Through together(const std::vector<QmdsId>& anyOf) const {
        std::optional<grid::Through> any;
        for (const QmdsId id : anyOf) {
            const bool isAlike = calculator_.dimensionOf(id) == calculator_.dimensionOf(anyOf[0]);
            if (shop_.object(id) == nullptr || !isAlike) throw Unknown();
            any ? any->widen(*shop_.object(id)) : void(any = *shop_.object(id));
        }
        return *any;
    }

    // The cell comes by value, because a reference adds coordinates that must not reach the other
    // operands.
    Value value(const Tree& tree, Cell cell, std::size_t index) {
        const AxisId own = cell.calculations[index].axis;
        switch (tree.token) {
            case Token::Constant:
                return tree.constant;
            case Token::Reference:
            case Token::Group: {
                std::vector<QmdsId> ids;
                for (const grid::PoolNumber number : tree.references) ids.push_back(calculator_.idOf(number));
                if (std::ranges::find(ids, 0u) != ids.end()) return {};  // the cube lacks it
                // The categories of a group are alternatives in one coordinate, so their rows are
                // taken together. Those of a reference get one coordinate each, so a row must
                // match them all.
                if (tree.token == Token::Group)
                    cell.coordinates.push_back({own, ids});
                else
                    for (const QmdsId id : ids) cell.coordinates.push_back({own, {id}});
                return value(cell, index + 1);
            }
            case Token::Expression:
                // The index stays: a named expression is still part of the calculation being
                // worked out.
                return value(calculator_.tree(tree.references.front()), std::move(cell), index);
            case Token::PercentOfBase: {
                if (tree.isOfSubtotals) throw Unknown();
                const Value part = value(tree.operands[0], cell, index);
                // The same operand again, but in a cell moved to the base.
                const Value whole = value(tree.operands[0], atBase(tree.operands[1], cell, index), index);
                return part && whole && *whole != 0 ? Value(*part / *whole) : Value();
            }
            case Token::Accumulate:
                return runningTotal(tree.operands[0], cell, index);
            case Token::Growth:
            case Token::Add:
            case Token::Subtract:
            case Token::Multiply:
            case Token::Divide:
            case Token::Percent:
            case Token::Minimum:
            case Token::Maximum:
            case Token::Average:
                break;
            default:
                throw Unknown();
        }
        std::vector<double> operands;
        bool isWhole = true;
        for (const Tree& each : tree.operands) {
            const Value operand = value(each, cell, index);
            isWhole = isWhole && operand;
            // The 0 only keeps the places of the operands; apply() isn't called if one of them is
            // missing. The others are still worked out, so an Unknown among them isn't overlooked.
            operands.push_back(operand.value_or(0));
        }
        return isWhole ? apply(tree.token, operands) : Value();
    }

    // All members of the other axis up to the cell's own.
    Value runningTotal(const Tree& tree, const Cell& cell, std::size_t index) {
        // A running total that stands in the rows adds up along the columns, and the other way
        // round.
        const AxisId id = grid::crossing(cell.calculations[index].axis);
        const Axis& axis = report_.axis(id);
        // A reference into place_, so that a running total inside this one sees the position
        // reached. If Unknown leaves it moved, cell() sets it anew for the next cell.
        grid::Position& place = std::ranges::find(place_, id, &std::pair<AxisId, grid::Position>::first)->second;
        const grid::Position here = place;
        const bool isLeftToGrid = index > 0 || cell.calculations.size() > 1 || here < 0 || !grid::hasOneLevel(axis) ||
                                  axis.holdsMeasures() || cell.calculations[0].axis == AxisId::Layers ||
                                  report_.settings().valueMode != grid::ValueMode::Values;
        if (isLeftToGrid || !axis.canHaveOrdinal(here)) throw Unknown();
        // Stays empty until the first value: nothing, 3, nothing, 4 gives nothing, 3, 3, 7.
        Value sum;
        for (grid::Position position = 0; position <= here; ++position) {
            if (!axis.canHaveOrdinal(position)) continue;
            Cell one = cell;
            // Takes out what the cell's own position says, since add() puts in the headings of the
            // position visited.
            std::erase_if(one.coordinates, [&](const Coordinate& each) { return each.axis == id; });
            add(id, position, one);
            if (one.calculations.size() > 1) throw Unknown();
            place = position;  // for a running total of running totals
            if (const Value each = value(tree, one, index)) sum = sum.value_or(0) + *each;
        }
        place = here;
        return sum;
    }

    // The base takes the place of what stands there of its dimension.
    Cell atBase(const Tree& base, Cell cell, std::size_t index) {
        const AxisId own = cell.calculations[index].axis;
        const QmdsId dimension = calculator_.dimensionOf(base);
        // With Y2 in the other heading and Y1 as the base, Y2 must go, or no row could match both
        // years.
        std::erase_if(cell.coordinates, [&](const Coordinate& each) {
            return each.axis != own && calculator_.dimensionOf(each.anyOf[0]) == dimension;
        });
        // Runs from the back, so erasing doesn't move those still to be looked at, and ends before
        // the calculation at index, which is the one being worked out.
        for (std::size_t i = cell.calculations.size(); --i > index;)
            if (cell.calculations[i].axis != own && calculator_.dimensionOf(cell.calculations[i].tree) == dimension)
                cell.calculations.erase(cell.calculations.begin() + static_cast<std::ptrdiff_t>(i));
        // The base goes in behind that calculation, however high its type, or the index would
        // point to another one.
        add({grid::crossing(own), base, calculator_.typeOf(base)}, index + 1, cell);
        return cell;
    }

    static Value apply(Token token, const std::vector<double>& operands) {
        double result = operands[0];
        // From 10 to 15 is 0.5. The divisor has no sign, so a rise from -10 to -5 is 0.5 as well,
        // not -0.5.
        if (token == Token::Growth)
            return operands[0] == 0 ? Value() : Value((operands[1] - operands[0]) / std::fabs(operands[0]));
        for (std::size_t i = 1; i < operands.size(); ++i) {
            const double next = operands[i];
            const bool divides = token == Token::Divide || token == Token::Percent;
            if (divides && next == 0) return {};
            // Goes from left to right: dividing 100, 5 and 2 gives 10. A percentage is a plain
            // quotient, 0.5 for 25 of 50. The last branch sums for Add and also for Average, which
            // is divided by the number of operands afterwards: 2, 4 and 9 give 5.
            result = token == Token::Subtract   ? result - next
                     : token == Token::Multiply ? result * next
                     : divides                  ? result / next
                     : token == Token::Minimum  ? std::min(result, next)
                     : token == Token::Maximum  ? std::max(result, next)
                                                : result + next;
        }
        if (token == Token::Average) result /= static_cast<double>(operands.size());
        // What overflowed has no value.
        return std::isfinite(result) ? Value(result) : Value();
    }

    grid::Grid& report_;
    formats::Calculator& calculator_;
    const grid::RandomShop& shop_;
    // Set by cell() for the cell asked for, and moved along one axis while runningTotal() adds up.
    std::vector<std::pair<AxisId, grid::Position>> place_;
};

}  // namespace report
