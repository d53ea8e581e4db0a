#include "platform/paths/replacement.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <memory>
#include <vector>

#include "platform/paths/paths.h"

namespace platform {
namespace {

constexpr const char* Mark = "complete";

struct Move {
    std::string name, target;
};

// The folder stays the one that was opened, though another replacement may have begun under its name.
class NewFiles {
  public:
    explicit NewFiles(const std::string& main)
        : main_(main), folder_(::opendir(replacementFolder(main).c_str()), ::closedir) {
        if (!folder_) return;
        const PathParts parts = splitPath(main);
        const std::string mainName = parts.name + parts.extension;
        while (const dirent* entry = ::readdir(folder_.get())) {
            const std::string name = entry->d_name;
            if (name != "." && name != ".." && name != Mark && name != mainName)
                moves_.push_back({name, joinPath(parts.folder, name)});
        }
        moves_.push_back({mainName, main});  // last: who opens it finds the others in their places
    }

    explicit operator bool() const { return folder_ != nullptr; }
    std::size_t count() const { return moves_.size(); }
    bool isMarked() const { return folder_ && ::faccessat(descriptor(), Mark, F_OK, 0) == 0; }
    void unmark() const { ::unlinkat(descriptor(), Mark, 0); }
    bool mark() const {
        const int file = ::openat(descriptor(), Mark, O_WRONLY | O_CREAT | O_CLOEXEC, 0666);
        if (file >= 0) ::close(file);
        return file >= 0;
    }
    bool hasMoved() const { return ::faccessat(descriptor(), moves_.front().name.c_str(), F_OK, 0) != 0; }

    // What isn't there any more was moved by another process.
    bool move() const {
        return std::ranges::all_of(moves_, [this](const Move& move) {
            return ::renameat(descriptor(), move.name.c_str(), AT_FDCWD, move.target.c_str()) == 0 || errno == ENOENT;
        });
    }
    // The same in a process of its own, which goes on when this one is killed.
    bool moveInOwnProcess() const {
        const pid_t process = ::fork();
        if (process < 0) return move();
        if (process == 0) {
            ::setsid();
            ::_exit(move() ? 0 : errno);
        }
        int status = 0;
        while (::waitpid(process, &status, 0) < 0 && errno == EINTR) {
        }
        errno = WIFEXITED(status) ? WEXITSTATUS(status) : EINTR;
        return errno == 0;
    }

    // A full disk has no room for new names either. So they are made before anything moves.
    Result<void> reserveNames() const {
        std::vector<std::string> made;
        for (const Move& move : moves_) {
            const int file = ::open(move.target.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666);
            struct stat status {};
            if (file >= 0) {
                ::close(file);
                made.push_back(move.target);
            } else if (errno != EEXIST || ::stat(move.target.c_str(), &status) != 0 || !S_ISREG(status.st_mode)) {
                auto failure = systemFailure("replace", move.target);
                for (const std::string& name : made) ::unlink(name.c_str());
                return fail(std::move(failure));
            }
        }
        return {};
    }

  private:
    int descriptor() const { return ::dirfd(folder_.get()); }

    std::string main_;
    std::unique_ptr<DIR, int (*)(DIR*)> folder_;
    std::vector<Move> moves_;
};

}  // namespace

std::string replacementFolder(const std::string& main) {
    return main + ".new";
}

Result<void> replaceFiles(const std::string& main) {
    const NewFiles files(main);
    if (!files) return fail(systemFailure("open", replacementFolder(main)));
    if (files.count() > 1) {
        TRY(files.reserveNames());
        if (!files.mark()) return fail(systemFailure("write to", replacementFolder(main)));
        if (auto flushed = flushFolder(replacementFolder(main)); !flushed) {
            files.unmark();
            return flushed;
        }
    }
    if (!(files.count() > 1 ? files.moveInOwnProcess() : files.move())) {
        auto failure = systemFailure("replace", main);
        if (!files.hasMoved()) files.unmark();
        return fail(std::move(failure));
    }
    // They are in their places, whatever comes of it: who was told of a failure would do his changes again.
    const std::string folder = splitPath(main).folder;
    (void)flushFolder(folder.empty() ? "." : folder);
    return {};
}

bool isReplacing(const std::string& main) {
    return NewFiles(main).isMarked();
}

bool finishReplacement(const std::string& main) {
    const NewFiles files(main);
    if (!files.isMarked() || !files.move()) return false;
    files.unmark();
    return true;
}

}  // namespace platform
