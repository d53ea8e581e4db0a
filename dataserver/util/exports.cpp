// The shared functions of the caches, of rollups, calculations and configuration.
#include <algorithm>
#include <cstring>
#include <limits>
#include <new>
#include <string>

#include "dataserver/util/configuration.h"
#include "dataserver/util/qmdsut32.h"
#include "dataserver/util/summary.h"
#include "dataserver/util/textcache.h"
#include "platform/paths/paths.h"

using namespace qmds;

namespace {

constexpr std::uint16_t Done = 0;
constexpr std::uint16_t NotThere = 2;
// In this group NotThere is an ordinary answer, while Failed stands for memory that ran out in
// qmdsCacheInitialize or for a text that TextCache did not add.
constexpr std::uint16_t Failed = 3;

ObjectCache::Bytes bytesOf(const void* data, std::size_t length) {
    return {static_cast<const std::uint8_t*>(data), length};
}

// Copies the first four bytes of the key, so the key need not be aligned but must be at least that
// long. The text functions below ignore the key length they are given for this reason.
std::uint32_t objectOf(const void* key) {
    std::uint32_t object = 0;
    std::memcpy(&object, key, sizeof object);
    return object;
}

// The text, or nothing; tells the caller about record and slot.
std::optional<std::string_view> cachedText(ObjectCache& cache, std::uint32_t owner, const void* key, std::uint16_t kind,
                                           std::uint32_t* slot, std::uint8_t* found) {
    // Slot and found are written before the caller looks at the text, so they are set even when
    // the answer is NotThere. The slot can then go into qmdsAddTextToCache for a new record.
    const auto lookup = TextCache(cache).find(owner, objectOf(key), static_cast<TextKind>(kind));
    if (slot != nullptr) *slot = lookup.slot;
    if (found != nullptr) *found = lookup.known;
    return lookup.text;
}

}  // namespace

extern "C" {

// The integer argument is ignored; the size is set in qmdsCacheInitialize. An exception must not
// leave a C function, so lack of memory becomes a null pointer.
QmdsObjectCache* qmdsCacheNew(std::int32_t) {
    try {
        return new ObjectCache;
    } catch (const std::bad_alloc&) {
        return nullptr;
    }
}

void qmdsCacheRegisterRecordType(QmdsObjectCache* cache, std::uint32_t type, std::uint8_t keyMethod,
                                 std::uint8_t weight, std::uint8_t noCopy, std::uint8_t byte3, std::uint8_t byte5,
                                 std::uint16_t size) {
    // The type is cut to its low 8 bits, so 257 would register type 1. The literal 0 fills the
    // field between byte3 and byte5, which callers cannot set.
    cache->registerType(static_cast<std::uint8_t>(type),
                        {static_cast<ObjectCache::KeyMethod>(keyMethod), weight, noCopy, byte3, 0, byte5, size});
}

void qmdsSetDefaultRecordTypes(QmdsObjectCache* cache) {
    cache->registerDefaultTypes();
}
std::int32_t qmdsCacheGetSize() {
    return ObjectCache::configuredSizeKB();
}

std::uint16_t qmdsCacheInitialize(QmdsObjectCache* cache, std::int32_t sizeKB, std::uint8_t flag,
                                  std::int32_t secondLimit, std::uint16_t reliefShare) {
    try {
        cache->initialize(sizeKB, flag, secondLimit, reliefShare);
        return Done;
    } catch (const std::bad_alloc&) {
        // A failed initialization also ends the life of the cache. After Failed the caller must
        // drop its pointer and not pass it to qmdsCache1Destroy, which would delete it a second
        // time.
        delete cache;
        return Failed;
    }
}

std::uint32_t qmdsCache1HashKey(const QmdsObjectCache* cache, std::uint8_t type, std::uint32_t owner, const void* key,
                                std::uint32_t keyLength) {
    return cache->slotOf(type, owner, bytesOf(key, keyLength));
}

QmdsCacheEntry* qmdsCache1Find(QmdsObjectCache* cache, std::uint8_t type, std::uint32_t owner, const void* key,
                               std::uint32_t keyLength, std::uint32_t* slot) {
    return cache->find(type, owner, bytesOf(key, keyLength), slot);
}

QmdsCacheEntry* qmdsCache1Insert(QmdsObjectCache* cache, std::uint8_t type, std::uint32_t owner, const void* record,
                                 std::uint32_t recordLength, std::uint32_t keyLength, const std::uint32_t* slot) {
    // No separate key is passed: keyLength says how much of the record serves as the key, so the
    // record has to contain it.
    return cache->insert(type, owner, bytesOf(record, recordLength), keyLength, slot);
}

std::uint16_t qmdsCache1Relief(QmdsObjectCache* cache, std::int32_t bytes, std::int32_t count) {
    // The answer is Done however much could be released; a caller that needs to know must look at
    // the cache itself.
    cache->relieve(bytes, count);
    return Done;
}

std::uint16_t qmdsCacheDelete(QmdsObjectCache* cache, QmdsCacheEntry* entry) {
    cache->remove(entry);
    return Done;
}

std::int32_t qmdsCacheCheckIntegrity(const QmdsObjectCache* cache) {
    return cache->firstBrokenSlot();
}
void qmdsCache1Destroy(QmdsObjectCache* cache) {
    delete cache;
}

std::uint16_t qmdsGetTextFromCache(QmdsObjectCache* cache, std::uint32_t owner, const void* key, std::uint32_t,
                                   std::uint16_t kind, std::uint32_t* slot, char* destination,
                                   std::uint16_t destinationLength, std::uint8_t* found) {
    const auto text = cachedText(*cache, owner, key, kind, slot, found);
    if (!text) return NotThere;
    // A null destination makes this a plain test for the text, with slot and found filled in as
    // usual.
    if (destination != nullptr) {
        const std::size_t length = std::min<std::size_t>(text->size(), destinationLength);
        std::memcpy(destination, text->data(), length);
        // A text that fills the destination gets no terminator. With "Sales" and a length of 5,
        // all five letters are copied and nothing follows; with 6, a 0 goes into destination[5].
        // Callers must therefore not rely on a terminator when the buffer is just full or the text
        // was cut.
        if (length < destinationLength) destination[length] = 0;
    }
    return Done;
}

std::uint16_t qmdsGetTextLengthFromCache(QmdsObjectCache* cache, std::uint32_t owner, const void* key, std::uint32_t,
                                         std::uint16_t kind, std::uint32_t* slot, std::uint8_t* found,
                                         std::uint16_t* length) {
    const auto text = cachedText(*cache, owner, key, kind, slot, found);
    if (!text) return NotThere;
    // The length leaves out the terminator, so a buffer for qmdsGetTextFromCache needs one byte
    // more to get a terminated string.
    if (length != nullptr) *length = static_cast<std::uint16_t>(text->size());
    return Done;
}

std::uint16_t qmdsAddTextToCache(QmdsObjectCache* cache, std::uint32_t owner, const void* key, std::uint32_t,
                                 std::uint16_t kind, const std::uint32_t* slot, const char* text,
                                 std::uint32_t maxLength, std::uint8_t addToExisting) {
    TextCache texts(*cache);
    // A null text is stored as an empty one. The length is bounded by maxLength, so a text of
    // exactly that many characters needs no terminator.
    const std::string_view value =
        text == nullptr ? std::string_view() : std::string_view(text, strnlen(text, maxLength));
    const auto textKind = static_cast<TextKind>(kind);
    // The slot is used only for a new record; when adding to an existing one it is ignored and may
    // be null.
    const bool added = addToExisting != 0 ? texts.addToRecord(owner, objectOf(key), textKind, value)
                                          : texts.addRecord(owner, objectOf(key), textKind, value, slot);
    return added ? Done : Failed;
}

std::int16_t qmeCheckRollup(std::uint16_t kind) {
    return isRollupKind(kind) ? static_cast<std::int16_t>(kind) : -1;
}

std::int16_t qmeCheckTimeRollup(std::uint16_t timeState, std::uint16_t rollup, std::uint8_t* same) {
    const auto result = timeRollup(timeState, rollup);
    // Without a result, same is set to 1 as well, so it means something only when the return value
    // is not -1.
    if (same != nullptr) *same = !result || result->same;
    return result ? static_cast<std::int16_t>(result->kind) : -1;
}

std::uint16_t qmeIncrementSummaryValue(void*, QmdsValue* accumulator, const QmdsValue* value, std::uint16_t kind) {
    constexpr std::uint16_t Changed = 1;
    constexpr std::uint16_t Unchanged = 4;
    const auto rollup = static_cast<RollupKind>(kind);
    // Works on a copy, so the caller's accumulator stays as it was whenever the answer is
    // Unchanged.
    QmdsValue begin = *accumulator;
    // Only here state 0 means that nothing was counted yet.
    if (rollup == RollupKind::CategoryCount) {
        if (value->state == State::Zero) return Unchanged;
        // Summary does not know the special meaning of state 0, so an untouched count is handed to
        // it as missing.
        if (begin.state == State::Zero) begin.state = State::Missing;
    }
    Summary summary(rollup, begin);
    if (!summary.add(*value)) return Unchanged;
    *accumulator = summary.value();
    return Changed;
}

std::uint16_t qmeRankResultList(QmdsValue* values, std::uint32_t count, std::uint16_t order, std::uint32_t* positions,
                                std::uint8_t* ties) {
    // 0 keeps ranking unordered, 1 is ascending and any other number is descending.
    const auto wanted = order == 0 ? Order::None : order == 1 ? Order::Ascending : Order::Descending;
    // Null output arrays become empty spans; arrays that are given must hold count entries.
    rank({values, count}, wanted, {positions, positions != nullptr ? count : 0}, {ties, ties != nullptr ? count : 0});
    return Done;
}

std::uint32_t qmeGetExpressionLength(const QmdsCalcByteCode* program) {
    // What a calculation may hold that runs everywhere, one of the cube's measures included.
    const auto foreign = [](Opcode opcode) {
        // The ranges rest on the order of the Opcode enumerators. Inserting or moving one there
        // changes which programs are accepted here.
        return opcode == Opcode::PushCategoryId || opcode == Opcode::RollupGroup ||
               opcode > Opcode::IgnoreDivideByZero || (opcode > Opcode::NullPrevails && opcode < Opcode::ListMedian);
    };
    // The caller gives no length, so the limit is the largest possible one and the program itself
    // must mark its end.
    ProgramReader reader({program, std::numeric_limits<std::uint32_t>::max()}, Kind::Expression);
    while (reader.next())
        if (foreign(reader.instruction().opcode)) return 0;
    // After the last instruction the reader's position is the length of the program. 0 stands for
    // a broken program as well as for one with a foreign opcode.
    return reader.error() != Error::None ? 0 : reader.position();
}

std::uint16_t qmeEvaluate(void*, const QmdsCalcByteCode* program, const QmdsValue* values, QmdsValue* result,
                          QmeEvaluateContext* evaluation, const QmdsValue* queryValues, std::uint32_t* next, void*) {
    const auto decoded = Program::decode({program, std::numeric_limits<std::uint32_t>::max()}, Kind::Expression);
    // A program that cannot be decoded leaves result, next and the evaluator untouched.
    if (!decoded) return static_cast<std::uint16_t>(decoded.error());
    // The evaluator is made on first use and kept for later calls, so the field must be null at
    // the start. qmeFreeEvaluateContext releases it.
    if (evaluation->evaluator == nullptr) evaluation->evaluator = new Evaluator;
    Inputs inputs;
    if (values != nullptr) inputs.measures = {values, decoded->measureCount()};
    const std::size_t operands = decoded->operands().size();
    if (queryValues != nullptr) {
        // next is a running index into values shared by several programs. If it is 4 and this
        // program has 3 operands, entries 4 to 6 are used and next becomes 7. It moves on even
        // when the run below reports an error, which keeps the following programs aligned.
        inputs.operands = {queryValues + (next != nullptr ? *next : 0), operands};
        if (next != nullptr) *next += static_cast<std::uint32_t>(operands);
    }
    const Outcome outcome = evaluation->evaluator->run(*decoded, inputs);
    *result = outcome.value;
    return static_cast<std::uint16_t>(outcome.status);
}

void qmeFreeEvaluateContext(QmeEvaluateContext* evaluation) {
    delete evaluation->evaluator;
    // Resetting the pointer lets the context be freed again without harm or be used for another
    // qmeEvaluate.
    evaluation->evaluator = nullptr;
}

const char* qmdsGetAppBinDirectoryName() {
    // The static string is built on the first call and lives until the program ends, so callers
    // may keep the pointer and must not free it.
    static const std::string folder = platform::joinPath(platform::programDirectory(), "");
    return folder.c_str();
}
const char* qmdsGetIniFileName() {
    return iniFileName().c_str();
}
const char* qmdsGetConfigKey() {
    return configurationKey().c_str();
}

}  // extern "C"
