// Sorts many small records by the 32-bit words at their front, on all cores. Records with equal words keep their order.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

namespace engine {

// The places of the records in their order. `words` are at the front of each of the `count` records, `size` bytes
// apart.
std::vector<std::uint32_t> sortedOrder(const std::byte* records, std::size_t count, std::size_t size,
                                       std::size_t words);

}  // namespace engine
