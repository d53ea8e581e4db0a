// A disk that fails at a chosen write of this process's cube files.
//
//     FailingDisk disk;
//     disk.failAt(7, DiskFault::Full);     // the eighth write from here
//     ...                                  // what is to be tried
//     disk.mend();
#pragma once

#include <sqlite3.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>

namespace cubestore::testing {

enum class DiskFault {
    Full,         // from that write on until mend()
    Refused,      // that write only
    Unconfirmed,  // the write is done, but reported as failed
    Killed,       // half of it is done when the process dies
};

class FailingDisk {
  public:
    FailingDisk() {
        sqlite3_vfs* const files = sqlite3_vfs_find("unix");
        for (const char* name : {"pwrite", "pwrite64"})
            if (files->xGetSystemCall(files, name))
                files->xSetSystemCall(files, name, reinterpret_cast<sqlite3_syscall_ptr>(write));
        files->xSetSystemCall(files, "ftruncate", reinterpret_cast<sqlite3_syscall_ptr>(truncate));
    }
    ~FailingDisk() {
        sqlite3_vfs* const files = sqlite3_vfs_find("unix");
        files->xSetSystemCall(files, nullptr, nullptr);
    }
    FailingDisk(const FailingDisk&) = delete;
    FailingDisk& operator=(const FailingDisk&) = delete;

    void failAt(int write, DiskFault fault) {
        left_ = write;
        fault_ = fault;
    }
    void mend() { left_ = Never; }
    bool hasFailed() const { return left_ < 0 && left_ != Never; }

  private:
    static constexpr int Never = -1'000'000;

    static bool fails() {
        if (left_ == Never) return false;
        --left_;
        return left_ == -1 || (left_ < 0 && fault_ == DiskFault::Full);
    }
    static ssize_t write(int file, const void* bytes, std::size_t size, off_t offset) {
        if (!fails()) return ::pwrite(file, bytes, size, offset);
        const std::size_t done = fault_ == DiskFault::Unconfirmed ? size : fault_ == DiskFault::Killed ? size / 2 : 0;
        if (done > 0) (void)!::pwrite(file, bytes, done, offset);
        if (fault_ == DiskFault::Killed) ::raise(SIGKILL);
        errno = fault_ == DiskFault::Full ? ENOSPC : EIO;
        return -1;
    }
    static int truncate(int file, off_t size) {
        if (left_ == 0 && fault_ == DiskFault::Killed) ::raise(SIGKILL);
        return ::ftruncate(file, size);
    }

    static inline int left_ = Never;  // writes before the one that fails
    static inline DiskFault fault_ = DiskFault::Full;
};

}  // namespace cubestore::testing
