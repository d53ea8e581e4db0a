// What a connection has read, in the object cache of the process. It serves the caller's own calls only, and none on
// connections that write.
#pragma once

#include <span>
#include <string_view>

#include "dataserver/api/process.h"
#include "dataserver/util/textcache.h"

namespace qmds::api {

inline bool cacheServes(const Connection& connection) {
    return connection.process.depth == 1 && !connection.exclusive && !connection.noCache;
}

template <class Record>
constexpr ObjectCache::Type cacheType = ObjectCache::TypeCount;
template <>
constexpr ObjectCache::Type cacheType<QmdsCategory> = ObjectCache::Category;
template <>
constexpr ObjectCache::Type cacheType<QmdsMeasure> = ObjectCache::Measure;
template <>
constexpr ObjectCache::Type cacheType<QmdsDimension> = ObjectCache::Dimension;
template <>
constexpr ObjectCache::Type cacheType<QmdsLevel> = ObjectCache::Level;

template <class T>
ObjectCache::Bytes cacheBytes(const T& value) {
    return {reinterpret_cast<const std::uint8_t*>(&value), sizeof value};
}

// Roots are always read anew, and so is every category while there are dynamic ones: their counts of links change.
template <class Record>
bool mayBeKept(const Connection&, const Record&) {
    return true;
}
inline bool mayBeKept(const Connection& connection, const QmdsCategory& record) {
    return !record.isRoot() && !(connection.extension && connection.extension->changesCategories());
}

// Keeps records that were read without being looked up.
template <class Record>
void keepRecords(Connection& connection, std::span<const Record> records) {
    auto& cache = *connection.process.cache;
    for (const Record& record : records) {
        ObjectCache::Slot slot = 0;
        if (!mayBeKept(connection, record)) continue;
        if (cache.find(cacheType<Record>, connection.serial, cacheBytes(record.id), &slot) == nullptr)
            cache.insert(cacheType<Record>, connection.serial, cacheBytes(record), sizeof record.id, &slot);
    }
}

// An empty text remembers that the object has none.
inline void keepText(Connection& connection, QmdsId object, std::uint16_t kind, std::string_view text) {
    TextCache(*connection.process.cache).add(connection.serial, object, static_cast<TextKind>(kind), text);
}

}  // namespace qmds::api
