#include "dataserver/cubestore/newcube.h"

#include <fcntl.h>
#include <sqlite3.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstring>

#include "dataserver/cubestore/checkedpages.h"
#include "dataserver/cubestore/storageerror.h"
#include "platform/paths/paths.h"
#include "platform/result.h"
#include "platform/sqlite/sqlite.h"

namespace cubestore {

using platform::Database;
using platform::fail;
using platform::Result;

namespace {

// Never replaces a file, not even one that has come just now.
bool renameToFreeName(const char* from, const char* to) {
    if (::renameat2(AT_FDCWD, from, AT_FDCWD, to, RENAME_NOREPLACE) == 0) return true;
    if (errno != EINVAL && errno != ENOSYS) return false;
    // File systems that don't know such a rename know links.
    return ::link(from, to) == 0 && ::unlink(from) == 0;
}

}  // namespace

std::string unfinishedName(const std::string& path) {
    return path + ".unfinished";
}

bool isTaken(const std::string& path) {
    struct stat status {};
    return ::stat(path.c_str(), &status) == 0 && (status.st_size > 0 || !S_ISREG(status.st_mode));
}

Result<void> takePlace(const std::string& path) {
    if (isTaken(path)) return fail(storageFailure(AlreadyExists, path));
    const std::string from = unfinishedName(path);
    const bool isEmptyFile = ::access(path.c_str(), F_OK) == 0;
    const bool moved =
        isEmptyFile ? std::rename(from.c_str(), path.c_str()) == 0 : renameToFreeName(from.c_str(), path.c_str());
    if (!moved && errno == EEXIST) return fail(storageFailure(AlreadyExists, path));
    if (!moved) return fail(storageFailure(FileFailed, path, std::strerror(errno)));
    // Should a power cut undo it, the cube is found under its old name.
    const std::string folder = platform::splitPath(path).folder;
    (void)platform::flushFolder(folder.empty() ? "." : folder);
    return {};
}

Result<void> endCreation(const std::string& path, Remove remove) {
    const std::string name = unfinishedName(path), journal = name + "-journal";
    if (::access(name.c_str(), F_OK) != 0) {
        ::unlink(journal.c_str());
        return {};
    }
    // Its lock holds until the database is closed, when the file has moved or gone.
    auto database = Database::open(name, platform::OpenMode::Write, checkedPages());
    if (!database) return fail(storageFailure(Unreadable, name));
    sqlite3_busy_timeout(database->handle(), 0);
    const auto locked = database->execute("PRAGMA locking_mode=EXCLUSIVE; BEGIN EXCLUSIVE;");
    if (!locked && (locked.error().number & 0xff) == SQLITE_BUSY) return fail(storageFailure(InUse, path));
    const auto version = database->integer("PRAGMA user_version");
    // One that can't be read just now may be whole. Only one that surely isn't makes room for another.
    const auto isUnknown = [](const auto& read) {
        const auto code = read ? SQLITE_OK : static_cast<int>(read.error().number & 0xff);
        return code != SQLITE_OK && code != SQLITE_NOTADB && code != SQLITE_CORRUPT;
    };
    if (remove != Remove::All && (isUnknown(locked) || isUnknown(version)))
        return fail(storageFailure(Unreadable, name));
    const bool isWhole = locked && version.value_or(0) != 0;
    if (isWhole && remove != Remove::All) {
        TRY(takePlace(path));
    } else {
        if (remove == Remove::Nothing) return {};
        ::unlink(name.c_str());
    }
    // The lock has undone what it held.
    ::unlink(journal.c_str());
    return {};
}

}  // namespace cubestore
