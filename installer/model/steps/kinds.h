// What the kinds of steps do. step.cpp chooses between them.
#pragma once

#include <string>
#include <vector>

#include "installer/model/package.h"
#include "installer/model/steps/step.h"

namespace installer {

// One step that is being applied.
struct StepRun {
    Package& package;
    Machine& machine;
    std::vector<Step>* undo;  // nothing: this one isn't taken back
    bool takesBack;           // it is an undo step. What is gone already is no failure then

    // Undo steps run from the last one to the first.
    void record(Step::Action action) const {
        if (undo) undo->push_back(Step::undoing(std::move(action)));
    }
    // The folders that had to be made go again when they are empty.
    void recordFolders(const std::vector<std::string>& made) const;
};

// With macros expanded in all texts; some steps need them as they were written.
StepStatus apply(const SystemStep& step, const StepRun& run);
StepStatus apply(const ProcessStep& step, const StepRun& run);
StepStatus apply(const IniStep& step, const StepRun& run);
StepStatus apply(const SettingsStep& step, const StepRun& run);
StepStatus apply(const ShortcutStep& step, const StepRun& run);

std::string text(const SystemStep& step);
std::string text(const ProcessStep& step);
std::string text(const IniStep& step);
std::string text(const SettingsStep& step);
std::string text(const ShortcutStep& step);
std::string text(const LibraryStep& step);

// The folders of a path that don't exist yet, from above.
std::vector<std::string> missingFolders(Machine& machine, const std::string& folder);

// How many use a shared file. The count goes with the last user; nothing: it can't be written.
std::optional<int> countSharedFile(Machine& machine, const std::string& path, int change);

inline StepStatus statusOf(bool succeeded) {
    return succeeded ? StepStatus::Done : StepStatus::Failed;
}

}  // namespace installer
