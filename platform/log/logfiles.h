// The files of one log: base name, day and number, "Framewell_20240229_0001.log".
#pragma once

#include <string>
#include <vector>

namespace platform {

class LogFiles {
  public:
    // "folder/Framewell.log"
    explicit LogFiles(const std::string& path);

    // Makes the next file of this day ("20240229"), which nobody else has; -1 and errno when it can't be made.
    int create(const std::string& day, std::string& path);
    // Until at most this many are left. Files of days to come aren't touched.
    void removeOldest(std::size_t keep);

  private:
    struct File {
        std::string name, day;
        int number;
        long long changed;
    };
    void list(const std::string& day);
    std::string folder_, start_, extension_;
    std::vector<File> files_;  // the oldest first
};

}  // namespace platform
