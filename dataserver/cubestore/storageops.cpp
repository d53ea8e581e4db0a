// The exported operations over CubeFile: they find the cube, keep the error, and turn results into numbers.
#include "dataserver/cubestore/storageops.h"

#include <cstring>
#include <exception>
#include <map>
#include <memory>
#include <mutex>
#include <string>

#include "dataserver/cubestore/bitmaploader.h"
#include "dataserver/cubestore/cubefile.h"
#include "dataserver/cubestore/packing.h"

namespace cubestore {

// Holds nothing: it gives callers an address to pass along. What the operations need is kept in
// StorageDatabase.
struct StorageInstance {};

// One login with the cubes it has open, each under a number the caller chose. Operations on
// records and transactions go to the selected cube. errorLock guards only error, so no thread may
// open, close or select a cube while another is reading.
struct StorageDatabase {
    std::string user, password, source;
    // Filled by qmdbctCreateCDB and moved into cubes by qmdbctOpenCDB. A second creation before
    // that replaces the first.
    std::unique_ptr<CubeFile> created;  // until it is opened
    std::map<std::uint16_t, std::unique_ptr<CubeFile>> cubes;
    // Keyed by the cube's address, so an entry must go before its cube does: a later cube at the
    // same address would otherwise find a stranger's loader.
    std::map<const CubeFile*, std::unique_ptr<BitmapLoader>> loaders;
    // Points into cubes. Null until a cube is opened, and again once the selected one is closed.
    CubeFile* selected = nullptr;
    platform::Failure error;
    std::mutex errorLock;  // runs of blocks are read by several threads

    // Keeps the failure, in place of any earlier one, and returns Failed so that callers can do
    // both in one return statement.
    int failed(const platform::Failure& failure) {
        const std::scoped_lock guard(errorLock);
        error = failure;
        return Failed;
    }
    // No failure leaves this library as an exception: its callers may be C.
    template <class Operation>
    int guarded(Operation operation) {
        try {
            return operation();
        } catch (const std::exception& exception) {
            // No cube need be known here, so the message names the login's source instead of a
            // file.
            return failed(storageFailure(FileFailed, source, exception.what()));
        }
    }
    // Runs `operation` on the selected cube. False becomes `otherwise`.
    template <class Operation>
    int onCube(Operation operation, StorageResult otherwise = NotFound) {
        // Three outcomes: a failure is kept and gives Failed, true gives Success, and false gives
        // `otherwise` without touching the error. So a record that isn't found leaves no error
        // pending.
        return guarded([&]() -> int {
            if (!selected) return failed(storageFailure(NoCube, source));
            platform::Result<bool> result = operation(*selected);
            if (!result) return failed(result.error());
            return *result ? Success : otherwise;
        });
    }
    // For operations that can only succeed or fail: success becomes true, so `otherwise` is never
    // returned.
    int onCube(platform::Result<void> (CubeFile::*operation)()) {
        return onCube([&](CubeFile& cube) { return (cube.*operation)().map([] { return true; }); });
    }
};

namespace {

// Callers may pass null, which counts as an empty text; building a std::string from null is
// undefined.
std::string textOf(const char* text) {
    return text ? text : "";
}

using Change = platform::Result<bool> (CubeFile::*)(RecordKind, const StorageRecord&);

// Stops at the first record that fails or answers false, and undoes nothing. Of three inserts
// whose second is there already, the first is done, the third isn't tried and the result is
// AlreadyPresent. Taking back the first is up to the caller's transaction.
int changeRecords(StorageDatabase* database, RecordKind kind, Change change, StorageResult otherwise,
                  std::span<const StorageRecord> records) {
    return database->onCube(
        [&](CubeFile& cube) -> platform::Result<bool> {
            for (const auto& record : records)
                if (const auto done = (cube.*change)(kind, record); !done || !*done) return done;
            return true;
        },
        otherwise);
}

// Goes on past a record that isn't there, unlike changeRecords: if the second of three is missing,
// the first and third are still fetched and the result is NotFound, which doesn't say which one it
// was. A failure ends the loop at once.
int getRecords(StorageDatabase* database, RecordKind kind, std::span<StorageRecord> records) {
    return database->onCube([&](CubeFile& cube) -> platform::Result<bool> {
        bool all = true;
        for (auto& record : records) {
            const auto found = TRY(cube.get(kind, record));
            all &= found;
        }
        return all;
    });
}

// An ordinary get with capacity 0. This overwrites the capacity in the caller's own records, so it
// must be set again before the data are fetched.
int getLengths(StorageDatabase* database, RecordKind kind, std::span<StorageRecord> records) {
    for (auto& record : records) record.capacity = 0;
    return getRecords(database, kind, records);
}

// Works on a path and needs no cube open or selected, which is why it goes through guarded and not
// onCube.
int onFile(StorageDatabase* database, const char* path, platform::Result<void> (*operation)(const std::string&)) {
    return database->guarded([&]() -> int {
        const auto done = operation(textOf(path));
        return done ? Success : database->failed(done.error());
    });
}

}  // namespace

// ---- Logins and cubes

StorageInstance* qmdbctInitial(const char*) {
    // Null when memory runs out, since no exception may reach the caller.
    return new (std::nothrow) StorageInstance;
}

int qmdbctFinal(StorageInstance* instance) {
    delete instance;
    return Success;
}

// Opens no file. The texts are kept for qmdbctShareOpenDBMS to compare, and source also for
// messages.
StorageDatabase* qmdbctOpenDBMS(StorageInstance*, const char* user, const char* password, const char* source) {
    auto* database = new (std::nothrow) StorageDatabase;
    if (database) {
        database->user = textOf(user);
        database->password = textOf(password);
        database->source = textOf(source);
    }
    return database;
}

int qmdbctNeedLoginUser(StorageInstance*) {
    return 0;
}

// Answers 1 when all three texts equal those of the login, else 0; this is no StorageResult. Null
// and an empty text count as equal.
int qmdbctShareOpenDBMS(StorageInstance*, StorageDatabase* database, const char* user, const char* password,
                        const char* source) {
    return database->user == textOf(user) && database->password == textOf(password) &&
           database->source == textOf(source);
}

// Cubes still open go with their destructors, which can't report a failure. To learn of one, close
// each with qmdbctCloseCDB before.
int qmdbctCloseDBMS(StorageInstance*, StorageDatabase* database) {
    delete database;
    return Success;
}

int qmdbctCreateCDB(StorageInstance*, StorageDatabase* database, const char* path, int) {
    return database->guarded([&]() -> int {
        auto created = CubeFile::create(textOf(path));
        if (created) {
            database->created = std::move(*created);
            return Success;
        }
        // Kept before the result is chosen, so qmdbctExplain has the words for CubeExists as well
        // as for Failed.
        database->failed(created.error());
        return created.error().number == AlreadyExists ? CubeExists : Failed;
    });
}

int qmdbctDestroyCDB(StorageInstance*, StorageDatabase* database, const char* path) {
    return onFile(database, path, CubeFile::destroy);
}

int qmdbctPackMDC(StorageInstance*, StorageDatabase* database, const char* path) {
    return onFile(database, path, packCube);
}

int qmdbctUnpackMDC(StorageInstance*, StorageDatabase* database, const char* path) {
    return onFile(database, path, unpackCube);
}

// Mode 0 opens for reading only, any other for changes. The cube becomes the selected one. A
// failure leaves the selection and the open cubes as they were.
int qmdbctOpenCDB(StorageInstance*, StorageDatabase* database, const char* path, int mode, std::uint16_t cube, int, int,
                  int, int, int) {
    return database->guarded([&]() -> int {
        // A number belongs to one cube at a time; it is free again after qmdbctCloseCDB.
        if (database->cubes.contains(cube)) return database->failed(storageFailure(InUse, textOf(path)));
        // A cube just created is still open in `created`, so it is taken from there and not opened
        // a second time. The path must be the same text as at creation: "a.mdc" and "./a.mdc"
        // don't match.
        const bool isNew = mode != 0 && database->created && database->created->path() == textOf(path);
        auto opened = isNew ? platform::Result<std::unique_ptr<CubeFile>>(std::move(database->created))
                            : CubeFile::open(textOf(path), mode == 0 ? CubeMode::Query : CubeMode::Update);
        if (!opened) return database->failed(opened.error());
        // Taken before the pointer is moved into the map. The CubeFile itself doesn't move, so the
        // address stays right.
        database->selected = opened->get();
        database->cubes.emplace(cube, std::move(*opened));
        return Success;
    });
}

int qmdbctCloseCDB(StorageInstance*, StorageDatabase* database, std::uint16_t cube) {
    const auto found = database->cubes.find(cube);
    if (found == database->cubes.end()) return database->failed(storageFailure(NoCube, database->source));
    // Returns before anything is erased: a cube that fails to close keeps its number, its loader
    // and its selection, and closing can be tried again.
    if (const auto closed = found->second->close(); !closed) return database->failed(closed.error());
    // The selection and the loader are found by the cube's address, so both go before the erase
    // that destroys the cube.
    if (database->selected == found->second.get()) database->selected = nullptr;
    database->loaders.erase(found->second.get());
    database->cubes.erase(found);
    return Success;
}

// An unknown number leaves the former selection in force.
int qmdbctSelectCDB(StorageInstance*, StorageDatabase* database, std::uint16_t cube) {
    const auto found = database->cubes.find(cube);
    if (found == database->cubes.end()) return database->failed(storageFailure(NoCube, database->source));
    database->selected = found->second.get();
    return Success;
}

// ---- Errors and transactions

int qmdbctIsErrorPending(StorageInstance*, StorageDatabase* database) {
    const std::scoped_lock guard(database->errorLock);
    return database->error.number != 0;
}

// Success elsewhere doesn't reset the error, so it stays pending until this call. To judge a
// single operation by qmdbctIsErrorPending, clear first.
int qmdbctClearError(StorageInstance*, StorageDatabase* database) {
    const std::scoped_lock guard(database->errorLock);
    database->error = {};
    return Success;
}

int qmdbctExplain(StorageInstance*, StorageDatabase* database, int* number, char* text, std::size_t size) {
    const std::scoped_lock guard(database->errorLock);
    if (number) *number = database->error.number;
    // copy returns the number of characters it has written, at most size - 1, and the closing 0
    // goes right after them. With size 8, a text of 20 characters is cut to 7.
    if (text && size > 0) text[database->error.text.copy(text, size - 1)] = 0;
    return Success;
}

int qmdbctStartTransaction(StorageInstance*, StorageDatabase* database) {
    return database->onCube(&CubeFile::startTransaction);
}

// Leaves the loaders alone: what qmdbctLoadPIFBitmap has gathered reaches the cube in its End
// phase, not by a commit.
int qmdbctCommit(StorageInstance*, StorageDatabase* database) {
    return database->onCube(&CubeFile::commit);
}

int qmdbctRollback(StorageInstance*, StorageDatabase* database) {
    // What a bulk load has gathered is dropped too, even if the rollback then fails. With no cube
    // selected the key is null, which no loader has, and onCube reports NoCube.
    database->loaders.erase(database->selected);
    return database->onCube(&CubeFile::rollback);
}

// ---- Records

#define RECORD_OPERATIONS(kind)                                                                                        \
    int qmdbctInsert##kind(StorageInstance*, StorageDatabase* database, StorageRecord* records, std::uint32_t count) { \
        return changeRecords(database, RecordKind::kind, &CubeFile::insert, AlreadyPresent, {records, count});         \
    }                                                                                                                  \
    int qmdbctGet##kind(StorageInstance*, StorageDatabase* database, StorageRecord* records, std::uint32_t count) {    \
        return getRecords(database, RecordKind::kind, {records, count});                                               \
    }                                                                                                                  \
    int qmdbctUpdate##kind(StorageInstance*, StorageDatabase* database, StorageRecord* records, std::uint32_t count) { \
        return changeRecords(database, RecordKind::kind, &CubeFile::update, NotFound, {records, count});               \
    }                                                                                                                  \
    int qmdbctDelete##kind(StorageInstance*, StorageDatabase* database, StorageRecord* records, std::uint32_t count) { \
        return changeRecords(database, RecordKind::kind, &CubeFile::remove, NotFound, {records, count});               \
    }
#define LENGTH_OPERATION(kind)                                                                       \
    int qmdbctGet##kind##Length(StorageInstance*, StorageDatabase* database, StorageRecord* records, \
                                std::uint32_t count) {                                               \
        return getLengths(database, RecordKind::kind, {records, count});                             \
    }
// The name is given apart from the kind because it doesn't follow from it: DropAllCells goes with
// Cell, DropFilterTable with Filter. The result is Success or Failed, never NotFound.
#define DROP_OPERATION(name, kind)                                                                     \
    int qmdbct##name(StorageInstance*, StorageDatabase* database) {                                    \
        return database->onCube(                                                                       \
            [](CubeFile& cube) { return cube.removeAll(RecordKind::kind).map([] { return true; }); }); \
    }

// Each of these lines defines four exported functions: Text gives qmdbctInsertText, qmdbctGetText,
// qmdbctUpdateText and qmdbctDeleteText. A search for a full name won't lead here. The argument
// must also be a RecordKind, since it is used as one.
RECORD_OPERATIONS(Application)
RECORD_OPERATIONS(Dimension)
RECORD_OPERATIONS(Measure)
RECORD_OPERATIONS(Partition)
RECORD_OPERATIONS(Category)
RECORD_OPERATIONS(Drill)
RECORD_OPERATIONS(CategoryIndex)
RECORD_OPERATIONS(Text)
LENGTH_OPERATION(Text)
RECORD_OPERATIONS(Class)
RECORD_OPERATIONS(Level)
RECORD_OPERATIONS(Access)
RECORD_OPERATIONS(Allocation)
RECORD_OPERATIONS(Currency)
RECORD_OPERATIONS(ExchangeRate)
RECORD_OPERATIONS(Application60)
RECORD_OPERATIONS(Cell)
LENGTH_OPERATION(Cell)
DROP_OPERATION(DropAllCells, Cell)
RECORD_OPERATIONS(Filter)
DROP_OPERATION(DropFilterTable, Filter)
RECORD_OPERATIONS(List)
DROP_OPERATION(DropListTable, List)
RECORD_OPERATIONS(Extension)
LENGTH_OPERATION(Extension)

// ---- Bitmaps: both families reach the same table

#define BITMAP_OPERATIONS(kind)                                                                                        \
    int qmdbctInsert##kind(StorageInstance*, StorageDatabase* database, StorageRecord* records, std::uint32_t count) { \
        return database->onCube([&](CubeFile& cube) { return cube.insertBitmaps({records, count}); }, AlreadyPresent); \
    }                                                                                                                  \
    int qmdbctGet##kind(StorageInstance*, StorageDatabase* database, StorageRecord* records, std::uint32_t count) {    \
        return database->onCube([&](CubeFile& cube) { return cube.getBitmaps({records, count}); });                    \
    }                                                                                                                  \
    int qmdbctUpdate##kind(StorageInstance*, StorageDatabase* database, StorageRecord* records, std::uint32_t count) { \
        return database->onCube([&](CubeFile& cube) {                                                                  \
            return cube.putBitmaps({records, count}).map([] { return true; });                                         \
        });                                                                                                            \
    }                                                                                                                  \
    int qmdbctDelete##kind(StorageInstance*, StorageDatabase* database, StorageRecord* records, std::uint32_t count) { \
        return database->onCube([&](CubeFile& cube) { return cube.removeBitmaps({records, count}); });                 \
    }

BITMAP_OPERATIONS(Bitmap)
BITMAP_OPERATIONS(PIFBitmap)

int qmdbctLoadPIFBitmap(StorageInstance*, StorageDatabase* database, StorageRecord* records, std::uint32_t count,
                        const char* temporaryFolder, int phase) {
    return database->onCube([&](CubeFile& cube) -> platform::Result<bool> {
        // A reference to the map's entry, which is null at first, so the loader made below stays
        // there for the next call.
        auto& loader = database->loaders[&cube];
        // Begin drops what an earlier load has left and starts afresh; in other phases a loader is
        // made only if there is none. The folder counts only then. A loader stays after End, so a
        // new load has to start with Begin.
        if (phase == static_cast<int>(LoadPhase::Begin) || !loader)
            loader = std::make_unique<BitmapLoader>(textOf(temporaryFolder));
        // Records are added in every phase, so those that come with Begin or End count too.
        // Writing starts only if the last of them were taken.
        auto done = loader->add({records, count});
        if (done && phase == static_cast<int>(LoadPhase::End)) done = loader->writeTo(cube);
        return done.map([] { return true; });
    });
}

}  // namespace cubestore
