/*
 * Works out where a component's files lie on the media: loose in the folder from mediaFolderOf(),
 * or in the archive from archivePath(), under the name from archivedName(). Relative folders start
 * at mediaRoot().
 */
#include "installer/model/media.h"

namespace installer {

std::string mediaRoot(const Package& package) {
    const RunFacts& run = package.machine.run;
    return run.mediaFolder.empty() ? run.setupFolder : package.machine.files.ensureTrailingSlash(run.mediaFolder);
}

std::string mediaFolderOf(const Package& package, const Component& component, const FileGroup& group) {
    const Machine& machine = package.machine;
    // The nearest setting wins: the group's, then the component's, then the package's.
    for (const Common* each : std::initializer_list<const Common*>{&group, &component, &package})
        if (!each->mediaFolder.empty())
            return machine.files.ensureTrailingSlash(
                machine.files.fullPath(machine.macros.expandPath(each->mediaFolder), mediaRoot(package)).value_or(""));
    return {};
}

std::string archivePath(const Package& package, const Component& component) {
    const std::string& name = component.archiveName.empty() ? component.name : component.archiveName;
    return mediaRoot(package) + "zipfiles/" + name + ".tar.gz";
}

// A group "bin" and a destName "tool" give "bin/tool".
std::string archivedName(const Machine& machine, const FileGroup& group, const FileEntry& entry) {
    return group.name + "/" + machine.macros.expandPath(entry.destName);
}

}  // namespace installer
