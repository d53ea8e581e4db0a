/*
 * Writes diagnostic lines to a file, to standard output or to both, steered by one state object
 * that all functions share. The ini settings have to be read before the start, because the choice
 * between a new file and appending is made there. Ordinary lines pass through one local function,
 * which drops them unless the trace runs and isn't suspended; the crash line goes straight to the
 * descriptor. Stopping closes the file but keeps the switches for another start.
 */
#include "builder/language/trace.h"

#include <errno.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <filesystem>

#include "builder/language/installation.h"
#include "builder/language/strings.h"
#include "platform/paths/paths.h"
#include "platform/settings/settings.h"

namespace language {
namespace {

using Clock = std::chrono::steady_clock;

struct Trace {
    std::FILE* file = nullptr;
    int descriptor = -1;  // of the file
    bool started = false, suspended = false;
    bool withTime = true, flush = true, truncate = true, console = false;
    Clock::time_point captured{};
};
Trace trace;

void write(const std::string& text) {
    if (!trace.started || trace.suspended) return;
    char time[32] = "";
    if (trace.withTime) {
        const std::time_t now = std::time(nullptr);
        std::tm local{};
        localtime_r(&now, &local);
        std::strftime(time, sizeof time, "[%Y-%m-%d %H:%M:%S] ", &local);
    }
    if (trace.file) {
        std::fprintf(trace.file, "%s%s", time, text.c_str());
        if (trace.flush) std::fflush(trace.file);
    }
    if (trace.console) std::fputs(text.c_str(), stdout);
}

// Keeps the last trace under the next free number: APP.LOG becomes APP.001, APP.002 ...
void keepOld(const std::string& path) {
    // With an error_code a failed check or copy is passed over, and the trace starts all the same.
    std::error_code error;
    if (!std::filesystem::exists(path, error)) return;
    const CFileNameString parts(path);
    int last = 0;
    const std::string folder = parts.GetDir(false);
    for (const auto& entry : std::filesystem::directory_iterator(folder.empty() ? "." : folder, error)) {
        const std::string extension = entry.path().extension().string();
        if (entry.path().stem() == parts.GetFileName() && extension.size() > 1 &&
            extension.find_first_not_of("0123456789", 1) == std::string::npos)
            last = std::max(last, std::atoi(extension.c_str() + 1));
    }
    // One above the highest number found, so gaps stay: beside APP.001 and APP.007 the copy
    // becomes APP.008.
    char extension[16];
    std::snprintf(extension, sizeof extension, ".%03d", last + 1);
    std::filesystem::copy_file(path, parts.GetDir(true) + parts.GetFileName() + extension, error);
}

}  // namespace

void lwlog_TraceReadINI() {
    const platform::IniFile file(GetLoomwrightIniFileName());
    const auto path = file.get("Trace", "PathAndFileName");
    if (!path) return;
    const auto number = [&file](const char* key, std::int64_t otherwise) {
        return file.number("Trace", key, otherwise);
    };
    // The default -1 matches none of these tests, so a missing key leaves its switch as it was.
    // Truncate differs: its default is 0, so a missing key means appending.
    if (number("Flush", -1) == 0) trace.flush = false;
    if (number("Time", -1) == 0) trace.withTime = false;
    if (number("Console", -1) == 1) trace.console = true;
    if (number("Truncate", 0) == 0) trace.truncate = false;
    // A name without a folder goes beside the ini file, not into the current directory.
    const bool bare = CFileNameString(*path).GetDir(false).empty();
    if (number("Run", -1) == 1) lwlog_TraceStart(bare ? CFileNameString(file.path()).GetDir(true) + *path : *path);
}

void lwlog_TraceStart(const std::string& file) {
    if (trace.started) return;
    trace.captured = Clock::now();
    const std::string path =
        file.empty() ? GetLocalRenditionDataPath(true) + program_invocation_short_name + ".LOG" : file;
    if (trace.truncate) keepOld(path);
    // A failed open still counts as started; lines then go to the console alone, if that is on.
    trace.file = std::fopen(path.c_str(), trace.truncate ? "w" : "a");
    trace.descriptor = trace.file ? fileno(trace.file) : -1;
    trace.started = true;
    trace.suspended = false;
}

void lwlog_Trace(const char* format, ...) {
    if (!trace.started || trace.suspended) return;
    std::va_list arguments;
    va_start(arguments, format);
    write(formatted(format, arguments));
    va_end(arguments);
}

bool lwlog_TraceWithTime(bool withTime) {
    return trace.withTime = withTime;
}

void lwlog_TraceSuspend(bool suspend) {
    // Written before the flag is set and, below, after it is cleared, because write drops lines
    // while suspended.
    if (suspend) write("Log suspended.\n");
    trace.suspended = suspend;
    if (!suspend) write("Log restarted.\n");
}

void lwlog_TraceFlush(bool flush) {
    write("Log Flush = " + std::to_string(flush) + ".\n");
    trace.flush = flush;
}

void lwlog_TraceClockCapture(const std::string& text) {
    write("[Clock Capture]\n" + text);
    // Taken after the line is written, so that the writing isn't part of the measured time.
    trace.captured = Clock::now();
}

void lwlog_TraceClockDuration(const std::string& text) {
    // The starting point stays as it is, so several durations can be measured from one capture, or
    // from the start of the trace.
    const double seconds = std::chrono::duration<double>(Clock::now() - trace.captured).count();
    lwlog_Trace("[Clock Duration]  %3lf seconds \n%s", seconds, text.c_str());
}

void lwlog_TraceCrash(const char* line, std::size_t length) noexcept {
    // Goes past the stream's buffer, so with flushing off, earlier lines may not be in the file
    // yet. Suspension doesn't hold it back. The :: picks the system call over the local write.
    if (trace.descriptor >= 0 && ::write(trace.descriptor, line, length) < 0) return;  // there is nobody to tell
}

void lwlog_TraceStop() {
    write("Log stopped.\n" + std::string(51, '-') + "\n");
    if (trace.file) std::fclose(trace.file);
    trace.file = nullptr;
    // Reset so that a crash after the stop doesn't write to a descriptor that is closed or belongs
    // to another file by then.
    trace.descriptor = -1;
    trace.started = trace.suspended = false;
}

}  // namespace language
