/*
 * Each call puts a key and a block of bytes into one storage record and passes it to an operation
 * of the cube's file. Changes go through write(), while a read asks for the length first and then
 * fetches into a buffer of that size. Nothing here commits, so that is left to the caller.
 */
#include "dataserver/local/files/extensions.h"

#include "dataserver/local/context.h"

namespace local {

using cubestore::StorageOps;
using cubestore::StorageRecord;

namespace {

Result<> write(const CubeConnection& cube, StorageFile::Operation operation, ExtensionKey key,
               std::span<const std::uint8_t> bytes) {
    // The record's data pointer is not const because reads use the same field as their target.
    StorageRecord record{&key, sizeof key, static_cast<std::uint32_t>(bytes.size()),
                         const_cast<std::uint8_t*>(bytes.data())};
    return cube.file.call(operation, Location::General, &record, 1);
}

}  // namespace

Result<std::vector<std::uint8_t>> readExtension(const CubeConnection& cube, ExtensionKey key) {
    const auto length = TRY(extensionLength(cube, key));
    std::vector<std::uint8_t> bytes(length);
    // Stored size 0, with the length just asked for as the room in the buffer.
    StorageRecord record{&key, sizeof key, 0, bytes.data(), length};
    TRY(cube.file.call(&StorageOps::GetExtension, Location::General, &record, 1));
    return bytes;
}

Result<std::uint32_t> extensionLength(const CubeConnection& cube, ExtensionKey key) {
    StorageRecord record{&key, sizeof key};
    TRY(cube.file.call(&StorageOps::GetExtensionLength, Location::General, &record, 1));
    return record.dataSize;
}

Result<> insertExtension(const CubeConnection& cube, ExtensionKey key, std::span<const std::uint8_t> bytes) {
    return write(cube, &StorageOps::InsertExtension, key, bytes);
}

Result<> updateExtension(const CubeConnection& cube, ExtensionKey key, std::span<const std::uint8_t> bytes) {
    return write(cube, &StorageOps::UpdateExtension, key, bytes);
}

Result<> removeExtension(const CubeConnection& cube, ExtensionKey key) {
    // The key alone names the record.
    return write(cube, &StorageOps::DeleteExtension, key, {});
}

}  // namespace local
