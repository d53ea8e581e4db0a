// What a host can ask of a build server. The suite has none, so each of these tells that no connection can be made.
#pragma once

#include "builder/language/outcome.h"

namespace engine {

using language::Outcome;

Outcome noBuildServer();

#define BUILD_SERVER_OPERATIONS(X)      \
    X(DoLattixServerSetup)              \
    X(DoLattixServerStatus)             \
    X(DoLattixServerSynch)              \
    X(DoLattixServerPopulate)           \
    X(DoLattixServerPopulateFromQuery)  \
    X(DoLattixServerCreateDB)           \
    X(DoLattixServerCreateFromDB)       \
    X(DoLattixServerCheckMDC)           \
    X(DoLattixServerUpdateSelectedCube) \
    X(DoLattixServerUpdateCubes)        \
    X(DoLattixServerRestoreClient)      \
    X(DoLattixServerRestoreServer)      \
    X(LattixSelectConnection)

#define BUILD_SERVER_OPERATION(Name) Outcome Name();
BUILD_SERVER_OPERATIONS(BUILD_SERVER_OPERATION)
#undef BUILD_SERVER_OPERATION

}  // namespace engine
