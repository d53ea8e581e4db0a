#include "client/windows/registry.h"

namespace windows {

void Registry::add(std::span<const actions::Action> actions, std::span<const desktop::Command> commands) {
    actions_.insert(actions_.end(), actions.begin(), actions.end());
    commands_.insert(commands_.end(), commands.begin(), commands.end());
}

void Registry::add(int menu, std::span<const int> entries) {
    std::vector<int>& all = menus_[menu];
    all.insert(all.end(), entries.begin(), entries.end());
}

}  // namespace windows
