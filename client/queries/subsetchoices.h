// What dialogs and scripts ask of an advanced subset while its user puts it together: where chosen categories lie, and
// its parts by their names, whatever their case.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>
#include <vector>

#include "client/queries/advancedsubset.h"

namespace queries {

enum class Chosen : std::uint8_t { Included, Excluded };

// Whether the category lies below one that was chosen on that drill path.
bool isBelowChosen(const AdvancedSubset& subset, Chosen which, AdvancedSubset::Choice category, const cube::Cube& cube);
// Whether one that was chosen on that drill path lies below the category, down to the first of the subset's levels.
bool hasChosenBelow(const AdvancedSubset& subset, Chosen which, AdvancedSubset::Choice category,
                    const cube::Cube& cube);

// What levelCategories() holds under that name, with the place of each among them all.
struct NamedCategory {
    QmdsId category = 0;
    std::size_t place = 0;
    friend bool operator==(const NamedCategory&, const NamedCategory&) = default;
};
std::vector<NamedCategory> findNamed(const AdvancedSubset& subset, std::string_view name, const cube::Cube& cube);

// The first find query with that alias that looks through the subset's dimension. False: there is none.
bool addFindQuery(AdvancedSubset& subset, std::string_view alias, const Queries& queries);
// An empty name is that of the main one. False: the dimension has none of that name. While levels are chosen, the drill
// path stays as it is.
bool setDrillPath(AdvancedSubset& subset, std::string_view name, const cube::Cube& cube);

// Whether any category of the cube has this long name.
bool hasCategoryNamed(std::string_view name, const cube::Cube& cube);

}  // namespace queries
