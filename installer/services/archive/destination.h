// A folder that nothing leaves: names are followed from it step by step, and never through a link.
#pragma once

#include <ctime>
#include <optional>
#include <string>
#include <string_view>

#include <sys/stat.h>

namespace installer::archive {

class Destination {
  public:
    // The folder must exist. Links on the way to it are followed.
    explicit Destination(const std::string& path);
    ~Destination();
    Destination(const Destination&) = delete;
    bool isOpen() const { return root_ >= 0; }

    enum class Way { Open, Outside, Blocked };  // blocked: something is in the way, or can't be made; errno tells
    struct Place {
        Way way = Way::Open;
        int folder = -1;   // stays open until the next call
        std::string name;  // in that folder
    };
    // Where a name lies. `makes`: with the folders on the way.
    Place find(std::string_view name, bool makes);

    // Whether a link with this target stays in the folder, when it's made under this name.
    static bool keepsWithin(std::string_view name, std::string_view target);

  private:
    Way enter(const std::string& step, bool makes, int& folder) const;
    int root_;
    int folder_ = -1;
    std::string path_;  // of folder_
};

}  // namespace installer::archive
