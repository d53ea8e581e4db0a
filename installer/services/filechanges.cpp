// Changes of files and folders.
#include <fcntl.h>
#include <sys/acl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <memory>

#include "installer/services/files.h"
#include "installer/services/machine.h"
#include "installer/services/newfile.h"
#include "installer/services/paths.h"
#include "platform/paths/paths.h"

namespace installer {
namespace {

constexpr mode_t OwnersFolder = 0755;
constexpr std::size_t CopyRound = 0x80000;
constexpr long MostBackups = 1'000'000;

class Descriptor {
  public:
    explicit Descriptor(int number) : number_(number) {}
    ~Descriptor() {
        if (number_ >= 0) close(number_);
    }
    Descriptor(const Descriptor&) = delete;
    operator int() const { return number_; }

  private:
    int number_;
};

// The file itself, not what a link names. Nothing when there is none.
std::optional<struct stat> linkStatus(const std::string& path) {
    struct stat status;
    return lstat(path.c_str(), &status) ? std::nullopt : std::optional(status);
}

}  // namespace

Result<void> Files::makeFolder(const std::string& path) const {
    const std::string headline = text("IDS_ERR_MAKEDIRECTORY_FAIL", {path});
    if (path.empty()) return platform::fail(emptyPath("IDS_ERR_MAKEPATH", headline));
    const Result<std::string> full = fullPath(path);
    if (!full) return platform::fail(failed(full.error(), "IDS_ERR_MAKEDIRECTORY_FAIL", {path}));
    if (folderExists(*full)) return {};
    const std::string folder = paths::ensureSlash(*full);
    for (std::size_t end = folder.find('/', 1); end != folder.npos; end = folder.find('/', end + 1)) {
        const std::string step = folder.substr(0, end);
        if (!mkdir(step.c_str(), OwnersFolder)) continue;
        // A folder that is there may also answer that it can't be written.
        const int reason = errno;
        struct stat found;
        if (!stat(step.c_str(), &found) && S_ISDIR(found.st_mode)) continue;
        errno = reason;
        return platform::fail(failed(systemError("IDS_ERR_CREATE_DIR", {step}), "IDS_ERR_MAKEDIRECTORY_FAIL", {path}));
    }
    log(Entry::Message, text("IDS_MSG_MAKEDIRECTORY", {path}));
    return {};
}

Result<std::string> Files::createTemporaryFolder(const std::string& folder, const std::string& prefix) const {
    std::string path = paths::ensureSlash(folder.empty() ? platform::temporaryFolder() : paths::withSlashes(folder)) +
                       prefix + "XXXXXX";
    if (!mkdtemp(path.data()))
        return platform::fail(failed(systemError("IDS_ERR_TEMPNAM_FAIL", {}), "IDS_ERR_CREATETEMPDIR_FAIL", {}));
    log(Entry::Message, text("IDS_MSG_CREATETEMPDIR_SUCCESS", {path}));
    return path;
}

Result<std::string> Files::temporaryFileName(const std::string& folder, const std::string& suffix) const {
    std::string path = paths::ensureSlash(folder.empty() ? platform::temporaryFolder() : paths::withSlashes(folder)) +
                       "XXXXXX" + suffix;
    const Descriptor file(mkstemps(path.data(), static_cast<int>(suffix.size())));
    if (file < 0)
        return platform::fail(failed(systemError("IDS_ERR_TEMPNAM_FAIL", {}), "IDS_ERR_GETTEMPFILENAME_FAIL", {}));
    return std::string(paths::fileName(path));
}

// Adds what the source holds to the new file. Each failure is logged with its reason.
Result<void> Files::copyBytes(const std::string& source, const std::string& target, int to) const {
    const Descriptor from(open(source.c_str(), O_RDONLY | O_CLOEXEC));
    struct stat status;
    if (from < 0 || fstat(from, &status)) return platform::fail(systemError("IDS_ERR_OPEN_FAIL", {source}));
    const auto buffer = std::make_unique_for_overwrite<char[]>(CopyRound);
    std::int64_t total = 0;
    while (true) {
        const ssize_t count = ::read(from, buffer.get(), CopyRound);
        if (count < 0 && errno == EINTR) continue;
        if (count < 0) return platform::fail(systemError("IDS_ERR_READ_FAIL", {source}));
        if (count == 0) break;
        for (ssize_t done = 0; done < count;) {
            const ssize_t written = ::write(to, buffer.get() + done, count - done);
            if (written < 0 && errno != EINTR) return platform::fail(systemError("IDS_ERR_WRITE_FAIL", {target}));
            done += std::max<ssize_t>(written, 0);
        }
        total += count;
    }
    errno = EIO;
    if (total < status.st_size) return platform::fail(systemError("IDS_ERR_READ_FAIL", {source}));
    return {};
}

Result<void> Files::writeCopy(const std::string& source, const std::string& target, bool append) const {
    const std::optional<struct stat> old = linkStatus(target);
    struct stat original;
    if (stat(source.c_str(), &original)) return platform::fail(systemError("IDS_ERR_OPEN_FAIL", {source}));
    if (old && old->st_dev == original.st_dev && old->st_ino == original.st_ino)
        return platform::fail(refused(EINVAL, text("IDS_ERR_COPYFILE_SAME", {source, target})));
    if (!old) TRY(makeFolder(std::string(paths::folder(target))));
    Result<NewFile> file = NewFile::create(target, original.st_mode);
    if (!file) {
        errno = file.error().number;
        return platform::fail(systemError("IDS_ERR_OPEN_FAIL", {target}));
    }
    const bool replaces = old && S_ISREG(old->st_mode);
    if (append && replaces) TRY(copyBytes(target, target, file->descriptor()));
    TRY(copyBytes(source, target, file->descriptor()));
    if (replaces) file->takeOwner(*old);
    const timespec times[] = {original.st_atim, original.st_mtim};
    if (futimens(file->descriptor(), times)) log(Entry::Warning, text("IDS_WARN_CHG_TIMESTAMP", {target, source}));
    if (const Result<void> done = file->replace(); !done) {
        errno = done.error().number;
        return platform::fail(systemError("IDS_ERR_CLOSE_FAIL", {target}));
    }
    return {};
}

Result<void> Files::copy(const std::string& source, const std::string& target, bool append) const {
    const std::string headline = text("IDS_ERR_COPYFILE_FAIL", {source, target});
    if (source.empty() || target.empty()) return platform::fail(emptyPath("IDS_ERR_COPYFILE", headline));
    if (!fileExists(source)) return platform::fail(refused(ENOENT, text("IDS_ERR_COPYFILE_DNE", {source}) + headline));
    const Result<std::string> from = fullPath(source), to = fullPath(target);
    const Result<void> done = !from ? platform::fail(from.error())
                              : !to ? platform::fail(to.error())
                                    : writeCopy(*from, *to, append);
    if (!done) return platform::fail(failed(done.error(), "IDS_ERR_COPYFILE_FAIL", {source, target}));
    log(Entry::Message, text("IDS_MSG_COPY_SUCCESS", {source, target}));
    return {};
}

Result<std::string> Files::backUp(const std::string& source, const std::string& wanted) const {
    TRY(existing(source, {"IDS_ERR_BACKUPFILE", nullptr, "IDS_ERR_BACKUPFILE_FAIL"}));
    std::string target = paths::withSlashes(wanted);
    for (long number = 1; target.empty() || linkStatus(target); ++number) {
        target = paths::stripSlash(paths::withSlashes(source)) + std::to_string(number);
        if (number > MostBackups) return platform::fail(refused(EEXIST, text("IDS_ERR_BACKUPFILE_FAIL", {source})));
    }
    if (const Result<void> copied = copy(source, target); !copied)
        return platform::fail(failed(copied.error(), "IDS_ERR_BACKUPFILE_FAIL", {source}));
    log(Entry::Message, text("IDS_MSG_BACKUPFILE_SUCCESS", {source, target}));
    return target;
}

Result<void> Files::rename(const std::string& from, const std::string& to, bool isFolder) const {
    if (from.empty() || to.empty()) return platform::fail(emptyPath("IDS_ERR_RENAMEENTRY"));
    const std::string source = paths::stripSlash(TRY(fullPath(from))), target = paths::stripSlash(TRY(fullPath(to)));
    if (source == target) return {};
    const std::optional<struct stat> found = linkStatus(source);
    if (!found || S_ISDIR(found->st_mode) != isFolder)
        return platform::fail(refused(ENOENT, text("IDS_ERR_FILE_DNE", {source})));
    if (!renameat2(AT_FDCWD, source.c_str(), AT_FDCWD, target.c_str(), RENAME_NOREPLACE)) return {};
    if (errno == EEXIST) return platform::fail(refused(EEXIST, text("IDS_ERR_FILE_EXISTS", {to})));
    // Some file systems can't promise that nothing is replaced.
    if (errno == EINVAL && !linkStatus(target) && !::rename(source.c_str(), target.c_str())) return {};
    return platform::fail(systemError("IDS_ERR_RENAME_FAIL", {source}));
}

Result<void> Files::renameFile(const std::string& from, const std::string& to) const {
    if (const Result<void> done = rename(from, to, false); !done)
        return platform::fail(failed(done.error(), "IDS_ERR_RENAMEFILE_FAIL", {from, to}));
    log(Entry::Message, text("IDS_MSG_RENAMEFILE_SUCCESS", {from, to}));
    return {};
}

Result<void> Files::renameFolder(const std::string& from, const std::string& to) const {
    if (const Result<void> done = rename(from, to, true); !done)
        return platform::fail(failed(done.error(), "IDS_ERR_RENAMEDIR_FAIL", {from, to}));
    log(Entry::Message, text("IDS_MSG_RENAMEDIR_SUCCESS", {from, to}));
    return {};
}

Result<void> Files::remove(const std::string& path, Doomed kind) const {
    if (path.empty()) return platform::fail(emptyPath("IDS_ERR_DELETEENTRY"));
    const std::string full = paths::stripSlash(TRY(fullPath(path)));
    const std::optional<struct stat> found = linkStatus(full);
    if (kind == Doomed::Link && (!found || !S_ISLNK(found->st_mode)))
        return platform::fail(refused(ENOENT, text("IDS_ERR_DEL_LINK_DNE", {path})));
    if (!found)
        return platform::fail(refused(ENOENT, text("IDS_ERR_FILE_DNE", {path}) + text("IDS_ERR_CHANGEMODE") +
                                                  text("IDS_ERR_CHANGEMODE_FAIL", {path})));
    const bool isFolder = S_ISDIR(found->st_mode);
    if (kind == Doomed::Folder && !isFolder)
        return platform::fail(refused(ENOTDIR, text("IDS_ERR_DEL_DIR_IS_FILE", {path})));
    if (kind == Doomed::File && isFolder)
        return platform::fail(refused(EISDIR, text("IDS_ERR_DEL_FILE_IS_DIR", {path})));
    if (isFolder ? rmdir(full.c_str()) : unlink(full.c_str()))
        return platform::fail(systemError(isFolder ? "IDS_ERR_RMDIR_FAIL" : "IDS_ERR_REMOVE_FAIL", {path}));
    if (!isFolder) {
        const Descriptor folder(open(std::string(paths::folder(full)).c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
        NewFile::removeLeftover(folder, std::string(paths::fileName(full)));
    }
    return {};
}

Result<void> Files::deleteFile(const std::string& path) const {
    if (const Result<void> done = remove(path, Doomed::File); !done)
        return platform::fail(failed(done.error(), "IDS_ERR_DELETEFILE_FAIL", {path}));
    log(Entry::Message, text("IDS_MSG_DELETEFILE_SUCCESS", {path}));
    return {};
}

Result<void> Files::deleteFileIfEmpty(const std::string& path) const {
    if (TRY(fileSize(path)) != 0) return platform::fail(Failure{ENOTEMPTY, path});
    return deleteFile(path);
}

Result<void> Files::deleteSymlink(const std::string& path) const {
    if (const Result<void> done = remove(path, Doomed::Link); !done)
        return platform::fail(failed(done.error(), "IDS_ERR_DELETESYMLINK_FAIL", {path}));
    log(Entry::Message, text("IDS_MSG_DELETESYMLINK_SUCCESS", {path}));
    return {};
}

Result<void> Files::emptyFolder(const std::string& path, bool withFiles, bool withFolders) const {
    if (isFileSymlink(path)) return {};  // it fails as no folder
    if ((withFiles || withFolders) && !isWriteable(path)) TRY(changeMode(path, OwnersFolder));
    if (withFolders)
        for (const std::string& folder : TRY(folderList(path))) TRY(deleteFolder(folder, withFiles, withFolders));
    if (withFiles)
        for (const std::string& file : TRY(fileList(path))) TRY(deleteFile(file));
    return {};
}

Result<void> Files::deleteFolder(const std::string& path, bool withFiles, bool withFolders) const {
    const std::string headline = text("IDS_ERR_DELETEDIR_FAIL", {path});
    if (path.empty()) return platform::fail(emptyPath("IDS_ERR_DELETEDIRECTORY", headline));
    const Result<void> emptied = folderExists(path) ? emptyFolder(path, withFiles, withFolders) : Result<void>();
    if (const Result<void> done = emptied ? remove(path, Doomed::Folder) : emptied; !done)
        return platform::fail(failed(done.error(), "IDS_ERR_DELETEDIR_FAIL", {path}));
    log(Entry::Message, text("IDS_MSG_DELETEDIR_SUCCESS", {path}));
    return {};
}

Result<void> Files::write(const std::string& path, std::string_view content) const {
    const std::string full = TRY(fullPath(path));
    const std::optional<struct stat> old = linkStatus(full);
    Result<NewFile> file = NewFile::create(full, 0666);
    Result<void> done = file ? file->write(content) : platform::fail(file.error());
    if (done && old && S_ISREG(old->st_mode)) file->takeOwner(*old);
    if (done) done = file->replace();
    if (done) return {};
    errno = done.error().number;
    return platform::fail(systemError("IDS_ERR_WRITE_FAIL", {path}));
}

Result<void> Files::flush(const std::string& folder) const {
    const Descriptor descriptor(open(paths::withSlashes(folder).c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    if (descriptor < 0 || syncfs(descriptor)) return platform::fail(systemError("IDS_ERR_WRITE_FAIL", {folder}));
    return {};
}

Result<void> Files::grantFullControl(const std::string& path, bool isFolder) const {
    const char* const failure = isFolder ? "IDS_ERR_GRANTDIRFULLCONTROL_FAIL" : "IDS_ERR_GRANTFILEFULLCONTROL_FAIL";
    if (isFolder && !folderExists(path)) TRY(makeFolder(path));
    if (!isFolder && !fileExists(path)) return {};
    const std::string full = TRY(fullPath(path));
    const Descriptor entry(open(full.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
    bool isGranted = entry >= 0;
    if (isGranted && isFolder) {
        // What is made in the folder later gets these rights, whatever its maker's mask is.
        const std::unique_ptr<std::remove_pointer_t<acl_t>, int (*)(void*)> all(acl_from_text("u::rwx,g::rwx,o::rwx"),
                                                                                acl_free);
        const std::string opened = "/proc/self/fd/" + std::to_string(entry);
        isGranted = all && !acl_set_file(opened.c_str(), ACL_TYPE_DEFAULT, all.get());
    }
    isGranted = isGranted && !fchmod(entry, isFolder ? 01777 : 0666);
    if (!isGranted) return platform::fail(failed({errno, full}, failure, {path}));
    log(Entry::Message, text(isFolder ? "IDS_MSG_GRANTDIRFULLCONTROL" : "IDS_MSG_GRANTFILEFULLCONTROL", {path}));
    return {};
}

}  // namespace installer
