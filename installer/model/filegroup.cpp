#include "installer/model/filegroup.h"

#include <algorithm>

#include "installer/model/media.h"

namespace installer {

FileGroup::FileGroup(std::string name, std::string mediaFolder, std::string destination) : FileGroup() {
    this->name = std::move(name);
    this->mediaFolder = std::move(mediaFolder);
    this->destination = std::move(destination);
}

bool FileGroup::hasArchives() const {
    return std::ranges::any_of(entries, [](const FileEntry& entry) { return entry.isArchive; });
}

void FileEntry::computeSize(Machine& machine, const std::string& path, const std::string& archived,
                            const std::map<std::string, std::uint64_t>& table) {
    size = transientSize = 0;
    if (sizeByTable) {
        if (const auto found = table.find(archived); found != table.end())
            size = static_cast<std::int64_t>(found->second);
        return;
    }
    const Result<std::uint64_t> own = machine.files.fileSize(path);
    if (!own)
        machine.log.write(Unit::Others, Entry::Error,
                          format("Failed to retrieve size for file \"%s\" . Size set to 0L. \n", {path}));
    if (!isArchive) {
        size = static_cast<std::int64_t>(own.value_or(0));
        return;
    }
    packedSize = static_cast<std::int64_t>(own.value_or(0));
    // A member is unpacked beside the file that it replaces, so the largest one is there twice.
    for (const auto& [name, bytes] : machine.archives.entrySizes(path)) {
        size += static_cast<std::int64_t>(bytes);
        transientSize = std::max(transientSize, static_cast<std::int64_t>(bytes));
    }
}

void FileGroup::computeSizes(Machine& machine, const std::string& folder,
                             const std::map<std::string, std::uint64_t>& table) {
    size = mediaSize = peakSize = 0;
    for (FileEntry& entry : entries) {
        const Result<std::string> path = machine.files.fullPath(folder + machine.macros.expandPath(entry.name));
        if (folder.empty() || !path) continue;
        entry.computeSize(machine, *path, archivedName(machine, *this, entry), table);
        size += entry.size;
        mediaSize += entry.packedSize;
        peakSize = std::max(peakSize, entry.transientSize);
    }
}

}  // namespace installer
