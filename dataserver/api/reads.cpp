// Reads of single objects: records and texts come from the object cache when they can. The cache serves the caller's
// own calls, and only connections that nobody writes through.
#include <cstring>

#include "dataserver/api/cached.h"
#include "dataserver/api/call.h"
#include "dataserver/api/qmds.h"
#include "dataserver/util/value.h"

namespace {

using namespace qmds;
using namespace qmds::api;

// Reads the record of `id` from the cache, or by `read`, whose answer the cache then keeps.
template <class Record, class Read>
QmdsStatus readRecord(Connection& connection, QmdsId id, Record* record, Read&& read) {
    // Checked before `read` runs, since the callers' functions write through the pointer without a
    // check of their own.
    if (record == nullptr) return connection.fail(Error::InvalidArgument);
    if (!cacheServes(connection)) return read();
    auto& cache = *connection.process.cache;
    ObjectCache::Slot slot = 0;
    if (auto* entry = cache.find(cacheType<Record>, connection.serial, cacheBytes(id), &slot)) {
        std::memcpy(record, entry->record(), sizeof *record);
        return StatusOk;
    }
    const QmdsStatus status = read();
    // Keeps a record only under the id that was asked for. The key is the first `sizeof id` bytes
    // of the record, so a record type used here must begin with its id. The slot comes from the
    // search that just failed. If the record may not be kept, the caller still gets it.
    if (status == StatusOk && record->id == id && mayBeKept(connection, *record))
        cache.insert(cacheType<Record>, connection.serial, cacheBytes(*record), sizeof id, &slot);
    return status;
}

// Keeps a record that was found by name.
template <class Record>
QmdsStatus keepFound(Connection& connection, QmdsStatus status, const Record& record) {
    // A search by name does not look in the cache, but what it finds spares a later read by id.
    if (status == StatusOk && cacheServes(connection)) keepRecords(connection, std::span(&record, 1));
    return status;
}

// The names of the dimensions, for drivers that can't find one. Where they can change they are read each time.
struct DimensionNames : ConnectionState {
    static constexpr Feature feature = Feature::DimensionNames;
    std::vector<std::pair<std::string, QmdsId>> names;
};

// Fills the list completely or leaves it empty, because findAmongNames takes any entry as a sign
// that the list was read. Dimensions without a code are left out.
QmdsStatus readNames(Connection& connection, DimensionNames& names) {
    std::uint16_t count = 0;
    if (const auto status = connection.forward(&QmdsDriverOps::GetDimensionList, nullptr, std::uint16_t{0}, &count))
        return status;
    std::vector<QmdsId> ids(count);
    if (const auto status = connection.forward(&QmdsDriverOps::GetDimensionList, ids.data(), count, &count))
        return status;
    // The count may differ between the two calls. If 5 ids were asked for and the second call
    // reports 3, 3 are used; if it reports 7, the list stays at the 5 that had room.
    ids.resize(std::min<std::size_t>(ids.size(), count));
    for (const auto id : ids) {
        std::uint16_t length = 0;
        const auto kind = static_cast<std::uint16_t>(TextKind::Code);
        auto status = connection.ask(&QmdsDriverOps::GetTextLength, id, kind, &length);
        std::string name(length, '\0');
        // Asks for one byte more than the length, for the ending zero. It falls on the string's
        // own terminator, where writing a zero is allowed.
        if (status == StatusOk)
            status =
                connection.ask(&QmdsDriverOps::GetText, id, kind, name.data(), static_cast<std::uint16_t>(length + 1));
        if (status == StatusOk) names.names.emplace_back(std::move(name), id);
        if (status == StatusOk || status == StatusNotFound) continue;
        // A half-read list would pass for the full one at the next search, so it is dropped.
        names.names.clear();
        return StatusFailed;
    }
    // A dimension without a code may have left its error on the connection, and that must not
    // outlast a successful read.
    connection.error = Error::None;
    return StatusOk;
}

// Compares names exactly, and the first match in the order of the dimension list wins. The names
// stay with the connection between calls, except on an exclusive one, where they are dropped and
// read anew each time.
QmdsStatus findAmongNames(Connection& connection, const char* name, QmdsDimension* record) {
    auto& names = connection.state<DimensionNames>();
    if (connection.exclusive) names.names.clear();
    if (names.names.empty())
        if (const auto status = readNames(connection, names)) return status;
    for (const auto& [each, id] : names.names)
        if (each == name) return connection.ask(&QmdsDriverOps::GetDimension, id, record);
    return connection.fail(Error::NameNotFound);
}

// Has three answers: no value when the cache can't tell, an empty view when the object is known to
// have no text, and otherwise the text.
std::optional<std::string_view> cachedText(Connection& connection, QmdsId object, std::uint16_t kind) {
    if (!cacheServes(connection)) return {};
    return TextCache(*connection.process.cache).find(connection.serial, object, static_cast<TextKind>(kind)).text;
}

// Makes an answer from the cache look like the driver's: the status is StatusNotFound and the
// error is set along with it.
QmdsStatus noSuchText(Connection& connection) {
    connection.error = Error::NotFound;
    return StatusNotFound;
}

// The extension is asked first, then the cache, then the driver. An answer from the extension is
// returned at once and does not enter the cache.
QmdsStatus getText(Connection& connection, QmdsId object, std::uint16_t kind, char* buffer, std::uint16_t size) {
    if (connection.extension)
        if (const auto answer = connection.extension->getText(object, kind, buffer, size)) return *answer;
    if (const auto text = cachedText(connection, object, kind)) {
        if (text->empty()) return noSuchText(connection);
        // copy writes no zero, so one is added where there is room. A text of 5 bytes ends with a
        // zero in a buffer of 6, but fills a buffer of 5 without one, which tells the caller that
        // it may be cut.
        const std::size_t length = text->copy(buffer, size);
        if (length < size) buffer[length] = 0;
        return StatusOk;
    }
    const QmdsStatus status = connection.ask(&QmdsDriverOps::GetText, object, kind, buffer, size);
    if (!cacheServes(connection)) return status;
    // An empty entry records that there is no text, so the next call can answer without the
    // driver.
    if (status == StatusNotFound) keepText(connection, object, kind, {});
    // Without an ending zero the text may have been cut.
    const std::size_t length = status == StatusOk ? strnlen(buffer, size) : size;
    // A length equal to `size` stands for a failed read or a text that may be cut, and neither may
    // be kept. Length 0 is left out too, because an empty entry would be read back as no text.
    if (length > 0 && length < size) keepText(connection, object, kind, {buffer, length});
    return status;
}

QmdsStatus getTextLength(Connection& connection, QmdsId object, std::uint16_t kind, std::uint16_t* length) {
    if (connection.extension)
        if (const auto answer = connection.extension->getTextLength(object, kind, *length)) return *answer;
    if (const auto text = cachedText(connection, object, kind)) {
        *length = static_cast<std::uint16_t>(text->size());
        // For an object known to have no text the length is set to 0, and the status still says
        // not found.
        return text->empty() ? noSuchText(connection) : QmdsStatus{StatusOk};
    }
    const QmdsStatus status = connection.ask(&QmdsDriverOps::GetTextLength, object, kind, length);
    // Only the absence can be kept here, as a length without its text is no cache entry.
    if (status == StatusNotFound && cacheServes(connection)) keepText(connection, object, kind, {});
    return status;
}

}  // namespace

extern "C" {

QmdsStatus qmdsGetCategory(QmdsConnection number, QmdsId id, QmdsCategory* record) {
    return call(
        Operation::GetCategory, number,
        [&](Connection& connection) {
            // A cached record is returned before the extension is asked, unlike with texts. The
            // extension's answer passes through readRecord like the driver's, so it can be kept as
            // well.
            return readRecord(connection, id, record, [&] {
                if (connection.extension)
                    if (const auto answer = connection.extension->getCategory(id, *record)) return *answer;
                return connection.ask(&QmdsDriverOps::GetCategory, id, record);
            });
        },
        id);
}

QmdsStatus qmdsGetDimension(QmdsConnection number, QmdsId id, QmdsDimension* record) {
    return call(
        Operation::GetDimension, number,
        [&](Connection& connection) {
            // Takes the same path as categories, but without an extension: on a miss the driver is
            // asked directly.
            return readRecord(connection, id, record,
                              [&] { return connection.ask(&QmdsDriverOps::GetDimension, id, record); });
        },
        id);
}

QmdsStatus qmdsGetMeasure(QmdsConnection number, QmdsId id, QmdsMeasure* record) {
    return call(
        Operation::GetMeasure, number,
        [&](Connection& connection) {
            return readRecord(connection, id, record,
                              [&] { return connection.ask(&QmdsDriverOps::GetMeasure, id, record); });
        },
        id);
}

QmdsStatus qmdsGetLevel(QmdsConnection number, QmdsId id, QmdsLevel* record) {
    return call(
        Operation::GetLevel, number,
        [&](Connection& connection) {
            return readRecord(connection, id, record,
                              [&] { return connection.ask(&QmdsDriverOps::GetLevel, id, record); });
        },
        id);
}

QmdsStatus qmdsFindCategory(QmdsConnection number, QmdsId dimension, const char* code, QmdsCategory* record) {
    return call(
        Operation::FindCategory, number,
        [&](Connection& connection) -> QmdsStatus {
            // The pointers are checked first because `*record` is handed on as a reference below.
            if (code == nullptr || record == nullptr) return connection.fail(Error::InvalidArgument);
            // What the extension finds is returned as it is and is not put in the cache; only the
            // driver's answer goes through keepFound.
            if (connection.extension)
                if (const auto answer = connection.extension->findCategory(dimension, code, *record)) return *answer;
            const QmdsStatus status = connection.ask(&QmdsDriverOps::FindCategory, dimension, code, record);
            return keepFound(connection, status, *record);
        },
        dimension, code);
}

QmdsStatus qmdsFindMeasure(QmdsConnection number, const char* code, QmdsMeasure* record) {
    return call(
        Operation::FindMeasure, number,
        [&](Connection& connection) {
            if (code == nullptr || record == nullptr) return connection.fail(Error::InvalidArgument);
            // The record is passed by reference and read after the driver has filled it, so the
            // order in which the arguments are evaluated does not matter.
            return keepFound(connection, connection.ask(&QmdsDriverOps::FindMeasure, code, record), *record);
        },
        code);
}

QmdsStatus qmdsFindDimension(QmdsConnection number, const char* name, QmdsDimension* record) {
    return call(
        Operation::FindDimension, number,
        [&](Connection& connection) {
            if (name == nullptr || record == nullptr) return connection.fail(Error::InvalidArgument);
            // No value here means that the driver has no such function; then the names are
            // searched. When the driver does answer, even with a failure, its status stands.
            const auto offered = connection.offer(&QmdsDriverOps::FindDimension, name, record);
            return keepFound(connection, offered ? *offered : findAmongNames(connection, name, record), *record);
        },
        name);
}

QmdsStatus qmdsGetText(QmdsConnection number, QmdsId object, std::uint16_t kind, char* buffer, std::uint16_t size) {
    return call(
        Operation::GetText, number,
        [&](Connection& connection) -> QmdsStatus {
            // An empty buffer succeeds before anything else is checked, so a null buffer with size
            // 0 is allowed. The code below can then count on at least one byte.
            if (size == 0) return StatusOk;
            return buffer == nullptr ? connection.fail(Error::InvalidArgument)
                                     : getText(connection, object, kind, buffer, size);
        },
        object, kind);
}

QmdsStatus qmdsGetTextLength(QmdsConnection number, QmdsId object, std::uint16_t kind, std::uint16_t* length) {
    return call(
        Operation::GetTextLength, number,
        [&](Connection& connection) {
            // The pointer is checked here, once, because getTextLength writes through it on
            // several paths.
            return length == nullptr ? connection.fail(Error::InvalidArgument)
                                     : getTextLength(connection, object, kind, length);
        },
        object, kind);
}

}  // extern "C"
