// Where everything stands in a chart:
//
//     title of the row
//     first measure    - - statistics - -    second measure
//     scale |               plot             | scale
//           |  groups, innermost level
//           |  |- groups, outer levels -|
//                    title of the columns
#include <algorithm>
#include <cmath>

#include "client/charts/layer/parts.h"

namespace charts {

namespace {

using page::Rect;
using Side = ChartAxis::Side;

// Lengths that go through Texts::px before use.
constexpr int Edge = 12, BelowTitle = 3, BesideScale = 8, BelowPlot = 6, BetweenCaptions = 20, BesideSample = 6;
// How many steps roundScale is asked for when an axis brings no scale of its own.
constexpr int Steps = 6, StepsOfField = 9;
// Smaller charts do without these, in lines of text.
constexpr int LeastForTitles = 10, LeastForNames = 7, LeastForScale = 4;

int rounded(double place) {
    return static_cast<int>(std::lround(place));
}

// Builds the parts of one scene. `room_` starts as the inset chart and loses height at its top as
// titles are placed; the plot is then cut out of what remains. The steps depend on each other:
// scales come before the widths of their numbers, those before the lanes, and the lanes before the
// names of the groups.
class Arrangement {
  public:
    Arrangement(const ChartSpec& chart, const page::Surface& surface, Rect room)
        : chart_(chart), texts_(surface), parts_(std::make_unique<Scene::Parts>()) {
        parts_->room = room;
        parts_->ground = chart.ground;
        parts_->isUpright = chart.isUpright;
        // In a small chart the edge shrinks to a twelfth, so both edges together never take more
        // than a sixth: a room 96 wide loses at most 8 on each side.
        room_ = room.inset(std::min(texts_.px(Edge), room.width() / 12), std::min(texts_.px(Edge), room.height() / 12));
        line_ = texts_.height(font(TextPart::Groups));
        // The full height, before the inset and the titles, so what a chart shows doesn't depend
        // on how much its titles took.
        height_ = room.height();
    }

    // Moves `parts_` out, so it can run only once for each Arrangement. The early returns still
    // give parts with their room and ground.
    std::unique_ptr<Scene::Parts> build() {
        if (room_.isEmpty()) return std::move(parts_);
        // Later steps divide the plot by the number of groups, so a chart without any must not get
        // there.
        if (chart_.groups == 0 || chart_.seriesCount() == 0) {
            addEmptyText();
            return std::move(parts_);
        }
        // Needed first: the widths of the numbers, the grid and the figures all read these scales.
        findScales();
        // Must come before the plot is arranged, as it moves the top of `room_` down.
        addTitles();
        switch (chart_.shape) {
            case Shape::Slices:
                take(makeSlices(chart_, texts_, room_));
                break;
            case Shape::Field:
                take(makeField(chart_, texts_, room_, scale(0)));
                break;
            case Shape::Points:
                arrangePoints();
                break;
            default:
                arrange();
        }
        // Comes last, since values give way to the labels already there. Bars and line are two
        // sets of figures, so the values of the line also give way to those of the bars. Slices
        // and fields bring their labels along.
        for (const auto& figures : parts_->figures)
            if (chart_.shape != Shape::Slices && chart_.shape != Shape::Field)
                labelValues(chart_, texts_, *figures, room_, chart_.isUpright, parts_->labels);
        return std::move(parts_);
    }

  private:
    const formats::Font& font(TextPart part) const { return chart_.text(part).font; }
    static TextPart partOf(int axis) { return axis == 0 ? TextPart::FirstScale : TextPart::SecondScale; }
    const ChartAxis& axis(int index) const { return chart_.axes[static_cast<std::size_t>(index)]; }
    const AxisScale& scale(int index) const { return parts_->scales[static_cast<std::size_t>(index)]; }
    bool hasSecondScale() const { return chart_.shape == Shape::BarsAndLine || chart_.shape == Shape::Points; }
    // Two scales never share a side.
    Side sideOf(int index) const {
        // Other shapes follow the axis. A side that is neither Near nor Far puts the numbers on
        // both sides of the plot, as the comparisons in arrangeUpright and addScaleBeside show.
        if (chart_.shape != Shape::BarsAndLine) return axis(index).side;
        return index == 0 ? Side::Near : Side::Far;
    }
    // Things go one after the other as a chart gets lower: with lines of 15, titles need a height
    // of 150, names 105 and the numbers of a scale 60.
    bool hasTitles() const { return height_ >= LeastForTitles * line_; }
    bool hasNames() const { return height_ >= LeastForNames * line_; }
    // Must hold before textOf is called for an axis, because it also checks that there is a
    // function to write the numbers with.
    bool hasLabels(int index) const {
        return axis(index).hasLabels && axis(index).text && hasNumbers_[static_cast<std::size_t>(index)] &&
               height_ >= LeastForScale * line_ && chart_.text(partOf(index)).isShown;
    }

    // Slices and fields arrive with their labels placed, so neither `plot` nor `lanes` is set for
    // them.
    void take(Placed placed) {
        parts_->figures.push_back(std::move(placed.figures));
        for (Label& label : placed.labels) parts_->labels.push_back(std::move(label));
    }

    void addEmptyText() {
        Label label = texts_.label(chart_.emptyText, font(TextPart::Groups), room_, {Element::Plot});
        label.across = formats::Align::Center;
        label.tone = page::Tone::Quiet;
        if (!label.text.empty()) parts_->labels.push_back(std::move(label));
    }

    // Fills both scales whatever the shape, so scale(1) can be read even where only one is shown.
    // Without numbers the range becomes 0 to 1, which still gives a grid to draw, while
    // `hasNumbers_` keeps its figures from being written.
    void findScales() {
        for (int i = 0; i < 2; ++i) {
            const Range range = valueRange(chart_.shape, chart_.figures, chart_.groups, i);
            const auto index = static_cast<std::size_t>(i);
            hasNumbers_[index] = !range.isEmpty();
            parts_->scales[index] =
                axis(i).scale
                    ? *axis(i).scale
                    : roundScale(range.isEmpty() ? 0 : range.least, range.isEmpty() ? 1 : range.most,
                                 chart_.shape == Shape::Field ? StepsOfField : Steps, chart_.shape != Shape::Points);
        }
    }

    // ---- Above the plot

    void addTitles() {
        // Captions of statistics go with the titles, as they stand in the same row.
        if (!hasTitles()) return;
        const formats::Font rowFont = bold(font(TextPart::RowTitle));
        if (!chart_.title.empty() && chart_.text(TextPart::RowTitle).isShown) {
            const int height = texts_.height(rowFont);
            add(chart_.title, rowFont, {room_.left, room_.top, room_.right, room_.top + height}, {Element::RowTitle},
                page::Tone::Text);
            // Only the top moves; the titles of the scales and the captions then share the next
            // row.
            room_.top += height + texts_.px(BelowTitle);
        }
        if (chart_.shape == Shape::Slices) return;
        // The scale of a lying chart stands below the plot, and addScaleBelow places its title
        // there.
        const bool isBelow = !chart_.isUpright, hasSecond = chart_.shape == Shape::BarsAndLine;
        // Two titles may take a third each, which leaves at least the middle third to the
        // captions. In a room 600 wide the second one begins at 400 or later.
        const int third = room_.width() / 3, top = room_.top;
        int left = room_.left, right = room_.right;
        if (!isBelow) left = addScaleTitle(0, left, hasSecond ? left + third : right, false);
        if (hasSecond) right = addScaleTitle(1, right - third, right, true);
        // An unchanged `left` means that no title stands there, so the captions begin at the edge
        // without a space. This call also moves `room_.top` below the row, so it has to follow
        // both titles.
        addCaptions(left == room_.left ? left : left + texts_.px(BetweenCaptions), right - texts_.px(BesideScale));
        if (room_.top != top) room_.top += texts_.px(BelowTitle);
    }

    // Answers where it stands; nowhere when nothing of it can be read.
    Rect add(const std::string& text, const formats::Font& font, Rect place, Node node, page::Tone tone,
             formats::Align across = formats::Align::Left) {
        Label label = texts_.label(text, font, place, node);
        if (label.text.empty()) return {};
        // The place shrinks to the width of the text where it is aligned to a side, so callers can
        // put a sample or the next text right beside it. Centred text keeps the whole place.
        const int width = std::min(texts_.width(label.text, font), place.width());
        if (across == formats::Align::Right) label.place.left = place.right - width;
        if (across == formats::Align::Left) label.place.right = place.left + width;
        label.tone = tone;
        label.across = across;
        label.margin = texts_.px(4);
        parts_->labels.push_back(std::move(label));
        return parts_->labels.back().place;
    }

    // With a sample where two kinds of figures share the chart. Answers where the next text may begin, or must end.
    int addScaleTitle(int index, int left, int right, bool isRight) {
        const std::string& title = axis(index).title;
        // Giving back the bound unchanged leaves all of this room to the captions.
        if (title.empty() || !chart_.text(partOf(index)).isShown) return isRight ? right : left;
        const formats::Font& own = font(partOf(index));
        const int height = texts_.height(own);
        const Rect place{left, room_.top, right, room_.top + height};
        const bool hasSample = chart_.shape == Shape::BarsAndLine && !chart_.series.empty();
        const SampleKind kind = sampleKind(chart_.shape, index);
        const page::Size size =
            hasSample ? page::Size{texts_.px(kind == SampleKind::Line ? 25 : 11), texts_.px(11)} : page::Size();
        // Set aside at the left even for a title aligned to the right. The sample then stands just
        // before the text and can't reach beyond `left`.
        const int beside = hasSample ? size.width + texts_.px(BesideSample) : 0;
        const Rect text =
            add(title, own, {place.left + beside, place.top, place.right, place.bottom}, {Element::ScaleTitle, index},
                page::Tone::Quiet, isRight ? formats::Align::Right : formats::Align::Left);
        if (text.isEmpty()) return isRight ? right : left;
        const int top = (place.top + place.bottom - size.height) / 2;
        // The series wraps round, so with only one series the second title takes the first one's
        // look instead of reading past the end.
        if (hasSample)
            parts_->samples.push_back({{text.left - beside, top, text.left - beside + size.width, top + size.height},
                                       chart_.series[static_cast<std::size_t>(index) % chart_.series.size()],
                                       kind,
                                       chart_.markerSize});
        titleHeight_ = height;
        // On the right the sample counts as part of the title, so captions end before it.
        return isRight ? text.left - beside : text.right;
    }

    // Those that there is no room for are missing.
    void addCaptions(int left, int right) {
        const formats::Font& own = font(TextPart::Groups);
        for (const StatisticsLine& line : chart_.statistics) {
            if (line.caption.empty()) continue;
            const int sample = texts_.px(25), beside = texts_.px(BesideSample), width = texts_.width(line.caption, own);
            // Stops at the first caption that doesn't fit, even if a later one is shorter, so
            // those shown are always the first ones.
            if (left + sample + beside + width > right) break;
            const int middle = room_.top + line_ / 2;
            parts_->samples.push_back(
                {{left, middle - texts_.px(2), left + sample, middle + texts_.px(2)},
                 {.line = page::FigureColor{line.color}, .width = 1, .dashes = line.dashes, .marker = Marker::None},
                 SampleKind::Line,
                 0});
            add(line.caption, own, {left + sample + beside, room_.top, right, room_.top + line_}, {},
                page::Tone::Quiet);
            left += sample + beside + width + texts_.px(BetweenCaptions);
            titleHeight_ = std::max(titleHeight_, line_);
        }
        // Also counts the titles of the scales, which set `titleHeight_` before. It is 0 when
        // nothing was placed, and the plot then keeps the row.
        room_.top += titleHeight_;
    }

    // ---- Round the plot

    int widthOf(int index) const {
        // The width of the widest number, used for all of them. `lines` counts those between the
        // two ends, so a scale with 4 lines has 6 numbers, from 0 to lines + 1.
        if (!hasLabels(index)) return 0;
        int widest = 0;
        for (int i = 0; i <= scale(index).lines + 1; ++i)
            widest = std::max(widest, texts_.width(textOf(index, i), font(partOf(index))));
        return widest;
    }
    std::string textOf(int index, int line) const {
        return axis(index).text(scale(index).at(line), scale(index).decimals());
    }
    // A scale that leaves too little for the plot isn't shown.
    int usedWidth(int index) const {
        // In a room 200 wide, numbers 80 wide stay and 81 are too many. The 0 ends up in `shown_`,
        // which keeps the scale from being drawn as well.
        const int width = widthOf(index);
        return width > room_.width() * 2 / 5 ? 0 : width;
    }

    // Both ways of arranging set `plot` and `lanes`, which the grid, figures and curves below
    // read.
    void arrange() {
        if (chart_.isUpright)
            arrangeUpright();
        else
            arrangeLying();
        const Rect& plot = parts_->plot;
        // Leaves a chart without figures when nothing remains for the plot.
        if (plot.isEmpty()) return;
        parts_->groups = chart_.groups;
        parts_->plotGround = chart_.plotGround;
        const Plot place{plot, parts_->lanes, chart_.isUpright, texts_.line()};
        addGrid(place, 0);
        if (hasSecondScale() && axis(1).hasGrid) addGrid(place, 1);
        if (chart_.shape != Shape::Lines) parts_->figures.push_back(makeBars(chart_, texts_, place, scale(0)));
        if (chart_.shape == Shape::Lines) parts_->figures.push_back(makeLines(chart_, texts_, place, scale(0), 0));
        // The first series are bars on the first scale; the others, from number 1 on, are lines on
        // the second.
        if (chart_.shape == Shape::BarsAndLine)
            parts_->figures.push_back(makeLines(chart_, texts_, place, scale(1), 1));
        addCurves(place);
    }

    // Goes from the sides inwards: the scales settle the width of the plot, that gives the lanes,
    // the lanes decide how the names fit, and the depth of the names settles the bottom.
    void arrangeUpright() {
        int left = 0, right = 0;  // what the scales take
        for (const int index : {0, 1}) {
            if (index == 1 && !hasSecondScale()) continue;
            shown_[static_cast<std::size_t>(index)] = usedWidth(index);
            const int width = shown_[static_cast<std::size_t>(index)];
            if (width == 0) continue;
            // Both scales could share a side here, so the wider one counts instead of their sum.
            if (sideOf(index) != Side::Far) left = std::max(left, width + texts_.px(BesideScale));
            if (sideOf(index) != Side::Near) right = std::max(right, width + texts_.px(BesideScale));
        }
        Rect plot{room_.left + left, room_.top, room_.right - right, room_.bottom};
        // The ends of a scale reach beyond the plot by half their height.
        const bool hasScale =
            axis(0).text && height_ >= LeastForScale * line_;  // also where a neighbour has its numbers
        const int half = hasScale ? (texts_.height(font(TextPart::FirstScale)) + 1) / 2 : 0;
        plot.top += half;
        // The width of a lane stays a fraction: a plot 100 wide with 3 groups has lanes of 33.3,
        // so no rounding adds up towards the last group.
        parts_->lanes = {double(plot.left), double(plot.width()) / chart_.groups};
        GroupLabels names;
        // The names may spread over the whole room, also below the scales, but take at most a
        // third of the chart's height.
        if (hasNames()) names = labelGroups(chart_, texts_, parts_->lanes, room_, height_ / 3);
        const bool hasGroupTitle = hasTitles() && !chart_.groupTitle.empty();
        const int titleHeight = hasGroupTitle ? line_ + texts_.px(BelowPlot) : 0;
        // The lowest number and the names share the space below the plot, so only the deeper of
        // the two counts.
        plot.bottom = room_.bottom - std::max(names.depth, half) - titleHeight;
        if (plot.height() < line_ || plot.width() < texts_.px(4)) {  // the figures are worth more than their names
            names = {};
            // Gives the room of names and group title back, and keeps at least 1 of height even if
            // the scale's half line would use it all.
            plot.bottom = std::max(room_.bottom - half, plot.top + 1);
        } else if (hasGroupTitle) {
            add(chart_.groupTitle, font(TextPart::Groups), {plot.left, room_.bottom - line_, plot.right, room_.bottom},
                {Element::GroupTitle}, page::Tone::Quiet, formats::Align::Center);
        }
        parts_->plot = plot;
        parts_->names = {plot.left, plot.bottom + texts_.line(), plot.right, plot.bottom + names.depth};
        // The names were laid out with the plot's edge at 0, so they can move only once the bottom
        // is final.
        names.move(0, plot.bottom);
        take(std::move(names));
        for (const int index : {0, 1})
            if (shown_[static_cast<std::size_t>(index)] > 0) addScaleBeside(index);
    }

    void take(GroupLabels names) {
        for (Label& label : names.labels) parts_->labels.push_back(std::move(label));
        for (const Rect& place : names.ties) parts_->ties.push_back({place, page::Tone::StrongLine});
    }

    // Needs `plot` and `shown_` to be set. Numbers are centred on their lines, and on both sides
    // if the axis asks for that.
    void addScaleBeside(int index) {
        const Rect& plot = parts_->plot;
        const AxisScale& own = scale(index);
        const formats::Font& font = this->font(partOf(index));
        const int height = texts_.height(font), gap = texts_.px(BesideScale),
                  width = shown_[static_cast<std::size_t>(index)];
        const double apart = double(plot.height()) / (own.lines + 1);
        // Leaves out numbers that would touch. A plot 100 high with 4 lines has them 20 apart; a
        // height of 24 needs 25, so every second one is written: 0, 2 and 4. The 0.01 keeps a flat
        // plot from dividing by zero.
        const int every = std::max(1, static_cast<int>(std::ceil((height + 1) / std::max(apart, 0.01))));
        for (int i = 0; i <= own.lines + 1; i += every) {
            const int top = rounded(plot.bottom - own.share(own.at(i)) * plot.height() - height / 2.0);
            // Numbers are written from the bottom up, so the first one beyond the chart's top ends
            // the loop.
            if (top < parts_->room.top) break;
            for (const bool isRight : {false, true}) {
                if (sideOf(index) == (isRight ? Side::Near : Side::Far)) continue;
                const int left = isRight ? plot.right + gap : plot.left - gap - width;
                parts_->labels.push_back({.text = textOf(index, i),
                                          .place = {left, top, left + width, top + height},
                                          .font = font,
                                          .tone = page::Tone::Quiet,
                                          .across = isRight ? formats::Align::Left : formats::Align::Right,
                                          .node = {Element::Scale, index}});
            }
        }
    }

    // Here the height comes first: the scale below settles it, that gives the lanes, and the names
    // of the groups then decide where the plot begins at the left.
    void arrangeLying() {
        Rect plot = arrangeAboveScale(0);
        parts_->lanes = {double(plot.top), double(plot.height()) / chart_.groups};
        GroupLabels names;
        if (hasNames()) names = labelGroups(chart_, texts_, parts_->lanes, room_, room_.width() * 2 / 5);
        plot.left = room_.left + names.depth;
        parts_->plot = plot;
        parts_->names = {room_.left, plot.top, plot.left, plot.bottom};
        // The names lie at negative x, to the left of an edge at 0, so this puts their right ends
        // beside the plot.
        names.move(plot.left, 0);
        take(std::move(names));
        addScaleBelow(0);
    }

    // The plot of a chart with a scale below it, whose last number may reach beyond the plot.
    Rect arrangeAboveScale(int index) {
        const formats::Font& font = this->font(partOf(index));
        const int height = texts_.height(font), width = widthOf(index);
        Rect plot = room_;
        plot.top += texts_.px(BelowTitle);
        // The title of the scale takes one more line, below the numbers.
        if (hasTitles() && !axis(index).title.empty()) plot.bottom -= height;
        if (width > 0) {
            plot.bottom -= height + belowPlot(height);
            // The last number is centred on the right end of the plot, so half of the widest has
            // to fit beside it.
            plot.right -= width / 2;
        }
        // A plot that got too low takes all the height again. addScaleBelow then finds no room
        // under it and writes neither numbers nor title.
        if (plot.height() < line_) plot.bottom = room_.bottom;
        return plot;
    }

    // Beside a second scale, whose last number reaches below the plot, it keeps clear of that.
    int belowPlot(int height) const {
        // Both the height set aside and the place of the numbers come from here, so they agree.
        // For points with a height of 16 the second term is 8 plus the scaled 2.
        return std::max(texts_.px(BelowPlot), chart_.shape == Shape::Points ? height / 2 + texts_.px(2) : 0);
    }

    void addScaleBelow(int index) {
        const Rect& plot = parts_->plot;
        const AxisScale& own = scale(index);
        const formats::Font& font = this->font(partOf(index));
        const int height = texts_.height(font), top = plot.bottom + belowPlot(height), widest = widthOf(index);
        if (top + height > room_.bottom || widest == 0) return;
        const double apart = double(plot.width()) / (own.lines + 1);
        const int every = std::max(1, static_cast<int>(std::ceil((widest + texts_.px(4)) / std::max(apart, 0.01))));
        for (int i = 0; i <= own.lines + 1; i += every) {
            const std::string text = textOf(index, i);
            const int width = texts_.width(text, font);
            const int left = rounded(plot.left + own.share(own.at(i)) * plot.width() - width / 2.0);
            // Goes on instead of stopping, since a number may stick out at the left end while
            // those after it fit.
            if (left < parts_->room.left || left + width > parts_->room.right) continue;
            parts_->labels.push_back({.text = text,
                                      .place = {left, top, left + width, top + height},
                                      .font = font,
                                      .tone = page::Tone::Quiet,
                                      .node = {Element::Scale, index}});
        }
        if (!hasTitles() || axis(index).title.empty()) return;
        const bool isRight = chart_.shape == Shape::Points;
        add(axis(index).title, font, {plot.left, top + height, room_.right, top + 2 * height},
            {Element::ScaleTitle, index}, page::Tone::Quiet, isRight ? formats::Align::Right : formats::Align::Left);
    }

    // The first axis runs up the side here and the second one along the bottom, so the second
    // settles the bottom and right edge before the first takes its width.
    void arrangePoints() {
        Rect plot = arrangeAboveScale(1);
        const int width = shown_[0] = usedWidth(0);
        const int beside = width > 0 ? width + texts_.px(BesideScale) : 0;
        if (sideOf(0) != Side::Far) plot.left += beside;
        // The numbers beside the plot and the overhanging half number below it can share the space
        // at the right, so the larger need counts and not both.
        if (sideOf(0) != Side::Near) plot.right = std::min(plot.right, room_.right - beside);
        if (width > 0) plot.top += texts_.height(font(TextPart::FirstScale)) / 2;
        parts_->plot = plot;
        if (plot.isEmpty()) return;
        parts_->plotGround = chart_.plotGround;
        if (width > 0) addScaleBeside(0);
        addScaleBelow(1);
        // These plots have no lanes, as points don't stand in groups. The second one isn't
        // upright, which makes its grid lines run from top to bottom.
        addGrid({plot, {}, true, texts_.line()}, 0);
        addGrid({plot, {}, false, texts_.line()}, 1);
        parts_->figures.push_back(makePoints(chart_, texts_, plot, parts_->scales));
    }

    // ---- In the plot

    void addGrid(const Plot& plot, int index) {
        const AxisScale& own = scale(index);
        const auto add = [&](double value, page::Tone tone) {
            const int at = rounded(plot.at(value, own));
            const Rect& area = plot.area;
            parts_->grid.push_back({plot.isUpright ? Rect{area.left, at, area.right, at + plot.line}
                                                   : Rect{at, area.top, at + plot.line, area.bottom},
                                    tone});
        };
        if (axis(index).hasGrid)
            for (int i = 0; i <= own.lines + 1; ++i) add(own.at(i), page::Tone::ThinLine);
        // The base of the first scale is drawn even when the grid is off, and after the thin
        // lines, one of which may lie at the same place.
        if (index == 0) add(own.base(), page::Tone::StrongLine);
    }

    void addCurves(const Plot& plot) {
        const AxisScale& own = scale(0);
        for (const StatisticsLine& line : chart_.statistics) {
            Scene::Parts::Curve curve{.color = line.color, .dashes = line.dashes, .width = texts_.line()};
            const auto add = [&](double along, double value) {
                // Values far off the scale stay within ten plot heights or widths, so the points
                // keep to coordinates that can be drawn while the curve still leaves the plot.
                const double share = std::clamp(own.place(value), -10.0, 10.0);
                const Rect& area = plot.area;
                // A bottom of 200, a height of 100 and a share of 0.25 give 175.5; the half puts
                // the point in the middle of a pixel.
                curve.points << (plot.isUpright ? QPointF(along, area.bottom - share * area.height() + 0.5)
                                                : QPointF(area.left + share * area.width() + 0.5, along));
            };
            // A single height holds for the whole chart, so it becomes a straight line from the
            // first lane's beginning to the last one's end.
            if (line.heights.size() == 1) {
                add(plot.lanes.begin, line.heights.front());
                add(plot.lanes.at(chart_.groups), line.heights.front());
            } else {
                // Groups without a value are passed over, so the curve joins the points on either
                // side of them directly.
                for (std::size_t group = 0; group < line.heights.size(); ++group)
                    if (!std::isnan(line.heights[group]))
                        add(plot.lanes.middle(static_cast<int>(group)), line.heights[group]);
            }
            parts_->curves.push_back(std::move(curve));
        }
    }

    const ChartSpec& chart_;
    Texts texts_;
    std::unique_ptr<Scene::Parts> parts_;
    Rect room_;  // what is left of it
    // `line_` is the height of a group's name and serves as the measure for what fits;
    // `titleHeight_` is that of the row with scale titles and captions, 0 while it is empty.
    int line_ = 0, height_ = 0, titleHeight_ = 0;
    std::array<bool, 2> hasNumbers_{};
    // 0 stands for a scale that isn't drawn.
    std::array<int, 2> shown_{};  // how wide the scales beside the plot are
};

}  // namespace

// The arrangement lives only for this call. Its parts pass into shared ownership as const, so
// nothing changes them once the scene has them.
Scene layOut(const ChartSpec& chart, const page::Surface& surface, page::Rect room) {
    return Scene(std::shared_ptr<const Scene::Parts>(Arrangement(chart, surface, room).build()));
}

}  // namespace charts
