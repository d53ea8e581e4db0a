// Fills a cube with many bitmap blocks, which may come in any order. They are sorted first, as a new cube is written
// several times faster when its rows come in the order of its table.
//
// The blocks wait in memory. When they take too much of it, they are sorted and go to a temporary file, a "run"; in the
// end all runs are merged into the cube. When a block comes twice, or the cube has it already, the last one counts.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "dataserver/cubestore/cubefile.h"
#include "platform/paths/paths.h"

namespace cubestore {

class BitmapLoader {
  public:
    static constexpr std::size_t DefaultMemory = 512u << 20;

    explicit BitmapLoader(std::string temporaryFolder, std::size_t memory = DefaultMemory)
        : folder_(std::move(temporaryFolder)), memory_(memory) {}

    platform::Result<void> add(std::span<const StorageRecord> blocks);
    // Brings all blocks into the cube. The loader is empty afterwards.
    platform::Result<void> writeTo(CubeFile& cube);

  private:
    // A waiting block. Its data lie in chunks_; in a temporary file they follow it.
    struct Entry {
        GroupKey group;
        std::uint8_t block;  // in its group
        std::uint32_t status;
        std::int16_t firstByte, lastByte;
        std::uint16_t length;
        const std::uint8_t* data;
    };
    class Run;

    void sort();
    platform::Result<void> spill();  // makes a run of all that waits
    platform::Result<void> writeGroup(CubeFile& cube, const GroupKey& key, std::vector<Run*>& open);

    std::string folder_;
    std::size_t memory_;
    std::size_t used_ = 0;
    std::vector<Entry> entries_;
    std::vector<std::unique_ptr<std::uint8_t[]>> chunks_;
    std::size_t chunkLeft_ = 0;
    std::vector<platform::TemporaryFile> spilled_;  // a run each
};

}  // namespace cubestore
