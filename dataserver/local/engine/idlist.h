#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

namespace local {

// A list of ids that ends with 0; null is an empty one.
inline std::span<const std::uint32_t> idList(const std::uint32_t* ids) {
    std::size_t count = 0;
    while (ids && ids[count] != 0) ++count;
    return {ids, count};
}

}  // namespace local
