// The functions that the data server's libraries share by name. Each is a few lines over the types of this folder; new
// code uses those types.
#pragma once

#include <cstdint>

#include "dataserver/util/objectcache.h"
#include "dataserver/util/program.h"
#include "dataserver/util/value.h"

using QmdsObjectCache = qmds::ObjectCache;
using QmdsCacheEntry = qmds::ObjectCache::Entry;
using QmdsCalcByteCode = std::uint8_t;

// What went wrong in a driver, and where. The block owns its text, which comes from malloc.
struct QmeError {
    std::uint16_t state;
    std::uint16_t location;
    std::uint16_t number;
    std::uint32_t detail;
    char* text;
};

// A growable array of elements of one size; the elements come from malloc.
struct QmeArrayCache {
    std::uint16_t count;
    std::uint16_t allocated;
    std::uint16_t increment;
    std::uint16_t elementSize;
    void* elements;
};

// Keeps an evaluator from call to call; zeroed before the first.
struct QmeEvaluateContext {
    qmds::Evaluator* evaluator;
};

extern "C" {

// Object cache. Functions that answer std::uint16_t: 0 done, 2 not there, 3 failed.
QmdsObjectCache* qmdsCacheNew(std::int32_t typeCount);
void qmdsCacheRegisterRecordType(QmdsObjectCache* cache, std::uint32_t type, std::uint8_t keyMethod,
                                 std::uint8_t weight, std::uint8_t noCopy, std::uint8_t byte3, std::uint8_t byte5,
                                 std::uint16_t size);
void qmdsSetDefaultRecordTypes(QmdsObjectCache* cache);
std::int32_t qmdsCacheGetSize();
// After a 3 the cache is gone.
std::uint16_t qmdsCacheInitialize(QmdsObjectCache* cache, std::int32_t sizeKB, std::uint8_t flag,
                                  std::int32_t secondLimit, std::uint16_t reliefShare);
std::uint32_t qmdsCache1HashKey(const QmdsObjectCache* cache, std::uint8_t type, std::uint32_t owner, const void* key,
                                std::uint32_t keyLength);
QmdsCacheEntry* qmdsCache1Find(QmdsObjectCache* cache, std::uint8_t type, std::uint32_t owner, const void* key,
                               std::uint32_t keyLength, std::uint32_t* slot);
QmdsCacheEntry* qmdsCache1Insert(QmdsObjectCache* cache, std::uint8_t type, std::uint32_t owner, const void* record,
                                 std::uint32_t recordLength, std::uint32_t keyLength, const std::uint32_t* slot);
std::uint16_t qmdsCache1Relief(QmdsObjectCache* cache, std::int32_t bytes, std::int32_t count);
std::uint16_t qmdsCacheDelete(QmdsObjectCache* cache, QmdsCacheEntry* entry);
std::int32_t qmdsCacheCheckIntegrity(const QmdsObjectCache* cache);
void qmdsCache1Destroy(QmdsObjectCache* cache);

// Text cache. `key` holds the object's id in its first four bytes.
std::uint16_t qmdsGetTextFromCache(QmdsObjectCache* cache, std::uint32_t owner, const void* key,
                                   std::uint32_t keyLength, std::uint16_t kind, std::uint32_t* slot, char* destination,
                                   std::uint16_t destinationLength, std::uint8_t* found);
std::uint16_t qmdsGetTextLengthFromCache(QmdsObjectCache* cache, std::uint32_t owner, const void* key,
                                         std::uint32_t keyLength, std::uint16_t kind, std::uint32_t* slot,
                                         std::uint8_t* found, std::uint16_t* length);
std::uint16_t qmdsAddTextToCache(QmdsObjectCache* cache, std::uint32_t owner, const void* key, std::uint32_t keyLength,
                                 std::uint16_t kind, const std::uint32_t* slot, const char* text,
                                 std::uint32_t maxLength, std::uint8_t addToExisting);

// Errors and small helpers. Functions that answer an error number give 0 when all is well.
void qmeSetError(QmeError* error, std::uint16_t number, std::uint16_t location, std::uint32_t detail, const char* text);
void qmeSetAuthError();
void qmeYield();
std::uint16_t qmeMakeRetCodeFromDBretCode(QmeError* error, std::int16_t storageCode, std::uint16_t location);
QmdsValue* qmdsStoreFPEError(QmdsValue* value);
std::uint16_t qmeVerifyStrings(const char* name, const char* text);
const char* qmeReconcileStrings(const char* first, const char* second);
std::uint16_t qmeCreateArrayCache(QmeArrayCache* array, std::uint32_t* bytes);
std::uint16_t qmeIncrementArrayCache(QmeArrayCache* array, std::uint32_t* bytes);
std::int32_t qmeGetPrimeGreaterThan(std::int32_t number);
void qmeReverseArray(std::uint32_t* array, std::uint16_t first, std::uint16_t last);
bool qmeIsInterrupted();
std::uint8_t qmeConvHex(char digit);
// Sorts both lists. The result ends with a 0 that isn't counted, comes from malloc, and is null when empty.
std::uint16_t qmeIntersectQMDSIdLists(std::uint32_t* a, std::uint32_t countA, std::uint32_t* b, std::uint32_t countB,
                                      std::uint32_t** result, std::uint32_t* count);

// Sign-and-magnitude integers. Functions that answer std::uint16_t: 0, or 42 when the number is too large.
bool qmeI64isZero(const QmeI64* number);
bool qmeI64isI32(const QmeI64* number);
void qmeI32ToI64(QmeI64* out, std::int32_t number);
void qmeI64ToI32(std::int32_t* out, const QmeI64* number);
long double qmeFactor(std::uint16_t decimals);
void qmeI64ToFlt(double* out, const QmeI64* number, std::uint16_t decimals);
std::uint16_t qmeFltToI64(QmeI64* out, double number, std::uint16_t decimals);
std::uint16_t qmeFltToIxx(void* out, std::uint16_t* type, double number, std::uint16_t decimals);
std::uint16_t qmeI64ShortAddition(QmeI64* out, const QmeI64* number, std::int16_t addend);
std::uint16_t qmeI64ShortMultiplication(QmeI64* out, const QmeI64* number, std::int16_t factor);
std::int16_t qmeI64ShortDivision(QmeI64* out, const QmeI64* number, std::int16_t divisor, std::int16_t* remainder);
std::uint16_t qmeAdjustDecimals(QmdsValue* value, std::uint16_t decimals, bool rounding, bool toFloat);

// Rollups and ranking.
std::int16_t qmeCheckRollup(std::uint16_t kind);
std::int16_t qmeCheckTimeRollup(std::uint16_t timeState, std::uint16_t rollup, std::uint8_t* same);
// 1: the accumulator changed; 4: it didn't.
std::uint16_t qmeIncrementSummaryValue(void* context, QmdsValue* accumulator, const QmdsValue* value,
                                       std::uint16_t kind);
std::uint16_t qmeRankResultList(QmdsValue* values, std::uint32_t count, std::uint16_t order, std::uint32_t* positions,
                                std::uint8_t* ties);

// Calculations.
// 0 when the program is none that can be evaluated anywhere.
std::uint32_t qmeGetExpressionLength(const QmdsCalcByteCode* program);
// `values` are the measures by index. `queryValues` holds the prepared operands of a row of programs, one after
// another; `next` is the first one of this program, and moves behind its last. 0, 39 (the value stands in its state),
// or a detail number.
std::uint16_t qmeEvaluate(void* context, const QmdsCalcByteCode* program, const QmdsValue* values, QmdsValue* result,
                          QmeEvaluateContext* evaluation, const QmdsValue* queryValues, std::uint32_t* next,
                          void* callerWord);
void qmeFreeEvaluateContext(QmeEvaluateContext* evaluation);

// Configuration. The texts live as long as the process.
const char* qmdsGetAppBinDirectoryName();
const char* qmdsGetIniFileName();
const char* qmdsGetConfigKey();

}  // extern "C"
