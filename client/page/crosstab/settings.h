// What a report's user has chosen for one crosstab.
#pragma once

#include <cstdint>
#include <string>

#include <pugixml.hpp>

#include "client/formats/font.h"
#include "client/formats/pattern.h"
#include "client/grid/terms.h"

namespace page {

enum class CrosstabLayout : std::uint8_t {
    Standard,  // a column of headings for each level
    Outline,   // one for all; a group's line has its total
    Indented,  // one for all; the total has a line of its own
};

struct CrosstabSettings {
    int firstRow = 0, firstColumn = 0;
    int floatingRowBoundary = -1;  // so many columns stand before the headings of the rows; -1: none
    int indent = 0;                // of summaries: 0 none, 1 to the left, 2 to the right
    CrosstabLayout layout = CrosstabLayout::Standard;
    std::string rowSummaryText, columnSummaryText;
    bool showRowSummary = true, showColumnSummary = true, showNestedSummaries = true;
    bool headingLines = true, cellLines = true, rowDetailLines = true, columnDetailLines = true;
    bool indentsLabels = true;
    bool ownRowSummary = false, ownColumnSummary = false;  // text and font below are used
    bool showSets = false;
    int setsPattern = 7;
    bool wrapsRows = true, wrapsIndentedRows = false;
    formats::Font rowSummaryFont, columnSummaryFont;

    // As attributes, which are left out where they are as usual. What is missing or can't be is as usual.
    void write(pugi::xml_node element) const;
    void read(pugi::xml_node element);

    bool operator==(const CrosstabSettings&) const = default;
};

}  // namespace page
