// Bars side by side, one above another, upright and lying, flat and with depth.
#include <algorithm>
#include <cmath>
#include <numbers>

#include <QPainterPath>

#include "client/charts/layer/figures.h"

namespace charts {

namespace {

constexpr int WidestInLines = 5;  // of the chart's font
constexpr int DepthUnits = 8;     // of the stored size for each pixel

// place is the front face alone, without the depth beside it. fill is an index into Fills, not a
// colour, and isBack says that the bar runs down from its start when upright, or to the left when
// lying.
struct Bar {
    page::Rect place;
    int series, group;
    int fill;
    bool isBack;
};

// The constructor lays out each bar once, in pixels, and the other methods read the result. Hits,
// outlines and the selection use bars_ even where merged_ is what gets painted, since a merged
// stroke keeps the series and group of its first bar alone.
class Bars final : public Figures {
  public:
    Bars(const ChartSpec& chart, const Texts& texts, const Plot& plot, const AxisScale& scale)
        : plot_(plot), fills_(chart), groups_(chart.groups), angle_(chart.depthAngle) {
        // Beside a line, just the first series is drawn as bars; min keeps a chart without series
        // at 0.
        series_ = chart.shape == Shape::BarsAndLine ? std::min(1, chart.seriesCount()) : chart.seriesCount();
        if (chart.shape == Shape::Stack)
            stack(chart, texts, scale);
        else
            cluster(chart, texts, scale);
        depth_ = texts.px(chart.depth) / DepthUnits;
        // Depth goes no further than a bar is thick, so that thin bars don't vanish behind their
        // own sides.
        if (!bars_.empty()) depth_ = std::min(depth_, thickness(bars_.front()));
        // With depth, the order of painting decides what covers what. at() walks the same vector
        // from its end, so the bar painted last is still hit first.
        if (depth_ > 0 && !plot_.isUpright) std::ranges::reverse(bars_);
    }

    void draw(page::Surface& surface, const Marks& marks) const override {
        std::vector<page::Rect> selected;
        for (const Bar& bar : merged_.empty() ? bars_ : merged_) draw(surface, bar);
        for (const Bar& bar : bars_)
            if (marks.has(bar.series, bar.group)) selected.push_back(bar.place);
        // Frames come after the bars, so that no bar can cover a part of them.
        frameSelected(surface, selected);
    }

    Node at(page::Point point) const override {
        for (auto bar = bars_.rbegin(); bar != bars_.rend(); ++bar)
            if (reach(bar->place).has(point)) return {Element::Figure, bar->series, bar->group};
        return {};
    }

    page::Rect outline(const Node& node) const override {
        if (node.element != Element::Figure) return {};
        for (const Bar& bar : bars_)
            if (bar.series == node.series && bar.group == node.group) return bar.place;
        return {};
    }

    std::vector<Spot> spots() const override {
        std::vector<Spot> spots;
        for (const Bar& bar : bars_)
            spots.push_back({bar.series, bar.group, bar.place, bar.isBack, fills_.fill(bar.fill)});
        return spots;
    }

  private:
    int thickness(const Bar& bar) const { return plot_.isUpright ? bar.place.width() : bar.place.height(); }
    // A bar that is too thin to be hit takes a pixel to each side.
    static page::Rect reach(page::Rect place) {
        return place.inset(place.width() < 3 ? -1 : 0, place.height() < 3 ? -1 : 0);
    }

    void add(double begin, double end, double from, double to, int series, int group) {
        const bool isBack = plot_.isUpright ? to > from : to < from;
        bars_.push_back({plot_.box(begin, end, from, to), series, group, fills_.find(series, group), isBack});
    }

    // Each lane is shared out among its series. A lane of 60 with 2 series and a barSpacing of 40
    // gives each a room of 60 * 0.6 / 2 = 18; a groupSpacing of 20 then makes the gap 18 * 20 /
    // 400 = 0.9. With the lane's middle at 30 the bars go from 12.45 to 29.55 and from 30.45 to
    // 47.55. A single series has no gap and takes groupSpacing for the lane instead.
    void cluster(const ChartSpec& chart, const Texts& texts, const AxisScale& scale) {
        const bool isOne = series_ == 1;
        const double most = WidestInLines * texts.height(chart.text(TextPart::Groups).font);
        const double free = (isOne ? chart.groupSpacing : chart.barSpacing) / 100.0;
        const double room = std::min(plot_.lanes.size * (1 - free) / std::max(series_, 1), most);
        const double gap = isOne ? 0 : room * chart.groupSpacing / 400;
        const double base = plot_.at(scale.base(), scale);
        for (int group = 0; group < groups_; ++group)
            for (int series = 0; series < series_; ++series) {
                const double value = chart.at(series, group);
                // A missing value leaves its place in the cluster empty; the others don't move up.
                if (std::isnan(value)) continue;
                const double begin = plot_.lanes.middle(group) + (series - series_ / 2.0) * room + gap / 2;
                add(begin, begin + room - gap, base, plot_.at(value, scale), series, group);
            }
        // box() makes a bar at least one pixel wide, so with less room than that neighbours would
        // paint over each other.
        if (room < 1) merge();
    }

    // Bars that share a pixel are one stroke there, from the smallest to the largest, in the colour of the longest.
    void merge() {
        const auto begin = [&](const Bar& bar) { return plot_.isUpright ? bar.place.left : bar.place.top; };
        const auto length = [&](const Bar& bar) { return plot_.isUpright ? bar.place.height() : bar.place.width(); };
        for (const Bar& bar : bars_) {
            // Looking at the last stroke alone works because bars that share a pixel follow one
            // another in bars_.
            if (merged_.empty() || begin(merged_.back()) != begin(bar)) {
                merged_.push_back(bar);
                continue;
            }
            Bar& stroke = merged_.back();
            // The colour is chosen before the stroke grows; afterwards the stroke takes in this
            // bar, which could no longer be the longer one.
            if (length(bar) > length(stroke)) stroke.fill = bar.fill;
            stroke.place = {std::min(stroke.place.left, bar.place.left), std::min(stroke.place.top, bar.place.top),
                            std::max(stroke.place.right, bar.place.right),
                            std::max(stroke.place.bottom, bar.place.bottom)};
        }
    }

    // From the top down in the order of the series; what is negative below zero.
    void stack(const ChartSpec& chart, const Texts& texts, const AxisScale& scale) {
        const double most = WidestInLines * texts.height(chart.text(TextPart::Groups).font);
        const double size = std::min(plot_.lanes.size * (1 - chart.groupSpacing / 100.0), most);
        for (int group = 0; group < groups_; ++group) {
            const double begin = plot_.lanes.middle(group) - size / 2;
            // An index, since adding bars may move the vector and make an iterator invalid.
            const std::size_t first = bars_.size();
            double below = 0, above = 0;
            // A segment runs from the sum so far to the new sum; a start at 0 tells setApart that
            // it needs no gap there.
            const auto pile = [&](int series, double& sum) {
                const double value = chart.at(series, group), from = sum;
                sum += value;
                add(begin, begin + size, plot_.at(from, scale), plot_.at(sum, scale), series, group);
                setApart(bars_.back(), from == 0);
            };
            for (int series = 0; series < series_; ++series)
                if (chart.at(series, group) < 0) pile(series, below);
            // This turns around the negative segments of this group alone. For the values 3, -2,
            // 5, -1 the order becomes -1, -2, 5, 3: from the lowest end up to the highest. A
            // missing value fails both comparisons and adds nothing.
            std::ranges::reverse(bars_.begin() + static_cast<std::ptrdiff_t>(first), bars_.end());
            for (int series = series_ - 1; series >= 0; --series)
                if (chart.at(series, group) >= 0) pile(series, above);
        }
    }

    // The ground shows between segments.
    void setApart(Bar& bar, bool isFirst) const {
        // The gap is cut from the end where the segment starts, so its far end still shows the
        // true sum. Segments shorter than three lines stay whole, as too little of them would be
        // left.
        const int length = plot_.isUpright ? bar.place.height() : bar.place.width();
        if (isFirst || length < 3 * plot_.line) return;
        if (plot_.isUpright)
            (bar.isBack ? bar.place.top : bar.place.bottom) += bar.isBack ? plot_.line : -plot_.line;
        else
            (bar.isBack ? bar.place.right : bar.place.left) += bar.isBack ? -plot_.line : plot_.line;
    }

    void draw(page::Surface& surface, const Bar& bar) const {
        const page::Fill& fill = fills_.fill(bar.fill);
        const page::Stroke& outline = fills_.outline(bar.fill);
        // The front is painted afterwards and covers the edges that it shares with the depth.
        if (depth_ > 0) drawDepth(surface, bar.place, fill, outline);
        surface.fill(bar.place, fill);
        if (outline.isVisible) surface.frame(bar.place, outline);
    }

    void drawDepth(page::Surface& surface, page::Rect front, const page::Fill& fill,
                   const page::Stroke& outline) const {
        const double turned = angle_ * std::numbers::pi / 180;
        // Up is negative on the screen: a depth of 10 at 45 degrees moves the back by about 7 to
        // the right and 7 up.
        const QPointF away(depth_ * std::cos(turned), -depth_ * std::sin(turned));
        const auto face = [&](QPointF from, QPointF to, int shade) {
            QPainterPath path;
            path.addPolygon(QPolygonF({from, from + away, to + away, to}));
            path.closeSubpath();
            surface.shape(path, shaded(fill, shade), outline);
        };
        // The side that shows is the one towards which the depth leans.
        const double side = away.x() >= 0 ? front.right : front.left;
        face({double(front.left), double(front.top)}, {double(front.right), double(front.top)}, LighterTop);
        face({side, double(front.top)}, {side, double(front.bottom)}, DarkerSide);
    }

    Plot plot_;
    Fills fills_;
    int groups_, angle_, series_ = 0, depth_ = 0;
    std::vector<Bar> bars_;    // from far to near
    std::vector<Bar> merged_;  // what is drawn of bars that are thinner than a pixel
};

}  // namespace

std::unique_ptr<Figures> makeBars(const ChartSpec& chart, const Texts& texts, const Plot& plot,
                                  const AxisScale& scale) {
    return std::make_unique<Bars>(chart, texts, plot, scale);
}

}  // namespace charts
