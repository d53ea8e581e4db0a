// A search for categories by name: what a report saves as a find subset, and what the find window edits.
#pragma once

#include <string>

#include <pugixml.hpp>

#include "client/queries/objects.h"
#include "client/support/setquery.h"

namespace queries {

class Queries;

struct FindQuery {
    std::string text = {};
    support::Match match = support::Match::Anywhere;
    bool wholeName = false;
    bool matchCase = false;
    bool wildcards = false;
    support::NameKind name = support::NameKind::Long;
    // Nothing: all dimensions. A root: its dimension. Else a category with what lies below it.
    CubeObject scope = {};

    bool showsOptions = false;        // the window opens with them
    bool isContextSensitive = false;  // kept for the window

    friend bool operator==(const FindQuery&, const FindQuery&) = default;
};

// Contains "abc" (Long name in All dimensions)
std::string describe(const FindQuery& find, const Queries& queries);
bool isComplete(const FindQuery& find, const Queries& queries);
support::SetQuery query(const FindQuery& find, const Queries& queries);
void write(const FindQuery& find, pugi::xml_node element, FileObjects& objects);
void read(FindQuery& find, pugi::xml_node element, FileObjects& objects);

// The search among the members of a set, wherever the find query itself looks.
support::SetQuery among(const support::SetQuery& set, const FindQuery& find);

}  // namespace queries
