// How the saved queries of a report are stored.
//
//     <QueryList>
//       <FindQuery Key="0" Alias="Our brands" QueryString="We" PatternMatch="1"/>
//       <ParentageQuery Key="1" Alias="Next level children of (Drinks)" Type="1" RefId="4"/>
//       <AdvancedSubset Key="2" Alias="Subset 1" Dimension="0" ValueFilter="0"> ... </AdvancedSubset>
//       <ValueFilter Name="10 largest values of Revenue" UniqueId="0" ... />
//     </QueryList>
#include <algorithm>
#include <cstdlib>

#include "client/queries/queries.h"
#include "client/support/texts/texts.h"
#include "client/support/xml.h"

namespace queries {

namespace {

constexpr const char* elementNames[] = {"FindQuery", "ParentageQuery", "AdvancedSubset"};  // as in Definition

// Reports of the spreadsheet add-in tell the name that it gave; an alias that equals it was never the user's.
bool hasForeignName(pugi::xml_node element) {
    const std::string_view author = element.root().child("QuellmarkReport").attribute("Author").value();
    const pugi::xml_attribute name = element.attribute("Name"), alias = element.attribute("Alias");
    return author == "QMXL" && name && alias && std::string_view(name.value()) == alias.value();
}

}  // namespace

void Queries::write(pugi::xml_node settings, References& references) const {
    if (queries_.empty()) return;
    FileObjects objects(*cube_, references);
    pugi::xml_node list = settings.append_child("QueryList");
    for (const auto& [key, query] : queries_) {
        pugi::xml_node element = list.append_child(elementNames[query.definition.index()]);
        element.append_attribute("Key") = key;
        if (!query.alias.empty()) element.append_attribute("Alias") = query.alias.c_str();
        std::visit([&](const auto& one) { queries::write(one, element, objects); }, query.definition);
    }
    for (const ValueFilter& filter : filters_) queries::write(filter, list.append_child("ValueFilter"), objects);
}

void Queries::readQuery(pugi::xml_node element, FileObjects& objects, int& subset) {
    const auto* name = std::ranges::find(elementNames, std::string_view(element.name()));
    if (name == std::end(elementNames)) return;
    SavedQuery query;
    constexpr Definition (*kinds[])() = {[]() -> Definition { return FindQuery(); },
                                         []() -> Definition { return ParentageQuery(); },
                                         []() -> Definition { return AdvancedSubset(); }};
    query.definition = kinds[name - std::begin(elementNames)]();
    std::visit([&](auto& one) { queries::read(one, element, objects); }, query.definition);
    const bool isNumbered = std::holds_alternative<AdvancedSubset>(query.definition);
    query.name = isNumbered ? text(support::TextId::SubsetName, {std::to_string(std::abs(++subset))})
                            : std::visit([this](const auto& one) { return describe(one, *this); }, query.definition);
    query.alias = element.attribute("Alias").value();
    if (hasForeignName(element) && std::holds_alternative<FindQuery>(query.definition)) query.alias = query.name;
    take(support::readNumber<Key>(element, "Key", 0), std::move(query));
}

std::vector<std::string> Queries::read(pugi::xml_node settings, References& references, bool restoring) {
    const pugi::xml_node list = settings.child("QueryList");
    Queries stored(*cube_);
    FileObjects objects(*cube_, references);
    // A report that is opened numbers its subsets down to 1.
    const auto subsets = std::ranges::distance(list.children("AdvancedSubset"));
    int subset = restoring ? 0 : -static_cast<int>(subsets) - 1;
    for (const pugi::xml_node element : list.children()) stored.readQuery(element, objects, subset);
    for (const pugi::xml_node element : list.children("ValueFilter")) {
        ValueFilter filter;
        queries::read(filter, element, objects);
        stored.take(std::move(filter));
    }
    stored.mendLinks();
    *this = std::move(stored);
    return objects.missing;
}

// Of two queries with one key the second gets a free one.
void Queries::take(Key key, SavedQuery query) {
    const std::optional<Key> place = queries_.contains(key) ? freeKey() : key;
    if (!place) throw support::ReadError("The report is damaged: it has more than 256 saved queries.");
    queries_.emplace(*place, std::move(query));
}

// One for a dimension that the cube lacks has nothing to restrict. Nobody can mean the second of two with one id.
void Queries::take(ValueFilter filter) {
    if (!filter.dimension) return;
    nextFilter_ = std::max(nextFilter_, filter.id + 1);
    if (valueFilter(filter.id) != nullptr) filter.id = -1;
    filters_.push_back(std::move(filter));
}

// What a subset refers to may have left the report or the cube.
void Queries::mendLinks() {
    for (ValueFilter& filter : filters_)
        if (filter.id < 0) filter.id = nextFilter_++;
    for (auto& [key, query] : queries_) {
        auto* subset = std::get_if<AdvancedSubset>(&query.definition);
        if (subset == nullptr) continue;
        std::erase_if(subset->findQueries, [this](Key used) {
            const SavedQuery* find = this->find(used);
            return find == nullptr || !std::holds_alternative<FindQuery>(find->definition);
        });
        if (valueFilter(subset->valueFilter) == nullptr) subset->valueFilter = -1;
    }
}

// The cube lacks where these look. A find query stays as long as a subset uses its text.
void Queries::dropInvalid() {
    const auto isInvalid = [](const Definition& definition) {
        if (const auto* find = std::get_if<FindQuery>(&definition)) return find->scope.isMissing;
        if (const auto* parentage = std::get_if<ParentageQuery>(&definition)) return !parentage->category;
        const auto& subset = std::get<AdvancedSubset>(definition);
        return !subset.dimension || subset.drillPath.isMissing;
    };
    for (const bool finds : {false, true})
        for (auto next = queries_.begin(); next != queries_.end();) {
            const auto& [key, query] = *next++;
            if (std::holds_alternative<FindQuery>(query.definition) == finds && isInvalid(query.definition))
                remove(key);
        }
}

}  // namespace queries
