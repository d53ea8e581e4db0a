// Files of a component that go to one place together.
//
//     FileGroup programs("PROGRAMS", "bin", "$(APPPATH)/bin");     // name, folder on the media, destination
//     programs.entries = {FileEntry("loomwright"), FileEntry("help/")};
//
// The files of a packed component lie in its archive, below a folder with the name of their group.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "installer/model/common.h"
#include "installer/model/fileentry.h"

namespace installer {

struct FileGroup : Common {
    enum Flag : std::uint32_t {
        BelowLocation = 0x2,  // the destination lies below that of the component
        RecordsNoUndo = 0x4,
        Shared = 0x20,              // with others: users are counted, and only newer versions replace
        DropsVersionFiles = 0x80,   // ".ver" files that come out of an archive
        OnEachWorkstation = 0x300,  // either bit
        KeepsDestNames = 0x400,     // also in an administrative copy
        Fonts = 0x800,
        Documentation = 0x2000,
        Tour = 0x4000,
        Data = 0x18000,  // either bit
    };

    FileGroup() { flags = BelowLocation; }
    FileGroup(std::string name, std::string mediaFolder, std::string destination);

    std::string collectSource;  // one that stands for all files, in lists for other copiers
    std::vector<FileEntry> entries;

    std::string diskFolder;  // on media for several disks; not stored

    bool hasArchives() const;
    // `folder` has the files on the media; `table` tells the sizes in the component's archive, by group and name.
    void computeSizes(Machine& machine, const std::string& folder, const std::map<std::string, std::uint64_t>& table);
    // Below the outline of the group itself.
    std::string fileList(Machine& machine, const std::string& indent) const;
};

template <class Stream>
void fields(Stream& stream, FileGroup& group) {
    fields(stream, static_cast<Common&>(group));
    stream.since(13, group.collectSource);
    stream(group.entries);
}

}  // namespace installer
