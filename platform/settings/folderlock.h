// Locks a folder among processes and threads while it lives, for changes that read a file and replace it.
#pragma once

#include <string>

namespace platform {

class FolderLock {
  public:
    explicit FolderLock(const std::string& folder);
    ~FolderLock();
    FolderLock(const FolderLock&) = delete;
    FolderLock& operator=(const FolderLock&) = delete;
    // False when the folder can't be locked; errno tells why.
    explicit operator bool() const { return descriptor_ >= 0; }

  private:
    bool lock() const;
    int descriptor_;
};

}  // namespace platform
