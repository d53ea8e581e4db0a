/*
 * Names, checks and stores subsets that are defined by levels, find queries and chosen categories
 * of a dimension. levelsOf() matches the stored level ids against the cube within scopeOf(), and
 * isComplete() builds on that. write() and read() mirror each other through FileObjects, which
 * turns cube objects into the numbers of a file and back. Both go by the table choiceNames, so
 * that element names and their lists can't drift apart.
 */
#include "client/queries/advancedsubset.h"

#include <algorithm>
#include <charconv>

#include "client/queries/queries.h"
#include "client/support/texts/texts.h"
#include "client/support/xml.h"

namespace queries {

std::string describe(const AdvancedSubset&, const Queries& queries) {
    // Names are the stem and a number, one above the highest in use: after 1 and 4 comes 5, and
    // gaps aren't filled.
    const std::string stem = text(support::TextId::SubsetName, {""});
    unsigned last = 0;
    for (const auto& [key, query] : queries) {
        unsigned number = 0;
        // The number stays 0 if no digits follow the stem or if they are too large for it, so such
        // names don't count.
        if (std::holds_alternative<AdvancedSubset>(query.definition) && query.name.starts_with(stem))
            std::from_chars(query.name.data() + stem.size(), query.name.data() + query.name.size(), number);
        last = std::max(last, number);
    }
    return stem + std::to_string(last + 1);
}

bool isComplete(const AdvancedSubset& subset, const Queries& queries) {
    // The order matters: the dimension and the path are checked before levelsOf() looks them up in
    // the cube. A subset without any drill path may be complete, one whose path is missing may
    // not.
    return subset.dimension && !subset.drillPath.isMissing && !levelsOf(subset, queries.cube()).empty();
}

QmdsId scopeOf(const AdvancedSubset& subset) {
    return subset.drillPath ? subset.drillPath.id : subset.dimension.id;
}

std::vector<cube::Level> levelsOf(const AdvancedSubset& subset, const cube::Cube& cube) {
    std::vector<cube::Level> levels = cube.category(scopeOf(subset)).levels();
    // Starting from the cube's levels keeps their order and drops ids that the scope doesn't have.
    std::erase_if(levels, [&](const cube::Level& level) {
        return std::ranges::find(subset.levels, level.id()) == subset.levels.end();
    });
    return levels;
}

// ---- <AdvancedSubset Dimension="0" CatDrillPath="5" ValueFilter="1"> <Level RefId="2"/> <FindQuery Key="0"/>
//          <IncludeCat RefId="3"/> <IncludeDrilPath RefId="5"/> </AdvancedSubset>
//
// The n-th drill path belongs to the n-th category. The missing letter is part of the format.

namespace {

struct ChoiceNames {
    const char* category;
    const char* drillPath;
    std::vector<AdvancedSubset::Choice> AdvancedSubset::*choices;
};
constexpr ChoiceNames choiceNames[] = {{"IncludeCat", "IncludeDrilPath", &AdvancedSubset::included},
                                       {"ExcludeCat", "ExcludeDrillPath", &AdvancedSubset::excluded}};

}  // namespace

void write(const AdvancedSubset& subset, pugi::xml_node element, FileObjects& objects) {
    const auto add = [&](const char* name, const CubeObject& object) {
        element.append_child(name).append_attribute("RefId") = objects.number(object);
    };
    element.append_attribute("Dimension") = objects.dimension(subset.dimension);
    // A path that is missing is written, too, so that saving doesn't turn it into a subset without
    // a path.
    for (const auto& [name, path] :
         {std::pair{"CatDrillPath", &subset.drillPath}, {"QualifyDrillPath", &subset.otherPath}})
        if (*path || path->isMissing) element.append_attribute(name) = objects.number(*path);
    if (subset.valueFilter != -1) element.append_attribute("ValueFilter") = subset.valueFilter;
    for (const QmdsId level : subset.levels) add("Level", level);
    for (const Key key : subset.findQueries) element.append_child("FindQuery").append_attribute("Key") = key;
    // All categories of a list come before its drill paths, both in the order of the list, as
    // reading pairs them by position.
    for (const auto& [category, drillPath, choices] : choiceNames)
        for (const AdvancedSubset::Choice& choice : subset.*choices) add(category, choice.category);
    for (const auto& [category, drillPath, choices] : choiceNames)
        for (const AdvancedSubset::Choice& choice : subset.*choices)
            add(drillPath, choice.drillPath == 0 ? subset.dimension : CubeObject(choice.drillPath));
}

// Lists are added to and not cleared, so the subset should come in empty.
void read(AdvancedSubset& subset, pugi::xml_node element, FileObjects& objects) {
    subset.dimension = objects.root(support::readNumber(element, "Dimension", -1));
    for (const auto& [name, path] :
         {std::pair{"CatDrillPath", &subset.drillPath}, {"QualifyDrillPath", &subset.otherPath}})
        if (element.attribute(name)) *path = objects.needed(element, name);
    subset.valueFilter = support::readNumber(element, "ValueFilter", -1);
    // A level that isn't found is left out, and the rest are read.
    for (const pugi::xml_node level : element.children("Level"))
        if (const CubeObject found = objects.optional(level, "RefId")) subset.levels.push_back(found.id);
    for (const pugi::xml_node find : element.children("FindQuery"))
        subset.findQueries.push_back(support::readNumber<Key>(find, "Key", 0));
    for (const auto& [category, drillPath, choices] : choiceNames) {
        pugi::xml_node path = element.child(drillPath);
        for (const pugi::xml_node node : element.children(category)) {
            AdvancedSubset::Choice choice{objects.optional(node, "RefId").id, 0};
            if (path) choice.drillPath = objects.optional(path, "RefId").id;
            // The dimension stands in the file for a choice without a path of its own; here it
            // becomes 0 again, as write() had it.
            if (choice.drillPath == subset.dimension.id) choice.drillPath = 0;
            if (choice.category != 0) (subset.*choices).push_back(choice);
            // Moves on even when the category was dropped: if the second of three isn't found, the
            // third still gets the third path. Once the paths run out, the remaining choices keep
            // 0.
            path = path.next_sibling(drillPath);
        }
    }
}

}  // namespace queries
