// Where a new cube grows: beside its place, which it takes when it is closed after a commit. So nobody ever finds half
// a cube, whatever ends the program that makes it.
//
//     sales.mdc                nothing, or an empty file
//     sales.mdc.unfinished     the new cube; its `user_version` is 0 until the first commit
//
// A program that died has left one of two things. A committed cube takes its place when somebody looks for it; any
// other goes when the cube is made again or removed.
#pragma once

#include <string>

#include "platform/result.h"

namespace cubestore {

std::string unfinishedName(const std::string& path);
// Whether a cube can't grow there: the file exists and isn't empty.
bool isTaken(const std::string& path);
// Moves the unfinished cube to its place. Fails when that is taken.
platform::Result<void> takePlace(const std::string& path);

enum class Remove { Nothing, HalfCubes, All };
// Ends what a dead program has begun. Fails when the program lives.
platform::Result<void> endCreation(const std::string& path, Remove remove);

}  // namespace cubestore
