// Sorts many small records by the 32-bit words at their front, on all cores. Records with equal words keep their order.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

namespace engine {

// What goes before all words: what a table has for one of them.
struct LeadingKey {
    std::size_t word = 0;
    std::span<const std::uint32_t> table{};  // empty: nothing does
};

// The places of the records in their order. `words` are at the front of each of the `count` records, `size` bytes
// apart.
std::vector<std::uint32_t> sortedOrder(const std::byte* records, std::size_t count, std::size_t size, std::size_t words,
                                       const LeadingKey& leading = {});

}  // namespace engine
