// The way to an open cube, and what the data server tells of it at once.
#pragma once

#include <vector>

#include "client/cube/cube.h"
#include "dataserver/api/qmds.h"

namespace cube {

// A cube as its open leaves it. The connection is the taker's to close.
struct Opened {
    QmdsConnection connection = 0;
    Source source;
    QmdsCubeInfo info{};
    QmdsCubeStatus status{};
    std::vector<QmdsDimension> dimensions;
    std::vector<QmdsLevel> levels;
    std::vector<QmdsMeasure> measures;
    std::vector<QmdsCurrency> currencies;
};

// Throws CubeError.
Opened open(const DataServer& server, const OpenRequest& request, CubeHost& host);

}  // namespace cube
