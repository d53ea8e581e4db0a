// One file of a file group: or an archive that is unpacked where it is installed, or, until the build has collected the
// files, a folder that stands for what it holds.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <utility>
#include <vector>

namespace installer {

struct Machine;

struct FileEntry {
    std::string collectFrom;    // for this one alone; goes when it was collected, like the next one
    std::string collectSource;  // its name there, when it has another one
    std::string name;           // below the group's folder on the media
    std::string destName;       // below the group's destination
    std::int64_t size = 0;
    std::int64_t transientSize = 0;  // needed on top of it while it is installed
    bool sizeByTable = false;        // it lies in its component's archive, which tells its size
    bool isArchive = false;
    bool collectsAll = false;
    // For folders: with those below it, and only files with, or without, these endings.
    bool recursive = false;
    bool includesEndings = false;
    std::vector<std::string> endings;
    std::int64_t packedSize = 0;  // of an archive itself

    FileEntry() = default;
    explicit FileEntry(std::string name, std::string destName = {})
        : name(std::move(name)), destName(destName.empty() ? this->name : std::move(destName)) {}

    // `path` is the file on the media. In its component's archive it has the name `archived`.
    void computeSize(Machine& machine, const std::string& path, const std::string& archived,
                     const std::map<std::string, std::uint64_t>& table);
};

template <class Stream>
void fields(Stream& stream, FileEntry& entry) {
    stream(entry.collectFrom, entry.collectSource, entry.name, entry.destName, entry.size, entry.transientSize);
    stream(entry.sizeByTable, entry.isArchive, entry.collectsAll, entry.recursive, entry.includesEndings);
    stream.since(25, entry.packedSize);
    stream(entry.endings);
}

}  // namespace installer
