#include "installer/model/steps/step.h"

#include <algorithm>
#include <ranges>

#include "installer/model/steps/kinds.h"

namespace installer {

namespace {

template <class Action>
std::vector<std::string*> textsOf(Action& action) {
    if constexpr (std::is_same_v<Action, SystemStep>) return {&action.source, &action.target};
    if constexpr (std::is_same_v<Action, ProcessStep>) return {&action.command};
    if constexpr (std::is_same_v<Action, IniStep>) return {&action.file, &action.section, &action.entry, &action.value};
    if constexpr (std::is_same_v<Action, SettingsStep>)
        return {&action.root, &action.key, &action.valueName, &action.data};
    if constexpr (std::is_same_v<Action, ShortcutStep>)
        return {&action.folder, &action.target, &action.linkName, &action.title, &action.iconFile, &action.startIn};
    if constexpr (std::is_same_v<Action, LibraryStep>)
        return {&action.library, &action.function, &action.argument, &action.returnVariable};
    return {};
}

void expand(Machine& machine, Step::Action& action) {
    const auto texts = std::visit([](auto& kind) { return textsOf(kind); }, action);
    for (std::string* text : texts) *text = machine.macros.expandPath(*text);
}

template <std::size_t Kind = 0>
Step::Action actionOf(std::int32_t kind) {
    if constexpr (Kind == std::variant_size_v<Step::Action>)
        return {};
    else
        return static_cast<std::int32_t>(Kind) == kind ? Step::Action(std::in_place_index<Kind>)
                                                       : actionOf<Kind + 1>(kind);
}

}  // namespace

bool ProcessStep::operator==(const ProcessStep& other) const {
    const auto counts = [](const ProcessStep& step) {
        return std::tie(step.command, step.waits, step.isBatch, step.code, step.configures);
    };
    return counts(*this) == counts(other);
}

Step Step::of(Action action, Phase phase) {
    Step step;
    step.phase = phase;
    step.action = std::move(action);
    return step;
}
Step Step::undoing(Action action) {
    Step step = of(std::move(action), Phase::None);
    step.runsBackwards = true;
    return step;
}
Step Step::createFolder(std::string path) {
    return of(SystemStep{{}, std::move(path), SystemStep::Code::CreateFolder});
}
Step Step::createEntry(std::string file, std::string section, std::string entry, std::string value) {
    return of(
        IniStep{std::move(file), std::move(section), std::move(entry), std::move(value), IniStep::Code::CreateEntry},
        Phase::BehindFiles);
}
Step Step::createShortcut(ShortcutStep shortcut) {
    shortcut.code = ShortcutStep::Code::Create;
    return of(std::move(shortcut), Phase::BehindFiles);
}

void Step::setKind(std::int32_t kind) {
    if (kind == this->kind()) return;
    action = actionOf(kind);
    foreignKind = action.index() ? 0 : kind;
}

bool Step::operator==(const Step& other) const {
    return action.index() && runsBackwards == other.runsBackwards && phase == other.phase &&
           recordsUndo == other.recordsUndo && action == other.action;
}

StepStatus Step::apply(Package& package, std::vector<Step>* undo) const {
    if (const Met met = evaluate(package, InstallConditions); met != Met::Yes) return static_cast<StepStatus>(met);
    const StepRun run{package, package.machine, recordsUndo ? undo : nullptr, runsBackwards};
    Action expanded = action;
    expand(package.machine, expanded);
    return std::visit(
        [&]<class Kind>(const Kind& step) {
            if constexpr (std::is_same_v<Kind, std::monostate> || std::is_same_v<Kind, LibraryStep>)
                return StepStatus::Done;
            else
                return installer::apply(step, run);
        },
        expanded);
}

void Step::expandMacros(Package& package) {
    expand(package.machine, action);
}

std::string Step::text(Package& package, const std::string& prefix) const {
    Action shown = action;
    // A command is told as it was written.
    if (!std::holds_alternative<ProcessStep>(shown)) expand(package.machine, shown);
    std::string text = std::visit(
        []<class Kind>(const Kind& step) {
            if constexpr (std::is_same_v<Kind, std::monostate>)
                return std::string();
            else
                return installer::text(step);
        },
        shown);
    for (const std::string& name : conditionOrder)
        if (const auto found = conditions.find(name); found != conditions.end())
            text += "\n" + prefix + "Condition: " + found->second.condition.text(package);
    return text;
}

namespace {

void keepFailure(StepStatus& result, StepStatus status) {
    if (!hasFailed(result) && hasFailed(status)) result = status;
}

}  // namespace

StepStatus Step::apply(const std::vector<Step>& steps, Phase phase, Package& package, std::vector<Step>* undo) {
    StepStatus result = StepStatus::Done;
    for (const Step& step : steps)
        if (step.phase == phase) keepFailure(result, step.apply(package, undo));
    return result;
}

StepStatus Step::takeBack(const std::vector<Step>& undo, Package& package) {
    StepStatus result = StepStatus::Done;
    for (const Step& step : undo)
        if (!step.runsBackwards) keepFailure(result, step.apply(package, nullptr));
    for (const Step& step : undo | std::views::reverse)
        if (step.runsBackwards) keepFailure(result, step.apply(package, nullptr));
    return result;
}

}  // namespace installer
