#include "installer/services/newfile.h"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <utility>

#include "installer/services/paths.h"
#include "platform/paths/paths.h"

namespace installer {
namespace {

constexpr int MostWriters = 10;  // of one file at a time

// The same for each run, and short whatever the file is called.
std::string temporaryName(std::string_view name, int writer) {
    std::uint64_t hash = 0xcbf29ce484222325;
    for (const unsigned char byte : name) hash = (hash ^ byte) * 0x100000001b3;
    char text[48];
    std::snprintf(text, sizeof text, ".suitesetup-%016llx-%d", static_cast<unsigned long long>(hash), writer);
    return text;
}

// A writer holds a lock as long as it lives.
bool removeAbandoned(int folder, const std::string& name) {
    const int descriptor = openat(folder, name.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC);
    const bool isInUse = descriptor >= 0 && flock(descriptor, LOCK_EX | LOCK_NB) && errno == EWOULDBLOCK;
    const bool isRemoved = !isInUse && !unlinkat(folder, name.c_str(), 0);
    if (descriptor >= 0) close(descriptor);
    return isRemoved;
}

// Whether it's still there: another writer may have taken it for abandoned before it was locked.
bool lock(int descriptor) {
    struct stat status;
    if (flock(descriptor, LOCK_EX | LOCK_NB) && errno == EWOULDBLOCK) return false;
    return !fstat(descriptor, &status) && status.st_nlink > 0;
}

}  // namespace

Result<NewFile> NewFile::create(int folder, const std::string& name, mode_t mode) {
    NewFile file(folder, name);
    for (int writer = 0; writer < MostWriters;) {
        file.temporary_ = temporaryName(name, writer);
        file.descriptor_ =
            openat(folder, file.temporary_.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, mode & ACCESSPERMS);
        if (file.descriptor_ >= 0) {
            if (lock(file.descriptor_)) return file;
            close(std::exchange(file.descriptor_, -1));
        } else if (errno != EEXIST) {
            break;
        } else if (!removeAbandoned(folder, file.temporary_)) {
            ++writer;
        }
    }
    return platform::fail(platform::systemFailure("write", name));
}

Result<NewFile> NewFile::create(const std::string& path, mode_t mode) {
    const std::string full = TRY(paths::full(path));
    const int folder = open(std::string(paths::folder(full)).c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC);
    if (folder < 0) return platform::fail(platform::systemFailure("write", path));
    Result<NewFile> file = create(folder, std::string(paths::fileName(full)), mode);
    if (file)
        file->ownsFolder_ = true;
    else
        close(folder);
    return file;
}

NewFile::NewFile(NewFile&& other) noexcept : NewFile(-1, {}) {
    *this = std::move(other);
}

NewFile& NewFile::operator=(NewFile&& other) noexcept {
    std::swap(folder_, other.folder_);
    std::swap(ownsFolder_, other.ownsFolder_);
    std::swap(name_, other.name_);
    std::swap(temporary_, other.temporary_);
    std::swap(descriptor_, other.descriptor_);
    return *this;
}

NewFile::~NewFile() {
    if (descriptor_ >= 0) {
        unlinkat(folder_, temporary_.c_str(), 0);
        close(descriptor_);
    }
    if (ownsFolder_) close(folder_);
}

Result<void> NewFile::write(std::string_view bytes) {
    while (!bytes.empty()) {
        const ssize_t written = ::write(descriptor_, bytes.data(), bytes.size());
        if (written < 0 && errno == EINTR) continue;
        if (written <= 0) return platform::fail(platform::systemFailure("write", name_));
        bytes.remove_prefix(written);
    }
    return {};
}

void NewFile::takeOwner(const struct stat& old) {
    struct stat own;
    if (!fstat(descriptor_, &own) && (own.st_uid != old.st_uid || own.st_gid != old.st_gid))
        (void)!fchown(descriptor_, old.st_uid, old.st_gid);
    fchmod(descriptor_, old.st_mode & ACCESSPERMS);
}

Result<void> NewFile::replace() {
    struct stat old;
    if (!fstatat(folder_, name_.c_str(), &old, AT_SYMLINK_NOFOLLOW) && !S_ISREG(old.st_mode) && !S_ISLNK(old.st_mode)) {
        errno = S_ISDIR(old.st_mode) ? EISDIR : EEXIST;
        return platform::fail(platform::systemFailure("replace", name_));
    }
    // Some file systems tell only here that a write has failed.
    const int copy = dup(descriptor_);
    if (copy < 0 || close(copy) || renameat(folder_, temporary_.c_str(), folder_, name_.c_str()))
        return platform::fail(platform::systemFailure("replace", name_));
    close(std::exchange(descriptor_, -1));
    return {};
}

Result<void> NewFile::link(int folder, const std::string& name, const std::string& target) {
    const std::string temporary = temporaryName(name, MostWriters);
    unlinkat(folder, temporary.c_str(), 0);
    if (symlinkat(target.c_str(), folder, temporary.c_str()) ||
        renameat(folder, temporary.c_str(), folder, name.c_str()))
        return platform::fail(platform::systemFailure("make the link", name));
    return {};
}

void NewFile::removeLeftover(int folder, const std::string& name) {
    removeAbandoned(folder, temporaryName(name, 0));
}

}  // namespace installer
