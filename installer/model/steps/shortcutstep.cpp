// Steps on shortcuts, which are desktop entries, and on the windows of folders.
#include <cctype>

#include "installer/model/steps/kinds.h"
#include "installer/model/steps/specialfolders.h"
#include "installer/services/textutilities.h"

namespace installer {

namespace {

using Code = ShortcutStep::Code;

std::string folderPath(const ShortcutStep& step, Machine& machine) {
    if (isSpecialFolder(step.folder)) return folderOf(machine, step.folder);
    return machine.files.fullPath(step.folder).value_or("");
}

std::string entryPath(const std::string& folder, const std::string& name) {
    return name.ends_with(".desktop") ? folder + "/" + name : folder + "/" + name + ".desktop";
}

// A value ends with its line; backslashes begin what can't stand in it.
std::string escaped(std::string_view value) {
    std::string text;
    for (const char character : value) {
        if (character == '\\')
            text += "\\\\";
        else if (character == '\n')
            text += "\\n";
        else if (character != '\r')
            text += character;
    }
    return text;
}

// The target may have arguments behind the program, whose path may have blanks.
std::string commandLine(const std::string& target, Machine& machine) {
    std::string program = target, arguments;
    if (!machine.files.fileExists(target)) {
        std::size_t end = target.starts_with('"') ? target.find('"', 1) : target.find(' ');
        if (target.starts_with('"')) {
            program = target.substr(1, end == std::string::npos ? end : end - 1);
            if (end != std::string::npos) ++end;
        } else {
            while (end != std::string::npos && !machine.files.fileExists(target.substr(0, end)))
                end = target.find(' ', end + 1);
            if (end == std::string::npos) end = target.find(' ');
            program = target.substr(0, end);
        }
        if (end != std::string::npos) arguments = target.substr(std::min(end, target.size()));
    }
    std::string quoted;
    for (const char character : program) {
        if (std::string_view("\"`$\\").find(character) != std::string_view::npos) quoted += '\\';
        quoted += character;
        if (character == '%') quoted += '%';
    }
    return '"' + quoted + '"' + replaceSubstrings(arguments, "%", "%%");
}

std::string desktopEntry(const ShortcutStep& step, Machine& machine) {
    std::string text = "[Desktop Entry]\nType=Application\n";
    const auto line = [&](const char* key, const std::string& value) {
        if (!value.empty()) text += std::string(key) + "=" + escaped(value) + "\n";
    };
    line("Name", step.title.empty() ? step.linkName : step.title);
    line("Exec", commandLine(step.target, machine));
    line("Path", step.startIn);
    line("Icon", step.iconFile);
    line("Categories", "Office;");
    return text;
}

bool create(const ShortcutStep& step, const StepRun& run) {
    Machine& machine = run.machine;
    const std::string folder = folderPath(step, machine);
    const std::string path = entryPath(folder, step.linkName);
    const std::vector<std::string> made = missingFolders(machine, folder);
    const bool created = !folder.empty() && !step.linkName.empty() && machine.files.makeFolder(folder) &&
                         machine.files.write(path, desktopEntry(step, machine));
    machine.log.write(Unit::Others, created ? Entry::Message : Entry::Error,
                      machine.texts.format(created ? "IDS_MSG_SUCCESS_CREATE_SHORTCUT" : "IDS_MSG_ERR_CREATE_SHORTCUT",
                                           {step.linkName, folder.empty() ? step.folder : folder}));
    if (!created) return false;
    run.recordFolders(made);
    run.record(SystemStep{{}, path, SystemStep::Code::DeleteFile});
    return true;
}

bool remove(const ShortcutStep& step, const StepRun& run) {
    Machine& machine = run.machine;
    const std::string folder = folderPath(step, machine);
    const bool removed = machine.files.deleteFile(entryPath(folder, step.linkName)).has_value();
    machine.log.write(Unit::Others, removed ? Entry::Message : Entry::Error,
                      machine.texts.format(removed ? "IDS_MSG_SUCCESS_REMOVE_SHORTCUT" : "IDS_MSG_ERR_REMOVE_SHORTCUT",
                                           {step.linkName, folder}));
    return removed;
}

// The title is the new name.
bool rename(const ShortcutStep& step, const StepRun& run) {
    const std::string folder = folderPath(step, run.machine);
    const std::string from = entryPath(folder, step.linkName), to = entryPath(folder, step.title);
    if (!run.machine.files.fileExists(from)) return true;
    if (step.title.empty() || !run.machine.files.renameFile(from, to)) return false;
    run.record(SystemStep{to, from, SystemStep::Code::RenameFile});
    return true;
}
bool renameFolder(const ShortcutStep& step, const StepRun& run) {
    const std::string from = folderPath(step, run.machine);
    if (!run.machine.files.folderExists(from)) return true;
    const std::string to = run.machine.files.pathPart(run.machine.files.stripTrailingSlash(from)) + step.title;
    if (step.title.empty() || !run.machine.files.renameFolder(from, to)) return false;
    run.record(SystemStep{to, from, SystemStep::Code::RenameFolder});
    return true;
}

bool show(const ShortcutStep& step, const StepRun& run) {
    const std::string command = run.machine.programs.openCommand(folderPath(step, run.machine));
    return command.empty() || run.machine.programs.run(command) != -1;
}

}  // namespace

StepStatus apply(const ShortcutStep& step, const StepRun& run) {
    switch (step.code) {
        case Code::None:
            break;
        case Code::ShowFolder:
        case Code::ShowFolderMinimized:
            return statusOf(show(step, run));
        case Code::Create:
            return statusOf(create(step, run));
        case Code::Delete:
            return statusOf(remove(step, run));
        case Code::Rename:
            return statusOf(rename(step, run));
        case Code::RenameFolder:
            return statusOf(renameFolder(step, run));
    }
    return StepStatus::Done;
}

std::string text(const ShortcutStep& step) {
    switch (step.code) {
        case Code::ShowFolder:
            return "Show " + step.folder + " folder ";
        case Code::ShowFolderMinimized:
            return "show " + step.folder + " folder  minimized";
        case Code::Create: {
            const std::string text = "Create shortcut " + step.title + " to file " + step.target + " in folder " +
                                     step.folder + " as link " + step.linkName;
            if (!step.startIn.empty()) return text + " using start in folder " + step.startIn;
            if (step.iconFile.empty()) return text;
            return text + ", icon executable = " + step.iconFile + " , index = " + std::to_string(step.iconIndex);
        }
        case Code::Delete:
            return "Delete shortcut " + step.linkName + " from folder " + step.folder;
        default:
            return {};
    }
}

}  // namespace installer
