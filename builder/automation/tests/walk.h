// Goes through everything that introspection tells: finds an object of each class, and calls each of its members.
#pragma once

#include <map>
#include <string>
#include <vector>

#include "builder/automation/tests/callers.h"

namespace automation {
void PrintTo(const Value& value, std::ostream* out);
}

namespace loomauto {

// What introspection says of a member. Types are the bus's.
struct Told {
    std::string name{};
    bool isMethod = false, canRead = false, canWrite = false;
    std::vector<std::string> arguments{};  // a property's own type
    std::size_t optional = 0;              // further arguments
};
struct Thing {
    std::string path{}, type{};  // type: the name of its class
    std::vector<Told> members{};
};
Thing describe(Caller& caller, const std::string& path);

// One object of each class that can be reached from here, by the name of its class.
std::map<std::string, Thing> reach(Caller& caller, const std::string& path);

// What all properties of an object say that are no objects, or can be written; failures by their numbers.
std::map<std::string, automation::Value> plainValues(Caller& caller, const Thing& thing);

// Values to try for a property, the best first. None of them is the one that it has.
automation::Values otherValues(const Told& member, const automation::Value& now);

}  // namespace loomauto
