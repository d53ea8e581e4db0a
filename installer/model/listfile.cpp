// The list file of an installation:
//
//     [Package List]              the packages that aren't registered; 1: to be removed
//     mirvane=1
//     [Component List]            what is installed; 1: to be removed
//     QUELLMARK=1
//     [Definition]                the definitions beside this file
//     mirvane=mirvane.msp
//     [Uninstall]
//     DW Registry Root=...        settingsKey
//     Base Rendition Name=...     key
#include <algorithm>

#include "installer/model/package.h"
#include "platform/paths/paths.h"
#include "platform/text/text.h"

namespace installer {

namespace {

constexpr char ListFile[] = "uninst.ini";
constexpr char PackageList[] = "Package List", ComponentList[] = "Component List";

// listKey may hold macros, so section entries and file names built from it use this expanded form.
std::string listKeyOf(const Package& package) {
    return package.machine.macros.expandPath(package.listKey);
}

void addComponents(Package& package, std::vector<std::string>& names) {
    package.walk(Order::ParentsFirst, [&](Component& component) { names.push_back(component.name); });
}

}  // namespace

std::string Package::basePath() const {
    return machine.files.ensureTrailingSlash(machine.macros.expandPath(baseFolder));
}

// Plain appending works because basePath() ends in "/".
std::string Package::ownListFile() const {
    return basePath() + ListFile;
}

// A file named for the run wins over the one in the setup folder. The answer is "" when no full
// path can be made of it.
std::string Package::runListFile() const {
    const std::string& named = machine.run.listFile;
    return machine.files.fullPath(named.empty() ? machine.run.setupFolder + ListFile : named).value_or("");
}

// Looks at the run's file first, then at the one in the base folder; "" when neither exists.
std::string Package::presentListFile() const {
    for (const std::string& file : {runListFile(), ownListFile()})
        if (machine.files.fileExists(file)) return file;
    return {};
}

// Does nothing and answers true unless the package has been carried out. With a list key
// "mirvane", the definition is copied to "mirvane.msp" in the base folder, and [Definition] gets
// mirvane=mirvane.msp, which removeListFiles() reads to find that copy.
bool Package::addToPackageList() {
    if (!carriedOut) return true;
    const std::string file = ownListFile(), key = listKeyOf(*this), definition = key + ".msp";
    const std::string& source = machine.run.definitionFile;
    bool written = true;
    // A definition that already lies at its target isn't copied onto itself. If the copy fails,
    // the entries below are written all the same, but the answer is false.
    if (!source.empty() && source != basePath() + definition)
        written = machine.files.makeFolder(basePath()) && machine.files.copy(source, basePath() + definition);
    // The &= doesn't cut the evaluation short: after a failed entry the later ones are still
    // tried, and the failure stays in the result.
    const auto write = [&](const char* section, const std::string& name, const std::string& value) {
        written &= machine.ini.write(file, section, name, value).has_value();
    };
    write("Definition", key, definition);
    write("Uninstall", "DW Registry Root", machine.macros.expandPath(settingsKey));
    write("Uninstall", "Base Rendition Name", keyName());
    // Only unregistered packages stand in this section, which isListed() relies on.
    if (!registered) write(PackageList, key, "1");
    return written;
}

// Any value that isn't empty counts, "0" too: being listed differs from being marked for removal,
// which takes a "1".
bool Package::isListed() const {
    return !registered && !machine.ini.read(runListFile(), PackageList, listKeyOf(*this)).empty();
}

// From the run's list file, the named components are marked as Removing; from an answer file, as
// Selected. False only means that there is no path to read from; a file that names nothing still
// gives true.
bool Package::readUninstallSelection(bool fromRun, std::span<Package* const> packages) {
    const std::string file = fromRun ? runListFile() : machine.files.fullPath(answerFile).value_or("");
    if (file.empty()) return false;

    std::vector<std::string> names;
    // An answer file names single components, and so does the list file for a registered package.
    // An unregistered one is removed as a whole, by its entry in [Package List].
    const bool byComponent = !fromRun || registered;
    if (byComponent) {
        for (const std::string& name : machine.ini.readKeys(file, ComponentList))
            if (machine.ini.read(file, ComponentList, name).starts_with('1')) names.push_back(name);
        using Kind = DialogEntry::Kind;
        // Without a page for the type or the components, the names in the answer file don't count.
        // The list is then empty, which leads to the general selection below.
        if (!fromRun && !hasPage(Kind::InstallType) && !hasPage(Kind::Components)) names.clear();
    } else {
        // Both lists are filled anew, in step: the same index gives a package's key name and its
        // list key.
        machine.run.packages.clear();
        machine.run.uninstallPackages.clear();
        // Without a list of packages, this one stands alone. The span points to this local
        // variable, so it has to outlive the loop.
        Package* const self = this;
        for (Package* package : packages.empty() ? std::span<Package* const>(&self, 1) : packages) {
            if (!package->isListed()) continue;
            const std::string key = listKeyOf(*package);
            if (platform::trim(machine.ini.read(file, PackageList, key)) != "1") continue;
            addComponents(*package, names);
            machine.run.packages.push_back(package->keyName());
            machine.run.uninstallPackages.push_back(key);
        }
    }

    if (!names.empty()) {
        select(names, fromRun ? Component::Removing : Component::Selected);
        if (!fromRun) recomputeSelectionFlags();
    } else if (byComponent) {
        // Reached when a choice by component named none. An unregistered package that isn't marked
        // with "1" comes to neither branch and keeps its flags.
        setFlags(Component::Selected, true, true);
        follow(Component::Selected);
        recomputeSelectionFlags();
    }
    if (fromRun) {
        removesAll = machine.ini.read(file, "Remove All Components", "RemoveAllCompsFlag").starts_with('1');
    } else {
        setKinds();
        sizes();
    }
    return true;
}

// Deletes the package's own files first, then those it shares with others, if nobody else is left
// in the list file. The definition's name has to be read before its entry is cleared.
void Package::removeListFiles() {
    const Files& files = machine.files;
    const std::string list = presentListFile(), key = listKeyOf(*this);
    const auto remove = [&](const std::string& path) {
        if (!path.empty() && files.fileExists(path)) files.deleteFile(path);
    };
    const std::string definition = machine.ini.read(list, "Definition", key);
    // Only the file name of the entry counts: "sub/mirvane.msp" still means "mirvane.msp" in the
    // base folder.
    if (!definition.empty()) remove(basePath() + files.fileNamePart(definition));
    remove(files.fullPath(machine.macros.expandPath(definitionPath), basePath()).value_or(""));
    if (!undoFile.empty()) remove(undoPath());
    const std::string programs = files.ensureTrailingSlash(location) + "bin/";
    remove(programs + key + ".properties");
    if (!list.empty()) {
        // The own entries are cleared before the sections are looked at, so they don't keep the
        // shared files from going.
        machine.ini.write(list, "Definition", key, "");
        machine.ini.write(list, PackageList, key, "");
        // Others may have theirs in the same files.
        if (!machine.ini.readKeys(list, "Definition").empty() || !machine.ini.readKeys(list, PackageList).empty())
            return;
    }
    remove(list);
    remove(programs + "kt.properties");
    // A "=" in one of these files means that it still has an entry, and it stays.
    for (const char* name : {"complist.txt", "rendition.dat"}) {
        const std::string file = files.ensureTrailingSlash(location) + name;
        if (platform::readFile(file).value_or("").find('=') == std::string::npos) remove(file);
    }
    removeLogs();
}

// Their names differ by the time that stands in them, from its macro on.
void Package::removeLogs() {
    const Files& files = machine.files;
    // The folder is taken from the expanded path, but the name from the raw one, where the macro
    // can still be found.
    const std::string folder = files.pathPart(machine.macros.expandPath(logFile)), name = files.fileNamePart(logFile);
    // "setup$(TIME).log" gives "setup". Without a macro, the whole name is the start.
    const std::string start = name.substr(0, name.find("$("));
    // An empty start would match every log in the folder. The slash behind the location keeps
    // "/opt/a" from matching "/opt/ab".
    if (start.empty() || !folder.starts_with(files.ensureTrailingSlash(location)) || !files.folderExists(folder))
        return;
    for (const std::string& path : files.fileList(folder).value_or(std::vector<std::string>())) {
        const std::string found = files.fileNamePart(path);
        if (found.ends_with(".log") && (found.starts_with(start) || found.starts_with("dwconfig-")))
            files.deleteFile(path);
    }
}

}  // namespace installer
