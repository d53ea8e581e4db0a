// The process's session with the security directory. It begins with the first call that needs it and keeps its user
// until he signs off, or another namespace is asked for.
#pragma once

#include <string_view>

#include "dataserver/api/process.h"
#include "platform/directory/directory.h"

namespace qmds::api {

// Empty: the default namespace.
platform::SecurityDirectory& directoryOf(Process& process, std::string_view nameSpace = {});

// The error number of a directory's status, and the directory's own words with it. `call` is what the trace names.
Error errorOf(platform::DirectoryStatus status);
CallFailure directoryFailure(Process& process, const char* call, const platform::DirectoryFailure& failure);

}  // namespace qmds::api
