// What the cells of a report on a random shop must be: worked out from its headings and the shop's rows alone.
#pragma once

#include <algorithm>
#include <cmath>
#include <optional>
#include <vector>

#include "client/formats/calculations/calculator.h"
#include "client/grid/grid.h"
#include "client/grid/tests/randomshop.h"
#include "client/grid/valuemodes.h"

namespace report {

class PlainCells {
  public:
    using Value = std::optional<double>;
    struct Unknown {};  // thrown for what this doesn't work out

    PlainCells(grid::Grid& report, formats::Calculator& calculator, const grid::RandomShop& shop)
        : report_(report), calculator_(calculator), shop_(shop) {}

    Value cell(grid::Position row, grid::Position column) {
        const grid::Position layer = report_.current(grid::AxisId::Layers).position;
        Cell cell{shop_.all()};
        std::vector<Calculation> calculations;
        for (const auto& [axis, position] : positions(row, column, layer)) add(axis, position, cell, calculations);
        const grid::ValueMode mode = report_.settings().valueMode;
        if (mode == grid::ValueMode::Values) return value(calculations, 0, cell);
        if (!calculations.empty()) throw Unknown();
        Cell total{shop_.all()};
        for (const auto& [axis, position] : positions(row, column, layer))
            if (grid::replacedBy(mode).on(axis))
                addTotal(axis, position, total);
            else
                add(axis, position, total, calculations);
        const Value part = value({}, 0, cell), whole = value({}, 0, total);
        return part && whole && *whole != 0 ? Value(*part / *whole) : Value();
    }

  private:
    using AxisId = grid::AxisId;
    using Token = formats::Token;
    using Tree = formats::ExpressionTree;

    struct Cell {
        grid::Through through;
        QmdsId measure = 0;
    };
    struct Calculation {
        const Tree* tree;
        formats::Type type;
        bool isRaised;
    };

    static std::vector<std::pair<AxisId, grid::Position>> positions(grid::Position row, grid::Position column,
                                                                    grid::Position layer) {
        return {{AxisId::Rows, row}, {AxisId::Columns, column}, {AxisId::Layers, layer}};
    }

    void narrow(Cell& cell, QmdsId id) const {
        if (const grid::Through* through = shop_.object(id)) return cell.through.narrow(*through);
        if (!shop_.isMeasure(id) || (cell.measure != 0 && cell.measure != id)) throw Unknown();
        cell.measure = id;
    }
    void narrow(Cell& cell, const std::vector<QmdsId>& together) const {
        if (together.empty()) return;
        grid::Through any = shop_.all();
        any.rows.assign(any.rows.size(), false);
        any.periods.assign(any.periods.size(), false);
        for (const QmdsId id : together) {
            const bool isAlike = calculator_.dimensionOf(id) == calculator_.dimensionOf(together[0]);
            if (shop_.object(id) == nullptr || !isAlike) throw Unknown();
            any.widen(*shop_.object(id));
        }
        // Other dimensions' categories leave the periods alone.
        cell.through.narrow(any);
    }

    void add(AxisId id, grid::Position position, Cell& cell, std::vector<Calculation>& calculations) {
        const grid::Axis& axis = report_.axis(id);
        if (axis.isOther(position)) return narrow(cell, axis.gatheredCategories());
        std::vector<grid::Axis::Home> leaves;
        axis.leavesAt(position, grid::List::Current, leaves);
        for (grid::Axis::Home at : leaves)
            while (at.node != grid::MemberTree::NoNode) {
                if (const QmdsId category = axis.category(at))
                    narrow(cell, category);
                else
                    add(axis.own(at), calculations);
                // In Explorer reports a member says all by itself.
                at.node = axis.group(at).owner != 0 ? grid::MemberTree::NoNode : axis.group(at).tree->parent(at.node);
            }
    }
    void addTotal(AxisId id, grid::Position position, Cell& cell) {
        const grid::Axis& axis = report_.axis(id);
        const auto which = grid::replacedBy(report_.settings().valueMode).which;
        std::vector<grid::Axis::Home> leaves;
        axis.leavesAt(position, grid::List::Current, leaves);
        if (leaves.empty() && axis.isOther(position)) leaves.push_back({0, 0, 0});
        for (const grid::Axis::Home& leaf : leaves) {
            const grid::Group& group = axis.group(leaf);
            const bool isInner = which == grid::TotalOf::InnermostGroup && &leaf != &leaves.back();
            if (isInner || shop_.isMeasure(axis.category(leaf))) {  // stays as it is
                for (grid::Axis::Home at = leaf; at.node != grid::MemberTree::NoNode;
                     at.node = group.tree->parent(at.node))
                    if (group.owner == 0 || at.node == leaf.node) narrow(cell, axis.category(at));
                continue;
            }
            std::vector<QmdsId> tops{group.owner};
            for (grid::MemberTree::Node node = 0; node < group.tree->size() && group.owner == 0;
                 node = group.tree->end(node))
                tops.push_back(group.tree->category(node));
            std::erase(tops, 0u);
            narrow(cell, tops);
        }
    }

    // The one of the higher type is worked out last.
    void add(const grid::Member& own, std::vector<Calculation>& calculations) {
        const Tree& tree = calculator_.tree(own.expression);
        const Calculation made{&tree, calculator_.typeOf(Tree::expression(own.expression)), own.precedence};
        const auto goesBefore = [&](const Calculation& other) {
            return made.isRaised != other.isRaised ? made.isRaised : made.type > other.type;
        };
        calculations.insert(std::ranges::find_if(calculations, goesBefore), made);
    }

    Value value(const std::vector<Calculation>& calculations, std::size_t index, const Cell& cell) {
        if (index < calculations.size()) return value(*calculations[index].tree, calculations, index, cell);
        Cell whole = cell;
        const cube::DimensionLine& line = report_.cube().line();
        for (std::size_t place = 0; place < line.firstMeasurePlace(); ++place) narrow(whole, line.shown(place).id());
        if (whole.measure == 0) narrow(whole, line.measure().id());
        return shop_.value(whole.measure, whole.through);
    }

    Value value(const Tree& tree, const std::vector<Calculation>& calculations, std::size_t index, Cell cell) {
        switch (tree.token) {
            case Token::Constant:
                return tree.constant;
            case Token::Reference:
            case Token::Group: {
                std::vector<QmdsId> ids;
                for (const grid::PoolNumber number : tree.references) ids.push_back(calculator_.idOf(number));
                if (std::ranges::find(ids, 0u) != ids.end()) return {};  // the cube lacks it
                if (tree.token == Token::Group)
                    narrow(cell, ids);
                else
                    for (const QmdsId id : ids) narrow(cell, id);
                return value(calculations, index + 1, cell);
            }
            case Token::Expression:
                return value(calculator_.tree(tree.references.front()), calculations, index, std::move(cell));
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
            const Value operand = value(each, calculations, index, cell);
            isWhole = isWhole && operand;
            operands.push_back(operand.value_or(0));
        }
        return isWhole ? apply(tree.token, operands) : Value();
    }

    static Value apply(Token token, const std::vector<double>& operands) {
        double result = operands[0];
        if (token == Token::Growth)
            return operands[0] == 0 ? Value() : Value((operands[1] - operands[0]) / std::fabs(operands[0]));
        for (std::size_t i = 1; i < operands.size(); ++i) {
            const double next = operands[i];
            const bool divides = token == Token::Divide || token == Token::Percent;
            if (divides && next == 0) return {};
            result = token == Token::Subtract   ? result - next
                     : token == Token::Multiply ? result * next
                     : divides                  ? result / next
                     : token == Token::Minimum  ? std::min(result, next)
                     : token == Token::Maximum  ? std::max(result, next)
                                                : result + next;
        }
        if (token == Token::Average) result /= static_cast<double>(operands.size());
        return std::isfinite(result) ? Value(result) : Value();
    }

    grid::Grid& report_;
    formats::Calculator& calculator_;
    const grid::RandomShop& shop_;
};

}  // namespace report
