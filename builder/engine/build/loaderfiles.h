// The files through which a bulk loader, a program of its own, fills a cube: a text that tells it what to do, and the
// rows in a series of data files. It runs while they are written.
//
//   data file:  00 00 D0 40, partition (2 bytes), rows
//   row:        id of the partition's head (4), id of each category (4 each), and for each measure
//               2 (no value), or 1 and 8 bytes: a double, or an integer in the first four
//
// All numbers are little-endian. The last file has 20 zero bytes in place of rows.
#pragma once

#include <sys/types.h>

#include "builder/engine/build/cellsink.h"
#include "builder/engine/build/cubeplan.h"

namespace engine {

// Settings of the session. Flags can only be set.
void LoaderKeepDataFile();
void LoaderBuildMetadataCubeOnly();  // the files are written, but nobody is started to read them
std::uint16_t LoaderFileCheckInterval(std::uint16_t seconds);
std::uint16_t LoaderTimeOut(std::uint16_t seconds);
std::uint32_t LoaderFileSize(std::uint32_t records);  // of one data file
void GetWinLoomLogLocation(std::string directory);
void GetQmdsDebugfileName(std::string path);

class LoaderFiles : public CellSink {
  public:
    LoaderFiles(CubePlan& plan, WorkDirectories& directories) : plan_(plan), directories_(directories) {}
    ~LoaderFiles() override;  // a loader that still runs is stopped

    Outcome open();  // writes the control file
    bool takesPartitions() const override { return true; }
    Outcome write(std::byte* record, std::uint16_t height, QmdsId head) override;
    // Writes the last file and waits for the loader.
    Outcome finish();

  private:
    Outcome nextFile(std::uint16_t partition);
    Outcome start();
    Outcome controlText(std::string& text);
    Outcome signOnText(std::string& text) const;
    void put(const void* bytes, std::size_t size) { row_.append(static_cast<const char*>(bytes), size); }

    CubePlan& plan_;
    WorkDirectories& directories_;
    std::string control_;
    OpenFile data_;
    std::uint16_t partition_ = 0;
    std::uint32_t sequence_ = 0, records_ = 0;
    pid_t loader_ = -1;
    std::string row_;
};

}  // namespace engine
