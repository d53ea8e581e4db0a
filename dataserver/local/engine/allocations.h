// What a measure has below some category: values of its own, none, those of the category above, or its share of them.
#pragma once

#include <cstdint>
#include <vector>

#include "dataserver/local/engine/cellrequest.h"

namespace local {

enum class Below : std::uint8_t { Own, Missing, Same, Shared };
Result<Below> valuesBelow(CubeConnection& cube, std::uint32_t measure, std::uint32_t category);

// The regular categories that a special one or a group stands for, each once and none below another.
Result<std::vector<std::uint32_t>> membersOf(CubeConnection& cube, const Coordinate& special);

}  // namespace local
