// The options file says which components belong to each install type, and what else was chosen:
//
//     [Default Install]           also [Custom Install] and [Minimal Install]
//     QUELLMARK=1
//     [Language Selection]
//     GERMAN=0
//     [Character Set Selection]
//     LATIN1=1
#include <algorithm>

#include "installer/model/package.h"
#include "installer/services/textutilities.h"
#include "platform/text/text.h"

namespace installer {

namespace {

constexpr char Default[] = "Default Install", Custom[] = "Custom Install", Minimal[] = "Minimal Install";
constexpr char Languages[] = "Language Selection";

std::string optionsFile(const Package& package) {
    const RunFacts& run = package.machine.run;
    return run.setupFolder + (run.optionsFile.empty() ? "options.ini" : run.optionsFile);
}

const DialogEntry* lastPage(const Package& package, DialogEntry::Kind kind) {
    const auto found = std::find_if(package.dialogs.rbegin(), package.dialogs.rend(),
                                    [&](const DialogEntry& entry) { return entry.kind == kind; });
    return found == package.dialogs.rend() ? nullptr : &*found;
}

void writeChoices(const Package& package, const std::string& file) {
    const Machine& machine = package.machine;
    const auto write = [&](const char* section, const std::string& key, bool on) {
        machine.ini.write(file, section, key, on ? "1" : "0");
    };
    if (const DialogEntry* page = lastPage(package, DialogEntry::Kind::Languages))
        for (const std::string& macro : page->languageMacros) {
            const std::string value = machine.macros.expandPath("$(" + macroName(macro) + ")");
            write(Languages, macroName(macro), value == "TRUE" || value == "1");
        }
    if (const DialogEntry* page = lastPage(package, DialogEntry::Kind::CharacterSet)) {
        const std::string chosen = machine.macros.expandPath(page->preselected);
        for (std::size_t i = 0; i < page->choiceValues.size(); ++i)
            if (const std::string name = toUpper(platform::trim(page->choiceValues[i])); !name.empty())
                write("Character Set Selection", macroName(name),
                      (chosen.empty() ? "1" : chosen) == std::to_string(i + 1));
    }
}

// For each component that users see; those left out take what is below them along.
void forEachOffered(Package& package, const std::function<void(const Component&)>& write) {
    package.walkDown([&](Component& component, int) {
        if (component.has(Component::Excluded)) return false;
        if (component.has(Component::Offered)) write(component);
        return true;
    });
}

}  // namespace

void Package::writeOptionsFile(const std::string& path) {
    forEachOffered(*this, [&](const Component& component) {
        for (const char* type : {Default, Custom}) machine.ini.write(path, type, component.name, "1");
        if (offersMinimal) machine.ini.write(path, Minimal, component.name, "1");
    });
    writeChoices(*this, path);
}

void Package::saveOptionsFile(const std::string& folder, bool forWorkstations) {
    const std::string suffix = machine.macros.expandPath(listKey);
    const std::string path = machine.files.ensureTrailingSlash(folder) + "options" +
                             (forWorkstations && !suffix.empty() ? "_" + suffix : "") + ".ini";
    forEachOffered(*this, [&](const Component& component) {
        const char* value = component.has(Component::Selected) ? "1" : "0";
        for (const char* type : {Custom, Default}) machine.ini.write(path, type, component.name, value);
        if (offersMinimal)
            machine.ini.write(path, Minimal, component.name,
                              machine.ini.read(optionsFile(*this), Minimal, component.name, "0"));
    });
    writeChoices(*this, path);
    if (forWorkstations) machine.ini.write(path, "workstation", "allow", "1");
}

void Package::applyInstallType(InstallType type) {
    const std::string file = optionsFile(*this);
    const char* section = type == InstallType::Default ? Default : type == InstallType::Custom ? Custom : Minimal;
    // Media without such a file offer everything.
    const bool hasFile = machine.files.fileExists(file);
    std::vector<std::string> names;
    forEachOffered(*this, [&](const Component& component) {
        if (!hasFile || machine.ini.read(file, section, component.name) == "1") names.push_back(component.name);
    });
    select(names, Component::Selected);

    for (const std::string& item : splitString(languageMacros, ',')) {
        const std::size_t middle = item.find('=');
        if (middle == std::string::npos) continue;
        const std::string macro = toUpper(platform::trim(std::string_view(item).substr(0, middle)));
        const std::string key(platform::trim(std::string_view(item).substr(middle + 1)));
        const bool isChosen = !key.empty() && machine.ini.read(file, Languages, key).starts_with('1');
        machine.macros.setMacro(macro, isChosen ? "TRUE" : "FALSE", true);
    }
}

}  // namespace installer
