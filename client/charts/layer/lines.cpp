// Lines with markers. A missing value is a gap; where lines have no markers they run through zero there.
#include <algorithm>
#include <cmath>
#include <optional>

#include <QPainterPath>

#include "client/charts/layer/figures.h"
#include "client/charts/layer/samples.h"

namespace charts {

namespace {

constexpr int DenseBelow = 4;  // pixels from one group to the next
constexpr int Close = 4;       // so close to a line or point the pointer hits it

// Takes the distance to the segment, not to the endless line: the projection is held between 0 and
// 1, so beyond an end that end counts. From (3, 4) to the segment (0, 0)–(10, 0), `length` is the
// square 100, `along` 30 / 100 = 0.3 and the result 4. A NaN height at either end makes the result
// NaN, which fails every `<` in at(), so the pointer never hits a segment beside a gap.
double distance(QPointF from, QPointF begin, QPointF end) {
    const QPointF way = end - begin;
    const double length = QPointF::dotProduct(way, way);
    const double along = length > 0 ? std::clamp(QPointF::dotProduct(from - begin, way) / length, 0.0, 1.0) : 0;
    const QPointF away = from - (begin + way * along);
    return std::hypot(away.x(), away.y());
}

// The constructor works out the geometry once; drawing, hit testing and outlines then read it
// without the chart. Index i in `lines_` is series `first_ + i`, and every method converts between
// the two.
class Lines final : public Figures {
  public:
    Lines(const ChartSpec& chart, const Texts& texts, const Plot& plot, const AxisScale& scale, int first)
        : fills_(chart),
          plot_(plot),
          first_(first),
          groups_(chart.groups),
          size_(texts.px(chart.markerSize)),
          close_(texts.px(Close)),
          dense_(texts.px(DenseBelow)) {
        for (int series = first; series < chart.seriesCount(); ++series) {
            Line& line = lines_.emplace_back();
            // Looks are used in turn when there are more series than looks: with 3 looks, series 4
            // gets look 1. There must be at least one.
            line.look = chart.series[static_cast<std::size_t>(series) % chart.series.size()];
            line.look.width = texts.px(line.look.width);
            for (int group = 0; group < groups_; ++group) {
                double value = chart.at(series, group);
                // Has to happen before the height is worked out, since stretchesOf() and draw()
                // know a gap by its NaN height alone.
                if (std::isnan(value) && line.look.marker == Marker::None) value = 0;
                const double along = plot.lanes.middle(group);
                line.points.emplace_back(along, std::isnan(value) ? Missing : plot.at(value, scale));
            }
            // Markers that touch each other say nothing.
            line.hasMarkers = line.look.marker != Marker::None && plot.lanes.size > size_;
            line.stretches = stretchesOf(line.points);
        }
    }

    void draw(page::Surface& surface, const Marks& marks) const override {
        // With a current series below `first_` the difference is negative and wraps to a huge
        // index. It then matches no line, and the lines are drawn in plain order.
        const std::size_t current = static_cast<std::size_t>(marks.currentSeries - first_);
        for (std::size_t i = 0; i < lines_.size(); ++i)
            if (i != current) draw(surface, marks, i);
        // Drawn last, so that the current series lies above those that cross it.
        if (current < lines_.size()) draw(surface, marks, current);
    }

    // Looks for points first and for the lines between them afterwards, so a point within reach
    // wins even where a line passes closer to the pointer.
    Node at(page::Point point) const override {
        const QPointF at(point.x + 0.5, point.y + 0.5);
        // Reach round a point: half a marker and one pixel, but no less than `close_`. With
        // markers of 9 and a `close_` of 4 it is 5.5.
        const double near = std::max(size_ / 2.0 + 1, double(close_));
        Node found;
        double nearest = near;
        const auto [from, to] = groupsNear(point.x, near);
        // Goes from the last series to the first and replaces a find only by a strictly nearer
        // one, so at equal distance the later series wins, which is drawn above the earlier one
        // unless that is current.
        for (std::size_t i = lines_.size(); i-- > 0;)
            for (int group = from; group <= to; ++group) {
                const QPointF& each = lines_[i].points[static_cast<std::size_t>(group)];
                const double away = std::hypot(each.x() - at.x(), each.y() - at.y());
                if (away < nearest) nearest = away, found = {Element::Figure, first_ + static_cast<int>(i), group};
            }
        if (found) return found;
        nearest = close_;
        for (std::size_t i = lines_.size(); i-- > 0;)
            for (int group = std::max(from - 1, 0); group < std::min(to + 1, groups_ - 1); ++group) {
                const double away = distance(at, lines_[i].points[static_cast<std::size_t>(group)],
                                             lines_[i].points[static_cast<std::size_t>(group) + 1]);
                if (away < nearest) nearest = away, found = {Element::Line, first_ + static_cast<int>(i)};
            }
        return found;
    }

    page::Rect outline(const Node& node) const override {
        // As in draw(), a series below `first_` wraps to a huge index and is turned away by the
        // next check.
        const std::size_t line = static_cast<std::size_t>(node.series - first_);
        if (line >= lines_.size()) return {};
        if (node.element == Element::Line) {
            QRectF bounds;
            // Stretches hold no gaps, so no NaN gets into the bounds.
            for (const auto& stretch : lines_[line].stretches)
                bounds |= QPolygonF(QVector<QPointF>(stretch.begin(), stretch.end())).boundingRect();
            return around(bounds);
        }
        if (node.element != Element::Figure || node.group < 0 || node.group >= groups_) return {};
        const QPointF& point = lines_[line].points[static_cast<std::size_t>(node.group)];
        // A point has no extent of its own; around() gives it that of a marker, whether or not one
        // is drawn there.
        return std::isnan(point.y()) ? page::Rect() : around(QRectF(point, QSizeF(0, 0)));
    }

    std::vector<Spot> spots() const override {
        std::vector<Spot> spots;
        for (std::size_t i = 0; i < lines_.size(); ++i)
            for (int group = 0; group < groups_; ++group) {
                const int series = first_ + static_cast<int>(i);
                // Relies on outline() for leaving out gaps, so the places here and those of single
                // nodes cannot differ.
                const page::Rect place = outline({Element::Figure, series, group});
                if (!place.isEmpty()) spots.push_back({.series = series, .group = group, .place = place});
            }
        return spots;
    }

  private:
    struct Line {
        SeriesLook look;
        // One entry for each group, gaps included, so that the index is the group.
        std::vector<QPointF> points;                  // Missing as their height: a gap
        // Can hold fewer points than `points`, because groups in one pixel column are merged; an
        // index in here is not a group.
        std::vector<std::vector<QPointF>> stretches;  // between gaps
        bool hasMarkers = true;
    };

    // Adds half a marker on each side and rounds outwards, so that partly covered pixels belong to
    // it. With a size of 7, a point at x = 10.2 reaches from 6.7 to 13.7 and gets 6 to 14.
    page::Rect around(QRectF place) const {
        const double half = size_ / 2.0;
        return {static_cast<int>(std::floor(place.left() - half)), static_cast<int>(std::floor(place.top() - half)),
                static_cast<int>(std::ceil(place.right() + half)), static_cast<int>(std::ceil(place.bottom() + half))};
    }

    // First and last group, both included, that at() has to try. Half a lane is added to the reach
    // on both sides. With lanes of 10 from 0, x = 25 and a reach of 5 give 15 / 10 and 35 / 10,
    // thus groups 1 to 3.
    std::pair<int, int> groupsNear(int x, double near) const {
        const auto group = [&](double at) {
            const double place = std::floor((at - plot_.lanes.begin) / plot_.lanes.size);
            // Held in range while still a double: a pointer far outside the plot could give a
            // number that no int can hold.
            return static_cast<int>(std::clamp(place, 0.0, std::max(0.0, groups_ - 1.0)));
        };
        return {group(x - near - plot_.lanes.size / 2), group(x + near + plot_.lanes.size / 2)};
    }

    // Where several groups share a pixel, one stroke from the smallest to the largest is enough.
    static std::vector<std::vector<QPointF>> stretchesOf(const std::vector<QPointF>& points) {
        std::vector<std::vector<QPointF>> stretches;
        // Tells whether the next point continues the last stretch. Heights 5, gap, 7, 8 in
        // separate columns become the stretches {5} and {7, 8}.
        bool isOpen = false;
        for (std::size_t i = 0; i < points.size(); ++i) {
            QPointF low = points[i], high = low;
            if (std::isnan(low.y())) {
                isOpen = false;
                continue;
            }
            // Takes in the following groups of the same pixel column, up to a gap. Heights 5, 9, 2
            // in one column leave 2 and 9.
            while (i + 1 < points.size() && !std::isnan(points[i + 1].y()) &&
                   std::floor(points[i + 1].x()) == std::floor(low.x())) {
                ++i;
                if (points[i].y() < low.y()) low = points[i];
                if (points[i].y() > high.y()) high = points[i];
            }
            // A stretch is opened by its first point and not by the gap before it, so several gaps
            // in a row leave no empty stretches.
            if (!std::exchange(isOpen, true)) stretches.emplace_back();
            stretches.back().push_back(low);
            if (high != low) stretches.back().push_back(high);
        }
        return stretches;
    }

    // For group 0, `group - 1` wraps to the largest index and so counts as a gap, as does the
    // place after the last point. No line reaches such a point, so draw() gives it a marker even
    // where the series has none.
    bool isAlone(const Line& line, std::size_t group) const {
        const auto isGap = [&](std::size_t at) { return at >= line.points.size() || std::isnan(line.points[at].y()); };
        return isGap(group - 1) && isGap(group + 1);
    }

    // Goes from the bottom up: the frame of a selected series, the line, then the markers. Another
    // order would let the frame cover the line.
    void draw(page::Surface& surface, const Marks& marks, std::size_t index) const {
        const Line& line = lines_[index];
        const int series = first_ + static_cast<int>(index);
        // A mark on the whole series frames the line once; marks on single groups frame their
        // markers instead.
        const bool isWhole = marks.groups.empty() && marks.has(series, 0);
        if (isWhole) frameLine(surface, line);
        drawLine(surface, line,
                 {.ink = line.look.line, .width = line.look.width, .dashes = line.look.dashes, .isRound = true});
        for (std::size_t group = 0; group < line.points.size(); ++group) {
            const QPointF& point = line.points[group];
            if (std::isnan(point.y())) continue;
            const bool isMarked = !isWhole && marks.has(series, static_cast<int>(group));
            const int fill = fills_.find(series, static_cast<int>(group));
            // A group whose fill differs from that of its series shows it by a marker, even where
            // the others are left out.
            const bool isException = fill != fills_.find(series, None);
            if (!line.hasMarkers && !isMarked && !isException && !isAlone(line, group)) continue;
            // drawMarker() draws nothing for None, so marked, lone or differently filled points of
            // such a series need a shape.
            const Marker marker = line.look.marker == Marker::None ? Marker::Circle : line.look.marker;
            if (isMarked) frameSelected(surface, markerPath(marker, point, size_));
            const page::Fill own = std::visit([](const auto& color) { return page::Fill(color); }, line.look.line);
            drawMarker(surface, marker, point, size_, isException ? fills_.fill(fill) : own);
        }
    }

    // Steeper than anybody could tell from upright, a line is drawn as upright strokes: that takes a tenth of the time.
    void drawLine(page::Surface& surface, const Line& line, const page::Stroke& stroke) const {
        const bool isDense = plot_.lanes.size < dense_ && !surface.isPaper();
        for (const std::vector<QPointF>& stretch : line.stretches) {
            if (!isDense) {
                surface.lines(stretch, stroke);
                continue;
            }
            const page::Fill fill = std::visit([](const auto& color) { return page::Fill(color); }, stroke.ink);
            // Starts at the second point, as each stroke belongs to a pair; a stretch of one point
            // gets none and is left to its marker.
            for (std::size_t i = 1; i < stretch.size(); ++i) {
                const auto [top, bottom] = std::minmax(stretch[i - 1].y(), stretch[i].y());
                const int left = static_cast<int>(std::floor(stretch[i].x())), width = std::max(stroke.width, 1);
                surface.fill({left, static_cast<int>(top), left + width, static_cast<int>(bottom) + width}, fill);
            }
        }
    }

    // Its markers stand out from it, too.
    void frameLine(page::Surface& surface, const Line& line) const {
        // The wide stroke in the text tone comes first, the narrower one in the ground tone over
        // it, and draw() then puts the line on top. If the scale gives 1 and 2, a line of 2 gets
        // strokes of 8 and 4: a gap of 1 and a frame of 2 on either side.
        const int gap = std::max(1, surface.scale()(1)), width = surface.scale()(2);
        const auto frame = [&](int by, page::Tone tone) {
            drawLine(surface, line, {.ink = tone, .width = line.look.width + 2 * by, .isRound = true});
            if (!line.hasMarkers) return;
            for (const QPointF& point : line.points)
                if (!std::isnan(point.y()))
                    surface.shape(markerPath(line.look.marker, point, size_ + 2 * by), tone, page::NoStroke);
        };
        frame(gap + width, page::Tone::Text);
        frame(gap, page::Tone::Ground);
    }

    Fills fills_;
    Plot plot_;
    // `first_` is the series of `lines_[0]`; `size_`, `close_` and `dense_` have already been
    // through Texts::px().
    int first_, groups_, size_, close_, dense_;
    std::vector<Line> lines_;
};

}  // namespace

// Series before `first` are left out, but nodes and spots keep the chart's own numbering.
std::unique_ptr<Figures> makeLines(const ChartSpec& chart, const Texts& texts, const Plot& plot, const AxisScale& scale,
                                   int first) {
    return std::make_unique<Lines>(chart, texts, plot, scale, first);
}

}  // namespace charts
