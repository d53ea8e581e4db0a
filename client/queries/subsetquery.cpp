// How an advanced subset becomes a question to the data server, and where its categories are shown.
#include <algorithm>
#include <unordered_map>

#include "client/queries/advancedsubset.h"
#include "client/queries/queries.h"

namespace queries {

using support::SetQuery;
using Choice = AdvancedSubset::Choice;
using Choices = std::vector<Choice>;

namespace {

// Special categories hold what lies below them over alternate links.
SetQuery withBelow(const cube::Category& category) {
    return category.hasChildren(cube::Link::Alternate) ? SetQuery::subtree(category.id())
                                                       : SetQuery::withDescendants(category.id());
}

SetQuery categoriesOn(const std::vector<cube::Level>& levels, QmdsId scope) {
    SetQuery all;
    for (const cube::Level& level : levels) all |= SetQuery::descendants(scope, level.id());
    return all;
}

// What of the set is or lies below an included category, for each drill path that has any. `above`: levels on which
// what lies above an included category stays, too.
SetQuery keepIncluded(SetQuery set, const Choices& included, const std::vector<cube::Level>& above,
                      const cube::Cube& cube) {
    std::vector<QmdsId> paths;
    for (const Choice& choice : included)
        if (std::ranges::find(paths, choice.drillPath) == paths.end()) paths.push_back(choice.drillPath);
    for (const QmdsId path : paths) {
        SetQuery kept;
        for (const Choice& choice : included) {
            if (choice.drillPath != path) continue;
            const cube::Category category = cube.category(choice.category);
            kept |= withBelow(category);
            for (const cube::Level& level : above) {
                if (level == category.level()) break;
                kept |= SetQuery::ancestors(category.id(), level.id());
            }
        }
        set &= kept;
    }
    return set;
}

SetQuery dropExcluded(SetQuery set, const Choices& excluded, const cube::Cube& cube) {
    for (const Choice& choice : excluded) set -= withBelow(cube.category(choice.category));
    return set;
}

// Whether categories were chosen on another drill path than that of the levels.
bool choosesElsewhere(const AdvancedSubset& subset) {
    const QmdsId path = subset.drillPath.id;
    return subset.otherPath.id != path ||
           std::ranges::any_of(subset.included, [&](const Choice& choice) { return choice.drillPath != path; });
}

}  // namespace

SetQuery levelCategories(const AdvancedSubset& subset, const cube::Cube& cube) {
    const std::vector<cube::Level> levels = levelsOf(subset, cube);
    return levels.empty() ? SetQuery() : SetQuery::descendants(scopeOf(subset), levels.back().id());
}

SetQuery query(const AdvancedSubset& subset, const Queries& queries) {
    const cube::Cube& cube = queries.cube();
    std::vector<cube::Level> levels = levelsOf(subset, cube);
    const QmdsId scope = scopeOf(subset);
    const ValueFilter* filter = queries.valueFilter(subset.valueFilter);
    if (filter != nullptr && !isSet(*filter)) filter = nullptr;
    const bool chooses = !subset.included.empty() || !subset.excluded.empty(),
               elsewhere = chooses && choosesElsewhere(subset);
    const bool isNarrowed = filter != nullptr || !subset.findQueries.empty() || elsewhere;
    if (!isNarrowed)
        return dropExcluded(keepIncluded(categoriesOn(levels, scope), subset.included, levels, cube), subset.excluded,
                            cube);

    SetQuery set = levelCategories(subset, cube);
    for (const Key key : subset.findQueries)
        if (const SavedQuery* saved = queries.find(key))
            if (const auto* find = std::get_if<FindQuery>(&saved->definition)) set = among(set, *find);
    const bool keepsAbove = levels.size() == 1 && !elsewhere;
    set = keepIncluded(std::move(set), subset.included, keepsAbove ? levels : std::vector<cube::Level>(), cube);
    set = dropExcluded(std::move(set), subset.excluded, cube);
    if (filter != nullptr) set = restricted(set, *filter);
    std::vector<QmdsId> above;
    for (const cube::Level& level : levels) above.push_back(level.id());
    if (!above.empty()) above.pop_back();
    return set.withAncestors(above, scope);
}

// ---- The category above

namespace {

class NearestAbove {
  public:
    struct Answer {
        QmdsId category = 0;  // 0: the scope isn't above
        unsigned steps = 0;

        // Of two that are as near the first one stays.
        void take(const Answer& other) {
            if (other.category != 0 && (category == 0 || other.steps < steps)) *this = other;
        }
    };

    NearestAbove(const cube::Cube& cube, QmdsId scope, const std::vector<cube::Level>& levels)
        : cube_(cube), levels_(levels) {
        // Behind every category of a level.
        constexpr unsigned farthest = 1u << 31;
        answers_[scope] = {scope, farthest};
    }

    // What the children of a category get over it; worked out once.
    Answer over(QmdsId parent) {
        const auto [place, isNew] = answers_.try_emplace(parent);
        if (!isNew) return place->second;
        Answer answer;
        for (const cube::Category above : cube_.parents(parent)) answer.take(over(above.id()));
        ++answer.steps;
        if (answer.category != 0 && std::ranges::find(levels_, cube_.category(parent).level()) != levels_.end())
            answer = {parent, 0};
        return answers_[parent] = answer;
    }

    // Over all parents of a member. A level ends with its first category on each way down, so that none is there by way
    // of another one.
    Answer overParentsOf(const cube::Category& member) {
        Answer answer;
        for (const cube::Category parent : member.parents())
            if (parent.level() != member.level() || !member.level()) answer.take(over(parent.id()));
        return answer;
    }

  private:
    const cube::Cube& cube_;
    const std::vector<cube::Level>& levels_;
    std::unordered_map<QmdsId, Answer> answers_;
};

}  // namespace

void showBelowLevels(cube::Found& found, const AdvancedSubset& subset, const cube::Cube& cube) {
    const std::vector<cube::Level> levels = levelsOf(subset, cube);
    const QmdsId scope = scopeOf(subset);
    NearestAbove nearest(cube, scope, levels);
    std::unordered_map<QmdsId, NearestAbove::Answer> byOtherWays;
    for (const auto& [category, parent] : found.otherWays) byOtherWays[category].take(nearest.over(parent));
    const bool isRanked = subset.valueFilter != -1;  // then there may be ways that weren't told
    constexpr std::size_t atOnce = 4096;
    for (std::size_t i = 0; i < found.ids.size(); ++i) {
        const cube::Category member = cube.category(found.ids[i]);
        if (isRanked && i % atOnce == 0)
            cube.read(std::span(found.ids).subspan(i, std::min(atOnce, found.ids.size() - i)), {.records = true});
        NearestAbove::Answer answer = nearest.over(found.parents[i]);
        if (isRanked && member.record().parents > 1) answer.take(nearest.overParentsOf(member));
        if (const auto other = byOtherWays.find(member.id()); other != byOtherWays.end()) answer.take(other->second);
        found.parents[i] = member.id() == scope ? 0 : answer.category;
    }
    found.otherWays = {};
}

}  // namespace queries
