// Starting programs, with what the log and the run's facts keep of it.
#include "installer/services/programs.h"

#include <algorithm>
#include <cerrno>
#include <cstdlib>

#include "installer/services/machine.h"
#include "installer/services/paths.h"
#include "installer/services/process.h"
#include "installer/services/textutilities.h"
#include "platform/text/text.h"

namespace installer {
namespace {

constexpr std::string_view FolderMark = "|startinfolder:";
constexpr int RestartCode = 3010;
constexpr int NotStarted = -1;

ConfigurationState stateAfter(int code, const RunFacts& run) {
    if (code == 0) return ConfigurationState::Succeeded;
    if (code == -1) return ConfigurationState::Warned;
    if (code < 0) return run.configuration;
    return code == 1 && !run.configuresStrictly ? ConfigurationState::Succeeded : ConfigurationState::Failed;
}

// A command that begins with "./" or "../" is meant from the setup folder on.
std::string fromSetupFolder(std::string command, const std::string& setupFolder) {
    const std::string start = paths::withSlashes(command.substr(0, 3));
    if (start.starts_with("./")) return setupFolder + command.substr(2);
    return start == "../" ? paths::ensureSlash(paths::resolve(setupFolder + "..")) + command.substr(3) : command;
}

}  // namespace

void Programs::log(Entry entry, const char* key, Values values, Detail detail) const {
    machine_.log.write(Unit::Others, entry, machine_.texts.format(key, values), detail);
}

// `entry`: how serious it is.
void Programs::logNotStarted(Entry entry, int reason, const std::string& command) const {
    const std::string text =
        machine_.texts.text("IDS_PREFIX_REG_ERRCODE") + machine_.texts.text("IDS_ERR_LAUNCHCMD_FAIL");
    machine_.log.write(Unit::Others, entry, format(text, {reason, command}));
}

int Programs::run(const std::string& fullCommand, const Launch& how) const {
    const std::size_t mark = fullCommand.find(FolderMark);
    const std::string command =
        fromSetupFolder(fullCommand.substr(0, mark), paths::ensureSlash(paths::withSlashes(machine_.run.setupFolder)));
    const std::vector<std::string> arguments = splitCommand(command);
    ProcessStart start{.isWaitedFor = how.waits};
    if (mark != fullCommand.npos)
        start.folder = paths::withSlashes(fullCommand.substr(mark + FolderMark.size()));
    else if (how.inOwnFolder && !arguments.empty() && arguments[0].find('/') != arguments[0].npos)
        start.folder = paths::folder(arguments[0]);

    Result<Process> process = Process::start(arguments, start);
    if (!process) {
        const int reason = process.error().number;
        logNotStarted(Entry::Error, reason, command);
        machine_.macros.setMacro("LAST_EXIT_CODE", std::to_string(reason), true);
        log(Entry::Error, "IDS_ERR_EXIT_CODE", {reason});
        return NotStarted;
    }
    if (!how.waits) {
        process->leaveAlone();
        log(Entry::Message, "IDS_MSG_LAUNCHCMD_SUCCESS", {command});
        return 0;
    }
    const std::optional<int> code = process->wait([this] { machine_.user.idle(); });
    machine_.macros.setMacro("LAST_EXIT_CODE", std::to_string(code.value_or(ECHILD)), true);
    if (code) return finished(command, *code, how);
    log(Entry::Error, "IDS_ERR_LAUNCHCMD_FAIL", {command});
    return NotStarted;
}

int Programs::finished(const std::string& command, int code, const Launch& how) const {
    RunFacts& run = machine_.run;
    const bool isConfiguring = run.configuring;
    const bool needsRestart = !isConfiguring && code == RestartCode;
    if (isConfiguring) run.configuration = stateAfter(code, run);
    if (needsRestart) run.restartNeeded = true;
    const int result = isConfiguring || needsRestart ? 0 : code;
    if (result != 0 && how.clearsConfiguration) run.configurationSucceeded = false;
    if (result == 0)
        log(Entry::Message, "IDS_MSG_LAUNCHCMD_SUCCESS", {command});
    else
        log(Entry::Error, "IDS_ERR_LAUNCHCMD_FAIL", {command});
    if (result != 0) log(Entry::Error, "IDS_ERR_EXIT_CODE", {code});
    if (needsRestart) log(Entry::Message, "IDS_MSG_MS_INSTALLER_REBOOT", {command, code});
    return result;
}

int Programs::runProcess(const ProcessRun& run) const {
    const std::string command = run.program + (run.arguments.empty() ? "" : " " + run.arguments);
    const bool waits = run.wait != "NO";
    Result<Process> process = Process::start(splitCommand(command), {.hasTimeOut = true, .isWaitedFor = waits});
    if (!process) {
        logNotStarted(Entry::Warning, process.error().number, command);
        return NotStarted;
    }
    if (!waits) {
        process->leaveAlone();
        log(Entry::Message, "IDS_MSG_LAUNCHCMD_SUCCESS", {command});
        return 0;
    }
    const std::chrono::seconds timeOut(std::atol(run.timeoutSeconds.c_str()));
    const std::optional<int> code = process->wait([this] { machine_.user.idle(); }, timeOut);
    if (!code) {
        log(Entry::Warning, "IDS_ERR_LAUNCHCMD_FAIL", {command});
        return NotStarted;
    }
    log(Entry::Message, "IDS_MSG_LAUNCHCMD_SUCCESS", {command});
    const bool isExpected = run.expectedExitCode == "ANY" || std::atoi(run.expectedExitCode.c_str()) == *code;
    if (!isExpected) log(Entry::Warning, "IDS_ERR_APP_EXIT_CODE", {*code, run.expectedExitCode});
    if (process->wasEnded()) log(Entry::Warning, "IDS_MSG_APP_TERMINATED", {command, timeOut.count()});
    return isExpected && !process->wasEnded() ? 0 : 1;
}

std::string Programs::openCommand(const std::string& file) const {
    const std::string name = machine_.files.fileNamePart(file);
    const std::size_t dot = name.rfind('.');
    const Result<std::string> path = machine_.files.fullPath(file);
    if (!path || path->find('"') != path->npos) return {};
    const std::string quoted = "\"" + *path + "\"";
    const bool hasDisplay = std::getenv("DISPLAY") || std::getenv("WAYLAND_DISPLAY");
    const std::string usual = hasDisplay ? "xdg-open " + quoted : "";
    if (machine_.files.folderExists(*path)) return usual;
    if (dot == name.npos) return {};
    const std::string extension = name.substr(dot), root = "HKEY_CLASSES_ROOT\\";
    const Settings& settings = machine_.settings;
    const std::string type = settings.valueIfAny(root + extension, "(Default)");
    std::string command = type.empty() ? "" : settings.valueIfAny(root + type + "\\Shell\\Open\\Command", "(Default)");
    if (command.empty()) return usual;
    if (const std::size_t place = command.rfind('%'); place != command.npos) {
        const bool isQuoted = std::count(command.begin(), command.begin() + place, '"') % 2;
        return command.replace(place, 2, isQuoted ? *path : quoted);
    }
    return toLower(extension).starts_with(".htm") ? command + " " + quoted : std::string();
}

bool Programs::registerServerFile(const std::string& file, bool unregister) const {
    const std::string name = machine_.files.fileNamePart(file);
    const std::string command = "\"" + file + (unregister ? "\" -unregserver" : "\" -regserver");
    log(Entry::Message, "IDS_MSG_REGISTER_FILE", {command});
    if (!name.ends_with(".so") && name.find(".so.") == name.npos) return run(command, {.waits = true}) == 0;
    log(Entry::Error, "IDS_ERR_LAUNCHCMD_FAIL", {command});
    return false;
}

std::vector<std::string> Programs::findLogFiles(const std::string& folder, const std::string& text) const {
    std::vector<std::string> found;
    for (const std::string& path :
         machine_.files.fileList(paths::ensureSlash(folder) + "logs").value_or(std::vector<std::string>()))
        if (path.find(text) != path.npos) found.push_back(path);
    return found;
}

}  // namespace installer
