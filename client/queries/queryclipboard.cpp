// What copying a saved query takes along, and where it comes to lie in another report.
#include <algorithm>

#include "client/queries/queries.h"

namespace queries {

namespace {

constexpr Key Copied = 0;  // what it uses lies behind it

}  // namespace

void Queries::copy(Key key, pugi::xml_node parent, References& names) const {
    Queries taken(*cube_);
    SavedQuery query = queries_.at(key);
    if (auto* subset = std::get_if<AdvancedSubset>(&query.definition)) {
        Key place = Copied;
        for (Key& find : subset->findQueries) {
            taken.queries_[++place] = queries_.at(find);
            find = place;
        }
        if (const ValueFilter* filter = valueFilter(subset->valueFilter)) taken.filters_.push_back(*filter);
    }
    taken.queries_[Copied] = std::move(query);
    taken.write(parent, names);
}

std::optional<Key> Queries::paste(pugi::xml_node parent, References& names) {
    Queries taken(*cube_);
    taken.read(parent, names);
    if (taken.find(Copied) == nullptr || size() + taken.size() > Most) return std::nullopt;
    const auto put = [this](const SavedQuery& query) {
        const Key key = *add(query.definition);
        if (!query.alias.empty()) at(key).alias = freeName(query.alias, &at(key));
        return key;
    };
    SavedQuery& query = taken.at(Copied);
    if (auto* subset = std::get_if<AdvancedSubset>(&query.definition)) {
        for (Key& used : subset->findQueries) {
            // The report may have the same search already.
            const SavedQuery& find = taken.at(used);
            const auto same = std::ranges::find_if(
                queries_, [&](const auto& entry) { return entry.second.definition == find.definition; });
            used = same == queries_.end() ? put(find) : same->first;
        }
        if (const ValueFilter* filter = taken.valueFilter(subset->valueFilter)) subset->valueFilter = add(*filter);
    }
    return put(query);
}

}  // namespace queries
