#include "client/cube/extraction.h"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <cstdio>
#include <filesystem>
#include <optional>

#include "client/cube/contexts.h"
#include "client/support/texts/texts.h"
#include "dataserver/messages/messages.h"
#include "platform/paths/paths.h"
#include "platform/stream/stream.h"

namespace cube {

namespace {

// A folder beside a file, for what shall take its place. It goes with all that is in it; so do those that killed
// programs left, which nobody has locked any more.
class FolderBeside {
  public:
    explicit FolderBeside(const std::filesystem::path& file) {
        constexpr std::string_view anySix = "XXXXXX";
        const std::string start = "." + file.filename().string() + ".replacing-";
        std::error_code ignored;
        for (const auto& entry : std::filesystem::directory_iterator(file.parent_path(), ignored)) {
            const std::string name = entry.path().filename().string();
            if (!name.starts_with(start) || name.size() != start.size() + anySix.size()) continue;
            const int left = lock(entry.path());
            if (left < 0) continue;
            std::filesystem::remove_all(entry.path(), ignored);
            ::close(left);
        }
        path_ = file.parent_path() / (start + std::string(anySix));
        if (::mkdtemp(path_.data()) != nullptr) lock_ = lock(path_);
    }
    ~FolderBeside() {
        std::error_code ignored;
        if (lock_ < 0) return;
        std::filesystem::remove_all(path_, ignored);
        ::close(lock_);
    }
    FolderBeside(const FolderBeside&) = delete;
    FolderBeside& operator=(const FolderBeside&) = delete;

    explicit operator bool() const { return lock_ >= 0; }
    const std::string& path() const { return path_; }
    std::ptrdiff_t files() const {
        const auto all = std::filesystem::directory_iterator(path_);
        return std::distance(begin(all), end(all));
    }

  private:
    static int lock(const std::string& folder) {
        const int descriptor = ::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
        if (descriptor < 0 || ::flock(descriptor, LOCK_EX | LOCK_NB) == 0) return descriptor;
        ::close(descriptor);
        return -1;
    }

    std::string path_;
    int lock_ = -1;
};

bool flush(const std::string& path) {
    const int file = ::open(path.c_str(), O_RDONLY | O_CLOEXEC);
    if (file < 0) return false;
    const bool done = ::fsync(file) == 0;
    return ::close(file) == 0 && done;
}

void extractTo(const Connection& connection, std::span<const QmdsId> categories, const std::string& path,
               const std::string& origin) {
    constexpr std::uint8_t grammar = 4;
    constexpr unsigned originFollows = 1;
    platform::StreamWriter options(grammar, 1);
    options.putToken(originFollows);
    options.putString(origin);
    options.close();
    connection.query(qmdsExtractSubcubeEx, ended(categories).data(), path.c_str(), options.bytes().data());
}

// The new file names its place inside, and whoever could read the old one may read it.
bool takePlace(const std::string& file, const std::string& path) {
    std::error_code error;
    std::filesystem::permissions(file, std::filesystem::status(path, error).permissions(), error);
    const bool isNamed = !error && qmdsUpdateHeader(file.c_str(), ("local;" + path).c_str(),
                                                    platform::splitPath(path).name.c_str()) == qmds::StatusOk;
    if (!isNamed || !flush(file) || std::rename(file.c_str(), path.c_str()) != 0) return false;
    flush(platform::splitPath(path).folder);
    return true;
}

}  // namespace

void extract(const Connection& connection, std::span<const QmdsId> categories, const std::string& path,
             const std::string& origin) {
    std::error_code error;
    const std::string target = std::filesystem::canonical(path, error).string();  // behind links
    if (error) return extractTo(connection, categories, path, origin);

    const CubeError inUse(Cause::ServerFailed, static_cast<std::uint32_t>(support::TextId::SubcubeInUse),
                          "Can't replace " + target + ". Check whether you may write there, or choose another name.");
    const FolderBeside folder(target);
    if (!folder || ::access(target.c_str(), W_OK) != 0) throw inUse;
    const std::string next = platform::joinPath(folder.path(), std::filesystem::path(target).filename().string());
    std::optional<CubeError> notice;  // of a part that is whole, but not quite at the categories
    try {
        extractTo(connection, categories, next, origin);
    } catch (const CubeError& failure) {
        if (failure.number != static_cast<std::uint32_t>(qmds::Error::SpecialReplaced)) throw;
        notice = failure;
    }
    // They can't take their places in one step.
    if (folder.files() != 1)
        throw CubeError(Cause::ServerFailed, 0,
                        "Can't replace " + target + ", since the new cube has several files. Choose another name.");
    if (!takePlace(next, target)) throw inUse;
    if (notice) throw *notice;
}

}  // namespace cube
