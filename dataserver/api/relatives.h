// The categories that hang above or below another one.
#pragma once

#include <vector>

#include "dataserver/api/records.h"

namespace qmds::api {

// qmdsGetChildren or qmdsGetParents.
using RelativesFunction = QmdsStatus (*)(QmdsConnection, QmdsId, QmdsId*, std::uint16_t, std::uint8_t, std::uint16_t*);

// Appends the direct relatives, all of them.
QmdsStatus readRelatives(RelativesFunction read, QmdsConnection connection, QmdsId category, bool mainLinks,
                         std::vector<QmdsId>& relatives);
// The category itself, then all above or below it over main and alternate links: the nearest first, each once.
QmdsStatus collectRelatives(RelativesFunction read, QmdsConnection connection, QmdsId category,
                            std::vector<QmdsId>& found);

}  // namespace qmds::api
