// The data server as programs see it. The way to a figure of a cube:
//
//     qmdsProcessInitialize("My program");
//     const QmdsClient client = qmdsInitial();
//     const QmdsConnection cube = qmdsOpen(client, "Local;/cubes/sales.mdc", 0, 0, 0, 0, 0, 0);
//     if (cube == 0) return qmdsExplain(0, text, sizeof text);
//
//     QmdsMeasure revenue;
//     qmdsFindMeasure(cube, "Revenue", &revenue);
//     const QmdsId cell[] = {revenue.id, 0};  // of the whole of each dimension that has no category here
//     QmdsValue value;
//     qmdsQuery(cube, cell, &value);
//
//     qmdsClose(cube);
//     qmdsFinal(client);
//     qmdsProcessTerminate("My program");
//
// Unless said otherwise a function returns a qmds::Status: 0 done, 2 not there, 3 failed, 4 not offered by the driver.
// qmdsGetError tells the number of a failure and qmdsExplain its text: for the connection, or for connection 0 where
// there is none yet. Functions that return a client or connection give 0 when they fail.
//
// A list is written into the caller's array, as far as its capacity allows. The count is always the full number, and a
// 0 ends the list when there is room for it. Texts that can be left out may be null. A process uses the data server
// from one thread at a time.
#pragma once

#include "dataserver/api/queries.h"
#include "dataserver/api/records.h"

// How the owner of a long operation asks for a lower priority; kept for callers, the priority never changes.
struct QmdsPriorityTimer {
    std::int32_t timeout;  // in milliseconds; -1: never
    std::int64_t start;
    std::uint8_t lowered;
};

extern "C" {

// ---- Process and clients. Starts are counted; the last end frees everything.
QmdsStatus qmdsProcessInitialize(const char* application);
QmdsStatus qmdsProcessTerminate(const char* application);
QmdsClient qmdsInitial();
// block: room for 256 bytes, or null; gets a message (grammar 6) that tells which default driver was found.
QmdsClient qmdsInitialEx(std::uint32_t flags, std::uint8_t* block);
QmdsStatus qmdsFinal(QmdsClient client);  // closes the client's connections
// 0 end user, 1 local, 2 remote. Gives the option before.
std::uint32_t qmdsSetOptions(QmdsClient client, std::uint32_t options);
QmdsStatus qmdsGetVersionInfo(std::uint32_t* version);  // four numbers
std::uint32_t GetOSVersion();

// ---- Errors
std::uint32_t qmdsGetError(QmdsConnection connection);
// Writes the text of the last error and forgets it; 5 when there was none.
QmdsStatus qmdsExplain(QmdsConnection connection, char* buffer, std::uint16_t size);
QmdsStatus qmdsSetError(QmdsConnection connection, std::uint16_t error);

// ---- Opening and closing. argument: passed to the driver as it is.
QmdsConnection qmdsOpen(QmdsClient client, const char* source, void* argument, const char* user, const char* password,
                        const char* directoryUser, const char* directoryPassword, const char* directoryClass);
// Opens and tells at once what a client wants to know of the cube. cube: 640 bytes that the call fills.
QmdsConnection qmdsOpenEx(QmdsClient client, const char* source, void* argument, const char* context, const char* user,
                          const char* password, const char* directoryUser, const char* directoryPassword,
                          const char* directoryClass, QmdsCubeInfo* cube, QmdsOpenInfo* info);
QmdsConnection qmdsOpenAuth(QmdsClient client, const char* source, void* argument, const char* user,
                            const char* password, const char* cubePassword);
// request: a message of grammar 7. result: gets one of grammar 8, to be freed by the caller; may be null.
QmdsConnection qmdsOpenEx2(QmdsClient client, const std::uint8_t* request, std::uint8_t** result);
// The open itself, without any sign-on. cubeName: 129 bytes, openText: 4,097, both may be null.
QmdsConnection qmdsOpenBasic(QmdsClient client, const char* source, void* argument, const char* user,
                             const char* password, char* cubeName, char* openText);
QmdsConnection qmdsOpenBasicEx(QmdsClient client, const char* source, void* argument, const char* user,
                               const char* password, char* cubeName, char* openText, const std::uint8_t* parameters,
                               std::uint8_t** openInformation);
QmdsConnection qmdsOpenDynamicCube(QmdsClient client, const char* path, std::uint16_t mode, std::uint16_t flags);
QmdsStatus qmdsClose(QmdsConnection connection);
QmdsStatus qmdsGetOpenInfo(QmdsConnection connection, const char* context, QmdsCubeInfo* cube, QmdsOpenInfo* info);
QmdsStatus qmdsGetOpenInfoEx(QmdsConnection connection, const std::uint8_t* request, std::uint8_t** answer,
                             QmdsOpenInfoEx* info);
// Frees what the API allocated inside a result. Kinds: 1 QmdsCategorySet, 2 QmdsQueryExResult, 3 QmdsOpenInfo,
// 4 QmdsFilterResult, 5 QmdsClassUnion, 6 QmdsOpenInfoEx, 7 the address of a message. The record stays the caller's.
QmdsStatus qmdsDestroyAllocatedObject(QmdsConnection connection, std::uint16_t kind, void* object);

// ---- Signing on: texts that the next opens use.
QmdsStatus qmdsAuthenticateUserWithSignon(QmdsClient client, const char* user, const char* password,
                                          const char* userClass);
QmdsStatus qmdsAuthenticateUserWithTicket(QmdsClient client, const char* ticket);
QmdsStatus qmdsSetSecurityConfig(const char* text);
QmdsStatus qmdsGetSecurityConfig(const char** text);  // null when there is none
// Whether a user is signed on to the security directory, and his end.
QmdsStatus qmdsIsAuthenticated(QmdsClient client, std::uint8_t* answer);
QmdsStatus qmdsAuthenticateLogout(QmdsClient client);
// The servers that the directory knows: by name, each behind a tab; or as records. count: of all.
QmdsStatus qmdsGetHostList(QmdsClient client, char* buffer, std::uint16_t size);
QmdsStatus qmdsGetQuellmarkServerList(QmdsClient client, QmdsServerEntry* entries, std::uint32_t capacity,
                                      std::uint32_t* count);
QmdsStatus qmdsAuthDecryptText(QmdsClient client, std::uint32_t key, std::uint32_t capacity, const char* enciphered,
                               std::uint32_t* length, char* buffer);

// ---- Reading objects
QmdsStatus qmdsGetInfo(QmdsConnection connection, QmdsCubeInfo* info);
QmdsStatus qmdsGetStatus(QmdsConnection connection, QmdsCubeStatus* status);
QmdsStatus qmdsGetDriverAPIVersion(QmdsConnection connection, std::uint32_t* version);  // four numbers
QmdsStatus qmdsGetDimension(QmdsConnection connection, QmdsId id, QmdsDimension* record);
QmdsStatus qmdsGetLevel(QmdsConnection connection, QmdsId id, QmdsLevel* record);
QmdsStatus qmdsGetCategory(QmdsConnection connection, QmdsId id, QmdsCategory* record);
QmdsStatus qmdsGetMeasure(QmdsConnection connection, QmdsId id, QmdsMeasure* record);
QmdsStatus qmdsFindDimension(QmdsConnection connection, const char* name, QmdsDimension* record);
QmdsStatus qmdsFindCategory(QmdsConnection connection, QmdsId dimension, const char* code, QmdsCategory* record);
QmdsStatus qmdsFindMeasure(QmdsConnection connection, const char* code, QmdsMeasure* record);
QmdsStatus qmdsGetDefaultCategory(QmdsConnection connection, QmdsId dimension, QmdsCategory* record);
// kind: a qmds::TextKind. 2 when the object has no such text. A text as long as the buffer has no ending zero.
QmdsStatus qmdsGetText(QmdsConnection connection, QmdsId object, std::uint16_t kind, char* buffer, std::uint16_t size);
QmdsStatus qmdsGetTextLength(QmdsConnection connection, QmdsId object, std::uint16_t kind, std::uint16_t* length);
// names: a message with, for each dimension, token 1 and its name; for each category token 2, the place of its
// dimension among them and its name. What isn't found has root category 0xFFFFFFFF or id 0.
QmdsStatus qmdsResolveNames(QmdsConnection connection, const std::uint8_t* names, std::uint32_t dimensionCount,
                            QmdsDimension* dimensions, std::uint32_t categoryCount, QmdsCategory* categories);

// ---- Lists
QmdsStatus qmdsGetDimensionList(QmdsConnection connection, QmdsId* ids, std::uint16_t capacity, std::uint16_t* count);
QmdsStatus qmdsGetMeasureList(QmdsConnection connection, QmdsId* ids, std::uint16_t capacity, std::uint16_t* count);
QmdsStatus qmdsGetLevelList(QmdsConnection connection, QmdsId* ids, std::uint16_t capacity, std::uint16_t* count);
QmdsStatus qmdsGetClassList(QmdsConnection connection, QmdsId* ids, std::uint16_t capacity, std::uint16_t* count);
QmdsStatus qmdsGetMeasureDimensionList(QmdsConnection connection, QmdsId measure, QmdsId* ids, std::uint16_t capacity,
                                       std::uint16_t* count);
// mainLinks: 1 for the main links, 0 for the alternate ones.
QmdsStatus qmdsGetChildren(QmdsConnection connection, QmdsId category, QmdsId* ids, std::uint16_t capacity,
                           std::uint8_t mainLinks, std::uint16_t* count);
QmdsStatus qmdsGetParents(QmdsConnection connection, QmdsId category, QmdsId* ids, std::uint16_t capacity,
                          std::uint8_t mainLinks, std::uint16_t* count);
QmdsStatus qmdsGetChildLevels(QmdsConnection connection, const QmdsId* categories, std::uint16_t categoryCount,
                              QmdsId* ids, std::uint16_t capacity, std::uint16_t* count);
QmdsStatus qmdsGetParentLevels(QmdsConnection connection, const QmdsId* categories, std::uint16_t categoryCount,
                               QmdsId* ids, std::uint16_t capacity, std::uint16_t* count);

// ---- Walks over main and alternate links; each category comes once, the nearest first.
QmdsStatus qmdsGetAncestors(QmdsConnection connection, QmdsId category, std::uint32_t capacity, QmdsId* ids,
                            std::uint32_t* count);
// One path, from the parent up to the target (0: the root); 2 when there is none.
QmdsStatus qmdsGetAncestorsInPath(QmdsConnection connection, QmdsId category, QmdsId target, std::uint32_t capacity,
                                  QmdsId* ids, std::uint32_t* count);
QmdsStatus qmdsGetCommonAncestor(QmdsConnection connection, QmdsId first, QmdsId second, QmdsId* ancestor);
QmdsStatus qmdsGetDescendants(QmdsConnection connection, QmdsId category, std::uint32_t capacity, QmdsId* ids,
                              std::uint32_t* count);

// How two categories lie to each other: 1 they are the same, 2 the first is above the second, 4 below it, 8 neither.
QmdsStatus qmdsRelationOf(QmdsConnection connection, QmdsId first, QmdsId second, std::uint16_t* relation);

// ---- Sets of categories, made by programs of dataserver/util/opcodes.h. options: bits of qmds::SetOption.
// cancel: asked again and again, may be null.
QmdsStatus qmdsGetCategorySet(QmdsConnection connection, const std::uint8_t* program, std::uint32_t options,
                              QmdsCancelCallback cancel, QmdsCategorySet* set);
// The set with whatever a client wants to know of its members, and their values for a list of measures. The context is
// empty afterwards; null keeps the one that is set.
QmdsStatus qmdsQueryEx(QmdsConnection connection, const QmdsId* context, const std::uint8_t* program,
                       std::uint32_t options, const QmdsId* measures, QmdsQueryExResult* result);

// ---- Searching texts for a pattern. textKinds: bit n for kind n, up to 7; start: the categories below which to look;
// classes: bits as of qmdsGetCategoryClass. match: 0 when there is none.
QmdsStatus qmdsFindFirst(QmdsConnection connection, const char* pattern, std::uint32_t patternOptions,
                         std::uint16_t textKinds, const QmdsId* start, std::uint32_t classes, QmdsId* match);
QmdsStatus qmdsFindNext(QmdsConnection connection, QmdsId* match);
// From the match up to where the search for it began.
QmdsStatus qmdsFindPathOfLastMatch(QmdsConnection connection, QmdsId* path, std::uint16_t capacity,
                                   std::uint16_t* count);

// ---- Categories that a client adds for as long as the cube is open. An id of 0 makes one; an id without a dimension
// removes it, with one changes it: what is null stays as it is.
QmdsStatus qmdsSetDynamicAlternateHierarchy(QmdsConnection connection, QmdsId* id, QmdsId dimension,
                                            const std::uint32_t* flags, const QmdsKindText* texts,
                                            const QmdsMemberSet* members);
QmdsStatus qmdsIsDynamicAlternateHierarchy(QmdsConnection connection, QmdsId id, std::uint8_t* answer);
QmdsStatus qmdsEnableDynamicAlternateHierarchy(QmdsConnection connection, const QmdsId* ids);  // and no others
QmdsStatus qmdsIsCustomSubsetSupported(QmdsConnection connection, std::uint8_t* answer);

// ---- Cells. Lists of categories end with 0. A value asked by qmdsQuery is good after qmdsFlushQueries.
QmdsStatus qmdsSetQueryContext(QmdsConnection connection, const QmdsId* categories);
QmdsStatus qmdsQuery(QmdsConnection connection, const QmdsId* categories, QmdsValue* value);
QmdsStatus qmdsFlushQueries(QmdsConnection connection);
// One value for each of `count` expressions, which follow one another. order: 0 as they are, 1 ascending, 2 descending;
// positions and ties, which may be null, tell of each value where it stood and whether it equals the one before.
QmdsStatus qmdsXQuery(QmdsConnection connection, const QmdsId* context, const std::uint8_t* program,
                      std::uint32_t count, std::uint16_t order, QmdsValue* results, std::uint32_t* positions,
                      std::uint8_t* ties, QmdsCancelCallback cancel);
// One value for each combination of an id from each list, the last list varying fastest. Null ends the lists.
QmdsStatus qmdsVQuery(QmdsConnection connection, const QmdsId* const* lists, QmdsValue* values);
QmdsStatus qmdsGetCellFormatID(QmdsConnection connection, const QmdsId* context, const QmdsId* cell, QmdsId* format);
QmdsStatus qmdsGetChildrenData(QmdsConnection connection, const QmdsId* categories, const QmdsId* rollupGroup,
                               const QmdsId* measures, std::uint16_t mode, QmdsChildrenData* output,
                               const std::uint8_t* options, std::uint8_t** answer, QmdsBatchCallback batch,
                               void* batchContext);
QmdsStatus qmdsGetRankedDescendants(QmdsConnection connection, std::uint16_t count, const QmdsId* categories,
                                    const std::uint16_t* depths, std::int32_t ranking, std::uint8_t skipMissing,
                                    const QmdsValue* threshold, std::uint8_t percent, QmdsId* tuples, QmdsValue* values,
                                    std::uint8_t* ties, std::uint32_t capacity, std::uint32_t* found,
                                    std::uint32_t* total);
QmdsStatus qmdsExtractSubcube(QmdsConnection connection, const QmdsId* categories, const char* path);
QmdsStatus qmdsExtractSubcubeEx(QmdsConnection connection, const QmdsId* categories, const char* path,
                                const std::uint8_t* options);
// Long operations ask the callback that was registered last; null silences them.
QmdsStatus qmdsRegisterCallback(QmdsConnection connection, QmdsCallback callback);
QmdsStatus qmdsDeregisterCallback(QmdsConnection connection);

// ---- What a connection sees
QmdsStatus qmdsSetUserClass(QmdsConnection connection, const char* name, QmdsId userClass);
QmdsStatus qmdsSetUserClassUnion(QmdsConnection connection, const QmdsClassUnion* classes);
QmdsStatus qmdsSetCategoryClass(QmdsConnection connection, std::uint32_t classMask);
QmdsStatus qmdsGetCategoryClass(QmdsConnection connection, QmdsId category, QmdsId stop, std::uint32_t* classBits);
QmdsStatus qmdsUsePrecedenceOverrideList(QmdsConnection connection, const QmdsId* measures);
QmdsStatus qmdsEncodeContext(QmdsConnection connection, const QmdsId* categories, std::uint16_t size, char* buffer,
                             std::uint16_t* length);
QmdsStatus qmdsDecodeContext(QmdsConnection connection, const char* text, std::uint16_t capacity, QmdsId* ids,
                             std::uint16_t* count);

// ---- Currencies. Codes have up to three letters.
QmdsStatus qmdsGetCurrency(QmdsConnection connection, const char* code, QmdsCurrency* record);
QmdsStatus qmdsGetCurrencyList(QmdsConnection connection, QmdsCurrency* records, std::uint16_t capacity,
                               std::uint16_t* count);
QmdsStatus qmdsGetCountryList(QmdsConnection connection, QmdsId currency, QmdsId* ids, std::uint16_t capacity,
                              std::uint16_t* count);
QmdsStatus qmdsGetExchangeRate(QmdsConnection connection, QmdsId category, QmdsId currency, QmdsExchangeRate* record);
QmdsStatus qmdsGetExchangeRateList(QmdsConnection connection, QmdsId currency, QmdsExchangeRate* records,
                                   std::uint16_t capacity, std::uint16_t* count);
QmdsStatus qmdsGetDefaultCurrency(QmdsConnection connection, QmdsId* currency);
QmdsStatus qmdsSetDefaultCurrency(QmdsConnection connection, QmdsId currency);
QmdsStatus qmdsGetDisplayCurrency(QmdsConnection connection, QmdsId measure, QmdsId* currency);
QmdsStatus qmdsGetDisplayCurrency2(QmdsConnection connection, QmdsId measure, QmdsId* currency, std::uint16_t* option);
QmdsStatus qmdsSetDisplayCurrency(QmdsConnection connection, QmdsId measure, QmdsId currency);
QmdsStatus qmdsSetDisplayCurrencyEx(QmdsConnection connection, const std::uint8_t* options, std::uint8_t** answer);

// ---- Making and changing cubes. Both need all connections closed and give connection 1, open for update.
// source: "local;" and the path, perhaps with ";MultiFile=n"; flags: qmds::CreateFlag.
QmdsConnection qmdsCreate(QmdsClient client, const char* path, const char* source, const char* cubeName,
                          const char* workFolder, std::uint32_t flags, const char* security, void* argument,
                          const char* user, const char* password);
QmdsConnection qmdsAlter(QmdsClient client, const char* path, const char* workFolder, std::uint32_t flags,
                         void* argument, const char* user, const char* password, const char* text1, const char* text2,
                         const char* text3);
QmdsStatus qmdsDrop(QmdsClient client, const char* path, const char* user, const char* password, const char* text1,
                    const char* text2, const char* text3);
QmdsStatus qmdsCommit(QmdsConnection connection);
QmdsStatus qmdsCommitRDBMSonly(QmdsConnection connection);
QmdsStatus qmdsRollback(QmdsConnection connection);

QmdsStatus qmdsSetStatus(QmdsConnection connection, const QmdsCubeStatus* status);
QmdsStatus qmdsGetPassword(QmdsConnection connection, char* buffer);  // 256 bytes; what is stored, not the password
QmdsStatus qmdsSetPassword(QmdsConnection connection, QmdsClient client, const char* password);  // null removes it

QmdsStatus qmdsInsertText(QmdsConnection connection, std::uint16_t objectKind, QmdsId object, std::uint16_t kind,
                          const char* text);
QmdsStatus qmdsUpdateText(QmdsConnection connection, std::uint16_t objectKind, QmdsId object, std::uint16_t kind,
                          const char* text);
QmdsStatus qmdsDeleteText(QmdsConnection connection, std::uint16_t objectKind, QmdsId object, std::uint16_t kind);
QmdsStatus qmdsInsertDimension(QmdsConnection connection, const QmdsDimension* record);
QmdsStatus qmdsUpdateDimension(QmdsConnection connection, const QmdsDimension* record);
QmdsStatus qmdsDeleteDimension(QmdsConnection connection, QmdsId id);
QmdsStatus qmdsUpdateDimensionList(QmdsConnection connection, QmdsId dimension, QmdsId next);  // next 0: the last place
QmdsStatus qmdsInsertLevel(QmdsConnection connection, const QmdsLevel* record);
QmdsStatus qmdsUpdateLevel(QmdsConnection connection, const QmdsLevel* record);
QmdsStatus qmdsDeleteLevel(QmdsConnection connection, QmdsId id);
QmdsStatus qmdsInsertCategory(QmdsConnection connection, const QmdsCategory* record);
QmdsStatus qmdsUpdateCategory(QmdsConnection connection, const QmdsCategory* record);
QmdsStatus qmdsDeleteCategory(QmdsConnection connection, QmdsId id);
QmdsStatus qmdsCategoryHasData(QmdsConnection connection, QmdsId id, std::uint8_t* answer);
QmdsStatus qmdsInsertProperty(QmdsConnection connection, const QmdsCategory* record);
QmdsStatus qmdsUpdateProperty(QmdsConnection connection, const QmdsCategory* record);
QmdsStatus qmdsDeleteProperty(QmdsConnection connection, QmdsId id);
QmdsStatus qmdsInsertMeasure(QmdsConnection connection, const QmdsMeasure* record);
QmdsStatus qmdsUpdateMeasure(QmdsConnection connection, const QmdsMeasure* record);
QmdsStatus qmdsDeleteMeasure(QmdsConnection connection, QmdsId id);
QmdsStatus qmdsSetMeasureCalculation(QmdsConnection connection, QmdsId measure, const char* text);
QmdsStatus qmdsSetCategoryCalculation(QmdsConnection connection, QmdsId category, const char* text);

// linkKind: 0 makes a main link, 1 an alternate one. next: the sibling that follows in the order that readers see.
QmdsStatus qmdsInsertDrill(QmdsConnection connection, QmdsId parent, QmdsId child, std::uint8_t linkKind);
QmdsStatus qmdsInsertDrillAtPosition(QmdsConnection connection, QmdsId parent, QmdsId child, QmdsId next,
                                     std::uint8_t linkKind);
QmdsStatus qmdsDeleteDrill(QmdsConnection connection, QmdsId parent, QmdsId child, std::uint8_t linkKind);
QmdsStatus qmdsUpdateParentList(QmdsConnection connection, QmdsId parent, QmdsId child, QmdsId next,
                                std::uint8_t linkKind);
QmdsStatus qmdsUpdateChildList(QmdsConnection connection, QmdsId parent, QmdsId child, QmdsId next,
                               std::uint8_t linkKind);

QmdsStatus qmdsGetClass(QmdsConnection connection, QmdsId userClass, std::uint32_t* rights);
QmdsStatus qmdsInsertClass(QmdsConnection connection, QmdsId userClass, const std::uint32_t* rights);
QmdsStatus qmdsUpdateClass(QmdsConnection connection, QmdsId userClass, const std::uint32_t* rights);
QmdsStatus qmdsDeleteClass(QmdsConnection connection, QmdsId userClass);
QmdsStatus qmdsGrantAccess(QmdsConnection connection, QmdsId userClass, QmdsId object, std::uint16_t objectKind);
QmdsStatus qmdsRevokeAccess(QmdsConnection connection, QmdsId userClass, QmdsId object, std::uint16_t objectKind);
QmdsStatus qmdsSetUserClassFilters(QmdsConnection connection, QmdsId userClass, const QmdsId* categories);

QmdsStatus qmdsInsertCurrency(QmdsConnection connection, const QmdsCurrency* record);
QmdsStatus qmdsUpdateCurrency(QmdsConnection connection, const QmdsCurrency* record);
QmdsStatus qmdsDeleteCurrency(QmdsConnection connection, const char* code);
QmdsStatus qmdsInsertExchangeRate(QmdsConnection connection, const QmdsExchangeRate* record);
QmdsStatus qmdsUpdateExchangeRate(QmdsConnection connection, const QmdsExchangeRate* record);
QmdsStatus qmdsDeleteExchangeRate(QmdsConnection connection, QmdsId currency, QmdsId category);

// categories: one for each dimension but that of the measures; values: one for each measure, in the cube's order.
QmdsStatus qmdsInsertData(QmdsConnection connection, const QmdsId* categories, const QmdsValue* values);
// The same for callers that divide the rows themselves: each row lies below its `head`, a category. `height` tells how
// often the rows were summed up: 0 in the finest partitions, the most in the one without head.
QmdsStatus qmdsInsertPartitionData(QmdsConnection connection, std::uint16_t height, QmdsId head,
                                   const QmdsId* categories, const QmdsValue* values);
// The same for many rows of one partition, in less time. Of those before one that is refused some are taken.
QmdsStatus qmdsInsertPartitionRows(QmdsConnection connection, std::uint16_t height, QmdsId head, const QmdsRows* rows);
QmdsStatus qmdsGetPartitionInfo(QmdsConnection connection, std::uint16_t partition, std::uint16_t* level,
                                QmdsId* headCategory, std::uint32_t* rows);
// leafKind: 1 missing, 2 constant, 3 the measure.
QmdsStatus qmdsSetLeaf(QmdsConnection connection, QmdsId category, QmdsId dimension, std::uint32_t leafKind,
                       QmdsId measure);
QmdsStatus qmdsAnalyseCube(QmdsConnection connection, std::uint32_t value1, std::uint32_t value2);
QmdsStatus qmdsUpdateHexarray(QmdsConnection connection, std::uint32_t value1, std::uint32_t value2);

// ---- Cube files, by path. source: 4,097 bytes, name: 129.
QmdsStatus qmdsGetHeader(const char* path, char* source, char* name);
QmdsStatus qmdsUpdateHeader(const char* path, const char* source, const char* name);
QmdsStatus qmdsNew(const char* path, const char* source, const char* description);
QmdsStatus qmdsPackMDC(const char* path);
QmdsStatus qmdsUnpackMDC(const char* path);
QmdsStatus qmdsGetMDCStatus(QmdsClient client, const char* path, const char* user, const char* password,
                            QmdsCubeStatus* status);
// lock: 1 locks, 0 unlocks. previous: the state before; may be null.
QmdsStatus qmdsLockCube(QmdsClient client, const char* path, const char* source, const char* user, const char* password,
                        const char* text, std::uint8_t useOpenConnection, std::uint8_t lock, std::uint8_t* previous);
QmdsStatus qmdsCheckCubeMetaData(const char* cube);
QmdsStatus qmdsFetchCubeMetaData(const char* cube, QmdsReport report);
QmdsStatus qmdsGetDrillTargets(const char* path, char* buffer, std::uint16_t* length);  // buffer null: the length only
QmdsStatus qmdsUpdateDrillTargets(const char* path, const char* text, std::uint32_t length);
QmdsStatus qmdsCreateVCD(QmdsConnection connection, const char* path);
QmdsStatus qmdsInsertCubeRecordToVCD(QmdsConnection connection, const char* cube, const char* options);
QmdsStatus qmdsCloseVCD(QmdsConnection connection);
QmdsStatus qmdsConsolidateVDV(void*, void*, void*, void*, void*, void*);  // always 3
// Set one bit of words that go into records.
void qmdsSetCapability(std::uint16_t number, std::uint8_t on, std::uint8_t* bits);
void qmdsSetTextFlag(std::uint16_t kind, std::uint8_t on, std::uint32_t* flags);

// ---- Data sources. Lists of names are separated by tabs; source: a data-source string or a type's name.
std::uint16_t qmdsGetDBType(const char* source);
std::uint8_t qmdsIsLocalMDC(const char* source);
std::uint8_t iqmdsIs_In_Db(std::uint16_t type, const char* source);  // a relational database
std::int32_t iqmdsTypeGetLibrary(const char* type);                  // 0: no driver is set up for the type
QmdsStatus qmdsGetDLLList(QmdsClient client, char* buffer, std::uint16_t size);
QmdsStatus qmdsGetUpdateDLLList(void* argument, QmdsClient client, char* buffer, std::uint16_t size);
QmdsStatus qmdsGetServerList(void* argument, const char* type, char* buffer, std::uint16_t size);
QmdsStatus qmdsGetDBMSList(void* argument, const char* type, const char* server, char* buffer, std::uint16_t size);
QmdsStatus qmdsGetDBMSListEx(void* argument, const char* type, const char* server, const char* filter,
                             std::uint8_t** list);
QmdsStatus qmdsGetDBInfo(void* argument, const char* type, const char* server, const char* entry, char* source,
                         std::uint16_t sourceSize, char* description, std::uint16_t descriptionSize);
// What an open dialog offers: a message of grammar 9, to be freed by the caller. type null: all types.
QmdsStatus qmdsGetFileTypes(const char* type, std::uint8_t** block);
void* qmdsGetServerContext(QmdsConnection connection, QmdsConnection* driverNumber);

// ---- Search patterns. 110: the buffer is too small, `needed` tells the size.
std::uint16_t qmdsCompileRegExpEx(const char* pattern, char* compiled, std::uint16_t size, std::uint16_t* needed,
                                  std::uint32_t options);
std::uint16_t qmdsEvaluateRegExp(const char* text, const char* compiled, std::uint8_t* match);
QmdsStatus qmdsExplainRegExpError(std::uint16_t error, char* buffer, std::uint16_t size);

// ---- Crosstabs without their empty rows and columns
QmdsStatus qmdsFilterQuery(QmdsConnection connection, const std::uint8_t* filter, std::uint32_t filterLength,
                           const std::uint8_t* parameters, const QmdsId* context, const std::uint8_t* prefix,
                           std::uint32_t prefixLength, const QmdsFilterAxis* rows, const QmdsFilterAxis* columns,
                           const std::uint8_t* options, QmdsFilterResult* result);
// Cells of the last filter query, numbered row by row.
QmdsStatus qmdsFilterDataQuery(QmdsConnection connection, const std::uint8_t* parameters, std::uint32_t count,
                               const std::uint32_t* cells, std::uint32_t reserved1, std::uint32_t reserved2,
                               QmdsValue* values);
QmdsStatus qmdsDeleteFQCache(QmdsConnection connection);

// ---- Drill-through: which reports show the detail behind a cell, and what they shall show. `cell` ends with 0.
QmdsStatus qmdsGetDrillList(QmdsConnection connection, QmdsId measure, const QmdsId* cell, std::uint16_t size,
                            char* buffer, std::uint16_t* length, std::uint16_t* count);
QmdsStatus qmdsGetDrillLink(QmdsConnection connection, QmdsId measure, const QmdsId* cell, std::uint16_t targetType,
                            const char* target, std::uint16_t linkSize, char* link, std::uint16_t* linkLength,
                            std::uint16_t textSize, char* text, std::uint16_t* textLength);
QmdsStatus qmdsGetDrillLinkEx(QmdsConnection connection, QmdsId measure, const QmdsId* cell, std::uint16_t targetType,
                              const char* target, std::uint32_t linkSize, char* link, std::uint32_t* linkLength,
                              std::uint16_t textSize, char* text, std::uint16_t* textLength, void* reserved1,
                              void* reserved2);
QmdsStatus qmdsGetSQL(QmdsConnection connection, QmdsId measure, const QmdsId* cell, std::uint16_t targetType,
                      const char* target, std::uint32_t size, char* conditions, std::uint32_t* length);

// ---- Small helpers
// Writes a cell value as text. The seven texts stand for the states 2, 3, 4, 5, 6, 8 and 12; other states leave the
// buffer alone. The buffer has room for 400 bytes and for these texts.
void qmdsResToA(const QmdsValue* value, char* buffer, std::uint16_t decimals, const char* missing,
                const char* divisionByZero, const char* overflow, const char* denied, const char* outsideDomain,
                const char* error, const char* notApplicable);
std::uint8_t qmdsStartPriorityTimer(std::int32_t* cachedTimeout, QmdsPriorityTimer* timer);
std::uint8_t qmdsCheckPriorityTimer(QmdsPriorityTimer* timer);
std::uint8_t qmdsEndPriorityTimer(QmdsPriorityTimer* timer);

}  // extern "C"
