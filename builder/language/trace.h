// A diagnostic trace of the builder's programs: lines in one file, off until it is started, by a program or by section
// "Trace" of the builder's ini file (PathAndFileName, Run, Time, Flush, Console, Truncate).
#pragma once

#include <cstddef>
#include <string>

namespace language {

void lwlog_TraceReadINI();
// Starts once. Without a name the file is that of the program with ".LOG", in the user's data directory.
void lwlog_TraceStart(const std::string& file = {});
void lwlog_Trace(const char* format, ...) __attribute__((format(printf, 1, 2)));
bool lwlog_TraceWithTime(bool withTime);
void lwlog_TraceSuspend(bool suspend);
void lwlog_TraceFlush(bool flush);
void lwlog_TraceClockCapture(const std::string& text);
void lwlog_TraceClockDuration(const std::string& text);
void lwlog_TraceStop();
// The last line of a program that crashes, written at once and with nothing that a signal handler may not call.
void lwlog_TraceCrash(const char* line, std::size_t length) noexcept;

}  // namespace language
