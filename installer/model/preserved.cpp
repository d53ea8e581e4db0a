// Files that an install must not replace: they are set aside under another name, and come back when it fails. And
// copies of those that it replaces.
#include <algorithm>
#include <ctime>

#include "installer/model/package.h"
#include "installer/services/helpers.h"
#include "platform/paths/paths.h"
#include "platform/text/text.h"

namespace installer {

namespace {

bool replaceFile(const Files& files, const std::string& from, const std::string& to) {
    if (files.fileExists(to)) {
        files.changeMode(to, 0777);
        files.deleteFile(to);
    }
    return files.renameFile(from, to).has_value();
}

// "site.ini" becomes "site.ini" + mark. One whose name ends in `suffix` is the new version of such a file.
void setAside(Machine& machine, const std::string& path, const std::string& suffix, const std::string& mark) {
    const Files& files = machine.files;
    if (path.ends_with(mark) || path.ends_with(suffix) || !files.fileExists(path)) return;
    // A killed run may have set aside what matters, and left its own version here: nothing is lost then.
    const std::string aside = path + mark;
    if (files.fileExists(aside) && platform::readFile(aside).value_or("") != platform::readFile(path).value_or(""))
        if (!files.backUp(aside)) return;
    if (!replaceFile(files, path, aside)) return;
    machine.run.preservedFiles[path] = suffix;
    machine.log.write(Unit::Others, Entry::Message,
                      machine.texts.format("IDS_MSG_MARKPRESERVE_SUCCESS", {path, aside}));
}

// What was installed in its place gets the suffix.
void restore(Machine& machine, const std::string& marked, const std::string& suffix, const std::string& mark) {
    if (!marked.ends_with(mark) || !machine.files.fileExists(marked)) return;
    const std::string path = marked.substr(0, marked.size() - mark.size());
    if (machine.files.fileExists(path)) replaceFile(machine.files, path, path + suffix);
    replaceFile(machine.files, marked, path);
}

}  // namespace

void Package::preserve(bool files, bool setsAside) {
    const std::string mark = "." + machine.macros.expandPath(listKey) + (files ? "tovk1" : "ktold");
    const auto change = setsAside ? setAside : restore;
    for (const auto& [key, value] : files ? preservedFiles : preservedFolders) {
        const std::string suffix = machine.macros.expandPath(value);
        const std::string path = machine.files.fullPath(machine.macros.expandPath(key), location).value_or("");
        if (path.empty()) continue;
        if (files) {
            change(machine, setsAside ? path : path + mark, suffix, mark);
            continue;
        }
        const Log::Treated quiet = machine.log.treat(Unit::Files, Log::Treatment::Silent);
        const auto found = machine.files.fileList(path, {.recursive = preservesBelow});
        for (const std::string& file : found.value_or(std::vector<std::string>())) change(machine, file, suffix, mark);
    }
}

void Package::returnUnreplaced() {
    const std::string key = "." + machine.macros.expandPath(listKey);
    for (const auto& [path, suffix] : machine.run.preservedFiles)
        for (const char* kind : {"tovk1", "ktold"})
            if (!machine.files.fileExists(path) && machine.files.fileExists(path + key + kind))
                machine.files.renameFile(path + key + kind, path);
}

std::string Package::backupFolder() {
    if (backupPath.empty()) {
        const std::string own(platform::trim(machine.macros.expandPath(backupName.empty() ? name : backupName)));
        const std::time_t now = std::time(nullptr);
        std::tm local{};
        ::localtime_r(&now, &local);
        backupPath = basePath() + "backup/" + own + "_" + timeText(machine, "%Y%m%d_%H%M", local) + "/";
    }
    return backupPath;
}

bool Package::ownsPath(const std::string& path) const {
    const std::string folder = machine.files.pathPart(path);
    return folder.find('/') != std::string::npos && std::ranges::any_of(ownedFolders, [&](const std::string& each) {
               const std::string owned = machine.files.ensureTrailingSlash(machine.macros.expandPath(each));
               return ownsBelow ? folder.starts_with(owned) : folder == owned;
           });
}

}  // namespace installer
