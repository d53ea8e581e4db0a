/*
 * Collects the actions, commands and menu entries that the folders contribute, appending new ones
 * behind those already there.
 */
#include "client/windows/registry.h"

#include <algorithm>
#include <stdexcept>
#include <string>

namespace windows {

void Registry::add(std::span<const actions::Action> actions, std::span<const desktop::Command> commands) {
    // The numbers are compared with the earlier ones before anything is inserted, so a throw
    // leaves the registry unchanged.
    for (const desktop::Command& command : commands)
        if (std::ranges::find(commands_, command.id, &desktop::Command::id) != commands_.end())
            throw std::logic_error("two commands have the number " + std::to_string(command.id));
    actions_.insert(actions_.end(), actions.begin(), actions.end());
    commands_.insert(commands_.end(), commands.begin(), commands.end());
}

void Registry::add(int menu, std::span<const int> entries) {
    std::vector<int>& all = menus_[menu];
    all.insert(all.end(), entries.begin(), entries.end());
}

}  // namespace windows
