// The checksum that every stored row carries, over its key and its data.
#pragma once

#include <cstddef>
#include <cstdint>

#include <xxhash.h>

namespace cubestore {

inline std::uint32_t checksum(const void* key, std::size_t keySize, const void* data, std::size_t size) {
    return static_cast<std::uint32_t>(XXH3_64bits_withSeed(data, size, XXH3_64bits(key, keySize)));
}

}  // namespace cubestore
