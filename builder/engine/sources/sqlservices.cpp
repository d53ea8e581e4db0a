/*
 * Gives programs outside the engine a query's result columns as a plain pointer, and passes their
 * dialog calls on to functions that the host has registered. Two descriptions taken at different
 * times show by comparison whether the result has changed. The registered functions are shared by
 * the whole process, and a later one replaces the earlier.
 */
#include "builder/engine/sources/sqlservices.h"

#include <memory>

#include "builder/engine/session/host.h"
#include "builder/engine/session/session.h"
#include "builder/engine/sources/databasesource.h"
#include "builder/engine/sources/sourcecolumns.h"

namespace engine {
namespace {

std::function<DatabaseListDialog> databaseListDialog;
std::function<ConnectionDialog> connectionDialog;

}  // namespace

DAReference* APP_GetSQL_DAReference(Ref<Query> query) {
    if (!query || !isDatabase(QuerySourceType(query))) return nullptr;
    // Owned here until it is filled, so a failed description is freed; release() hands it to the
    // caller.
    auto reference = std::make_unique<DAReference>();
    const Outcome error = describeSource({}, query, reference->columns, FieldNames::OfSource);
    if (error == MessageId::None) return reference.release();
    SetErrorNumberVar(error);
    return nullptr;
}

void APP_Free_DAReference(DAReference* reference) {
    delete reference;
}

std::uint32_t APP_Compare_DAReference(const DAReference* one, const DAReference* other) {
    // Two nulls differ as well, so two failed descriptions never pass for equal.
    return one && other && one->columns == other->columns ? 0 : ReferencesDiffer;
}

void SetCallBackSqlDbList(std::function<DatabaseListDialog> dialog) {
    databaseListDialog = std::move(dialog);
}

void SetCallBackSqlConnectionString(std::function<ConnectionDialog> dialog) {
    connectionDialog = std::move(dialog);
}

int Call_sqlDbList(std::uint32_t size, std::uint32_t* length, char* buffer) {
    return callHost(databaseListDialog, NoSqlDialog, size, length, buffer);
}

int Call_sqlConnectionString(void* parent, const char* signOn, const char* type, std::uint32_t size,
                             std::uint32_t* length, char* buffer) {
    return callHost(connectionDialog, NoSqlDialog, parent, signOn, type, size, length, buffer);
}

}  // namespace engine
