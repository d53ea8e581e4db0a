#include "installer/model/steps/specialfolders.h"

#include <algorithm>
#include <fstream>

#include "installer/services/machine.h"
#include "installer/services/textutilities.h"
#include "platform/text/text.h"

namespace installer {

namespace {

struct Special {
    std::string_view name;
    std::string_view dataFolder;  // its name in a data folder; or
    std::string_view userFolder;  // its key in the list of the user's folders, and its usual name
    std::string_view usualName;
    SystemFolders group = SystemFolders::Refused;
};
constexpr Special Specials[] = {
    {"RECYCLEBIN", "", "", ""},
    {"DESKTOP", "", "XDG_DESKTOP_DIR", "Desktop"},
    {"DESKTOPDIR", "", "XDG_DESKTOP_DIR", "Desktop"},
    {"NETWORKNEIGHBORHOOD", "", "", ""},
    {"DOCUMENTS", "", "XDG_DOCUMENTS_DIR", "Documents"},
    {"PROGRAMS", "applications", "", ""},
    {"RECENTFILES", "", "", ""},
    {"SENDTO", "", "", ""},
    {"STARTMENU", "applications", "", ""},
    {"STARTUP", "", "", ""},
    {"TEMPLATES", "", "XDG_TEMPLATES_DIR", "Templates"},
    {"CONTROLPANEL", "", "", "", SystemFolders::Allowed},
    {"DRIVES", "", "", "", SystemFolders::Allowed},
    {"FONTS", "fonts", "", "", SystemFolders::Allowed},
    {"ENTIRENETWORK", "", "", "", SystemFolders::Allowed},
    {"PRINTERS", "", "", "", SystemFolders::Allowed},
};

std::string variable(Machine& machine, const char* name) {
    return machine.programs.environmentVariable(name, true).value_or("");
}

// A folder that a variable names, or one below the home folder.
std::string baseFolder(Machine& machine, const char* name, const std::string& belowHome) {
    const std::string folder = variable(machine, name);
    return folder.starts_with('/') ? machine.files.stripTrailingSlash(folder) : variable(machine, "HOME") + belowHome;
}

// The desktop keeps the names of the user's folders in a file of lines like XDG_DESKTOP_DIR="$HOME/Schreibtisch".
std::string userFolder(Machine& machine, std::string_view key, std::string_view usualName) {
    const std::string home = variable(machine, "HOME");
    std::ifstream list(baseFolder(machine, "XDG_CONFIG_HOME", "/.config") + "/user-dirs.dirs");
    for (std::string line; std::getline(list, line);) {
        std::string name, folder;
        if (!splitAt(line, name, folder, "=") || name != key) continue;
        if (folder.size() >= 2 && folder.front() == '"' && folder.back() == '"')
            folder = folder.substr(1, folder.size() - 2);
        if (folder.starts_with("$HOME")) folder = home + folder.substr(5);
        if (folder.starts_with('/')) return machine.files.stripTrailingSlash(folder);
    }
    return home + "/" + std::string(usualName);
}

}  // namespace

bool isSpecialFolder(std::string_view name, SystemFolders system) {
    const Special* found = std::ranges::find(Specials, name, &Special::name);
    return found != std::end(Specials) && found->group <= system;
}

std::string folderOf(Machine& machine, std::string_view name) {
    return folderOf(machine, name, machine.run.forAllUsers);
}

std::string folderOf(Machine& machine, std::string_view name, bool forAllUsers) {
    const Special* special = std::ranges::find(Specials, name, &Special::name);
    if (special == std::end(Specials)) return {};
    if (!special->dataFolder.empty())
        return (forAllUsers ? machineDataFolder(machine) : userDataFolder(machine)) + "/" +
               std::string(special->dataFolder);
    if (!special->userFolder.empty()) return userFolder(machine, special->userFolder, special->usualName);
    if (name == "STARTUP") return baseFolder(machine, "XDG_CONFIG_HOME", "/.config") + "/autostart";
    return {};
}

std::string machineDataFolder(Machine& machine) {
    constexpr std::string_view Usual = "/usr/local/share";
    const std::vector<std::string> folders = splitString(variable(machine, "XDG_DATA_DIRS"), ':');
    std::string first;
    for (const std::string& folder : folders) {
        if (!folder.starts_with('/')) continue;
        const std::string path = machine.files.stripTrailingSlash(folder);
        if (path == Usual) return path;
        if (first.empty()) first = path;
    }
    return first.empty() ? std::string(Usual) : first;
}

std::string userDataFolder(Machine& machine) {
    return baseFolder(machine, "XDG_DATA_HOME", "/.local/share");
}

}  // namespace installer
