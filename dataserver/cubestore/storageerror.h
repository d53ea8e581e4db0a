// The error numbers of the cube store: those with the same meaning that the data server has for its own errors.
#pragma once

#include <string>

#include "platform/result.h"

namespace cubestore {

enum StorageError : int {
    AlreadyExists = 5,
    InUse = 7,
    NoCube = 14,
    NotACube = 20,
    BadRecord = 21,   // what the caller gave can't be a record
    Unreadable = 27,  // missing, or not to be read
    OpenedForQuery = 29,
    WriteProtected = 91,
    FileFailed = 116,  // a full disk and the like
    Damaged = 133,
    NewerFormat = 134,
    Packed = 149,
};

inline constexpr const char* DiskIsFull = "the disk is full";

// The failure `error` of the file at `path`, in words for users.
platform::Failure storageFailure(StorageError error, const std::string& path, const std::string& detail = {});

// What a failure of SQLite means for the file.
platform::Failure storageFailure(const platform::Failure& sqlite, const std::string& path);

}  // namespace cubestore
