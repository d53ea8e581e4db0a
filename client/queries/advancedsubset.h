// Categories of one dimension, chosen by level and narrowed by name, by what lies above them and by their values:
//
//     the categories of the deepest level below the drill path
//     of these, what all find queries match
//     of these, for each drill path with included categories, what is one of them or lies below one
//     of these, what neither is an excluded category nor lies below one
//     of these, what the restriction by value keeps
//
// The other levels join with what lies above a category that was found. Where only categories were chosen, on the drill
// path of the levels, the choice holds for each level alike, so that a category without any below it is found, too; and
// there, as with a single level, one that was chosen below a level stands for what lies above it.
#pragma once

#include <string>
#include <vector>

#include <pugixml.hpp>

#include "client/cube/cube.h"
#include "client/queries/objects.h"
#include "client/support/setquery.h"

namespace queries {

class Queries;

struct AdvancedSubset {
    // A category with the drill path on which the user chose it: a category right below the root, or 0 for the main
    // one.
    struct Choice {
        QmdsId category = 0;
        QmdsId drillPath = 0;
        friend bool operator==(const Choice&, const Choice&) = default;
    };

    CubeObject dimension = {};  // its root
    CubeObject drillPath = {};  // on which the levels lie; none: the main one
    CubeObject otherPath = {};  // on which categories were chosen; none: the main one
    std::vector<QmdsId> levels = {};
    std::vector<Key> findQueries = {};
    std::vector<Choice> included = {}, excluded = {};
    int valueFilter = -1;  // its id; -1: none

    friend bool operator==(const AdvancedSubset&, const AdvancedSubset&) = default;
};

std::string describe(const AdvancedSubset& subset, const Queries& queries);  // "Subset 4": the next free number
bool isComplete(const AdvancedSubset& subset, const Queries& queries);
support::SetQuery query(const AdvancedSubset& subset, const Queries& queries);
void write(const AdvancedSubset& subset, pugi::xml_node element, FileObjects& objects);
void read(AdvancedSubset& subset, pugi::xml_node element, FileObjects& objects);

// The root, or the category of the drill path: what the levels lie below.
QmdsId scopeOf(const AdvancedSubset& subset);
// The chosen levels that the cube has below the scope, from the top.
std::vector<cube::Level> levelsOf(const AdvancedSubset& subset, const cube::Cube& cube);
// What the levels hold before anything narrows them: from these the user chooses.
support::SetQuery levelCategories(const AdvancedSubset& subset, const cube::Cube& cube);

// Puts in the place of each category's parent the one under which it is shown: the nearest one above it, within the
// scope, on one of the chosen levels; else the scope.
void showBelowLevels(cube::Found& found, const AdvancedSubset& subset, const cube::Cube& cube);

}  // namespace queries
