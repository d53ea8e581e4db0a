// Steps on folders, files and macros, and the few that are none of these.
#include <algorithm>
#include <filesystem>
#include <fstream>

#include "installer/model/configuration/configurationfile.h"
#include "installer/model/contentsscript.h"
#include "installer/model/steps/kinds.h"
#include "installer/model/steps/settingsimport.h"

namespace installer {

namespace {

using Code = SystemStep::Code;

bool isEmptyFolder(const std::string& path) {
    std::error_code error;
    return std::filesystem::is_directory(std::filesystem::symlink_status(path, error)) &&
           std::filesystem::is_empty(path, error);
}

bool createFolder(const SystemStep& step, const StepRun& run) {
    const std::vector<std::string> made = missingFolders(run.machine, step.target);
    if (!run.machine.files.makeFolder(step.target)) return false;
    run.recordFolders(made);
    return true;
}
bool deleteFolder(const SystemStep& step, const StepRun& run) {
    return run.machine.files.deleteFolder(step.target, true, true).has_value();
}
bool deleteEmptyFolder(const SystemStep& step, const StepRun& run) {
    if (run.takesBack && !isEmptyFolder(step.target)) return true;
    return run.machine.files.deleteFolder(step.target).has_value();
}
bool renameFolder(const SystemStep& step, const StepRun& run) {
    if (run.takesBack && !run.machine.files.folderExists(step.source)) return true;
    if (!run.machine.files.renameFolder(step.source, step.target)) return false;
    run.record(SystemStep{step.target, step.source, Code::RenameFolder});
    return true;
}

bool isFile(const Machine& machine, const std::string& path) {
    return machine.files.fileExists(path) || machine.files.isFileSymlink(path);
}
bool deleteFile(const SystemStep& step, const StepRun& run) {
    return !isFile(run.machine, step.target) || run.machine.files.deleteFile(step.target).has_value();
}
bool deleteEmptyFile(const SystemStep& step, const StepRun& run) {
    if (run.takesBack && run.machine.files.fileSize(step.target).value_or(1) > 0) return true;
    return run.machine.files.deleteFileIfEmpty(step.target).has_value();
}
bool renameFile(const SystemStep& step, const StepRun& run) {
    if (run.takesBack && !isFile(run.machine, step.source)) return true;
    if (!run.machine.files.renameFile(step.source, step.target)) return false;
    run.record(SystemStep{step.target, step.source, Code::RenameFile});
    return true;
}

// Files that a step makes go again; those that were there stay as the step has left them.
template <class Change>
bool makesFile(const std::string& path, const StepRun& run, const Change& change) {
    const std::vector<std::string> folders = missingFolders(run.machine, run.machine.files.pathPart(path));
    const bool isNew = !isFile(run.machine, path);
    if (!change()) return false;
    run.recordFolders(folders);
    if (isNew) run.record(SystemStep{{}, path, Code::DeleteFile});
    return true;
}
bool copyFile(const SystemStep& step, const StepRun& run) {
    return makesFile(step.target, run, [&] { return run.machine.files.copy(step.source, step.target).has_value(); });
}
bool expandFile(const SystemStep& step, const StepRun& run) {
    return makesFile(step.target, run, [&] { return run.machine.macros.expandMacrosInFile(step.source, step.target); });
}

bool echoInto(Machine& machine, const std::string& text, const std::string& path) {
    const auto failed = [&](const char* key) {
        machine.log.write(Unit::Others, Entry::Error, machine.texts.format(key, {path}));
        return false;
    };
    std::ofstream file(path, std::ios::app);
    if (!file) return failed("IDS_ERR_EXPAND_FILE_OPEN_DEST");
    if (!(file << text).flush()) return failed("IDS_ERR_EXPAND_FILE_WRITE");
    file.close();
    if (!file) return failed("IDS_ERR_EXPAND_FILE_CLOSE");
    machine.log.write(Unit::Others, Entry::Message, machine.texts.format("IDS_ECHO_TOFILE_SUCCESS", {text, path}));
    return true;
}
bool echo(const SystemStep& step, const StepRun& run) {
    const Result<std::string> path = run.machine.files.fullPath(step.target);
    return path && makesFile(*path, run, [&] { return echoInto(run.machine, step.source, *path); });
}

bool setMacro(const SystemStep& step, const StepRun& run) {
    return run.machine.macros.setMacro(step.source, step.target);
}
bool removeMacro(const SystemStep& step, const StepRun& run) {
    run.machine.macros.removeMacro(step.source);
    return true;
}
bool macroFromSettings(const SystemStep& step, const StepRun& run) {
    const std::size_t end = step.target.rfind('\\');
    if (end == std::string::npos || end + 1 == step.target.size()) return false;
    const auto value = run.machine.settings.value(step.target.substr(0, end), step.target.substr(end + 1));
    return value && run.machine.macros.setMacro(step.source, *value);
}

bool showMessage(const SystemStep& step, const StepRun& run) {
    const Texts& texts = run.machine.texts;
    if (!run.package.is(Package::Silent))
        run.machine.user.ask(
            {.title = texts.text("IDS_LIST_INFORMATION"), .text = step.source, .buttons = {texts.text("IDS_OK")}});
    return true;
}
bool restart(const SystemStep&, const StepRun& run) {
    run.machine.run.restartNeeded = true;
    return true;
}
bool backUp(const SystemStep& step, const StepRun& run) {
    return run.machine.files.backUp(step.source).has_value();
}

bool releaseSharedFile(const SystemStep& step, const StepRun& run) {
    const std::optional<int> users = countSharedFile(run.machine, step.target, -1);
    return users && (*users > 0 || deleteFile(step, run));
}
bool releaseSharedServer(const SystemStep& step, const StepRun& run) {
    const std::optional<int> users = countSharedFile(run.machine, step.target, -1);
    return users && (*users > 0 || run.machine.programs.registerServerFile(step.target, true));
}

bool importFile(const SystemStep& step, const StepRun& run) {
    return importSettings(step.source, run);
}

bool removeContentsEntry(const SystemStep& step, const StepRun& run) {
    ContentsScript script(run.machine, step.target);
    const bool removed = script.removeEntry(step.source);
    if (removed && !script.hasEntries()) return deleteFile(step, run);
    return removed;
}

bool configure(const SystemStep& step, const StepRun& run, ConfigurationFile::Run direction) {
    Machine& machine = run.machine;
    const bool isApplied = direction == ConfigurationFile::Run::Apply;
    if (isApplied) run.record(SystemStep{step.source, {}, Code::TakeBackConfiguration});
    const std::string tag = machine.macros.expandPath(run.package.configuration);
    const bool succeeded = ConfigurationFile(machine, step.source, direction, tag).process() == 0;
    machine.log.write(
        Unit::Others, succeeded ? Entry::Message : Entry::Error,
        machine.texts.format(succeeded ? "IDS_MSG_PROCESS_XML_FILE" : "IDS_ERR_PROCESS_XML_FILE", {step.source}));
    return succeeded;
}
bool applyConfiguration(const SystemStep& step, const StepRun& run) {
    return configure(step, run, ConfigurationFile::Run::Apply);
}
bool takeBackConfiguration(const SystemStep& step, const StepRun& run) {
    return configure(step, run, ConfigurationFile::Run::TakeBack);
}

// In the texts "<" stands for the source and ">" for the target. Undo steps are made here and have none.
struct Row {
    Code code;
    std::string_view text;
    bool (*effect)(const SystemStep&, const StepRun&);
};
constexpr Row Rows[] = {
    {Code::CreateFolder, "Create folder >", createFolder},
    {Code::DeleteFolder, "Delete folder >", deleteFolder},
    {Code::DeleteEmptyFolder, "", deleteEmptyFolder},
    {Code::RenameFolder, "Rename folder < to >", renameFolder},
    {Code::DeleteFile, "Delete or Uninstall file >", deleteFile},
    {Code::ReleaseSharedFile, "", releaseSharedFile},
    {Code::RenameFile, "Rename file < to >", renameFile},
    {Code::CopyFile, "Copy file < to  >", copyFile},
    {Code::SetMacro, "Set < = >", setMacro},
    {Code::RemoveMacro, "Unset <", removeMacro},
    {Code::ExpandFile, "Expand macros in file < to >", expandFile},
    {Code::SetEnvironment, "Set environment variable < to >", nullptr},
    {Code::RemoveEnvironment, "", nullptr},
    {Code::ShowMessage, "Messagebox <", showMessage},
    {Code::Echo, "Echo < to file >", echo},
    {Code::Restart, "Reboot System", restart},
    {Code::BackUpFile, "Backup file <", backUp},
    {Code::ImportSettings, "Register from file <", importFile},
    {Code::MacroFromSettings, "Set < = registry string value >", macroFromSettings},
    {Code::ReleaseSharedServer, "", releaseSharedServer},
    {Code::DeleteEmptyFolderToo, "", deleteEmptyFolder},
    {Code::RemoveContentsEntry, "", removeContentsEntry},
    {Code::DeleteEmptyFile, "", deleteEmptyFile},
    {Code::ApplyConfiguration, "", applyConfiguration},
    {Code::TakeBackConfiguration, "", takeBackConfiguration},
};
const Row* rowOf(Code code) {
    const Row* row = std::ranges::find(Rows, code, &Row::code);
    return row == std::end(Rows) ? nullptr : row;
}

}  // namespace

StepStatus apply(const SystemStep& step, const StepRun& run) {
    const Row* row = rowOf(step.code);
    return statusOf(!row || !row->effect || row->effect(step, run));
}

std::string text(const SystemStep& step) {
    std::string text;
    if (const Row* row = rowOf(step.code))
        for (const char character : row->text) {
            if (character == '<')
                text += step.source;
            else if (character == '>')
                text += step.target;
            else
                text += character;
        }
    return text;
}

void StepRun::recordFolders(const std::vector<std::string>& made) const {
    for (const std::string& folder : made) record(SystemStep{{}, folder, Code::DeleteEmptyFolder});
}

std::vector<std::string> missingFolders(Machine& machine, const std::string& folder) {
    std::vector<std::string> missing;
    std::string path = machine.files.fullPath(folder).value_or("");
    for (path = machine.files.stripTrailingSlash(path); path.size() > 1 && !machine.files.folderExists(path);
         path = machine.files.stripTrailingSlash(machine.files.pathPart(path)))
        missing.insert(missing.begin(), path);
    return missing;
}

}  // namespace installer
