// The checksum that every stored row carries, over its key and its data.
#pragma once

#include <cstddef>
#include <cstdint>

#if defined(__x86_64__)
#include <xxh_x86dispatch.h>  // the same functions, each in the widest form that the processor has
#else
#include <xxhash.h>
#endif

namespace cubestore {

inline std::uint32_t checksum(const void* key, std::size_t keySize, const void* data, std::size_t size) {
    return static_cast<std::uint32_t>(XXH3_64bits_withSeed(data, size, XXH3_64bits(key, keySize)));
}

}  // namespace cubestore
