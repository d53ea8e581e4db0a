// What is printed of a report and how: the user's choices for paper, and others for PDF files.
#pragma once

#include <cstdint>
#include <vector>

#include <pugixml.hpp>

#include "client/support/archive.h"

namespace report {

struct PrintStyle {
    bool isPageLayout = false;  // the page as it is laid out; else the displays, each on pages of its own
    bool entireReport = true;   // all displays, not only the selected ones
    // On every page again:
    bool axesOnAllPages = false;
    bool summaryRowOnAllPages = false;
    bool summaryColumnOnAllPages = false;
    bool titleOnAllPages = false;

    bool withLegends = true;
    bool colorsAsPatterns = false;
    bool substitutesFonts = true;  // in PDF files

    bool operator==(const PrintStyle&) const = default;
};

// Which rows and layers are printed.
struct PrintRange {
    enum Type : std::int32_t { Current = 0, Chosen = 2 };

    std::int32_t type = Current;
    std::int32_t optionsType = Current;  // of the page on which it is chosen
    bool allRows = false, allLayers = false;
    std::vector<std::int32_t> layers = {}, rows = {};  // their positions
    static std::vector<std::int32_t> allOf(std::int32_t count);

    bool operator==(const PrintRange&) const = default;
};

struct PrintChoice {
    PrintStyle style;
    PrintRange range;

    bool operator==(const PrintChoice&) const = default;

    // The elements `ReportStyle` and `ReportRange`, where they differ from a new report. Throws support::ReadError.
    void write(pugi::xml_node pageLayout) const;
    void read(pugi::xml_node pageLayout);
    // In archives; the texts' fonts aren't in it.
    void write(support::ArchiveWriter& archive) const;
    void read(support::ArchiveReader& archive);
};

// The choices for PDF files, as a new report has them and archives hold them.
struct PdfChoice : PrintChoice {
    PdfChoice() { range = {.type = PrintRange::Chosen, .allRows = true, .allLayers = true}; }
    bool allLayers = false, allRows = false;

    void write(support::ArchiveWriter& archive) const;
    void read(support::ArchiveReader& archive);
};

}  // namespace report
