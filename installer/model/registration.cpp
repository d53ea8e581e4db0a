// What the settings and lists say of an installed package and its components.
#include <array>

#include "installer/model/package.h"
#include "platform/text/text.h"

namespace installer {

namespace {

constexpr char ComponentList[] = "Component List", RemoveAll[] = "Remove All Components";
const std::string Maker = "HKEY_LOCAL_MACHINE\\Software\\Mirvane\\";

std::string componentKey(const Package& package, const Component& component) {
    return "HKEY_LOCAL_MACHINE\\" + package.machine.macros.expandPath(package.settingsKey) + "\\Components\\" +
           component.name;
}

std::string installKey(const Package& package) {
    return Maker + package.keyName() + "\\Deploywell";
}

bool isRegistered(const Package& package) {
    return package.registered || package.registersLocationOnly;
}

bool registers(const Package& package) {
    return !package.keyName().empty() && !package.is(Package::Administrative) && package.carriedOut;
}

bool writeValue(const Package& package, const std::string& name, const std::string& value) {
    const Settings& settings = package.machine.settings;
    return settings.createKey(installKey(package)) && settings.setValue(installKey(package), name, value);
}

}  // namespace

std::string Package::keyName() const {
    return std::string(platform::trim(machine.macros.expandPath(key)));
}

std::string Package::registeredLocation(LocationKind kind) const {
    static constexpr std::array Names = {"Install Location", "Documentation", "Tour", "Samples", "ProgramData"};
    if (!isRegistered(*this)) return {};
    return machine.settings.valueIfAny(installKey(*this), Names[static_cast<std::size_t>(kind)]);
}

std::string Package::renditionLocation(LocationKind kind) const {
    static constexpr std::array Names = {"Shared Files", "Documentation", "Root", "Samples", "Data"};
    const std::string below = kind == LocationKind::Tour ? "\\Tour" : "";
    return machine.settings
        .value(Maker + keyName() + "\\Rendition Locations" + below, Names[static_cast<std::size_t>(kind)])
        .value_or("");
}

void Package::registerInstallInfo() {
    if (!registered || !registers(*this)) return;
    if (is(Workstation)) writeValue(*this, "workstation", "1");
    writeValue(*this, "All Users", machine.run.forAllUsers ? "1" : "0");
    if (!locationMacro.empty()) writeValue(*this, "InstallLocationMacro", locationMacro);
}

void Package::registerLocations() {
    if (!isRegistered(*this) || !registers(*this)) return;
    const Files& files = machine.files;
    if (!location.empty() && files.folderExists(location))
        writeValue(*this, "Install Location", files.ensureTrailingSlash(location));
    if (registersLocationOnly) return;

    struct Place {
        LocationKind kind;
        const char* name;
        std::string folder;
    };
    for (Place place :
         {Place{LocationKind::Documentation, "Documentation", documentation}, Place{LocationKind::Tour, "Tour", tour},
          Place{LocationKind::ProgramData, "ProgramData", programData},
          Place{LocationKind::Samples, "Samples", samples}}) {
        const bool isData = place.kind == LocationKind::ProgramData;
        if (is(Workstation)) {
            place.folder = renditionLocation(place.kind);
        } else {
            if (place.folder.empty() || (place.kind == LocationKind::Samples && kindSizes.samples <= 0)) continue;
            if (isData && !files.folderExists(place.folder)) files.makeFolder(place.folder);
            if (!files.folderExists(place.folder)) continue;
        }
        if (place.folder.empty()) continue;
        writeValue(*this, place.name, files.ensureTrailingSlash(place.folder));
        if (place.kind == LocationKind::Samples || (isData && !withoutDataFolder))
            files.grantFullControl(place.folder, true);
    }
    if (!programData.empty() && !withoutDataFolder) machine.settings.createKey(Maker + keyName() + "\\Data");
}

bool Package::registerComponent(const Component& component) {
    const std::string file = ownListFile();
    bool written = true;
    if (registered) {
        const std::string key = componentKey(*this, component);
        written = machine.settings.createKey(key) && machine.settings.setValue(key, "Installed", 1u);
        if (!component.has(Component::Offered)) return written;
        if (machine.ini.read(file, RemoveAll, "RemoveAllCompsFlag").empty())
            written &= machine.ini.write(file, RemoveAll, "RemoveAllCompsFlag", "0").has_value();
    }
    return machine.ini.write(file, ComponentList, component.name, "1") && written;
}

bool Package::forgetVersion(const Component& component) {
    const std::string list = versionList();
    if (component.versionSection.empty() || !machine.files.fileExists(list)) return true;
    const std::string& prefix = component.versionKeyPrefix;
    const auto clear = [&](const std::string& key) {
        return machine.ini.write(list, component.versionSection, key, "").has_value();
    };
    return prefix.empty() ? clear(component.versionKey) : clear(prefix + "_version") && clear(prefix + "_name");
}

bool Package::unregisterComponent(const Component& component) {
    bool written = !registered || machine.settings.deleteKey(componentKey(*this, component), true, true);
    const auto clear = [&](const std::string& file, const std::string& section, const std::string& key) {
        if (machine.files.fileExists(file)) written &= machine.ini.write(file, section, key, "").has_value();
    };
    if (registered && !component.has(Component::Offered)) return written;
    clear(presentListFile(), ComponentList, component.name);
    if (registered && allMarked()) clear(presentListFile(), RemoveAll, "RemoveAllCompsFlag");
    return written;
}

void Package::readWorkstationMark() {
    wasWorkstation = machine.settings.value(installKey(*this), "workstation").has_value();
}

void Package::removeRegistryKey() {
    // Without a name it would be the key of all packages.
    if (!isRegistered(*this) || keyName().empty()) return;
    machine.settings.deleteKey(Maker + keyName(), true, true);
    machine.settings.deleteEmptyKeys(Maker.substr(0, Maker.size() - 1));
}

void Package::defineInstallLocationMacro() {
    const std::string macro =
        machine.settings.value("HKEY_LOCAL_MACHINE\\" + machine.macros.expandPath(settingsKey), "InstallLocationMacro")
            .value_or(locationMacro);
    if (!macro.empty()) machine.macros.setMacro(macro, machine.files.stripTrailingSlash(location));
}

}  // namespace installer
