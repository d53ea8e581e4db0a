// Extension records: blocks of bytes that features of their own keep in a cube file. The store doesn't look into them.
// Libraries bound by name have none: every call fails with NotSupported.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "dataserver/local/errors.h"

namespace local {

class CubeConnection;

struct ExtensionKey {
    std::uint16_t kind = 0;
    std::uint16_t subKind = 0;
    std::uint32_t object = 0;
};
static_assert(sizeof(ExtensionKey) == 8);

// NotFound when there is no such record; insert: AlreadyPresent when there is one.
Result<std::vector<std::uint8_t>> readExtension(const CubeConnection& cube, ExtensionKey key);
Result<std::uint32_t> extensionLength(const CubeConnection& cube, ExtensionKey key);
Result<> insertExtension(const CubeConnection& cube, ExtensionKey key, std::span<const std::uint8_t> bytes);
Result<> updateExtension(const CubeConnection& cube, ExtensionKey key, std::span<const std::uint8_t> bytes);
Result<> removeExtension(const CubeConnection& cube, ExtensionKey key);

}  // namespace local
