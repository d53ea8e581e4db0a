// All components of a definition by their names. A component stays where it is in memory as long as it is here.
#pragma once

#include <cstdint>
#include <map>
#include <span>
#include <string>
#include <vector>

#include "installer/model/component.h"

namespace installer {

// Adds names to a list, each before the first one that comes behind it in the alphabet.
void mergeNames(std::vector<std::string>& names, const std::vector<std::string>& others);

class Components {
  public:
    struct Entry {
        Component component;
        std::int32_t dependants = 0;  // installed components that need it
    };

    Component& add(Component component);  // takes the place of one of the same name
    Component* find(const std::string& name);
    const Component* find(const std::string& name) const;
    void erase(std::span<const std::string> names);

    auto begin() { return entries_.begin(); }
    auto end() { return entries_.end(); }
    auto begin() const { return entries_.begin(); }
    auto end() const { return entries_.end(); }
    std::size_t size() const { return entries_.size(); }

    std::int32_t dependants(const std::string& name) const;
    void countDependant(const std::string& name, bool up);  // never below 0
    void resetDependants();
    // How many have one of these flags. Of those that are removed only the ones that nobody needs.
    int count(std::uint32_t flags) const;

    // What another definition has of the same components: where one differs, it takes the place of the one here, and
    // gets its children and file groups on top of its own.
    void merge(Components other);

  private:
    template <class Stream>
    friend void fields(Stream& stream, Components& components);

    std::map<std::string, Entry> entries_;
};

template <class Stream>
void fields(Stream& stream, Components::Entry& entry) {
    stream(entry.component, entry.dependants);
}
template <class Stream>
void fields(Stream& stream, Components& components) {
    stream(components.entries_);
}

}  // namespace installer
