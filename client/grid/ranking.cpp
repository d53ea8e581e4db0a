/*
 * Numbers the positions of one axis by the values that a member of the other has there, then
 * orders and hides by the result. refresh() first undoes an earlier order by ordinals, collects
 * the ranks from the calculated members of rows and columns, and has number() find the decider,
 * read its values and store the ordinals under the rank's key. After that at most one governing
 * rank for each axis moves and hides positions. Results are installed before they are filled, so
 * that calculations that are read meanwhile find the ordinals worked out so far. Actual positions
 * are used throughout, hidden ones included.
 */
#include "client/grid/ranking.h"

#include <algorithm>
#include <limits>
#include <numeric>
#include <set>
#include <utility>

#include "client/grid/cellreader.h"
#include "client/grid/explorerfill.h"
#include "client/grid/expressions.h"
#include "client/grid/gridstate.h"
#include "client/grid/ordering.h"
#include "client/grid/totals.h"

namespace grid {

int Ranking::ordinal(std::uint32_t rankKey, Position other) const {
    const auto found = results_->ordinals.find(rankKey);
    // An unknown key, NoPosition and a position behind the end all give 0, just like a position
    // that wasn't ranked.
    if (found == results_->ordinals.end() || other < 0 || other >= static_cast<Position>(found->second->size()))
        return 0;
    return (*found->second)[static_cast<std::size_t>(other)];
}

// ---- Ranks and the members that decide them

std::vector<Ranking::Rank> Ranking::allRanks() const {
    std::vector<Rank> ranks;
    for (const AxisId id : {AxisId::Rows, AxisId::Columns}) {
        const Axis& axis = state_.axis(id);
        axis.forEachCalculated([&](const Axis::Home& home) {
            if (!axis.own(home).rank) return;
            axis.forEachStretch(home, 0, [&](Span stretch) {
                // A member that stands at several positions gives a rank for each, with its own
                // key and decider but the same settings.
                for (Position position = stretch.first; position <= stretch.last; ++position)
                    ranks.push_back({&axis, home, position, axis.member(home), axis.key(position, List::Actual)});
                return true;
            });
        });
    }
    return ranks;
}

bool Ranking::holdsOrdinals(PoolNumber expression) const {
    return state_.pool.isExpression(expression) && state_.calculations->facts(expression).has(ExpressionFacts::HasRank);
}

bool Ranking::holdsOrdinals(const Axis& axis) const {
    bool isHolding = false;
    axis.forEachCalculated([&](const Axis::Home& home) {
        const Member& own = axis.own(home);
        // Ranks are left out: they get no ordinals themselves, so they don't make the ranks that
        // number this axis wait.
        isHolding = isHolding || (!own.rank && holdsOrdinals(own.expression));
    });
    return isHolding;
}

// The position that differs from the rank's own only in its group, where the ranked member stands.
Position Ranking::deciderOf(const Rank& rank) const {
    const Axis& axis = *rank.axis;
    const MemberTree& tree = *axis.group(rank.home).tree;
    const Member& own = axis.own(rank.home);
    const PoolNumber operand = rankedOperand(state_.pool.bytes(own.expression));
    const QmdsId category = state_.pool.id(operand);
    for (MemberTree::Node node = 0; node < tree.size(); ++node) {
        const Axis::Home home{rank.home.block, rank.home.group, node};
        // The operand is a summary at the top of the tree, a category's own member but not its
        // summary, or a calculation, which has no category and is known by its expression.
        const bool isOperand = own.rank->ofSummary ? axis.isSummary(home) && tree.depthOf(node) == 1
                               : category != 0     ? tree.category(node) == category && !axis.isSummary(home)
                                                   : tree.category(node) == 0 && axis.own(home).expression == operand;
        const MemberTree::Node leaf = isOperand ? ownLeaf(tree, node) : MemberTree::NoNode;
        // A match without a leaf of its own has no position to read, so the search goes on.
        if (leaf == MemberTree::NoNode) continue;
        const Position distance = tree.leavesOf(leaf).first - tree.leavesOf(rank.home.node).first;
        // Leaves are inner() positions apart. A rank at position 20 on leaf 4, with its operand on
        // leaf 2 and an inner() of 3, is decided by position 20 - 2 * 3 = 14.
        return rank.position + distance * axis.inner(rank.home.block, rank.home.group);
    }
    return NoPosition;
}

// ---- Ordinals

std::vector<std::int32_t> Ranking::rank(const Axis& ranked, Position decider, const RankInfo& info) const {
    const auto count = static_cast<std::size_t>(ranked.count(List::Actual));
    CellReader::Positions all(count);
    std::iota(all.begin(), all.end(), 0);
    std::vector<QmdsValue> values(count);
    const CellReader reader(state_, List::Actual, state_.current[static_cast<std::size_t>(AxisId::Layers)].position);
    // Row positions come first in both calls, so the ranked axis and the decider change places.
    // Either way there is one value for each ranked position.
    ranked.id() == AxisId::Rows ? reader.read(all, {decider}, values) : reader.read({decider}, all, values);

    std::vector<std::int32_t> ordinals(count);
    std::vector<std::pair<double, Position>> order;  // of one block
    const auto numberBlock = [&] {
        // The one that gets 1 first.
        std::ranges::stable_sort(order, [&](const auto& a, const auto& b) {
            return info.highestGetsOne ? a.first > b.first : a.first < b.first;
        });
        // Only the governing rank is cut to its count; others on the same axis number everything.
        // A count above the block's size is lowered to it, which keeps the subtraction below from
        // wrapping around.
        const std::size_t wanted =
            info.count >= 0 && info.governs ? std::min<std::size_t>(info.count, order.size()) : order.size();
        // For 50, 40, 40, 30 with the highest first and a count of 2, the top begins as 50, 40 and
        // grows to three by the tie; the bottom begins as 40, 30 and takes in the other 40. With
        // nothing wanted there is no neighbour to compare, hence the checks for 0.
        std::size_t first = info.top ? 0 : order.size() - wanted, end = first + wanted;
        // Those that equal the one at the cut are in, too.
        while (wanted > 0 && end < order.size() && order[end].first == order[end - 1].first) ++end;
        while (wanted > 0 && first > 0 && order[first - 1].first == order[first].first) --first;
        std::int32_t ordinal = 1;
        for (std::size_t i = 0; i < order.size(); ++i) {
            // Counted over the whole block, also outside the cut: 50, 40, 40, 30 get 1, 2, 2, 4,
            // and the bottom two of them still show 2, 2, 4.
            if (i > 0 && order[i].first != order[i - 1].first) ordinal = static_cast<std::int32_t>(i + 1);
            if (i >= first && i < end) ordinals[order[i].second] = ordinal;
        }
        order.clear();
    };
    int block = 0;
    // Blocks are ranked apart, so each starts again from 1 and has its own cut. Positions without
    // a value keep 0.
    for (Position position = 0; position < static_cast<Position>(count); ++position) {
        if (ranked.blockAt(position) != block) numberBlock();
        block = ranked.blockAt(position);
        if (ranked.canHaveOrdinal(position) && qmds::isPresent(values[position].state))
            order.emplace_back(qmds::unpack(values[position]).toDouble(), position);
    }
    // No change of block follows the last one, so it is numbered here.
    numberBlock();
    return ordinals;
}

// ---- Rankings that aren't repeated

bool Ranking::holdsStill(const FixedRanks& fixed) const {
    std::vector<QmdsId> before, now;
    for (const PoolNumber each : fixed.filter) before.push_back(state_.pool.id(each));
    const cube::DimensionLine& line = state_.cube.line();
    for (std::size_t place = 0; place < line.size(); ++place) now.push_back(line.shown(place).id());
    // Both lists follow the order of the dimensions, so one dimension that shows another category
    // ends the validity.
    if (before != now) return false;
    const Position layer = state_.current[static_cast<std::size_t>(AxisId::Layers)].position;
    const Axis& layers = state_.axis(AxisId::Layers);
    // 0 stands for no layer, as it does in FixedRanks.
    const QmdsId shown = layers.levels(layer) == 0 ? 0 : layers.category(layers.at(layer, 0));
    const QmdsId kept = state_.pool.id(fixed.layer);
    const auto isInLine = [&](QmdsId id) { return std::ranges::find(now, id) != now.end(); };
    if (shown == kept) return true;
    // A layer counts as none where the dimension line shows the same.
    if (shown != 0 && !isInLine(shown)) return false;
    // The layers may differ as long as the line shows each of them that isn't 0: none before and a
    // category now is fine if the line shows that category.
    return kept == 0 || isInLine(kept);
}

namespace {

// The key under which fix() stores an ordinal and fixedOrdinals() looks it up. It is made of
// members, not of the position, so the ordinals survive another order of the axis.
std::vector<PoolNumber> membersAt(const Axis& axis, Position position) {
    std::vector<PoolNumber> members;
    for (int level = axis.outermost(position, List::Actual); level >= 0; --level)
        if (!axis.joined(position, level, List::Actual))
            members.push_back(axis.expression(axis.at(position, level, List::Actual)));
    return members;
}

}  // namespace

FixedRanks Ranking::fix(const Axis& ranked, const std::vector<std::int32_t>& ordinals) const {
    FixedRanks fixed;
    const cube::DimensionLine& line = state_.cube.line();
    for (std::size_t place = 0; place < line.size(); ++place)
        fixed.filter.push_back(state_.pool.number(line.shown(place).id()));
    const Position layer = state_.current[static_cast<std::size_t>(AxisId::Layers)].position;
    const Axis& layers = state_.axis(AxisId::Layers);
    if (layers.levels(layer) > 0) fixed.layer = layers.expression(layers.at(layer, 0));
    for (std::size_t position = 0; position < ordinals.size(); ++position)
        if (ordinals[position] > 0)
            fixed.ordinals[membersAt(ranked, static_cast<Position>(position))] = ordinals[position];
    return fixed;
}

std::vector<std::int32_t> Ranking::fixedOrdinals(const Axis& ranked, const FixedRanks& fixed) const {
    std::vector<std::int32_t> ordinals(static_cast<std::size_t>(ranked.count(List::Actual)));
    // When the filter or layer no longer fits, all positions are without ordinals rather than
    // showing old ones.
    if (!holdsStill(fixed)) return ordinals;
    for (std::size_t position = 0; position < ordinals.size(); ++position) {
        if (!ranked.canHaveOrdinal(static_cast<Position>(position))) continue;  // such as a total of the same name
        const auto found = fixed.ordinals.find(membersAt(ranked, static_cast<Position>(position)));
        if (found != fixed.ordinals.end()) ordinals[position] = found->second;
    }
    return ordinals;
}

// ---- The refresh

RankInfo Ranking::infoOf(const Rank& rank) const {
    // A copy, so that the member keeps its count for when the shares are switched off.
    RankInfo info = *state_.members[rank.member].rank;
    // 80/20 already leaves out the lesser ones.
    if (covers(state_.settings.shares, crossing(rank.axis->id()))) info.count = -1;
    return info;
}

void Ranking::number(const Rank& rank, Fixing fixing, Results& results) {
    const Axis& ranked = state_.axis(crossing(rank.axis->id()));
    const RankInfo info = infoOf(rank);
    const Position decider = deciderOf(rank);
    // The rank then has no entry in the results, which is why later steps look its key up before
    // using it.
    if (decider == NoPosition) return;
    const bool isFixed = !info.repeats && info.fixed;
    std::vector<std::int32_t> ordinals =
        isFixed ? fixedOrdinals(ranked, *info.fixed) : this->rank(ranked, decider, info);
    // The first full refresh records the ordinals in the member; from then on they are read from
    // there and not ranked again.
    if (!info.repeats && !isFixed && fixing == Fixing::Yes)
        state_.members.edit(rank.member, [&](Member& own) {
            // Whoever still holds the old RankInfo, such as an earlier state of the report, must
            // not see it change.
            auto changed = std::make_shared<RankInfo>(*own.rank);
            changed->fixed = fix(ranked, ordinals);
            own.rank = std::move(changed);
        });
    results.ordinals[rank.key] = std::make_shared<std::vector<std::int32_t>>(std::move(ordinals));
}

// The new order, by nodes of the old one; empty when nothing moved.
std::vector<MemberTree::Node> Ranking::orderBy(Axis& ranked, const std::vector<std::int32_t>& ordinals,
                                               SortOrder sortOrder) {
    // With a single level a node is also a position, which lets ordinals be indexed by nodes. An
    // axis with sort settings of its own keeps that order.
    if (!hasOneLevel(ranked) || sortOrder == SortOrder::None || ranked.content().sort.by != SortBy::Nothing) return {};
    const auto key = [&](MemberTree::Node node) {
        const std::int32_t ordinal = ordinals[node];
        if (ordinal == 0) return std::numeric_limits<std::int32_t>::max();  // behind all others
        // Ordinals 1, 2, 3 become -1, -2, -3 when descending, so 3 comes first; those without one
        // are last in both directions.
        return sortOrder == SortOrder::Ascending ? ordinal : -ordinal;
    };
    AxisContent content = ranked.content();
    NodeOrder order =
        orderSiblings(state_, ranked, 0, 0, [&](MemberTree::Node a, MemberTree::Node b) { return key(a) < key(b); });
    // The axis is left alone when the order is the same, and the empty result tells govern() that
    // no ordinals need moving.
    if (!reorder(content.blocks[0][0], order)) return {};
    ranked.setContent(std::move(content));
    return order;
}

void Ranking::govern(const Rank& rank, const std::vector<Rank>& ranks, Results& results) {
    const RankInfo info = infoOf(rank);
    Axis& ranked = state_.axis(crossing(rank.axis->id()));
    const auto place = static_cast<std::size_t>(ranked.id());
    // Tells the next refresh() to undo this order first.
    results.isOrdered[place] = info.sortOrder != SortOrder::None;
    const std::vector<MemberTree::Node> order = orderBy(ranked, *results.ordinals.at(rank.key), info.sortOrder);
    for (const Rank& each : ranks) {  // all that number this axis
        const auto found = results.ordinals.find(each.key);
        if (order.empty() || each.axis != rank.axis || found == results.ordinals.end()) continue;
        std::vector<std::int32_t> moved;
        // All ordinals of this axis follow its new order, the governing rank's too: with the order
        // 2, 0, 1 the ordinals 5, 6, 7 become 7, 5, 6.
        for (const MemberTree::Node node : order) moved.push_back((*found->second)[node]);
        found->second = std::make_shared<std::vector<std::int32_t>>(std::move(moved));
    }
    if (info.count < 0) return;
    // Fetched after the loop above, which replaces the lists; one taken earlier would be in the
    // old order.
    const std::vector<std::int32_t>& ordinals = *results.ordinals.at(rank.key);
    std::vector<bool>& hidden = results.hidden[place];
    hidden.resize(ordinals.size());
    // Positions that can't have an ordinal, such as summaries, stay visible.
    for (std::size_t position = 0; position < ordinals.size(); ++position)
        hidden[position] = ordinals[position] == 0 && ranked.canHaveOrdinal(static_cast<Position>(position));
}

// So that the order never depends on what was ranked before.
void Ranking::returnToCubeOrder(AxisId id) {
    Axis& axis = state_.axis(id);
    // An axis with sort settings isn't ordered by ordinals, so there is nothing to undo.
    if (state_.mode != Mode::Explorer || axis.content().sort.by != SortBy::Nothing) return;
    AxisContent content = axis.content();
    for (Block& block : content.blocks)
        for (Group& group : block) fill(group, state_, id);
    axis.setContent(std::move(content));
}

// Calculations may use ordinals, and decide ranks or be numbered by them. They see what is worked out by then and never
// what was there before, so in a row of such ranks each needs one more round.
void Ranking::numberAll(const std::vector<Rank>& ranks, Fixing fixing, Results& results) {
    // Ranks of the rows number the columns, so the columns' answer stands at the rows' index, and
    // the other way round.
    const std::array isNumberingOrdinals{holdsOrdinals(state_.axis(AxisId::Columns)),
                                         holdsOrdinals(state_.axis(AxisId::Rows))};  // by the ranks' axis
    // Ranks that don't depend on ordinals are numbered at once, so that those set aside here find
    // them done.
    std::vector<Rank> later;
    for (const Rank& each : ranks)
        if (isNumberingOrdinals[static_cast<std::size_t>(each.axis->id())] ||
            holdsOrdinals(rankedOperand(state_.pool.bytes(state_.members[each.member].expression))))
            later.push_back(each);
        else
            number(each, fixing, results);
    std::set<MemberId> members;
    for (const Rank& each : later) members.insert(each.member);
    // Three members that build on each other may need three rounds, as each round can settle one
    // more link. Ordinals are recorded in the last one only: recorded earlier, they would be read
    // back unfinished in the next round.
    for (std::size_t rounds = members.size(); rounds > 0; --rounds)
        for (const Rank& each : later) number(each, rounds == 1 ? fixing : Fixing::No, results);
}

void Ranking::renumber() {
    const auto results = std::make_shared<Results>();
    // A new object, because results() may have handed the old one out. Hiding and order are
    // carried over unchanged.
    results->hidden = results_->hidden;
    results->isOrdered = results_->isOrdered;
    results_ = results;
    state_.calculations->forget();
    const std::vector<Rank> ranks = allRanks();
    // Nothing is recorded in the members here, so rankings that aren't repeated wait for a
    // refresh().
    numberAll(ranks, Fixing::No, *results);
    // Values kept while numbering may rest on ordinals that came or changed later.
    if (!ranks.empty()) state_.calculations->forget();
}

void Ranking::refresh() {
    // Must come before the ranks are collected, since their homes and positions hold for one order
    // only, and before the results that hold these flags are replaced.
    for (const AxisId id : {AxisId::Rows, AxisId::Columns})
        if (results_->isOrdered[static_cast<std::size_t>(id)]) returnToCubeOrder(id);
    state_.calculations->forget();  // running totals in the order before
    const std::vector<Rank> ranks = allRanks();
    const auto results = std::make_shared<Results>();
    results_ = results;
    numberAll(ranks, Fixing::Yes, *results);
    // Once the first axis is reordered, homes and positions in the ranks may be out of date. From
    // here on only their axis, member and key are used.
    for (const AxisId id : {AxisId::Rows, AxisId::Columns}) {
        const auto governing = std::ranges::find_if(ranks, [&](const Rank& each) {
            return each.axis->id() == id && results->ordinals.contains(each.key) && infoOf(each).governs;
        });
        if (governing != ranks.end()) govern(*governing, ranks, *results);
    }
    if (!ranks.empty()) state_.calculations->forget();  // or with other ordinals
}

}  // namespace grid
