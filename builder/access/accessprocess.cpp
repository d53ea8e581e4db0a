/*
 * Starts the program "loomaccess", whose output arrives through a pipe, and offers what it sends
 * as table rows. open starts the process and reads the field names; each next then reads a mark
 * and, for a row, one value per field into values_, where value finds them. All reading goes
 * through one buffer, and a stream that breaks off or makes no sense becomes a failure. The
 * destructor ends the process.
 */
#include "builder/access/accessprocess.h"

#include <fcntl.h>
#include <signal.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstring>

#include "builder/access/accessdates.h"
#include "platform/paths/paths.h"

namespace tables {
namespace {

auto damaged() {
    return platform::fail(std::string("The file is damaged."));
}

}  // namespace

// Rows may be given up before the last one, so the process is killed rather than waited for.
// waitpid then collects it, since it would otherwise remain as a zombie; a signal can interrupt
// that, hence the loop.
ProcessRows::~ProcessRows() {
    if (input_ >= 0) ::close(input_);
    if (process_ < 0) return;
    ::kill(process_, SIGKILL);
    while (::waitpid(process_, nullptr, 0) < 0 && errno == EINTR) {
    }
}

Result<std::unique_ptr<TableRows>> ProcessRows::open(const std::string& path, const std::string& table) {
    // From here on the destructor cleans up, also when starting or reading the names fails.
    std::unique_ptr<ProcessRows> rows(new ProcessRows);
    if (!rows->start(path, table)) return platform::fail(std::string("The program \"loomaccess\" can't be started."));
    TRY(rows->readNames());
    return rows;
}

bool ProcessRows::start(const std::string& path, const std::string& table) {
    std::array<int, 2> pipe;
    // O_CLOEXEC keeps both ends out of other programs; the copy made as standard output doesn't
    // inherit it. The writing end is closed here after the start, because the stream would
    // otherwise have no end when the process dies.
    if (::pipe2(pipe.data(), O_CLOEXEC) != 0) return false;
    input_ = pipe[0];
    std::string program = platform::joinPath(platform::programDirectory(), "loomaccess"), file = path, name = table;
    // Without a table the list ends after the file, so the program gets one argument instead of
    // two.
    char* const arguments[] = {program.data(), file.data(), name.empty() ? nullptr : name.data(), nullptr};
    posix_spawn_file_actions_t files;
    posix_spawn_file_actions_init(&files);
    posix_spawn_file_actions_adddup2(&files, pipe[1], STDOUT_FILENO);
    posix_spawn_file_actions_addopen(&files, STDERR_FILENO, "/dev/null", O_WRONLY, 0);
    if (::posix_spawn(&process_, program.c_str(), &files, nullptr, arguments, environ) != 0) process_ = -1;
    posix_spawn_file_actions_destroy(&files);
    ::close(pipe[1]);
    return process_ >= 0;
}

// Fills size bytes or fails. If 8 are wanted and 3 are left in the buffer, those are copied, the
// buffer is refilled and 5 more follow.
bool ProcessRows::read(void* bytes, std::size_t size) {
    for (auto* to = static_cast<char*>(bytes); size > 0;) {
        if (at_ == end_) {
            const ssize_t count = ::read(input_, buffer_.data(), buffer_.size());
            if (count < 0 && errno == EINTR) continue;
            if (count <= 0) return false;
            at_ = 0;
            end_ = static_cast<std::size_t>(count);
        }
        const std::size_t part = std::min(size, end_ - at_);
        std::memcpy(to, buffer_.data() + at_, part);
        at_ += part;
        to += part;
        size -= part;
    }
    return true;
}

bool ProcessRows::readText(std::string& text) {
    std::uint32_t length = 0;
    // The length is checked before resize, so a nonsensical one can't demand a huge piece of
    // memory.
    if (!read(length) || length > LongestStreamText) return false;
    text.resize(length);
    return read(text.data(), length);
}

bool ProcessRows::readValue(Value& value) {
    ValueKind kind;
    std::int64_t whole = 0;
    double real = 0;
    std::string text;
    if (!read(kind)) return false;
    switch (kind) {
        case ValueKind::Null:
            value = {};
            return true;
        case ValueKind::Whole:
            if (!read(whole)) return false;
            value = whole;
            return true;
        case ValueKind::Real:
        case ValueKind::Day:
            if (!read(real)) return false;
            value = kind == ValueKind::Real ? Value(real) : Value(dateOfAccess(real));
            return true;
        case ValueKind::Text:
            if (!readText(text)) return false;
            value = std::move(text);
            return true;
    }
    // A kind that is none of those above ends up here and counts as damage.
    return false;
}

Result<bool> ProcessRows::readNames() {
    std::uint32_t count = 0;
    if (!read(count) || count > MostStreamFields) return damaged();
    fields_.resize(count);
    values_.resize(count);
    for (std::string& name : fields_)
        if (!readText(name)) return damaged();
    return count > 0 ? Result<bool>(true) : next();  // without fields there is only a failure
}

Result<bool> ProcessRows::next() {
    RowMark mark;
    std::string text;
    if (!read(mark)) return damaged();
    if (mark == RowMark::End) return false;
    if (mark == RowMark::Failure && readText(text)) return platform::fail(text);
    // A failure whose text can't be read gets here as well and is reported as damage. Values have
    // to be read in field order, because the stream doesn't name them.
    if (mark != RowMark::Row || !std::ranges::all_of(values_, [this](Value& value) { return readValue(value); }))
        return damaged();
    return true;
}

}  // namespace tables
