// What copying a saved query takes along, and where it comes to lie in another report.
#include <algorithm>

#include "client/queries/queries.h"

namespace queries {

namespace {

constexpr Key Copied = 0;  // what it uses lies behind it

}  // namespace

// The copied query gets key 0 in a temporary list and its find queries get 1, 2 and so on, so the
// receiver needs no key of this report. The list here stays unchanged, since only the local copy
// is renumbered.
void Queries::copy(Key key, pugi::xml_node parent, References& names) const {
    Queries taken(*cube_);
    SavedQuery query = queries_.at(key);
    if (auto* subset = std::get_if<AdvancedSubset>(&query.definition)) {
        Key place = Copied;
        // With findQueries {7, 3}, query 7 is stored as 1 and query 3 as 2, and the copied subset
        // then holds {1, 2}.
        for (Key& find : subset->findQueries) {
            taken.queries_[++place] = queries_.at(find);
            find = place;
        }
        // The filter keeps its id, so the subset's reference to it still holds in the copy.
        if (const ValueFilter* filter = valueFilter(subset->valueFilter)) taken.filters_.push_back(*filter);
    }
    taken.queries_[Copied] = std::move(query);
    taken.write(parent, names);
}

std::optional<Key> Queries::paste(pugi::xml_node parent, References& names) {
    Queries taken(*cube_);
    taken.read(parent, names);
    if (taken.find(Copied) == nullptr) return std::nullopt;
    // The report may have a search already that comes along.
    const auto same = [this](const SavedQuery& find) {
        // Only definitions are compared, so a find query that is already here is used under its
        // own alias.
        return std::ranges::find_if(queries_,
                                    [&](const auto& entry) { return entry.second.definition == find.definition; });
    };
    const auto isNew = [&](const auto& entry) { return entry.first == Copied || same(entry.second) == end(); };
    // Counted before the first put, so that a report without enough room is left unchanged.
    if (size() + static_cast<std::size_t>(std::ranges::count_if(taken, isNew)) > Most) return std::nullopt;
    const auto put = [this](const SavedQuery& query) {
        const Key key = *add(query.definition);
        if (!query.alias.empty()) at(key).alias = freeName(query.alias, &at(key));
        return key;
    };
    SavedQuery& query = taken.at(Copied);
    if (auto* subset = std::get_if<AdvancedSubset>(&query.definition)) {
        // The find queries go in first, because the subset must hold their final keys before it is
        // stored itself.
        for (Key& used : subset->findQueries) {
            const auto known = same(taken.at(used));
            used = known == end() ? put(taken.at(used)) : known->first;
        }
        // Ids from the clipboard mean nothing here, so the subset takes the one that add()
        // returns.
        if (const ValueFilter* filter = taken.valueFilter(subset->valueFilter)) subset->valueFilter = add(*filter);
    }
    return put(query);
}

}  // namespace queries
