/*
 * Turns values into pixels, picks the fill of each figure and marks what is selected, for charts
 * of several shapes. Plot::at() gives a position along the scale, and Plot::box() makes a
 * rectangle of two such positions and a stretch of the lane. Fills keeps the looks of series and
 * single points in one list and hands out indexes into it, so that figures can store a number.
 * Marks::has() tells which figures are selected, and frameSelected() draws around them.
 */
#include "client/charts/layer/figures.h"

#include <algorithm>
#include <cmath>

#include <QPainterPath>
#include <QRegion>

namespace charts {

namespace {

constexpr int FrameGap = 1, FrameWidth = 2;

// One region for all, so selected figures that touch get a common frame.
QRegion grown(const std::vector<page::Rect>& places, int by) {
    QRegion region;
    for (const page::Rect& each : places) {
        const page::Rect place = each.inset(-by);
        region += QRect(place.left, place.top, place.width(), place.height());
    }
    return region;
}

void fill(page::Surface& surface, const QRegion& region, page::Tone tone) {
    for (const QRect& part : region) surface.fill({part.left(), part.top(), part.right() + 1, part.bottom() + 1}, tone);
}

}  // namespace

// With both lists empty nothing is selected, but a single empty list stands for everything: series
// {false, true} without groups marks the whole of series 1.
bool Marks::has(int one, int another) const {
    const auto isMarked = [](const std::vector<bool>& marked, int index) {
        return marked.empty() ||
               (index >= 0 && index < static_cast<int>(marked.size()) && marked[static_cast<std::size_t>(index)]);
    };
    return !(series.empty() && groups.empty()) && isMarked(series, one) && isMarked(groups, another);
}

// ---- Places

double Plot::at(double value, const AxisScale& scale) const {
    const double share = scale.share(value);
    return isUpright ? area.bottom - share * area.height() : area.left + share * area.width();
}

page::Rect Plot::box(double begin, double end, double from, double to) const {
    const auto whole = [](double place) { return static_cast<int>(std::lround(place)); };
    // Rounding the ends, not the width, lets neighbours with a common edge meet. From 10.2 to 10.4
    // still gives one pixel, 10 to 11.
    const int first = whole(begin), last = std::max(first + 1, whole(end));
    int low = whole(std::min(from, to)), high = whole(std::max(from, to));
    // Bars stand on the line of their zero, or hang below it.
    const bool isBehindLine = isUpright ? to > from : to >= from;
    // With an upright zero at 200 and a line of 1, a bar down to 230 covers 201 to 231, and a
    // value of zero covers 199 to 200.
    if (isBehindLine) low += line, high += line;
    if (high == low) (isBehindLine ? high : low) += isBehindLine ? line : -line;
    return isUpright ? page::Rect{first, low, last, high} : page::Rect{low, first, high, last};
}

// ---- Looks

Fills::Fills(const ChartSpec& chart)
    : groups_(chart.groups), isByGroup_(chart.shape == Shape::Slices || chart.shape == Shape::Points) {
    for (const SeriesLook& series : chart.series) looks_.push_back({series.fill, series.outline});
    if (looks_.empty()) looks_.push_back({page::Tone::Text, page::NoStroke});
    // Taken before the points are added, as find() repeats the looks of the series alone.
    own_ = looks_.size();
    for (const PointLook& point : chart.points) {
        points_.emplace_back(static_cast<std::int64_t>(point.series) * groups_ + point.group,
                             static_cast<int>(looks_.size()));
        looks_.push_back({point.fill, page::NoStroke});
    }
    // find() searches by halves and needs this order.
    std::ranges::sort(points_);
}

int Fills::find(int series, int group) const {
    if (!points_.empty() && group != None) {
        const std::int64_t place = static_cast<std::int64_t>(series) * groups_ + group;
        const auto found = std::ranges::lower_bound(points_, place, {}, &std::pair<std::int64_t, int>::first);
        if (found != points_.end() && found->first == place) return found->second;
    }
    return static_cast<int>(static_cast<std::size_t>(isByGroup_ ? group : series) % own_);
}

page::Fill shaded(const page::Fill& fill, int percent) {
    const auto* figure = std::get_if<page::FigureColor>(&fill);
    if (figure == nullptr) return fill;
    page::FigureColor other = *figure;
    other.shade = percent;
    return other;
}

// ---- What is selected

void frameSelected(page::Surface& surface, const std::vector<page::Rect>& figures) {
    if (figures.empty()) return;
    // At least one pixel of ground parts the figure from its frame.
    const int gap = std::max(1, surface.scale()(FrameGap)), width = surface.scale()(FrameWidth);
    const QRegion inner = grown(figures, gap);
    fill(surface, grown(figures, gap + width) - inner, page::Tone::Text);
    fill(surface, inner - grown(figures, 0), page::Tone::Ground);
}

void frameSelected(page::Surface& surface, const QPainterPath& figure) {
    const int gap = std::max(1, surface.scale()(FrameGap)), width = surface.scale()(FrameWidth);
    // A stroke lies half on each side of the path, hence the doubled widths. The ground goes over
    // the wider stroke and leaves its outer parts.
    surface.shape(figure, {}, {.ink = page::Tone::Text, .width = 2 * (gap + width)});
    surface.shape(figure, {}, {.ink = page::Tone::Ground, .width = 2 * gap});
}

}  // namespace charts
