// The files that were opened last, from one run to the next.
//
//     RecentFiles recent(4);
//     commands.setList(RecentList, [&] { return recent.entries([&](const std::string& path) { open(path); }); });
#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "desktop/commands/command.h"

namespace desktop {

class RecentFiles {
  public:
    explicit RecentFiles(std::size_t most);

    const std::vector<std::string>& paths() const { return paths_; }  // the newest first
    void add(const std::string& file);
    void remove(const std::string& path);
    void setMost(std::size_t most);

    // Numbered entries of a menu. `nameOf` gives what is shown for a path; without it, the path itself, shortened.
    std::vector<MenuEntry> entries(std::function<void(const std::string& path)> open,
                                   const std::function<std::string(const std::string& path)>& nameOf = {}) const;

  private:
    void store() const;
    std::size_t most_;
    std::vector<std::string> paths_;
};

}  // namespace desktop
