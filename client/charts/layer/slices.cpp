// A pie with its names and values beside the slices.
#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <numeric>

#include <QPainterPath>

#include "client/charts/layer/figures.h"

namespace charts {

namespace {

constexpr int Apart = 2, DepthUnits = 8;
constexpr int BesidePie = 8, Leader = 26, LeaderBend = 8, BeforeValue = 8;
constexpr double PulledOut = 0.1;     // of the radius
constexpr double MostForNames = 0.3;  // of the width, on each side

// `to` is greater than `from` and may pass 360, as a slice across the top isn't split: one of 30
// degrees that begins at 350 ends at 380.
struct Slice {
    int group;
    double from, to;  // in degrees from the top on, clockwise
    double middle() const { return (from + to) / 2; }
};

// An ellipse, as the pie is seen from above or from the side.
struct Disc {
    QPointF middle;
    double radius = 0, flatness = 1;

    QPointF at(double degrees, double reach = 1) const {
        const double angle = degrees * std::numbers::pi / 180;
        // Sine goes across and the negative cosine up, as y grows downwards: 0 degrees is the top,
        // 90 the right. Only the height is flattened.
        return middle + QPointF(std::sin(angle), -std::cos(angle) * flatness) * radius * reach;
    }
    QRectF bounds() const {
        return {middle.x() - radius, middle.y() - radius * flatness, 2 * radius, 2 * radius * flatness};
    }
    // Qt counts from the right against the clock.
    void addArc(QPainterPath& path, double from, double to) const { path.arcTo(bounds(), 90 - from, from - to); }
};

// Draws the pie and finds its slices. Slices, leaders and disc are settled when it is made; only
// the marks differ from one drawing to the next. The current slice is drawn pulled out, but at()
// and outline() use its place at rest, so their answers don't depend on the marks.
class Slices final : public Figures {
  public:
    // Seen straight from above, a pie shows no rim and depth_ is 0. A tilted one has a rim of at
    // least one pixel.
    Slices(const ChartSpec& chart, const Texts& texts, std::vector<Slice> slices, const Disc& disc,
           std::vector<QPolygonF> leaders)
        : fills_(chart),
          slices_(std::move(slices)),
          leaders_(std::move(leaders)),
          disc_(disc),
          depth_(disc.flatness < 1 ? std::max(1, texts.px(chart.depth) / DepthUnits) : 0) {}

    void draw(page::Surface& surface, const Marks& marks) const override {
        if (slices_.empty()) {  // all are zero, or there is none
            QPainterPath ring;
            ring.addEllipse(disc_.bounds());
            surface.shape(ring, {}, {.ink = page::Tone::StrongLine, .width = std::max(1, surface.scale()(1))});
            return;
        }
        for (const QPolygonF& leader : leaders_) {
            QPainterPath path;
            path.addPolygon(leader);
            surface.shape(path, {}, {.ink = page::Tone::StrongLine, .width = std::max(1, surface.scale()(1))});
        }
        // Sides come before the slices, whose upper faces then cover whatever reaches under them.
        if (depth_ > 0)
            for (const Slice& slice : slices_) drawSide(surface, slice, isCurrent(marks, slice));
        for (const Slice& slice : slices_)
            if (!isCurrent(marks, slice)) drawSlice(surface, slice, false);
        // The angle that two gaps take up at the rim, in degrees: with gaps of 2 and a radius of
        // 100 it is 4 / 100 * 180 / pi, about 2.3. A slice no wider than that gets no gap lines,
        // which would hide most of it.
        const double narrowest = surface.scale()(Apart) * 2 / std::max(disc_.radius, 1.0) * 180 / std::numbers::pi;
        for (const Slice& slice : slices_)  // the ground shows between them
            if (slices_.size() > 1 && slice.to - slice.from > narrowest)
                for (const double edge : {slice.from, slice.to})
                    surface.lines(std::array{disc_.middle, disc_.at(edge, 1.01)},
                                  {.ink = page::Tone::Ground, .width = surface.scale()(Apart)});
        // After the gaps, so that their lines don't cut through the slice that is pulled out.
        for (const Slice& slice : slices_)
            if (isCurrent(marks, slice)) drawSlice(surface, slice, true);
        // All frames are drawn before any slice is filled again. Where two selected slices touch,
        // the second pass covers the frame between them.
        for (const Slice& slice : slices_)
            if (marks.has(0, slice.group)) frameSelected(surface, pathOf(slice, isCurrent(marks, slice)));
        for (const Slice& slice : slices_)  // the frame lies round them
            if (marks.has(0, slice.group))
                surface.shape(pathOf(slice, isCurrent(marks, slice)), fills_.fill(fills_.find(0, slice.group)),
                              page::NoStroke);
    }

    Node at(page::Point point) const override {
        // Tests the middle of the pixel. The slice is taken at rest, or it could slip away from
        // the pointer as soon as it became current.
        for (const Slice& slice : slices_)
            if (pathOf(slice, false).contains(QPointF(point.x + 0.5, point.y + 0.5)))
                return {Element::Figure, 0, slice.group};
        return {};
    }

    page::Rect outline(const Node& node) const override {
        // The series is the whole pie, so its outline is there even when no group has a slice.
        if (node.element == Element::Line) return whole(disc_.bounds());
        for (const Slice& slice : slices_)
            if (node.element == Element::Figure && slice.group == node.group)
                return whole(pathOf(slice, false).boundingRect());
        return {};
    }

  private:
    static page::Rect whole(const QRectF& place) {
        // Rounded outwards on every side, so that pixels which are only partly covered belong to
        // the place.
        return {static_cast<int>(std::floor(place.left())), static_cast<int>(std::floor(place.top())),
                static_cast<int>(std::ceil(place.right())), static_cast<int>(std::ceil(place.bottom()))};
    }
    // A single slice is never pulled out, as it has no neighbours to stand out from.
    bool isCurrent(const Marks& marks, const Slice& slice) const {
        return marks.currentGroup == slice.group && slices_.size() > 1;
    }
    Disc discOf(const Slice& slice, bool isPulledOut) const {
        Disc disc = disc_;
        // The middle moves along the slice's own direction, by 10 pixels at a radius of 100.
        // makeSlices() keeps this much room free round the pie.
        if (isPulledOut) disc.middle = disc_.at(slice.middle(), PulledOut);
        return disc;
    }
    QPainterPath pathOf(const Slice& slice, bool isPulledOut) const {
        const Disc disc = discOf(slice, isPulledOut);
        QPainterPath path;
        // A full circle is an ellipse of its own, since the way from the middle to the rim would
        // otherwise show as a line in its outline.
        if (slice.to - slice.from >= 360) {
            path.addEllipse(disc.bounds());
            return path;
        }
        path.moveTo(disc.middle);
        path.lineTo(disc.at(slice.from));
        disc.addArc(path, slice.from, slice.to);
        path.closeSubpath();
        return path;
    }
    void drawSlice(page::Surface& surface, const Slice& slice, bool isPulledOut) const {
        const int fill = fills_.find(0, slice.group);
        surface.shape(pathOf(slice, isPulledOut), fills_.fill(fill), fills_.outline(fill));
    }
    // The part of its rim that is seen from the front: from the right over the bottom to the left.
    void drawSide(page::Surface& surface, const Slice& slice, bool isPulledOut) const {
        const Disc disc = discOf(slice, isPulledOut);
        Disc below = disc;
        below.middle.ry() += depth_;
        // The front runs from 90 to 270 degrees. As slices may pass 360, it is tried again a turn
        // later, from 450 to 630. A slice from 200 to 500 shows two pieces: 200 to 270 and 450 to
        // 500.
        for (const double round : {0.0, 360.0}) {
            const double from = std::max(slice.from, 90 + round), to = std::min(slice.to, 270 + round);
            if (from >= to) continue;
            QPainterPath side(disc.at(from));
            disc.addArc(side, from, to);
            side.lineTo(below.at(to));
            // The lower arc runs backwards, so that the path closes as a band between both rims.
            below.addArc(side, to, from);
            side.closeSubpath();
            surface.shape(side, shaded(fills_.fill(fills_.find(0, slice.group)), DarkerSide), page::NoStroke);
        }
    }

    Fills fills_;
    std::vector<Slice> slices_;
    std::vector<QPolygonF> leaders_;  // from slices to their names
    Disc disc_;
    int depth_;
};

// Turns the figures of the first series into angles by their share of the total. Negative figures
// count by their size; missing and infinite ones count as zero.
std::vector<Slice> divide(const ChartSpec& chart) {
    double total = 0;
    const auto size = [&](int group) {
        const double value = chart.seriesCount() > 0 ? std::abs(chart.at(0, group)) : 0;
        // Dividing by the number of groups leaves the shares as they are but keeps the sum from
        // overflowing: two figures of 1.7e308 add up to 1.7e308 instead of infinity.
        return std::isfinite(value) ? value / std::max(chart.groups, 1) : 0;  // the sum, too, is a number
    };
    for (int group = 0; group < chart.groups; ++group) total += size(group);
    std::vector<Slice> slices;
    // The remainder of a negative number is negative in C++, hence the second step: -90 becomes
    // 270.
    double at = ((chart.pie.turn % 360) + 360) % 360;
    // With a total of zero no slice is made, which also avoids dividing by it.
    for (int group = 0; group < chart.groups && total > 0; ++group) {
        const double angle = size(group) / total * 360;
        // Groups without a share are left out, so a slice's index isn't its group; use
        // Slice::group.
        if (angle <= 0) continue;
        // Against the clock the position moves back before the slice is stored, so that `from`
        // still comes before `to`. A quarter at turn 0 runs from 270 to 360, and clockwise from 0
        // to 90.
        if (!chart.pie.isClockwise) at -= angle;
        slices.push_back({group, at < 0 ? at + 360 : at, (at < 0 ? at + 360 : at) + angle});
        if (chart.pie.isClockwise) at += angle;
        if (at >= 360) at -= 360;
        if (at < 0) at += 360;
    }
    return slices;
}

// Places the names. Each stands level with its slice, or moves up or down by at most a line; the larger slices choose
// first.
class Names {
  public:
    // Chart and texts are kept by reference and must outlive this object.
    Names(const ChartSpec& chart, const Texts& texts, page::Rect room, const Disc& disc)
        : chart_(chart), texts_(texts), room_(room), disc_(disc), font_(chart.text(TextPart::Values).font) {}

    // Finds a free line, cuts the name to the width that is left, then adds name, value and
    // leader. Where there is no line or no width, it adds nothing, and the line stays free for a
    // smaller slice.
    void add(const Slice& slice) {
        const int line = texts_.height(font_);
        // The middle may pass 360: for a slice from 350 to 380 it is 365, which is 5 and so on the
        // right.
        const bool isRight = std::fmod(slice.middle(), 360) < 180;
        // The distance is given in radii: with a radius of 100, 8 pixels beside the pie and lines
        // of 16, the reach is 1.16.
        const QPointF beside = disc_.at(slice.middle(), 1 + (texts_.px(BesidePie) + line / 2.0) / disc_.radius);
        const int top = freeTop(static_cast<int>(std::lround(beside.y() - line / 2.0)), isRight, line);
        if (top < 0) return;

        const std::string& name = chart_.headings.back()[static_cast<std::size_t>(slice.group)].text;
        const std::string value =
            chart_.pie.hasValues && chart_.valueText ? chart_.valueText(0, slice.group) : std::string();
        const int valueWidth = value.empty() ? 0 : texts_.width(value, font_) + texts_.px(BeforeValue);
        const int nameWidth = texts_.width(name, font_);
        const int begin = beginAt(top + line / 2, isRight);
        const int free = isRight ? room_.right - begin : begin - room_.left;
        // Only the name is cut; the value keeps its full width.
        const int width = std::min(nameWidth, free - valueWidth);
        if (width <= 0) return;
        // On the left the whole text ends at `begin`. With 100 there, a name of 40 and a value of
        // 30 including its gap of 8, the name stands from 30 to 70 and the value from 78 to 100.
        const int left = isRight ? begin : begin - width - valueWidth;
        const Node node{Element::Figure, 0, slice.group};
        Label label = texts_.label(name, font_, {left, top, left + width, top + line}, node);
        if (label.text.empty()) return;
        labels.push_back(std::move(label));
        if (!value.empty())
            labels.push_back(
                {.text = value,
                 .place = {left + width + texts_.px(BeforeValue), top, left + width + valueWidth, top + line},
                 .font = font_,
                 .tone = page::Tone::Quiet,
                 .node = node});
        // freeTop() has left the wanted line in wanted_. It is recorded only here, once the name
        // is sure to be shown.
        taken_[isRight ? 1 : 0].push_back({wanted_, top});
        if (!chart_.pie.hasLeaders) return;
        const double way = isRight ? 1 : -1, y = top + line / 2 + 0.5;
        const QPointF rim = disc_.at(slice.middle(), 1 + texts_.px(2) / disc_.radius);
        // Takes only x from the disc and y from the text, so the last stretch of the leader is
        // level.
        const QPointF bend(disc_.at(slice.middle(), 1 + texts_.px(LeaderBend) / disc_.radius).x(), y);
        leaders.push_back({rim, bend, QPointF(begin - way * texts_.px(4), y)});
    }

    std::vector<Label> labels;
    std::vector<QPolygonF> leaders;

  private:
    // The line a name asked for and the one it got. The first decides the order, the second the
    // room taken.
    struct Taken {
        int wanted, top;
    };

    // Where the text begins, or ends on the left: in one line when leaders bridge the way, else close to the pie.
    int beginAt(int y, bool isRight) const {
        double reach = disc_.radius + texts_.px(Leader);
        if (!chart_.pie.hasLeaders) {
            const double line = texts_.height(font_);
            // Down to the edge of the line that is nearer to the pie's middle, and stretched so
            // that the ellipse can be treated as a circle.
            const double down = std::max(0.0, std::abs(y - disc_.middle.y()) - line / 2) / disc_.flatness;
            const double outer = disc_.radius * (1 + PulledOut);
            // Half the pie's width at that height, by Pythagoras, with room for a slice that is
            // pulled out. A radius of 100 gives an outer one of 110; 66 down leaves 88, and the
            // name begins 8 further out. Beyond the pie the root is taken of zero.
            reach = std::sqrt(std::max(0.0, outer * outer - down * down)) + texts_.px(BesidePie);
        }
        return static_cast<int>(std::lround(disc_.middle.x() + (isRight ? reach : -reach)));
    }

    // Names stand in the order of their slices.
    int freeTop(int wanted, bool isRight, int line) {
        wanted_ = wanted;
        const auto fits = [&](int top) {
            return top >= room_.top && top + line <= room_.bottom &&
                   std::ranges::all_of(taken_[isRight ? 1 : 0], [&](const Taken& other) {
                       // A name that wanted a higher line must end above this one, and one that
                       // wanted a lower line must begin below it. Equal wishes put the newcomer
                       // above.
                       return other.wanted < wanted ? top >= other.top + line : top + line <= other.top;
                   });
        };
        // Tries the nearest lines first, upwards before downwards.
        for (int away = 0; away <= line; ++away)
            for (const int top : {wanted - away, wanted + away})
                if (fits(top)) return top;
        return -1;
    }

    const ChartSpec& chart_;
    const Texts& texts_;
    page::Rect room_;
    Disc disc_;
    formats::Font font_;
    std::vector<Taken> taken_[2];  // left, right
    int wanted_ = 0;
};

}  // namespace

// The order matters: the slices tell which names to measure, the names how much room the pie
// keeps, and the finished disc where each name goes.
Placed makeSlices(const ChartSpec& chart, const Texts& texts, page::Rect room) {
    std::vector<Slice> slices = divide(chart);
    const formats::Font& font = chart.text(TextPart::Values).font;
    const int line = texts.height(font);
    // In a low room the names are dropped altogether and the pie takes their space.
    const bool hasNames = chart.pie.hasLabels && chart.text(TextPart::Values).isShown && !slices.empty() &&
                          !chart.headings.empty() && room.height() >= 7 * line;
    // These point into `slices`, which must stay unchanged until the names are placed.
    std::vector<const Slice*> bySize;
    for (const Slice& slice : slices) bySize.push_back(&slice);
    std::ranges::stable_sort(bySize, [](const Slice* a, const Slice* b) { return a->to - a->from > b->to - b->from; });

    // A tilt of 60 gives a flatness of 0.5. The limit of 80 keeps it well above zero, as it is
    // divided by later. Without depth the tilt has no effect.
    Disc disc{.middle = {(room.left + room.right) / 2.0, (room.top + room.bottom) / 2.0},
              .flatness = chart.depth > 0 ? std::cos(std::clamp(chart.pie.tilt, 0, 80) * std::numbers::pi / 180) : 1};
    double across = room.width(), down = room.height() - (chart.depth > 0 ? texts.px(chart.depth) / DepthUnits : 0);
    if (hasNames) {
        int widest = 0;  // names that no one will see aren't measured
        for (std::size_t i = 0; i < std::min<std::size_t>(bySize.size(), 40); ++i) {
            const auto group = static_cast<std::size_t>(bySize[i]->group);
            int width = texts.width(chart.headings.back()[group].text, font);
            if (chart.pie.hasValues && chart.valueText)
                width += texts.px(BeforeValue) + texts.width(chart.valueText(0, bySize[i]->group), font);
            widest = std::max(widest, width);
        }
        const int beside = texts.px(chart.pie.hasLeaders ? Leader : BesidePie);
        // Long names can't squeeze the pie away: in a room 400 wide they get at most 120 on each
        // side, which with 8 beside the pie leaves 144. What is longer is cut in Names::add().
        across -= 2 * (std::min<double>(widest, MostForNames * room.width()) + beside);
        down -= line;
    }
    // A flattened pie needs less height: 110 down at a flatness of 0.5 counts as 220, which gives
    // a radius of 100 after the room for pulling out. At least 1, since Names divides by it.
    disc.radius = std::max(1.0, std::min(across, down / disc.flatness) / 2 / (1 + PulledOut));
    Names names(chart, texts, room, disc);
    if (hasNames)
        for (const Slice* slice : bySize) names.add(*slice);
    // The leaders go with the figures, which draw them beneath the slices; the labels are handed
    // back separately.
    return {std::make_unique<Slices>(chart, texts, std::move(slices), disc, std::move(names.leaders)),
            std::move(names.labels)};
}

}  // namespace charts
