// The components of a package as a list for people.
#include <fstream>

#include "installer/model/package.h"

namespace installer {

namespace {

constexpr char Step3[] = "   ";

}  // namespace

// Without details, the answer is the headline alone. The steps stand one level deeper than the
// headline, and conditions and the destination level with it.
std::string Common::outline(Package& package, const std::string& indent, std::string_view kind, bool details) const {
    const Macros& macros = package.machine.macros;
    std::string text = indent + std::string(kind) + name + " ( " + macros.expandPath(title) + " ) \n";
    if (!details) return text;
    if (!destination.empty()) text += indent + "Destination: " + macros.expandPath(destination) + "\n";
    for (const auto& [key, requirement] : conditions)
        text += indent + "Condition: " + requirement.condition.text(package) + "\n";
    for (const Step& step : steps)
        text += indent + Step3 + "Modification: " + step.text(package, indent + Step3) + "\n";
    for (const Step& step : undo) text += indent + Step3 + "Transaction: " + step.text(package, indent + Step3) + "\n";
    return text;
}

std::string FileGroup::fileList(Machine& machine, const std::string& indent) const {
    std::string text;
    for (const FileEntry& entry : entries)
        text += indent + Step3 + "File: " + machine.macros.expandPath(entry.name) + "\n";
    return text;
}

// False when the path can't be resolved or writing fails.
bool Package::dumpOutline(const std::string& file, bool details) {
    const Result<std::string> path = machine.files.fullPath(file);
    if (!path) return false;
    // Appending lets several outlines gather in one file; an earlier one isn't replaced.
    std::ofstream list(*path, std::ios::app);
    walkDown([&](Component& component, int depth) {
        std::string indent;
        // Depth counts from 0, the printed level from 1: a component at depth 2 gets six spaces
        // and "3Component: ".
        for (int i = 0; i < depth; ++i) indent += Step3;
        list << component.outline(*this, indent, std::to_string(depth + 1) + "Component: ", details);
        for (const FileGroup& group : component.fileGroups)
            list << group.outline(*this, indent + Step3, "Filegroup: ", details)
                 << group.fileList(machine, indent + Step3);
        // False would leave out all that is below this component.
        return true;
    });
    // A stream keeps its error state, so this one check after flushing also covers a failed
    // opening and each write before it.
    return list.flush().good();
}

}  // namespace installer
