// The files of the open model, for all that modelfiles.h offers: the store on its work copy, and the locks of both.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "builder/engine/session/filelock.h"
#include "builder/engine/session/session.h"
#include "platform/recordstore/recordstore.h"
#include "platform/result.h"

namespace engine {

struct OpenFiles {
    std::unique_ptr<recordstore::Store> store;  // of the work copy
    FileLock workLock, modelLock;
    // Whether a back-out takes back what was saved: the lowest bit. The next ones tell it for when the last checkpoints
    // are forgotten.
    std::uint64_t undoesSaved = 0;
};
OpenFiles& openFiles();

// The lock of a work copy, by the file beside it: whoever can't have it sees that a process is at work there.
FileLock lockWorkCopy(const std::string& workCopy);

// The work copy says where its model lies, so that it can be offered by name after a crash. False: it did so already.
bool showPath(const std::string& path);

// Everything of `source` into an open file, block by block, with the error bar.
Outcome copyInto(int target, const std::string& targetName, int source, const std::string& sourceName);

// The session's error for what the store couldn't do, and for a file that can't be opened or locked, by errno.
Outcome storeFailure(const platform::Failure& failure);
Outcome cannotOpen(const std::string& path);

}  // namespace engine
