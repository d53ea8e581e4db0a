#include "installer/services/archive/destination.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <ranges>
#include <utility>
#include <vector>

namespace installer::archive {
namespace {

constexpr mode_t NewFolder = 0755;
constexpr int FolderFlags = O_PATH | O_DIRECTORY | O_CLOEXEC;

std::vector<std::string> stepsOf(std::string_view name) {
    std::vector<std::string> steps;
    for (const auto part : std::views::split(name, '/'))
        if (const std::string step(part.begin(), part.end()); !step.empty() && step != ".") steps.push_back(step);
    return steps;
}

}  // namespace

Destination::Destination(const std::string& path) : root_(open(path.c_str(), FolderFlags)) {}

Destination::~Destination() {
    for (const int folder : {root_, folder_})
        if (folder >= 0) close(folder);
}

// Goes on from an open folder into one below it; closes the first one.
Destination::Way Destination::enter(const std::string& step, bool makes, int& folder) const {
    int next = openat(folder, step.c_str(), FolderFlags | O_NOFOLLOW);
    if (next < 0 && errno == ENOENT && makes && !mkdirat(folder, step.c_str(), NewFolder))
        next = openat(folder, step.c_str(), FolderFlags | O_NOFOLLOW);
    const int reason = errno;
    struct stat found;
    const bool isLink =
        next < 0 && !fstatat(folder, step.c_str(), &found, AT_SYMLINK_NOFOLLOW) && S_ISLNK(found.st_mode);
    close(std::exchange(folder, next));
    errno = reason;
    return next >= 0 ? Way::Open : isLink ? Way::Outside : Way::Blocked;
}

Destination::Place Destination::find(std::string_view name, bool makes) {
    std::vector<std::string> steps = stepsOf(name);
    if (steps.empty() || std::ranges::count(steps, "..")) return {.way = Way::Outside, .name = {}};
    Place place{.name = steps.back()};
    steps.pop_back();
    std::string path;
    for (const std::string& step : steps) path += step + '/';
    if (folder_ < 0 || path != path_) {
        if (folder_ >= 0) close(std::exchange(folder_, -1));
        int folder = fcntl(root_, F_DUPFD_CLOEXEC, 0);
        for (auto step = steps.begin(); step != steps.end() && place.way == Way::Open; ++step)
            place.way = enter(*step, makes, folder);
        if (place.way != Way::Open) return place;
        folder_ = folder;
        path_ = path;
    }
    place.folder = folder_;
    return place;
}

bool Destination::keepsWithin(std::string_view name, std::string_view target) {
    if (target.empty() || target.starts_with('/')) return false;
    const std::vector<std::string> steps = stepsOf(target);
    // ".." behind a name could leave by a link of that name.
    const auto down = std::ranges::find_if(steps, [](const std::string& step) { return step != ".."; });
    const auto up = static_cast<std::size_t>(down - steps.begin());
    return up < stepsOf(name).size() && std::find(down, steps.end(), "..") == steps.end();
}

}  // namespace installer::archive
