// Commands of a build server, which keeps a copy of the model and builds its cubes. The suite has none, so each command
// is refused with message 35764, and there is no connection to be chosen.
#pragma once

#include <string>

#include "builder/modelaccess/cube.h"
#include "builder/modelaccess/source.h"

namespace modelaccess {

enum class ServerCommand : std::uint8_t {
    Setup,
    Status,
    Synchronize,
    GenerateCategories,
    GenerateFromSource,  // takes a source
    CreateCubes,
    CreateCube,  // takes a cube
    CheckCubes,
    UpdateCube,   // takes a cube and parts
    UpdateCubes,  // takes parts
    RestoreClientModel,
    RestoreServerModel,
};

// What a command works on, see UpdateOptions for the parts.
struct ServerOptions {
    LwCube cube{};
    LwDataSource source{};
    bool texts = true, structure = true, drillThrough = true, currencies = true;
};

struct BuildServer {
    std::string server{}, connection{}, user{};
    platform::ClearText password{};

    void run(ServerCommand command, const ServerOptions& options = {}) const;
    std::string chooseConnection() const;  // that the user picks
};

}  // namespace modelaccess
