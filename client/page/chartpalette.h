// The colours and patterns from which the charts of a report take theirs. In files only what differs from new reports:
//
//   <ChartLayout ColorsAsPatterns="true"> <CustomColor Idx="3" Value="255"/> <PatternIDs Idx="0" Value="12"/>
#pragma once

#include <array>

#include <pugixml.hpp>

#include "client/formats/palette.h"

namespace page {

struct ChartPalette {
    formats::Palette colors = formats::palette(0);
    // Neighbours can be told apart.
    std::array<int, 16> patterns{9, 1, 5, 7, 10, 3, 8, 12, 6, 13, 11, 15, 17, 14, 19, 18};
    bool showsPatterns = false;  // in place of colours

    void write(pugi::xml_node layout) const;
    void read(pugi::xml_node layout);  // what is missing or damaged is as in new reports
    bool operator==(const ChartPalette&) const = default;
};

}  // namespace page
