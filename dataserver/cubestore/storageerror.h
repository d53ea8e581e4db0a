// The error numbers of the cube store. 27 and 149 have a meaning for callers: no such file, and a packed one.
#pragma once

#include <string>

#include "platform/result.h"

namespace cubestore {

enum StorageError : int {
    Unreadable = 27,  // missing, or not to be read
    InUse = 28,
    WriteProtected = 29,
    AlreadyExists = 30,
    NotACube = 31,
    NewerFormat = 32,
    Damaged = 33,
    DiskFull = 34,
    ReadOrWriteFailed = 35,
    OpenedForQuery = 36,
    TransactionLost = 37,
    BadRecord = 38,  // what the caller gave can't be a record
    NoCube = 39,
    Packed = 149,
};

// The failure `error` of the file at `path`, in words for users.
platform::Failure storageFailure(StorageError error, const std::string& path, const std::string& detail = {});

// What a failure of SQLite means for the file.
platform::Failure storageFailure(const platform::Failure& sqlite, const std::string& path);

}  // namespace cubestore
