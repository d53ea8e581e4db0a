// Steps on keys and values of the settings.
#include <algorithm>

#include "installer/model/steps/kinds.h"

namespace installer {

namespace {

using Code = SettingsStep::Code;
using Type = SettingsStep::Type;

std::string path(const SettingsStep& step) {
    return step.root + "\\" + step.key;
}

SettingsStep with(SettingsStep step, Code code) {
    step.code = code;
    return step;
}

// The keys above a new one, from above, that will come with it.
std::vector<std::string> missingKeysAbove(const SettingsStep& step, const Settings& settings) {
    std::vector<std::string> missing;
    for (std::string key = step.key;;) {
        const std::size_t end = key.rfind('\\');
        if (end == std::string::npos) return missing;
        key.resize(end);
        if (settings.keyExists(step.root + "\\" + key)) return missing;
        missing.insert(missing.begin(), key);
    }
}

bool createKey(const SettingsStep& step, const StepRun& run) {
    const Settings& settings = run.machine.settings;
    const std::vector<std::string> above = missingKeysAbove(step, settings);
    const bool isNew = !settings.keyExists(path(step));
    if (!settings.createKey(path(step))) return false;
    for (const std::string& key : above) {
        SettingsStep undo = with(step, Code::DeleteEmptyKey);
        undo.key = key;
        run.record(undo);
    }
    // One that was there before may have things of others in it.
    run.record(with(step, isNew ? Code::DeleteKey : Code::DeleteEmptyKey));
    if (!step.data.empty() && settings.setValue(path(step), step.valueName, step.data))
        run.record(with(step, Code::DeleteValue));
    return true;
}

bool setValue(const SettingsStep& step, const StepRun& run) {
    platform::SettingsValue value = step.data;
    if (step.type == Type::Number) value = static_cast<std::uint32_t>(step.number);
    if (step.type != Type::Number && step.type != Type::Text && step.type != Type::ExpandableText) return false;
    if (!run.machine.settings.setValue(path(step), step.valueName, value)) return false;
    run.record(with(step, Code::DeleteValue));
    return true;
}

bool deleteKey(const SettingsStep& step, const StepRun& run) {
    return run.machine.settings.deleteKey(path(step), true, true).has_value();
}

bool deleteEmptyKey(const SettingsStep& step, const StepRun& run) {
    const Settings& settings = run.machine.settings;
    const bool isThere = settings.keyExists(path(step));
    const bool isEmpty = isThere && settings.values(path(step)).empty() && settings.keys(path(step)).empty();
    if (run.takesBack && !isEmpty) return true;
    return settings.deleteKey(path(step)).has_value();
}

bool deleteValue(const SettingsStep& step, const StepRun& run) {
    const Settings& settings = run.machine.settings;
    const bool isThere = settings.keyExists(path(step)) && settings.anyValue(path(step), step.valueName);
    if (run.takesBack && !isThere) return true;
    return settings.deleteValue(path(step), step.valueName).has_value();
}

}  // namespace

StepStatus apply(const SettingsStep& step, const StepRun& run) {
    switch (step.code) {
        case Code::None:
            break;
        case Code::CreateKey:
            return statusOf(createKey(step, run));
        case Code::SetValue:
            return statusOf(setValue(step, run));
        case Code::DeleteKey:
            return statusOf(deleteKey(step, run));
        case Code::DeleteEmptyKey:
            return statusOf(deleteEmptyKey(step, run));
        case Code::DeleteValue:
            return statusOf(deleteValue(step, run));
    }
    return StepStatus::Failed;
}

std::string text(const SettingsStep& step) {
    switch (step.code) {
        case Code::CreateKey:
            return "Create registry key " + path(step) + (step.data.empty() ? "" : " = " + step.data);
        case Code::SetValue:
            if (step.type == Type::Number)
                return "Create registry numeric value " + path(step) + step.valueName + " = " + step.data;
            if (step.type == Type::Text)
                return "Create registry " + path(step) + " value " + step.valueName + " = " + step.data;
            if (step.type == Type::ExpandableText)
                return "Create registry reg_expand_sz " + path(step) + " value " + step.valueName + " = " + step.data;
            return {};
        case Code::DeleteKey:
            return "Delete registry key " + path(step);
        case Code::DeleteValue:
            return "Delete registry value " + path(step) + step.valueName;
        default:
            return {};
    }
}

std::optional<int> countSharedFile(Machine& machine, const std::string& path, int change) {
    const std::string key = "HKEY_LOCAL_MACHINE\\SOFTWARE\\Microsoft\\Windows\\CurrentVersion\\SharedDLLs";
    const int before = static_cast<int>(machine.settings.numberValue(key, path).value_or(0));
    const int users = std::max(0, before + change);
    // Written first: who can't do that can't know either whether others need the file.
    if (!machine.settings.createKey(key) || !machine.settings.setValue(key, path, static_cast<std::uint32_t>(users)))
        return std::nullopt;
    if (!users && !machine.settings.deleteValue(key, path)) return std::nullopt;
    machine.settings.deleteEmptyKeys(key);
    return users;
}

}  // namespace installer
