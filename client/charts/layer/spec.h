// A chart as the layer is told it: figures, names, scales and looks, but no report.
//
//     ChartSpec chart;
//     chart.shape = Shape::Bars;
//     chart.groups = 4;
//     chart.figures = {43, 42, 33, 39, 40, 49, 42, 58};
//     chart.series = {{.label = "Notebooks", .fill = page::FigureColor{palette[0]}}, ...};
//     chart.headings = {{{"Q1", 0}, {"Q2", 1}, {"Q3", 2}, {"Q4", 3}}};
//     const Scene scene = layOut(chart, surface, room);
//
// A series is a row of the report, a group one of its columns. All numbers count what is shown. Sizes are pixels at 96
// dots an inch.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <limits>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "client/charts/layer/scale.h"
#include "client/charts/layer/view.h"
#include "client/formats/font.h"
#include "client/page/surface.h"

namespace charts {

inline constexpr double Missing = std::numeric_limits<double>::quiet_NaN();

enum class Shape : std::uint8_t {
    Slices,       // of a pie; one series
    Bars,         // side by side
    Stack,        // one bar for each group, its series one above another
    Lines,        //
    BarsAndLine,  // the first series as bars, the second one as a line on the second scale
    Points,       // one for each group: upwards the first series, across the second one
    Field,        // bars that stand on a floor
};

// As reports number them; the last two only stand in turn with others.
enum class Marker : std::uint8_t {
    None = 0,
    Circle = 4,
    Diamond = 5,
    PointUp = 8,
    Star = 11,
    PointDown = 16,
    Square = 24,
    House = 27,
    Plus = 253,
    Cross = 254,
    InTurn = 255,
};

// How the figures of a series are drawn; those of pies and points have a look for each group.
struct SeriesLook {
    std::string label{};
    page::Fill fill{};
    page::Stroke outline = page::NoStroke;  // of what is filled as the ground is
    page::Ink line = page::Tone::Text;      // of a line and its markers
    int width = 2;
    page::Dashes dashes = page::Dashes::None;
    Marker marker = Marker::Square;
};

struct Heading {
    std::string text;
    int first = 0, count = 1;  // of the groups below it
    bool isTotal = false, isDate = false;
};

struct ChartAxis {
    enum class Side : std::uint8_t { Near, Far, Both };  // left or below, right or above

    std::string title{};
    std::optional<AxisScale> scale{};  // none: as the figures need it
    bool hasLabels = true, hasGrid = true;
    Side side = Side::Near;
    std::function<std::string(double value, int decimals)> text{};
};

// The texts of a chart that have a font of their own.
enum class TextPart : std::uint8_t { RowTitle, Groups, FirstScale, SecondScale, Values, Count };
struct TextLook {
    formats::Font font{};
    bool shrinks = true;  // rather than being slanted or cut
    bool isShown = true;
};

// A figure that an exception gave a look.
struct PointLook {
    int series = 0, group = 0;
    page::Fill fill{};
};

struct StatisticsLine {
    std::string caption{};
    formats::Color color = 0;
    page::Dashes dashes = page::Dashes::None;
    std::vector<double> heights{};  // one for all groups, or one for each
};

struct PieLook {
    int turn = 0;  // in degrees, from the top on
    bool isClockwise = false;
    int tilt = 0;
    bool hasLeaders = false, hasLabels = true, hasValues = true;
};

struct ChartSpec {
    Shape shape = Shape::Bars;
    bool isUpright = true;

    int groups = 0;
    std::vector<double> figures{};  // series by series; Missing where there is no number
    std::vector<SeriesLook> series{};
    std::vector<std::vector<Heading>> headings{};  // of the groups, the outermost level first
    std::string title{}, groupTitle{};             // the row's name, where one row is shown; that of the columns
    std::string emptyText{};                       // stands alone where there are no rows or columns

    std::array<ChartAxis, 2> axes{};
    std::array<TextLook, static_cast<std::size_t>(TextPart::Count)> texts{};
    bool wrapsLabels = false, cutsLabels = false;
    bool hasTies = true;  // brackets that hold the labels of a group together

    enum class ValuePlace : std::uint8_t { Nowhere, Middle, Outside };
    ValuePlace valuePlace = ValuePlace::Nowhere;
    std::function<std::string(int series, int group)> valueText{};

    std::vector<PointLook> points{};
    std::vector<StatisticsLine> statistics{};

    int groupSpacing = 20, barSpacing = 20;  // percent of their room that stay free
    int markerSize = 6;
    int depth = 0, depthAngle = 45;
    PieLook pie{};
    View view{};
    std::array<int, 2> barSize{60, 60};              // percent of its cell that a bar on a floor fills, across and down
    std::vector<bool> faintSeries{}, faintGroups{};  // bars on a floor that let others through
    page::Fill ground{}, plotGround{};

    int seriesCount() const { return groups == 0 ? 0 : static_cast<int>(figures.size()) / groups; }
    double at(int series, int group) const {
        return figures[static_cast<std::size_t>(series) * static_cast<std::size_t>(groups) +
                       static_cast<std::size_t>(group)];
    }
    const TextLook& text(TextPart part) const { return texts[static_cast<std::size_t>(part)]; }
    // Pies and points have a look for each group.
    const SeriesLook& look(int series, int group) const {
        const bool byGroup = shape == Shape::Slices || shape == Shape::Points;
        return this->series[static_cast<std::size_t>(byGroup ? group : series) % this->series.size()];
    }
};

// Of what stands on one of the two scales; empty without any number. Stacks reach as far as their sums.
Range valueRange(Shape shape, std::span<const double> figures, int groups, int axis);

}  // namespace charts
