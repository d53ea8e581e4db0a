// The state of the test driver, and the frame of its operations.
#pragma once

#include "dataserver/api/driverexports.h"
#include "dataserver/api/tests/driver/cube.h"

namespace testdriver {

using namespace qmds;

struct Connection {
    std::string path;
    bool writes = false;
    Cube cube;
    std::vector<QmdsId> context;
    std::vector<std::pair<std::vector<QmdsId>, QmdsValue*>> pending;  // answered by FlushQueries
};

struct Driver {
    std::map<QmdsConnection, Connection> connections;
    QmdsConnection lastNumber = 0;
    std::uint16_t error = 0;
};

// Of files that only point to a data source.
struct Pointer {
    std::string source, description, drillTargets;
};

// What is on disk, so to speak.
extern std::map<std::string, Cube> files;
extern std::map<std::string, Pointer> pointers;
extern std::set<std::string> packed;
extern unsigned calls;
extern std::uint16_t broken;  // with what everything fails from now on; 0: nothing does

enum : std::uint16_t {
    BadArgument = 21,
    FileMissing = 27,
    NotWritable = 29,
    Present = 36,
    NotThere = 59,
    Packed = 149
};

inline QmdsStatus fail(void* driver, std::uint16_t error) {
    static_cast<Driver*>(driver)->error = error;
    return StatusFailed;
}

inline std::string pathOf(const char* source) {
    const std::string text(source);
    const auto path = text.substr(0, text.find(";MultiFile"));
    return path.substr(path.rfind(';') + 1);  // behind a server, too
}

// Runs `body` on an open connection's cube.
template <class Body>
QmdsStatus with(void* driver, QmdsConnection number, Body&& body) {
    ++calls;
    if (broken != 0) return fail(driver, broken);
    auto& connections = static_cast<Driver*>(driver)->connections;
    const auto found = connections.find(number);
    return found == connections.end() ? fail(driver, 14) : QmdsStatus{body(found->second)};
}

template <class Body>
QmdsStatus change(void* driver, QmdsConnection number, Body&& body) {
    return with(driver, number, [&](Connection& connection) -> QmdsStatus {
        if (!connection.writes) return fail(driver, NotWritable);
        return body(connection.cube) ? QmdsStatus{StatusOk} : fail(driver, NotThere);
    });
}

template <class Record>
QmdsStatus give(void* driver, const Record* found, Record* out) {
    if (found == nullptr) return fail(driver, NotThere);
    *out = *found;
    return StatusOk;
}

template <class Item>
QmdsStatus list(const std::vector<Item>& items, Item* out, std::uint16_t capacity, std::uint16_t* count) {
    *count = Cube::countOf(items.size());
    for (std::size_t i = 0; out != nullptr && i < capacity && i <= items.size(); ++i)
        out[i] = i < items.size() ? items[i] : Item{};
    return StatusOk;
}

template <class Record>
std::vector<QmdsId> idsOf(const std::vector<Record>& records) {
    std::vector<QmdsId> ids;
    for (const auto& record : records) ids.push_back(record.id);
    return ids;
}

template <class Record>
bool insertRecord(std::vector<Record>& records, const Record& record) {
    if (Cube::find(records, record.id) != nullptr) return false;
    records.push_back(record);
    return true;
}

template <class Record>
bool updateRecord(std::vector<Record>& records, const Record& record) {
    auto* found = Cube::find(records, record.id);
    if (found != nullptr) *found = record;
    return found != nullptr;
}

template <class Record>
bool deleteRecord(std::vector<Record>& records, QmdsId id) {
    return std::erase_if(records, [&](const Record& each) { return each.id == id; }) > 0;
}

// The connection of a cube's file; 0 when there is none or it is packed.
QmdsConnection connect(void* driver, const char* source, bool writes);

}  // namespace testdriver
