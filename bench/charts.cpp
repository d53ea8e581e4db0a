// Lays out and paints charts of 1,000 x 12 values on 1,600 x 1,000 pixels, and scrolls them by a page: how long each
// kind takes, and what part of a frame at 60 a second that is.
#include <cmath>
#include <cstdio>

#include <QGuiApplication>
#include <QImage>

#include "bench/measure.h"
#include "client/charts/layer/scene.h"
#include "client/formats/palette.h"
#include "desktop/palette.h"

namespace {

using charts::ChartSpec;
using charts::Shape;

constexpr int Groups = 1000, Series = 12;
// About 16.7, so a chart that takes 8.3 ms is shown as 0.50 of a frame.
constexpr double Frame = 1000.0 / 60;  // milliseconds

// Bars with a line and points get two series, the other shapes twelve: 1,000 groups make 2,000 or
// 12,000 figures. The sine and the remainder keep the figures between 100 and 1,996, so none is
// negative.
ChartSpec chart(Shape shape, int groups) {
    const bool hasTwo = shape == Shape::BarsAndLine || shape == Shape::Points;
    const int series = hasTwo ? 2 : Series;
    ChartSpec chart{.shape = shape, .groups = groups};
    for (int i = 0; i < series * groups; ++i) chart.figures.push_back(1000 + 900 * std::sin(i * 0.7) + i % 97);
    // Points get an entry for each group instead of each series, so 1,000 of them for the whole
    // chart. The colours repeat after 16.
    for (int i = 0; i < (shape == Shape::Points ? groups : series); ++i) {
        const page::FigureColor color{formats::palette(0)[static_cast<std::size_t>(i % 16)]};
        chart.series.push_back({.label = "Row " + std::to_string(i), .fill = color, .line = color});
    }
    chart.headings.emplace_back();
    for (int i = 0; i < groups; ++i) chart.headings.back().push_back({"Column " + std::to_string(i), i});
    // Labels drop the fraction rather than round it: 1234.7 becomes 1234.
    for (charts::ChartAxis& axis : chart.axes)
        axis = {.title = "Revenue", .text = [](double value, int) { return std::to_string(static_cast<int>(value)); }};
    return chart;
}

}  // namespace

int main(int count, char** arguments) {
    // Qt reads this when the application object is made, so it has to be set before that. No
    // display is needed then.
    qputenv("QT_QPA_PLATFORM", "offscreen");
    const QGuiApplication program(count, arguments);
    QImage image(1600, 1000, QImage::Format_RGB32);
    // Layout and painting are timed together, and nothing of the layout is kept for the next
    // round. The fill covers what the previous chart left in the shared image.
    const auto show = [&](const ChartSpec& chart) {
        page::Surface surface(image, page::Target::Screen, page::Theme(desktop::lightColours()), page::Scale::screen());
        surface.fill({0, 0, 1600, 1000}, page::Tone::Ground);
        charts::layOut(chart, surface, {0, 0, 1600, 1000}).draw(surface);
    };
    constexpr std::pair<const char*, Shape> shapes[] = {{"clusters", Shape::Bars},
                                                        {"stacks", Shape::Stack},
                                                        {"lines", Shape::Lines},
                                                        {"correlation", Shape::BarsAndLine},
                                                        {"points", Shape::Points}};  // the others never show so many
    for (const auto& [name, shape] : shapes) {
        // The page is a chart of its own with 100 groups, so its time shows what is left when only
        // the visible part is laid out.
        const ChartSpec whole = chart(shape, Groups), page = chart(shape, 100);
        // The seconds are turned into milliseconds here, the unit that Frame has.
        const double all = 1000 * bench::medianThreadSeconds([&] { show(whole); }),
                     scrolled = 1000 * bench::medianThreadSeconds([&] { show(page); });
        std::printf("%-12s %6.1f ms, %.2f of a frame; a page of 100 %6.1f ms, %.2f\n", name, all, all / Frame, scrolled,
                    scrolled / Frame);
    }
}
