// What the local driver keeps between calls.
//
// A DriverContext owns all: storage libraries, the sessions opened through them, and the open cubes. The API holds one
// as an opaque pointer and passes it back with every call; calls come one at a time.
// A CubeConnection owns one open cube: its main record, its small tables, and the classes through which its other
// records are read and written. Further features hang their state on it with state<T>().
// No cube or session is "current": every storage call goes through a StorageFile, which selects its cube first.
#pragma once

#include <cstdint>
#include <fstream>
#include <initializer_list>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <type_traits>
#include <utility>
#include <vector>

#include "dataserver/api/records.h"
#include "dataserver/cubestore/storageops.h"
#include "dataserver/local/errors.h"
#include "dataserver/local/records/bitmaps.h"
#include "dataserver/local/records/categories.h"
#include "dataserver/local/records/currencies.h"
#include "dataserver/local/records/exchangerates.h"
#include "dataserver/local/records/flags.h"
#include "dataserver/local/records/links.h"
#include "dataserver/local/records/recordcache.h"
#include "dataserver/local/records/rights.h"
#include "dataserver/local/records/storedrecords.h"
#include "dataserver/local/records/table.h"
#include "dataserver/local/records/texts.h"
#include "platform/loader/loader.h"

namespace local {

// A started storage library; the last session that uses it ends it.
struct StorageLibrary {
    std::string type;           // data-source type; empty: the linked library
    platform::Library library;  // empty: the linked library
    cubestore::StorageOps operations{};
    cubestore::StorageInstance* instance = nullptr;

    StorageLibrary() = default;
    StorageLibrary(const StorageLibrary&) = delete;
    StorageLibrary& operator=(const StorageLibrary&) = delete;
    ~StorageLibrary();
};

// An open login. The last cube that uses it closes it.
struct StorageSession {
    std::uint16_t id = 0;
    std::uintptr_t client = 0;
    std::uint16_t sourceType = 0;
    std::string typeName, user, password, path;
    std::shared_ptr<StorageLibrary> library;
    cubestore::StorageDatabase* database = nullptr;
    std::uint16_t selectedCube = 0;
    std::mutex reading;  // while several threads do

    StorageSession() = default;
    StorageSession(const StorageSession&) = delete;
    StorageSession& operator=(const StorageSession&) = delete;
    ~StorageSession();

    // What a storage operation's result means: 2 and 3 are the errors NotFound and AlreadyPresent, others DriverFailed
    // with the library's own number and text.
    Result<> outcome(int result, Location location) const;
};

// One cube file, opened in a session under an id.
class StorageFile {
  public:
    StorageFile() = default;
    StorageFile(std::shared_ptr<StorageSession> session, std::uint16_t id) : session_(std::move(session)), id_(id) {}

    explicit operator bool() const { return session_ != nullptr; }
    const std::shared_ptr<StorageSession>& session() const { return session_; }
    std::uint16_t id() const { return id_; }

    using Operation = cubestore::RecordOperation* cubestore::StorageOps::*;
    // Fails as StorageSession::outcome tells, or with NotSupported when the library lacks the operation.
    Result<> call(Operation operation, Location location, cubestore::StorageRecord* records, std::uint32_t count) const;
    Result<> call(cubestore::DatabaseOperation* cubestore::StorageOps::*operation, Location location) const;

    // One record without data beside it.
    template <class Record>
    Result<> call(Operation operation, Location location, Record& record) const {
        cubestore::StorageRecord one{const_cast<std::remove_const_t<Record>*>(&record), sizeof(Record)};
        return call(operation, location, &one, 1);
    }

    // Runs of bitmap blocks (storageops.h), which several threads may read at once. Storage that doesn't allow it gets
    // one call after the other.
    Result<> getRuns(std::span<cubestore::StorageRecord> runs) const;

    Result<> select(Location location) const;

  private:
    std::shared_ptr<StorageSession> session_;
    std::uint16_t id_ = 0;
};

struct DriverContext;
class VirtualCube;

using cubestore::CubeMode;

class CubeConnection {
  public:
    CubeConnection(DriverContext& context, std::uint16_t number, CubeMode mode);
    CubeConnection(const CubeConnection&) = delete;
    CubeConnection& operator=(const CubeConnection&) = delete;
    ~CubeConnection();

    DriverContext& context;
    const std::uint16_t number;  // the API's connection number
    CubeMode mode;

    // Storage. Bitmaps of a cube of several files lie in the files after the first, dealt out by partition.
    StorageFile file;
    std::vector<StorageFile> partitionFiles;
    const StorageFile& fileOf(std::uint16_t partition) const {
        return partitionFiles.empty() ? file : partitionFiles[partition % partitionFiles.size()];
    }

    // Set for a cube that is made of others (virtual/virtualcube.h).
    std::unique_ptr<VirtualCube> virtualCube;

    MainRecord main;
    PartitionFilesRecord files;
    std::uint32_t options = 0;  // Option
    std::uint32_t pending = 0;  // Pending

    bool isDynamic() const { return (main.format & Format::Dynamic) != 0; }
    bool isUpdatable() const { return mode == CubeMode::Update || isDynamic(); }
    // Changes reach storage, at the latest at the commit. Else they last as long as the connection.
    bool isStored() const { return mode == CubeMode::Update && !isDynamic(); }

    Table<DimensionEntry> dimensions;
    Table<LevelEntry> levels;
    Table<MeasureEntry> measures;
    Table<PartitionEntry> partitions;
    Table<ClassEntry> classes;

    Categories categories{*this};
    Links links{*this};
    Texts texts{*this};
    Currencies currencies{*this};
    ExchangeRates exchangeRates{*this};
    Rights rights{*this};
    Bitmaps bitmaps{*this};

    // Reads the small tables anew, as the main record and storage have them.
    Result<> loadTables();
    // Writes all changed records, then the tables whose pending bit is set. The main record is left to the commit.
    Result<> writeRecords();
    // Forgets all changes and all that was read; storage has been rolled back.
    void discardRecords();

    std::string user, userClass;
    std::uint32_t categoryClasses = 7;  // which classes of categories lists of parents and children show

    // The last callback that was registered is asked by long operations: 0 stops them. Null silences those before.
    std::vector<QmdsCallback> callbacks;
    bool goesOn(std::uint32_t count) const {
        return callbacks.empty() || callbacks.back() == nullptr || callbacks.back()(count, nullptr) != 0;
    }

    // The state of a feature: one object of each type, made on first use with the cube if its constructor takes it,
    // and freed with the cube.
    template <class T>
    T& state() {
        if (T* found = findState<T>()) return *found;
        std::shared_ptr<T> made;
        if constexpr (std::is_constructible_v<T, CubeConnection&>)
            made = std::make_shared<T>(*this);
        else
            made = std::make_shared<T>();
        states_.emplace_back(&stateKey<T>, made);
        return *made;
    }
    template <class T>
    T* findState() {
        for (auto& [key, state] : states_)
            if (key == &stateKey<T>) return static_cast<T*>(state.get());
        return nullptr;
    }
    template <class T>
    void dropState() {
        std::erase_if(states_, [](const auto& entry) { return entry.first == &stateKey<T>; });
    }

  private:
    template <class T>
    static constexpr char stateKey = 0;
    std::vector<std::pair<const void*, std::shared_ptr<void>>> states_;  // last: it may use all of the above
};

// The place of the time dimension in the cube's table, if it has one.
std::optional<std::size_t> timeDimension(const CubeConnection& cube);

// While it lives, records that are stored are kept in memory whatever happens (option WriteInProgress).
class WriteInProgress {
  public:
    explicit WriteInProgress(CubeConnection& cube) : cube_(cube), before_(cube.options & Option::WriteInProgress) {
        cube.options |= Option::WriteInProgress;
    }
    WriteInProgress(const WriteInProgress&) = delete;
    WriteInProgress& operator=(const WriteInProgress&) = delete;
    ~WriteInProgress() { cube_.options = (cube_.options & ~Option::WriteInProgress) | before_; }

  private:
    CubeConnection& cube_;
    std::uint32_t before_;
};

struct DriverContext {
    DriverFailure error;        // of the last operation that failed
    std::uint32_t options = 0;  // SetOptions; 0x8: open cubes that are marked as being updated

    std::string workFolder;  // for temporary files of builds; empty: the system's

    std::vector<std::weak_ptr<StorageLibrary>> libraries;
    std::vector<std::weak_ptr<StorageSession>> sessions;
    std::uint16_t lastSession = 0;

    RecordCache cache;
    std::ofstream definition;                            // the virtual cube's definition that is being written
    std::vector<std::unique_ptr<CubeConnection>> cubes;  // after the cache: they leave it when they close
    std::uint16_t lastCube = 0;

    CubeConnection* find(std::uint16_t connection) const;
    // The next number that is neither 0 nor in use.
    std::uint16_t nextCube();
    std::uint16_t nextSession();
    void clearError() { error = {}; }
};

template <class Record>
bool RecordCache::read(CacheKind kind, const CubeConnection& cube, std::uint32_t id, Record& record) {
    Entry* entry = lookUp({keyEnd(kind, cube.number), id});
    if (!entry) return false;
    entry->used = true;
    std::memcpy(&record, entry->record(), sizeof record);
    return true;
}

}  // namespace local
