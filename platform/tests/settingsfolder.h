// An empty settings folder for one test, in place of the machine's and the user's.
#pragma once

#include <cstdlib>
#include <filesystem>
#include <string>

#include "platform/paths/paths.h"

namespace platform {

class SettingsFolder {
  public:
    SettingsFolder() : path_(joinPath(temporaryFolder(), "settings.XXXXXX")) {
        if (!::mkdtemp(path_.data())) {
            std::abort();
        }
        ::setenv("MIRVANE_SETTINGS", path_.c_str(), 1);
    }
    ~SettingsFolder() {
        std::error_code ignored;
        std::filesystem::remove_all(path_, ignored);
    }
    SettingsFolder(const SettingsFolder&) = delete;
    SettingsFolder& operator=(const SettingsFolder&) = delete;

    const std::string& path() const { return path_; }
    std::string file(const char* name) const { return joinPath(path_, name); }

  private:
    std::string path_;
};

}  // namespace platform
