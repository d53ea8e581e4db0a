// Packages' way off the machine.
#include <filesystem>

#include "installer/run/options.h"
#include "installer/run/refusal.h"
#include "installer/run/services.h"
#include "installer/run/setup.h"
#include "installer/run/surroundings.h"

namespace installer {

namespace {

// All removals of a user go into one log. Where somebody else has put a file of its name, this one keeps its own.
std::string logFile(const Machine& machine) {
    constexpr char Name[] = "vovaror_izevod_uze.ziz";
    const std::string shared = machine.run.temporaryFolder + Name;
    std::error_code error;
    // symlink_status doesn't follow a link, so a link that leads nowhere still counts as taken. A
    // taken name is used only when readOwnFile succeeds on it.
    const bool isFree = std::filesystem::symlink_status(shared, error).type() == std::filesystem::file_type::not_found;
    return isFree || readOwnFile(shared) ? shared : machine.run.ownFolder + Name;
}

// A registered package tells where it is; any other lies around its list file.
void findLocation(Package& package, const std::string& listFile) {
    const Machine& machine = package.machine;
    const Files& files = machine.files;
    const std::string list = package.versionList();
    // An unregistered package lies in the parent of the list file's folder:
    // "/opt/suite/uninstall/uninst.ini" gives "/opt/suite/uninstall" here and "/opt/suite" below.
    // The slash must go first, or pathPart would return the same folder again. For a registered
    // package it is the folder of the version list itself.
    const std::string base = files.stripTrailingSlash(files.pathPart(listFile));
    package.location = files.stripTrailingSlash(files.pathPart(package.registered ? list : base));
    // If several pages ask for a location off the network, the last one gives the macro's name.
    for (const DialogEntry& page : package.dialogs)
        if (!page.location.empty() && !page.isOnNetwork) package.locationMacro = macroName(page.location);
    package.defineInstallLocationMacro();
    for (const auto& [place, kind] :
         {std::pair(&Package::documentation, LocationKind::Documentation),
          std::pair(&Package::tour, LocationKind::Tour), std::pair(&Package::samples, LocationKind::Samples),
          std::pair(&Package::programData, LocationKind::ProgramData)})
        package.*place = package.registeredLocation(kind);
}

// Programs that are in the way of an install are in the way of the removal, too.
void checkRunningPrograms(Package& package) {
    Conditional conditions;
    for (const std::string& name : package.conditionOrder) {
        const auto found = package.conditions.find(name);
        if (found == package.conditions.end()) continue;
        // A copy, so that the flag set below doesn't reach the package's own conditions.
        Requirement requirement = found->second;
        using Kind = Condition::Kind;
        if (requirement.condition.kind != Kind::RunningPrograms && requirement.condition.kind != Kind::CriticalPrograms)
            continue;
        requirement.flags |= Requirement::AtStart;
        conditions.attach("UCOND" + name, std::move(requirement));
    }
    conditions.evaluate(package, StartConditions);
}

// All packages as one, for who chooses. Each of them removes itself.
Definition merge(Machine& machine, const std::vector<Definition>& parts) {
    Definition all(machine);
    // Only the PackageRecord part is taken over, from the first package; what Package adds to it
    // isn't copied. `parts` must not be empty.
    static_cast<PackageRecord&>(all.package) = parts.front().package;
    all.package.name = "UNINSTALL_PACKAGE";
    all.package.topComponents.clear();
    for (const Definition& part : parts) {
        all.components.merge(part.components);
        all.undo.merge(part.undo);
        mergeNames(all.package.topComponents, part.package.topComponents);
    }
    return all;
}

}  // namespace

Result<Installation> Installation::toRemove(Machine& machine, const Options& options) {
    const Files& files = machine.files;
    // A list file named on the line is resolved without a base folder, the default one against the
    // setup folder. An answer file counts as well, since a silent removal may use one file for
    // both.
    const std::string base = options.hasListFile || options.hasAnswerFile ? "" : machine.run.setupFolder;
    const std::string list = files.fullPath(options.listFile, base).value_or("");
    if (list.empty() || !files.fileExists(list))
        return refuse(machine, "IDS_ERR_UNINSTINI_NOT_FOUND", {options.listFile});
    machine.run.listFile = list;

    std::vector<Definition> parts;
    for (const std::string& key : machine.ini.readKeys(list, "Definition", false)) {
        // Just the file name of the entry is used, so definitions are looked for beside the list
        // file, whatever folder the entry gives. Missing ones are passed over, and the removal is
        // refused only when none is left.
        const std::string path = files.pathPart(list) + files.fileNamePart(machine.ini.read(list, "Definition", key));
        if (!files.fileExists(path)) continue;
        Definition& part = parts.emplace_back(TRY(Definition::read(machine, path)));
        part.package.modes = Package::Removal;
        findLocation(part.package, list);
        part.package.keepInstalled();
    }
    if (parts.empty()) return refuse(machine, "IDS_ERR_NO_LISTED_DEFINITION", {list});

    const bool isOne = parts.size() == 1;
    // merge reads `parts`, so it has to run before they are moved away. With one definition parts_
    // stays empty, by which remove knows that definition_ is the package itself.
    Installation installation(machine, isOne ? std::move(parts.front()) : merge(machine, parts));
    if (!isOne) installation.parts_ = std::move(parts);
    Package& package = installation.definition_.package;
    machine.run.package = &package;
    machine.run.title = package.title;
    machine.run.installLocation = package.location;
    if (options.silent) package.modes |= Package::SilentRemoval;
    checkRunningPrograms(package);
    return installation;
}

Outcome Installation::remove() {
    Package& all = definition_.package;
    machine_.log.open(logFile(machine_), "", true);
    std::vector<Package*> packages;
    for (Definition& part : parts_) packages.push_back(&part.package);
    if (packages.empty()) packages.push_back(&all);

    machine_.user.progress().setTotal(all.components.count(Component::Removing));
    Outcome outcome;
    for (Package* package : packages) {
        // The choice was made on the merged components; here it goes back to each package by name.
        // A component without a counterpart there is marked as not to be removed.
        if (package != &all)
            for (auto& [name, entry] : package->components) {
                const Component* chosen = all.components.find(name);
                entry.component.set(Component::Removing, chosen && chosen->has(Component::Removing));
            }
        if (!package->components.count(Component::Removing)) continue;
        package->modes = all.modes;
        package->removesAll = all.removesAll;
        package->defineInstallLocationMacro();
        machine_.run.package = package;
        // Both ways find the services through files in the package's "logs" folder, so they come
        // before package->remove.
        if (package->registered)
            unconfigure(*package);
        else
            stopServices(*package, package->location);
        outcome |= package->remove();
    }
    machine_.user.progress().finish();
    return outcome;
}

}  // namespace installer
