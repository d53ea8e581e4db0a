/*
 * Keeps the components of a definition in a map by name, together with the number of others that
 * need each. Lookups of unknown names give null or 0, and changes to them do nothing. merge()
 * brings in a second definition, using mergeNames() for the children.
 */
#include "installer/model/components.h"

#include <algorithm>

namespace installer {

void mergeNames(std::vector<std::string>& names, const std::vector<std::string>& others) {
    auto place = names.begin();
    for (const std::string& other : others) {
        while (place != names.end() && *place <= other) ++place;
        // insert() may move the list, so `place` is taken from its result. It only goes forward,
        // so `others` should be sorted: B and D into A and C give A, B, C, D.
        place = names.insert(place, other) + 1;
    }
}

Component& Components::add(Component component) {
    const std::string name = component.name;
    // The whole entry is replaced, so its dependants start at 0 again.
    return entries_.insert_or_assign(name, Entry{std::move(component)}).first->second.component;
}

Component* Components::find(const std::string& name) {
    const auto found = entries_.find(name);
    return found == entries_.end() ? nullptr : &found->second.component;
}
const Component* Components::find(const std::string& name) const {
    return const_cast<Components*>(this)->find(name);
}

void Components::erase(std::span<const std::string> names) {
    for (const std::string& name : names) entries_.erase(name);
}

std::int32_t Components::dependants(const std::string& name) const {
    const auto found = entries_.find(name);
    return found == entries_.end() ? 0 : found->second.dependants;
}

void Components::countDependant(const std::string& name, bool up) {
    const auto found = entries_.find(name);
    if (found == entries_.end()) return;
    std::int32_t& count = found->second.dependants;
    count = std::max(0, count + (up ? 1 : -1));
}

void Components::resetDependants() {
    for (auto& [name, entry] : entries_) entry.dependants = 0;
}

int Components::count(std::uint32_t flags) const {
    return static_cast<int>(std::ranges::count_if(entries_, [&](const auto& named) {
        const Entry& entry = named.second;
        // The dependants matter only when Removing is asked for alone, not together with other
        // flags.
        return entry.component.has(flags) && (flags != Component::Removing || entry.dependants == 0);
    }));
}

void Components::merge(Components other) {
    for (auto& [name, entry] : other.entries_) {
        Component& read = entry.component;
        if (Component* stored = find(name)) {
            const bool otherChildren = stored->children.size() != read.children.size();
            const bool otherGroups = stored->fileGroups.size() != read.fileGroups.size();
            // Only the numbers are compared: with as many children and groups the stored component
            // stays, even if its version differs.
            if (!otherChildren && !otherGroups) continue;
            if (otherChildren) mergeNames(read.children, stored->children);
            // Groups that the new component has too are dropped here, so that none is there twice
            // after the insertion.
            std::erase_if(stored->fileGroups, [&](const FileGroup& group) {
                return std::ranges::find(read.fileGroups, group.name, &FileGroup::name) != read.fileGroups.end();
            });
            if (otherGroups)
                read.fileGroups.insert(read.fileGroups.begin(), stored->fileGroups.begin(), stored->fileGroups.end());
        }
        entries_.insert_or_assign(name, std::move(entry));
    }
}

}  // namespace installer
