/*
 * Frees the memory that results hand to callers, and picks the right release by a kind number. The
 * overloads of releaseContents free nested blocks before the arrays that hold them, while the
 * record itself stays with the caller. releaseObject gives them one signature, so that a table can
 * lead from the number to the overload, and qmdsDestroyAllocatedObject checks the number before it
 * uses the table.
 */
#include "dataserver/api/allocated.h"

#include "dataserver/api/call.h"
#include "dataserver/api/qmds.h"
#include "dataserver/util/value.h"

namespace qmds::api {

namespace {

// The array has no count: an entry with id 0 ends it. The texts go first, since the loop reads
// their pointers from the array.
void releaseTexts(QmdsTextEntry*& texts) {
    for (auto* entry = texts; entry != nullptr && entry->id != 0; ++entry) release(entry->text);
    release(texts);
}

// An array of blocks that ends with null.
template <class Item>
void releaseBlocks(Item**& blocks) {
    for (auto** block = blocks; block != nullptr && *block != nullptr; ++block) release(*block);
    release(blocks);
}

// Here the count ends the loop, so it must still match the array on entry. It is cleared last.
void releaseMembers(QmdsFilterMember*& members, std::uint32_t& count) {
    for (std::uint32_t i = 0; members != nullptr && i < count; ++i) release(members[i].cells);
    release(members);
    count = 0;
}

}  // namespace

void releaseContents(QmdsCategorySet& set) {
    release(set.members);
    release(set.values);
    release(set.rankPositions);
    release(set.parents);
    set.count = 0;
}

void releaseContents(QmdsQueryExResult& result) {
    release(result.members);
    releaseBlocks(result.extras);
    releaseBlocks(result.measureValues);
    releaseTexts(result.texts);
    result.count = 0;
}

void releaseContents(QmdsOpenInfo& info) {
    release(info.dimensions);
    release(info.categories);
    release(info.levels);
    release(info.measures);
    releaseTexts(info.texts);
    release(info.header);
    release(info.currencies);
    info.currencyCount = 0;
    release(info.status);
}

void releaseContents(QmdsFilterResult& result) {
    releaseMembers(result.rows, result.rowCount);
    releaseMembers(result.columns, result.columnCount);
}

void releaseContents(QmdsClassUnion& classes) {
    release(classes.ids);
    release(classes.names);
    classes.count = 0;
}

void releaseContents(QmdsOpenInfoEx& info) {
    releaseContents(info.info);
    release(info.first);
    release(info.second);
    info.firstCount = 0;
    info.secondCount = 0;
}

// The object is the caller's pointer variable, not the block, so that the variable itself can be
// set to null.
void releaseContents(std::uint8_t*& message) {
    release(message);
}

}  // namespace qmds::api

namespace {

// The cast can't check anything: the object must be the record that belongs to the kind.
template <class Record>
void releaseObject(void* object) {
    qmds::api::releaseContents(*static_cast<Record*>(object));
}

struct ObjectType {
    const char* tag;
    void (*release)(void* object);
};
// By the kind's number, from 1 on.
constexpr ObjectType objectTypes[] = {
    {"CS", releaseObject<QmdsCategorySet>}, {"QX", releaseObject<QmdsQueryExResult>},
    {"OX", releaseObject<QmdsOpenInfo>},    {"FQ", releaseObject<QmdsFilterResult>},
    {"UC", releaseObject<QmdsClassUnion>},  {"OI", releaseObject<QmdsOpenInfoEx>},
    {"BS", releaseObject<std::uint8_t*>},
};

}  // namespace

extern "C" QmdsStatus qmdsDestroyAllocatedObject(QmdsConnection, std::uint16_t kind, void* object) {
    using namespace qmds::api;
    // Worked out before the call, because the trace needs the tag before the body runs. The table
    // has seven entries: kind 7 reads index 6, while 0 and 8 fail with InvalidArgument. A null
    // object of a known kind succeeds.
    const bool known = kind >= 1 && kind <= std::size(objectTypes);
    return callProcess(
        Operation::DestroyAllocatedObject, QmdsStatus{qmds::StatusFailed},
        [&](Process& process) -> QmdsStatus {
            if (!known) return process.fail(qmds::Error::InvalidArgument);
            if (object != nullptr) objectTypes[kind - 1].release(object);
            return qmds::StatusOk;
        },
        known ? objectTypes[kind - 1].tag : "");
}
