#include "installer/model/dialogentry.h"

#include "installer/model/package.h"

namespace installer {

std::string macroName(std::string_view reference) {
    if (reference.starts_with("$(") && reference.ends_with(')')) reference = reference.substr(2, reference.size() - 3);
    return std::string(reference);
}

bool DialogEntry::applies(Package& package) const {
    for (const Requirement& requirement : conditions) {
        const Verdict verdict = requirement.condition.test(package);
        if (!verdict.holds) return false;
        if (!verdict.value.empty()) package.machine.macros.setMacro(requirement.macro, verdict.value);
    }
    return true;
}

bool DialogEntry::applies(Package& package, const std::string& name) const {
    const auto found = namedConditions.find(name);
    return found == namedConditions.end() || found->second.condition.test(package).holds;
}

}  // namespace installer
