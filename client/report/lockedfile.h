// A file that belongs to one program at a time: who opens it later may only read it. A new version is written beside
// it, locked, and takes its place whole, so that nobody ever sees half a file or one without its lock.
#pragma once

#include <string>
#include <string_view>

#include "platform/result.h"

namespace report {

class LockedFile {
  public:
    LockedFile() = default;
    LockedFile(LockedFile&& other) noexcept;
    LockedFile& operator=(LockedFile&& other) noexcept;
    ~LockedFile();

    static platform::Result<LockedFile> open(const std::string& path);
    platform::Result<std::string> read(std::size_t most) const;

    // False: another program has it, or nobody may write it.
    bool mayWrite() const { return mayWrite_; }
    explicit operator bool() const { return descriptor_ >= 0; }

    // A file with these bytes in place of what lies at the path, which may be this very file. It fails with EBUSY, and
    // nothing has changed, while another program has that one.
    platform::Result<void> replace(const std::string& path, std::string_view bytes);

  private:
    int descriptor_ = -1;
    bool mayWrite_ = false;
};

}  // namespace report
