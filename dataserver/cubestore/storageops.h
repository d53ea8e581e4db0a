// The interface of a cube storage library: 108 operations that open cube files and move their records.
//
// CUBESTORE_OPERATIONS is the one list of them. From it come the operation set StorageOps, the exports `qmdbct...` of
// this library, the set of the linked library, and the binding of other libraries by name. The order is part of the
// interface.
//
// A library is started with Initial, a login opened with OpenDBMS; several cubes may be open in one login, and
// SelectCDB names the one that the record operations address. All operations on one login come from one thread at a
// time.
//
// A cube that is open for update always has a transaction. What CreateCDB makes is opened by the next OpenCDB for
// update and is there for others when it was committed and closed. Rollback returns to the last StartTransaction, over
// commits that came since; where it was never called, to the last commit.
#pragma once

#include <cstddef>
#include <cstdint>

namespace cubestore {

struct StorageInstance;  // a started library
struct StorageDatabase;  // a login with its open cubes and its last error

// What an operation answers. Anything else is a failure too; Explain tells more.
enum StorageResult : int { Failed = 0, Success = 1, NotFound = 2, AlreadyPresent = 3, CubeExists = 5 };

// A cube is opened to be read, by any number of programs at once, or to be updated by a single one.
enum class CubeMode : int { Query = 0, Update = 1 };

// The phases of LoadPIFBitmap: a first batch, further ones, and the end, which may bring a last batch.
enum class LoadPhase : int { Begin = 0, Continue = 1, End = 2 };

// One record on its way. `record` is its fixed part, which starts with its key; a kind of varying length has the rest
// in `data`. A Get finds the key in `record` and fills in the rest: as much data as `capacity` allows, and in
// `dataSize` the length of all that is stored.
struct StorageRecord {
    void* record = nullptr;
    std::uint32_t recordSize = 0;
    std::uint32_t dataSize = 0;
    void* data = nullptr;
    std::uint32_t capacity = 0;
};

using InitialOperation = StorageInstance*(const char* storageName);
using FinalOperation = int(StorageInstance*);
using InstanceOperation = int(StorageInstance*);
using OpenOperation = StorageDatabase*(StorageInstance*, const char* user, const char* password, const char* source);
// Whether an open login serves this user and source as well: not 0.
using ShareOperation = int(StorageInstance*, StorageDatabase*, const char* user, const char* password,
                           const char* source);
using DatabaseOperation = int(StorageInstance*, StorageDatabase*);
using PathOperation = int(StorageInstance*, StorageDatabase*, const char* path);
using CreateCubeOperation = int(StorageInstance*, StorageDatabase*, const char* path, int reserved);
// The caller chooses the cube's id. The five last words are always 0.
using OpenCubeOperation = int(StorageInstance*, StorageDatabase*, const char* path, int mode, std::uint16_t cube, int,
                              int, int, int, int);
using CubeOperation = int(StorageInstance*, StorageDatabase*, std::uint16_t cube);
// The number and text of the last error; the text is cut to `size` with its ending zero.
using ExplainOperation = int(StorageInstance*, StorageDatabase*, int* number, char* text, std::size_t size);
// A batch of records of one kind. Insert stops at the first that is present, Update and Delete at the first that is
// not; a Get fills all that it finds and answers NotFound when one is missing.
//
// Bitmaps differ: UpdateBitmap writes a block whether or not it was there. GetBitmap marks absent blocks `NotStored`
// and answers NotFound only when all are absent. Batches are quickest in the order of their blocks. Quickest of all is
// a run: a record with room for n heads asks for n blocks from the first head's on and gets those that are there, heads
// and data side by side. A head marked `NotStored` follows the last one when there is room. This library takes such
// runs from several threads at once, as long as nobody calls anything else but Explain.
using RecordOperation = int(StorageInstance*, StorageDatabase*, StorageRecord* records, std::uint32_t count);
// Many new bitmap blocks, in any order. `temporaryFolder` (Begin) takes what memory can't hold.
using LoadOperation = int(StorageInstance*, StorageDatabase*, StorageRecord* records, std::uint32_t count,
                          const char* temporaryFolder, int phase);

// Required: a library without it can't be bound. Optional: may be missing, so test before use. LinkedOnly: libraries
// bound by name don't have it.
enum class Need { Required, Optional, LinkedOnly };

// X(name, need, type)
// clang-format off
#define CUBESTORE_OPERATIONS(X) \
    X(Initial, Required, InitialOperation) \
    X(Final, Required, FinalOperation) \
    X(OpenDBMS, Required, OpenOperation) \
    X(NeedLoginUser, Required, InstanceOperation) \
    X(ShareOpenDBMS, Required, ShareOperation) \
    X(CloseDBMS, Required, DatabaseOperation) \
    X(CreateCDB, Required, CreateCubeOperation) \
    X(DestroyCDB, Required, PathOperation) \
    X(OpenCDB, Required, OpenCubeOperation) \
    X(CloseCDB, Required, CubeOperation) \
    X(SelectCDB, Required, CubeOperation) \
    X(IsErrorPending, Required, DatabaseOperation) \
    X(ClearError, Required, DatabaseOperation) \
    X(Explain, Required, ExplainOperation) \
    X(StartTransaction, Required, DatabaseOperation) \
    X(Commit, Required, DatabaseOperation) \
    X(Rollback, Required, DatabaseOperation) \
    X(InsertApplication, Required, RecordOperation) \
    X(GetApplication, Required, RecordOperation) \
    X(UpdateApplication, Required, RecordOperation) \
    X(DeleteApplication, Required, RecordOperation) \
    X(InsertDimension, Required, RecordOperation) \
    X(GetDimension, Required, RecordOperation) \
    X(UpdateDimension, Required, RecordOperation) \
    X(DeleteDimension, Required, RecordOperation) \
    X(InsertMeasure, Required, RecordOperation) \
    X(GetMeasure, Required, RecordOperation) \
    X(UpdateMeasure, Required, RecordOperation) \
    X(DeleteMeasure, Required, RecordOperation) \
    X(InsertPartition, Required, RecordOperation) \
    X(GetPartition, Required, RecordOperation) \
    X(UpdatePartition, Required, RecordOperation) \
    X(DeletePartition, Required, RecordOperation) \
    X(InsertCategory, Required, RecordOperation) \
    X(GetCategory, Required, RecordOperation) \
    X(UpdateCategory, Required, RecordOperation) \
    X(DeleteCategory, Required, RecordOperation) \
    X(InsertDrill, Required, RecordOperation) \
    X(GetDrill, Required, RecordOperation) \
    X(UpdateDrill, Required, RecordOperation) \
    X(DeleteDrill, Required, RecordOperation) \
    X(InsertBitmap, Required, RecordOperation) \
    X(GetBitmap, Required, RecordOperation) \
    X(UpdateBitmap, Required, RecordOperation) \
    X(DeleteBitmap, Required, RecordOperation) \
    X(InsertPIFBitmap, Required, RecordOperation) \
    X(GetPIFBitmap, Optional, RecordOperation) \
    X(UpdatePIFBitmap, Required, RecordOperation) \
    X(DeletePIFBitmap, Required, RecordOperation) \
    X(LoadPIFBitmap, Required, LoadOperation) \
    X(InsertCategoryIndex, Required, RecordOperation) \
    X(GetCategoryIndex, Required, RecordOperation) \
    X(UpdateCategoryIndex, Required, RecordOperation) \
    X(DeleteCategoryIndex, Required, RecordOperation) \
    X(InsertText, Required, RecordOperation) \
    X(GetText, Required, RecordOperation) \
    X(GetTextLength, Required, RecordOperation) \
    X(UpdateText, Required, RecordOperation) \
    X(DeleteText, Required, RecordOperation) \
    X(InsertClass, Required, RecordOperation) \
    X(GetClass, Required, RecordOperation) \
    X(UpdateClass, Required, RecordOperation) \
    X(DeleteClass, Required, RecordOperation) \
    X(InsertLevel, Required, RecordOperation) \
    X(GetLevel, Required, RecordOperation) \
    X(UpdateLevel, Required, RecordOperation) \
    X(DeleteLevel, Required, RecordOperation) \
    X(InsertAccess, Required, RecordOperation) \
    X(GetAccess, Required, RecordOperation) \
    X(UpdateAccess, Required, RecordOperation) \
    X(DeleteAccess, Required, RecordOperation) \
    X(InsertAllocation, Required, RecordOperation) \
    X(GetAllocation, Required, RecordOperation) \
    X(UpdateAllocation, Required, RecordOperation) \
    X(DeleteAllocation, Required, RecordOperation) \
    X(InsertCurrency, Required, RecordOperation) \
    X(GetCurrency, Required, RecordOperation) \
    X(UpdateCurrency, Required, RecordOperation) \
    X(DeleteCurrency, Required, RecordOperation) \
    X(InsertExchangeRate, Required, RecordOperation) \
    X(GetExchangeRate, Required, RecordOperation) \
    X(UpdateExchangeRate, Required, RecordOperation) \
    X(DeleteExchangeRate, Required, RecordOperation) \
    X(InsertApplication60, Required, RecordOperation) \
    X(GetApplication60, Required, RecordOperation) \
    X(UpdateApplication60, Required, RecordOperation) \
    X(DeleteApplication60, Required, RecordOperation) \
    X(InsertCell, Optional, RecordOperation) \
    X(GetCell, Optional, RecordOperation) \
    X(GetCellLength, Optional, RecordOperation) \
    X(UpdateCell, Optional, RecordOperation) \
    X(DeleteCell, Optional, RecordOperation) \
    X(DropAllCells, Optional, DatabaseOperation) \
    X(InsertFilter, Optional, RecordOperation) \
    X(GetFilter, Optional, RecordOperation) \
    X(UpdateFilter, Optional, RecordOperation) \
    X(DeleteFilter, Optional, RecordOperation) \
    X(DropFilterTable, Optional, DatabaseOperation) \
    X(InsertList, Optional, RecordOperation) \
    X(GetList, Optional, RecordOperation) \
    X(UpdateList, Optional, RecordOperation) \
    X(DeleteList, Optional, RecordOperation) \
    X(DropListTable, Optional, DatabaseOperation) \
    X(InsertExtension, LinkedOnly, RecordOperation) \
    X(GetExtension, LinkedOnly, RecordOperation) \
    X(GetExtensionLength, LinkedOnly, RecordOperation) \
    X(UpdateExtension, LinkedOnly, RecordOperation) \
    X(DeleteExtension, LinkedOnly, RecordOperation)
// clang-format on

struct StorageOps {
#define CUBESTORE_MEMBER(name, need, type) type* name = nullptr;
    CUBESTORE_OPERATIONS(CUBESTORE_MEMBER)
#undef CUBESTORE_MEMBER
};
static_assert(sizeof(StorageOps) == 108 * sizeof(void*));

extern "C" {
#define CUBESTORE_EXPORT(name, need, type) type qmdbct##name;
CUBESTORE_OPERATIONS(CUBESTORE_EXPORT)
#undef CUBESTORE_EXPORT

// Packs a cube file, or restores a packed one, in place. Only this library has them.
PathOperation qmdbctPackMDC;
PathOperation qmdbctUnpackMDC;
}

// The operations of this library.
inline constexpr StorageOps linkedStorage{
#define CUBESTORE_ADDRESS(name, need, type) &qmdbct##name,
    CUBESTORE_OPERATIONS(CUBESTORE_ADDRESS)
#undef CUBESTORE_ADDRESS
};

}  // namespace cubestore
