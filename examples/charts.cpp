// Paints a wall of charts: each kind, and what becomes of them when figures are missing, names long and rooms small.
//
//   charts FILE.png [--dark] [--patterns] [--density 2]
#include <cmath>
#include <cstdio>

#include <QCommandLineParser>
#include <QGuiApplication>
#include <QImage>

#include "client/charts/layer/scene.h"
#include "client/formats/palette.h"
#include "desktop/palette.h"

namespace {

using charts::ChartSpec;
using charts::Missing;
using charts::Shape;

const std::vector<std::string> rows{"Notebooks", "Pens", "Paper", "Ink", "Cards"};
const std::vector<std::string> quarters{"2024 Q1", "2024 Q2", "2024 Q3", "2024 Q4"};
const std::vector<std::string> months{"Jan", "Feb", "Mar", "Apr", "May", "Jun",
                                      "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};
const std::vector<double> sales{43255, 42233, 32969, 38888, 40321, 49040, 41654, 58112, 20651, 22494,
                                24436, 24007, 23972, 34419, 27510, 27767, 55021, 40525, 47543, 47238};

std::string written(double value, int decimals) {
    return QLocale(QLocale::English).toString(value, 'f', decimals).toStdString();
}

bool showsPatterns = false;

charts::SeriesLook look(int index, const std::string& label) {
    const page::FigureColor color{formats::palette(0)[static_cast<std::size_t>(index % 16)]};
    charts::SeriesLook look{.label = label, .fill = color, .line = color};
    if (showsPatterns) {
        look.fill = formats::Pattern{.style = index + 1};
        look.outline = {.ink = page::Tone::Text};
    }
    return look;
}

ChartSpec chart(Shape shape, std::vector<double> figures, const std::vector<std::string>& groups,
                const std::string& measure = "Revenue", bool areDates = false) {
    ChartSpec chart{.shape = shape, .groups = static_cast<int>(groups.size()), .figures = std::move(figures)};
    const bool byGroup = shape == Shape::Slices || shape == Shape::Points;
    for (int i = 0; i < (byGroup ? chart.groups : chart.seriesCount()); ++i)
        chart.series.push_back(
            look(i, byGroup ? groups[static_cast<std::size_t>(i)] : rows[static_cast<std::size_t>(i) % rows.size()]));
    std::vector<charts::Heading> headings;
    for (std::size_t i = 0; i < groups.size(); ++i)
        headings.push_back({.text = groups[i], .first = static_cast<int>(i), .isDate = areDates});
    chart.headings = {headings};
    chart.axes[0] = {.title = measure, .text = written};
    chart.axes[1] = {
        .title = "Quantity", .hasGrid = shape == Shape::Points, .side = charts::ChartAxis::Side::Far, .text = written};
    chart.valueText = [figures = chart.figures, count = chart.groups](int series, int group) {
        return written(figures[static_cast<std::size_t>(series * count + group)], 0);
    };
    return chart;
}

std::vector<double> random(int count, double from, double to, int seed) {
    std::vector<double> values;
    unsigned state = static_cast<unsigned>(seed) * 2654435761u;
    for (int i = 0; i < count; ++i) {
        state = state * 1664525u + 1013904223u;
        values.push_back(std::round(from + (to - from) * (state >> 8) / double(1 << 24)));
    }
    return values;
}

struct Shown {
    std::string name;
    ChartSpec chart;
    charts::Marks marks{};
    int columns = 4;  // of the wall's twelve
};

std::vector<Shown> kinds() {
    std::vector<Shown> all;
    all.push_back({"Clustered", chart(Shape::Bars, sales, quarters)});
    all.push_back({"Stacked", chart(Shape::Stack, sales, quarters)});
    ChartSpec profit = chart(Shape::Bars, {4200, -1800, 6100, 2500, -3400, 900, 7600, 5200, -600, 3100, 8800, 12400},
                             months, "Profit", true);
    profit.title = "Cards";
    all.push_back({"Simple bars, some below zero", profit});
    std::vector<double> lines = random(60, 5000, 22000, 3);
    lines[29] = Missing;
    ChartSpec multi = chart(Shape::Lines, lines, months, "Revenue", true);
    multi.statistics = {{.caption = "Mean", .dashes = page::Dashes::Dash, .heights = {15700}}};
    all.push_back({"Lines: a gap, the mean of the current row", multi});
    std::vector<double> two = random(12, 11000, 22000, 4);
    const std::vector<double> second = random(12, 80, 150, 5);
    two.insert(two.end(), second.begin(), second.end());
    ChartSpec correlation = chart(Shape::BarsAndLine, two, months, "Revenue", true);
    correlation.title = "Pens";
    all.push_back({"Correlation", correlation});
    ChartSpec scatter =
        chart(Shape::Points, {74000, 9000, 28000, 47000, 11500, 31000, 50000, 347, 428, 315, 438, 375, 510, 446},
              {"Address book", "Diary", "Lined notebook", "Sketchbook", "Envelopes", "Letter paper", "Wrapping paper"});
    scatter.title = "Stores";
    scatter.markerSize = 8;
    all.push_back({"Scatter", scatter});
    ChartSpec pie =
        chart(Shape::Slices, {190327, 189127, 157346, 113668, 91587}, {"Cards", "Pens", "Notebooks", "Ink", "Paper"});
    pie.title = "Stores";
    pie.pie = {.isClockwise = true, .hasLeaders = true};
    all.push_back({"Pie: feelers, values, the current slice pulled out", pie, {.currentGroup = 4}});
    all.push_back({"3-D bars", chart(Shape::Field, sales, quarters)});
    ChartSpec lying = chart(Shape::Bars, {100452, 77307, 74465, 68320, 61701, 60306, 57049, 49830, 46916},
                            {"Pencil", "Ballpoint", "Address book", "Birthday cards", "Postcards", "Playing cards",
                             "Blue ink", "Wrapping paper", "Sketchbook"});
    lying.title = "Stores";
    lying.isUpright = false;
    lying.valuePlace = ChartSpec::ValuePlace::Outside;
    all.push_back({"Lying bars, with values", lying});
    return all;
}

std::vector<Shown> states() {
    std::vector<Shown> all;
    const std::vector<double> three(sales.begin(), sales.begin() + 12);
    const charts::Node third{charts::Element::GroupLabel, charts::None, 2},
        first{charts::Element::GroupLabel, charts::None, 0};
    all.push_back({"Selected figures; the current column",
                   chart(Shape::Bars, three, quarters),
                   {.series = {true, true, false}, .groups = {false, true, true, false}, .current = {third}},
                   3});
    all.push_back({"Selected columns",
                   chart(Shape::Stack, sales, quarters),
                   {.groups = {true, false, true, false}, .labels = {first, third}},
                   3});
    all.push_back({"A selected line",
                   chart(Shape::Lines, random(36, 5000, 20000, 9), months, "Revenue", true),
                   {.series = {false, false, true}},
                   3});
    ChartSpec one = chart(Shape::Bars, {157346}, {"2024"});
    one.title = "Notebooks";
    one.valuePlace = ChartSpec::ValuePlace::Outside;
    all.push_back({"One value", one, {}, 3});
    all.push_back({"No number anywhere", chart(Shape::Bars, std::vector<double>(4, Missing), quarters), {}, 3});
    all.push_back({"No rows", {.emptyText = "Drop Bars Here"}, {}, 3});
    all.push_back({"Missing, zero and negative values",
                   chart(Shape::Bars, {12, 0, -6, 9, 8, Missing, 4, 0, Missing, 7, -3, 5}, quarters, "Profit"),
                   {},
                   3});
    ChartSpec nested =
        chart(Shape::Bars, {16, 15, 13, 43, 10, 16, 16, 42}, {"Jan", "Feb", "Mar", "Q1", "Apr", "May", "Jun", "Q2"});
    nested.title = "Notebooks";
    nested.headings[0][3].isTotal = nested.headings[0][7].isTotal = true;
    nested.headings.insert(nested.headings.begin(), {{"2024 Q1", 0, 4}, {"2024 Q2", 4, 4}});
    all.push_back({"Nested columns with ties, totals", nested, {}, 3});
    const std::vector<std::string> names{"Address books and diaries",
                                         "Birthday cards and postcards",
                                         "Paper and envelopes",
                                         "Ink",
                                         "Cartridges",
                                         "Fountain pens"};
    all.push_back({"Long labels", chart(Shape::Bars, {61, 48, 44, 30, 22, 17}, names), {}, 3});
    ChartSpec wrapped = chart(Shape::Bars, {61, 48, 44, 30, 22}, {names.begin(), names.begin() + 5});
    wrapped.wrapsLabels = true;
    all.push_back({"Long labels with \"Word wrap\"", wrapped, {}, 3});
    all.push_back({"Twelve rows", chart(Shape::Lines, random(144, 500, 14000, 12), months, "Revenue", true), {}, 3});
    ChartSpec values = chart(
        Shape::Stack, {40321, 49040, 41654, 58112, 23972, 34419, 27510, 27767, 55021, 40525, 47543, 47238}, quarters);
    values.valuePlace = ChartSpec::ValuePlace::Middle;
    values.points = {{0, 3, page::FigureColor{formats::rgb(196, 48, 43)}}};
    values.series[2].fill = page::Tone::Ground;
    values.series[2].outline = {.ink = page::Tone::StrongLine};
    all.push_back({"Values in the middle; an exception; \"Other\"", values, {}, 3});
    ChartSpec depth = chart(Shape::Bars, three, {"Q1", "Q2", "Q3", "Q4"});
    depth.depth = 40;
    all.push_back({"With depth", depth, {}, 3});
    ChartSpec pie =
        chart(Shape::Slices, {190327, 189127, 157346, 113668, 91587}, {"Cards", "Pens", "Notebooks", "Ink", "Paper"});
    pie.depth = 40;
    pie.pie.tilt = 30;
    all.push_back({"Pie with depth", pie, {.groups = {false, true, false, false, false}}, 3});
    ChartSpec many = chart(Shape::Bars, random(300, 10, 100, 2), std::vector<std::string>(300, "Somewhere"));
    all.push_back({"Three hundred groups", many, {}, 3});
    all.push_back({"Small", chart(Shape::Bars, three, quarters), {}, 1});
    all.push_back({"", chart(Shape::Slices, {3, 2, 1}, {"A", "B", "C"}), {}, 1});
    all.push_back({"", chart(Shape::Lines, random(24, 3, 9, 1), months), {}, 1});
    return all;
}

}  // namespace

int main(int count, char** arguments) {
    qputenv("QT_QPA_PLATFORM", "offscreen");
    const QGuiApplication program(count, arguments);
    QCommandLineParser parser;
    parser.addPositionalArgument("picture", "The picture to write.");
    parser.addOptions({{"dark", "As on a dark desktop."},
                       {"states", "What becomes of charts, in place of their kinds."},
                       {"patterns", "Patterns in place of colours."},
                       {"density", "Pixels of the screen for each of the window.", "number", "1"}});
    parser.addHelpOption();
    parser.process(program);
    if (parser.positionalArguments().size() != 1) parser.showHelp(2);
    showsPatterns = parser.isSet("patterns");
    const double density = parser.value("density").toDouble();
    const int width = static_cast<int>(1600 * density), height = static_cast<int>(1000 * density);
    QImage image(width, height, QImage::Format_RGB32);
    {
        const QPalette palette = parser.isSet("dark") ? desktop::darkColours() : desktop::lightColours();
        page::Surface surface(image, page::Target::Screen, page::Theme(palette), page::Scale::screen(density));
        surface.fill({0, 0, width, height}, page::Tone::Ground);
        const std::vector<Shown> all = parser.isSet("states") ? states() : kinds();
        const int lines = parser.isSet("states") ? 4 : 3, heading = surface.scale()(22);
        int column = 0, row = 0;
        for (const Shown& each : all) {
            const page::Rect room{width * column / 12, height * row / lines + heading,
                                  width * (column + each.columns) / 12, height * (row + 1) / lines};
            const page::Rect title{room.left, room.top - heading, room.right, room.top};
            surface.fill(title, page::Tone::Heading);
            surface.setFont({});
            surface.setTextColor(page::Tone::Quiet);
            surface.text(title.inset(surface.scale()(12), 0), each.name);
            charts::layOut(each.chart, surface, room).draw(surface, each.marks);
            column += each.columns;
            if (column >= 12) column = 0, ++row;
        }
    }
    if (image.save(parser.positionalArguments()[0])) return 0;
    std::fprintf(stderr, "%s can't be written.\n", qPrintable(parser.positionalArguments()[0]));
    return 1;
}
