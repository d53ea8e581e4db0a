/*
 * Keeps saved queries by key and restrictions by value in a list, names them and runs them. Names
 * come from describe() for the kind of definition at hand, and freeName() numbers them until no
 * other alias is the same. Advanced subsets refer to find queries by key and to restrictions by
 * id: remove() refuses while such a link exists, while removeFilter() clears the links. run()
 * builds the set, asks the cube and keeps the result with the query; an edit leaves the earlier
 * result in place until the next run.
 */
#include "client/queries/queries.h"

#include <algorithm>

namespace queries {

const SavedQuery* Queries::find(Key key) const {
    const auto found = queries_.find(key);
    return found == queries_.end() ? nullptr : &found->second;
}

std::optional<Key> Queries::freeKey() const {
    // With all 256 keys taken, the loop below would wrap from 255 to 0 and never end.
    if (queries_.size() == Most) return std::nullopt;
    // Gaps are filled first: with 0, 1 and 3 in use, this gives 2.
    Key key = 0;
    while (queries_.contains(key)) ++key;
    return key;
}

// ---- Names

namespace {

// "Next level children of (Drinks)-2" still is the description, with the number that kept it apart from others.
bool isDescription(std::string_view alias, std::string_view description) {
    // The length is tested before the two characters behind the description are looked at.
    // freeName() counts from 1, so a number never begins with 0.
    const std::size_t length = description.size();
    if (alias.size() > length + 1 && alias[length] == '-' && alias[length + 1] >= '1' && alias[length + 1] <= '9')
        alias = alias.substr(0, length);
    // An empty alias counts as the description, since the label then shows the name.
    return alias.empty() || alias == description;
}

std::string descriptionOf(const Definition& definition, const Queries& queries) {
    return std::visit([&](const auto& one) { return queries::describe(one, queries); }, definition);
}

}  // namespace

bool Queries::isAliasFree(std::string_view alias) const {
    return std::ranges::none_of(queries_, [&](const auto& entry) { return entry.second.alias == alias; });
}

std::string Queries::freeName(const std::string& description, const SavedQuery* except) const {
    // Names are compared with the aliases of the other queries. The exception is told by its
    // address, so that a query may keep its own alias.
    const auto isTaken = [&](const std::string& name) {
        return std::ranges::any_of(
            queries_, [&](const auto& entry) { return &entry.second != except && entry.second.alias == name; });
    };
    std::string name = description;
    // "We" becomes "We-1" if it is taken, then "We-2".
    for (int number = 1; isTaken(name); ++number) name = description + "-" + std::to_string(number);
    return name;
}

bool Queries::hasDefaultAlias(Key key) const {
    const SavedQuery& query = queries_.at(key);
    // Subsets are numbered, not described.
    const bool isNumbered = std::holds_alternative<AdvancedSubset>(query.definition);
    return isDescription(query.alias, isNumbered ? query.name : descriptionOf(query.definition, *this));
}

// ---- Changes

std::optional<Key> Queries::add(Definition definition) {
    const std::optional<Key> key = freeKey();
    if (!key) return key;
    // This must come before the definition is moved away in the next line.
    const std::string name = freeName(descriptionOf(definition, *this), nullptr);
    queries_[*key] = {name, name, std::move(definition), {}};
    return key;
}

void Queries::edit(Key key, Definition definition) {
    SavedQuery& query = at(key);
    // This must be asked before the definition changes; afterwards the old alias would be compared
    // with the new description.
    const bool follows = hasDefaultAlias(key);
    query.definition = std::move(definition);
    // A subset keeps its name and alias, as its number doesn't depend on what it holds.
    if (std::holds_alternative<AdvancedSubset>(query.definition)) return;
    query.name = freeName(descriptionOf(query.definition, *this), &query);
    if (follows) query.alias = query.name;
}

void Queries::rename(Key key, std::string alias) {
    SavedQuery& query = at(key);
    // An empty alias is stored as it is. The label then shows the name, and hasDefaultAlias()
    // holds again.
    query.alias = alias.empty() ? std::move(alias) : freeName(alias, &query);
}

template <class Uses>
std::vector<Key> Queries::advancedSubsets(Uses uses) const {
    std::vector<Key> users;
    for (const auto& [key, query] : queries_)
        if (const auto* subset = std::get_if<AdvancedSubset>(&query.definition); subset != nullptr && uses(*subset))
            users.push_back(key);
    return users;
}

std::vector<Key> Queries::usersOf(Key findQuery) const {
    return advancedSubsets([&](const AdvancedSubset& subset) {
        return std::ranges::find(subset.findQueries, findQuery) != subset.findQueries.end();
    });
}

std::vector<Key> Queries::usersOfFilter(int valueFilter) const {
    return advancedSubsets([&](const AdvancedSubset& subset) { return subset.valueFilter == valueFilter; });
}

bool Queries::remove(Key key) {
    // The result is also false for a key that no query has.
    return usersOf(key).empty() && queries_.erase(key) != 0;
}

// ---- Running

bool Queries::isComplete(Key key) const {
    return std::visit([this](const auto& one) { return queries::isComplete(one, *this); }, queries_.at(key).definition);
}

// Call this only for complete definitions, as run() does: the category of a parentage query is
// looked up in the cube. Levels that the cube lacks don't count.
bool Queries::hasSeveralLevels(const Definition& definition) const {
    if (const auto* subset = std::get_if<AdvancedSubset>(&definition)) return levelsOf(*subset, *cube_).size() > 1;
    const auto* parentage = std::get_if<ParentageQuery>(&definition);
    return parentage != nullptr && parentage->reach == Reach::NextTwoLevels &&
           offers(cube_->category(parentage->category.id), Reach::NextTwoLevels);
}

const cube::Found& Queries::run(Key key) {
    SavedQuery& query = at(key);
    cube::Found found;
    // An incomplete query stores an empty result, so it still counts as run.
    if (isComplete(key)) {
        const support::SetQuery set =
            std::visit([this](const auto& one) { return queries::query(one, *this); }, query.definition);
        const bool hasParents = hasSeveralLevels(query.definition);
        // Parents are asked for only where showBelowLevels() or a display of two levels needs
        // them.
        found = cube_->run(set, hasParents ? cube::Cube::Parents::Wanted : cube::Cube::Parents::Unasked);
        const auto* subset = std::get_if<AdvancedSubset>(&query.definition);
        if (subset != nullptr && hasParents) showBelowLevels(found, *subset, *cube_);
    }
    // This comes last, so that an exception from the cube leaves the earlier result alone. The
    // reference holds until the query runs again or is removed.
    return query.found.emplace(std::move(found));
}

// ---- Restrictions by value

const ValueFilter* Queries::valueFilter(int id) const {
    const auto found = std::ranges::find(filters_, id, &ValueFilter::id);
    return found == filters_.end() ? nullptr : &*found;
}

int Queries::add(ValueFilter filter) {
    // An id that the caller has set is overwritten. Removing a filter doesn't lower the counter,
    // so its id isn't given to the next one.
    filter.id = nextFilter_++;
    filters_.push_back(std::move(filter));
    return filters_.back().id;
}

void Queries::edit(const ValueFilter& filter) {
    // An id that isn't in the list changes nothing.
    const auto found = std::ranges::find(filters_, filter.id, &ValueFilter::id);
    if (found != filters_.end()) *found = filter;
}

void Queries::removeFilter(int id) {
    std::erase_if(filters_, [id](const ValueFilter& filter) { return filter.id == id; });
    // usersOfFilter() gives a list of its own, so links can be cleared during the loop, and it
    // holds only advanced subsets, as std::get requires.
    for (const Key key : usersOfFilter(id)) std::get<AdvancedSubset>(at(key).definition).valueFilter = -1;
}

}  // namespace queries
