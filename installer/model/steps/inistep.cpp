// Steps on entries of ini files.
#include <algorithm>

#include "installer/model/steps/kinds.h"
#include "platform/text/text.h"

namespace installer {

namespace {

using Code = IniStep::Code;

bool createEntry(const IniStep& step, const StepRun& run) {
    const std::vector<std::string> made = missingFolders(run.machine, run.machine.files.pathPart(step.file));
    if (!run.machine.ini.write(step.file, step.section, step.entry, step.value)) return false;
    run.recordFolders(made);
    for (const Code code : {Code::DeleteEmptyFile, Code::DeleteEmptySection, Code::DeleteEntry}) {
        IniStep undo = step;
        undo.code = code;
        run.record(undo);
    }
    return true;
}

bool deleteEntry(const IniStep& step, const StepRun& run) {
    return run.machine.ini.write(step.file, step.section, step.entry, "").has_value();
}

bool deleteSection(const IniStep& step, const StepRun& run) {
    return run.machine.ini.write(step.file, step.section, "", "").has_value();
}

bool deleteEmptySection(const IniStep& step, const StepRun& run) {
    const std::vector<std::string> lines = run.machine.ini.readSection(step.file, step.section);
    const bool isEmpty =
        std::ranges::all_of(lines, [](const std::string& line) { return platform::trim(line).empty(); });
    return !isEmpty || deleteSection(step, run);
}

bool deleteFile(const IniStep& step, const StepRun& run) {
    return run.machine.files.deleteFile(step.file).has_value();
}

bool deleteEmptyFile(const IniStep& step, const StepRun& run) {
    if (run.takesBack && run.machine.files.fileSize(step.file).value_or(1) > 0) return true;
    return run.machine.files.deleteFileIfEmpty(step.file).has_value();
}

}  // namespace

StepStatus apply(const IniStep& step, const StepRun& run) {
    // Whatever should go from a file has gone with it.
    if (step.code != Code::CreateEntry && run.takesBack && !run.machine.files.fileExists(step.file))
        return StepStatus::Done;
    switch (step.code) {
        case Code::None:
            break;
        case Code::CreateEntry:
            return statusOf(createEntry(step, run));
        case Code::DeleteEntry:
            return statusOf(deleteEntry(step, run));
        case Code::DeleteEmptySection:
            return statusOf(deleteEmptySection(step, run));
        case Code::DeleteSection:
            return statusOf(deleteSection(step, run));
        case Code::DeleteFile:
            return statusOf(deleteFile(step, run));
        case Code::DeleteEmptyFile:
            return statusOf(deleteEmptyFile(step, run));
    }
    return StepStatus::Done;
}

std::string text(const IniStep& step) {
    const std::string entry = step.entry + " = " + step.value;
    switch (step.code) {
        case Code::CreateEntry:
            return "Create entry " + entry + " in section " + step.section + " in ini file " + step.file;
        case Code::DeleteEntry:
            return "Delete entry " + entry + " from section " + step.section + " from ini file " + step.file;
        case Code::DeleteSection:
            return "Delete section " + step.section + " from ini file " + step.file;
        default:
            return {};
    }
}

}  // namespace installer
