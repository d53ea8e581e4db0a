#include "installer/services/archive/writer.h"

#include <dirent.h>
#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <set>

#include "installer/services/archive/output.h"
#include "installer/services/paths.h"

namespace installer::archive {
namespace {

constexpr std::size_t ReadRound = 1 << 18;

struct Closed {
    int descriptor;
    ~Closed() {
        if (descriptor >= 0) close(descriptor);
    }
};

// In the same order on every machine. Nothing, with errno: the folder can't be read.
std::optional<std::set<std::string>> namesIn(int folder) {
    const std::unique_ptr<DIR, int (*)(DIR*)> entries(fdopendir(dup(folder)), closedir);
    if (!entries) return {};
    std::set<std::string> names;
    while (true) {
        errno = 0;
        const dirent* const entry = readdir(entries.get());
        if (!entry) return errno ? std::nullopt : std::optional(names);
        if (const std::string_view name = entry->d_name; name != "." && name != "..") names.emplace(name);
    }
}

}  // namespace

std::unique_ptr<Writer> Writer::open(const std::string& path, bool packed, bool appends, const Tell& tell) {
    const bool isThere = !access(path.c_str(), F_OK), adds = appends && isThere;
    if (isThere && !appends) tell({Code::ArchiveReplaced, {path}});
    Result<std::unique_ptr<Output>> output = adds ? behindArchive(path, packed) : newArchive(path);
    if (output) return std::unique_ptr<Writer>(new Writer(path, std::move(*output), packed, tell));
    tell({Code::OpenFailed, {path}, output.error().number});
    tell({Code::NotOpened, {path}});
    return {};
}

Writer::Writer(std::string path, std::unique_ptr<Output> output, bool packed, const Tell& tell)
    : path_(std::move(path)), output_(std::move(output)), tell_(tell) {
    if (packed)
        packer_ =
            std::make_unique<Packer>([this](std::string_view bytes) { return output_->write(bytes); }, StandardLevel);
}

Result<void> Writer::write(std::string_view bytes) {
    return packer_ ? packer_->add(bytes) : output_->write(bytes);
}

bool Writer::refuse(Code code, const std::string& path, int reason) {
    tell_({code, {path}, reason});
    return false;
}

bool Writer::isArchive(const struct stat& status) const {
    struct stat written, old;
    const auto isSame = [&](const struct stat& other) {
        return other.st_dev == status.st_dev && other.st_ino == status.st_ino;
    };
    return (!fstat(output_->descriptor(), &written) && isSame(written)) || (!stat(path_.c_str(), &old) && isSame(old));
}

bool Writer::add(const std::string& name, const std::string& folder, const Adding& how) {
    const Result<std::string> path = paths::full(name, folder);
    std::string stored = paths::stripSlash(name);
    if (paths::isAbsolute(name) && !how.keepsAbsoluteNames) {
        tell_({Code::StrippedSlash, {}});
        stored.erase(0, std::min(stored.find_first_not_of('/'), stored.size()));
    }
    const bool isAdded = path ? addEntry(paths::stripSlash(*path), stored.empty() ? "." : stored, how.recursive)
                              : refuse(Code::Missing, name);
    if (!isAdded) tell_({Code::NotAdded, {path.value_or(name), path_}});
    return isAdded;
}

bool Writer::addEntry(const std::string& path, const std::string& name, bool recursive) {
    if (isBroken_) return false;
    const Closed file{::open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK)};
    struct stat status;
    if (file.descriptor < 0)
        return refuse(errno == ENOENT   ? Code::Missing
                      : errno == EACCES ? Code::Skipped
                                        : Code::OpenFailed,
                      path, errno);
    if (fstat(file.descriptor, &status)) return refuse(Code::OpenFailed, path, errno);
    if (S_ISDIR(status.st_mode)) return addFolder(file.descriptor, status, path, name, recursive);
    if (!S_ISREG(status.st_mode)) return refuse(Code::WrongType, path);
    if (isArchive(status)) {
        tell_({Code::IsArchive, {path}});
        return true;
    }
    return addFile(file.descriptor, status, path, name);
}

bool Writer::writeHeader(const Entry& entry, const std::string& path) {
    if (entry.name.size() > LongestName) return refuse(Code::NameTooLong, path);
    const Result<void> done = write(headerBlocks(entry));
    isBroken_ = !done;
    return done || refuse(Code::WriteFailed, path_, done.error().number);
}

bool Writer::addFile(int file, const struct stat& status, const std::string& path, const std::string& name) {
    const Entry entry{.type = Type::File,
                      .name = name,
                      .mode = status.st_mode,
                      .size = static_cast<std::uint64_t>(status.st_size),
                      .time = status.st_mtime};
    if (entry.size > LargestFile) return refuse(Code::SizeTooLarge, path);
    if (!writeHeader(entry, path)) return false;
    const auto buffer = std::make_unique_for_overwrite<char[]>(ReadRound);
    for (std::uint64_t left = entry.size; left > 0;) {
        const ssize_t count = read(file, buffer.get(), std::min<std::uint64_t>(left, ReadRound));
        if (count < 0 && errno == EINTR) continue;
        isBroken_ = count <= 0;  // an entry can't be taken back
        if (isBroken_) return refuse(Code::ReadFailed, path, count ? errno : EIO);
        if (const Result<void> done = write({buffer.get(), static_cast<std::size_t>(count)}); !done) {
            isBroken_ = true;
            return refuse(Code::WriteFailed, path_, done.error().number);
        }
        left -= count;
    }
    const Result<void> padded = write(std::string(roundedUp(entry.size) - entry.size, '\0'));
    isBroken_ = !padded;
    return padded || refuse(Code::WriteFailed, path_, padded.error().number);
}

bool Writer::addFolder(int folder, const struct stat& status, const std::string& path, const std::string& name,
                       bool recursive) {
    if (!writeHeader({.type = Type::Folder, .name = name + '/', .mode = status.st_mode, .time = status.st_mtime}, path))
        return false;
    if (!recursive) return true;
    const std::optional<std::set<std::string>> names = namesIn(folder);
    if (!names) return refuse(Code::ReadFailed, path, errno);
    bool isWhole = true;
    for (const std::string& child : *names) {
        struct stat found;
        if (fstatat(folder, child.c_str(), &found, AT_SYMLINK_NOFOLLOW)) continue;  // gone in the meantime
        if (S_ISREG(found.st_mode) || S_ISDIR(found.st_mode))
            isWhole &= addEntry(paths::ensureSlash(path) + child, name == "." ? child : name + '/' + child, true);
    }
    return isWhole;
}

bool Writer::close() {
    const std::string end = packer_ ? packedEnd() : std::string(2 * BlockSize, '\0');
    Result<void> done = isBroken_ ? platform::fail(platform::Failure{EIO, path_}) : Result<void>();
    if (done && packer_) done = packer_->finish();
    if (done) done = output_->write(end);
    if (done) done = output_->finish();
    if (done) return true;
    if (!isBroken_) tell_({Code::CloseFailed, {path_}, done.error().number});
    tell_({Code::NotClosed, {path_}});
    return false;
}

}  // namespace installer::archive
