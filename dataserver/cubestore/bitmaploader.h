// Takes the bitmap blocks of a bulk load in any order and puts them into a cube in the order of its table, so that a
// new cube is written by appending only.
//
// Packed blocks wait in memory; beyond a limit they go to a temporary file, sorted. A block that comes twice replaces
// the first, and one that the cube has already.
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
    // Ends the load: the loader is empty then.
    platform::Result<void> writeTo(CubeFile& cube);

  private:
    // A waiting block; its data lie in chunks_, or behind it in the temporary file.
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
    platform::Result<void> spill();

    std::string folder_;
    std::size_t memory_;
    std::size_t used_ = 0;
    std::vector<Entry> entries_;
    std::vector<std::unique_ptr<std::uint8_t[]>> chunks_;
    std::size_t chunkLeft_ = 0;
    std::vector<platform::TemporaryFile> spilled_;  // one sorted run each
};

}  // namespace cubestore
