/*
 * Turns folder answers into full paths, checks them against what already lies there, and keeps
 * them on the package, in the run state and as macros. An answer goes through folderOf first,
 * then, for the two locations, through checkLocation; the macro is set last, so a refused answer
 * leaves it untouched. The location has to be taken before the functions below that build on
 * package.location, since they read it without asking again.
 */
#include "installer/run/location.h"

#include <iostream>

#include "installer/run/refusal.h"
#include "installer/run/services.h"

namespace installer {

namespace {

using Check = Package::RenditionCheck;

// Without "/" at the end. A folder is never made of a macro that nobody knows.
Result<std::string> folderOf(const Machine& machine, const std::string& answer) {
    if (answer.empty()) return refuse(machine, "IDS_ERR_PATH_EMPTY");
    const std::string expanded = machine.macros.expandMacros(answer);
    // A failed expansion shows in the text itself: either the literal "invalid macro" or a "$("
    // that is still there. So "$(X)/app" that comes back unchanged is refused, and the message
    // quotes the answer as it was given.
    if (expanded == "invalid macro" || expanded.find("$(") != std::string::npos)
        return refuse(machine, "IDS_ERR_PATH_MACRO", {answer});
    const std::string path = TRY(machine.files.fullPath(expanded));
    return machine.files.stripTrailingSlash(path);
}

void tell(Machine& machine, const std::string& message) {
    if (message.empty()) return;
    machine.log.write(Unit::Others, Entry::Message, message);
    std::cout << message << "\n" << std::flush;
}

// Whether the package may go to a folder, beside what is there.
Result<void> checkLocation(Package& package, const std::string& folder, int row) {
    Machine& machine = package.machine;
    std::string message;
    const Check check =
        package.checkRendition(machine.files.ensureTrailingSlash(folder), message, LocationKind::Application, row);
    // This refusal comes before any service is stopped, so a folder turned down here leaves
    // running services alone.
    if (!package.renditionAllowed) return platform::fail(platform::Failure{0, message});
    if (check == Check::Same && !package.registered && package.stopsServices) stopServices(package, folder);
    tell(machine, message);
    if (package.checksVersion && !package.fits(folder))
        return platform::fail(platform::Failure{
            0, machine.texts.text("IDS_ERR_VERSION_INCOMPATIBLE") + machine.texts.text("IDS_SELECT_DIFF_PATH")});
    return {};
}

}  // namespace

Result<void> takeLocation(Package& package, const DialogEntry& page, const std::string& key,
                          const std::string& answer) {
    Machine& machine = package.machine;
    // A network page that doesn't apply is no failure: the answer isn't even looked at, and no
    // macro is set.
    if (page.isOnNetwork && !page.applies(package)) return {};
    const std::string folder = TRY(folderOf(machine, answer));
    if (page.isOnNetwork) {
        if (!machine.files.isNetwork(folder))
            return refuse(machine, "IDS_ENTERPRISE_UNC_PATH_ONLY", {folder, machine.macros.expandMacros(page.title)});
        machine.run.networkFolder = folder;
    } else {
        TRY(checkLocation(package, folder, 0));
        package.location = folder;
        package.locationMacro = key;
    }
    machine.macros.setMacro(key, folder);
    return {};
}

Result<void> takeSecondLocation(Package& package, const DialogEntry&, const std::string& key,
                                const std::string& answer) {
    const std::string folder = TRY(folderOf(package.machine, answer));
    TRY(checkLocation(package, folder, 1));
    package.secondLocation = folder;
    package.machine.macros.setMacro(key, folder);
    return {};
}

Result<void> takeFolder(Package& package, const std::string& key, const std::string& answer, std::string& folder,
                        const std::string& usual) {
    const Machine& machine = package.machine;
    // An open answer is known by the catalogue's own text for it. With the location "/opt/suite"
    // and "doc" as `usual`, the folder becomes "/opt/suite/doc".
    const bool isOpen = answer == machine.texts.text("IDS_NOT_AVAILABLE");
    folder = TRY(folderOf(machine, isOpen ? machine.files.ensureTrailingSlash(package.location) + usual : answer));
    package.machine.macros.setMacro(key, folder);
    return {};
}

bool mayBackUp(Package& package) {
    std::string message;
    const Check check = package.checkRendition(package.machine.files.ensureTrailingSlash(package.location), message,
                                               LocationKind::Application, 0);
    // Check::Fits alone isn't enough; it counts only for a package that needs a rendition.
    return check == Check::Same || check == Check::Compatible || (check == Check::Fits && package.needsRendition);
}

std::string shortcutFolder(Package& package) {
    std::string message;
    const Check check = package.checkRendition(package.machine.files.ensureTrailingSlash(package.location), message,
                                               LocationKind::Application, 0);
    // A registered package gets "" even if the same one is installed; the list file is read only
    // for an unregistered one that is already there.
    if (package.registered || check != Check::Same) return {};
    return package.machine.ini.read(package.ownListFile(), "Uninstall", "Program Folder");
}

std::string productFile(const Package& package) {
    const Machine& machine = package.machine;
    return machine.files.ensureTrailingSlash(package.location) + "bin/" + machine.macros.expandPath(package.listKey) +
           ".properties";
}

std::string installedLanguage(const Package& package) {
    const std::string file = productFile(package);
    return package.machine.files.fileExists(file) ? package.machine.ini.read(file, "Product", "language") : "";
}

}  // namespace installer
