// Members that are worked out: calculations, ranks and forecasts. And the order of an axis.
#include <algorithm>

#include "client/grid/editor.h"
#include "client/grid/explorerfill.h"
#include "client/grid/expressions.h"
#include "client/grid/gridstate.h"
#include "client/grid/ordering.h"
#include "client/support/texts/texts.h"

namespace grid {

// ---- Calculations

namespace {

// Operands lie on one axis, in Explorer reports in one group and at one level. "Other" and forecasts are none. A base
// that isn't there, or the place of an empty set, would make a report that can't be opened again.
bool canCalculate(const GridState& state, const CalculationRequest& request) {
    // A base of 0 is turned down before anything else, so a request made up of categories alone
    // can't pass with it.
    if (const auto* base = std::get_if<PoolNumber>(&request.second); base != nullptr && *base == 0) return false;
    // The second operand, where it is a member, joins the list and so has to meet the same
    // conditions as the others.
    std::vector<MemberRef> operands = request.members;
    if (const auto* second = std::get_if<MemberRef>(&request.second)) operands.push_back(*second);
    // Without operands the request can still stand on its categories. It has to be settled here,
    // since the lines below read operands[0].
    if (operands.empty()) return !request.categories.empty();
    const Axis& axis = state.axis(operands[0].axis);
    // This home may be empty. The first operand is also the first one tested below, and the test
    // ends there if it has no home, so the group of an empty home is not asked for.
    const Axis::Home first = axis.home(operands[0].member);
    const auto fits = [&](const MemberRef& each) {
        const MemberKind kind = axis.kind(each.member);
        const Axis::Home home = axis.home(each.member);
        const bool isNothing = kind == MemberKind::Other || kind == MemberKind::Forecast;
        if (each.axis != axis.id() || !home || isNothing || axis.expression(each.member) == 0) return false;
        return state.mode == Mode::Reporter ||
               (home.group == first.group &&
                axis.group(home).tree->depthOf(home.node) == axis.group(first).tree->depthOf(first.node));
    };
    return std::ranges::all_of(operands, fits);
}

}  // namespace

// One request may yield several expressions. Each becomes a member of its own, and all go to
// putBehind in one call, so they are put on the axis together or not at all. The ids reach the
// caller only on Done.
Outcome Editor::addCalculated(Place place, const CalculationRequest& request, std::vector<MemberId>* added) {
    if (!canCalculate(state_, request)) return Outcome::Refused;
    const std::vector<NewCalculation> made = state_.calculations->make(request);
    if (made.empty()) return Outcome::Refused;
    // Only the format is derived from this base. A request of categories alone has no first member
    // and passes an empty reference.
    const MemberRef base = request.members.empty() ? MemberRef() : request.members.front();
    std::vector<Member> members;
    for (const NewCalculation& each : made) {
        Member own;
        own.expression = each.expression;
        own.name = each.label;
        // The label comes from the request and is the same for all members made from it, while the
        // name belongs to the single calculation.
        own.label = request.label;
        if (state_.formats != nullptr)
            own.format = state_.formats->newFormat(MemberKind::Calculated, base, own.expression);
        members.push_back(std::move(own));
    }
    return putBehind(place, members, added);
}

// The expression is ready made here, so the pool only has to confirm that the number is one. The
// member gets neither a label nor a format derived from a base.
Outcome Editor::addCalculated(Place place, PoolNumber expression, std::string_view name, std::vector<MemberId>* added) {
    if (!state_.pool.isExpression(expression)) return Outcome::Refused;
    Member own;
    own.expression = expression;
    own.name = name;
    return putBehind(place, {own}, added);
}

// Works on a copy of the axis content that put hands over at the end. A group with an owner gets
// followers and is filled again; a group without one has the members written straight into its
// outline.
Outcome Editor::putBehind(Place place, const std::vector<Member>& members, std::vector<MemberId>* added) {
    const Axis& axis = state_.axis(place.axis);
    const Axis::Home home = axis.home(place.position, place.level);
    if (!home) return Outcome::NoMember;
    AxisContent content = axis.content();
    Group& group = content.blocks[home.block][home.group];
    const MemberId here = axis.member(home);
    std::vector<MemberId> made;
    // The ids must exist before the group is changed, because followers and outline entries refer
    // to members by id.
    for (const Member& own : members) made.push_back(state_.members.add(own));
    if (group.owner != 0) {
        // Category 0 at this node means that the new members follow a calculation, which must then
        // be named by its id. Behind category 7, members A and B become {A, 7, 0} and {B, 7, A};
        // behind calculation X they become {A, 0, X} and {B, 0, A}. The chain keeps them in the
        // order given.
        const bool followsCalculation = group.tree->category(home.node) == 0;
        MemberId last = followsCalculation ? here : 0;
        for (const MemberId member : made) {
            group.followers.push_back({member, group.tree->category(home.node), last});
            last = member;
        }
        fill(group, state_, place.axis);
    } else {
        Outline outline = group.tree->outline(), entries;
        for (const MemberId member : made) entries.push_back({0, member, 1});
        // Files know nothing that stands between the members of a set.
        const auto setOf = [&](MemberTree::Node node) { return state_.members[group.tree->member(node)].set; };
        // Set 0 means that the member belongs to no set. Both loops below are then skipped and the
        // new members go right behind the member and what lies under it.
        const int set = setOf(home.node);
        // Climbs to the outermost member of the same set, then passes over the neighbours of that
        // set. If nodes 0 to 2 are of set 5, node 1 lies under node 0 and node 3 has no set, a
        // place at node 1 leads to top 0, then end 2, then end 3, where the members go in.
        MemberTree::Node top = home.node;
        while (set != 0 && group.tree->parent(top) != MemberTree::NoNode && setOf(group.tree->parent(top)) == set)
            top = group.tree->parent(top);
        MemberTree::Node end = group.tree->end(top);
        while (set != 0 && end < group.tree->size() && setOf(end) == set) end = group.tree->end(end);
        // The depth is that of top and not of the member pointed at, which may lie deeper within
        // the set.
        insertEntries(outline, end, outline[top].depth, entries);
        setOutline(group, std::move(outline));
    }
    const Outcome outcome = put(place.axis, std::move(content));
    if (outcome == Outcome::Done && added != nullptr) *added = std::move(made);
    return outcome;
}

// ---- Ranks

Outcome Editor::rank(Place decider, RankInfo info, MemberId* added) {
    if (decider.axis == AxisId::Layers) return Outcome::Refused;
    // The decider may be an ordinary member, which gets a new rank, or a rank already there, which
    // takes over the new settings in place.
    const Axis& axis = state_.axis(decider.axis);
    const Axis::Home home = axis.home(decider.position, decider.level);
    if (!home) return Outcome::NoMember;
    const MemberId member = axis.member(home);
    // Whatever the caller passed, the rank asked for last governs and starts without a fixed
    // state.
    info.governs = true;
    info.fixed.reset();
    const std::vector<MemberId> ranks = ranksOn(axis);
    const bool isKnown = std::ranges::find(ranks, member) != ranks.end();
    // A rank that is already there passes without these tests. A new one needs a member that can
    // be ranked and has an expression to rank by.
    if (!isKnown && (!axis.canRank(member) || axis.expression(member) == 0)) return Outcome::Refused;

    // The tests of the decider all lie above, because the edits below change members at once.
    state_.about(Effects(Effect::Ranks) | membersOf(decider.axis));
    // Only the last one governs.
    state_.members.edit(ranks, [](Member& own) {
        // The info is held by a shared pointer, so a changed copy takes its place and other
        // holders of the old one see no change. There is an info to copy, as ranksOn lists only
        // members that have a rank.
        auto changed = std::make_shared<RankInfo>(*own.rank);
        changed->governs = false;
        own.rank = std::move(changed);
    });
    if (isKnown) {
        // The rank stays where it stands, so whether it belongs to the total is taken from the old
        // info and not from the caller. An empty label leaves the name as it was.
        info.ofSummary = axis.own(member).rank->ofSummary;
        state_.members.edit(member, [&](Member& own) {
            own.rank = std::make_shared<RankInfo>(info);
            own.name = info.label.empty() ? own.name : info.label;
        });
        return Outcome::Done;
    }
    // Only a summary at depth 1 counts as the total. A summary further in is treated by putRank
    // like a member with a category.
    info.ofSummary = axis.isSummary(home) && axis.group(home).tree->depthOf(home.node) == 1;
    Member own;
    const PoolNumber operand = axis.expression(member);
    own.expression =
        state_.pool.expression(rankExpression(nextRankNumber(), operand, state_.pool.isExpression(operand)));
    own.name = info.label.empty() ? support::text(support::TextId::RankOf, {axis.label(member)}) : info.label;
    own.rank = std::make_shared<RankInfo>(info);
    if (state_.formats != nullptr)
        own.format = state_.formats->newFormat(MemberKind::Rank, {decider.axis, member}, own.expression);
    return putRank(decider, home, own, ranks, added);
}

// In an Explorer report the new rank takes the place of the one that is there; one of the total stands before it.
Outcome Editor::putRank(Place decider, const Axis::Home& home, const Member& own, const std::vector<MemberId>& ranks,
                        MemberId* added) {
    // Here older ranks stay on the axis, though they no longer govern, and the new one goes behind
    // its decider like a calculation.
    if (state_.mode == Mode::Reporter) {
        std::vector<MemberId> made;
        const Outcome outcome = putBehind(decider, {own}, &made);
        if (outcome == Outcome::Done && added != nullptr) *added = made.front();
        return outcome;
    }
    const Axis& axis = state_.axis(decider.axis);
    AxisContent content = axis.content();
    // Older ranks leave every group of the axis, and only groups that lost one are filled again.
    for (Block& block : content.blocks)
        for (Group& group : block)
            if (std::erase_if(group.followers, [&](const Follower& each) {
                    return std::ranges::find(ranks, each.member) != ranks.end();
                }) > 0)
                fill(group, state_, decider.axis);
    Group& group = content.blocks[home.block][home.group];
    // Read from the axis and not from the copy: home holds a node number of the old tree, and the
    // filling above may have renumbered the nodes in the copy.
    const Group& before = axis.group(home);
    const MemberId member = state_.members.add(own);
    const QmdsId category = own.rank->ofSummary ? 0 : before.tree->category(home.node);
    // Category 0 has two meanings that must be kept apart. Behind category 7 the follower is
    // {rank, 7, 0}, behind calculation C it is {rank, 0, C}, and for the total it is {rank, 0, 0}.
    const bool ofCalculation = category == 0 && !own.rank->ofSummary;
    group.followers.push_back({member, category, ofCalculation ? before.tree->member(home.node) : 0});
    fill(group, state_, decider.axis);
    const Outcome outcome = put(decider.axis, std::move(content));
    if (outcome == Outcome::Done && added != nullptr) *added = member;
    return outcome;
}

// Ranks are found among the calculated members by the info they carry. The same list serves to end
// the rule of older ranks, to remove them and to number new ones.
std::vector<MemberId> Editor::ranksOn(const Axis& axis) const {
    std::vector<MemberId> ranks;
    axis.forEachCalculated([&](const Axis::Home& home) {
        if (axis.own(home).rank) ranks.push_back(axis.member(home));
    });
    return ranks;
}

// Numbers run across all axes and are read back from the expressions. The result is one above the
// highest, so gaps stay open: 1 and 4 give 5, and no rank at all gives 1.
std::int32_t Editor::nextRankNumber() const {
    std::int32_t last = 0;
    for (const Axis& axis : state_.axes)
        for (const MemberId member : ranksOn(axis))
            last = std::max(last, rankNumber(state_.pool.bytes(state_.members[member].expression)));
    return last + 1;
}

// ---- Forecasts

Outcome Editor::forecast(ForecastMethod method, int periods) {
    constexpr int mostPeriods = 1000;
    // Zero periods are allowed and take away the forecasts that are there without adding new ones.
    if (state_.mode != Mode::Explorer || periods < 0 || periods > mostPeriods) return Outcome::Refused;
    // The first group with a time dimension gets the forecast and ends the search, rows before
    // columns. Layers are not looked at.
    for (const AxisId id : {AxisId::Rows, AxisId::Columns}) {
        AxisContent content = state_.axis(id).content();
        for (Block& block : content.blocks)
            for (Group& group : block) {
                if (!state_.cube.category(group.owner).dimension().isTime()) continue;
                // Old forecasts are known by their expressions. They go first, so that asking for
                // 5 periods and then for 3 leaves 3 and not 8.
                std::erase_if(group.followers, [this](const Follower& each) {
                    return readForecast(state_.pool.bytes(state_.members[each.member].expression)).has_value();
                });
                for (int period = 0; period < periods; ++period) {
                    Member own;
                    // Expressions count periods from 0 and names from 1. For 3 periods the
                    // expressions carry 0, 1 and 2 together with the total of 3, and the names
                    // show 1, 2 and 3.
                    own.expression = state_.pool.expression(
                        forecastExpression({periods, period, static_cast<std::int32_t>(method)}));
                    own.name = support::text(support::TextId::ForecastPeriod, {std::to_string(period + 1)});
                    if (state_.formats != nullptr)
                        own.format = state_.formats->newFormat(MemberKind::Forecast, {id}, own.expression);
                    group.followers.push_back({state_.members.add(own)});
                }
                fill(group, state_, id);
                return put(id, std::move(content));
            }
    }
    return Outcome::NoGroup;
}

// ---- Order

Outcome Editor::sort(AxisId id, const SortSettings& settings) {
    Axis& axis = state_.axis(id);
    if (axis.count(List::Actual) == 0) return Outcome::EmptyAxis;
    // Sorting by value needs a member of the crossing axis to supply the values. It must be found
    // in that axis's actual list and be fit to sort by; other kinds of sorting skip these tests.
    if (settings.by == SortBy::Value) {
        if (id == AxisId::Layers || !hasOneLevel(axis)) return Outcome::Refused;
        const Axis& other = state_.axis(crossing(id));
        const Position decider = other.findActual(settings.decider);
        if (decider == NoPosition) return Outcome::NoTarget;
        if (!other.canSortBy(other.at(decider, 0, List::Actual))) return Outcome::Refused;
    }
    // No member moves here. The settings are stored and the flag of this axis asks for the
    // sorting.
    state_.about(Effect::Order);
    axis.setSort(settings);
    state_.sortAsked[static_cast<std::size_t>(id)] = true;
    return Outcome::Done;
}

// Raises the flag once more with the settings already stored, which is pointless if the axis is
// sorted by nothing.
Outcome Editor::sortAgain(AxisId id) {
    if (state_.axis(id).content().sort.by == SortBy::Nothing) return Outcome::Refused;
    state_.about(Effect::Order);
    state_.sortAsked[static_cast<std::size_t>(id)] = true;
    return Outcome::Done;
}

Outcome Editor::setOther(AxisId id, const OtherSettings& settings) {
    if (id == AxisId::Layers) return Outcome::Refused;
    // The settings carry both sizes and the hidden flag, so both effects are announced whichever
    // of them changed.
    state_.about(Effects(Effect::Looks) | Effect::Hidden);
    state_.axis(id).setOther(settings);
    return Outcome::Done;
}

// ---- The dimension line

Outcome Editor::choose(QmdsId category) {
    const cube::Category shown = state_.cube.category(category);
    if (!shown || state_.cube.line().find(shown.dimension()) == cube::DimensionLine::None) return Outcome::NoTarget;
    // If the dimension stands in a group of an Explorer report, that group gets the category as
    // its owner, and setOwner moves the dimension line itself. Otherwise only the line moves.
    if (const auto standing = state_.mode == Mode::Explorer ? find(shown.dimension().id()) : std::nullopt)
        return setOwner(state_.axis(standing->axis), {standing->block, standing->group, 0}, category, Path::Main, {});
    state_.about(Effect::Filter);
    follow(category);
    return Outcome::Done;
}

}  // namespace grid
