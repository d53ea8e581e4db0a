// The log of API calls that the settings can switch on, one line for each call: its name, the connection, what the
// caller passed. Passwords and tickets never reach it. While it is off a call pays one test of a flag.
//
// Settings, section "Quellmark DataServer":
//   queryLogFile       the file; without it there is no trace
//   AnnotateLog        not 0: the time of the start goes into the file's name
//   LogLevel           0 failures, 1 calls (default), 2 also streams, programs and lists
//   LogFunctionSubset  numbers of the operations to write, separated by commas; all without it
//   LogDisplayDepth    the deepest call to write: 1 (default) are the caller's own calls
//   LogFunctionNames   0 writes operations as numbers
//   LogTiming          not 0: adds how long each call took; LogTdrvFunctions: and how long the driver needed of it
//   LogDisplayCodes    bit 4: every line is on disk before the call goes on
//   maxLogSize         in KB; a file that has grown beyond it starts anew
#pragma once

#include <chrono>
#include <cstdint>
#include <cstdio>
#include <initializer_list>
#include <memory>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>

#include "dataserver/api/operation.h"
#include "dataserver/api/records.h"
#include "dataserver/util/opcodes.h"

namespace qmds::api {

class Trace {
  public:
    enum Level { Failures, Calls, Details };

    // Reads the settings and opens the file. Without one, or when it can't be written, the trace is off.
    Trace();

    bool on() const { return file_ != nullptr; }
    bool selects(Operation operation, unsigned depth) const { return on() && isSelected(operation, depth); }
    bool details() const { return on() && level_ >= Details; }
    bool timesDrivers() const { return timesDrivers_; }

    // A line of its own, such as "# Object Cache statistics: ...".
    void note(std::string_view line);

    // One call; its line is written when it ends.
    class Call {
      public:
        Call(Trace& trace, Operation operation, QmdsConnection connection, std::string arguments);
        void end(QmdsStatus status, std::string_view failure);

      private:
        Trace& trace_;
        Operation operation_;
        QmdsConnection connection_;
        std::string arguments_;
        std::chrono::steady_clock::time_point start_;
        double driverSeconds_;
    };
    void addDriverTime(double seconds) { driverSeconds_ += seconds; }

  private:
    bool isSelected(Operation operation, unsigned depth) const;

    struct Closer {
        void operator()(std::FILE* file) const { std::fclose(file); }
    };
    std::unique_ptr<std::FILE, Closer> open(const std::string& path, bool append);

    std::string path_;
    std::unique_ptr<std::FILE, Closer> file_;
    int level_ = Calls;
    unsigned depth_ = 1;
    std::set<int> subset_;
    bool names_ = true;
    bool times_ = false;
    bool timesDrivers_ = false;
    bool commits_ = false;
    std::int64_t maxBytes_ = 0;
    double driverSeconds_ = 0;
};

// An argument with its label: USER "ann".
struct Labelled {
    const char* label;
    const char* text;
};
// The same for a text that nobody may read: PASSWORD "*****".
struct Secret {
    const char* label;
    const char* text;
};
// A data-source string: shown without the passwords in it.
struct Source {
    const char* text;
};
struct IdList {
    const QmdsId* ids;  // ends with 0
};

// Each adds a blank and the argument. Results that the call has yet to write show nothing.
void show(std::string& line, long long number);
void show(std::string& line, const char* text);
void show(std::string& line, Labelled argument);
void show(std::string& line, Secret argument);
void show(std::string& line, Source source);
void show(std::string& line, IdList list);
void show(std::string& line, const QmdsDimension* record);
void show(std::string& line, const QmdsLevel* record);
void show(std::string& line, const QmdsCategory* record);
void show(std::string& line, const QmdsMeasure* record);
void show(std::string& line, const QmdsCurrency* record);
void show(std::string& line, const QmdsExchangeRate* record);
inline void show(std::string&, const void*) {}
template <class Output>
requires(!std::is_const_v<Output>) void show(std::string&, Output*) {}

// For the lines that only a detailed trace has.
std::string describeIds(std::span<const QmdsId> ids);
// Texts behind one of the `secret` tokens are starred, and so are all enciphered ones.
std::string describeMessage(const std::uint8_t* message, std::initializer_list<unsigned> secret = {});
std::string describeProgram(std::span<const std::uint8_t> program, Kind kind);

}  // namespace qmds::api
