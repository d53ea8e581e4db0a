// Categories of an open cube as a text by which another cube, or a new build of this one, finds its own.
#pragma once

#include <span>
#include <string>
#include <vector>

#include "client/cube/connection.h"

namespace cube {

std::string encodeContext(const Connection& connection, std::span<const QmdsId> categories);
// 0 stands for what the cube lacks.
std::vector<QmdsId> decodeContext(const Connection& connection, const std::string& context);

// Lists end with 0 for the data server.
std::vector<QmdsId> ended(std::span<const QmdsId> ids);

}  // namespace cube
