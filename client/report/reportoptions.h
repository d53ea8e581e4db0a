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

// A title, header or footer with which new reports begin. Its text is mark-up, as the library of texts writes it.
struct PreferredText {
    struct Picture {
        std::string file;
        int top = 0, left = 0, bottom = 100, right = 100;
        int align = 3;  // 0 in the middle, 1 left, 2 right, 3 where its place says
        bool operator==(const Picture&) const = default;
    };
    std::string markup;
    std::string font = "Arial, 10, 0";  // of what is typed first: face, points, colour
    std::vector<Picture> pictures;
    bool operator==(const PreferredText&) const = default;
};
struct PreferredTexts {
    PreferredText title, header, footer;
    bool extendsPdfTitle = true;  // in PDF files by the dimension line and the default measure
    bool operator==(const PreferredTexts&) const = default;
};

struct ReportOptions {
    // ---- New reports
    grid::Mode mode = grid::Mode::Explorer;
    grid::Settings settings = {};
    formats::Defaults looks = {};
    bool sharesDimensionLine = false;
    PreferredTexts texts = {};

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
