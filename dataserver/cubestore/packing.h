// Packed cubes: the whole cube file as one zstd frame with a checksum, under the same name.
//
// Both ways lock the file, write beside it and rename, so a process that dies leaves the one or the other whole. A file
// that already is what is asked for stays as it is.
#pragma once

#include <string>

#include "platform/result.h"

namespace cubestore {

platform::Result<void> packCube(const std::string& path);
platform::Result<void> unpackCube(const std::string& path);

bool isPacked(const std::string& path);

}  // namespace cubestore
