#include "builder/engine/build/cubereplacement.h"

#include <fcntl.h>
#include <linux/fs.h>
#include <sys/ioctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <utility>
#include <vector>

#include "builder/engine/session/paths.h"

namespace engine {
namespace {

namespace fs = std::filesystem;

constexpr const char* Complete = "/complete";

std::string folderOf(const std::string& target) {
    return target + ".new";
}
std::string partitionFile(const std::string& cube, std::size_t number) {
    return cube.substr(0, cube.size() - (cube.ends_with(".mdc") ? 4 : 0)) + std::to_string(number) + ".mdp";
}

Outcome cannotCreate(const std::string& path) {
    return fail(MessageId::CannotCreate, path);
}

// Where the file system can, both share their content until one of them changes.
bool copyFile(const std::string& from, const std::string& to) {
    std::error_code error;
    const int source = ::open(from.c_str(), O_RDONLY | O_CLOEXEC);
    const int copy = ::open(to.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600);
    const bool shares = source >= 0 && copy >= 0 && ::ioctl(copy, FICLONE, source) == 0;
    if (source >= 0) ::close(source);
    if (copy >= 0) ::close(copy);
    if (!shares) return fs::copy_file(from, to, fs::copy_options::overwrite_existing, error) && !error;
    fs::permissions(to, fs::status(from, error).permissions(), error);
    return !error;
}

// The files beside the cube's own come first: a reader finds them when it opens the cube.
std::vector<std::pair<std::string, std::string>> movesFor(const std::string& target) {
    std::error_code ignored;
    const std::string folder = folderOf(target), main = folder + "/" + fileNameOf(target);
    std::vector<std::pair<std::string, std::string>> moves;
    for (const fs::directory_entry& file : fs::directory_iterator(folder, ignored))
        if (file.path() != main && file.path() != folder + Complete)
            moves.emplace_back(file.path(), fs::path(target).parent_path() / file.path().filename());
    moves.emplace_back(main, target);
    return moves;
}

bool renameAll(const std::vector<std::pair<std::string, std::string>>& moves) {
    return std::ranges::all_of(
        moves, [](const auto& move) { return std::rename(move.first.c_str(), move.second.c_str()) == 0; });
}

bool renameInOwnProcess(const std::vector<std::pair<std::string, std::string>>& moves) {
    const pid_t process = ::fork();
    if (process < 0) return renameAll(moves);
    if (process == 0) {
        ::setsid();
        ::_exit(renameAll(moves) ? 0 : 1);
    }
    int status = 0;
    while (::waitpid(process, &status, 0) < 0 && errno == EINTR) {
    }
    return WIFEXITED(status) && WEXITSTATUS(status) == 0;
}

}  // namespace

CubeReplacement::~CubeReplacement() {
    std::error_code ignored;
    if (isBegun()) fs::remove_all(folder_, ignored);
}

Outcome CubeReplacement::begin(const std::string& target) {
    std::error_code error;
    fs::create_directories(fs::path(target).parent_path(), error);
    target_ = target;
    folder_ = folderOf(target);
    path_ = folder_ + "/" + fileNameOf(target);
    fs::remove_all(folder_, error);  // left by a build that was killed
    fs::create_directory(folder_, error);
    return error ? cannotCreate(folder_) : MessageId::None;
}

Outcome CubeReplacement::beginWithCopy(const std::string& target) {
    if (const Outcome error = begin(target); error != MessageId::None) return error;
    // The cube's own file last: closing a file gives up the locks that this process has on it.
    std::vector<std::string> files = {target};
    for (std::size_t number = 1; fs::exists(partitionFile(target, number)); ++number)
        files.insert(files.begin(), partitionFile(target, number));
    for (const std::string& file : files)
        if (const std::string copy = folder_ + "/" + fileNameOf(file); !copyFile(file, copy)) return cannotCreate(copy);
    return MessageId::None;
}

Outcome CubeReplacement::moveIntoPlace() {
    std::error_code ignored;
    const auto moves = movesFor(target_);
    const bool isOne = moves.size() == 1;
    if (!isOne && !std::ofstream(folder_ + Complete)) return cannotCreate(folder_ + Complete);
    if (!(isOne ? renameAll(moves) : renameInOwnProcess(moves))) {
        if (!fs::exists(moves.front().first, ignored)) folder_.clear();  // for the next build
        return cannotCreate(target_);
    }
    // The old cube may have had more files.
    for (std::size_t number = moves.size(); fs::remove(partitionFile(target_, number), ignored); ++number) {
    }
    return MessageId::None;
}

bool CubeReplacement::hasSeveralFiles(const std::string& cube) {
    std::error_code ignored;
    return fs::exists(partitionFile(cube, 1), ignored);
}

void CubeReplacement::finishInterrupted(const std::string& target) {
    std::error_code ignored;
    const std::string folder = folderOf(target);
    if (!fs::exists(folder + Complete, ignored)) return;
    // Without the cube's own file all have moved.
    if (fs::exists(folder + "/" + fileNameOf(target), ignored) && !renameAll(movesFor(target))) return;
    fs::remove_all(folder, ignored);
}

}  // namespace engine
