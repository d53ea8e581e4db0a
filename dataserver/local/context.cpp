/*
 * Ties open cubes to the storage library below them. A storage call goes through StorageFile,
 * which selects its cube in the shared session, runs the library's function and has the session
 * turn the result into an error. CubeConnection loads its small tables by what the main record
 * says, and writes back those marked as pending. Files share their session and sessions their
 * library, so each is closed when its last user goes.
 */
#include "dataserver/local/context.h"

#include <algorithm>

#include "dataserver/local/virtual/virtualcube.h"

namespace local {

// Runs before the members are destroyed, so a library loaded from a file is still there for its
// own Final. Without an instance there is nothing to end.
StorageLibrary::~StorageLibrary() {
    if (instance) operations.Final(instance);
}

// The shared library is released only after this body, so its instance is still alive even if this
// was its last session.
StorageSession::~StorageSession() {
    if (database) library->operations.CloseDBMS(library->instance, database);
}

Result<> StorageSession::outcome(int result, Location location) const {
    switch (result) {
        case cubestore::Success:
            return {};
        case cubestore::NotFound:
            return fail(Error::NotFound, location);
        case cubestore::AlreadyPresent:
            return fail(Error::AlreadyPresent, location);
    }
    // What the library has to say about a failure is asked at once: the next call forgets it.
    int number = 0;
    char text[512] = "";
    library->operations.Explain(library->instance, database, &number, text, sizeof text);
    return fail(Error::DriverFailed, location, static_cast<std::uint32_t>(number), text);
}

// The session remembers the selected cube, which saves the call when the same file is used again.
// It is noted only after success, so a failed selection is tried again next time.
Result<> StorageFile::select(Location location) const {
    if (!session_) return fail(Error::NotFound, location);
    if (session_->selectedCube == id_) return {};
    const StorageLibrary& library = *session_->library;
    TRY(session_->outcome(library.operations.SelectCDB(library.instance, session_->database, id_), location));
    session_->selectedCube = id_;
    return {};
}

Result<> StorageFile::call(Operation operation, Location location, cubestore::StorageRecord* records,
                           std::uint32_t count) const {
    // Comes first also because it fails without a session, which the next line relies on.
    TRY(select(location));
    const StorageLibrary& library = *session_->library;
    const auto function = library.operations.*operation;
    if (!function) return fail(Error::NotSupported, location);
    return session_->outcome(function(library.instance, session_->database, records, count), location);
}

Result<> StorageFile::call(cubestore::DatabaseOperation* cubestore::StorageOps::*operation, Location location) const {
    TRY(select(location));
    const StorageLibrary& library = *session_->library;
    const auto function = library.operations.*operation;
    if (!function) return fail(Error::NotSupported, location);
    return session_->outcome(function(library.instance, session_->database), location);
}

// Needs a file with a session, since the lock is taken before anything is checked. Only the linked
// library, whose type is empty, reads outside the lock. Selecting the cube and working out the
// result use what the session shares, so they stay under it.
Result<> StorageFile::getRuns(std::span<cubestore::StorageRecord> runs) const {
    std::unique_lock guard(session_->reading);
    const auto count = static_cast<std::uint32_t>(runs.size());
    const StorageLibrary& library = *session_->library;
    const bool isLinked = library.type.empty();
    if (!isLinked) return call(&cubestore::StorageOps::GetBitmap, Location::Bitmap, runs.data(), count);
    TRY(select(Location::Bitmap));
    guard.unlock();
    const int result = library.operations.GetBitmap(library.instance, session_->database, runs.data(), count);
    guard.lock();
    return session_->outcome(result, Location::Bitmap);
}

CubeConnection::CubeConnection(DriverContext& context, std::uint16_t number, CubeMode mode)
    : context(context), number(number), mode(mode) {}

CubeConnection::~CubeConnection() {
    // Feature states go first, while the cube's members and its cached records still exist. The
    // cache outlives the cube and files records by its number, which a later cube may get again.
    states_.clear();
    context.cache.discard(*this);
}

// The main record must have been read before, since it says where the tables begin and how long
// they are.
Result<> CubeConnection::loadTables() {
    TRY(dimensions.load(*this, main.firstDimension, main.dimensions));
    TRY(levels.load(*this, main.firstLevel, main.levels));
    TRY(currencies.load());
    TRY(classes.load(*this, main.lastClass, main.classes));
    TRY(partitions.load(*this, 0, main.partitions));
    // Later code can count on these limits: a partition with 10 rows of which 11 are done makes
    // the cube fail to load.
    for (const PartitionEntry& partition : partitions)
        if (partition.rows > cubestore::MostRows || partition.rowsDone > partition.rows)
            return fail(Error::HeaderDamaged, Location::Partition, partition.number);
    return measures.load(*this, main.firstMeasure, main.measures);
}

Result<> CubeConnection::writeRecords() {
    if (!isStored()) return {};
    TRY(context.cache.flush(*this));
    // `tell` notes the first entry and the length in the main record.
    const auto write = [this](std::uint32_t bit, auto& table, auto tell) -> Result<> {
        // A table's bit is cleared only after it was written and noted, so one that failed stays
        // pending.
        if (!(pending & bit)) return {};
        auto first = TRY(table.write(*this));
        tell(first, static_cast<std::uint16_t>(table.size()));
        pending &= ~bit;
        return {};
    };
    // The main record keeps no first entry for partitions, as they are loaded from 0 on.
    TRY(write(Pending::Partitions, partitions, [this](auto, auto size) { main.partitions = size; }));
    TRY(write(Pending::Dimensions, dimensions, [this](auto first, auto size) {
        main.firstDimension = first;
        main.dimensions = size;
    }));
    TRY(write(Pending::Measures, measures, [this](auto first, auto size) {
        main.firstMeasure = first;
        main.measures = size;
    }));
    TRY(write(Pending::Levels, levels, [this](auto first, auto size) {
        main.firstLevel = first;
        main.levels = size;
    }));
    TRY(currencies.write());
    // Classes are found from their last entry, unlike the other tables, and loadTables starts
    // there too.
    return write(Pending::Classes, classes, [this](auto last, auto size) {
        main.lastClass = last;
        main.classes = size;
    });
}

void CubeConnection::discardRecords() {
    context.cache.discard(*this);
}

CubeConnection* DriverContext::find(std::uint16_t connection) const {
    for (const auto& cube : cubes)
        if (cube->number == connection) return cube.get();
    return nullptr;
}

std::uint16_t DriverContext::nextCube() {
    // After 65535 the counter wraps to 0, which is passed over, and goes on with the lowest free
    // number.
    do ++lastCube;
    while (lastCube == 0 || find(lastCube));
    return lastCube;
}

std::uint16_t DriverContext::nextSession() {
    const auto inUse = [&](std::uint16_t id) {
        // Closed sessions leave expired pointers in the list. They don't count, so their ids can
        // be given out again.
        return std::any_of(sessions.begin(), sessions.end(), [id](const auto& held) {
            const auto session = held.lock();
            return session && session->id == id;
        });
    };
    do ++lastSession;
    while (lastSession == 0 || inUse(lastSession));
    return lastSession;
}

std::optional<std::size_t> timeDimension(const CubeConnection& cube) {
    // Both flags are masked but only the time flag may be set, so a measure dimension isn't taken
    // even if it has the time flag too. The first match wins.
    for (std::size_t i = 0; i < cube.dimensions.size(); ++i)
        if ((cube.dimensions[i].flags & (qmds::FlagTimeDimension | qmds::FlagMeasure)) == qmds::FlagTimeDimension)
            return i;
    return std::nullopt;
}

}  // namespace local
