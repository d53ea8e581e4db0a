/*
 * Reads stored calculations into trees, finds which categories and calculations meet in a cell,
 * and turns these into programs for the cube or into running totals. Trees and their facts are
 * kept in known_ by expression number, and the terms of a cell point into these trees instead of
 * copying them. A cell goes from termsAt, which collects its coordinates and calculations, to
 * appendProgram; totalTerms and subtotalTerms exchange some of the terms for those of a total.
 * Running totals are worked out for a whole row or column at once, then looked up by position.
 */
#include "client/formats/calculations/calculator.h"

#include <algorithm>
#include <iterator>

#include "client/formats/calculations/cellprogram.h"
#include "client/formats/calculations/expressionxml.h"
#include "client/grid/gridstate.h"
#include "client/grid/valuemodes.h"
#include "client/support/texts/texts.h"
#include "client/support/xml.h"
#include "dataserver/util/summary.h"

namespace formats {

namespace {

constexpr int MostLevels = 1000;  // of calculations that refer to others; only a damaged report has more

}  // namespace

using grid::Axis;
using grid::AxisId;
using grid::PoolNumber;
using grid::Position;

// ---- What is known of an expression

Calculator::Known& Calculator::known(PoolNumber expression) {
    const auto bytes = report_.pool().bytes(expression);
    // References to an entry outlast later insertions, as an unordered_map doesn't move its
    // elements. Hence a tree can be handed out while others are still being added.
    const auto [place, isNew] = known_.try_emplace(expression);
    Known& known = place->second;
    // Another report text may have given the number to another calculation.
    if (!isNew && std::ranges::equal(known.bytes, bytes)) return known;
    known.bytes.assign(bytes.begin(), bytes.end());
    known.tree = bytes.empty() ? ExpressionTree() : readExpression(bytes);
    // Set while the facts are worked out. A calculation that leads back to itself finds this entry
    // with equal bytes, gets it at once with the mark still on, and doesn't recurse here again.
    known.isFacing = true;
    ++nesting_;
    try {
        // Counts the calls now open inside each other: the 1000th level still passes, the 1001st
        // throws, before the recursion can exhaust the stack.
        if (nesting_ > MostLevels) throw support::ReadError(std::string(text(support::TextId::ReportNotLoaded)));
        known.facts = grid::ExpressionFacts(factsOf(known.tree));
    } catch (const support::ReadError&) {
        --nesting_;
        // Without this the next call would find equal bytes and return an entry without its facts.
        // It is erased by key because nested insertions may have invalidated the iterator. Each
        // outer call does the same as the error passes through.
        known_.erase(expression);
        throw;
    }
    --nesting_;
    known.isFacing = false;
    return known;
}

const ExpressionTree& Calculator::tree(PoolNumber expression) {
    return known(expression).tree;
}

void Calculator::addReferences(const ExpressionTree& tree, std::set<PoolNumber>& found) {
    for (const PoolNumber number : tree.references)
        if (found.insert(number).second && report_.pool().isExpression(number))
            addReferences(this->tree(number), found);
    for (const ExpressionTree& operand : tree.operands) addReferences(operand, found);
}

std::vector<PoolNumber> Calculator::categories(PoolNumber expression) {
    std::set<PoolNumber> found;
    addReferences(tree(expression), found);
    // The search also collected the calculations it went through. For a sum of A and a calculation
    // B - C, the set holds A, B, C and that calculation; only the three categories remain, in the
    // order of their pool numbers.
    std::erase_if(found, [this](PoolNumber number) { return report_.pool().isExpression(number); });
    return {found.begin(), found.end()};
}

const ExpressionTree& Calculator::resolved(const ExpressionTree& tree) {
    const ExpressionTree* at = &tree;
    // Follows calculations that are nothing but a reference to another one. The limit ends a
    // circle, in which case the result is still such a reference.
    for (int level = 0; level < MostLevels && at->token == Token::Expression; ++level)
        at = &this->tree(at->references.front());
    return *at;
}

Type Calculator::typeOf(const ExpressionTree& tree) {
    if (tree.token != Token::Expression) return tree.info().type;
    const auto bytes = report_.pool().bytes(tree.references.front());
    // The type is the first byte of a stored calculation, so the tree needn't be read for it.
    return bytes.empty() ? Type::None : static_cast<Type>(bytes.front());
}

QmdsId Calculator::dimensionOf(const ExpressionTree& tree) {
    const ExpressionTree* at = &resolved(tree);
    // Goes down first operands only. Sales / Costs gives the dimension of Sales, but if the first
    // operand is a constant, with neither references nor operands, the answer is 0 whatever the
    // second one is.
    for (int level = 0; level < MostLevels && at->references.empty(); ++level) {
        if (at->operands.empty()) return 0;
        at = &resolved(at->operands.front());
    }
    return at->references.empty() ? 0 : dimensionOf(idOf(at->references.front()));
}

QmdsId Calculator::dimensionOf(QmdsId category) const {
    return report_.cube().category(category).dimension().id();
}

// ---- Cells

CellTerms Calculator::termsAt(const CellPlace& place) {
    CellTerms terms;
    std::vector<Axis::Home> leaves;
    for (const AxisId id : grid::allAxes) {
        const Axis& axis = report_.axis(id);
        // This position stands for members gathered into one, so it gives a coordinate for each
        // rollup, with id 0 and the members in place of a single category. The first member tells
        // the dimension for all.
        if (place.on(id) == grid::OtherPosition)
            for (const auto& gathered : grid::gatheredTuple(axis).rollups)
                terms.coordinates.push_back({0, dimensionOf(gathered.front()), id, gathered});
        axis.leavesAt(place.on(id), grid::List::Actual, leaves);
        // The leaves of a position run from the outermost group to the innermost, so the last one
        // tells which group is innermost.
        for (const Axis::Home& leaf : leaves) addTerms(axis, leaf, leaf.group == leaves.back().group, terms);
    }
    return terms;
}

// In an Explorer report a member's own category is enough; in a Reporter report those above it narrow it.
void Calculator::addTerms(const Axis& axis, Axis::Home at, bool isInnermost, CellTerms& terms) {
    const grid::Group& group = axis.group(at);
    QmdsId below = 0;
    // Climbs from the leaf to the root of its tree: January below Q1 below 2024 gives three
    // coordinates, the nearest first.
    while (at.node != grid::MemberTree::NoNode) {
        const QmdsId category = axis.category(at);
        if (category == 0 && axis.own(at).expression == 0) {
            // A member with neither category nor calculation; the mark covers the whole cell,
            // whatever else is collected.
            terms.holdsNothing = true;
        } else if (category == 0) {
            const grid::Member& own = axis.own(at);
            const Known& known = this->known(own.expression);
            // The tree is passed by address, so these terms are good only as long as the entry in
            // known_ stays. Other code also compares these addresses to recognize a calculation.
            terms.add({&known.tree, static_cast<Type>(known.bytes.front()), axis.id(), dimensionOf(known.tree),
                       own.precedence, known.facts.isRank(), isInnermost});
        } else if (category != below) {
            // A parent with the category of the member below it adds no second coordinate.
            terms.coordinates.push_back({category, dimensionOf(category), axis.id()});
            below = category;
        }
        // A group with an owner ends the climb after the leaf itself.
        at.node = group.owner != 0 ? grid::MemberTree::NoNode : group.tree->parent(at.node);
    }
}

namespace {

// Whole axes are replaced with all that stands there, else only the innermost members are.
void replace(CellTerms& terms, AxisId axis, bool whole, const grid::Tuple& total, const Calculator& calculator) {
    // All coordinates of the axis go even if only the innermost member is replaced, so the total
    // has to bring those of the outer groups along. Calculations of outer groups stay unless the
    // whole axis is replaced.
    std::erase_if(terms.coordinates, [axis](const Coordinate& each) { return each.axis == axis; });
    std::erase_if(terms.calculations,
                  [&](const Calculation& each) { return each.axis == axis && (each.isInnermost || whole); });
    for (const QmdsId category : total.ids)
        terms.coordinates.push_back({category, calculator.dimensionOf(category), axis});
    for (const auto& rollup : total.rollups)
        terms.coordinates.push_back({0, calculator.dimensionOf(rollup.front()), axis, rollup});
}

}  // namespace

CellTerms Calculator::totalTerms(const CellPlace& place, CellTerms terms) const {
    const grid::GridState& state = report_.state();
    const grid::Replaced& replaced = grid::replacedBy(state.settings.valueMode);
    // Axes that the value mode doesn't replace keep their terms. The terms were passed by value,
    // so the caller still has those of the cell itself to divide.
    for (const AxisId id : grid::allAxes)
        if (replaced.on(id))
            replace(terms, id, replaced.which == grid::TotalOf::WholeAxis,
                    grid::totalAt(state, report_.axis(id), place.on(id), grid::List::Actual, replaced.which), *this);
    return terms;
}

CellTerms Calculator::subtotalTerms(const CellPlace& place, CellTerms terms, AxisId id) const {
    const Axis& axis = report_.axis(id);
    std::vector<Axis::Home> leaves;
    axis.leavesAt(place.on(id), grid::List::Actual, leaves);
    grid::Tuple total =
        grid::totalAt(report_.state(), axis, place.on(id), grid::List::Actual, grid::TotalOf::InnermostGroup);
    // Within a group of several levels the member above is the nearer total.
    if (!leaves.empty()) {
        const Axis::Home& innermost = leaves.back();
        const grid::MemberTree& tree = *axis.group(innermost).tree;
        const grid::MemberTree::Node above = tree.parent(innermost.node);
        // A calculated member above has no category to ask for; then the total of the group stays.
        if (above != grid::MemberTree::NoNode && tree.category(above) != 0) {
            const QmdsId dimension = dimensionOf(tree.category(above));
            // The total must not hold two members of one dimension. For January below Q1, what it
            // has of the time dimension is dropped and Q1 takes its place, while other dimensions
            // remain.
            std::erase_if(total.ids, [&](QmdsId each) { return dimensionOf(each) == dimension; });
            total.ids.push_back(tree.category(above));
        }
    }
    replace(terms, id, false, total, *this);
    return terms;
}

grid::CellProgram Calculator::program(Position row, Position column, Position layer, std::vector<std::uint8_t>& bytes) {
    const CellPlace place{row, column, layer};
    return appendProgram(*this, place, termsAt(place), bytes);
}

QmdsValue Calculator::gridValue(PoolNumber expression, AxisId id, const CellPlace& place) const {
    CellPlace there = place;
    // Same cell, except that the position on this axis is that of the calculation referred to.
    there.on(id) = report_.axis(id).findActual(expression);
    return gridValue(there);
}

QmdsValue Calculator::gridValue(const CellPlace& place) const {
    QmdsValue value = QmdsValue::absent(qmds::State::Missing);
    const Axis& layers = report_.axis(AxisId::Layers);
    const bool hasLayers = layers.count(grid::List::Actual) > 0;
    // Rows and columns are read by their actual positions, but the layer by its position in the
    // shown list. A layer that isn't shown gives a negative number and so a missing value.
    const Position layer = hasLayers ? layers.toShown(place.layer) : grid::Cells::CurrentLayer;
    // In the current layer a calculation on the layers could find itself.
    if (place.row < 0 || place.column < 0 || (hasLayers && layer < 0)) return value;
    report_.cells().read({place.row, place.row}, {place.column, place.column}, {&value, 1}, grid::List::Actual, layer);
    return value;
}

// ---- Running totals

namespace {

// Positions are added up together when they have this in common: in Explorer reports all but members that stand beside
// each other, and in any report the measure, as sales and costs have no sum.
std::vector<std::uint64_t> seriesOf(const std::vector<Axis::Home>& leaves, const Axis& axis, Calculator& calculator) {
    const grid::Grid& report = calculator.report();
    const bool isExplorer = report.mode() == grid::Mode::Explorer, holdsMeasures = axis.holdsMeasures();
    const auto isMeasure = [&](const Axis::Home& leaf) {
        if (!holdsMeasures) return false;
        if (const QmdsId category = axis.category(leaf)) return report.cube().category(category).isMeasure();
        const PoolNumber calculation = axis.own(leaf).expression;
        // A calculated member counts as a measure if its first category is one, as with Sales -
        // Costs.
        return calculation != 0 &&
               calculator.dimensionOf(calculator.tree(calculation)) == report.cube().measureDimension().id();
    };
    constexpr std::uint64_t calculated = std::uint64_t{1} << 32;  // apart from the ids of categories
    const auto measureOf = [&](const Axis::Home& leaf) {
        const QmdsId category = axis.category(leaf);
        return category != 0 ? category : calculated | axis.own(leaf).expression;
    };
    // The innermost member that isn't a measure is the one the sum runs along. If all are measures
    // there is none, and each measure stays in a series of its own.
    const auto running = std::find_if_not(leaves.rbegin(), leaves.rend(), isMeasure);
    std::vector<std::uint64_t> series;
    if (isExplorer && !leaves.empty()) series.push_back(static_cast<std::uint64_t>(leaves.front().block));
    for (auto leaf = leaves.rbegin(); leaf != leaves.rend(); ++leaf)
        if (isExplorer)
            series.push_back(leaf == running ? axis.group(*leaf).tree->parent(leaf->node) : leaf->node);
        else if (holdsMeasures && leaf != running && isMeasure(*leaf))
            series.push_back(measureOf(*leaf));
    return series;
}

// Whether a calculation is worked out by this tree: its own, or what its running total adds up.
bool isWorkedOutBy(const ExpressionTree* tree, const Calculation& calculation, Calculator& calculator) {
    // Compares addresses, not contents. If the calculation accumulates X and the tree is that
    // operand X, the first step reaches it; any other operation on the way ends the search.
    const ExpressionTree* at = calculation.tree;
    for (int level = 0; at != tree && level < MostLevels; ++level) {
        const ExpressionTree& outer = calculator.resolved(*at);
        if (outer.token != Token::Accumulate) return false;
        at = &outer.operands.front();
    }
    return at == tree;
}

}  // namespace

// Whether a category or calculation is the other axis' member.
bool Calculator::stands(const ExpressionTree& member, const CellTerms& terms, AxisId axis) {
    const ExpressionTree& tree = resolved(member);
    const auto isIt = [&](const Coordinate& each) {
        return each.axis == axis && tree.token == Token::Reference && each.id == idOf(tree.references.front());
    };
    // Comparing addresses works because resolved and addTerms both give the tree kept in known_.
    return std::ranges::any_of(terms.coordinates, isIt) ||
           std::ranges::any_of(terms.calculations, [&](const Calculation& each) { return each.tree == &tree; });
}

// Worked out at once for the whole axis, in one question to the cube.
const Calculator::RunningTotal& Calculator::totalsAlong(const Calculation& calculation, const ExpressionTree& value,
                                                        const CellPlace& place, const ExpressionTree* except) {
    // The total of a calculated column runs down the rows, and that of a calculated row along the
    // columns.
    const AxisId id = crossing(calculation.axis);
    const Axis& axis = report_.axis(id);
    std::vector<Axis::Home> here;
    axis.leavesAt(place.on(id), grid::List::Actual, here);

    // The position on the crossing axis isn't part of the key, so all cells of a series share one
    // entry. The two trees count by their addresses, and the series is appended below because one
    // row or column can hold several.
    std::vector<std::uint64_t> key{static_cast<std::uint64_t>(calculation.axis),
                                   static_cast<std::uint64_t>(place.on(calculation.axis)),
                                   static_cast<std::uint64_t>(place.layer), reinterpret_cast<std::uintptr_t>(&value),
                                   reinterpret_cast<std::uintptr_t>(except)};
    std::ranges::copy(seriesOf(here, axis, *this), std::back_inserter(key));
    const auto [known, isNew] = runningTotals_.try_emplace(std::move(key));
    if (!isNew) return known->second;  // or it needs itself, and finds nothing
    try {
        // Nested calls may add other entries meanwhile; a map keeps this iterator valid.
        return known->second = addUp(calculation, value, place, except);
    } catch (...) {
        // The entry was put in empty before the work began. Left there after an error, it would
        // pass for a finished result, and its cells would be missing from then on.
        runningTotals_.erase(known);
        throw;
    }
}

Calculator::RunningTotal Calculator::addUp(const Calculation& calculation, const ExpressionTree& value,
                                           const CellPlace& place, const ExpressionTree* except) {
    const AxisId id = crossing(calculation.axis);
    const Axis& axis = report_.axis(id);
    std::vector<Axis::Home> leaves;
    axis.leavesAt(place.on(id), grid::List::Actual, leaves);
    const std::vector<std::uint64_t> series = seriesOf(leaves, axis, *this);
    // Those of the other axis have no common value with this one: each would need the other.
    const auto isRunningTotal = [&](const Calculation& each) {
        using Facts = grid::ExpressionFacts;
        return each.axis == id && Facts(factsOf(*each.tree)).has(Facts::HasAccumulate | Facts::HasCumulativePercent);
    };

    // Collects all positions first, since a calculation may stand before the members it is made
    // of, and the next pass must already know these.
    std::vector<Position> positions;
    std::set<QmdsId> standing;  // whose values are added themselves
    for (Position position = 0; position < axis.count(grid::List::Actual); ++position) {
        if (!axis.canHaveOrdinal(position)) continue;
        axis.leavesAt(position, grid::List::Actual, leaves);
        if (seriesOf(leaves, axis, *this) != series) continue;
        positions.push_back(position);
        for (const Axis::Home& leaf : leaves) standing.insert(axis.category(leaf));
    }
    // What is calculated from members that stand there holds these once more.
    const auto repeatsOthers = [&](const Axis::Home& leaf) {
        if (axis.category(leaf) != 0 || axis.own(leaf).expression == 0) return false;
        // With Tea, Coffee and Tea + Coffee on the axis, the third is left out, so that each
        // product counts once. One shared category is enough for that.
        return std::ranges::any_of(categories(axis.own(leaf).expression),
                                   [&](PoolNumber each) { return standing.contains(idOf(each)); });
    };

    RunningTotal sums;
    std::vector<std::uint8_t> programs;
    std::vector<std::size_t> asked;
    CellPlace at = place;
    for (const Position position : positions) {
        at.on(id) = position;
        axis.leavesAt(position, grid::List::Actual, leaves);
        // Positions skipped here and below get no entry at all, so their own cells show no running
        // total.
        if (std::ranges::any_of(leaves, repeatsOthers)) continue;
        CellTerms terms = termsAt(at);
        if (except != nullptr && stands(*except, terms, id)) continue;
        if (std::ranges::any_of(terms.calculations, isRunningTotal)) continue;
        // Asks for the plain value instead of the running total. Otherwise the program for this
        // cell would need the very sum that is being worked out.
        for (Calculation& each : terms.calculations)
            if (each.axis == calculation.axis && isWorkedOutBy(calculation.tree, each, *this)) each.tree = &value;
        sums.emplace_back(position, QmdsValue::absent(qmds::State::Missing));
        // Only cells that need the cube are asked for; asked remembers their places, as the
        // answers come in the order of the programs. The others keep the missing value.
        if (appendProgram(*this, at, std::move(terms), programs, false) == grid::CellProgram::Program)
            asked.push_back(sums.size() - 1);
    }
    const auto values = report_.cube().values(programs, static_cast<std::uint32_t>(asked.size()));
    for (std::size_t i = 0; i < asked.size(); ++i) sums[asked[i]].second = values[i];
    qmds::Summary sum(qmds::RollupKind::Sum);
    // Each value gives way to the sum up to it: 5, 7, 3 become 5, 12, 15. This needs the ascending
    // order in which the positions were collected.
    for (auto& [position, each] : sums) {
        sum.add(each);
        each = sum.value();
    }
    return sums;
}

QmdsValue Calculator::runningTotal(const Calculation& calculation, const ExpressionTree& value, const CellPlace& place,
                                   const ExpressionTree* except) {
    const RunningTotal& sums = totalsAlong(calculation, value, place, except);
    const Position position = place.on(crossing(calculation.axis));
    // Entries are sorted by position but have gaps. With sums at 0, 2 and 3, a search for 1 stops
    // at 2, and the comparison below turns that into a missing value.
    const auto found = std::ranges::lower_bound(sums, position, {}, &std::pair<Position, QmdsValue>::first);
    return found == sums.end() || found->first != position ? QmdsValue::absent(qmds::State::Missing) : found->second;
}

// ---- Files

void Calculator::write(pugi::xml_node catExp, PoolNumber expression) {
    writeExpression(tree(expression), catExp, report_.pool());
}

std::vector<std::uint8_t> Calculator::read(pugi::xml_node catExp, const NumberOf& numberOf) {
    // Goes from element to tree to bytes without touching known_; the entry arises when the
    // calculation is first asked for by its number.
    return bytesOf(readExpression(catExp, numberOf), report_.pool());
}

}  // namespace formats
