// From a data-source string to an open login: finds the storage library of the source's type, starts it, and signs on.
//
// Cubes on disk (types Local and Dimvault, or no type) are kept by the library that the driver links. Every other type
// has a library of its own, whose operations are bound by name.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "dataserver/api/records.h"
#include "dataserver/local/context.h"

namespace local {

// "Local;/cubes/sales.mdc": the type's name and the storage's own part. A string that is only a path is a local cube.
struct Source {
    std::string type;
    std::string path;

    static Source of(std::string_view text);
};

// Who opens what.
struct Login {
    QmdsClient client = 0;
    std::string source;
    std::string user;
    std::string password;
};

// All operations that `prefix` + name finds. Nothing when a required one is missing.
std::optional<cubestore::StorageOps> bindStorage(const std::string& prefix,
                                                 const std::function<void*(const std::string&)>& find);

// Shares what the context has open already: a library of the same type, a login that serves this client's too.
Result<std::shared_ptr<StorageLibrary>> openLibrary(DriverContext& context, std::string_view type);
Result<std::shared_ptr<StorageSession>> openSession(DriverContext& context, const Login& login);

// Calls an operation of the session's library.
template <class Operation, class... Arguments>
Result<> callStorage(const StorageSession& session, Location location, Operation* cubestore::StorageOps::*operation,
                     Arguments... arguments) {
    const StorageLibrary& library = *session.library;
    return session.outcome((library.operations.*operation)(library.instance, session.database, arguments...), location);
}

// The session's cube file, opened under an id that is unique in the session.
Result<StorageFile> openFile(const std::shared_ptr<StorageSession>& session, std::uint16_t id, CubeMode mode);
// Leaves `file` empty.
Result<> closeFile(StorageFile& file);
// 5 becomes the error CubeExists.
Result<> createFile(const StorageSession& session);
Result<> destroyFile(const StorageSession& session);

// A login to a cube file by its path alone, as operations without a connection need it.
Result<std::shared_ptr<StorageSession>> openLocalSession(DriverContext& context, const std::string& path);

}  // namespace local
