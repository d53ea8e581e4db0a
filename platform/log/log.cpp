/*
 * Writes messages as lines into numbered files and goes on to a new file when one is full. A
 * Logger drops what is above its detail level and passes the rest to Log::write, which under the
 * mutex opens a file when needed, puts time and tabs in front and writes the whole line.
 * LoggedScope changes the number of tabs of its thread. The first failure is told on standard
 * error and silences the log until restart.
 */
#include "platform/log/log.h"

#include <algorithm>
#include <cstdlib>
#include <ctime>
#include <filesystem>

#include <fcntl.h>
#include <unistd.h>

#include "platform/log/logfiles.h"
#include "platform/paths/paths.h"
#include "platform/settings/userconfiguration.h"
#include "platform/text/substitute.h"

namespace platform {
namespace {

constexpr char Section[] = "Logging";
constexpr std::uint32_t DefaultLevel = 3;

// The user's value, else the machine's.
std::uint32_t configuredNumber(std::string_view entry) {
    // Zero counts as no value, so a user can't set 0 against a number of the machine's.
    const std::uint32_t user = UserConfiguration(SettingsRoot::User).number(Section, entry);
    return user ? user : UserConfiguration(SettingsRoot::Machine).number(Section, entry);
}

// A variable that is set but empty counts as not set. Without a home the folder lies below the
// temporary one.
std::string stateFolder() {
    if (const char* own = std::getenv("MIRVANE_SETTINGS"); own && *own) return own;
    if (const char* state = std::getenv("XDG_STATE_HOME"); state && *state) return joinPath(state, "mirvane");
    const char* home = std::getenv("HOME");
    return joinPath(home && *home ? home : temporaryFolder(), ".local/state/mirvane");
}

// The folder is made with all that is missing above it.
bool isUsable(const std::string& path) {
    const PathParts parts = splitPath(path);
    // A relative path would depend on the current directory, and a null character would cut the
    // path short in the system's calls.
    if (parts.name.empty() || !parts.folder.starts_with('/') || path.find('\0') != path.npos) return false;
    std::error_code failure;
    // Its failure is passed over, since the next line decides: what matters is that the folder is
    // there.
    std::filesystem::create_directories(parts.folder, failure);
    return std::filesystem::is_directory(parts.folder, failure);
}

std::string timeNow(const char* format) {
    const std::time_t now = std::time(nullptr);
    std::tm parts{};
    localtime_r(&now, &parts);
    char text[100];
    return {text, std::strftime(text, sizeof text, format, &parts)};
}

// Before each line: one, and one more for each scope that this thread is in.
int& tabs() {
    // Each thread counts for itself, so a scope in one doesn't indent the lines of another.
    thread_local int tabs = 1;
    return tabs;
}

}  // namespace

// A path that can't be used is treated like a missing one: the user's gives way to the machine's,
// and that to the state folder.
LogSettings LogSettings::read() {
    LogSettings settings;
    for (const SettingsRoot root : {SettingsRoot::User, SettingsRoot::Machine})
        if (settings.path.empty())
            if (std::string path = UserConfiguration(root).text(Section, "LogFileName"); isUsable(path))
                settings.path = std::move(path);
    if (settings.path.empty()) settings.path = joinPath(stateFolder(), std::string(ProductName) + ".log");
    // Without a number the 10000 of the struct stays; a 5 becomes 1000.
    if (const std::uint32_t lines = configuredNumber("LineCountPerLogFile"))
        settings.lines = std::clamp(lines, LeastLines, MostLines);
    // A missing number is 0 here, which the clamp lifts to 100.
    settings.files = std::clamp(configuredNumber("LogFileCount"), LeastFiles, MostFiles);
    return settings;
}

// All three values are checked before the first is stored, so a refusal leaves the settings
// untouched.
Result<void> LogSettings::store() const {
    constexpr int LinesRefused = 702, FilesRefused = 703, PathRefused = 704;
    const auto refused = [](int number, const char* what, unsigned value, unsigned least, unsigned most) {
        return fail(Failure{number, std::string(what) + " can be " + std::to_string(least) + " to " +
                                        std::to_string(most) + ", not " + std::to_string(value) + "."});
    };
    if (lines < LeastLines || lines > MostLines)
        return refused(LinesRefused, "The number of lines in a log file", lines, LeastLines, MostLines);
    if (files < LeastFiles || files > MostFiles)
        return refused(FilesRefused, "The number of log files", files, LeastFiles, MostFiles);
    if (!isUsable(path)) return fail(Failure{PathRefused, "No log file can be made as " + path + "."});
    UserConfiguration user(SettingsRoot::User);
    Result<void> stored = user.set(Section, "LogFileName", path);
    if (stored) stored = user.set(Section, "LineCountPerLogFile", lines);
    if (stored) stored = user.set(Section, "LogFileCount", files);
    return stored;
}

Log& Log::ofProcess() {
    static Log log(LogSettings::read());
    return log;
}

Log::~Log() {
    close();
}

void Log::close() {
    if (descriptor_ >= 0) ::close(descriptor_);
    descriptor_ = -1;
}

// Opens nothing itself: without a descriptor the next write makes the new file. Clearing the
// failure lets a silenced log try again.
void Log::restart(LogSettings settings) {
    const std::scoped_lock lock(mutex_);
    close();
    settings_ = std::move(settings);
    files_.clear();
    failed_ = false;
}

std::vector<std::string> Log::files() const {
    const std::scoped_lock lock(mutex_);
    return files_;
}

// Called with the mutex held. The count at 0 makes write begin the file with the process number.
bool Log::open() {
    close();
    lines_ = 0;
    LogFiles files(settings_.path);
    std::string path;
    descriptor_ = isUsable(settings_.path) ? files.create(timeNow("%Y%m%d"), path) : -1;
    if (descriptor_ < 0) return false;
    files_.push_back(path);
    // Comes after the new file is in the list, so that one counts among those kept.
    files.removeOldest(settings_.files);
    return true;
}

// Told once. The next restart tries again.
void Log::fail() {
    // Put together before close, which could replace the errno of the failed call.
    const std::string reason = systemFailure("write", "log file " + settings_.path).text;
    close();
    if (!std::exchange(failed_, true)) (void)!::write(STDERR_FILENO, (reason + "\n").c_str(), reason.size() + 1);
}

// The line is built in one piece and written under the lock, so lines of different threads don't
// mix.
void Log::write(std::string_view text) {
    const std::scoped_lock lock(mutex_);
    if (failed_) return;
    if ((descriptor_ < 0 || lines_ > settings_.lines) && !open()) return fail();
    std::string line = lines_++ ? "" : "PID#\t" + std::to_string(::getpid()) + "\n";
    line += timeNow("%c") + std::string(static_cast<std::size_t>(tabs()), '\t') + std::string(text) + "\n";
    // The system may take only part of the line, so the loop goes on with the rest; an interrupted
    // call is repeated.
    for (std::string_view rest = line; !rest.empty();) {
        const ssize_t written = ::write(descriptor_, rest.data(), rest.size());
        if (written < 0 && errno != EINTR) return fail();
        if (written > 0) rest.remove_prefix(static_cast<std::size_t>(written));
    }
}

Logger::Logger(std::string_view name, Log& log) : log_(log) {
    // Read once, here: a level changed later applies to new loggers only. A 0 means not set and
    // gives 3.
    const std::uint32_t level = configuredNumber(name);
    level_ = static_cast<int>(level ? level : DefaultLevel);
}

void Logger::write(int level, std::string_view text, const std::vector<std::string>& values) const {
    if (level <= level_) log_.write(substitute(text, values));
}

LoggedScope::LoggedScope(const Logger& logger, int level, std::string_view entry, std::string exit)
    : logger_(logger), level_(level), exit_(std::move(exit)) {
    if (!entry.empty()) logger_.write(level_, entry);
    // After the entry is written, and taken back before the exit is, so both stand in the same
    // column and only what lies between is indented. The scope must end on the thread it began on.
    ++tabs();
}

LoggedScope::~LoggedScope() {
    --tabs();
    // An exception that left a destructor would end the program.
    try {
        if (!exit_.empty()) logger_.write(level_, exit_);
    } catch (...) {
        // Another failure may be under way.
    }
}

void logFailure(const std::exception_ptr& failure, Log& log) noexcept {
    try {
        std::rethrow_exception(failure);
    } catch (const std::exception& known) {
        // Needs a try of its own, because the handlers below don't catch what is thrown inside
        // this one.
        try {
            log.write(known.what());
            // std::throw_with_nested adds std::nested_exception as a second base, which this cast
            // finds. The causes follow from the outermost inwards.
            if (const auto* nested = dynamic_cast<const std::nested_exception*>(&known); nested && nested->nested_ptr())
                logFailure(nested->nested_ptr(), log);
        } catch (...) {
            // A log that fails takes nothing with it.
        }
    } catch (...) {
        log.write("An unknown failure.");
    }
}

}  // namespace platform
