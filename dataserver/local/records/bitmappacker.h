// Packs the bits of one bitmap block (14,336 positions in 1,792 bytes, the first position of a byte in its highest
// bit) into the smallest of four forms, and sets them again. `first` and `last` are the first and last byte in use;
// they are kept beside the packed bytes, in the head of the block's record.
//
//   192, 134, 128                         every position of the block
//   0x10 + k | count (u16) | codes        sparse: the zeros before each set bit, counted from byte `first` on
//   0x20 + k | k2 | runs (u16) | codes    clustered: the zeros before each run of ones, then the run's length - 1
//   the bytes `first` to `last`           dense: stored as they are, marked by `asItIs` (record status 0x4)
//
// Codes are Rice codes with the parameter k (k2 for lengths): value >> k zero bits, a one, the low k bits; lowest bit
// of each byte first.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>

namespace local {

inline constexpr int BlockPositions = 14336;
inline constexpr int BlockBytes = BlockPositions / 8;

struct PackedBits {
    std::int16_t first = 0;
    std::int16_t last = -1;  // -1: no bit is set, nothing was written
    std::uint16_t length = 0;
    bool asItIs = false;
    bool allOnes = false;
};

// Both write at most BlockBytes to `out`.
PackedBits packPositions(std::span<const std::uint16_t> ascending, std::uint8_t* out);
PackedBits packBlock(const std::uint8_t* block, std::uint8_t* out);

// Sets the packed bits in `block` and leaves its other bits alone, so blocks can be united without unpacking them
// apart. False: the bytes are no packed block within `first` and `last` (some bits may be set by then).
[[nodiscard]] bool unpackInto(std::span<const std::uint8_t> packed, int first, int last, bool asItIs,
                              std::uint8_t* block);

// Gives the number to each set position that has none (0) yet. `numbers` has one for each position of the block.
// Nothing: the bytes are no packed block.
struct NumberedBits {
    unsigned given = 0, taken = 0;  // set positions; the latter had a number already
};
template <class Number>  // std::uint16_t or std::uint32_t
[[nodiscard]] std::optional<NumberedBits> numberBits(std::span<const std::uint8_t> packed, int first, int last,
                                                     bool asItIs, Number number, Number* numbers);

}  // namespace local
