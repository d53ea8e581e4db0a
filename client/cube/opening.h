// The way to an open cube: find it, sign on, unpack it, open it, look at its state, refresh it when it is a part of a
// cube that was built anew. What the data server tells at once comes with it.
#pragma once

#include <memory>
#include <vector>

#include "client/cube/connection.h"
#include "client/cube/cube.h"
#include "platform/result.h"

namespace cube {

struct Opened {
    std::unique_ptr<Connection> connection;
    Source source;
    QmdsCubeInfo info{};
    QmdsCubeStatus status{};
    Abilities abilities;
    std::vector<QmdsDimension> dimensions;
    std::vector<QmdsLevel> levels;
    std::vector<QmdsMeasure> measures;
    std::vector<QmdsCurrency> currencies;
};

// All of the way. Throws CubeError.
Opened open(const DataServer& server, const OpenRequest& request, CubeHost& host);

// Where the cube is: as it was asked for, where it was moved to, or what the user chose instead. Throws CubeError when
// there is none.
Source findCube(const DataServer& server, const OpenRequest& request, CubeHost& host);
// What the user chooses in place of a cube; he has been told why. Throws CubeError when he gives up, and `failure` when
// nobody can be asked.
Source chooseInstead(const CubeChoice& choice, const CubeError& failure, CubeHost& host);

// The open itself. `ownClass`: the user class when the host has no sign-on for this cube.
enum class Packed : bool { StaysSo, IsUnpacked };
platform::Result<Opened, ServerError> connect(const DataServer& server, const Source& source, CubeHost& host,
                                              Packed packed = Packed::IsUnpacked, const std::string& ownClass = {});

// What the header of an opened cube tells, in pairs of a key and its value. A damaged one tells nothing.
Abilities readAbilities(const std::uint8_t* header, bool savesAsCube);

// A part of another cube (Cube::extract) as that one is today, if it changed and the user wants it; else as it was
// given.
Opened refreshed(const DataServer& server, Opened part, CubeHost& host);

}  // namespace cube
