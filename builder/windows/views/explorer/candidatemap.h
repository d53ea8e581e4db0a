// The candidates of a package as a dimension map: what could become dimensions and levels, each with a box to tick.
#pragma once

#include <map>

#include "builder/modelaccess/candidates.h"
#include "builder/windows/views/map/mapcontents.h"

namespace windows {

using namespace modelaccess;

class CandidateMap {
  public:
    // With a measure those levels have this colour for which it has values.
    MapContents contents(const std::vector<DimensionCandidate>& dimensions, const MeasureCandidate* scope, QRgb colour);

    struct Place {
        DimensionCandidate* dimension = nullptr;
        LevelCandidate* level = nullptr;  // none: the heading
    };
    Place find(std::vector<DimensionCandidate>& dimensions, const MapItem& item) const;

  private:
    std::uint32_t idOf(const LevelCandidate& level);
    std::uint32_t idOf(const DimensionCandidate& dimension);

    std::map<std::string, std::uint32_t> ids_;  // an item keeps its id while candidates come and go
};

}  // namespace windows
