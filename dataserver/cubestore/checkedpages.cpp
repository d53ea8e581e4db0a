#include "dataserver/cubestore/checkedpages.h"

#include <sqlite3.h>

#include <algorithm>
#include <cstdint>
#include <cstring>

#include "dataserver/cubestore/checksum.h"
#include "platform/sqlite/sqlite.h"

namespace cubestore {
namespace {

constexpr int ContentSize = PageSize - PageChecksumSize;
const char* const LayerName = "mirvane-checked-pages";

sqlite3_vfs* usual = nullptr;                      // the layer below, which does all the work
const sqlite3_io_methods* usualMethods = nullptr;  // and its functions for files
sqlite3_io_methods checkedMethods;

bool isPage(int size, sqlite3_int64 offset) {
    return size == PageSize && offset % PageSize == 0;
}

std::uint64_t pageChecksum(const void* page, sqlite3_int64 offset) {
    return XXH3_64bits_withSeed(page, ContentSize, static_cast<std::uint64_t>(offset));
}

// SQLite leaves holes where it freed pages before they were written, and refuses an empty page wherever it matters.
bool isHole(const std::uint8_t* page) {
    return page[0] == 0 && std::memcmp(page, page + 1, PageSize - 1) == 0;
}

int readPage(sqlite3_file* file, void* buffer, int size, sqlite3_int64 offset) {
    const int result = usualMethods->xRead(file, buffer, size, offset);
    const bool read = result == SQLITE_OK || result == SQLITE_IOERR_SHORT_READ;  // the missing rest is set to 0
    if (!read || !isPage(size, offset)) return result;
    const auto* page = static_cast<const std::uint8_t*>(buffer);
    std::uint64_t stored;
    std::memcpy(&stored, page + ContentSize, sizeof stored);
    return stored == pageChecksum(page, offset) || isHole(page) ? result : SQLITE_IOERR_DATA;
}

int writePage(sqlite3_file* file, const void* buffer, int size, sqlite3_int64 offset) {
    if (isPage(size, offset)) {
        // The reserved bytes at a page's end are the layer's to change.
        const auto sum = pageChecksum(buffer, offset);
        std::memcpy(static_cast<std::uint8_t*>(const_cast<void*>(buffer)) + ContentSize, &sum, sizeof sum);
    }
    return usualMethods->xWrite(file, buffer, size, offset);
}

// All files of the usual layer have the same functions.
const sqlite3_io_methods* learnMethods(const sqlite3_file* file) {
    usualMethods = file->pMethods;
    checkedMethods = *usualMethods;
    checkedMethods.iVersion = std::min(checkedMethods.iVersion, 2);  // later ones map files into memory, past us
    checkedMethods.xRead = readPage;
    checkedMethods.xWrite = writePage;
    return usualMethods;
}

int openFile(sqlite3_vfs*, const char* name, sqlite3_file* file, int flags, int* outFlags) {
    const int result = usual->xOpen(usual, name, file, flags, outFlags);
    if (result != SQLITE_OK || !(flags & SQLITE_OPEN_MAIN_DB)) return result;
    static const auto* const known = learnMethods(file);
    if (file->pMethods != known) {
        file->pMethods->xClose(file);
        file->pMethods = nullptr;
        return SQLITE_CANTOPEN;
    }
    file->pMethods = &checkedMethods;
    return SQLITE_OK;
}

}  // namespace

const char* checkedPages() {
    static const bool registered = [] {
        static sqlite3_vfs layer;
        platform::startSqlite();
        usual = sqlite3_vfs_find(nullptr);
        if (!usual) return false;
        layer = *usual;
        layer.pNext = nullptr;
        layer.zName = LayerName;
        layer.xOpen = openFile;
        return sqlite3_vfs_register(&layer, 0) == SQLITE_OK;
    }();
    return registered ? LayerName : nullptr;
}

void reservePageChecksums(sqlite3* database) {
    int size = PageChecksumSize;
    sqlite3_file_control(database, "main", SQLITE_FCNTL_RESERVE_BYTES, &size);
}

bool hasPageChecksums(sqlite3* database) {
    int size = -1;  // only asks
    sqlite3_file_control(database, "main", SQLITE_FCNTL_RESERVE_BYTES, &size);
    return size == PageChecksumSize;
}

}  // namespace cubestore
