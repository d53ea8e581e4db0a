// The cube's own password, kept in the cube as a salted hash.
#pragma once

#include "dataserver/api/connection.h"

namespace qmds::api {

// None for a cube without a password, or when it is the given one.
Error checkCubePassword(Connection& connection, const char* password);

}  // namespace qmds::api
