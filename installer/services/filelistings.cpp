// Listings of folders.
#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <memory>

#include "installer/services/files.h"
#include "installer/services/machine.h"
#include "installer/services/paths.h"

namespace installer {

struct Files::Walk {
    enum Kinds { FilesOnly, FoldersOnly, Both } kinds;
    bool recursive = false;
    std::size_t cut = 0;  // how much of each path isn't told
    std::vector<std::string> found;
};

Result<void> Files::walk(const std::string& folder, Walk& walk) const {
    const std::unique_ptr<DIR, int (*)(DIR*)> entries(opendir(folder.c_str()), closedir);
    if (!entries) return platform::fail(systemError("IDS_ERR_STAT_FAIL", {folder}));
    while (true) {
        errno = 0;
        const dirent* entry = readdir(entries.get());
        if (!entry && errno) return platform::fail(systemError("IDS_ERR_STAT_FAIL", {folder}));
        if (!entry) return {};
        const std::string_view name = entry->d_name;
        if (name == "." || name == "..") continue;
        // As a path it would mean another file.
        if (name.find('\\') != name.npos) {
            log(Entry::Warning, text("IDS_WARN_BACKSLASH", {folder + entry->d_name}));
            continue;
        }
        const std::string path = folder + entry->d_name;
        struct stat status;
        if (fstatat(dirfd(entries.get()), entry->d_name, &status, AT_SYMLINK_NOFOLLOW)) {
            if (errno == ENOENT) continue;  // gone in the meantime
            return platform::fail(systemError("IDS_ERR_STAT_FAIL", {folder}));
        }
        const bool isFolder = S_ISDIR(status.st_mode);
        if (isFolder && walk.recursive) TRY(this->walk(path + '/', walk));
        if (walk.kinds != (isFolder ? Walk::FilesOnly : Walk::FoldersOnly))
            walk.found.push_back(path.substr(walk.cut) + (isFolder ? "/" : ""));
    }
}

Result<std::vector<std::string>> Files::listing(const std::string& folder, const Listing& how, int kinds) const {
    if (folder.empty()) return platform::fail(emptyPath("IDS_ERR_GETLISTING"));
    if (!folderExists(folder)) return platform::fail(Failure{ENOENT, folder});
    const std::string start = paths::ensureSlash(TRY(fullPath(folder)));
    const bool isFull = how.fullPaths || isPathAbsolute(folder);
    Walk walk{static_cast<Walk::Kinds>(kinds), how.recursive, isFull ? 0 : start.size(), {}};
    TRY(this->walk(start, walk));
    if (how.sorted) std::ranges::sort(walk.found);
    return std::move(walk.found);
}

Result<std::vector<std::string>> Files::fileList(const std::string& folder, const Listing& how) const {
    auto list = listing(folder, how, Walk::FilesOnly);
    if (!list) log(Entry::Warning, text("IDS_ERR_GETFILELIST_FAIL", {folder}));
    return list;
}

Result<std::vector<std::string>> Files::folderList(const std::string& folder, const Listing& how) const {
    auto list = listing(folder, how, Walk::FoldersOnly);
    if (!list) return platform::fail(failed(list.error(), "IDS_ERR_GETDIRLIST_FAIL", {folder}));
    return list;
}

Result<std::vector<std::string>> Files::folderListing(const std::string& folder, const Listing& how) const {
    auto list = listing(folder, how, Walk::Both);
    if (!list) return platform::fail(failed(list.error(), "IDS_ERR_GETDIRLISTING_FAIL", {folder}));
    return list;
}

}  // namespace installer
