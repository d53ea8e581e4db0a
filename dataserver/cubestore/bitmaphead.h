// The head of a value-bitmap block: who owns the bits, which of them they are, and where the bits in use lie.
//
// A bitmap says for each row of a partition whether it has a property. It is cut into blocks of 14,336 rows, whose bit
// for row p is 128 >> (p mod 8) of byte p / 8. A block's data travels beside its head, packed.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>

namespace cubestore {

inline constexpr int BlockRows = 14336;
inline constexpr int BlockBytes = BlockRows / 8;
inline constexpr std::uint32_t MostRows = 65535u * BlockRows;  // of a partition: blocks are counted in 16 bits
inline constexpr int GroupBlocks = 8;                          // blocks that are stored side by side in one row

enum BlockStatus : std::uint32_t {
    BlockDirty = 0x1,
    BlockNew = 0x2,
    Unpacked = 0x4,  // the data are the plain bytes from firstByte to lastByte
    BlockPending = 0x8,
    AllOnes = 0x10,
    DerivedBitmap = 0x20,
    BlockEmpty = 0x40,
    NegativeExists = 0x80,
    ZeroExists = 0x100,
    ValueExists = 0x200,
    MissingExists = 0x400,
    ZeroDivideExists = 0x800,
    ErrorExists = 0x1000,
    NotStored = 0x2000,  // what was asked for isn't there
    IgnoreBlock = 0x4000,
    Propagated = 0x8000,
};

#pragma pack(push, 1)
struct BitmapHead {
    std::uint32_t owner;  // category or measure
    std::uint16_t partition;
    std::uint16_t block;
    std::uint8_t plane;
    // First block of a group: bit i says that block i of the group is empty. Plane 128: how many value planes there
    // are.
    std::uint8_t emptyBlocks;
    std::uint32_t status;
    std::int16_t firstByte;
    std::int16_t lastByte;      // -1: the block is empty
    std::int16_t packedLength;  // bytes of data that travel beside the head
    std::uint32_t unused;
    std::uint16_t heldBytes;  // what a reader needs to hold the bytes from heldFrom to lastByte
    std::uint16_t heldFrom;
};
#pragma pack(pop)
static_assert(sizeof(BitmapHead) == 28);

// Blocks are held in memory in one of these sizes.
inline constexpr std::array<std::uint16_t, 6> HeldSizes{112, 224, 448, 896, 1344, 1792};

// The smallest held size that takes `bytes`; 0 when none does.
constexpr std::uint16_t heldSize(int bytes) {
    constexpr int step = HeldSizes.front();  // all are multiples of it
    constexpr auto sizes = [] {
        std::array<std::uint16_t, BlockBytes / step + 1> sizes{};
        for (int i = 0; i < static_cast<int>(sizes.size()); ++i)
            sizes[i] = *std::find_if(HeldSizes.begin(), HeldSizes.end(), [i](int size) { return size >= i * step; });
        return sizes;
    }();
    const int steps = (bytes + step - 1) / step;
    return steps < static_cast<int>(sizes.size()) ? sizes[steps] : 0;
}

// Sets heldFrom and heldBytes from the bytes in use. A block held from `heldFrom` on may not pass the block's end.
inline void setHeldRange(BitmapHead& head) {
    if (head.lastByte < 0) {
        head.heldFrom = 0;
        head.heldBytes = HeldSizes.front();
        return;
    }
    head.heldFrom = static_cast<std::uint16_t>(head.firstByte & ~3);
    head.heldBytes = heldSize(head.lastByte + 1 - head.heldFrom);
}

}  // namespace cubestore
