/*
 * Runs a build server command by looking up its engine function in a table and handing it to
 * operate, and has the engine select a connection.
 */
#include "builder/modelaccess/buildserver.h"

#include "builder/engine/build/buildserver.h"
#include "builder/modelaccess/operation.h"

namespace modelaccess {

void BuildServer::run(ServerCommand command, const ServerOptions&) const {
    // Indexed by the value of the command, so the entries must stand in the order of the
    // enumerators, with one for each.
    constexpr Outcome (*Commands[])() = {
        engine::DoLattixServerSetup,
        engine::DoLattixServerStatus,
        engine::DoLattixServerSynch,
        engine::DoLattixServerPopulate,
        engine::DoLattixServerPopulateFromQuery,
        engine::DoLattixServerCreateDB,
        engine::DoLattixServerCreateFromDB,
        engine::DoLattixServerCheckMDC,
        engine::DoLattixServerUpdateSelectedCube,
        engine::DoLattixServerUpdateCubes,
        engine::DoLattixServerRestoreClient,
        engine::DoLattixServerRestoreServer,
    };
    operate(Commands[static_cast<std::size_t>(command)]);
}

std::string BuildServer::chooseConnection() const {
    check(engine::LattixSelectConnection());
    return {};
}

}  // namespace modelaccess
