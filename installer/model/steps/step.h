// One change of the machine beside the copied files, or what takes it back.
//
//     component.steps.push_back(Step::createEntry("$(APPPATH)/bin/site.ini", "Site", "Owner", "$(OWNER)"));
//     Step::apply(component.steps, Phase::BeforeFiles, package, &component.undo);
//
// A step that changes something adds to a list of undo steps what takes exactly this change back. Undo steps run from
// the last one to the first.
#pragma once

#include <cstdint>
#include <string>
#include <variant>
#include <vector>

#include "installer/model/conditional.h"

namespace installer {

struct SystemStep {
    enum class Code : std::int32_t {
        None = 0,
        CreateFolder = 1,
        DeleteFolder = 2,
        DeleteEmptyFolder = 3,
        RenameFolder = 4,
        DeleteFile = 5,
        ReleaseSharedFile = 6,  // deletes it behind its last user
        RenameFile = 7,
        CopyFile = 8,
        SetMacro = 9,
        RemoveMacro = 10,
        ExpandFile = 11,
        SetEnvironment = 12,  // does nothing, like the next one
        RemoveEnvironment = 13,
        ShowMessage = 14,
        Echo = 16,
        Restart = 17,
        BackUpFile = 18,
        ImportSettings = 19,
        MacroFromSettings = 20,
        ReleaseSharedServer = 21,  // unregisters it behind its last user
        DeleteEmptyFolderToo = 22,
        RemoveContentsEntry = 23,
        DeleteEmptyFile = 25,
        ApplyConfiguration = 26,
        TakeBackConfiguration = 27,
    };
    std::string source = {}, target = {};
    Code code = Code::None;
    bool operator==(const SystemStep&) const = default;
};

struct ProcessStep {
    std::string command = {};
    bool waits = false;
    std::int32_t code = 0;  // 1 starts it, all others do nothing
    bool isBatch = false;
    std::int32_t kept[3] = {-1, -1, -1};
    bool configures = false;  // its exit code tells whether the package is configured
    bool operator==(const ProcessStep& other) const;
};

struct IniStep {
    enum class Code : std::int32_t {
        None = 0,
        CreateEntry = 1,
        DeleteEntry = 2,
        DeleteEmptySection = 3,
        DeleteSection = 4,
        DeleteFile = 5,
        DeleteEmptyFile = 6,
    };
    std::string file = {}, section = {}, entry = {}, value = {};
    Code code = Code::None;
    bool operator==(const IniStep&) const = default;
};

struct SettingsStep {
    enum class Code : std::int32_t {
        None = 0,
        CreateKey = 1,
        SetValue = 2,
        DeleteKey = 3,
        DeleteEmptyKey = 4,
        DeleteValue = 5,
    };
    enum class Type : std::int32_t { None = 0, Text = 1, ExpandableText = 2, Number = 4 };
    std::string root = "HKEY_LOCAL_MACHINE", key = {}, valueName = {}, data = {};
    std::int32_t number = 0;
    Type type = Type::None;
    Code code = Code::None;
    bool operator==(const SettingsStep&) const = default;
};

struct ShortcutStep {
    enum class Code : std::int32_t {
        None = 0,
        ShowFolder = 1,
        ShowFolderMinimized = 2,
        Create = 3,
        Delete = 4,
        Rename = 5,
        RenameFolder = 6,
    };
    std::string folder = {};  // a path, or the name of a special folder
    std::string target = {}, linkName = {}, title = {}, iconFile = {};
    std::int32_t iconIndex = 0;
    Code code = Code::None;
    std::string startIn = {};
    bool operator==(const ShortcutStep&) const = default;
};

// Only kept and described.
struct LibraryStep {
    std::string library = {}, function = {}, argument = {}, returnVariable = {};
    std::int32_t value = 0;
    bool operator==(const LibraryStep&) const = default;
};

enum class StepStatus { Done = 0, NotWanted = 1, Warned = 2, NotStarted = 4, Failed = 5 };
inline bool hasFailed(StepStatus status) {
    return status >= StepStatus::NotStarted;
}

enum class Phase : std::int32_t { None = 0, BeforeFiles = 1, BehindFiles = 2 };

struct Step : Conditional {
    // The place of each kind is its number in definitions.
    using Action =
        std::variant<std::monostate, SystemStep, ProcessStep, IniStep, SettingsStep, ShortcutStep, LibraryStep>;

    bool runsBackwards = false;  // in a list of undo steps
    Phase phase = Phase::BeforeFiles;
    bool recordsUndo = true;
    Action action;
    std::int32_t foreignKind = 0;  // of a step that does nothing here

    static Step of(Action action, Phase phase = Phase::BeforeFiles);
    static Step undoing(Action action);
    static Step createFolder(std::string path);
    static Step createEntry(std::string file, std::string section, std::string entry, std::string value);
    static Step createShortcut(ShortcutStep shortcut);

    std::int32_t kind() const { return action.index() ? static_cast<std::int32_t>(action.index()) : foreignKind; }
    void setKind(std::int32_t kind);  // a step of another kind begins anew

    bool operator==(const Step& other) const;  // whatever their conditions are

    // Adds what takes it back to `undo`, if there is one.
    StepStatus apply(Package& package, std::vector<Step>* undo) const;
    void expandMacros(Package& package);
    // For outlines: with the conditions on lines of their own, each behind `prefix`.
    std::string text(Package& package, const std::string& prefix = {}) const;

    // Those of a phase, in their order. A step that fails doesn't stop the others; the first failure is the answer.
    static StepStatus apply(const std::vector<Step>& steps, Phase phase, Package& package, std::vector<Step>* undo);
    // Those that don't run backwards in their order, then the others from the last one to the first.
    static StepStatus takeBack(const std::vector<Step>& undo, Package& package);
};

template <class Stream>
void fields(Stream& stream, SystemStep& step) {
    stream(step.source, step.target, step.code);
}
template <class Stream>
void fields(Stream& stream, ProcessStep& step) {
    stream(step.command, step.waits, step.code, step.isBatch);
    stream.since(35, step.kept[0], step.kept[1], step.kept[2]);
    stream.since(38, step.configures);
}
template <class Stream>
void fields(Stream& stream, IniStep& step) {
    stream(step.file, step.section, step.entry, step.value, step.code);
}
template <class Stream>
void fields(Stream& stream, SettingsStep& step) {
    stream(step.root, step.key, step.valueName, step.data, step.number, step.type, step.code);
}
template <class Stream>
void fields(Stream& stream, ShortcutStep& step) {
    stream(step.folder, step.target, step.linkName, step.title, step.iconFile, step.iconIndex, step.code);
    stream.since(7, step.startIn);
}
template <class Stream>
void fields(Stream& stream, LibraryStep& step) {
    stream(step.library, step.function, step.argument, step.returnVariable, step.value);
}
template <class Stream>
void fields(Stream&, std::monostate&) {}

template <class Stream>
void fields(Stream& stream, Step& step) {
    fields(stream, static_cast<Conditional&>(step));
    std::int32_t kind = step.kind();
    stream(step.runsBackwards, step.phase, kind, step.recordsUndo);
    step.setKind(kind);  // changes nothing when it is written
    std::visit([&](auto& action) { fields(stream, action); }, step.action);
}

}  // namespace installer
