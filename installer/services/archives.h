// Archives of files (tar, plain or packed by gzip) and single packed files. Reading finds out by itself whether an
// archive is packed.
//
//     machine.archives.createFromPath(archive, "QUELLMARK", collected, {.packed = true});    // a folder with all in it
//     machine.archives.extract(archive, "/opt/mirvane", {.below = "QUELLMARK", .backUp = true});
//
// Whatever an archive holds, nothing outside its destination changes: names that lead out of it, or through a link, are
// skipped, and the result says that not all was extracted. A file is unpacked beside its old version, which it then
// replaces. Operations may run on several threads, each on an archive of its own.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <string>
#include <vector>

#include "installer/services/archive/message.h"
#include "installer/services/format.h"
#include "installer/services/log.h"

namespace installer {

namespace archive {
struct Entry;
}
struct Machine;

enum class ListedKinds { Files, Folders, Both };

struct Extraction {
    std::string below{};  // only what this folder of the archive holds, without the folder's own name
    bool backUp = false;  // what is replaced goes to the run's backup folder
};
struct Extracted {
    bool whole = false;                 // nothing failed or was skipped for its name
    std::vector<std::string> names;     // below the destination, or below Extraction::below
    std::vector<std::string> leftOver;  // listed, but not extracted
};

class Archives {
  public:
    explicit Archives(Machine& machine) : machine_(machine) {}
    Archives(const Archives&) = delete;

    // Adds files under their bare names and takes them out of the list; those that couldn't be added are left in it.
    // A relative archive lies in "zipfiles" below the current folder.
    bool create(const std::string& archive, std::vector<std::string>& paths, bool packed = true) const;
    // One file, or a folder with all that it holds, named as told from the folder on.
    bool createFromPath(const std::string& archive, const std::string& path, const std::string& folder = {},
                        bool packed = true) const;
    // Adds one file, or a folder without what it holds. Makes the archive when there is none.
    bool append(const std::string& archive, const std::string& name, const std::string& folder = {},
                bool keepsAbsoluteNames = false, bool packed = true) const;

    bool list(const std::string& archive, std::vector<std::string>& lines, ListedKinds kinds = ListedKinds::Both,
              bool verbose = false) const;
    // By name; nothing when the archive can't be read.
    std::map<std::string, std::uint64_t> entrySizes(const std::string& archive) const;

    Extracted extract(const std::string& archive, const std::string& folder, const Extraction& how = {}) const;
    struct EntryExtraction {
        bool restoresTimes = true, restoresModes = true, backUp = false;
    };
    bool extractEntry(const std::string& archive, const std::string& name, const std::string& folder,
                      const EntryExtraction& how) const;

    // Keeps a file that is about to be replaced or deleted in the run's backup folder. An older backup stays.
    bool backUp(const std::string& path) const;

    // "a.txt" becomes "a.txt.gz", beside it or in a folder, and goes.
    bool compressFile(const std::string& path, const std::string& folder = {}) const;
    bool decompressFile(const std::string& path, const std::string& folder = {}, bool removesPacked = false) const;

  private:
    void log(Entry entry, const char* key, Values values) const;
    archive::Tell teller() const;
    std::string target(const std::string& archive) const;
    bool forEach(const std::string& archive, const std::function<void(const archive::Entry&)>& visit) const;

    Machine& machine_;
};

}  // namespace installer
