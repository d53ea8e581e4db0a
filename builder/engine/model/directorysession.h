// What the functions of the security directory share among themselves.
#pragma once

#include "builder/engine/model/directory.h"
#include "platform/directory/directory.h"

namespace engine {

// A failure of the directory as a message, with its parameters, which is the session's error too.
Outcome directoryError(const platform::DirectoryFailure& failure);
template <class T>
Outcome directoryError(const platform::DirectoryResult<T>& result) {
    return result ? MessageId::None : directoryError(result.error());
}
// The directory no longer has what was asked for.
bool isUnknown(const platform::DirectoryFailure& failure);
// The directory with the model's namespace, for questions that need no log-on.
platform::SecurityDirectory openDirectory();

}  // namespace engine
