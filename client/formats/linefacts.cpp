/*
 * Works out what a line of a report brings into the looks of its cells and gives equal results one
 * number. factsAt walks the levels of a position and gathers format, measure, calculated category
 * and rank; where a member is a calculation, measureIn searches its expression for a measure.
 * Lines::find files the result in an ordered map, and is asked only when the cache of recent
 * positions has no answer.
 */
#include "client/formats/linefacts.h"

#include "client/formats/calculations/expressiontree.h"
#include "client/grid/gridstate.h"

namespace formats {

namespace {

constexpr int MostLevels = 100;  // of calculations that refer to others; a ring has more

// Searches depth first, the references of a node before its operands. Operands count as levels
// too, so nesting within one expression also uses up the limit, at which the answer is 0 as for no
// measure.
QmdsId measureIn(const grid::GridState& report, const ExpressionTree& tree, int level) {
    if (level == MostLevels) return 0;
    for (const grid::PoolNumber reference : tree.references) {
        if (tree.token == Token::Expression) {
            const auto bytes = report.pool.bytes(reference);
            const QmdsId measure = bytes.empty() ? 0 : measureIn(report, readExpression(bytes), level + 1);
            if (measure != 0) return measure;
        } else if (const auto category = report.cube.category(report.pool.id(reference));
                   category && category.isMeasure()) {
            return category.id();
        }
    }
    for (const ExpressionTree& operand : tree.operands)
        if (const QmdsId measure = measureIn(report, operand, level + 1); measure != 0) return measure;
    return 0;
}

LineFacts factsAt(const grid::GridState& report, const grid::Axis& axis, grid::Position position) {
    LineFacts facts;
    facts.format = axis.formatAt(position);
    if (facts.format == grid::FormatFromCube) facts.format = grid::NoFormat;
    for (int level = 0; level < axis.levels(position); ++level) {
        const grid::Axis::Home home = axis.home(position, level);
        if (!home) continue;  // "Other"
        const QmdsId id = axis.category(home);
        if (id == 0) {
            const grid::Member& own = axis.own(home);
            facts.isRank = facts.isRank || own.rank;
            // Only fills a gap: a measure from an earlier level stays, while a real measure on a
            // later level replaces this one.
            if (facts.measure == 0 && own.expression != 0)
                facts.measure = measureIn(report, ExpressionTree::expression(own.expression), 0);
            continue;
        }
        const cube::Category category = report.cube.category(id);
        if (category.isMeasure()) {
            facts.measure = id;
            facts.isMeasure = true;
        } else if (category.isCalculated() && facts.calculated == 0) {
            facts.calculated = id;
        }
    }
    return facts;
}

}  // namespace

QmdsId firstMeasure(const grid::GridState& report, grid::PoolNumber expression) {
    return expression == 0 ? 0 : measureIn(report, ExpressionTree::expression(expression), 0);
}

std::uint32_t Lines::find(grid::Position position) {
    const LineFacts facts = factsAt(report_.state(), report_.axis(axis_), position);
    const auto [place, isNew] = numbers_.try_emplace(facts, static_cast<std::uint32_t>(facts_.size()));
    // Nodes of a std::map don't move, so the pointer to the key holds while more facts come in.
    // Its index is the number just stored.
    if (isNew) facts_.push_back(&place->first);
    return place->second;
}

void Lines::forget() {
    // These go together: facts_ points into numbers_, and lately_ holds indexes into facts_.
    numbers_.clear();
    facts_.clear();
    lately_.fill({});
}

}  // namespace formats
