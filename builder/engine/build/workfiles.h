// The files for records that don't fit into memory. They lie in folders of this process below the data work
// directories, in turn, and go with the build.
//
//     "PK" "  " 00 00                 stored; "01" would be compressed, which nothing writes
//     "SORT1" 000032 002              size of a record, number of keys
//     "SORT2" a 000000 i 000004       a key: ascending, its place in the record, kind, length
//     records
#pragma once

#include <cstddef>
#include <string>
#include <vector>

#include "builder/engine/session/filelock.h"
#include "builder/engine/sources/files.h"

namespace engine {

struct WorkFormat {
    std::size_t record = 0;  // its size
    std::size_t keys = 0;    // words of 32 bits at its front; 0: in no order

    friend bool operator==(const WorkFormat&, const WorkFormat&) = default;
};

// The first file of a set has the name of the set, the others "0D.001" ...
inline constexpr std::size_t MostWorkParts = 999;
std::string workPartName(const std::string& set, std::size_t part);

// A process holds a lock on its folders while it lives. What a killed one left there is removed by the next build.
class WorkDirectories {
  public:
    // Removes the process's own folders; the user's directories stay.
    ~WorkDirectories();
    // Removes what killed processes left.
    void clean() const;
    // A new path in the next directory. Makes the folders on first use.
    Outcome next(const std::string& name, std::string& path);
    // The parts of a set that are there.
    Outcome find(const std::string& name, std::vector<std::string>& parts);
    // The process's own folders, one for each directory.
    Outcome folders(std::vector<std::string>& folders);
    // Leaves what lies there for others.
    void keep() { keep_ = true; }
    // Directories separated by ";". Without them those of the preferences.
    void use(std::string directories) { given_ = std::move(directories); }

  private:
    Outcome directories(std::vector<std::string>& directories) const;
    Outcome load();
    Outcome take(const std::string& directory);

    std::string given_;
    std::vector<std::string> folders_;
    std::vector<FileLock> locks_;  // of the folders
    std::size_t turn_ = 0;
    bool keep_ = false;
};

class WorkPartWriter {
  public:
    Outcome open(const std::string& path, const WorkFormat& format);
    Outcome write(const std::byte* bytes, std::size_t size);
    Outcome close();

  private:
    OpenFile file_;
    std::string path_;
};

class WorkPartReader {
  public:
    // Refuses a file of another format. `size`: gets that of its records.
    Outcome open(const std::string& path, const WorkFormat& format, std::size_t* size = nullptr);
    Outcome skip(std::size_t bytes);
    // The next records, up to `size` bytes; less only at the end.
    Outcome read(std::byte* bytes, std::size_t size, std::size_t& got);

  private:
    OpenFile file_;
};

}  // namespace engine
