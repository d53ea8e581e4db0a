// Charts of random figures, names and sizes: what must hold for each of them.
#include <cmath>
#include <random>

#include <gtest/gtest.h>

#include "client/charts/layer/scene.h"

namespace charts {
namespace {

constexpr page::Size Letter{6, 15};

std::string written(double value, int decimals) {
    char text[400];
    std::snprintf(text, sizeof text, "%.*f", decimals, value);
    return std::string(text).substr(0, 24);
}

ChartSpec randomChart(std::mt19937& random) {
    const auto from = [&](int least, int most) { return std::uniform_int_distribution(least, most)(random); };
    ChartSpec chart{.shape = static_cast<Shape>(from(0, 6))};
    const bool hasTwo = chart.shape == Shape::BarsAndLine || chart.shape == Shape::Points;
    const bool isByGroup = chart.shape == Shape::Slices || chart.shape == Shape::Points;
    chart.groups = from(0, 5) == 0 ? from(100, 1000) : from(1, 20);
    const int series = chart.shape == Shape::Slices ? 1 : hasTwo ? 2 : from(1, 12);
    const double size = std::pow(10, from(-6, 12));
    for (int i = 0; i < series * chart.groups; ++i)
        chart.figures.push_back(from(0, 9) == 0 ? Missing : size * from(from(0, 1) * -100, 100));
    const auto name = [&] {
        return std::string(static_cast<std::size_t>(from(0, 4) == 0 ? from(10, 60) : from(1, 9)), 'm');
    };
    for (int i = 0; i < (isByGroup ? chart.groups : series); ++i)
        chart.series.push_back({.label = name(), .fill = page::Tone::Text});
    std::vector<Heading> inner, outer;
    for (int i = 0; i < chart.groups; ++i) inner.push_back({name(), i, 1, from(0, 5) == 0, from(0, 1) == 0});
    for (int i = 0; i < chart.groups; i += 3) outer.push_back({name(), i, std::min(3, chart.groups - i)});
    if (!isByGroup && from(0, 2) == 0) chart.headings.push_back(outer);
    chart.headings.push_back(inner);
    chart.isUpright = chart.shape != Shape::Bars || from(0, 2) > 0;
    chart.title = from(0, 1) == 0 ? name() : "";
    chart.groupTitle = from(0, 3) == 0 ? name() : "";
    for (ChartAxis& axis : chart.axes)
        axis = {.title = name(), .side = static_cast<ChartAxis::Side>(from(0, 2)), .text = written};
    chart.valuePlace = static_cast<ChartSpec::ValuePlace>(from(0, 2));
    chart.valueText = [](int row, int group) { return std::to_string(row * 1000 + group); };
    chart.wrapsLabels = from(0, 1) == 0;
    chart.cutsLabels = from(0, 1) == 0;
    chart.pie.hasLeaders = from(0, 1) == 0;
    chart.statistics = {{.caption = name(), .heights = {size}}};
    return chart;
}

// Corners of a text as it stands there.
std::array<std::pair<double, double>, 4> corners(const Label& label) {
    const double x = (label.place.left + label.place.right) / 2.0, y = (label.place.top + label.place.bottom) / 2.0;
    const double w = label.place.width() / 2.0, h = label.place.height() / 2.0;
    const double sine = label.isSlanted ? std::sqrt(0.5) : 0, cosine = label.isSlanted ? std::sqrt(0.5) : 1;
    std::array<std::pair<double, double>, 4> result;
    const double offsets[4][2] = {{-w, -h}, {w, -h}, {w, h}, {-w, h}};
    for (int i = 0; i < 4; ++i)
        result[static_cast<std::size_t>(i)] = {x + offsets[i][0] * cosine + offsets[i][1] * sine,
                                               y - offsets[i][0] * sine + offsets[i][1] * cosine};
    return result;
}

// Two rectangles touch unless a line along one of their sides parts them.
bool touch(const Label& a, const Label& b) {
    const auto one = corners(a), other = corners(b);
    for (const auto& shape : {one, other})
        for (std::size_t i = 0; i < 2; ++i) {
            const double dx = shape[i + 1].first - shape[i].first, dy = shape[i + 1].second - shape[i].second;
            const auto range = [&](const auto& points) {
                double least = 1e30, most = -1e30;
                for (const auto& [x, y] : points)
                    least = std::min(least, x * dx + y * dy), most = std::max(most, x * dx + y * dy);
                return std::pair(least, most);
            };
            const auto [from, to] = range(one);
            const auto [begin, end] = range(other);
            const double slack = 1e-6 * (std::abs(to) + std::abs(end) + 1);
            if (to <= begin + slack || end <= from + slack) return false;
        }
    return true;
}

TEST(SceneTest, TextsOfRandomChartsNeverTouchAndStayInTheirRoom) {
    std::mt19937 random(7);
    const page::Surface surface = page::Surface::measuring(Letter);
    for (int round = 0; round < 1500; ++round) {
        const ChartSpec chart = randomChart(random);
        const int width = std::uniform_int_distribution(30, 1600)(random),
                  height = std::uniform_int_distribution(20, 1000)(random);
        const page::Rect room{7, 5, 7 + width, 5 + height};
        const Scene scene = layOut(chart, surface, room);
        SCOPED_TRACE(testing::Message() << "round " << round << ", shape " << int(chart.shape) << ", " << chart.groups
                                        << " groups, " << width << " x " << height);
        for (std::size_t i = 0; i < scene.labels().size(); ++i) {
            const Label& label = scene.labels()[i];
            ASSERT_EQ(label.bounds() & room, label.bounds()) << label.text;
            for (std::size_t j = 0; j < i; ++j)
                ASSERT_FALSE(touch(label, scene.labels()[j])) << label.text << " and " << scene.labels()[j].text;
        }
    }
}

TEST(SceneTest, FiguresAreAsLongAsTheirValuesAndAreFoundThere) {
    std::mt19937 random(11);
    const page::Surface surface = page::Surface::measuring(Letter);
    int found = 0;
    for (int round = 0; round < 400; ++round) {
        ChartSpec chart = randomChart(random);
        chart.valuePlace = ChartSpec::ValuePlace::Nowhere;
        const Scene scene = layOut(chart, surface, {0, 0, 1200, 800});
        const AxisScale scale = scene.scale(0);
        for (int series = 0; series < chart.seriesCount(); ++series)
            for (int group = 0; group < std::min(chart.groups, 30); ++group) {
                const Node node{Element::Figure, series, group};
                const page::Rect place = scene.outline(node);
                const bool isMissing = std::isnan(chart.at(series, group)) && chart.shape != Shape::Points;
                EXPECT_FALSE(isMissing && !place.isEmpty());
                if (place.isEmpty()) continue;
                const page::Point middle{(place.left + place.right) / 2, (place.top + place.bottom) / 2};
                if (chart.shape == Shape::Slices) continue;  // the middle of a rectangle round it may lie elsewhere
                EXPECT_TRUE(scene.at(middle)) << "shape " << int(chart.shape);
                if (chart.shape != Shape::Bars) continue;
                const int length = chart.isUpright ? place.height() : place.width();
                const int whole = chart.isUpright ? scene.plot().height() : scene.plot().width();
                const double share = std::abs(scale.share(chart.at(series, group)) - scale.share(0));
                ASSERT_NEAR(length, std::max(1.0, share * whole), 1.01);
                if (chart.groups > 20) continue;
                ASSERT_EQ(scene.at(middle), node);
                ++found;
            }
    }
    EXPECT_GT(found, 1000);
}

}  // namespace
}  // namespace charts
