// What the values of one row say on the whole. Totals are left out: a year counted among its quarters makes their mean
// too large.
#include <algorithm>
#include <cmath>

#include "client/charts/chartdata.h"
#include "client/grid/grid.h"
#include "client/page/page.h"

namespace charts {

using grid::Position;
using support::TextId;

namespace {

// x and y run in parallel: x is a column's place, y its number. A column without a number is in
// neither, so x can have gaps.
struct Points {
    std::vector<double> x, y;

    std::size_t count() const { return y.size(); }
    // Divides before it adds, so that the sum of very large values doesn't overflow. An empty list
    // gives 0, since the loop that divides by its size isn't entered.
    double mean(const std::vector<double>& values) const {
        double sum = 0;
        for (const double value : values) sum += value / static_cast<double>(values.size());
        return sum;
    }
    // Divides by one less than the count, as for a sample: 6 and 60 have the mean 33 and squares
    // of 729 each, and the root of 1458 / 1 is about 38.2. A single value would mean a division by
    // zero and gets 0.
    double deviation() const {
        double sum = 0;
        const double middle = mean(y);
        for (const double value : y) sum += (value - middle) * (value - middle);
        return count() < 2 ? 0 : std::sqrt(sum / static_cast<double>(count() - 1));
    }
};

// y = begin + slope f(x), where f is x itself or its logarithm.
struct Fitted {
    double begin = 0, slope = 0;
    bool isLogarithmic = false;

    // Least squares. The places 1, 2 with the values 6, 60 have the means 1.5 and 33; together is
    // 27 and own 0.5, hence slope 54 and begin -48, and at(2) is 60 again.
    Fitted(const Points& points, bool isLogarithmic) : isLogarithmic(isLogarithmic) {
        std::vector<double> x;
        for (const double each : points.x) x.push_back(along(each));
        const double middleX = points.mean(x), middleY = points.mean(points.y);
        double together = 0, own = 0;
        for (std::size_t i = 0; i < x.size(); ++i) {
            together += (x[i] - middleX) * (points.y[i] - middleY);
            own += (x[i] - middleX) * (x[i] - middleX);
        }
        // With one point own is 0, and the line lies flat at the height of that point.
        slope = own > 0 ? together / own : 0;
        begin = middleY - slope * middleX;
    }
    double along(double x) const { return isLogarithmic ? std::log(x) : x; }
    double at(double x) const { return begin + slope * along(x); }
};

// Read with the same index that is cast to Statistic below, so the order here must be that of the
// enum.
constexpr TextId usualCaptions[] = {TextId::StatisticMinimum,   TextId::StatisticMaximum,     TextId::StatisticMean,
                                    TextId::StatisticDeviation, TextId::StatisticLogarithmic, TextId::StatisticCustom1,
                                    TextId::StatisticCustom2,   TextId::StatisticLinear};

}  // namespace

void ChartData::addStatistics(ChartPart& part) const {
    const bool hasLines = kind_.scrolls() && kind_.shape != Shape::Stack;
    const auto isShown = [](const StatisticSettings& each) { return each.isShown; };
    if (!hasLines || std::ranges::none_of(settings_.statistics, isShown)) return;
    const Position current = currentRow(), first = rows_.index(part.rows.front());
    // The current row counts if it lies in the first block; otherwise, and for single kinds, the
    // first row of the part does.
    const Position row = kind_.isSingle || !blocks_[0].rows.has(current) ? first : current;

    // Each column has its place, also one that lacks a number; so a straight line stays straight.
    Points points;
    std::vector<double> places(static_cast<std::size_t>(columns_.count()), Missing);
    double place = 0;
    for (Position column = blocks_[0].columns.first; column <= blocks_[0].columns.last; ++column) {
        if (isTotal(column)) continue;
        // Counted before the number is looked at: if the second of three columns has none, places
        // holds 1, 2, 3 and the points lie at 1 and 3. A total stays Missing and takes no step.
        places[static_cast<std::size_t>(column)] = ++place;
        const double value = number(row, column, 0);
        if (std::isnan(value)) continue;
        points.x.push_back(place);
        points.y.push_back(value);
    }
    // The minimum and maximum below need at least one value.
    if (points.count() == 0) return;

    // The fit rests on all columns of the block, while heights are worked out for those of the
    // part.
    const auto curve = [&](const Fitted& fitted) {
        std::vector<double> heights;
        for (const Position column : part.columns)
            heights.push_back(fitted.at(places[static_cast<std::size_t>(columns_.index(column))]));
        if (heights.size() == 1) heights.push_back(Missing);  // not a line across
        return heights;
    };
    for (std::size_t i = 0; i < StatisticCount; ++i) {
        const StatisticSettings& told = settings_.statistics[i];
        if (!told.isShown) continue;
        // The remainder keeps the style between 0 and 4: 7 gives 2, and so does -7.
        StatisticsLine line{
            .caption = told.caption.empty() ? std::string(support::text(usualCaptions[i])) : told.caption,
            .color = told.color,
            .dashes = static_cast<page::Dashes>(std::abs(told.style) % 5)};
        // Pushes a copy of the line, so colour and dashes carry over to a second call.
        const auto add = [&](std::vector<double> heights) {
            line.heights = std::move(heights);
            part.chart.statistics.push_back(line);
            line.caption.clear();  // a second line has none
        };
        switch (static_cast<Statistic>(i)) {
            case Statistic::Minimum:
                add({std::ranges::min(points.y)});
                break;
            case Statistic::Maximum:
                add({std::ranges::max(points.y)});
                break;
            case Statistic::Mean:
                add({points.mean(points.y)});
                break;
            case Statistic::Deviation:
                add({points.mean(points.y) + points.deviation()});
                add({points.mean(points.y) - points.deviation()});
                break;
            case Statistic::Logarithmic:
            case Statistic::Linear:
                add(curve(Fitted(points, static_cast<Statistic>(i) == Statistic::Logarithmic)));
                break;
            case Statistic::Custom1:
            case Statistic::Custom2:
                add({told.value});
        }
    }
}

}  // namespace charts
