/*
 * Turns chosen categories into an outline of new members. wanted() settles which categories are
 * meant; makeMembers() then hands them to the first option that applies, with a flat list as the
 * last resort. An outline entry holds either a category with member 0, or category 0 with a member
 * just added to `state.members`. Expressions name their operands by pool number, so ids go through
 * `state.pool` before anything is calculated or intersected.
 */
#include "client/grid/newmembers.h"

#include <algorithm>
#include <unordered_set>

#include "client/support/setquery.h"

namespace grid {

namespace {

using Ids = std::vector<QmdsId>;

// What lies below takes the place of each category that has children.
Ids wanted(const cube::Cube& cube, std::span<const QmdsId> categories, AddOptions::Which which) {
    if (which == AddOptions::These) return {categories.begin(), categories.end()};
    Ids ids;
    for (const QmdsId category : categories) {
        const cube::Categories found = cube.children(category);
        const auto children = found.ids();
        if (children.empty()) {
            ids.push_back(category);
        } else if (which == AddOptions::Children) {
            ids.insert(ids.end(), children.begin(), children.end());
        } else {
            const Ids lowest = cube.run(support::SetQuery::descendants(category)).ids;
            ids.insert(ids.end(), lowest.begin(), lowest.end());
        }
    }
    return ids;
}

// The categories as the cube nests them below the topmost chosen ones, with a heading for each level between.
class LevelTree {
  public:
    LevelTree(const cube::Cube& cube, std::span<const QmdsId> chosen, const Ids& ids) : cube_(cube) {
        const std::unordered_set<QmdsId> all(chosen.begin(), chosen.end());
        // A top is a chosen category with no chosen one on its path: of a year and one of its
        // months, only the year.
        for (const QmdsId id : chosen) {
            const Ids above = cube.path(id);
            if (std::ranges::none_of(above, [&](QmdsId each) { return all.contains(each); })) tops_.push_back(id);
        }
        // Climbs by first parents and marks each category on the way. A top is marked before the
        // climb ends there; one marked earlier ends it too, as its own climb is done. With a year
        // and its March chosen, March, Q1 and the year get marked.
        for (const QmdsId id : ids)
            for (QmdsId each = id;
                 each != 0 && wanted_.insert(each).second && std::ranges::find(tops_, each) == tops_.end();)
                each = cube_.category(each).parents().front().id();
    }

    Outline outline(bool withTops) const {
        Outline outline;
        for (const QmdsId top : tops_) {
            // Without tops, what lies below them starts at depth 1. A top without children still
            // gets its line, since wanted() kept it and it would be lost otherwise.
            const bool isHeading = withTops || cube_.children(top).empty();
            if (isHeading) outline.push_back({top, 0, 1});
            add(top, isHeading ? 2 : 1, outline);
        }
        return outline;
    }

  private:
    // Goes down in the cube's order. A category that isn't marked ends its branch, which is why
    // the levels between are marked, too.
    void add(QmdsId parent, std::uint32_t depth, Outline& outline) const {
        for (const cube::Category child : cube_.children(parent)) {
            if (!wanted_.contains(child.id())) continue;
            outline.push_back({child.id(), 0, depth});
            add(child.id(), depth + 1, outline);
        }
    }

    const cube::Cube& cube_;
    Ids tops_;
    std::unordered_set<QmdsId> wanted_;
};

// `state.calculations` has to be there; `state.formats` may be null, and the members then keep the
// default format. When nothing is made, the outline is empty.
Outline calculated(GridState& state, const CalculationRequest& request) {
    Outline outline;
    for (const NewCalculation& made : state.calculations->make(request)) {
        Member own;
        own.expression = made.expression;
        own.name = made.label;
        if (state.formats != nullptr) own.format = state.formats->newFormat(MemberKind::Calculated, {}, own.expression);
        outline.push_back({0, state.members.add(own), 1});
    }
    return outline;
}

// One member for all ids. Labels "Pens" and "2020" give it the name "Pens, 2020".
Outline intersection(GridState& state, const Ids& ids) {
    Member own;
    std::vector<PoolNumber> numbers;
    for (const QmdsId id : ids) {
        numbers.push_back(state.pool.number(id));
        own.name += (own.name.empty() ? "" : ", ") + state.cube.category(id).label();
    }
    own.expression = state.pool.expression(intersectionExpression(numbers));
    return {{0, state.members.add(own), 1}};
}

// Each as share of the category above it; a top category as itself.
Outline shares(GridState& state, const Ids& ids) {
    Outline outline;
    for (const QmdsId id : ids) {
        const cube::Category above = state.cube.category(id).parents().front();
        if (!above) {
            outline.push_back({id, 0, 1});
            continue;
        }
        CalculationRequest request;
        request.operation = CalculationRequest::Operation::Percent;
        request.categories = {state.pool.number(id)};
        request.second = state.pool.number(above.id());
        const Outline share = calculated(state, request);
        // One share that can't be made empties the whole result, rather than leaving a part of
        // what was asked for.
        if (share.empty()) return {};
        outline.insert(outline.end(), share.begin(), share.end());
    }
    return outline;
}

}  // namespace

Outline makeMembers(GridState& state, std::span<const QmdsId> categories, AddOptions options) {
    using How = AddOptions::How;
    const Ids ids = wanted(state.cube, categories, options.which);
    if (ids.empty()) return {};
    // A single category has nothing to intersect with, so it falls through to the options below
    // and may end as a plain member.
    if (options.how.has(How::Intersection) && ids.size() > 1) return intersection(state, ids);
    if (options.how.has(How::Share)) return shares(state, ids);
    // Sum is tried first and wins if both are set. A single category skips both.
    for (const auto& [how, operation] : {std::pair{How::Sum, CalculationRequest::Operation::Add},
                                         {How::Average, CalculationRequest::Operation::Average}}) {
        if (!options.how.has(how) || ids.size() < 2) continue;
        CalculationRequest request;
        request.operation = operation;
        for (const QmdsId id : ids) request.categories.push_back(state.pool.number(id));
        return calculated(state, request);
    }
    if (options.how.has(How::Levels))
        return LevelTree(state.cube, categories, ids).outline(options.which == AddOptions::These);
    Outline outline;
    outline.reserve(ids.size());
    for (const QmdsId id : ids) outline.push_back({id, 0, 1});
    return outline;
}

}  // namespace grid
