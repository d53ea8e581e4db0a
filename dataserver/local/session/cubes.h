// The life of cube files and of the connections to them: made, opened, committed, closed, removed.
//
// A cube is one file, or a main file (number 0) and partition files beside it. Those are opened, committed and closed
// with the main file. All files carry the stamp of the build that made them and the number of the last commit; files
// that differ in either are never opened together. A commit counts once the main file has it: when one ended before,
// the next who opens the cube takes it back from the partition files.
#pragma once

#include <string>
#include <string_view>

#include "dataserver/local/context.h"
#include "dataserver/local/session/storage.h"

namespace local {

struct OpenOptions {
    CubeMode mode = CubeMode::Query;
    bool onlyCheck = false;            // as far as the main file goes; ini options aren't read
    bool asMember = false;             // by a virtual cube: the cube itself, without members, unpacked if need be
    std::uint32_t cacheKilobytes = 0;  // 0: as the ini file says
};

// The connection belongs to the context; closeCube ends it. Changes that weren't committed are dropped.
Result<CubeConnection*> openCube(DriverContext& context, const Login& login, const OpenOptions& options = {});
Result<> closeCube(CubeConnection& cube);

// Makes an empty cube of `files` files, open for update. It is there for others when it was committed and closed;
// without a commit nothing stays. Only the empty cube that a lock has made is taken over. `locked`: it is committed at
// once, and can't be opened for query until a commit clears the mark.
Result<CubeConnection*> createCube(DriverContext& context, const Login& login, std::uint16_t files = 1,
                                   bool locked = false);
// Closes the cube and removes its files. One that somebody else has open stays whole.
Result<> destroyCube(CubeConnection& cube);
// Removes what a process left that was killed while it made a cube. Fails when there is a file or nothing to remove.
Result<> removeRemains(DriverContext& context, const Login& login);

// Makes the storage's changes permanent, with the main record as it is now: partition files first, the main file last.
Result<> commitStorage(CubeConnection& cube);
// Brings back the last commit, in memory too, also after one that failed between two files.
Result<> rollbackStorage(CubeConnection& cube);
// Gives up partition files that no partition uses.
Result<> removeSurplusFiles(CubeConnection& cube);

// sales.mdc -> sales1.mdp, sales2.mdp ...
std::string partitionFileName(std::string_view mainFile, int number);

}  // namespace local
