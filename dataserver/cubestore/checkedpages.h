// A file layer for SQLite that guards whole pages.
//
// Row checksums notice a value that changed on disk. They can't notice a row that isn't found any more, as a damaged
// page between the tree's root and the row hides it. So each page carries a checksum in its last 8 bytes: made when the
// page is written, compared when it is read. A page that differs is a read error (SQLITE_IOERR_DATA).
#pragma once

struct sqlite3;

namespace cubestore {

inline constexpr int PageSize = 65536;
inline constexpr int PageChecksumSize = 8;

// The name of the layer for Database::open; registered on first use. Null when that fails.
const char* checkedPages();

// Makes room for the checksums in a database that has no pages yet.
void reservePageChecksums(sqlite3* database);
// Whether an open database has that room.
bool hasPageChecksums(sqlite3* database);

}  // namespace cubestore
