#include "client/grid/ranking.h"

#include <algorithm>
#include <limits>
#include <numeric>
#include <utility>

#include "client/grid/cellreader.h"
#include "client/grid/explorerfill.h"
#include "client/grid/expressions.h"
#include "client/grid/gridstate.h"
#include "client/grid/ordering.h"

namespace grid {

int Ranking::ordinal(std::uint32_t rankKey, Position other) const {
    const auto found = results_->ordinals.find(rankKey);
    if (found == results_->ordinals.end() || other < 0 || other >= static_cast<Position>(found->second->size()))
        return 0;
    return (*found->second)[static_cast<std::size_t>(other)];
}

// ---- Ranks and the members that decide them

std::vector<Ranking::Rank> Ranking::ranksOn(const Axis& axis) const {
    std::vector<Rank> ranks;
    for (int block = 0; block < static_cast<int>(axis.content().blocks.size()); ++block)
        for (int group = 0; group < static_cast<int>(axis.content().blocks[block].size()); ++group) {
            const MemberTree& tree = *axis.content().blocks[block][group].tree;
            for (MemberTree::Node node = tree.findCategory(0); node != MemberTree::NoNode;
                 node = tree.findCategory(0, node + 1)) {
                if (!state_.members[tree.member(node)].rank) continue;
                const Axis::Home home{block, group, node};
                axis.forEachStretch(home, 0, [&](Span stretch) {
                    for (Position position = stretch.first; position <= stretch.last; ++position)
                        ranks.push_back({home, position});
                    return true;
                });
            }
        }
    return ranks;
}

// The position that differs from the rank's own only in its group, where the ranked member stands.
Position Ranking::deciderOf(const Axis& axis, const Rank& rank) const {
    const MemberTree& tree = *axis.group(rank.home).tree;
    const Member& own = axis.own(rank.home);
    const PoolNumber operand = rankedOperand(state_.pool.bytes(own.expression));
    const QmdsId category = state_.pool.id(operand);
    for (MemberTree::Node node = 0; node < tree.size(); ++node) {
        const Axis::Home home{rank.home.block, rank.home.group, node};
        const bool isOperand = own.rank->ofSummary ? axis.isSummary(home) && tree.depthOf(node) == 1
                               : category != 0     ? tree.category(node) == category && !axis.isSummary(home)
                                                   : tree.category(node) == 0 && axis.own(home).expression == operand;
        if (!isOperand || !tree.isLeaf(node)) continue;
        const Position distance = tree.leavesOf(node).first - tree.leavesOf(rank.home.node).first;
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
    ranked.id() == AxisId::Rows ? reader.read(all, {decider}, values) : reader.read({decider}, all, values);

    std::vector<std::int32_t> ordinals(count);
    std::vector<std::pair<double, Position>> order;  // of one block
    const auto numberBlock = [&] {
        // The one that gets 1 first.
        std::ranges::stable_sort(order, [&](const auto& a, const auto& b) {
            return info.highestGetsOne ? a.first > b.first : a.first < b.first;
        });
        const std::size_t wanted =
            info.count >= 0 && info.governs ? std::min<std::size_t>(info.count, order.size()) : order.size();
        std::size_t first = info.top ? 0 : order.size() - wanted, end = first + wanted;
        // Those that equal the one at the cut are in, too.
        while (wanted > 0 && end < order.size() && order[end].first == order[end - 1].first) ++end;
        while (wanted > 0 && first > 0 && order[first - 1].first == order[first].first) --first;
        std::int32_t ordinal = 1;
        for (std::size_t i = 0; i < order.size(); ++i) {
            if (i > 0 && order[i].first != order[i - 1].first) ordinal = static_cast<std::int32_t>(i + 1);
            if (i >= first && i < end) ordinals[order[i].second] = ordinal;
        }
        order.clear();
    };
    int block = 0;
    for (Position position = 0; position < static_cast<Position>(count); ++position) {
        if (ranked.blockAt(position) != block) numberBlock();
        block = ranked.blockAt(position);
        if (ranked.canHaveOrdinal(position) && qmds::isPresent(values[position].state))
            order.emplace_back(qmds::unpack(values[position]).toDouble(), position);
    }
    numberBlock();
    return ordinals;
}

// ---- Rankings that aren't repeated

bool Ranking::holdsStill(const FixedRanks& fixed) const {
    std::vector<QmdsId> before, now;
    for (const PoolNumber each : fixed.filter) before.push_back(state_.pool.id(each));
    const cube::DimensionLine& line = state_.cube.line();
    for (std::size_t place = 0; place < line.size(); ++place) now.push_back(line.shown(place).id());
    if (before != now) return false;
    const Position layer = state_.current[static_cast<std::size_t>(AxisId::Layers)].position;
    const Axis& layers = state_.axis(AxisId::Layers);
    const QmdsId shown = layers.levels(layer) == 0 ? 0 : layers.category(layers.at(layer, 0));
    const QmdsId kept = state_.pool.id(fixed.layer);
    const auto isInLine = [&](QmdsId id) { return std::ranges::find(now, id) != now.end(); };
    if (shown == kept) return true;
    // A layer counts as none where the dimension line shows the same.
    if (shown != 0 && !isInLine(shown)) return false;
    return kept == 0 || isInLine(kept);
}

namespace {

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
    if (!holdsStill(fixed)) return ordinals;
    for (std::size_t position = 0; position < ordinals.size(); ++position) {
        const auto found = fixed.ordinals.find(membersAt(ranked, static_cast<Position>(position)));
        if (found != fixed.ordinals.end()) ordinals[position] = found->second;
    }
    return ordinals;
}

// ---- The refresh

void Ranking::govern(AxisId id, const RankInfo& info, std::vector<std::int32_t>& ordinals, std::vector<bool>& hidden) {
    Axis& axis = state_.axis(id);
    if (hasOneLevel(axis) && info.sortOrder != SortOrder::None && axis.content().sort.by == SortBy::Nothing) {
        AxisContent content = axis.content();
        const auto key = [&](MemberTree::Node node) {
            const std::int32_t ordinal = ordinals[node];
            if (ordinal == 0) return std::numeric_limits<std::int32_t>::max();  // behind all others
            return info.sortOrder == SortOrder::Ascending ? ordinal : -ordinal;
        };
        const NodeOrder order =
            orderSiblings(state_, axis, 0, 0, [&](MemberTree::Node a, MemberTree::Node b) { return key(a) < key(b); });
        if (reorder(content.blocks[0][0], order)) {
            axis.setContent(std::move(content));
            std::vector<std::int32_t> moved;
            for (const MemberTree::Node node : order) moved.push_back(ordinals[node]);
            ordinals = std::move(moved);
        }
    }
    if (info.count < 0) return;
    hidden.resize(ordinals.size());
    for (std::size_t position = 0; position < ordinals.size(); ++position)
        hidden[position] = ordinals[position] == 0 && axis.canHaveOrdinal(static_cast<Position>(position));
}

// So that the order never depends on what was ranked before.
void Ranking::returnToCubeOrder(AxisId id) {
    Axis& axis = state_.axis(id);
    if (state_.mode != Mode::Explorer || axis.content().sort.by != SortBy::Nothing) return;
    AxisContent content = axis.content();
    for (Block& block : content.blocks)
        for (Group& group : block) fill(group, state_, id);
    axis.setContent(std::move(content));
}

void Ranking::refresh() {
    auto results = std::make_shared<Results>();
    for (const AxisId id : {AxisId::Rows, AxisId::Columns}) {
        const Axis& axis = state_.axis(id);
        const AxisId other = crossing(id);
        const std::vector<Rank> ranks = ranksOn(axis);
        if (results_->isOrdered[static_cast<std::size_t>(other)]) returnToCubeOrder(other);
        // The governing one first, as it orders the axis that the others number.
        std::vector<const Rank*> inOrder;
        for (const Rank& rank : ranks) inOrder.push_back(&rank);
        std::ranges::stable_partition(inOrder, [&](const Rank* rank) { return axis.own(rank->home).rank->governs; });
        bool isGoverned = false;
        for (const Rank* rank : inOrder) {
            RankInfo info = *axis.own(rank->home).rank;
            // 80/20 already leaves out the lesser ones.
            if (covers(state_.settings.shares, other)) info.count = -1;
            const Position decider = deciderOf(axis, *rank);
            if (decider == NoPosition) continue;
            std::vector<std::int32_t> ordinals;
            if (!info.repeats && info.fixed) {
                ordinals = fixedOrdinals(state_.axis(other), *info.fixed);
            } else {
                ordinals = this->rank(state_.axis(other), decider, info);
                if (!info.repeats)
                    state_.members.edit(axis.member(rank->home), [&](Member& own) {
                        auto changed = std::make_shared<RankInfo>(*own.rank);
                        changed->fixed = fix(state_.axis(other), ordinals);
                        own.rank = std::move(changed);
                    });
            }
            if (info.governs && !std::exchange(isGoverned, true)) {
                govern(other, info, ordinals, results->hidden[static_cast<std::size_t>(other)]);
                results->isOrdered[static_cast<std::size_t>(other)] = info.sortOrder != SortOrder::None;
            }
            results->ordinals[axis.key(rank->position, List::Actual)] =
                std::make_shared<std::vector<std::int32_t>>(std::move(ordinals));
        }
    }
    results_ = std::move(results);
}

}  // namespace grid
