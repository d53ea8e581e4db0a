// Whether something applies on this machine and in this run. A condition is one test with others joined to it:
//
//     const Condition writable{.kind = Condition::Kind::FolderWritable, .argument = "/opt"};
//     const Verdict verdict = writable.test(package);
//
// The others are read from left to right, without precedence: behind AND one is tested only while all before it holds,
// behind OR only while it doesn't. Each test is made afresh, as what it asks for may have changed.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace installer {

struct Package;

struct Verdict {
    bool holds = false;
    std::string value = {};  // what some kinds find: a folder, a setting; and that of the first joined one that has any
};

struct Condition {
    enum class Kind : std::int32_t {
        Always = 0,
        Never = 1,
        Value = 2,  // holds, with its argument as value
        TextComparison = 3,
        InstallMode = 5,
        Administrator = 6,
        Platform = 7,
        RunningPrograms = 8,
        TemporaryFolder = 9,
        FileExists = 10,
        FolderExists = 11,
        FolderWritable = 12,
        FolderExecutable = 13,
        SetupLanguage = 14,
        SystemLanguage = 15,
        ComponentInstalled = 16,
        ComponentChosen = 17,
        SettingsKey = 18,
        SettingsValue = 19,
        SettingsComparison = 20,
        IniValue = 21,
        IniComparison = 22,
        MajorVersion = 23,
        MinorVersion = 24,
        ServicePack = 25,
        DriveKind = 26,
        SpecialFolder = 27,
        SystemFolder = 28,
        WindowsFolder = 29,
        FileVersion = 31,
        AdministratorsMember = 32,
        PowerUsersMember = 33,
        MultibyteSystem = 34,
        SystemLocale = 35,
        LibraryFunction = 36,
        DriveExists = 37,
        SettingsNumber = 38,
        SymbolComparison = 39,
        CriticalPrograms = 40,
    };
    enum class Comparison : std::int32_t { Equal, Less, Greater, AtMost, AtLeast };
    enum class Join : std::int32_t { None, And, Or };

    Kind kind = Kind::Always;
    Comparison comparison = Comparison::Equal;
    Join join = Join::None;     // to what stands before it
    std::string argument = {};  // with macros; several parts stand between bars
    bool negated = false;
    bool expected = false;  // of a symbol
    std::vector<Condition> others = {};

    Verdict test(Package& package) const;
    // For people, in the log and in outlines.
    std::string text(Package& package) const;
};

// A condition as package, component, file group, step or page has it.
struct Requirement {
    // When it is tested, and what happens if it doesn't hold.
    enum Flag : std::uint32_t {
        Plain = 0x1,
        Warning = 0x2,
        Fatal = 0x4,
        AtStart = 0x8,
        AtInstall = 0x10,
        Administrative = 0x20,
        GoesOn = 0x40,     // the ones behind it are tested all the same
        LeavesOut = 0x80,  // at the start: leaves out the component
        AsksToGoOn = 0x100,
        Phases = AtStart | AtInstall | Administrative,
        Effects = 0x1c7,
    };

    std::string macro = {};  // of a page's condition: gets the value when the condition holds
    Condition condition = {};
    std::uint32_t flags = Plain | AtInstall;
    std::string message = {};
};

template <class Stream>
void fields(Stream& stream, Condition& condition) {
    stream(condition.kind, condition.comparison, condition.join, condition.argument, condition.negated);
    stream.since(8, condition.expected);
    stream(condition.others);
}

template <class Stream>
void fields(Stream& stream, Requirement& requirement) {
    stream(requirement.macro, requirement.condition, requirement.flags, requirement.message);
}

}  // namespace installer
