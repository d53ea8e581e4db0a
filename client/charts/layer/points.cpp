// One point for each group: its first value upwards, the second one across.
#include <cmath>

#include <QPainterPath>

#include "client/charts/layer/figures.h"
#include "client/charts/layer/samples.h"

namespace charts {

namespace {

// Groups that lack either value are not stored, so an index in `points_` is not a group; each
// point carries its group along.
class Points final : public Figures {
  public:
    Points(const ChartSpec& chart, const Texts& texts, page::Rect plot, const std::array<AxisScale, 2>& scales)
        : fills_(chart), size_(texts.px(chart.markerSize)) {
        // Without a second series there is nothing to place the points across, and the figure
        // stays empty.
        if (chart.seriesCount() < 2) return;
        for (int group = 0; group < chart.groups; ++group) {
            const double up = chart.at(0, group), across = chart.at(1, group);
            if (std::isnan(up) || std::isnan(across)) continue;
            // share() stays within 0 and 1, so a value beyond the scale lands on the plot's edge.
            // Heights are taken off the bottom because coordinates grow downwards. With a left
            // edge of 100, a width of 200 and a share of 0.25, x is 150.
            points_.push_back({group,
                               chart.look(0, group).marker,
                               {plot.left + scales[1].share(across) * plot.width(),
                                plot.bottom - scales[0].share(up) * plot.height()}});
        }
    }

    void draw(page::Surface& surface, const Marks& marks) const override {
        for (const Point& point : points_) {
            // The frame goes below its own marker but above the points drawn before.
            if (marks.has(0, point.group)) frameSelected(surface, markerPath(point.marker, point.at, size_));
            drawMarker(surface, point.marker, point.at, size_, fills_.fill(fills_.find(0, point.group)));
        }
    }

    // Searches backwards, so that of overlapping points the one drawn last is found. The reach is
    // a square, one pixel wider than the marker on each side.
    Node at(page::Point at) const override {
        const double near = size_ / 2.0 + 1;
        for (auto point = points_.rbegin(); point != points_.rend(); ++point)
            if (std::abs(point->at.x() - at.x) <= near && std::abs(point->at.y() - at.y) <= near)
                return {Element::Figure, 0, point->group};
        return {};
    }

    // Has to search by group; a group that was left out gets an empty answer.
    page::Rect outline(const Node& node) const override {
        for (const Point& point : points_)
            if (node.element == Element::Figure && point.group == node.group) return placeOf(point);
        return {};
    }

    std::vector<Spot> spots() const override {
        std::vector<Spot> spots;
        for (const Point& point : points_) spots.push_back({.group = point.group, .place = placeOf(point)});
        return spots;
    }

  private:
    struct Point {
        int group;
        Marker marker;
        QPointF at;
    };
    // Rounds the corner and then adds the size, so the place is `size_` across wherever the point
    // lies: x = 20.3 with size 7 gives 17 to 24.
    page::Rect placeOf(const Point& point) const {
        const int left = static_cast<int>(std::lround(point.at.x() - size_ / 2.0)),
                  top = static_cast<int>(std::lround(point.at.y() - size_ / 2.0));
        return {left, top, left + size_, top + size_};
    }

    Fills fills_;
    int size_;
    std::vector<Point> points_;
};

}  // namespace

std::unique_ptr<Figures> makePoints(const ChartSpec& chart, const Texts& texts, page::Rect plot,
                                    const std::array<AxisScale, 2>& scales) {
    return std::make_unique<Points>(chart, texts, plot, scales);
}

}  // namespace charts
