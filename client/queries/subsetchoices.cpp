/*
 * Answers where a category lies relative to the chosen ones, and finds parts of a subset by name.
 * Both position tests scan one list of choices through the same helper and differ in the direction
 * in which they measure distance. The name searches either query the cube or walk through saved
 * queries and drill paths. Nothing is kept between calls, and the two functions that change the
 * subset leave it untouched when they return false.
 */
#include "client/queries/subsetchoices.h"

#include <algorithm>
#include <optional>

#include "client/queries/queries.h"
#include "platform/text/text.h"

namespace queries {

namespace {

using Choice = AdvancedSubset::Choice;
using support::SetQuery;

bool isNamed(const cube::Category& category, std::string_view name) {
    return platform::toLower(category.text(cube::Text::LongName)) == platform::toLower(name);
}

// Steps down from a category to the first level that was chosen; nothing when that isn't below it.
std::optional<std::size_t> stepsToLevel(const AdvancedSubset& subset, const cube::Category& category) {
    if (subset.levels.empty()) return std::nullopt;
    const std::vector<cube::Level> levels = category.levels();
    const auto first = std::ranges::find(levels, subset.levels.front(), &cube::Level::id);
    if (first == levels.end()) return std::nullopt;
    // The list may begin with the category's own level or with the one below. With Year, Quarter,
    // Month and Month chosen, a year finds index 2, so 2 steps; if the list begins at Quarter,
    // index 1 plus 1 gives 2 again.
    const bool startsAbove = levels.front().id() != category.level().id();
    return static_cast<std::size_t>(first - levels.begin()) + (startsAbove ? 1 : 0);
}

template <class Test>
bool anyChosen(const AdvancedSubset& subset, Chosen which, QmdsId drillPath, Test test) {
    // A choice made on another drill path doesn't count, even if it is the same category.
    const auto& choices = which == Chosen::Included ? subset.included : subset.excluded;
    return std::ranges::any_of(
        choices, [&](const Choice& choice) { return choice.drillPath == drillPath && test(choice.category); });
}

}  // namespace

bool isBelowChosen(const AdvancedSubset& subset, Chosen which, Choice category, const cube::Cube& cube) {
    return anyChosen(subset, which, category.drillPath,
                     [&](QmdsId chosen) { return cube.distance(category.category, chosen) > 0; });
}

bool hasChosenBelow(const AdvancedSubset& subset, Chosen which, Choice category, const cube::Cube& cube) {
    // Without a level to go down to, the limit is 0 and no distance passes the test below.
    const std::size_t deepest = stepsToLevel(subset, cube.category(category.category)).value_or(0);
    return anyChosen(subset, which, category.drillPath, [&](QmdsId chosen) {
        const std::size_t steps = cube.distance(chosen, category.category);
        return steps > 0 && steps <= deepest;
    });
}

std::vector<NamedCategory> findNamed(const AdvancedSubset& subset, std::string_view name, const cube::Cube& cube) {
    const SetQuery all = levelCategories(subset, cube);
    // Places come from the order of the unfiltered result: with ids {40, 12, 31}, a match on 31
    // gets place 2.
    const std::vector<QmdsId> ids = cube.run(all).ids;
    std::vector<NamedCategory> found;
    for (const QmdsId id : cube.run(all.named(name, support::Match::Whole)).ids)
        found.push_back({id, static_cast<std::size_t>(std::ranges::find(ids, id) - ids.begin())});
    return found;
}

bool addFindQuery(AdvancedSubset& subset, std::string_view alias, const Queries& queries) {
    for (const auto& [key, query] : queries) {
        const auto* find = std::get_if<FindQuery>(&query.definition);
        if (find == nullptr || query.alias != alias || !find->scope) continue;
        // A scope can be any category, so its dimension's root is what is compared with the
        // subset's dimension.
        if (queries.cube().category(find->scope.id).dimension().root().id() != subset.dimension.id) continue;
        subset.findQueries.push_back(key);
        return true;
    }
    return false;
}

bool setDrillPath(AdvancedSubset& subset, std::string_view name, const cube::Cube& cube) {
    // Returns before the name is looked up, so even an unknown name gives true here.
    if (!subset.levels.empty()) return true;
    if (name.empty()) {
        subset.drillPath = {};
        return true;
    }
    for (const cube::Category path : cube.category(subset.dimension.id).allChildren()) {
        if (!isNamed(path, name)) continue;
        subset.drillPath = path.id();
        return true;
    }
    return false;
}

bool hasCategoryNamed(std::string_view name, const cube::Cube& cube) {
    // A whole match is asked for, so a name that merely contains the text doesn't count.
    return !cube.run(SetQuery::find(0, name, support::Match::Whole)).ids.empty();
}

}  // namespace queries
