// What takes back all that was installed: a list of undo steps for each package, component and file group, under its
// name. It lies in a file of its own, and is written whenever a component is complete.
#pragma once

#include <map>
#include <string>
#include <vector>

#include "installer/model/steps/step.h"

namespace installer {

struct Machine;

class UndoTable {
  public:
    std::map<std::string, std::vector<Step>> lists;

    // Behind what the name has already. False for an empty name or list.
    bool add(const std::string& name, const std::vector<Step>& steps);
    // Adds what the other table has and this one lacks.
    void merge(const UndoTable& other);
    // Of a component that was removed.
    void erase(const std::string& name) { lists.erase(name); }

    // False, and nothing changes, when there is no such file or it isn't sound.
    bool load(Machine& machine, const std::string& path);
    bool save(Machine& machine, const std::string& path) const;
};

template <class Stream>
void fields(Stream& stream, UndoTable& table) {
    stream(table.lists);
}

}  // namespace installer
