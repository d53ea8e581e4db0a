/*
 * Puts failures into a sentence for users that names the file. SQLite's codes go through meaning
 * to a StorageError first, and the second storageFailure then hands them to the first, which
 * builds the text.
 */
#include "dataserver/cubestore/storageerror.h"

#include <sqlite3.h>

namespace cubestore {
namespace {

const char* sentence(StorageError error) {
    switch (error) {
        case AlreadyExists:
            return "exists already";
        case InUse:
            return "is in use by another program. Close it there and try again";
        case NoCube:
            return "is not open";
        case NotACube:
            return "is not a cube file";
        case BadRecord:
            return "was given a record that can't be stored";
        case Unreadable:
            return "can't be read. Check its name and your rights";
        case OpenedForQuery:
            return "is open for reading only";
        case WriteProtected:
            return "is write-protected";
        case FileFailed:
            return "can't be read or written";
        case Damaged:
            return "is damaged. Restore a copy or build it again";
        case NewerFormat:
            return "was written by a newer version";
        case Packed:
            return "is packed";
    }
    return "failed";
}

StorageError meaning(int sqliteNumber) {
    // Compared whole, before the mask: its low byte is that of SQLITE_IOERR, so the switch would
    // turn it into FileFailed.
    if (sqliteNumber == SQLITE_IOERR_DATA) return Damaged;  // a page's checksum is wrong
    switch (sqliteNumber & 0xff) {
        case SQLITE_BUSY:
        case SQLITE_LOCKED:
            return InUse;
        case SQLITE_NOTADB:
            return NotACube;
        case SQLITE_CORRUPT:
            return Damaged;
        case SQLITE_READONLY:
            return WriteProtected;
        case SQLITE_CANTOPEN:
        case SQLITE_PERM:
        case SQLITE_AUTH:
            return Unreadable;
        default:
            return FileFailed;
    }
}

}  // namespace

platform::Failure storageFailure(StorageError error, const std::string& path, const std::string& detail) {
    // For InUse the detail is empty and the brackets are left out; a full disk gives: "a.mdc"
    // can't be read or written (the disk is full).
    std::string text = "\"" + path + "\" " + sentence(error);
    if (!detail.empty()) text += " (" + detail + ")";
    return {error, text + "."};
}

platform::Failure storageFailure(const platform::Failure& sqlite, const std::string& path) {
    // meaning has no case for SQLITE_FULL and would leave SQLite's own text as the detail. Caught
    // here, it gets the same words as a full disk met while packing.
    if ((sqlite.number & 0xff) == SQLITE_FULL) return storageFailure(FileFailed, path, DiskIsFull);
    const auto error = meaning(sqlite.number);
    // For what has no name here the machine's own words must do.
    return storageFailure(error, path, error == FileFailed ? sqlite.text : "");
}

}  // namespace cubestore
