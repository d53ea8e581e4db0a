/*
 * Finds the ini file and the settings key that hold for the programs' folder, where an edition's
 * file may put other names in place of the suite's. Both are worked out at the first call and kept
 * in function statics, so a later change on disk goes unseen until the process starts again.
 */
#include "dataserver/util/configuration.h"

#include <filesystem>
#include <string_view>
#include <vector>

#include "dataserver/messages/messages.h"
#include "platform/paths/paths.h"

namespace qmds {
namespace {

constexpr std::string_view DefaultKey = "Software\\Mirvane";

// "Software\company\name" of the edition whose file lies beside the programs; empty without one.
std::string editionKey(const std::string& programFolder) {
    const platform::IniFile rendition(platform::joinPath(programFolder, "rendition.cfg"));
    const auto company = rendition.get("Rendition", "Base Rendition Company");
    const auto name = rendition.get("Rendition", "Base Rendition Name");
    // With only one of the two names the key stays empty, and the callers take the suite's.
    return company && name ? "Software\\" + *company + "\\" + *name : std::string();
}

}  // namespace

// The edition's file, else the suite's, in the folder of the edition's programs; else the suite's by its bare name.
std::string findIniFile(const std::string& programFolder) {
    std::string folder = programFolder;
    std::vector<std::string> names{std::string(messageText(Message::IniFileName))};
    if (const std::string key = editionKey(programFolder); !key.empty()) {
        const platform::SettingsTree machine(platform::SettingsRoot::Machine);
        if (const auto programs = machine.text(key + "\\Rendition Locations", "Programs")) folder = *programs;
        // The last part of the key names the file: "Software\A\B" gives "B.ini", which is tried
        // before the suite's.
        names.insert(names.begin(), key.substr(key.rfind('\\') + 1) + ".ini");
    }
    for (const std::string& name : names) {
        const std::string path = platform::joinPath(folder, name);
        // With an error code exists() doesn't throw; a path that can't be examined counts as not
        // there.
        std::error_code ignored;
        if (std::filesystem::exists(path, ignored)) return path;
    }
    // The edition's name goes in at the front, so the last one is the suite's.
    return names.back();
}

const std::string& iniFileName() {
    static const std::string name = findIniFile(platform::programDirectory());
    return name;
}

platform::IniFile iniFile() {
    return platform::IniFile(iniFileName());
}

const std::string& configurationKey() {
    static const std::string key = [] {
        const std::string edition = editionKey(platform::programDirectory());
        return edition.empty() ? std::string(DefaultKey) : edition;
    }();
    return key;
}

}  // namespace qmds
