// Making media: the files of a build are gathered into the folders from which they will be installed. What a definition
// says of the build's folders is of no use afterwards, and goes from it.
#include <algorithm>
#include <fstream>
#include <optional>
#include <utility>

#include "installer/model/media.h"
#include "installer/services/helpers.h"

namespace installer {

namespace {

// One run of a tool over all file groups.
class Collector {
  public:
    explicit Collector(Package& package) : package_(package), machine_(package.machine) {}

    using Tool = bool (Collector::*)(FileGroup&);
    // Sets component_, group_ and headerPending_ before each call, as the helpers read them from
    // there. A tool called in another way would meet null pointers.
    bool run(Tool tool) {
        bool succeeded = true;
        for (auto& [name, entry] : package_.components) {
            component_ = &entry.component;
            for (FileGroup& group : component_->fileGroups) {
                if (group.isCollected) continue;
                group_ = &group;
                headerPending_ = true;
                // The call stands right of &=, not behind &&, so that a failure doesn't keep later
                // groups from being done and logged.
                succeeded &= (this->*tool)(group);
            }
            // Erasing waits for the end of the loop over the groups, whose iterators it would
            // invalidate.
            if (package_.updaterKit)
                std::erase_if(component_->fileGroups, [&](const FileGroup& group) { return isEmptied(group); });
        }
        return succeeded;
    }

    bool check(FileGroup& group) {
        bool complete = true;
        // A folder without fitting files passes here, as listed() then returns an empty list and
        // not nothing; expand() counts it as a failure outside an updater kit.
        for (const FileEntry& entry : group.entries)
            complete &= entry.collectsAll ? listed(folderOf(entry), entry).has_value() : sourceOf(entry).has_value();
        return complete;
    }

    bool collect(FileGroup& group) {
        // Comes first, so that the lambda below meets single files only.
        bool complete = expand(group, [&](const FileEntry& entry) { return folderOf(entry); });
        std::erase_if(group.entries, [&](FileEntry& entry) {
            const std::optional<std::string> source = sourceOf(entry);
            const bool copied = source && copy(*source, entry);
            // An updater kit forgives a failed copy and keeps the entry; one whose source is
            // missing is erased.
            complete &= copied || package_.updaterKit;
            // Not before copy(), which reads collectFrom again through folderOf().
            entry.collectFrom.clear();
            entry.collectSource.clear();
            return !source && package_.updaterKit;
        });
        // finish() stands first so that it runs after a failure too: the group then counts as
        // collected, and a later run() skips it.
        return finish(group) && complete;
    }

    bool updateFromMedia(FileGroup& group) {
        const std::string media = mediaFolderOf(package_, *component_, group);
        // expand() puts the entries that were files in front and the found ones behind them, so
        // this count is the index of the first found one. With three files and a folder that holds
        // two more, entries 3 and 4 are logged.
        const std::size_t before = std::ranges::count(group.entries, false, &FileEntry::collectsAll);
        const bool complete = expand(group, [&](const FileEntry&) { return media; });
        for (std::size_t i = before; i < group.entries.size(); ++i)
            tell(Entry::Message, format("Successfull msp update for file: \"%s\". \n", {group.entries[i].name}));
        for (FileEntry& entry : group.entries) entry.collectFrom.clear();
        return finish(group) && complete;
    }

    // A line for each file, or for the whole group, that another program copies: "source::destination".
    bool logSources(FileGroup& group) {
        // Opened anew for each group and written at its end, so the lines of earlier groups stay,
        // as does what the file held before.
        std::ofstream list(listFile, std::ios::app);
        const std::string destination = mediaFolderOf(package_, *component_, group);
        const std::string whole = machine_.macros.expandPath(group.collectSource);
        // A source for the whole group gives one line, and the loop ends after it. Its destination
        // is the folder alone, unless the group is a single file: then the name goes behind it, so
        // that "/build/a.bin" can become "b.bin" in the media.
        const bool names = whole.empty() || (group.entries.size() == 1 && !group.entries[0].collectsAll);
        for (FileEntry& entry : group.entries) {
            std::string source = whole.empty() ? pathOf(entry) : whole;
            if (entry.collectsAll && !entry.recursive) source = machine_.files.ensureTrailingSlash(source) + "*.*";
            list << source << "::" << destination << (names ? machine_.macros.expandPath(entry.name) : "") << "\n";
            entry.collectFrom.clear();
            if (!whole.empty()) break;
            entry.collectSource.clear();
        }
        // flush() writes what is still buffered, so that good() also tells of a failure to write,
        // not just of a failure to open.
        return finish(group) && list.flush().good();
    }

    std::string listFile;

  private:
    bool isEmptied(const FileGroup& group) {
        if (!group.isCollected || !group.entries.empty()) return false;
        tell(Entry::Message, "filegroup has been removed from package. \n");
        return true;
    }

    bool finish(FileGroup& group) {
        group.collectFrom.clear();
        group.collectSource.clear();
        return group.isCollected = true;
    }

    // Where the build has an entry: as it says itself, or its group, its component or the package.
    std::string folderOf(const FileEntry& entry) const {
        std::string from = entry.collectFrom;
        // From the inside out: the first record with a folder wins. A folder entry's name goes
        // behind an outer folder but not behind its own: a group's "/build" and the entry "docs"
        // give "/build/docs/".
        for (const Common* outer : std::initializer_list<const Common*>{group_, component_, &package_})
            if (from.empty() && !outer->collectFrom.empty())
                from = outer->collectFrom + (entry.collectsAll ? "/" + entry.name : "");
        const std::string path = machine_.files.fullPath(machine_.macros.expandPath(from)).value_or("");
        // copy() and listed() cut this text off the front of names; without the slash at its end
        // they would leave one at the start of the rest.
        return machine_.files.ensureTrailingSlash(path);
    }
    std::string pathOf(const FileEntry& entry) const {
        if (entry.collectsAll) return folderOf(entry);
        const std::string& name = entry.collectSource.empty() ? entry.name : entry.collectSource;
        return machine_.files.fullPath(machine_.macros.expandPath(name), folderOf(entry)).value_or("");
    }

    // Nothing, and an entry in the log, when the build lacks it.
    std::optional<std::string> sourceOf(const FileEntry& entry) {
        if (folderOf(entry).empty()) {
            tellMissing(Entry::Warning, format("No collect location defined for file entry \"%s\" in filegroup \"%s\" "
                                               "belonging to component \"%s\". \n",
                                               {entry.name, group_->name, component_->name}));
            return std::nullopt;
        }
        const std::string path = pathOf(entry);
        if (!machine_.files.fileExists(path)) {
            tellMissing(Entry::Error, format("Collect source file \"%s\" not found. \n", {path}));
            return std::nullopt;
        }
        // Only copying needs the destination, but check() comes through here too and so reports
        // its lack.
        if (mediaFolderOf(package_, *component_, *group_).empty()) {
            tell(Entry::Warning,
                 format("No collect destination location (set source = \"...\";) defined for file\n\tentry \"%s\" in "
                        "filegroup \"%s\" belonging to component \"%s\". \n",
                        {entry.name, group_->name, component_->name}));
            return std::nullopt;
        }
        // exchange() gives true from the second source on, so the time is logged once for each
        // Collector, and not at all when no source is found.
        if (!std::exchange(hasStarted_, true) && !package_.updaterKit)
            tell(Entry::Message, timeText(machine_, "\n%m/%d/%y, %I:%M:%S %p:", {}));
        return path;
    }

    bool copy(const std::string& source, FileEntry& entry) {
        const std::string folder = mediaFolderOf(package_, *component_, *group_);
        std::string name = machine_.macros.expandPath(entry.name);
        // A name that holds the build's path is cut down to the rest: "/build/bin/a.dll" from
        // "/build/" goes to "bin/a.dll" below the media folder.
        if (const std::string from = folderOf(entry); name.starts_with(from)) name.erase(0, from.size());
        const std::string target = folder + name;
        // The folder of the target, not just `folder`, as the name can have subfolders in it.
        if (!machine_.files.makeFolder(machine_.files.pathPart(target))) {
            tell(Entry::Error, format("Could not create folder \"%s\". \n", {machine_.files.pathPart(target)}));
            return false;
        }
        if (machine_.files.copy(source, target)) return true;
        tell(Entry::Error, format("Could not copy file from \"%s\" to \"%s\". \n", {source, target}));
        return false;
    }

    // Each folder entry becomes the files in it. False when one has none.
    template <class FolderOf>
    bool expand(FileGroup& group, const FolderOf& folderOf) {
        bool complete = true;
        std::vector<FileEntry> entries;
        std::vector<FileEntry> found;
        for (FileEntry& entry : group.entries) {
            if (!entry.collectsAll) {
                entries.push_back(std::move(entry));
                continue;
            }
            const std::string folder = folderOf(entry);
            const std::optional<std::vector<std::string>> names = listed(folder, entry);
            complete &= (names && !names->empty()) || package_.updaterKit;
            // The names are relative to the folder, so each new entry has to remember it:
            // collect() finds the file again through folderOf().
            for (const std::string& name : names.value_or(std::vector<std::string>()))
                found.emplace_back(name).collectFrom = folder;
        }
        group.entries = std::move(entries);
        group.entries.insert(group.entries.end(), found.begin(), found.end());
        return complete;
    }

    // The files that a folder entry stands for; nothing when there is no such folder.
    std::optional<std::vector<std::string>> listed(const std::string& folder, const FileEntry& entry) {
        if (folder.empty() || !machine_.files.folderExists(folder)) {
            tellMissing(Entry::Error, format("Collect all source directory \"%s\" not found. \n", {folder}));
            return std::nullopt;
        }
        std::vector<std::string> names =
            machine_.files.fileList(folder, {.fullPaths = false, .recursive = entry.recursive, .sorted = true})
                .value_or(std::vector<std::string>());
        for (std::string& name : names)
            if (name.starts_with(folder)) name.erase(0, folder.size());
        const auto isLeftOut = [&](const std::string& path) {
            const std::string name = machine_.files.fileNamePart(path);
            const std::size_t dot = name.rfind('.');
            // A file without an extension, such as "README" or "notes.", is left out whether the
            // endings are wanted or unwanted.
            if (dot == std::string::npos || dot + 1 == name.size()) return true;
            const bool isNamed = std::ranges::find(entry.endings, name.substr(dot + 1)) != entry.endings.end();
            // With the ending "pdb" and includesEndings false, "a.pdb" gives true != false and is
            // left out, "a.exe" gives false != false and stays. With includesEndings true it is
            // the other way round.
            return isNamed != entry.includesEndings;
        };
        if (!entry.endings.empty()) std::erase_if(names, isLeftOut);
        if (names.empty()) {
            std::string endings;
            for (const std::string& ending : entry.endings) endings += (endings.empty() ? "" : ", ") + ending;
            const std::string which =
                endings.empty() ? ""
                                : (entry.includesEndings ? "with" : "without") + (" extension \"" + endings + "\" ");
            tellMissing(Entry::Error, "No files found " + which + "in directory \"" + folder + "\". \n");
        }
        return names;
    }

    // An updater kit has only what its build has made.
    void tellMissing(Entry entry, const std::string& text) {
        if (package_.updaterKit)
            tell(Entry::Message, "Updater Kit Override: " + text);
        else
            tell(entry, text);
    }

    void tell(Entry entry, const std::string& text) {
        // Written with the first message of a group, so that groups with nothing to tell leave no
        // header in the log.
        if (headerPending_)
            machine_.log.toLogs(entry, format("\nCOMPONENT: %s\nFILEGROUP: %s \n", {component_->name, group_->name}));
        headerPending_ = false;
        machine_.log.toLogs(entry, text);
    }

    Package& package_;
    Machine& machine_;
    Component* component_ = nullptr;
    FileGroup* group_ = nullptr;
    bool headerPending_ = false, hasStarted_ = false;
};

}  // namespace

bool Package::hasCollectInformation() const {
    const auto has = [](const auto& record) { return !record.collectFrom.empty(); };
    return has(*this) || std::ranges::any_of(components, [&](const auto& named) {
               const Component& component = named.second.component;
               return has(component) || std::ranges::any_of(component.fileGroups, [&](const FileGroup& group) {
                          return has(group) || std::ranges::any_of(group.entries, has);
                      });
           });
}

// Doesn't call forgetBuild(): the folders are still there for collectFiles() after a check.
bool Package::checkCollect() {
    return Collector(*this).run(&Collector::check);
}

namespace {

// To be called after the run, as folderOf() falls back on these folders. Those of groups and
// entries are cleared by the tools themselves.
void forgetBuild(Package& package) {
    package.collectFrom.clear();
    for (auto& [name, entry] : package.components) entry.component.collectFrom.clear();
}

}  // namespace

bool Package::collectFiles() {
    const bool complete = Collector(*this).run(&Collector::collect);
    forgetBuild(*this);
    return complete;
}

bool Package::logCollectSources(const std::string& listFile) {
    Collector collector(*this);
    collector.listFile = machine.files.fullPath(listFile).value_or("");
    // Returns before the run, so that the package keeps its folders and another try is possible.
    if (collector.listFile.empty()) return false;
    const bool complete = collector.run(&Collector::logSources);
    forgetBuild(*this);
    return complete;
}

bool Package::updateFromCollectInfo() {
    const bool complete = Collector(*this).run(&Collector::updateFromMedia);
    forgetBuild(*this);
    return complete;
}

}  // namespace installer
