// Parts of cubes as cubes of their own.
#pragma once

#include <span>
#include <string>

#include "client/cube/connection.h"

namespace cube {

// Takes the part at these categories. What lies at the path already is replaced in one step when the part is whole:
// whoever opens it meanwhile, or after a kill, finds the old file or the new one.
//
// `origin` is the connection string by which the part finds its original again, `replaced` the part that is there, if
// it is open. Throws CubeError; its number is that of TextId::SubcubeInUse when what is there can't be replaced.
void extract(const Connection& connection, std::span<const QmdsId> categories, const std::string& path,
             const std::string& origin, const Connection* replaced = nullptr);

}  // namespace cube
