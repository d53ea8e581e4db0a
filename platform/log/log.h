// A log in several text files, of which the newest remain: "Framewell_20240229_0001.log".
//
//     const Logger logger("Sources");                     // has its detail level in the settings
//     logger.write(2, "%1 rows of %2", {"1720", "sales.csv"});
//     const LoggedScope scope(logger, 3, "Opening", "Opened");   // what is logged meanwhile is indented
//
// Several threads and processes may write at once; each process has files of its own. What can't be written is told on
// standard error once, and stops nothing.
#pragma once

#include <exception>
#include <mutex>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

#include "platform/result.h"

namespace platform {

// Where the log lies and how much of it stays. In the settings: section "Logging", the user's before the machine's.
struct LogSettings {
    static constexpr unsigned LeastLines = 1000, MostLines = 100000, LeastFiles = 100, MostFiles = 1000;

    std::string path;        // "folder/Framewell.log": the names of the files begin and end so
    unsigned lines = 10000;  // messages in a file
    unsigned files = LeastFiles;

    static LogSettings read();
    // Refuses what is out of range, and a folder that can't be made.
    Result<void> store() const;
};

class Log {
  public:
    // Its first file is made with the first line.
    explicit Log(LogSettings settings) : settings_(std::move(settings)) {}
    ~Log();
    Log(const Log&) = delete;
    Log& operator=(const Log&) = delete;
    // The process's, as the settings say.
    static Log& ofProcess();

    void write(std::string_view text);
    // Goes on in a new file, by these settings.
    void restart(LogSettings settings);
    std::vector<std::string> files() const;  // that this one has made

  private:
    bool open();
    void close();
    void fail();

    mutable std::mutex mutex_;
    LogSettings settings_;
    std::vector<std::string> files_;
    int descriptor_ = -1;
    unsigned lines_ = 0;
    bool failed_ = false;
};

class Logger {
  public:
    explicit Logger(std::string_view name, Log& log = Log::ofProcess());
    // Written when the logger's detail level is at least this one. "%1" to "%9", "%A" to "%G" stand for the values.
    void write(int level, std::string_view text, const std::vector<std::string>& values = {}) const;

  private:
    Log& log_;
    int level_;
};

class LoggedScope {
  public:
    LoggedScope(const Logger& logger, int level, std::string_view entry, std::string exit);
    ~LoggedScope();
    LoggedScope(const LoggedScope&) = delete;
    LoggedScope& operator=(const LoggedScope&) = delete;

  private:
    const Logger& logger_;
    int level_;
    std::string exit_;
};

// A failure with a number that belongs to a component: "{UT:800} Can't write".
class NumberedError : public std::runtime_error {
  public:
    NumberedError(const std::string& component, unsigned number, const std::string& text)
        : std::runtime_error("{" + component + ":" + std::to_string(number) + "} " + text) {}
};

// Writes a failure and then each of its causes (std::throw_with_nested). Never throws.
void logFailure(const std::exception_ptr& failure, Log& log = Log::ofProcess()) noexcept;

}  // namespace platform
