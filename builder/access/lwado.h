// Tables of desktop databases and spreadsheets for the engine, as plain functions on a driver.
//
// For a list of tables:
//     LwAdoDriver* driver = DoDAOInitialize(type);
//     OpenDatabaseForMetaData(driver, path); GetTableCountFromDatabase(driver);
//     GetTableInfoFromDatabase(driver, name, index) ...; CloseDatabaseForMetaData(driver); DoDAOExit(driver);
// For rows:
//     an OpenDataSource...DAO; GetTableFieldCount (of a cross-tab: GetRealNumTables), GetTableFieldName;
//     MoveToNextDAORecordRow and the getters until it answers -1; CloseDataSourceDAO; DoDAOExit
//
// Results are 0 and -1 for failure unless said otherwise; HandleDaoException then has the text. Buffers for names and
// for texts that numbers and dates turn out to be have 256 bytes. Texts are UTF-8.
#pragma once

#include <cstdint>

namespace tables {
class Driver;
}
using LwAdoDriver = tables::Driver;

namespace tables {

enum DriverType : std::uint32_t {
    DBase,  // and Clipper
    Access,
    Paradox,
    ExcelDatabase,
    LotusDatabase,
    FoxPro,
    AccessQuery,
    ExcelCrosstab,
    LotusCrosstab,
};
inline constexpr std::size_t NameSize = 256;

// What the getters of numbers and dates say beside the value.
enum FieldStatus : std::int32_t { FieldOk = 0, FieldNull = -1, FieldInvalid = 1 };
inline constexpr std::int32_t RowFailed = -2;  // status of MoveToNextDAORecordRow

}  // namespace tables

extern "C" {
LwAdoDriver* DoDAOInitialize(std::uint32_t type);  // null for an unknown type
void DoDAOExit(LwAdoDriver* driver);
std::int32_t SupportsDAO36();  // 1

std::int32_t OpenDatabaseForMetaData(LwAdoDriver* driver, const char* path);
std::int32_t GetTableCountFromDatabase(LwAdoDriver* driver);                                 // or -1
std::int32_t GetTableInfoFromDatabase(LwAdoDriver* driver, char* name, std::int32_t index);  // the index, or -1
std::int32_t CloseDatabaseForMetaData(LwAdoDriver* driver);

// By file: the driver's type says what it is. A cross-tab takes all named ranges of a workbook.
std::int32_t OpenDataSourceDBaseDAO(LwAdoDriver* driver, const char* path);
std::int32_t OpenDataSourceFoxProDAO(LwAdoDriver* driver, const char* path);
std::int32_t OpenDataSourceParadoxDAO(LwAdoDriver* driver, const char* path);
std::int32_t OpenDataSourceXtabDAO(LwAdoDriver* driver, const char* path);
// By database and table.
std::int32_t OpenDataSourceAccessDAO(LwAdoDriver* driver, const char* path, const char* table);
std::int32_t OpenDataSourceExcelDAO(LwAdoDriver* driver, const char* path, const char* table);
std::int32_t CloseDataSourceDAO(LwAdoDriver* driver);

std::int32_t GetNumRecordsTable(LwAdoDriver* driver);
std::int32_t GetRealNumTables(LwAdoDriver* driver);  // the named ranges of a cross-tab
std::int32_t GetTableFieldCount(LwAdoDriver* driver);
std::int32_t GetTableFieldName(LwAdoDriver* driver, char* name, std::int32_t field);

// -1 at the end. `status` is RowFailed when the row can't be read.
std::int32_t MoveToNextDAORecordRow(LwAdoDriver* driver, std::int32_t* status);
// Fields of the current row; those behind them are null.
std::int32_t GetFilledFieldCount(LwAdoDriver* driver);

// -1 for null. `truncated` is set to 1 when the text doesn't fit.
std::int32_t GetRecordsetFieldAsciiValue(LwAdoDriver* driver, char* buffer, std::int32_t size, std::int32_t field,
                                         std::int32_t* truncated);
// A value that is a text goes into `text`, with `isText` 1 and the status of null.
std::int32_t GetRecordsetFieldIntegerValue(LwAdoDriver* driver, char* text, std::int32_t field, std::int32_t* status,
                                           std::int32_t* isText);
double GetRecordsetFieldFloatValue(LwAdoDriver* driver, char* text, std::int32_t field, std::int32_t* status,
                                   std::int32_t* isText);
std::int32_t GetRecordsetFieldDateValue(LwAdoDriver* driver, char* text, std::int32_t field, std::int32_t* status,
                                        std::int32_t* isText);  // YYYYMMDD

std::int32_t HandleDaoException(LwAdoDriver* driver, char* buffer, std::int32_t size);  // the number of errors
}
