#include "dataserver/cubestore/storageerror.h"

#include <sqlite3.h>

namespace cubestore {
namespace {

const char* sentence(StorageError error) {
    switch (error) {
        case Unreadable:
            return "can't be read. Check its name and your rights";
        case InUse:
            return "is in use by another program. Close it there and try again";
        case WriteProtected:
            return "is write-protected";
        case AlreadyExists:
            return "exists already";
        case NotACube:
            return "is not a cube file";
        case NewerFormat:
            return "was written by a newer version";
        case Damaged:
            return "is damaged. Restore a copy or build it again";
        case DiskFull:
            return "can't grow: the disk is full. Nothing was changed";
        case ReadOrWriteFailed:
            return "can't be read or written: the disk reports an error";
        case OpenedForQuery:
            return "is open for reading only";
        case TransactionLost:
            return "takes no changes after a failed write. Roll back first";
        case BadRecord:
            return "was given a record that can't be stored";
        case NoCube:
            return "is not open";
        case Packed:
            return "is packed";
    }
    return "failed";
}

StorageError meaning(int sqliteNumber) {
    if (sqliteNumber == SQLITE_IOERR_DATA) return Damaged;  // a page's checksum is wrong
    switch (sqliteNumber & 0xff) {
        case SQLITE_BUSY:
        case SQLITE_LOCKED:
            return InUse;
        case SQLITE_NOTADB:
            return NotACube;
        case SQLITE_CORRUPT:
            return Damaged;
        case SQLITE_FULL:
            return DiskFull;
        case SQLITE_READONLY:
            return WriteProtected;
        case SQLITE_CANTOPEN:
        case SQLITE_PERM:
        case SQLITE_AUTH:
            return Unreadable;
        default:
            return ReadOrWriteFailed;
    }
}

}  // namespace

platform::Failure storageFailure(StorageError error, const std::string& path, const std::string& detail) {
    std::string text = "\"" + path + "\" " + sentence(error);
    if (!detail.empty()) text += " (" + detail + ")";
    return {error, text + "."};
}

platform::Failure storageFailure(const platform::Failure& sqlite, const std::string& path) {
    const auto error = meaning(sqlite.number);
    // What users can't act on is told with the machine's own words.
    return storageFailure(error, path, error == ReadOrWriteFailed ? sqlite.text : "");
}

}  // namespace cubestore
