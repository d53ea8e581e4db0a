// What only applies under conditions: packages, components, file groups and steps. The conditions have names, and are
// tested in the order in which they were attached.
//
//     component.attach("WRITABLE", {.condition = writable, .flags = Requirement::Fatal | Requirement::AtStart});
//     if (component.evaluate(package, InstallConditions) != Met::Yes) ...
//
// What a condition that holds has found becomes the macro, or the symbol, of its name.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "installer/model/condition.h"

namespace installer {

enum class Met { Yes, No, Warned };

// Which conditions are tested: a phase, and the effects that count in it.
inline constexpr std::uint32_t StartConditions = Requirement::AtStart | Requirement::Effects;
inline constexpr std::uint32_t LeavingOutConditions = Requirement::AtStart | Requirement::LeavesOut;
inline constexpr std::uint32_t InstallConditions = Requirement::AtInstall | Requirement::Effects;
inline constexpr std::uint32_t AdministrativeConditions = Requirement::Administrative | Requirement::Effects;

struct Conditional {
    std::uint32_t flags = 0;
    std::vector<std::string> conditionOrder;
    std::map<std::string, Requirement> conditions;

    bool has(std::uint32_t bits) const { return flags & bits; }
    void set(std::uint32_t bits, bool on = true) { flags = on ? flags | bits : flags & ~bits; }

    // False when the name is taken.
    bool attach(const std::string& name, Requirement requirement);
    // With a name only the condition of that name counts, and one that doesn't exist isn't met. Tells the user what
    // isn't met, unless the run is silent. Throws RunEnded where a condition is fatal, or the user doesn't go on.
    Met evaluate(Package& package, std::uint32_t mask, std::string_view name = {}) const;
};

template <class Stream>
void fields(Stream& stream, Conditional& conditional) {
    stream(conditional.flags, conditional.conditionOrder, conditional.conditions);
}

}  // namespace installer
