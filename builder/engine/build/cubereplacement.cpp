/*
 * Builds the files of a cube in a folder beside the target and swaps them in when they are
 * complete. begin, alone or through beginWithCopy, sets the target, the folder and the path in it,
 * on which the later steps rely. Once the caller has written and closed the files, moveIntoPlace
 * replaces the target and removes partition files that only the old cube had. As long as folder_
 * is set, the destructor deletes the folder with all that is still in it.
 */
#include "builder/engine/build/cubereplacement.h"

#include <fcntl.h>
#include <linux/fs.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <filesystem>
#include <vector>

#include "builder/engine/session/paths.h"
#include "platform/paths/replacement.h"
#include "platform/result.h"

namespace engine {
namespace {

namespace fs = std::filesystem;

// For number 2, sales.mdc gives sales2.mdp; a name without that ending is kept whole.
std::string partitionFile(const std::string& cube, std::size_t number) {
    return cube.substr(0, cube.size() - (cube.ends_with(".mdc") ? 4 : 0)) + std::to_string(number) + ".mdp";
}

Outcome cannotCreate(const std::string& path) {
    return fail(MessageId::CannotCreate, path);
}

// Where the file system can, both share their content until one of them changes.
std::error_code copyFile(const std::string& from, const std::string& to) {
    // O_EXCL lets only a copy that is new be cloned into. Where cloning fails, an empty file may
    // be left, so copy_file has to overwrite.
    std::error_code error;
    const int source = ::open(from.c_str(), O_RDONLY | O_CLOEXEC);
    const int copy = ::open(to.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600);
    const bool shares = source >= 0 && copy >= 0 && ::ioctl(copy, FICLONE, source) == 0;
    if (source >= 0) ::close(source);
    if (copy >= 0) ::close(copy);
    // The copy was created with mode 0600, so after cloning it still needs the permissions of its
    // source.
    if (shares)
        fs::permissions(to, fs::status(from, error).permissions(), error);
    else
        fs::copy_file(from, to, fs::copy_options::overwrite_existing, error);
    return error;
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
    folder_ = platform::replacementFolder(target);
    path_ = folder_ + "/" + fileNameOf(target);
    // Each call sets error anew, so only the last one decides: without the parent folder it fails
    // as well.
    fs::remove_all(folder_, error);  // left by a build that was killed
    fs::create_directory(folder_, error);
    return error ? cannotCreate(folder_) : MessageId::None;
}

Outcome CubeReplacement::beginWithCopy(const std::string& target) {
    TRY(begin(target));
    // The cube's own file last: closing a file gives up the locks that this process has on it.
    std::vector<std::string> files = {target};
    // Inserting at the front gives sales2.mdp, sales1.mdp, sales.mdc.
    for (std::size_t number = 1; fs::exists(partitionFile(target, number)); ++number)
        files.insert(files.begin(), partitionFile(target, number));
    for (const std::string& file : files) {
        const std::string copy = folder_ + "/" + fileNameOf(file);
        if (const auto error = copyFile(file, copy)) return fail(MessageId::OneInAnother, error.message(), copy);
    }
    return MessageId::None;
}

Outcome CubeReplacement::moveIntoPlace() {
    // Counted before the files leave the folder. If the new cube has partitions 1 and 2, files
    // becomes 3, and the loop at the end removes 3, 4 and so on from the old cube until a number
    // is absent.
    std::error_code ignored;
    std::size_t files = 1;
    while (fs::exists(partitionFile(path_, files), ignored)) ++files;
    if (!platform::replaceFiles(target_)) {
        // With folder_ empty the destructor leaves the files, which finishInterrupted needs.
        if (platform::isReplacing(target_)) folder_.clear();  // for whoever opens the cube
        return cannotCreate(target_);
    }
    // The old cube may have had more files.
    while (fs::remove(partitionFile(target_, files), ignored)) ++files;
    return MessageId::None;
}

bool CubeReplacement::hasSeveralFiles(const std::string& cube) {
    std::error_code ignored;
    return fs::exists(partitionFile(cube, 1), ignored);
}

void CubeReplacement::finishInterrupted(const std::string& target) {
    std::error_code ignored;
    if (platform::finishReplacement(target)) fs::remove_all(platform::replacementFolder(target), ignored);
}

}  // namespace engine
