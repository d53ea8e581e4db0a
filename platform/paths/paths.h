// Paths, and files that are never seen half-written.
#pragma once

#include <cstddef>
#include <string>
#include <string_view>

#include "platform/result.h"

namespace platform {

// The folder of the running program, without a separator at the end.
const std::string& programDirectory();

struct PathParts {
    std::string folder;     // "" for a bare name, "/" for the root
    std::string name;       // without extension
    std::string extension;  // with its dot
};
// "/" and "\" both separate when read; "/" is written.
PathParts splitPath(std::string_view path);
std::string joinPath(std::string_view folder, std::string_view name);
// Replaces $NAME, ${NAME} and %NAME% by the environment's values; unknown ones stay as they are.
std::string expandVariables(std::string_view text);
// The folder for temporary files: TMPDIR, else /tmp.
std::string temporaryFolder();

// A new version of a file, written beside the target. Until commit() the target is untouched; without it the new
// version vanishes. commit() flushes to disk, checks, and renames; a read-only target is refused.
class SafeFile {
  public:
    static Result<SafeFile> create(const std::string& target);
    SafeFile(SafeFile&&) noexcept;
    SafeFile& operator=(SafeFile&&) noexcept;
    ~SafeFile();

    Result<void> write(const void* bytes, std::size_t size);
    Result<void> write(std::string_view text) { return write(text.data(), text.size()); }
    Result<void> commit();

    int descriptor() const { return descriptor_; }
    const std::string& temporaryPath() const { return temporary_; }

  private:
    SafeFile() = default;
    std::string target_, temporary_;
    int descriptor_ = -1;
};

// A file of this process alone: made exclusively, readable by its owner only, removed by the destructor.
class TemporaryFile {
  public:
    // `folder` empty: the temporary folder.
    static Result<TemporaryFile> create(std::string_view folder = {}, std::string_view prefix = "mirvane");
    TemporaryFile(TemporaryFile&&) noexcept;
    TemporaryFile& operator=(TemporaryFile&&) noexcept;
    ~TemporaryFile();

    int descriptor() const { return descriptor_; }
    const std::string& path() const { return path_; }
    // Gives the file up: it stays on disk, its descriptor is closed.
    std::string release();

  private:
    TemporaryFile() = default;
    std::string path_;
    int descriptor_ = -1;
};

Result<std::string> readFile(const std::string& path);
// Afterwards a power cut doesn't undo what was renamed, made or removed in the folder.
Result<void> flushFolder(const std::string& folder);

}  // namespace platform
