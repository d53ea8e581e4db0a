#include "installer/model/conditional.h"

#include <algorithm>

#include "installer/model/package.h"

namespace installer {

namespace {

void tell(Package& package, const char* key, const Requirement& requirement) {
    Machine& machine = package.machine;
    machine.log.write(Unit::Others, Entry::Message, machine.texts.format(key, {requirement.condition.text(package)}));
}

void keepValue(Macros& macros, const std::string& name, const std::string& value) {
    if (std::optional<Symbol> symbol = macros.symbol(name)) {
        symbol->setValueFromText(value);
        macros.setSymbol(name, *symbol);
    } else {
        macros.setMacro(name, value);
    }
}

// False: the user doesn't want to go on.
bool show(Package& package, const Requirement& requirement) {
    if (package.is(Package::Silent)) return true;
    Machine& machine = package.machine;
    Question question{.title = machine.texts.text("IDS_INSTALLATION_WIZARD_TITLE"),
                      .text = machine.macros.expandPath(requirement.message),
                      .buttons = {machine.texts.text("IDS_OK")}};
    if (!(requirement.flags & Requirement::Warning) && requirement.flags & Requirement::AsksToGoOn) {
        question.buttons.push_back(machine.texts.text("IDS_ACTION_CANCEL"));
        question.escape = 1;
    }
    return machine.user.ask(question) == 0;
}

}  // namespace

bool Conditional::attach(const std::string& name, Requirement requirement) {
    if (!conditions.try_emplace(name, std::move(requirement)).second) return false;
    conditionOrder.push_back(name);
    return true;
}

Met Conditional::evaluate(Package& package, std::uint32_t mask, std::string_view name) const {
    Met result = name.empty() ? Met::Yes : Met::No;
    for (const std::string& each : conditionOrder) {
        if (!name.empty() && each != name) continue;
        if (!name.empty()) result = Met::Yes;
        const auto found = conditions.find(each);
        if (found == conditions.end()) continue;
        const Requirement& requirement = found->second;
        const std::uint32_t flags = requirement.flags & mask;
        if (!(flags & Requirement::Phases) || !(flags & Requirement::Effects)) continue;

        const Verdict verdict = requirement.condition.test(package);
        if (verdict.holds) keepValue(package.machine.macros, each, verdict.value);
        tell(package, verdict.holds ? "IDS_CONDITION_PASSED" : "IDS_CONDITION_FAILED", requirement);
        if (verdict.holds) continue;

        if (requirement.flags & Requirement::Warning) {
            show(package, requirement);
            result = Met::Warned;
        } else if (requirement.flags & Requirement::AsksToGoOn) {
            if (!show(package, requirement)) throw RunEnded{1};
            result = Met::No;
        } else if (requirement.flags & Requirement::Fatal) {
            show(package, requirement);
            throw RunEnded{1};
        } else {
            result = Met::No;
            if (requirement.flags & Requirement::Plain && !(requirement.flags & Requirement::GoesOn)) return result;
        }
    }
    return result;
}

}  // namespace installer
