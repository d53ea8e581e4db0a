// What of a package is installed, and in which versions.
#include <algorithm>
#include <fstream>

#include "installer/model/package.h"
#include "installer/services/helpers.h"

namespace installer {

namespace {

constexpr char VersionList[] = "complist.txt", ComponentList[] = "Component List";

std::string settingsPath(const Package& package) {
    return "HKEY_LOCAL_MACHINE\\" + package.machine.macros.expandPath(package.settingsKey);
}

// Where a list of versions has a component's own.
std::string versionKey(const Component& component) {
    return component.versionKeyPrefix.empty() ? component.versionKey : component.versionKeyPrefix + "_version";
}

// Some components are listed with those of another product, whose key has another name in the place before the last.
std::string versionFile(const Package& package, const Component& component, const std::string& usual) {
    if (component.versionRegistryName.empty()) return usual;
    std::string key = settingsPath(package);
    const std::size_t last = key.rfind('\\'), before = key.rfind('\\', last - 1);
    if (before == std::string::npos || before >= last) return {};
    key.replace(before + 1, last - before - 1, component.versionRegistryName);
    return package.machine.settings.valueIfAny(key, "VersionInfo");
}

std::string listedVersion(const Package& package, const Component& component, const std::string& file) {
    if (file.empty() || component.versionSection.empty()) return {};
    return package.machine.ini.read(file, component.versionSection, versionKey(component));
}

void compareVersion(Package& package, Component& component, const std::string& list) {
    if (component.version.empty()) return;
    component.set(Component::HasVersion);
    const std::string installed = listedVersion(package, component, versionFile(package, component, list));
    if (installed.empty()) return component.set(Component::FoundNone);
    std::vector<int> own = parseVersionNumbers(component.version), theirs = parseVersionNumbers(installed);
    const std::size_t longest = std::max(own.size(), theirs.size());
    own.resize(longest);
    theirs.resize(longest);
    component.set(own > theirs ? Component::FoundOlder : Component::FoundCurrent);
}

}  // namespace

bool Package::isInstalled(const std::string& component) const {
    if (registered) {
        const std::string key = settingsPath(*this) + "\\Components\\" + component;
        return machine.settings.keyExists(key) && machine.settings.numberValue(key, "Installed") > 0u;
    }
    const std::string file = presentListFile();
    return !file.empty() && !machine.ini.read(file, ComponentList, component).empty();
}

std::vector<std::string> Package::installedNames() {
    std::vector<std::string> names;
    walk(Order::ChildrenFirst, [&](Component& component) {
        const bool isSeen = component.has(Component::Offered) && !component.has(Component::Excluded);
        if (isSeen && isInstalled(component)) names.push_back(component.name);
    });
    return names;
}

std::string Package::versionList() const {
    if (registered) return machine.settings.valueIfAny(settingsPath(*this), "VersionInfo");
    const std::string list = machine.files.ensureTrailingSlash(location) + VersionList;
    return !location.empty() && machine.files.fileExists(list) ? list : "";
}

void Package::readInstalled() {
    const std::string list = versionList();
    using C = Component;
    setFlags(C::HasVersion | C::FoundCurrent | C::FoundOlder | C::FoundNone, false);
    walk(Order::ParentsFirst, [&](Component& component) { compareVersion(*this, component, list); });
}

namespace {

// Calls `found` for each component whose version in the list has another major number.
template <class Found>
void findIncompatible(const Package& package, const std::string& list, const Found& found) {
    if (!package.machine.files.fileExists(list)) return;
    for (const auto& [name, entry] : package.components) {
        const Component& component = entry.component;
        const std::string installed = component.checksVersion ? listedVersion(package, component, list) : "";
        if (!sameMajorVersion(installed, component.version)) found(component, installed);
    }
}

}  // namespace

bool Package::fits(const std::string& location) {
    bool fits = true;
    findIncompatible(*this, machine.files.ensureTrailingSlash(location) + VersionList,
                     [&](const Component&, const std::string&) { fits = false; });
    return fits;
}

bool Package::reportIncompatible(const std::string& versions, const std::string& report) {
    bool found = false;
    findIncompatible(*this, versions, [&](const Component& component, const std::string& installed) {
        found = true;
        std::ofstream(report, std::ios::app)
            << component.name << "( Section=" << component.versionSection << ", Key=" << versionKey(component)
            << " ) incompatible:\n\t[Orig]" << installed << "\n\t[New]" << component.version << "\n";
    });
    return found;
}

bool Package::writeVersions(const std::string& file, bool behindTransfer) {
    if (machine.files.fileExists(file)) machine.files.changeMode(file, 0644);
    bool written = true;
    walk(Order::ParentsFirst, [&](Component& component) {
        if (component.versionSection.empty()) return;
        const std::string key = versionKey(component);
        if (behindTransfer) {
            // One with a skipped file is installed again next time.
            if (!component.isTransferred || component.hasSkippedFiles) return;
            if (component.has(Component::WithoutFiles | Component::VersionWritten)) return;
            const bool keeps = keepsVersions && keepsVersionsToo;
            if (keeps && !machine.ini.read(file, component.versionSection, key).empty()) return;
            component.set(Component::VersionWritten);
        }
        const auto write = [&](const std::string& name, const std::string& value) {
            written &= machine.ini.write(file, component.versionSection, name, value).has_value();
        };
        write(key, component.version);
        if (!component.versionKeyPrefix.empty()) write(component.versionKeyPrefix + "_name", component.versionKey);
    });
    return written;
}

}  // namespace installer
