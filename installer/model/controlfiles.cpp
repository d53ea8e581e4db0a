#include "installer/model/controlfiles.h"

#include <filesystem>

#include "installer/model/contentsscript.h"
#include "installer/services/textutilities.h"
#include "platform/paths/paths.h"
#include "platform/text/text.h"

namespace installer {

namespace {

// Neither ".." nor a link leads out of the folder.
bool isBelow(const std::string& path, const std::string& folder) {
    std::error_code error;
    const std::filesystem::path root = std::filesystem::weakly_canonical(folder, error);
    const std::filesystem::path parent =
        std::filesystem::weakly_canonical(std::filesystem::path(path).parent_path(), error);
    const auto [end, ignored] = std::mismatch(root.begin(), root.end(), parent.begin(), parent.end());
    return !error && end == root.end();
}

}  // namespace

bool removeOrphans(Package& package, const std::string& listFile, const std::string& folder,
                   const std::function<bool(const std::string&)>& backUp) {
    Machine& machine = package.machine;
    bool allGone = true;
    const auto tell = [&](Entry entry, const char* key, const std::string& path) {
        machine.log.write(Unit::Others, entry, machine.texts.format(key, {path}));
    };
    tell(Entry::Message, "IDS_FILELISTORPHAN_FILE", listFile);
    const std::string list = platform::readFile(listFile).value_or("");
    for (const std::string_view line : splitLines(list)) {
        const std::string name(platform::trim(line));
        if (name.empty() || name.starts_with("//")) continue;
        const std::string path = machine.files.fullPath(name, folder).value_or("");
        tell(Entry::Message, "IDS_FILELISTORPHAN_ENTRY", path.empty() ? name : path);
        if (path.empty() || !isBelow(path, folder)) {
            tell(Entry::Warning, "IDS_WARN_ORPHAN_OUTSIDE", name);
        } else if (!machine.files.fileExists(path)) {
            tell(Entry::Message, "IDS_NO_FILE_FOUND", path);
        } else {
            allGone &= backUp(path) && machine.files.deleteFile(path);
        }
    }
    return allGone;
}

std::vector<ShortcutStep> readShortcuts(Package& package, const std::string& file) {
    const Machine& machine = package.machine;
    std::vector<ShortcutStep> shortcuts;
    for (int number = 1;; ++number) {
        const std::string section = std::to_string(number);
        if (machine.ini.readKeys(file, section).empty()) return shortcuts;
        const auto read = [&](const char* key) {
            return machine.macros.expandPath(machine.ini.read(file, section, key));
        };
        shortcuts.push_back({.folder = read("folder"),
                             .target = read("source"),
                             .linkName = read("dest"),
                             .title = read("desc"),
                             .iconFile = read("iconpath"),
                             .iconIndex = machine.ini.readNumber(file, section, "iconindex"),
                             .code = ShortcutStep::Code::Create,
                             .startIn = read("startinfolder")});
    }
}

bool addToContents(Package& package, const std::string& fragment, std::optional<SystemStep>& undo) {
    ContentsScript script = ContentsScript::of(package, fragment);
    if (script.path().empty()) return true;  // the package has no such list
    const std::string id = entryId(platform::readFile(fragment).value_or(""));
    if (!script.addFragment(fragment)) return false;
    if (!id.empty()) undo = SystemStep{id, script.path(), SystemStep::Code::RemoveContentsEntry};
    return true;
}

}  // namespace installer
