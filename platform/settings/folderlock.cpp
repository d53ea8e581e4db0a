/*
 * Holds an exclusive flock on a folder, or on a file in it where the folder itself can't be
 * locked, until the object goes.
 */
#include "platform/settings/folderlock.h"

#include <cerrno>

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include "platform/paths/paths.h"

namespace platform {

FolderLock::FolderLock(const std::string& folder) {
    descriptor_ = ::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    if (descriptor_ < 0 || lock()) return;
    // Network file systems lock only what is open for writing, which folders can't be.
    int number = errno;
    ::close(descriptor_);
    // Tells the destructor and the bool operator that nothing is held.
    descriptor_ = -1;
    errno = number;
    if (number != EBADF) return;
    descriptor_ = ::open(joinPath(folder, ".lock").c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0666);
    if (descriptor_ >= 0 && !lock()) {
        ::close(descriptor_);
        descriptor_ = -1;
    }
}

FolderLock::~FolderLock() {
    // Closing gives up the lock; the .lock file stays.
    if (descriptor_ >= 0) ::close(descriptor_);
}

bool FolderLock::lock() const {
    int status;
    // A signal can interrupt the wait, which then starts again.
    do status = ::flock(descriptor_, LOCK_EX);
    while (status != 0 && errno == EINTR);
    return status == 0;
}

}  // namespace platform
