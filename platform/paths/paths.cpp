/*
 * Splits, joins and expands paths, reads whole files, and writes new files under temporary names.
 * SafeFile and TemporaryFile both get a descriptor and a path from createExclusively(), and their
 * destructors close and delete what they still hold. A SafeFile is created, written as often as
 * needed and then committed, which renames it over its target and ends in flushFolder(). Failures
 * take their number from errno, so errno has to survive until systemFailure() is called.
 */
#include "platform/paths/paths.h"

#include <cassert>
#include <cerrno>
#include <climits>
#include <cstdlib>
#include <utility>

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

namespace platform {

namespace {

constexpr std::string_view Separators = "/\\";

// For a number that was saved earlier or is chosen here, such as EACCES: systemFailure() finds it
// in errno.
Failure systemFailureOf(int number, const char* doing, const std::string& what) {
    errno = number;
    return systemFailure(doing, what);
}

// Makes a file of its own name in `folder`, for this process alone; gives its descriptor and puts its path into `path`.
int createExclusively(const std::string& folder, const std::string& prefix, std::string& path) {
    // mkostemp() writes over the six X in place, so `path` ends up holding the name that was
    // really made.
    path = joinPath(folder, prefix + ".XXXXXX");
    return ::mkostemp(path.data(), O_CLOEXEC);
}

Result<void> writeAll(int descriptor, const void* bytes, std::size_t size, const std::string& path) {
    const char* position = static_cast<const char*>(bytes);
    // write() may take a part only: of 100 bytes it may accept 60, and the next round offers the
    // other 40. With size 0 nothing is called and the result is success.
    while (size > 0) {
        ssize_t written = ::write(descriptor, position, size);
        if (written < 0 && errno == EINTR) continue;
        if (written < 0) return fail(systemFailure("write", path));
        position += written;
        size -= static_cast<std::size_t>(written);
    }
    return {};
}

}  // namespace

// A renamed file is safe only when its folder has reached the disk too. Some file systems can't flush folders.
Result<void> flushFolder(const std::string& folder) {
    int descriptor = ::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    if (descriptor < 0) return fail(systemFailure("open", folder));
    int status = ::fsync(descriptor);
    // close() may change errno, so the number left by fsync() is kept first.
    int number = errno;
    ::close(descriptor);
    if (status != 0 && number != EINVAL) return fail(systemFailureOf(number, "flush", folder));
    return {};
}

const std::string& programDirectory() {
    static const std::string directory = [] {
        char path[PATH_MAX];
        ssize_t length = ::readlink("/proc/self/exe", path, sizeof path);
        // readlink() puts no zero at the end, so the length bounds the text. Where the link can't
        // be read, "." serves instead.
        return length > 0 ? splitPath({path, static_cast<std::size_t>(length)}).folder : std::string(".");
    }();
    return directory;
}

PathParts splitPath(std::string_view path) {
    PathParts parts;
    if (auto separator = path.find_last_of(Separators); separator != path.npos) {
        auto end = path.find_last_not_of(Separators, separator);
        // The whole run of separators before the name goes: in "/data//" the last one is at 6 and
        // the last other character at 4, which leaves "/data". If there is nothing but separators,
        // the folder is the root.
        parts.folder = end == path.npos ? "/" : std::string(path.substr(0, end + 1));
        path.remove_prefix(separator + 1);
    }
    auto dot = path.rfind('.');
    // A dot in front belongs to the name, as in ".hidden"; ".." has its last dot at 1 and needs a
    // test of its own. "sales.v2.mdc" is cut at 8, the last dot.
    if (dot == path.npos || dot == 0 || path == "..") dot = path.size();
    parts.name = path.substr(0, dot);
    parts.extension = path.substr(dot);
    return parts;
}

std::string joinPath(std::string_view folder, std::string_view name) {
    std::string path(folder);
    // An empty folder gets no separator, or a relative name would turn into one below the root.
    if (!path.empty() && Separators.find(path.back()) == Separators.npos) path += '/';
    return path.append(name);
}

std::string expandVariables(std::string_view text) {
    auto isNameCharacter = [](char c) { return std::isalnum(static_cast<unsigned char>(c)) || c == '_'; };
    std::string result;
    while (!text.empty()) {
        // The name lies from `nameStart` up to `nameEnd`, and `end` is behind the closing sign:
        // "${AB}c" gives 2, 4 and 5. An ordinary character leaves the name empty, so nothing is
        // looked up.
        std::size_t nameStart = 1, nameEnd = 1, end = 1;
        if (text.front() == '%') {
            nameEnd = text.find('%', 1);
            // Without a second % `nameEnd` is npos and this sum wraps to 0. The test for npos
            // below keeps such an `end` from being used.
            end = nameEnd + 1;
        } else if (text.starts_with("${")) {
            nameStart = 2;
            nameEnd = text.find('}', 2);
            end = nameEnd + 1;
        } else if (text.front() == '$') {
            while (nameEnd < text.size() && isNameCharacter(text[nameEnd])) ++nameEnd;
            end = nameEnd;
        }
        const char* value = nullptr;
        if (nameEnd != text.npos && nameEnd > nameStart)
            value = std::getenv(std::string(text.substr(nameStart, nameEnd - nameStart)).c_str());
        if (value) {
            // The value goes straight to the result and isn't searched again, so a "$" inside it
            // stays.
            result += value;
            text.remove_prefix(end);
        } else {
            // Only one character is passed over, so that a % which closed an unknown name can
            // still open the next one.
            result += text.front();
            text.remove_prefix(1);
        }
    }
    return result;
}

std::string temporaryFolder() {
    const char* folder = std::getenv("TMPDIR");
    return folder && *folder ? folder : "/tmp";
}

Result<SafeFile> SafeFile::create(const std::string& target) {
    SafeFile file;
    file.target_ = target;
    // A link stays a link: the file that it names gets the new version.
    if (char* real = ::realpath(target.c_str(), nullptr)) {
        file.target_ = real;
        std::free(real);
    }
    struct stat old = {};
    bool replaces = ::stat(file.target_.c_str(), &old) == 0;
    // Root may write everything, yet a file that nobody may write is meant to stay.
    if (replaces && ((old.st_mode & 0222) == 0 || ::access(file.target_.c_str(), W_OK) != 0))
        return fail(systemFailureOf(EACCES, "replace", target));
    // A file in the place of a device or a pipe would take it away from every program.
    if (replaces && !S_ISREG(old.st_mode) && !S_ISDIR(old.st_mode))
        return fail(systemFailureOf(ENOTSUP, "replace", target));

    PathParts parts = splitPath(file.target_);
    // The new version lies in the target's own folder because rename() can't cross file systems.
    // For "/data/sales.mdc" it is called something like "/data/.sales.mdc.a1B2c3".
    file.descriptor_ = createExclusively(parts.folder, "." + parts.name + parts.extension, file.temporary_);
    if (file.descriptor_ < 0) return fail(systemFailure("create a new version of", target));

    mode_t mode = old.st_mode & 07777;
    if (!replaces) {
        // umask() tells the old mask only while it sets another, so it is put back at once. A mask
        // of 022 gives a new file 0666 & ~022 = 0644.
        mode_t mask = ::umask(0);
        ::umask(mask);
        mode = 0666 & ~mask;
    } else if (old.st_uid != ::geteuid() || old.st_gid != ::getegid()) {
        // The owner stays where we may set it; where not, the new version is ours, as with every editor.
        if (::fchown(file.descriptor_, old.st_uid, old.st_gid) != 0) mode &= 0777;
    }
    // This must follow fchown(), which may clear the set-user-ID and set-group-ID bits. If the
    // owner couldn't be kept, `mode` has lost them already: 04755 has become 0755.
    if (::fchmod(file.descriptor_, mode) != 0) return fail(systemFailure("set the rights of", file.temporary_));
    return file;
}

SafeFile::SafeFile(SafeFile&& other) noexcept {
    *this = std::move(other);
}

// Whatever this object held passes to `other`, whose destructor closes and deletes it.
SafeFile& SafeFile::operator=(SafeFile&& other) noexcept {
    std::swap(target_, other.target_);
    std::swap(temporary_, other.temporary_);
    std::swap(descriptor_, other.descriptor_);
    return *this;
}

SafeFile::~SafeFile() {
    if (descriptor_ >= 0) ::close(descriptor_);
    if (!temporary_.empty()) ::unlink(temporary_.c_str());
}

Result<void> SafeFile::write(const void* bytes, std::size_t size) {
    assert(descriptor_ >= 0);
    return writeAll(descriptor_, bytes, size, temporary_);
}

Result<void> SafeFile::commit() {
    assert(descriptor_ >= 0);
    // The content has to be on disk before the rename, or a power cut could leave the target's
    // name on an incomplete file.
    if (::fsync(descriptor_) != 0) return fail(systemFailure("flush", temporary_));
    // The descriptor is given up before the result is known, so the destructor won't close it
    // again when close() fails.
    if (::close(std::exchange(descriptor_, -1)) != 0) return fail(systemFailure("close", temporary_));
    if (::rename(temporary_.c_str(), target_.c_str()) != 0) return fail(systemFailure("replace", target_));
    // From here the destructor has nothing to delete. A failure of the flush below is still
    // reported, though the target has already been replaced.
    temporary_.clear();
    std::string folder = splitPath(target_).folder;
    return flushFolder(folder.empty() ? "." : folder);
}

Result<TemporaryFile> TemporaryFile::create(std::string_view folder, std::string_view prefix) {
    TemporaryFile file;
    std::string where = folder.empty() ? temporaryFolder() : std::string(folder);
    file.descriptor_ = createExclusively(where, std::string(prefix), file.path_);
    if (file.descriptor_ < 0) return fail(systemFailure("create a temporary file in", where));
    return file;
}

TemporaryFile::TemporaryFile(TemporaryFile&& other) noexcept {
    *this = std::move(other);
}

TemporaryFile& TemporaryFile::operator=(TemporaryFile&& other) noexcept {
    std::swap(path_, other.path_);
    std::swap(descriptor_, other.descriptor_);
    return *this;
}

TemporaryFile::~TemporaryFile() {
    if (descriptor_ >= 0) ::close(descriptor_);
    if (!path_.empty()) ::unlink(path_.c_str());
}

// Emptying `path_` is what keeps the file, since the destructor deletes only a path it still
// finds. Deleting it is now up to the caller.
std::string TemporaryFile::release() {
    if (descriptor_ >= 0) ::close(std::exchange(descriptor_, -1));
    return std::exchange(path_, {});
}

Result<std::string> readFile(const std::string& path) {
    int descriptor = ::open(path.c_str(), O_RDONLY | O_CLOEXEC);
    if (descriptor < 0) return fail(systemFailure("open", path));
    std::string content;
    struct stat info = {};
    // The size only saves reallocations. The loop reads on until read() gives 0, so a file that
    // grows or reports a size of 0 is read to its end too.
    if (::fstat(descriptor, &info) == 0) content.reserve(static_cast<std::size_t>(info.st_size) + 1);
    char block[1 << 16];
    for (;;) {
        ssize_t count = ::read(descriptor, block, sizeof block);
        if (count < 0 && errno == EINTR) continue;
        if (count < 0) {
            // Built before close(), which may change errno.
            Failure failure = systemFailure("read", path);
            ::close(descriptor);
            return fail(std::move(failure));
        }
        if (count == 0) break;
        content.append(block, static_cast<std::size_t>(count));
    }
    ::close(descriptor);
    return content;
}

}  // namespace platform
