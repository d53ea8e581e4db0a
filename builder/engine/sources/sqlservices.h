// What programs around the engine ask of SQL sources: the description of a query's result, and the host's dialogs.
#pragma once

#include <cstdint>
#include <functional>
#include <vector>

#include "builder/engine/model/source.h"
#include "builder/engine/sources/read/reader.h"

namespace engine {

// The columns that a query's SQL gives, as the database itself describes them. A copy that stays when the source
// closes.
struct DAReference {
    std::vector<FieldDescription> columns;
};

// Null when the query reads no database or can't be opened; the session's error says why. The caller frees it.
DAReference* APP_GetSQL_DAReference(Ref<Query> query);
void APP_Free_DAReference(DAReference* reference);

constexpr std::uint32_t ReferencesDiffer = 0x8900;
// 0 when both have equal columns in the same order, else ReferencesDiffer; so too when one is null.
std::uint32_t APP_Compare_DAReference(const DAReference* one, const DAReference* other);

// The host's dialogs, and what calls them. Both are called twice: without a buffer for the length of the text, then
// with one that holds it and its zero. 0 is success.
constexpr int NoSqlDialog = -20;  // the host has none
using DatabaseListDialog = int(std::uint32_t size, std::uint32_t* length, char* buffer);
using ConnectionDialog = int(void* parent, const char* signOn, const char* type, std::uint32_t size,
                             std::uint32_t* length, char* buffer);
void SetCallBackSqlDbList(std::function<DatabaseListDialog> dialog);
void SetCallBackSqlConnectionString(std::function<ConnectionDialog> dialog);

// "Display name,type;..." of all kinds of databases.
int Call_sqlDbList(std::uint32_t size, std::uint32_t* length, char* buffer);
// Lets the user edit the connection text of a sign-on. `parent` is the host's own window.
int Call_sqlConnectionString(void* parent, const char* signOn, const char* type, std::uint32_t size,
                             std::uint32_t* length, char* buffer);

}  // namespace engine
