#include "builder/engine/session/filelock.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <utility>

namespace engine {

FileLock::FileLock(FileLock&& other) noexcept
    : descriptor_(std::exchange(other.descriptor_, -1)), remove_(std::exchange(other.remove_, {})) {}

FileLock& FileLock::operator=(FileLock&& other) noexcept {
    std::swap(descriptor_, other.descriptor_);
    std::swap(remove_, other.remove_);
    return *this;
}

FileLock::~FileLock() {
    if (descriptor_ < 0) return;
    if (!remove_.empty()) ::unlink(remove_.c_str());
    ::close(descriptor_);
}

FileLock FileLock::take(const std::string& path, int flags) {
    for (;;) {
        FileLock lock;
        lock.descriptor_ = ::open(path.c_str(), flags | O_CLOEXEC, 0600);
        if (lock.descriptor_ < 0) return {};
        if (::flock(lock.descriptor_, LOCK_EX | LOCK_NB) != 0) {
            const int error = errno;
            lock = {};
            errno = error;
            return {};
        }
        // The file may have been replaced or removed between opening and locking.
        if (lock.holds(path)) return lock;
        if (!(flags & O_CREAT) && ::access(path.c_str(), F_OK) != 0) return {};
    }
}

bool FileLock::holds(const std::string& path) const {
    struct stat locked, named;
    return descriptor_ >= 0 && ::fstat(descriptor_, &locked) == 0 && ::stat(path.c_str(), &named) == 0 &&
           locked.st_ino == named.st_ino && locked.st_dev == named.st_dev;
}

FileLock FileLock::existing(const std::string& path) {
    return take(path, O_RDONLY);
}

FileLock FileLock::beside(const std::string& path) {
    FileLock lock = take(path, O_RDWR | O_CREAT);
    if (lock) lock.remove_ = path;
    return lock;
}

FileLock FileLock::opened(int descriptor) {
    FileLock lock;
    lock.descriptor_ = ::fcntl(descriptor, F_DUPFD_CLOEXEC, 0);
    if (lock.descriptor_ >= 0 && ::flock(lock.descriptor_, LOCK_EX | LOCK_NB) != 0) return {};
    return lock;
}

}  // namespace engine
