// What a user's preferences settle for his reports. The defaults are those of a program without preferences.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

#include "client/formats/formatlist.h"
#include "client/grid/settings.h"
#include "client/grid/terms.h"
#include "client/support/region.h"

namespace report {

// What becomes of the steps back when there are as many as the user wants.
enum class WhenFull : std::uint8_t { DropOldest, ForgetAll, AskToSave };

struct ReportOptions {
    // ---- New reports
    grid::Mode mode = grid::Mode::Explorer;
    grid::Settings settings = {};
    formats::Defaults looks = {};
    bool sharesDimensionLine = false;

    // ---- All reports
    support::Region region = support::Region::user();
    std::size_t undoSteps = 50;
    WhenFull whenFull = WhenFull::DropOldest;
    bool recovers = false;          // changes also go to a recovery file
    bool refreshesSubcubes = true;  // parts of cubes that were built anew, when they are opened
    // Where reports and cubes are looked for that aren't where they should be.
    std::vector<std::string> reportFolders = {}, cubeFolders = {};
};

}  // namespace report
