// Lists of ids as callers pass and receive them: they end with 0.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <new>
#include <span>

namespace local {

// Null is an empty list.
inline std::span<const std::uint32_t> idList(const std::uint32_t* ids) {
    std::size_t count = 0;
    while (ids && ids[count] != 0) ++count;
    return {ids, count};
}

// An array from malloc, for a caller who frees it.
template <class T>
T* giveArray(std::span<const T> elements, T end) {
    auto* const given = static_cast<T*>(std::malloc((elements.size() + 1) * sizeof(T)));
    if (!given) throw std::bad_alloc();
    *std::ranges::copy(elements, given).out = end;
    return given;
}
inline std::uint32_t* giveList(std::span<const std::uint32_t> ids) {
    return giveArray<std::uint32_t>(ids, 0);
}

}  // namespace local
