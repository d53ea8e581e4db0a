// What there is on the disk.
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>
#include <utime.h>

#include <cerrno>

#include "installer/services/elfversion.h"
#include "installer/services/files.h"
#include "installer/services/machine.h"
#include "installer/services/paths.h"

namespace installer {

bool FileStatus::isFile() const {
    return S_ISREG(mode);
}
bool FileStatus::isFolder() const {
    return S_ISDIR(mode);
}

namespace {

FileStatus statusOf(const struct stat& found) {
    return {found.st_mode, static_cast<std::uint64_t>(found.st_size), found.st_atime, found.st_mtime};
}

// False with errno: it can't be asked.
bool look(const std::string& path, FileStatus& status) {
    struct stat found;
    // The callers read errno after false, so a path that can't be made full has to leave a number
    // there too: EINVAL.
    const platform::Result<std::string> full = paths::full(path);
    if (!full) errno = EINVAL;
    // stat follows symbolic links: a link reports its target, and a dangling one fails with
    // ENOENT. On failure status stays untouched, which existing() builds on.
    if (!full || stat(full->c_str(), &found)) return false;
    status = statusOf(found);
    return true;
}

}  // namespace

Result<FileStatus> Files::status(const std::string& path) const {
    FileStatus status;
    if (path.empty()) return platform::fail(emptyPath("IDS_ERR_GETSTAT"));
    if (!look(path, status)) return platform::fail(systemError("IDS_ERR_STAT_FAIL", {path}));
    return status;
}

// Answers false in three different cases: something of another type is there, nothing is there, or
// the question failed. Only the last, an empty path included, reaches the log with the headline.
bool Files::exists(const std::string& path, mode_t type, const char* headline, Detail detail) const {
    FileStatus status;
    if (path.empty()) {
        emptyPath("IDS_ERR_DOESFILEEXIST", {}, Detail::Yes);
    } else {
        if (look(path, status)) return (status.mode & S_IFMT) == type;
        // ENOTDIR means that a part before the last one is no folder, so nothing can stand at this
        // path either.
        if (errno == ENOENT || errno == ENOTDIR) return false;
        systemError("IDS_ERR_STAT_FAIL", {path});
    }
    log(Entry::Error, text(headline, {path}), detail);
    return false;
}

bool Files::fileExists(const std::string& path) const {
    return exists(path, S_IFREG, "IDS_ERR_FILEEXISTS_FAIL", Detail::Yes);
}

bool Files::folderExists(const std::string& path) const {
    return exists(path, S_IFDIR, "IDS_ERR_DIREXISTS_FAIL", Detail::No);
}

// lstat looks at the link itself, so dangling links and links to folders count too. A slash at the
// end would make the system follow the link, so it is taken off first.
bool Files::isFileSymlink(const std::string& path) const {
    struct stat found;
    if (!path.empty())
        return !lstat(paths::stripSlash(paths::withSlashes(path)).c_str(), &found) && S_ISLNK(found.st_mode);
    emptyPath("IDS_ERR_ISFILESYMLINK", text("IDS_ERR_ISFILESYMLINK_FAIL", {path}));
    return false;
}

// Turns an empty path into EINVAL, and anything but a file or folder into a failure whose text
// joins the reason, what was being done and, if there is one, the headline. question.failure isn't
// used here; unanswered() takes it when the later system call fails.
Result<FileStatus> Files::existing(const std::string& path, const Question& question) const {
    FileStatus status;
    const std::string behind = text(question.doing) + (question.headline ? text(question.headline, {path}) : "");
    if (path.empty()) return platform::fail(refused(EINVAL, text("IDS_ERR_STRING_EMPTY") + behind, question.detail));
    if (look(path, status) && (status.isFile() || status.isFolder())) return status;
    // A mode other than 0 shows that look() succeeded and found, say, a device. errno is stale
    // then, so ENOENT is taken. This needs the mode of a new FileStatus to be 0, and no other call
    // between look() and this line.
    const int reason = status.mode ? ENOENT : errno;  // a device is no file
    const bool isMissing = reason == ENOENT || reason == ENOTDIR;
    return platform::fail(refused(
        reason, text(isMissing ? "IDS_ERR_FILE_DNE" : "IDS_ERR_PRECHECKEXIST", {path}) + behind, question.detail));
}

// Belongs straight behind the failed system call, since it is handed no error number. With a
// headline the first failure is wrapped in a second one.
Failure Files::unanswered(const std::string& path, const Question& question) const {
    const Failure reason = systemError(question.failure, {path}, question.detail);
    return question.headline ? failed(reason, question.headline, {path}, question.detail) : reason;
}

Result<std::time_t> Files::fileModTime(const std::string& path) const {
    const auto status = existing(path, {"IDS_ERR_GETTIMESTAMP", "IDS_ERR_GETTIMESTAMP_FAIL", nullptr});
    if (!status) return platform::fail(failed(status.error(), "IDS_ERR_GETFILEMODTIME_FAIL", {path}));
    return status->modified;
}

Result<std::time_t> Files::fileAccessTime(const std::string& path) const {
    const auto status = existing(path, {"IDS_ERR_GETTIMESTAMP", "IDS_ERR_GETTIMESTAMP_FAIL", nullptr});
    if (!status) return platform::fail(failed(status.error(), "IDS_ERR_GETFILEACCESSTIME_FAIL", {path}));
    return status->accessed;
}

Result<std::uint64_t> Files::fileSize(const std::string& path) const {
    return TRY(existing(path, {"IDS_ERR_GETFILESIZE", "IDS_ERR_FILE_RETRIEVE_SIZE", "IDS_ERR_GETFILESIZE_FAIL"})).size;
}

// The type bits stay in the result, 0100644 for a plain file. changeMode() masks them off, so a
// mode read here can be handed to it.
Result<mode_t> Files::mode(const std::string& path) const {
    return TRY(existing(path, {"IDS_ERR_GETMODE", "IDS_ERR_GETMODE_FAIL", nullptr})).mode;
}

Result<int> Files::compareTimestamps(const std::string& a, const std::string& b) const {
    const Result<std::time_t> timeOfA = fileModTime(a), timeOfB = fileModTime(b);
    // Gives 1, 0 or -1: with a at 200 and b at 100 it is 1 - 0 = 1. When both fail, the failure of
    // a is passed on.
    if (timeOfA && timeOfB) return (*timeOfA > *timeOfB) - (*timeOfA < *timeOfB);
    return platform::fail(failed((timeOfA ? timeOfB : timeOfA).error(), "IDS_ERR_COMPARETIMESTAMPS_FAIL", {a, b}));
}

Result<void> Files::changeMode(const std::string& path, mode_t mode) const {
    const Question question{"IDS_ERR_CHANGEMODE", "IDS_ERR_CHMOD_FAIL", "IDS_ERR_CHANGEMODE_FAIL"};
    TRY(existing(path, question));
    if (chmod(TRY(paths::full(path)).c_str(), mode & ALLPERMS)) return platform::fail(unanswered(path, question));
    log(Entry::Message, text("IDS_MSG_CHANGEMODE_SUCCESS", {path}), Detail::Yes);
    return {};
}

// Both times are set at once and in whole seconds. To keep one of them, read it first with
// fileAccessTime() or fileModTime() and pass it back.
Result<void> Files::changeTimestamp(const std::string& path, std::time_t accessed, std::time_t modified) const {
    const Question question{"IDS_ERR_CHANGETIMESTAMP", "IDS_ERR_UTIME_FAIL", "IDS_ERR_CHANGETIMESTAMP_FAIL",
                            Detail::Yes};
    TRY(existing(path, question));
    const utimbuf times{accessed, modified};
    if (utime(TRY(paths::full(path)).c_str(), &times)) return platform::fail(unanswered(path, question));
    log(Entry::Message, text("IDS_MSG_CHANGETIMESTAMP_SUCCESS", {path}), Detail::Yes);
    return {};
}

// Nothing: it can't be asked, which was logged.
std::optional<bool> Files::allows(const std::string& path, int access) const {
    const Question question{"IDS_ERR_CUAP", "IDS_ERR_ACCESS_FAIL", "IDS_ERR_CUAP_FAIL"};
    if (!existing(path, question)) return {};
    const int how = (access & MayExecute ? X_OK : 0) | (access & MayWrite ? W_OK : 0) | (access & MayRead ? R_OK : 0);
    // AT_EACCESS asks for the effective user and group, with which files are really opened; plain
    // access() would ask for the real ones. The full path is used unchecked because existing() has
    // just needed it.
    if (!faccessat(AT_FDCWD, paths::full(path)->c_str(), how, AT_EACCESS)) return true;
    if (errno == EACCES || errno == EROFS) return false;
    unanswered(path, question);
    return {};
}

bool Files::mayAccess(const std::string& path, int access) const {
    return allows(path, access).value_or(false);
}

// A folder that may be searched counts as executable too, since allows() lets folders through.
bool Files::isExecutable(const std::string& path) const {
    const std::optional<bool> may = allows(path, MayExecute);
    if (!may) log(Entry::Error, text("IDS_ERR_ISEXE_FAIL", {path}));
    return may.value_or(false);
}

bool Files::isWriteable(const std::string& path) const {
    const std::optional<bool> may = allows(path, MayWrite);
    if (!may) log(Entry::Error, text("IDS_ERR_ISWRITEABLE_FAIL", {path}));
    return may.value_or(false);
}

bool Files::isReadOnly(const std::string& path) const {
    const std::optional<bool> mayWrite = allows(path, MayWrite);
    // Reading is asked about only after a clear no to writing. Otherwise mayRead takes over
    // mayWrite's answer: a yes ends in false without a log entry, and no answer gets logged. An
    // empty optional equals neither true nor false.
    const std::optional<bool> mayRead = mayWrite == false ? allows(path, MayRead) : mayWrite;
    if (!mayRead) log(Entry::Error, text("IDS_ERR_ISREADONLY_FAIL", {path}));
    return mayWrite == false && mayRead == true;
}

std::optional<std::string> Files::fileVersion(const std::string& path) const {
    const std::optional<ElfVersion> version = elfVersion(paths::withSlashes(path));
    if (!version) return {};
    std::string text;
    for (const std::uint16_t number : *version) text += (text.empty() ? "" : ".") + std::to_string(number);
    return text;
}

// A missing b makes a the newer one, while a missing a is a failure. A folder counts as missing,
// as fileExists() wants a regular file.
Result<int> Files::compareVersion(const std::string& a, const std::string& b) const {
    const std::string failureOfA = text("IDS_ERR_COMPAREVERSION_FAIL", {a});
    const std::string failureOfB = text("IDS_ERR_COMPAREVERSION_FAIL", {b});
    if (a.empty() || b.empty())
        return platform::fail(refused(EINVAL, text("IDS_ERR_STRING_EMPTY") + (a.empty() ? failureOfA : failureOfB)));
    if (!fileExists(a)) return platform::fail(refused(ENOENT, text("IDS_ERR_COMPAREVERSION_DNE", {a}) + failureOfA));
    if (!fileExists(b)) return 1;
    const std::optional<ElfVersion> ofA = elfVersion(paths::withSlashes(a)), ofB = elfVersion(paths::withSlashes(b));
    if (ofA && ofB) return (*ofA > *ofB) - (*ofA < *ofB);
    // When neither has a version, a is the one named.
    const std::string missing = text("IDS_ERR_GETFILEVERSION_INFO_SIZE", {ofA ? b : a});
    log(Entry::Warning, missing);
    return platform::fail(Failure{ENODATA, missing});
}

}  // namespace installer
