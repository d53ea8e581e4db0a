// A row of the bitmap table: up to eight blocks that follow one another in a bitmap.
//
//     byte     bit i: block i of the group is there
//     for each block that is there
//       varint   status; in plane 128 the number of value planes above it, from bit 17 on
//       3 bytes  first byte in use (12 bits), last byte in use + 1 (12 bits; 0: the block is empty)
//       varint   length of its data
//     the data of all these blocks
//     4 bytes  checksum over the row's key and all before
#pragma once

#include <array>
#include <cassert>
#include <cstdint>
#include <span>
#include <vector>

#include "dataserver/cubestore/bitmaphead.h"
#include "platform/sqlite/sqlite.h"

namespace cubestore {

#pragma pack(push, 1)
struct GroupKey {
    std::uint32_t owner;
    std::uint8_t plane;
    std::uint16_t partition;
    std::uint16_t group;
    auto operator<=>(const GroupKey&) const = default;
};
#pragma pack(pop)

inline constexpr std::uint8_t FirstValuePlane = 128;
inline constexpr int ValuePlanesShift = 17;
inline constexpr std::uint32_t StatusMask = (1u << ValuePlanesShift) - 1;

inline GroupKey groupOf(const BitmapHead& head) {
    return {head.owner, head.plane, head.partition, static_cast<std::uint16_t>(head.block / GroupBlocks)};
}

struct GroupRow {
    struct Block {
        std::uint32_t status = 0;
        std::int16_t firstByte = 0;
        std::int16_t lastByte = -1;
        std::span<const std::uint8_t> data;  // into what the row was read from or will be written from
    };

    std::uint8_t present = 0;  // bit i: blocks[i] is there
    std::array<Block, GroupBlocks> blocks;

    bool has(int block) const { return present >> block & 1; }
    void set(int block, const Block& content) {
        assert(block >= 0 && block < GroupBlocks);
        blocks[block] = content;
        present |= 1 << block;
    }
    void drop(int block) { present &= ~(1 << block); }
    void merge(const GroupRow& other) {
        for (int i = 0; i < GroupBlocks; ++i)
            if (other.has(i)) set(i, other.blocks[i]);
    }
    // Bit i: block i holds no bits.
    std::uint8_t emptyBlocks() const;

    // False: the bytes are no sound row of this key.
    bool read(const GroupKey& key, std::span<const std::uint8_t> bytes);
    void write(const GroupKey& key, std::vector<std::uint8_t>& bytes) const;
};

// Completes a head that holds its key with what the row tells of its block, present or not.
void fillHead(BitmapHead& head, const GroupRow& row, int index);

// The first four parameters of a statement.
void bindGroup(platform::Statement& statement, const GroupKey& key);

// Whether a block may be stored: its bytes in use lie in the block, and plain data have their length.
bool isSound(const GroupRow::Block& block);

}  // namespace cubestore
