/*
 * Flat functions through which the engine reads tables, each handing its work to the Driver it is
 * given. They turn the driver's pointers, results and variant values into status numbers and
 * caller-owned char buffers. The getters of numbers and dates share numberOf, which reads the
 * current row through fieldOf. A driver must be made and a source opened before fields are read,
 * and a row must be fetched before its values mean anything. The functions keep no state of their
 * own: open rows, the list of names and the last error live in the driver.
 */
#include "builder/access/lwado.h"

#include <cmath>
#include <cstring>
#include <limits>

#include "builder/access/driver.h"
#include "platform/text/text.h"

using namespace tables;

namespace {

constexpr std::int32_t Ok = 0, Failed = -1;

// A text with its zero; true when it had to be cut.
bool copy(std::string_view text, char* buffer, std::size_t size) {
    const std::string_view kept = platform::cutAtCharacter(text, size - 1);
    std::memcpy(buffer, kept.data(), kept.size());
    buffer[kept.size()] = '\0';
    return kept.size() < text.size();
}

// A name of 255 bytes still fits with its zero; one of 256 is replaced as a whole, so that a
// shortened name is never taken for a real one.
void copyName(const std::string& name, char* buffer) {
    copy(name.size() < NameSize ? name : "Insufficient buffer", buffer, NameSize);
}

std::int32_t openByFile(Driver* driver, const char* path) {
    return driver->open(path, {}) ? Ok : Failed;
}
std::int32_t openByTable(Driver* driver, const char* path, const char* table) {
    return driver->open(path, table) ? Ok : Failed;
}

// No open rows, a negative index and one past the last field all give an empty Value, which the
// getters report as null.
Value fieldOf(Driver* driver, std::int32_t field) {
    TableRows* const rows = driver->rows();
    const bool exists = rows && field >= 0 && static_cast<std::size_t>(field) < rows->fields().size();
    return exists ? rows->value(static_cast<std::size_t>(field)) : Value();
}

// The number that a value is. A text goes into the buffer.
double numberOf(Driver* driver, char* text, std::int32_t field, std::int32_t* status, std::int32_t* isText) {
    const Value value = fieldOf(driver, field);
    // Set before any return, so the caller can read the buffer as an empty string even when the
    // value is a number.
    text[0] = '\0';
    *isText = 0;
    *status = FieldOk;
    if (const auto* whole = std::get_if<std::int64_t>(&value)) return static_cast<double>(*whole);
    if (const auto* number = std::get_if<double>(&value)) return *number;
    if (const auto* date = std::get_if<Date>(&value)) {
        if (date->isValid) return date->number;
        *status = FieldInvalid;
        return 0;
    }
    *status = FieldNull;
    if (const auto* words = std::get_if<std::string>(&value)) {
        *isText = 1;
        copy(*words, text, NameSize);
    }
    return 0;
}

std::int32_t wholeNumberOf(Driver* driver, char* text, std::int32_t field, std::int32_t* status, std::int32_t* isText) {
    using Limits = std::numeric_limits<std::int32_t>;
    // Cutting off the decimals comes before the range check: 3.9 gives 3, -3.9 gives -3, and
    // 2147483647.5 still fits. 3000000000 gives 0 with FieldInvalid, and so does a NaN, which
    // fails both comparisons. Texts and nulls arrive as 0 and pass with the status that numberOf
    // set.
    const double number = std::trunc(numberOf(driver, text, field, status, isText));
    if (number >= Limits::min() && number <= Limits::max()) return static_cast<std::int32_t>(number);
    *status = FieldInvalid;
    return 0;
}

}  // namespace

LwAdoDriver* DoDAOInitialize(std::uint32_t type) {
    // Ownership goes to the caller, who gives the driver back through DoDAOExit.
    return Driver::make(type).release();
}
void DoDAOExit(LwAdoDriver* driver) {
    delete driver;
}
std::int32_t SupportsDAO36() {
    return 1;
}

std::int32_t OpenDatabaseForMetaData(LwAdoDriver* driver, const char* path) {
    return driver->openFile(path) ? Ok : Failed;
}
std::int32_t GetTableCountFromDatabase(LwAdoDriver* driver) {
    const auto* const names = driver->names();
    // An empty list answers 0, a list that couldn't be had -1.
    return names ? static_cast<std::int32_t>(names->size()) : Failed;
}
std::int32_t GetTableInfoFromDatabase(LwAdoDriver* driver, char* name, std::int32_t index) {
    const auto* const names = driver->names();
    if (!names || index < 0 || static_cast<std::size_t>(index) >= names->size()) return Failed;
    copyName((*names)[static_cast<std::size_t>(index)], name);
    // The first table answers 0, so callers must test for -1 and not for zero.
    return index;
}
std::int32_t CloseDatabaseForMetaData(LwAdoDriver* driver) {
    driver->close();
    return Ok;
}

std::int32_t OpenDataSourceDBaseDAO(LwAdoDriver* driver, const char* path) {
    return openByFile(driver, path);
}
std::int32_t OpenDataSourceFoxProDAO(LwAdoDriver* driver, const char* path) {
    return openByFile(driver, path);
}
std::int32_t OpenDataSourceParadoxDAO(LwAdoDriver* driver, const char* path) {
    return openByFile(driver, path);
}
std::int32_t OpenDataSourceXtabDAO(LwAdoDriver* driver, const char* path) {
    return openByFile(driver, path);
}
std::int32_t OpenDataSourceAccessDAO(LwAdoDriver* driver, const char* path, const char* table) {
    return openByTable(driver, path, table);
}
std::int32_t OpenDataSourceExcelDAO(LwAdoDriver* driver, const char* path, const char* table) {
    return openByTable(driver, path, table);
}
std::int32_t CloseDataSourceDAO(LwAdoDriver* driver) {
    driver->close();
    return Ok;
}

std::int32_t GetNumRecordsTable(LwAdoDriver* driver) {
    constexpr std::int32_t NotCounted = 2;  // rows are read forward, so nobody knows; there may be some
    return driver->rows() ? NotCounted : Failed;
}
std::int32_t GetRealNumTables(LwAdoDriver* driver) {
    return driver->rangeCount();
}
std::int32_t GetTableFieldCount(LwAdoDriver* driver) {
    return driver->rows() ? static_cast<std::int32_t>(driver->rows()->fields().size()) : Failed;
}
std::int32_t GetTableFieldName(LwAdoDriver* driver, char* name, std::int32_t field) {
    const TableRows* const rows = driver->rows();
    if (!rows || field < 0 || static_cast<std::size_t>(field) >= rows->fields().size()) return Failed;
    copyName(rows->fields()[static_cast<std::size_t>(field)], name);
    return Ok;
}

// A row that can't be read still answers Ok, because -1 would end the caller's loop as if the
// table were over. The status is written in that case only, so the caller has to reset it before
// each call.
std::int32_t MoveToNextDAORecordRow(LwAdoDriver* driver, std::int32_t* status) {
    if (!driver->rows()) return Failed;
    auto more = driver->rows()->next();
    if (driver->succeeded(more)) return *more ? Ok : Failed;
    *status = RowFailed;
    return Ok;
}

std::int32_t GetFilledFieldCount(LwAdoDriver* driver) {
    return driver->rows() ? static_cast<std::int32_t>(driver->rows()->filled()) : Failed;
}

std::int32_t GetRecordsetFieldAsciiValue(LwAdoDriver* driver, char* buffer, std::int32_t size, std::int32_t field,
                                         std::int32_t* truncated) {
    const Value value = fieldOf(driver, field);
    // Checked before the copy, which needs room for at least the zero.
    if (size <= 0) return Failed;
    // A null is copied too, which leaves the buffer with an ending zero. The flag is only ever
    // set, never cleared, so the caller clears it beforehand.
    if (copy(textOf(value), buffer, static_cast<std::size_t>(size)) && std::holds_alternative<std::string>(value))
        *truncated = 1;
    return isNull(value) ? Failed : Ok;
}
std::int32_t GetRecordsetFieldIntegerValue(LwAdoDriver* driver, char* text, std::int32_t field, std::int32_t* status,
                                           std::int32_t* isText) {
    return wholeNumberOf(driver, text, field, status, isText);
}
double GetRecordsetFieldFloatValue(LwAdoDriver* driver, char* text, std::int32_t field, std::int32_t* status,
                                   std::int32_t* isText) {
    return numberOf(driver, text, field, status, isText);
}
std::int32_t GetRecordsetFieldDateValue(LwAdoDriver* driver, char* text, std::int32_t field, std::int32_t* status,
                                        std::int32_t* isText) {
    // A valid date comes as its number, so 31 January 2024 is 20240131, which is well within 32
    // bits.
    return wholeNumberOf(driver, text, field, status, isText);
}

std::int32_t HandleDaoException(LwAdoDriver* driver, char* buffer, std::int32_t size) {
    // A null driver is accepted, since DoDAOInitialize answers null for an unknown type.
    if (!driver || driver->error().empty() || size <= 0) return 0;
    copy(driver->error(), buffer, static_cast<std::size_t>(size));
    return 1;
}
