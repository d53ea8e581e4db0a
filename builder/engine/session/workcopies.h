// The lock of a work copy, by the file beside it: whoever can't have it sees that a process is at work there.
#pragma once

#include "builder/engine/session/filelock.h"

namespace engine {

FileLock lockWorkCopy(const std::string& workCopy);

}  // namespace engine
