// All that a user can choose for one chart. Charts of every kind share this struct; each uses what it has a use for,
// and keeps the rest, so a display that becomes another kind and back looks as before.
//
//     ChartSettings settings = newSettings(Kind::Clustered);
//     settings.hasDepth = false;
//
// Sizes, angles and numbers are those that files hold.
#pragma once

#include <array>
#include <cstdint>
#include <string>

#include "client/charts/layer/spec.h"
#include "client/formats/font.h"

namespace charts {

// As files number them.
enum class Kind : std::uint8_t {
    Pie = 1,
    Bar3D,
    SimpleBar,
    Clustered,
    Stacked,
    SimpleLine,
    MultiLine,
    Correlation,
    Scatter,
};

enum class Ground : std::uint8_t { None, Solid, Pattern, Wash, Picture };

// One of the five texts that have a font: TextPart numbers them.
struct TextElement {
    bool usesDefaultFont = true;
    formats::Font font;  // its own
    bool fits = true;    // may become smaller
    std::string text;    // a title in place of the usual one
    bool operator==(const TextElement&) const = default;
};

struct GridSettings {
    bool isShown = true, isAutomatic = true;  // else with `lines` between the ends
    int style = 1;
    int lines = 5;
    bool operator==(const GridSettings&) const = default;
};

struct ScaleSettings {
    bool isManual = false;
    double most = 10'000'000, least = 0;
    int side = 0;  // 0 left or below, 1 right or above, 2 on both sides
    bool operator==(const ScaleSettings&) const = default;
};

enum class Statistic : std::uint8_t { Minimum, Maximum, Mean, Deviation, Logarithmic, Custom1, Custom2, Linear };
inline constexpr std::size_t StatisticCount = 8;
struct StatisticSettings {
    bool isShown = false;
    std::string caption;  // empty: the usual one
    int style = 0;        // as page::Dashes
    formats::Color color = formats::Black;
    double value = 0;  // of the user's own lines
    bool operator==(const StatisticSettings&) const = default;
};

struct ScrollSettings {
    bool scrolls = true;
    int mostVisible = 8, mostPrinted = 8;
    int first = 0;
    bool keepsSummary = true;  // in sight
    bool operator==(const ScrollSettings&) const = default;
};

struct ChartSettings {
    bool isVisible = true;
    bool isUpright = true;
    bool hasDepth = true;
    int depthSize = 40, depthAngle = 45;
    int pieDepthSize = 40, pieTilt = 30;

    // ---- What is shown
    bool showsRowSummary = true, showsColumnSummary = true;
    bool hidesRanks = true;
    bool showsValues = false;
    int valuesPlace = 0;  // 0 in the middle, 4 outside
    bool showsTies = true;
    int groupSpacing = 20, barSpacing = 20;

    // ---- Lines
    bool showsMarkers = true;
    int markerSize = 600, markerShape = static_cast<int>(Marker::Square);

    // ---- Pies
    bool isClockwise = false, showsFeelers = false, showsSliceLabels = true, sortsSlices = true;
    int pieTurn = 0;

    // ---- Texts and scales
    std::array<TextElement, static_cast<std::size_t>(TextPart::Count)> texts{};
    int labelFit = 0;  // 1 wrapped, 2 cut to labelLength characters, 3 cut to their room
    int labelLength = 20;
    bool drawsFromZero = true;
    std::array<ScaleSettings, 2> scales{};
    std::array<GridSettings, 3> grids{};  // of the first scale, the second one, and the depth of 3-D bars
    bool secondScaleFollows = false;      // looks as the first one
    std::array<StatisticSettings, StatisticCount> statistics{};
    ScrollSettings scrolling;  // of the groups

    // ---- Behind the chart, and behind its plot
    Ground ground = Ground::None;
    formats::Color groundColor = formats::White, groundInk = formats::Black;
    int groundPattern = 6;
    formats::Color washFrom = formats::rgb(0, 0, 128), washTo = formats::rgb(0, 0, 255);
    int washDirection = 1;
    std::string picture;      // where it was found
    std::string pictureData;  // what it holds
    int pictureScale = 1;     // 0 in its own size, 1 stretched, 4 tiled
    bool fillsPlot = false;
    formats::Color plotColor = formats::White, plotInk = formats::Black;
    int plotPattern = 0;

    // ---- 3-D bars
    int viewAngle = 1;  // the preset; 0: the user's own view
    View view;
    int riserShape = 0;
    std::array<int, 3> riserSize{40, 40, 40};
    bool risersShowPatterns = false;

    bool operator==(const ChartSettings&) const = default;
};

// With which a chart of a kind begins.
ChartSettings newSettings(Kind kind);

}  // namespace charts
