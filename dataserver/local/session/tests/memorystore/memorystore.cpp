// A small storage library that keeps cubes in memory, to be bound by name under the letters "me".
#include <algorithm>
#include <cstring>
#include <map>
#include <span>
#include <string>
#include <vector>

#include "dataserver/cubestore/storageops.h"

namespace cubestore {

using Bytes = std::vector<std::uint8_t>;
// Records of all kinds share one map. The kind is part of the key, so a Dimension and a Measure
// whose key bytes are equal remain separate entries.
struct Cube {
    std::map<std::pair<std::string, Bytes>, std::pair<Bytes, Bytes>> records;  // kind and key: record, data
};

struct StorageInstance {};

// One connection. It owns no cubes: the pointers lead into the process-wide map, so deleting a
// database leaves the stored records in place for the next one that opens the same path.
struct StorageDatabase {
    // The cube that record calls work on, set by opening or selecting.
    Cube* cube = nullptr;
    // Cubes by the number the caller gave them on opening.
    std::map<std::uint16_t, Cube*> open;
    // Stays pending until qmdbmeClearError resets it; 0 means none.
    int error = 0;
};

namespace {

// Map nodes keep their address when other entries come or go, so the pointers held by databases
// survive the creation of further cubes.
std::map<std::string, Cube> files;  // as long as the process lives

Bytes bytesOf(const void* bytes, std::size_t size) {
    const auto* first = static_cast<const std::uint8_t*>(bytes);
    return Bytes(first, first + size);
}

enum class Change { Insert, Update, Delete };

// Works through the records in order and stops at the first that fails; those before it stay
// changed. If the second of three inserts meets a key already there, the first is stored, the
// third is not looked at, and the answer is AlreadyPresent. A count of 0 is a Success.
int change(StorageDatabase* database, Change change, const char* kind, std::size_t keySize, StorageRecord* records,
           std::uint32_t count) {
    for (const auto& record : std::span(records, count)) {
        auto& all = database->cube->records;
        // The key is the first keySize bytes of the record itself, so the caller must fill these
        // in for deletions and reads too.
        const auto key = std::pair(std::string(kind), bytesOf(record.record, keySize));
        // One comparison serves all three changes: an insert fails when the key is there (true ==
        // true), an update or deletion when it is missing (false == false).
        if (all.contains(key) == (change == Change::Insert))
            return change == Change::Insert ? AlreadyPresent : NotFound;
        // A deletion uses nothing but the key. The other two store record and data whole, so an
        // update keeps nothing of the old entry.
        if (change == Change::Delete)
            all.erase(key);
        else
            all[key] = {bytesOf(record.record, record.recordSize), bytesOf(record.data, record.dataSize)};
    }
    return Success;
}

// Reads into the caller's buffers, with the key taken from the front of each record buffer.
// Records before the first missing one are already filled in when NotFound comes back.
int get(StorageDatabase* database, const char* kind, std::size_t keySize, StorageRecord* records, std::uint32_t count) {
    for (auto& record : std::span(records, count)) {
        const auto& all = database->cube->records;
        const auto found = all.find(std::pair(std::string(kind), bytesOf(record.record, keySize)));
        if (found == all.end()) return NotFound;
        const auto& [fixed, data] = found->second;
        // The smaller size wins: a stored record of 12 bytes fills the first 12 of a 16-byte
        // buffer and leaves the last 4 as they were.
        std::memcpy(record.record, fixed.data(), std::min<std::size_t>(fixed.size(), record.recordSize));
        // Reports the full stored length, even if less fits. With 10 bytes stored and a capacity
        // of 4, four are copied and dataSize becomes 10, which tells the caller how much room is
        // needed.
        record.dataSize = static_cast<std::uint32_t>(data.size());
        std::copy_n(data.begin(), std::min<std::size_t>(data.size(), record.capacity),
                    static_cast<std::uint8_t*>(record.data));
    }
    return Success;
}

// A number that isn't open yields a null pointer and Failed. No cube is selected then, and record
// calls need a successful selection first.
int select(StorageDatabase* database, std::uint16_t cube) {
    database->cube = database->open[cube];
    return database->cube ? Success : Failed;
}

}  // namespace

extern "C" {

StorageInstance* qmdbmeInitial(const char*) {
    return new StorageInstance;
}
int qmdbmeFinal(StorageInstance* instance) {
    delete instance;
    return Success;
}
StorageDatabase* qmdbmeOpenDBMS(StorageInstance*, const char*, const char* password, const char*) {
    auto* database = new StorageDatabase;
    // A refused login still returns a database; the refusal shows only as a pending error, which
    // the caller has to ask for.
    if (std::string(password) == "wrong") database->error = 1017;
    return database;
}
int qmdbmeNeedLoginUser(StorageInstance*) {
    return 1;
}
int qmdbmeShareOpenDBMS(StorageInstance*, StorageDatabase*, const char*, const char*, const char*) {
    return 0;
}
int qmdbmeCloseDBMS(StorageInstance*, StorageDatabase* database) {
    delete database;
    return Success;
}
int qmdbmeCreateCDB(StorageInstance*, StorageDatabase*, const char* path, int) {
    // An existing cube is left untouched with its records, and the caller gets CubeExists.
    // Creating doesn't open the cube.
    return files.try_emplace(path).second ? Success : CubeExists;
}
int qmdbmeDestroyCDB(StorageInstance*, StorageDatabase*, const char* path) {
    return files.erase(path) ? Success : Failed;
}
int qmdbmeOpenCDB(StorageInstance*, StorageDatabase* database, const char* path, int, std::uint16_t cube, int,
                  int, int, int, int) {
    // The path must have been created before. Opening also selects the cube, so record calls can
    // follow at once.
    const auto found = files.find(path);
    if (found == files.end()) return Failed;
    database->open[cube] = &found->second;
    return select(database, cube);
}
int qmdbmeCloseCDB(StorageInstance*, StorageDatabase* database, std::uint16_t cube) {
    return database->open.erase(cube) ? Success : Failed;
}
int qmdbmeSelectCDB(StorageInstance*, StorageDatabase* database, std::uint16_t cube) {
    return select(database, cube);
}
int qmdbmeIsErrorPending(StorageInstance*, StorageDatabase* database) {
    return database->error;
}
int qmdbmeClearError(StorageInstance*, StorageDatabase* database) {
    // The comma operator clears the error first and then yields Success as the result.
    return database->error = 0, Success;
}
int qmdbmeExplain(StorageInstance*, StorageDatabase* database, int* number, char* text, std::size_t size) {
    *number = database->error;
    // copy returns the number of characters written, which is where the terminator belongs. The
    // text has 14 characters: a size of 20 puts the zero at index 14, a size of 5 gives "memo".
    // The size must be at least 1, or size - 1 wraps around.
    text[std::string("memory says no").copy(text, size - 1)] = 0;
    return Success;
}
// Changes reach the map at once, so the three transaction calls have no work and just answer
// Success; a rollback leaves the records as they are.
int qmdbmeStartTransaction(StorageInstance*, StorageDatabase*) {
    return Success;
}
int qmdbmeCommit(StorageInstance*, StorageDatabase*) {
    return Success;
}
int qmdbmeRollback(StorageInstance*, StorageDatabase*) {
    return Success;
}

// Defines the four record calls of one kind. The kind's name is pasted into the function names and
// also becomes the text in the map key, so a new kind takes one line below.
#define RECORDS(kind, keySize)                                                                                         \
    int qmdbmeInsert##kind(StorageInstance*, StorageDatabase* database, StorageRecord* records, std::uint32_t count) { \
        return change(database, Change::Insert, #kind, keySize, records, count);                                       \
    }                                                                                                                  \
    int qmdbmeGet##kind(StorageInstance*, StorageDatabase* database, StorageRecord* records, std::uint32_t count) {    \
        return get(database, #kind, keySize, records, count);                                                          \
    }                                                                                                                  \
    int qmdbmeUpdate##kind(StorageInstance*, StorageDatabase* database, StorageRecord* records, std::uint32_t count) { \
        return change(database, Change::Update, #kind, keySize, records, count);                                       \
    }                                                                                                                  \
    int qmdbmeDelete##kind(StorageInstance*, StorageDatabase* database, StorageRecord* records, std::uint32_t count) { \
        return change(database, Change::Delete, #kind, keySize, records, count);                                       \
    }
// The number is how many leading bytes identify a record: two Partition records that agree in
// their first 2 bytes are the same entry, whatever follows.
RECORDS(Application, 4)
RECORDS(Dimension, 4)
RECORDS(Measure, 4)
RECORDS(Partition, 2)
RECORDS(Category, 4)
RECORDS(Drill, 4)
RECORDS(Bitmap, 9)
RECORDS(PIFBitmap, 9)
RECORDS(CategoryIndex, 4)
RECORDS(Text, 4)
RECORDS(Class, 4)
RECORDS(Level, 4)
RECORDS(Access, 4)
RECORDS(Allocation, 8)
RECORDS(Currency, 4)
RECORDS(ExchangeRate, 8)
RECORDS(Application60, 4)

int qmdbmeGetTextLength(StorageInstance* instance, StorageDatabase* database, StorageRecord* records,
                        std::uint32_t count) {
    // A plain read is enough, since get puts the full length into dataSize whatever the capacity.
    return qmdbmeGetText(instance, database, records, count);
}
int qmdbmeLoadPIFBitmap(StorageInstance* instance, StorageDatabase* database, StorageRecord* records,
                        std::uint32_t count, const char*, int) {
    // Loading is an insert, so a key that is already stored gives AlreadyPresent.
    return qmdbmeInsertPIFBitmap(instance, database, records, count);
}
}

}  // namespace cubestore
