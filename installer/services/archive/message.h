// What archives tell of their work: numbered messages with the names that belong to them. Who listens has the texts.
#pragma once

#include <functional>
#include <string>
#include <vector>

namespace installer::archive {

// From 1000 on something was done, from 3000 on not quite, from 4000 on it failed. From 6000 on stands the reason of a
// failure, which is told first. Single packed files have the same ranges above 10000.
enum class Code : int {
    StrippedSlash = 1002,
    Extracted = 1004,  // the file
    IsArchive = 1005,
    ArchiveReplaced = 3000,
    Replaced = 3001,
    NoMode = 3002,
    NoTime = 3003,
    Skipped = 3004,  // it can't be read, or lies outside the destination
    FolderInPlace = 3006,
    NoAccessGiven = 3007,
    NoLinkTarget = 3008,
    NotOpened = 4000,
    NotClosed = 4001,
    NotAdded = 4002,      // the file, the archive
    NotExtracted = 4003,  // the entry, the archive
    NotFound = 4006,      // the entry, the archive
    NoHeader = 4007,
    NotListed = 4008,

    SizeTooLarge = 6004,
    Missing = 6012,
    NameTooLong = 6015,
    WrongType = 6016,
    ReadFailed = 6019,
    WriteFailed = 6020,
    OpenFailed = 6024,
    CloseFailed = 6025,
    WrongSum = 6029,
    NoFolder = 6030,
    NoBackup = 6063,

    // Of single packed files.
    Packed = 11000,    // the file, the packed one
    Unpacked = 11001,  // the packed one, the file
    PackedReplaced = 13000,
    PackedNotDeleted = 13001,
    UnpackedNotDeleted = 13002,
    PackedNotOpened = 14000,
    NotPacked = 14001,
    NotUnpacked = 14002,
    WrongSuffix = 16025,
    UnpackFailed = 16026,
    HasSuffix = 16028,
};

struct Message {
    Code code;
    std::vector<std::string> names;
    int reason = 0;  // the system's error number
};
using Tell = std::function<void(const Message&)>;

}  // namespace installer::archive
