// For tests with hundreds of commits, which would wait long for a busy disk: while it lives, new test files lie in
// memory.
#pragma once

#include <cstdlib>

namespace local::testing {

class FilesInMemory {
  public:
    FilesInMemory() { ::setenv("TMPDIR", "/dev/shm", 1); }
    ~FilesInMemory() { ::unsetenv("TMPDIR"); }
    FilesInMemory(const FilesInMemory&) = delete;
    FilesInMemory& operator=(const FilesInMemory&) = delete;
};

}  // namespace local::testing
