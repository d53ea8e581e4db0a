/*
 * Keeps a file in one program's hands through an flock on an open descriptor. open takes the lock
 * where it can and notes in mayWrite_ whether this program may write; read needs only the
 * descriptor. replace locks the new version before committing it to the path and then swaps it in,
 * so that the object holds the new file afterwards and lets go of the old one.
 */
#include "client/report/lockedfile.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <utility>

#include "platform/paths/paths.h"

namespace report {

namespace {

// Folders of other machines may know no locks; then nobody is kept out.
bool isLockedElsewhere(int descriptor) {
    // This takes the lock as well as testing for it, and the lock lasts as long as the descriptor.
    // Errors other than EWOULDBLOCK count as free.
    return ::flock(descriptor, LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK;
}

bool isSame(const struct stat& a, const struct stat& b) {
    return a.st_dev == b.st_dev && a.st_ino == b.st_ino;
}

// Root may write everything, yet a file that nobody may write is meant to stay.
bool isWritable(const std::string& path, const struct stat& status) {
    return (status.st_mode & 0222) != 0 && ::access(path.c_str(), W_OK) == 0;
}

}  // namespace

LockedFile::LockedFile(LockedFile&& other) noexcept {
    *this = std::move(other);
}

LockedFile& LockedFile::operator=(LockedFile&& other) noexcept {
    // The swap leaves the former descriptor to the other object, whose destructor closes it.
    std::swap(descriptor_, other.descriptor_);
    std::swap(mayWrite_, other.mayWrite_);
    return *this;
}

LockedFile::~LockedFile() {
    if (descriptor_ >= 0) ::close(descriptor_);
}

platform::Result<LockedFile> LockedFile::open(const std::string& path) {
    for (;;) {
        // A new object for each round: continue destroys it, which closes the outdated descriptor
        // and drops its lock.
        LockedFile file;
        struct stat opened {
        }, present{};
        file.descriptor_ = ::open(path.c_str(), O_RDONLY | O_CLOEXEC);
        if (file.descriptor_ < 0 || ::fstat(file.descriptor_, &opened) != 0)
            return platform::fail(platform::systemFailure("open", path));
        if (!S_ISREG(opened.st_mode)) {
            errno = S_ISDIR(opened.st_mode) ? EISDIR : EINVAL;
            return platform::fail(platform::systemFailure("open", path));
        }
        // The lock comes before the comparison. The other way round, a replacement between the two
        // would leave the lock on a file that no longer lies at the path.
        const bool isFree = !isLockedElsewhere(file.descriptor_);
        // Somebody may have put a new version in its place since it was opened.
        if (::stat(path.c_str(), &present) == 0 && !isSame(opened, present)) continue;
        file.mayWrite_ = isFree && isWritable(path, opened);
        return file;
    }
}

platform::Result<std::string> LockedFile::read(std::size_t most) const {
    std::string bytes;
    struct stat status {};
    if (::fstat(descriptor_, &status) != 0) return platform::fail(platform::systemFailure("read", "the file"));
    bytes.resize(std::min(most, static_cast<std::size_t>(status.st_size)));
    std::size_t done = 0;
    while (done < bytes.size()) {
        const ssize_t count = ::pread(descriptor_, &bytes[done], bytes.size() - done, static_cast<off_t>(done));
        if (count < 0 && errno == EINTR) continue;
        if (count < 0) return platform::fail(platform::systemFailure("read", "the file"));
        // The file has become shorter since fstat; what was read so far is the result.
        if (count == 0) break;
        done += static_cast<std::size_t>(count);
    }
    bytes.resize(done);
    return bytes;
}

platform::Result<void> LockedFile::replace(const std::string& path, std::string_view bytes) {
    struct stat own {
    }, target{};
    // The own file isn't opened again: flock would meet this object's own lock through the second
    // descriptor and report the file as taken.
    const bool isOwn = descriptor_ >= 0 && ::fstat(descriptor_, &own) == 0 && ::stat(path.c_str(), &target) == 0 &&
                       isSame(own, target);
    LockedFile old;  // keeps others out until the new version lies there
    if (!isOwn && ::access(path.c_str(), F_OK) == 0) {
        old = TRY(open(path));
    }
    if ((isOwn || old) && !(isOwn ? mayWrite_ : old.mayWrite_)) {
        errno = EBUSY;
        return platform::fail(platform::systemFailure("replace", path));
    }
    auto file = platform::SafeFile::create(path);
    if (!file) return platform::fail(std::move(file.error()));
    LockedFile next;
    // The copy keeps the lock when the file itself is closed.
    next.descriptor_ = ::fcntl(file->descriptor(), F_DUPFD_CLOEXEC, 0);
    next.mayWrite_ = true;
    if (next.descriptor_ < 0) return platform::fail(platform::systemFailure("lock", path));
    // Called for the lock, which belongs to the open file that both descriptors share.
    isLockedElsewhere(next.descriptor_);
    TRY(file->write(bytes));
    TRY(file->commit());
    // Only after the commit, so that a failure before it leaves this object its old descriptor and
    // lock.
    std::swap(*this, next);
    return {};
}

}  // namespace report
