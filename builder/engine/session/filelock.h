// A file that one process holds, by a lock that ends with the process.
#pragma once

#include <string>

namespace engine {

class FileLock {
  public:
    FileLock() = default;
    FileLock(FileLock&& other) noexcept;
    FileLock& operator=(FileLock&& other) noexcept;
    ~FileLock();

    // Not locked when another process has it, or when it can't be opened; errno tells why.
    static FileLock existing(const std::string& path);
    // A file beside the one that it guards, made when it is missing and removed when it is given up.
    static FileLock beside(const std::string& path);
    // Locks an open file, for as long as the lock lives.
    static FileLock opened(int descriptor);

    explicit operator bool() const { return descriptor_ >= 0; }
    // The file that goes with the lock stays: whoever finds it free sees that its holder couldn't finish.
    void leaveFile() { remove_.clear(); }

    int descriptor() const { return descriptor_; }
    bool holds(const std::string& path) const;  // under whatever name

  private:
    static FileLock take(const std::string& path, int flags);
    int descriptor_ = -1;
    std::string remove_;  // the file that goes with the lock
};

}  // namespace engine
