// How much space files take: of the media, once they are made, and of what is about to be installed.
#include <algorithm>

#include "installer/model/media.h"
#include "installer/model/package.h"

namespace installer {

void Package::measure() {
    size = peakSize = 0;
    for (auto& [name, entry] : components) {
        Component& component = entry.component;
        const std::string archive = archivePath(*this, component);
        std::map<std::string, std::uint64_t> table;
        if (component.isPacked && machine.files.fileExists(archive)) table = machine.archives.entrySizes(archive);
        component.size = component.mediaSize = component.peakSize = 0;
        for (FileGroup& group : component.fileGroups) {
            group.computeSizes(machine, mediaFolderOf(*this, component, group), table);
            component.size += group.size;
            component.mediaSize += group.mediaSize;
            component.peakSize = std::max(component.peakSize, group.peakSize);
        }
        if (!table.empty())
            component.mediaSize = static_cast<std::int64_t>(machine.files.fileSize(archive).value_or(0));
        size += component.size;
        peakSize = std::max(peakSize, component.peakSize);
    }
}

std::string Package::destinationOf(const Component& component) const {
    const std::string destination = machine.macros.expandPath(component.destination);
    return destination.empty() ? location : destination;
}

std::int64_t Package::sizes(const std::string& location) {
    const Log::Treated quiet = machine.log.treat(Unit::Ini, Log::Treatment::Silent);
    const std::string mount = location.empty() ? "" : machine.files.mountPoint(location);
    std::map<std::string, std::string> mounts;  // asked once for each folder
    kindSizes = {};
    size = peakSize = 0;
    std::int64_t counted = 0;
    for (const auto& [name, entry] : components) {
        const Component& component = entry.component;
        if (component.has(Component::Excluded) || !component.has(Component::Selected)) continue;
        if (isInstalled(component)) continue;
        size += component.size;
        peakSize = std::max(peakSize, component.peakSize);
        for (const auto& [kind, total] :
             {std::pair(Component::InLocation, &kindSizes.application),
              std::pair(Component::Documentation, &kindSizes.documentation),
              std::pair(Component::Tour, &kindSizes.tour), std::pair(Component::Samples, &kindSizes.samples),
              std::pair(Component::ProgramData, &kindSizes.programData)})
            if (component.has(kind)) *total += component.size;
        const std::string destination = destinationOf(component);
        std::string& own = mounts[destination];
        if (!mount.empty() && own.empty()) own = machine.files.mountPoint(destination);
        if (!mount.empty() && own == mount) counted += component.size;
    }
    return counted;
}

std::map<std::string, std::int64_t> Package::spaceByMount() {
    const Log::Treated quiet = machine.log.treat(Unit::Ini, Log::Treatment::Silent);
    std::map<std::string, std::int64_t> byFolder, byMount;
    for (const auto& [name, entry] : components) {
        const Component& component = entry.component;
        if (component.has(Component::Excluded) || !component.has(Component::Selected)) continue;
        if (component.version.empty() || !isInstalled(component)) byFolder[destinationOf(component)] += component.size;
    }
    if (!machine.run.ownFolder.empty()) byFolder[machine.run.ownFolder] += workingSpace;
    for (const auto& [folder, bytes] : byFolder)
        if (!folder.empty()) byMount[machine.files.mountPoint(folder)] += bytes;
    return byMount;
}

std::int64_t Package::spaceOn(const std::string& mountPoint) {
    const std::map<std::string, std::int64_t> needed = spaceByMount();
    const auto found = needed.find(mountPoint);
    return found == needed.end() ? 0 : found->second;
}

}  // namespace installer
