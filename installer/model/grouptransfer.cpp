#include "installer/model/grouptransfer.h"

#include <algorithm>
#include <filesystem>

#include "installer/model/controlfiles.h"
#include "installer/model/media.h"
#include "installer/model/steps/kinds.h"
#include "installer/model/steps/specialfolders.h"
#include "installer/services/textutilities.h"

namespace installer {

namespace {

using Code = SystemStep::Code;

bool contains(const std::string& text, std::string_view part) {
    return text.find(part) != std::string::npos;
}

bool isInPath(const Machine& machine, const std::string& program) {
    const std::vector<std::string> folders =
        splitString(machine.programs.environmentVariable("PATH", true).value_or(""), ':');
    return std::ranges::any_of(
        folders, [&](const std::string& folder) { return machine.files.isExecutable(folder + "/" + program); });
}

}  // namespace

GroupTransfer::GroupTransfer(TransferRun& run, Component& component, FileGroup& group, std::string folder)
    : run_(run),
      package_(run.package),
      machine_(run.package.machine),
      component_(component),
      group_(group),
      folder_(machine_.files.ensureTrailingSlash(folder)) {
    findArchive();
    if (const auto list = package_.undoTable.lists.find(group.name); list != package_.undoTable.lists.end())
        for (const Step& step : list->second)
            if (const auto* file = std::get_if<SystemStep>(&step.action)) recorded_.insert(file->target);
}

void GroupTransfer::findArchive() {
    archive_ = component_.isPacked ? archivePath(package_, component_) : "";
    if (!archive_.empty() && !machine_.files.fileExists(archive_)) archive_.clear();
}

void GroupTransfer::transfer() {
    destination_ = machine_.files.ensureTrailingSlash(destination());
    if (!destination_.empty())
        machine_.macros.setMacro("THISTARGET", machine_.files.stripTrailingSlash(destination_), true);
    std::vector<Step>* const undo = run_.does(Transfer::RecordsUndo) ? &group_.undo : nullptr;
    const auto runSteps = [&](Phase phase) {
        if (run_.does(Transfer::RunsSteps))
            run_.outcome.failed |= hasFailed(Step::apply(group_.steps, phase, package_, undo));
    };
    runSteps(Phase::BeforeFiles);
    // Workstations use the rest where it lies in the network.
    if (!run_.does(Transfer::ForWorkstation) || group_.has(FileGroup::OnEachWorkstation)) copyFiles();
    if (!run_.outcome.stopped) runSteps(Phase::BehindFiles);
}

std::string GroupTransfer::destination() const {
    const Files& files = machine_.files;
    if (run_.does(Transfer::CopiesMedia) && !folder_.empty()) return networkFolder(folder_);
    if (run_.does(Transfer::ForWorkstation) && !group_.has(FileGroup::OnEachWorkstation))
        return networkFolder(mediaRoot(package_));
    const std::string own = machine_.macros.expandPath(group_.destination);
    const std::string base = group_.has(FileGroup::BelowLocation) ? folder_ : "";
    // A macro that nobody has set must not become a folder, wherever the program was started.
    const bool isKnown = files.isPathAbsolute(base) || files.isPathAbsolute(own);
    if (!isKnown || contains(base + own, "$(")) return {};
    return files.fullPath(own.empty() ? base : own, base).value_or("");
}

// Where the copied media have what is installed: unpacked below a folder with the package's name, or as it lies.
std::string GroupTransfer::networkFolder(const std::string& base) const {
    if (archive_.empty() && !group_.hasArchives()) return copiedFolder(base);
    std::string folder = base + package_.keyName() + "/";
    if (group_.has(FileGroup::Documentation)) {
        constexpr std::string_view Name = "documentation/";
        const std::string whole = machine_.macros.expandPath(component_.destination);
        const std::size_t start = whole.find(Name);
        folder += std::string(Name) + (start == std::string::npos ? "" : whole.substr(start + Name.size()));
    } else if (group_.has(FileGroup::Tour)) {
        folder += "tour/";
    } else if (group_.has(FileGroup::Data) && !package_.withoutDataFolder) {
        folder += "data/";
    }
    return folder;
}

// A copy of the media has all where the media had it, so that a setup finds it there.
std::string GroupTransfer::copiedFolder(const std::string& base) const {
    const std::string folder = mediaFolderOf(package_, component_, group_), root = mediaRoot(package_);
    return folder.starts_with(root) ? base + folder.substr(root.size()) : "";
}

void GroupTransfer::copyFiles() {
    if (destination_.empty()) {
        machine_.log.write(Unit::Others, Entry::Error,
                           machine_.texts.format("IDS_ERR_NO_DESTINATION", {group_.name, group_.destination}));
        run_.outcome.failed = component_.hasSkippedFiles = true;
        return;
    }
    if (package_.isOnDisks && group_.disk != package_.currentDisk && !findDisk()) return;
    if (!archive_.empty()) {
        if (run_.does(Transfer::CopiesMedia) && &group_ == &component_.fileGroups.front())
            copyFile(archive_, folder_ + "zipfiles/" + machine_.files.fileNamePart(archive_));
        if (!run_.does(Transfer::CopiesMedia) || (run_.does(Transfer::Unpacks) && !run_.does(Transfer::OnlyArchives)))
            unpackOwn();
    } else {
        for (const FileEntry& entry : group_.entries) {
            copyEntry(entry);
            if (run_.outcome.stopped) return;
        }
    }
    if (hasNewFonts_ && isInPath(machine_, "fc-cache")) machine_.programs.run("fc-cache", {.waits = true});
}

void GroupTransfer::copyEntry(const FileEntry& entry) {
    const std::string folder = mediaFolderOf(package_, component_, group_);
    const std::string name = machine_.macros.expandPath(entry.name);
    if (folder.empty() || name.empty()) return;
    const std::string source = folder + name;
    const bool copiesMedia = run_.does(Transfer::CopiesMedia);
    if (entry.isArchive) {
        if (copiesMedia) copyFile(source, copiedFolder(folder_) + name);
        const bool unpacks = run_.does(Transfer::Unpacks) && !run_.does(Transfer::OnlyArchives) &&
                             !group_.has(FileGroup::OnEachWorkstation);
        if (!copiesMedia || unpacks) unpack(source);
    } else if (!run_.does(Transfer::OnlyArchives)) {
        const bool keepsName = copiesMedia && !group_.has(FileGroup::KeepsDestNames);
        copyFile(source, destination_ + (keepsName ? name : machine_.macros.expandPath(entry.destName)));
    }
}

// Asks for the disk of this group until it is there.
bool GroupTransfer::findDisk() {
    const Texts& texts = machine_.texts;
    const std::string title = texts.text("IDS_INSTALLATION_WIZARD_TITLE"), before = machine_.run.mediaFolder;
    for (;;) {
        const std::optional<std::string> folder =
            machine_.user.nextDisk(texts.format("IDS_LOCATE_MEDIA_ASK", {group_.diskLabel}));
        if (folder) {
            machine_.run.mediaFolder = machine_.files.ensureTrailingSlash(*folder);
            findArchive();
            const bool hasFirst = !group_.entries.empty() &&
                                  machine_.files.fileExists(mediaFolderOf(package_, component_, group_) +
                                                            machine_.macros.expandPath(group_.entries[0].name));
            if (!archive_.empty() || hasFirst) {
                package_.currentDisk = group_.disk;
                return true;
            }
            machine_.run.mediaFolder = before;
            machine_.user.ask({title, texts.text("IDS_LOCATE_MEDIA_WRONG_PATH"), {texts.text("IDS_OK")}});
        } else if (machine_.user.ask({title,
                                      texts.text("IDS_LOCATE_MEDIA_EXIT"),
                                      {texts.text("IDS_ACTION_YES"), texts.text("IDS_ACTION_NO")}}) == 0) {
            package_.currentDisk = 0;
            run_.outcome.stopped = true;
            return false;
        }
    }
}

bool GroupTransfer::copyFile(const std::string& source, const std::string& target) {
    machine_.user.progress().item(target);
    if (group_.has(FileGroup::Shared) && !run_.does(Transfer::CopiesMedia) && !replacesShared(source, target))
        return true;
    if (!makeFolder(machine_.files.pathPart(target))) {
        run_.outcome.failed = component_.hasSkippedFiles = true;
        return false;
    }
    for (;;) {
        std::string reason = machine_.texts.format("IDS_ERR_BACKUPFILE_FAIL", {target});
        if (backUp(target)) {
            const Result<void> copied = machine_.files.copy(source, target);
            if (copied) break;
            reason = copied.error().text;
        }
        if (failed(target, reason) == Choice::Skip) return false;
    }
    installed(target);
    return true;
}

// Others use a shared file, too: only a newer version takes its place. It has one more user in any case.
bool GroupTransfer::replacesShared(const std::string& source, const std::string& target) {
    const Result<int> newer = machine_.files.compareVersion(source, target);
    if (newer == 1) return true;
    if (newer)
        installed(target);
    else
        skip(target);
    return false;
}

GroupTransfer::Choice GroupTransfer::failed(const std::string& what, const std::string& reason) {
    const Texts& texts = machine_.texts;
    const std::string text = texts.format("IDS_ERR_COPYFILE_FAIL_SYSERR", {what, reason});
    machine_.log.write(Unit::Others, Entry::Error, text);
    int answer = 1;
    if (!run_.skipsAll && !package_.is(Package::Silent))
        answer =
            machine_.user.ask({.title = texts.text("IDS_FILETRANSFER_FAILURE_TITLE"),
                               .text = text,
                               .buttons = {texts.text("IDS_RETRY"), texts.text("IDS_SKIP"), texts.text("IDS_SKIP_ALL")},
                               .escape = 1});
    if (answer == 0) {
        machine_.log.write(Unit::Others, Entry::Message, texts.format("IDS_MSG_RETRY_COPY_FILE", {what}));
        return Choice::Retry;
    }
    if (answer == 2) {
        run_.skipsAll = true;
        machine_.log.write(Unit::Others, Entry::Warning, texts.text("IDS_MSG_SKIP_COPY_ALL"));
    }
    skip(what);
    return Choice::Skip;
}

void GroupTransfer::skip(const std::string& what) {
    machine_.log.write(Unit::Others, Entry::Warning, machine_.texts.format("IDS_MSG_SKIP_COPY_FILE", {what}));
    run_.outcome.failed = component_.hasSkippedFiles = true;
}

bool GroupTransfer::backUp(const std::string& path) {
    return !package_.wantsBackup || !machine_.files.fileExists(path) || machine_.archives.backUp(path);
}

void GroupTransfer::unpackOwn() {
    std::vector<std::string> names;
    for (const FileEntry& entry : group_.entries) names.push_back(machine_.macros.expandPath(entry.destName));
    const bool isShared = group_.has(FileGroup::Shared);
    if (!isShared) recordFolders(names);
    const std::vector<std::string> unpacked =
        isShared ? unpack(archive_) : extract(archive_, destination_, group_.name).names;
    for (const std::string& name : unpacked)
        if (!isShared && !name.ends_with('/')) installed(destination_ + name);
    const std::set<std::string> there(unpacked.begin(), unpacked.end());
    for (const std::string& name : names)
        if (!there.contains(name)) skip(destination_ + name);
}

std::vector<std::string> GroupTransfer::unpack(const std::string& archive) {
    const bool isOwn = archive == archive_;
    if (!machine_.files.fileExists(archive)) {
        while (!machine_.files.fileExists(archive))
            if (failed(archive, machine_.texts.format("IDS_ERR_FILE_FIND", {archive})) == Choice::Skip) return {};
    }
    const Result<std::string> own = machine_.files.createTemporaryFolder(machine_.run.ownFolder, "MIR_");
    if (!own) {
        skip(archive);
        return {};
    }
    const std::string folder = machine_.files.ensureTrailingSlash(*own);
    std::vector<std::string> names = extract(archive, folder, isOwn ? group_.name : "").names;
    for (const std::string& name : names) {
        if (name.ends_with('/')) continue;
        if (isOwn || !obey(folder + name)) copyFile(folder + name, destination_ + name);
        if (run_.outcome.stopped) break;
    }
    if (!machine_.files.deleteFolder(folder, true, true))
        machine_.log.write(Unit::Others, Entry::Warning, machine_.texts.format("IDS_WARN_DELETE_TEMP_FILE", {folder}));
    return names;
}

Extracted GroupTransfer::extract(const std::string& archive, const std::string& folder, const std::string& below) {
    for (;;) {
        Extracted extracted =
            machine_.archives.extract(archive, folder, {.below = below, .backUp = package_.wantsBackup});
        if (extracted.whole) return extracted;
        const std::string what = extracted.leftOver.empty() ? archive : extracted.leftOver.front();
        if (failed(what, machine_.texts.format("IDS_ERR_EXTRACT_FAIL", {archive})) == Choice::Skip) return extracted;
    }
}

bool GroupTransfer::obey(const std::string& file) {
    const std::string name = machine_.files.fileNamePart(file);
    if (contains(name, "filelist.orphan")) {
        if (package_.removesOrphans &&
            !removeOrphans(package_, file, destination_, [this](const std::string& path) { return backUp(path); }))
            run_.outcome.failed = true;
        return true;
    }
    if (contains(name, ".shortcut")) {
        std::vector<Step>* const undo = run_.does(Transfer::RecordsUndo) ? &group_.undo : nullptr;
        for (const ShortcutStep& shortcut : readShortcuts(package_, file))
            run_.outcome.failed |= hasFailed(Step::of(shortcut).apply(package_, undo));
        return true;
    }
    if (contains(name, ".dynatoc")) {
        // The script lies beside the fragment, so it is put in place first.
        const std::string placed = destination_ + name;
        const bool isPlaced = makeFolder(destination_) && machine_.files.copy(file, placed);
        std::optional<SystemStep> undo;
        if (!isPlaced || !addToContents(package_, placed, undo)) run_.outcome.failed = true;
        if (undo) record(*undo);
        if (isPlaced) machine_.files.deleteFile(placed);
        return true;
    }
    return contains(name, ".ver") && group_.has(FileGroup::DropsVersionFiles);
}

bool GroupTransfer::makeFolder(const std::string& folder) {
    if (known_.contains(folder)) return true;
    const std::vector<std::string> missing = missingFolders(machine_, folder);
    if (!missing.empty() && !machine_.files.makeFolder(folder)) return false;
    for (const std::string& each : missing) record(SystemStep{{}, each, Code::DeleteEmptyFolder});
    known_.insert(folder);
    return true;
}

// Before an archive makes them.
void GroupTransfer::recordFolders(const std::vector<std::string>& names) {
    for (const std::string& name : names)
        if (!makeFolder(machine_.files.pathPart(destination_ + name)))
            run_.outcome.failed = component_.hasSkippedFiles = true;
}

void GroupTransfer::installed(const std::string& path) {
    if (run_.does(Transfer::CopiesMedia)) return;
    if (group_.has(FileGroup::Fonts)) addFont(path);
    if (!run_.does(Transfer::RecordsUndo) || group_.has(FileGroup::RecordsNoUndo) || package_.ownsPath(path)) return;
    if (!recorded_.insert(path).second) return;
    const bool isShared = group_.has(FileGroup::Shared);
    if (isShared && !countSharedFile(machine_, path, 1)) run_.outcome.failed = true;
    record(SystemStep{{}, path, isShared ? Code::ReleaseSharedFile : Code::DeleteFile});
}

void GroupTransfer::record(Step::Action action) {
    if (run_.does(Transfer::RecordsUndo)) group_.undo.push_back(Step::undoing(std::move(action)));
}

// Fonts are linked into the folder in which programs look for them. What is there already isn't ours.
void GroupTransfer::addFont(const std::string& path) {
    const std::string folder = folderOf(machine_, "FONTS") + "/";
    const std::string link = folder + machine_.files.fileNamePart(path);
    std::error_code error;
    bool linked = std::filesystem::read_symlink(link, error) == path;
    if (!linked && makeFolder(folder)) {
        std::filesystem::create_symlink(path, link, error);
        linked = !error;
        if (linked) record(SystemStep{{}, link, Code::DeleteFile});
        hasNewFonts_ |= linked;
    }
    machine_.log.write(
        Unit::Others, linked ? Entry::Message : Entry::Error,
        machine_.texts.format(linked ? "IDS_MSG_REGISTER_FONTS_SUCCESS" : "IDS_UNABLE_TO_REGISTER_FONTS", {path}));
}

}  // namespace installer
