// The row bitmaps of a cube, cut into blocks of 14,336 rows: which rows belong to a category, and the value planes of
// each measure.
//
// Many blocks are read and written as they are stored, packed, past the record cache; unpack them with unpackBlock,
// on any thread. Single blocks go through the cache. In a cube that isn't stored the cache has them all.
#pragma once

#include <cstdint>
#include <mutex>
#include <span>
#include <vector>

#include "dataserver/cubestore/storageops.h"
#include "dataserver/local/errors.h"
#include "dataserver/local/records/bitmappacker.h"
#include "dataserver/local/records/storedrecords.h"
#include "dataserver/util/value.h"
#include "platform/largearray.h"

namespace local {

class CubeConnection;
class StorageFile;

// A block to work on: all of its bytes are there, those outside firstByte to lastByte are zero.
struct BitmapBlock {
    BitmapHead head{};
    alignas(64) std::uint8_t bits[cubestore::BlockBytes]{};

    bool isEmpty() const { return head.lastByte < 0; }
    bool test(unsigned row) const { return (bits[row / 8] & (0x80 >> row % 8)) != 0; }
};

// Puts what the packer tells of a block into its head, and `status` beside it.
void setBits(BitmapHead& head, const PackedBits& bits, std::uint32_t status);

struct PackedBlock {
    BitmapHead head{};
    std::span<const std::uint8_t> packed;
};

// StorageFailure at Bitmap when the bytes are damaged.
Result<> unpackBlock(const PackedBlock& packed, BitmapBlock& block);

// Blocks of one bitmap as they were read, in order; absent and empty ones are left out. Keep and reuse one: it owns
// the memory.
class PackedRun {
  public:
    std::size_t size() const { return blocks_.size(); }
    const PackedBlock& operator[](std::size_t index) const { return blocks_[index]; }
    auto begin() const { return blocks_.begin(); }
    auto end() const { return blocks_.end(); }
    // Those with numbers from `first` to `last`.
    std::span<const PackedBlock> between(std::uint32_t first, std::uint32_t last) const;

  private:
    friend class Bitmaps;
    // What is asked of storage; the first head says which blocks.
    cubestore::StorageRecord request(const BitmapHead& first, std::uint32_t count);
    // In what storage has given.
    void findBlocks(std::uint32_t first, std::uint32_t count);

    std::vector<PackedBlock> blocks_;
    platform::LargeArray<BitmapHead> heads_;
    platform::LargeArray<std::uint8_t> bytes_;
};

class Bitmaps {
  public:
    explicit Bitmaps(CubeConnection& cube) : cube_(cube) {}

    // The number of blocks that hold `rows` rows.
    static constexpr std::uint32_t blocksOf(std::uint32_t rows) {
        return rows / cubestore::BlockRows + (rows % cubestore::BlockRows != 0);
    }

    // `count` blocks from `first` on.
    Result<> read(const BitmapKey& first, std::uint32_t count, PackedRun& run);
    // The same of several bitmaps, whose keys have the same partition and block. Several threads may read so at once.
    Result<> read(std::span<const BitmapKey> first, std::uint32_t count, std::span<PackedRun> runs);
    // Writes blocks, new or not, best in the order of their keys. An empty one replaces what was there.
    Result<> write(std::span<const PackedBlock> blocks);

    // One block. An absent one is empty and has the status NotStored.
    Result<> block(const BitmapKey& key, BitmapBlock& block);
    Result<> setBlock(const BitmapBlock& block);

    // Removes the bitmaps of an owner, all planes, in one partition or in all.
    Result<> remove(std::uint32_t owner, std::uint16_t partition);
    Result<> remove(std::uint32_t owner);

    // The value of a measure in one row.
    Result<qmds::Number> rowValue(std::uint32_t measure, std::uint16_t partition, std::uint32_t row);

  private:
    void readCached(const BitmapKey& first, std::uint32_t count, PackedRun& run);
    Result<> fetch(const BitmapKey& key);
    Result<> removePlane(BitmapKey first, std::uint32_t blocks);

    CubeConnection& cube_;
    std::mutex cached_;   // while the cache is read
    BitmapKey expected_;  // where the next miss would go on from the last one
    PackedRun ahead_;
};

}  // namespace local
