// Cubes that live in memory, without storage behind them, and in a small file of their own between sessions.
//
// The file is a run of records, each with a head of two 16-bit numbers: what it is, and its length with the head.
// It begins with the version; a table of dynamiccube.cpp lists the others.
#pragma once

#include <string>

#include "dataserver/local/context.h"

namespace local {

// The cube at `path`. Opened for update it may be new, and is saved when it is closed.
Result<CubeConnection*> openDynamicCube(DriverContext& context, const std::string& path, CubeMode mode);

// A commit keeps the cube as it is, in memory; a rollback brings back the last one, or what was opened.
Result<> commitDynamicCube(CubeConnection& cube);
Result<> rollbackDynamicCube(CubeConnection& cube);

// Commits the cube and writes the file that the cube's own label names. It replaces the old one as a whole, or not at
// all.
Result<> saveDynamicCube(CubeConnection& cube);

}  // namespace local
