// Files and folders of the machine. Each function logs what it did, or why it couldn't.
//
//     TRY(machine.files.copy("/media/bin/quellmark", "/opt/mirvane/bin/quellmark"));
//
// What replaces a file is written beside it and renamed, so a killed run leaves the old file or the new one, and
// running programs go on. What such a run has left in a folder goes when the next one writes there. Links are never
// followed where something is listed, changed or deleted: the link goes, what it names stays.
//
// Both "/" and "\" separate when read, "/" is written. Every function can be called from any thread.
#pragma once

#include <cstdint>
#include <ctime>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include <sys/types.h>

#include "installer/services/format.h"
#include "installer/services/log.h"
#include "platform/result.h"

namespace installer {

struct Machine;
using platform::Failure;
using platform::Result;

enum Access { MayExecute = 1, MayWrite = 2, MayRead = 4 };
enum class MountKind { Fixed, Removable, Disc, Network, Other };

struct FileStatus {
    mode_t mode = 0;  // with the bits that tell its type
    std::uint64_t size = 0;
    std::time_t accessed = 0, modified = 0;
    bool isFile() const;
    bool isFolder() const;
};

struct Listing {
    bool fullPaths = true;  // else relative to the folder; always full when the folder is
    bool recursive = false;
    bool sorted = false;
};

class Files {
  public:
    explicit Files(Machine& machine) : machine_(machine) {}
    Files(const Files&) = delete;

    // Paths. An empty one stays empty.
    std::string ensureTrailingSlash(const std::string& path) const;
    std::string stripTrailingSlash(const std::string& path) const;  // "/" keeps it
    std::string fileNamePart(const std::string& path) const;
    std::string pathPart(const std::string& path) const;  // ends in "/"; a bare name stays as it is
    bool isPathAbsolute(const std::string& path) const;
    bool isPathRoot(const std::string& path) const;
    bool isPathNormal(const std::string& path) const;  // false: fullPath would shorten it
    // Without "." and "..", from `base` or the current folder on. Paths with drives or servers are refused.
    Result<std::string> fullPath(const std::string& path, const std::string& base = {}) const;
    Result<std::string> currentFolder() const;  // ends in "/"
    Result<void> setCurrentFolder(const std::string& path) const;

    // Mounts take the place of drives.
    std::string mountPoint(const std::string& path) const;  // of the nearest folder that exists
    std::vector<std::string> mountPoints() const;           // real file systems, one path for each device
    bool isMountPoint(const std::string& path) const;
    std::string volumeName(const std::string& path) const;
    MountKind mountKind(const std::string& path) const;
    bool isNetwork(const std::string& path) const { return mountKind(path) == MountKind::Network; }
    std::optional<std::uint64_t> freeSpace(const std::string& path) const;  // for this user

    // What there is. A missing file is an answer of the first three, and a failure of the others.
    bool fileExists(const std::string& path) const;
    bool folderExists(const std::string& path) const;
    bool isFileSymlink(const std::string& path) const;
    Result<FileStatus> status(const std::string& path) const;
    Result<std::time_t> fileModTime(const std::string& path) const;
    Result<std::time_t> fileAccessTime(const std::string& path) const;
    Result<std::uint64_t> fileSize(const std::string& path) const;
    Result<mode_t> mode(const std::string& path) const;
    Result<int> compareTimestamps(const std::string& a, const std::string& b) const;  // 1: a is newer
    // By the versions in programs and libraries: 1 when a's is higher, or b is missing.
    Result<int> compareVersion(const std::string& a, const std::string& b) const;
    std::optional<std::string> fileVersion(const std::string& path) const;  // "7.5.2008.1"
    bool mayAccess(const std::string& path, int access) const;
    bool isExecutable(const std::string& path) const;
    bool isWriteable(const std::string& path) const;
    bool isReadOnly(const std::string& path) const;

    Result<void> changeMode(const std::string& path, mode_t mode) const;
    Result<void> changeTimestamp(const std::string& path, std::time_t accessed, std::time_t modified) const;

    Result<void> makeFolder(const std::string& path) const;  // with all above it
    Result<std::string> createTemporaryFolder(const std::string& folder, const std::string& prefix) const;
    Result<std::string> temporaryFileName(const std::string& folder, const std::string& suffix) const;

    // Keeps mode and times. `append`: adds the source to what the target holds.
    Result<void> copy(const std::string& source, const std::string& target, bool append = false) const;
    // Copies to the wanted path, or when that is taken to the source's with a number behind it.
    Result<std::string> backUp(const std::string& source, const std::string& wanted = {}) const;
    Result<void> renameFile(const std::string& from, const std::string& to) const;
    Result<void> renameFolder(const std::string& from, const std::string& to) const;
    Result<void> deleteFile(const std::string& path) const;
    Result<void> deleteFileIfEmpty(const std::string& path) const;
    Result<void> deleteSymlink(const std::string& path) const;
    Result<void> deleteFolder(const std::string& path, bool withFiles = false, bool withFolders = false) const;
    // Writes a whole file at once, with the mode of the one that it replaces.
    Result<void> write(const std::string& path, std::string_view content) const;
    // Afterwards a power cut takes back nothing that was written in the folder's file system.
    Result<void> flush(const std::string& folder) const;

    // Folders end in "/", and stand behind what they hold.
    Result<std::vector<std::string>> fileList(const std::string& folder, const Listing& how = {}) const;
    Result<std::vector<std::string>> folderList(const std::string& folder, const Listing& how = {}) const;
    Result<std::vector<std::string>> folderListing(const std::string& folder, const Listing& how = {}) const;

    // Everybody may change the folder, which is made if need be, and what is made in it; or the file, if there is one.
    Result<void> grantFullControl(const std::string& path, bool isFolder) const;

  private:
    std::string text(const char* key, Values values = {}) const;
    void log(Entry entry, std::string_view text, Detail detail = Detail::No) const;
    // Log an entry of this kind; the failure has its text.
    Failure refused(int number, const std::string& text, Detail detail = Detail::No) const;
    Failure systemError(const char* key, Values paths, Detail detail = Detail::No) const;  // with the reason in errno
    Failure emptyPath(const char* doing, const std::string& headline = {}, Detail detail = Detail::No) const;
    // Logs that the whole failed, whatever the reason was, and passes the failure on.
    Failure failed(Failure reason, const char* key, Values values, Detail detail = Detail::No) const;

    bool exists(const std::string& path, mode_t type, const char* headline, Detail detail) const;
    // What is logged when a question about a file that must exist has no answer. Both last keys may be null.
    struct Question {
        const char* doing;     // behind the reason why the file can't be asked
        const char* failure;   // with the path and the system's reason
        const char* headline;  // with the path
        Detail detail = Detail::No;
    };
    Result<FileStatus> existing(const std::string& path, const Question& question) const;
    Failure unanswered(const std::string& path, const Question& question) const;
    std::optional<bool> allows(const std::string& path, int access) const;
    Result<void> copyBytes(const std::string& source, const std::string& target, int to) const;
    Result<void> writeCopy(const std::string& source, const std::string& target, bool append) const;
    Result<void> rename(const std::string& from, const std::string& to, bool isFolder) const;
    enum class Doomed { File, Folder, Link };
    Result<void> remove(const std::string& path, Doomed kind) const;
    Result<void> emptyFolder(const std::string& path, bool withFiles, bool withFolders) const;
    struct Walk;
    Result<std::vector<std::string>> listing(const std::string& folder, const Listing& how, int kinds) const;
    Result<void> walk(const std::string& folder, Walk& walk) const;

    Machine& machine_;
};

}  // namespace installer
