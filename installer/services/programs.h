// Other programs, services, and what the system tells of itself.
//
//     const int code = machine.programs.run("/opt/mirvane/bin/quellmark -unregserver", {.waits = true});
//
// A command is split at blanks, with double quotes around what belongs together. No shell sees it. A program's path may
// have blanks without quotes, if there is such a file.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "installer/services/format.h"
#include "installer/services/log.h"
#include "installer/services/userinterface.h"

namespace installer {

struct Machine;

struct Launch {
    bool waits = false;
    bool inOwnFolder = false;          // unless the command ends in "|startinfolder:" and a folder
    bool clearsConfiguration = false;  // when it fails, the run's configuration hasn't succeeded
};

struct ProcessRun {
    std::string program{}, arguments{};
    std::string expectedExitCode = "ANY";
    std::string wait = "YES";
    std::string timeoutSeconds = "0";  // 0: none
};

enum class ServiceStop { NoManager = -1, NoService = 0, Stopped = 1, Refused = 2, Unreadable = 3, StillStopping = 4 };
enum class ServiceRemoval { NoManager = -1, NoService = 0, Removed = 1, Refused = 2 };

class Programs {
  public:
    explicit Programs(Machine& machine) : machine_(machine) {}
    Programs(const Programs&) = delete;

    // The exit code, -1 when it can't be started. 3010 asks for a restart and is a success. The end by a signal is 128
    // and its number. LAST_EXIT_CODE has the code afterwards.
    int run(const std::string& command, const Launch& how = {}) const;
    // 0 done, 1 with a warning in the log, -1 not started.
    int runProcess(const ProcessRun& process) const;
    // The command that opens a file with its program, or a folder; "" when nothing does.
    std::string openCommand(const std::string& file) const;
    // Programs register themselves; libraries can't be registered.
    bool registerServerFile(const std::string& file, bool unregister) const;

    // Services are systemd's.
    ServiceStop stopService(const std::string& name) const;
    ServiceRemoval removeService(const std::string& name) const;  // stops and disables it
    std::string serviceDisplayName(const std::string& name) const;
    std::vector<std::string> services() const;  // shown names of those that run
    // Of the services whose names stand in the first lines of these files, those that run.
    std::vector<std::string> listedServices(const std::vector<std::string>& files) const;
    std::vector<std::string> processNames() const;  // in lower case
    std::vector<std::string> running() const;       // processes and services
    std::vector<std::string> findLogFiles(const std::string& folder, const std::string& text) const;

    // The system.
    std::string osName() const;
    std::string osMajorVersion() const;
    std::string osMinorVersion() const;
    std::string servicePackName() const;  // there are none
    std::string computerName() const;
    std::string userName() const;
    std::string systemLanguageId() const;  // "0407"
    bool isAsianSystemLocale() const;
    std::string localeName() const;  // "de_DE"

    // The environment of this program and of those that it starts. Names are put in capitals.
    std::optional<std::string> environmentVariable(const std::string& name, bool quiet = false) const;
    bool setEnvironmentVariable(const std::string& name, const std::string& value) const;  // empty: removes it

  private:
    void log(Entry entry, const char* key, Values values, Detail detail = Detail::No) const;
    void logNotStarted(Entry entry, int reason, const std::string& command) const;
    void logService(const char* prefix, const char* reason, const std::string& name) const;
    int finished(const std::string& command, int code, const Launch& how) const;

    Machine& machine_;
};

}  // namespace installer
