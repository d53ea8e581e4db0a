// The children of a category, as a saved subset: those one or two levels below it, or the lowest ones.
#pragma once

#include <cstdint>
#include <string>

#include <pugixml.hpp>

#include "client/queries/objects.h"
#include "client/support/setquery.h"

namespace queries {

class Queries;

enum class Reach : std::uint8_t { Lowest = 0, NextLevel = 1, NextTwoLevels = 2 };

struct ParentageQuery {
    CubeObject category = {};
    Reach reach = Reach::NextLevel;

    friend bool operator==(const ParentageQuery&, const ParentageQuery&) = default;
};

// Whether the cube has what a reach asks for: one level below the category, or two.
bool offers(const cube::Category& category, Reach reach);

// Next level children of (Drinks)
std::string describe(const ParentageQuery& parentage, const Queries& queries);
bool isComplete(const ParentageQuery& parentage, const Queries& queries);
support::SetQuery query(const ParentageQuery& parentage, const Queries& queries);
void write(const ParentageQuery& parentage, pugi::xml_node element, FileObjects& objects);
void read(ParentageQuery& parentage, pugi::xml_node element, FileObjects& objects);

}  // namespace queries
