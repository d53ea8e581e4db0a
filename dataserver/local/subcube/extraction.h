// Takes a part of an open cube away as a cube of its own.
#pragma once

#include <cstddef>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "dataserver/api/records.h"
#include "dataserver/local/errors.h"

namespace local {

class CubeConnection;

struct Target {
    std::string path, description;
    bool mayBeWhole = false;
    bool isControl = false;                 // only what a virtual cube has beside its members
    std::vector<std::size_t> members = {};  // for a control cube: the members that take part
    std::vector<std::pair<std::uint32_t, std::string>> memberFiles = {};  // and by their heads where these lie
    std::uint32_t creationStamp = 0;  // of the cube that was asked for its part; 0: it has none
};

// At most one category of each dimension. A failed extraction leaves no file; SpecialReplaced comes with a complete
// cube.
Result<> extract(CubeConnection& source, std::span<const QmdsId> categories, const Target& target);
Result<> extractVirtual(CubeConnection& source, std::span<const QmdsId> categories, const Target& target);

}  // namespace local
