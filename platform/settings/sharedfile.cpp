/*
 * Finds settings files in the user's or the machine's folder, reads them through a cache that the
 * threads of the process share, and changes them under a lock on their folder. A SharedFile holds
 * paths and no open file. read() compares what stat says with the cached version and loads the
 * text again unless they match. change() passes the cache by: it locks, reads the newest text from
 * the disk, lets the caller edit it and commits a new file.
 */
#include "platform/settings/sharedfile.h"

#include <cerrno>
#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <map>
#include <mutex>

#include <sys/stat.h>

#include "platform/paths/paths.h"
#include "platform/settings/folderlock.h"
#include "platform/settings/settings.h"
#include "platform/text/text.h"

namespace platform {

namespace {

// An unset variable and an empty one give the same, so callers test for empty alone.
std::string variable(const char* name) {
    const char* value = std::getenv(name);
    return value ? value : "";
}

std::string machineFolder() {
    std::string folder = variable("MIRVANE_SETTINGS");
    return folder.empty() ? "/etc/mirvane" : folder;
}

// MIRVANE_SETTINGS replaces the machine's folder too, and settingsFolders() then lists one folder
// instead of two. A relative XDG_CONFIG_HOME is passed over, and HOME decides.
std::string userFolder() {
    if (std::string folder = variable("MIRVANE_SETTINGS"); !folder.empty()) return folder;
    if (std::string folder = variable("XDG_CONFIG_HOME"); folder.starts_with('/')) return joinPath(folder, "mirvane");
    std::string home = variable("HOME");
    return joinPath(home.empty() ? "/" : home, ".config/mirvane");
}

Result<void> createFolder(const std::string& folder) {
    std::error_code error;
    std::filesystem::create_directories(folder, error);
    if (!error) return {};
    // systemFailure isn't handed the code, so it's left in errno.
    errno = error.value();
    return fail(systemFailure("create the settings folder", folder));
}

bool exists(const std::string& path) {
    struct stat info = {};
    return ::stat(path.c_str(), &info) == 0;
}

// Every change makes a new file, so these tell versions apart. Editors that write in place change time and size.
struct Version {
    dev_t device;
    ino_t inode;
    off_t size;
    std::int64_t changed;  // nanoseconds
    friend bool operator==(const Version&, const Version&) = default;

    // Of two changes within one tick of the file system's clock, the second may get the first one's inode back. So a
    // version tells itself apart only when its tick is over.
    bool settled() const {
        // A file changed at 1000 ms isn't settled when looked at at 1030 ms, but is at 1051 ms.
        constexpr auto tick = std::chrono::milliseconds(50);
        return std::chrono::system_clock::now().time_since_epoch() > std::chrono::nanoseconds(changed) + tick;
    }

    explicit Version(const struct stat& info)
        : device(info.st_dev),
          inode(info.st_ino),
          size(info.st_size),
          changed(info.st_ctim.tv_sec * 1'000'000'000L + info.st_ctim.tv_nsec) {}
};

struct CachedFile {
    // An empty optional equals no version, so the next read() loads the file again.
    std::optional<Version> version;  // none while it isn't settled
    std::shared_ptr<const IniText> text;
};

}  // namespace

std::vector<std::string> settingsFolders() {
    std::string own = userFolder(), machine = machineFolder();
    return own == machine ? std::vector{own} : std::vector{own, machine};
}

Result<std::string> userSettingsFolder() {
    std::string folder = userFolder();
    TRY(createFolder(folder));
    return folder;
}

SharedFile SharedFile::locate(std::string_view name) {
    if (name.find_first_of("/\\") != name.npos) {
        PathParts parts = splitPath(name);
        std::string path = joinPath(parts.folder, parts.name + parts.extension);
        return {path, path, false};
    }
    std::string file = toLower(name);
    std::string own = joinPath(userFolder(), file);
    // The user's folder comes first, so his file hides the machine's. When neither has one, both
    // paths are in the user's folder.
    for (const std::string& folder : settingsFolders())
        if (std::string path = joinPath(folder, file); exists(path)) return {path, own};
    return {own, own};
}

SharedFile SharedFile::ofMachine(std::string_view name) {
    std::string path = joinPath(machineFolder(), name);
    return {path, path};
}

SharedFile SharedFile::ofUser(std::string_view name) {
    std::string path = joinPath(userFolder(), name);
    return {path, path};
}

std::shared_ptr<const IniText> SharedFile::read() const {
    static std::mutex lock;
    static std::map<std::string, CachedFile> cache;
    // Stands for a file that is missing or can't be read, so callers get no null pointer.
    static const auto nothing = std::make_shared<const IniText>("");

    struct stat info = {};
    if (::stat(readPath.c_str(), &info) != 0) return nothing;
    Version version(info);
    std::lock_guard guard(lock);
    CachedFile& cached = cache[readPath];
    if (cached.version != version) {
        // Asked before reading. If the tick ended during the read, a change made meanwhile could
        // bear the same version, and the old text would stay cached.
        const bool settled = version.settled();
        Result<std::string> text = readFile(readPath);
        if (!text) return nothing;
        cached = {settled ? std::optional(version) : std::nullopt, std::make_shared<const IniText>(std::move(*text))};
    }
    // Callers share the text, so it outlives its replacement in the cache.
    return cached.text;
}

Result<void> SharedFile::change(const std::function<Result<void>(IniText&)>& edit) const {
    std::string folder = splitPath(writePath).folder;
    if (inSettingsFolder) TRY(createFolder(folder));
    // Held until the function returns, so that reading, editing and committing are one step for
    // others who take this lock.
    FolderLock lock(folder.empty() ? "." : folder);
    if (!lock) return fail(systemFailure("lock the settings in", folder));

    // A version that can't be read must not be replaced by an empty one.
    const std::string& newest = exists(writePath) ? writePath : readPath;
    // Another process may have made the file since locate(), so the choice between the two paths
    // is made under the lock.
    Result<std::string> text = readFile(newest);
    if (!text && text.error().number != ENOENT) return fail(std::move(text.error()));
    IniText changed(text ? *text : "");
    TRY(edit(changed));
    // An edit without effect writes nothing, except that a file found only in readPath is still
    // copied and a missing one still created.
    if (text && changed.text() == *text && newest == writePath) return {};

    auto file = TRY(SafeFile::create(writePath));
    TRY(file.write(changed.text()));
    return file.commit();
}

}  // namespace platform
