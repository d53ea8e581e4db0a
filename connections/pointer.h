// Pointer files: small `.mdc` files that lead to a cube elsewhere. Whoever opens one gets the figures of that cube.
//
//     savePointer("/cubes/sales.mdc", sales, {});
//
// The data server reads and writes them, so a Session must live. A new version takes the old one's place at once and
// whole: a full disk or a killed program leaves the old one.
#pragma once

#include <string>

#include "connections/connection.h"
#include "platform/result.h"

namespace connections {

struct Pointer {
    Connection connection;     // its name is the description
    std::string drillTargets;  // reports behind the figures, as a text of the data server
};

platform::Result<Pointer> readPointer(const std::string& path);
// Refuses to write over anything that is no pointer file, and to point to a local cube: such a file would lead to
// itself. That failure has the number NoPointerToFile.
inline constexpr int NoPointerToFile = 4;
platform::Result<void> savePointer(const std::string& path, const Connection& connection,
                                   const std::string& drillTargets = {});

}  // namespace connections
