// The paper on which a report is printed, and its margins. Lengths are tenths of a millimetre, sizes of pages
// hundredths of an inch.
#pragma once

#include <cstdint>

#include <pugixml.hpp>

#include "client/report/printchoice.h"
#include "client/support/archive.h"
#include "client/support/region.h"

namespace report {

inline constexpr float TenthsInAnInch = 254;

// As printers number and measure it: upright, whatever its orientation is. Letter is what a report has without a
// printer.
struct Paper {
    enum Orientation : std::int16_t { Portrait = 1, Landscape = 2 };

    std::int16_t type = 1;
    std::int16_t width = 2159, length = 2794;
    std::int16_t orientation = Portrait;
    std::int16_t source = 0;

    bool operator==(const Paper&) const = default;
};

struct Margins {
    float left = 127, right = 127, top = 254, bottom = 254;
    bool operator==(const Margins&) const = default;
};

struct PageSize {
    int width = 0, height = 0;
    bool operator==(const PageSize&) const = default;
};

struct PageLayout {
    Paper paper;
    Margins margins;
    PrintChoice printing;

    bool operator==(const PageLayout&) const = default;

    PageSize sheet() const;
    PageSize printable(Paper::Orientation orientation) const;
    PageSize printable() const { return printable(static_cast<Paper::Orientation>(paper.orientation)); }

    // The element `PageLayout` in `ChartLayout`, where it differs from that of a new report. Reading throws
    // support::ReadError.
    void write(pugi::xml_node report) const;
    void read(pugi::xml_node report);
    void write(support::ArchiveWriter& archive) const;
    void read(support::ArchiveReader& archive);
};

// Whether lengths are shown in centimetres; else in inches.
bool isMetric(const support::Region& region);

}  // namespace report
