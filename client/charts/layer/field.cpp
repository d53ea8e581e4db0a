// Bars that stand on a floor before two walls. The first row is the nearest one.
#include <algorithm>
#include <cmath>
#include <optional>

#include <QPainterPath>

#include "client/charts/layer/figures.h"

namespace charts {

namespace {

constexpr int BesideFloor = 8;
constexpr double MostForNames = 0.22;  // of the width, on each side
constexpr int FaintCover = 30;         // percent that a bar that lets others through still covers

// From the box, whose sides go from -0.5 to 0.5, to the screen.
class Projection {
  public:
    // The first three rows are where the axes of the box end up, and the fourth is the eye.
    // Dividing by row.dot(row) brings the eye back into units of the box: an axis of (2, 0, 0) and
    // an eye at x = 4 give 4 * 2 / 4 = 2. This needs axes that are perpendicular to each other and
    // not zero.
    explicit Projection(const View& view) : rows_(view.matrix) {
        const Vector& eye = rows_[3];
        const auto inBox = [&](const Vector& row) { return eye.dot(row) / row.dot(row); };
        eye_ = {inBox(rows_[0]), inBox(rows_[1]), inBox(rows_[2])};
    }

    QPointF at(Vector point) const {
        const Vector seen = rows_[0] * point.x + rows_[1] * point.y + rows_[2] * point.z;
        const Vector& eye = rows_[3];
        // A ray from the eye through the point is followed to the plane z = 0. With the eye at z =
        // -4, a point at z = 0 keeps its size and one at z = 4 is drawn at half of it. The limit
        // of 0.1 keeps points beside or behind the eye from dividing by zero or turning over.
        const double nearer = -eye.z / std::max(seen.z - eye.z, 0.1);
        return middle_ + QPointF(eye.x + (seen.x - eye.x) * nearer, -(eye.y + (seen.y - eye.y) * nearer)) * unit_;
    }
    Vector eye() const { return eye_; }  // in the box

    // Call it once and before anything is drawn: it measures the box through at(), which must
    // still have a unit of 1 and its middle at 0.
    void fit(page::Rect room, const View& view) {
        double longest = 0;
        for (int i = 0; i < 3; ++i)
            longest = std::max(longest, rows_[static_cast<std::size_t>(i)].dot(rows_[static_cast<std::size_t>(i)]));
        // As large as the room allows, if nobody has zoomed.
        QPolygonF corners;
        for (const double x : {-0.5, 0.5})
            for (const double y : {-0.5, 0.5})
                for (const double z : {-0.5, 0.5}) corners << at({x, y, z});
        const QRectF bounds = corners.boundingRect();
        // The bounds already contain the length of the axes, so fitting them cancels any zoom; it
        // is multiplied back in here. A longest axis of 2 draws the box at twice the size that
        // fits, and 10 is the limit.
        const double zoom = std::sqrt(longest) > 0 ? std::sqrt(longest) : 1;
        unit_ = std::min(room.width() / bounds.width(), room.height() / bounds.height()) * std::min(zoom, 10.0);
        // The middle of what is seen, not of the box, goes to the middle of the room. Panning is
        // in percent of the room: panAcross 10 in a room of 400 moves by 40 pixels.
        middle_ = QPointF((room.left + room.right) / 2.0, (room.top + room.bottom) / 2.0) - bounds.center() * unit_ +
                  QPointF(view.panAcross * room.width(), -view.panUp * room.height()) / 100;
    }

  private:
    std::array<Vector, 4> rows_;
    Vector eye_;
    QPointF middle_;
    double unit_ = 1;
};

// Two opposite corners in the box; facesOf() needs each coordinate of least to be no greater than
// that of most.
struct Block {
    Vector least, most;
};

// Holds polygons that are already on the screen and knows nothing of the projection. What covers
// what depends on the order of the bars alone, so they must arrive sorted from far to near.
class Field final : public Figures {
  public:
    struct Face {
        QPolygonF corners;
        int shade;
    };
    struct Bar {
        int series, group, fill;
        bool isFaint;
        std::vector<Face> faces;
    };
    struct Line {
        QPointF from, to;
        page::Tone tone;
    };

    Field(const ChartSpec& chart, std::vector<Bar> bars, std::vector<Line> lines, page::Fill wall, QPolygonF walls)
        : fills_(chart),
          bars_(std::move(bars)),
          lines_(std::move(lines)),
          wall_(std::move(wall)),
          walls_(std::move(walls)) {}

    void draw(page::Surface& surface, const Marks& marks) const override {
        if (!std::holds_alternative<std::monostate>(wall_)) {
            QPainterPath path;
            path.addPolygon(walls_);
            surface.shape(path, wall_, page::NoStroke);
        }
        // A line keeps one pixel even where the surface's scale would round it to none.
        const int width = std::max(1, surface.scale()(1));
        for (const Line& line : lines_) {
            QPainterPath path(line.from);
            path.lineTo(line.to);
            surface.shape(path, {}, {.ink = line.tone, .width = width});
        }
        for (const Bar& bar : bars_) {
            for (const Face& face : bar.faces) {
                QPainterPath path;
                path.addPolygon(face.corners);
                path.closeSubpath();
                page::Fill fill = shaded(fills_.fill(bar.fill), face.shade);
                // Just a FigureColor has a cover to lower; any other kind of fill stays as it is,
                // even for a faint bar.
                if (auto* figure = std::get_if<page::FigureColor>(&fill); figure != nullptr && bar.isFaint)
                    figure->cover = FaintCover;
                surface.shape(path, fill, fills_.outline(bar.fill));
            }
            // Framed right after its own faces, so that nearer bars, which follow, cover the frame
            // as they cover the bar.
            if (marks.has(bar.series, bar.group)) frame(surface, bar);
        }
    }

    Node at(page::Point point) const override {
        // From near to far, so that the bar in front wins. The half added to the point tests the
        // middle of the pixel, not its corner.
        for (auto bar = bars_.rbegin(); bar != bars_.rend(); ++bar)
            for (const Face& face : bar->faces)
                if (face.corners.containsPoint(QPointF(point.x + 0.5, point.y + 0.5), Qt::OddEvenFill))
                    return {Element::Figure, bar->series, bar->group};
        return {};
    }

    page::Rect outline(const Node& node) const override {
        for (const Bar& bar : bars_) {
            if (node.element != Element::Figure || bar.series != node.series || bar.group != node.group) continue;
            QRectF bounds;
            for (const Face& face : bar.faces) bounds |= face.corners.boundingRect();
            const QRect whole = bounds.toAlignedRect();
            // QRect counts its right and bottom pixels as inside, while page::Rect ends just after
            // them.
            return {whole.left(), whole.top(), whole.right() + 1, whole.bottom() + 1};
        }
        return {};
    }

  private:
    static void frame(page::Surface& surface, const Bar& bar) {
        QPainterPath outline;
        for (const Face& face : bar.faces) {
            QPainterPath path;
            path.addPolygon(face.corners);
            path.closeSubpath();
            // Uniting the faces leaves the silhouette, so the edges between them are not stroked.
            outline = outline.united(path);
        }
        surface.shape(outline, {}, {.ink = page::Tone::Text, .width = surface.scale()(2)});
    }

    Fills fills_;
    std::vector<Bar> bars_;  // from far to near
    std::vector<Line> lines_;
    page::Fill wall_;
    QPolygonF walls_;
};

// Puts the box together.
class Builder {
  public:
    // An unsound view is replaced by the default one before the projection is made from it. The
    // room is fitted last, as it measures texts, and before any point is projected for drawing.
    Builder(const ChartSpec& chart, const Texts& texts, page::Rect room, const AxisScale& scale)
        : chart_(chart),
          texts_(texts),
          room_(room),
          scale_(scale),
          fills_(chart),
          view_(chart.view.isSound() ? chart.view : View()),
          look_(view_) {
        groups_ = chart.groups;
        series_ = chart.seriesCount();
        fitIntoRoom();
    }

    // put() drops a name that would touch an earlier one, so this order is also one of precedence:
    // the scale, then the groups, then the series. The bars, lines and labels are moved out, so a
    // builder is good for one call.
    Placed build() {
        addWalls();
        addBars();
        addScale();
        addGroupNames();
        addSeriesNames();
        return {std::make_unique<Field>(chart_, std::move(bars_), std::move(lines_), chart_.plotGround, walls_),
                std::move(labels_)};
    }

  private:
    // Which side of the box lies away from the user: -0.5 or 0.5.
    double farX() const { return look_.eye().x > 0 ? -0.5 : 0.5; }
    double farZ() const { return look_.eye().z > 0 ? -0.5 : 0.5; }
    // The scale's share from 0 to 1 becomes a height from -0.5, the floor, to 0.5, the top.
    double heightOf(double value) const { return scale_.share(value) - 0.5; }
    const formats::Font& font(TextPart part) const { return chart_.text(part).font; }
    // Both the space kept for names and the names themselves depend on this, so the two stay in
    // step.
    bool hasNames() const { return chart_.text(TextPart::Groups).isShown && room_.height() >= 7 * line(); }
    int line() const { return texts_.height(font(TextPart::Groups)); }

    // Space is kept on the left for the wider of the scale's two ends, on the right for the
    // longest series name, and below for one and a half lines. Each side gives up at most 22
    // percent: in a room of 500, a name of 130 gets 110. Half a line stays free above, as the
    // scale's numbers are centred on their marks.
    void fitIntoRoom() {
        const double most = MostForNames * room_.width();
        int left = 0, right = 0, below = 0;
        if (chart_.axes[0].hasLabels && chart_.axes[0].text)
            for (const double end : {scale_.least, scale_.most})
                left = std::max(left,
                                texts_.width(chart_.axes[0].text(end, scale_.decimals()), font(TextPart::FirstScale)));
        if (hasNames()) {
            for (const SeriesLook& series : chart_.series)
                right = std::max(right, texts_.width(series.label, font(TextPart::Groups)));
            below = line() * 3 / 2;
        }
        const int gap = texts_.px(BesideFloor);
        look_.fit({room_.left + static_cast<int>(std::min<double>(left, most)) + gap, room_.top + line() / 2,
                   room_.right - static_cast<int>(std::min<double>(right, most)) - gap, room_.bottom - below},
                  view_);
    }

    void line(Vector from, Vector to, page::Tone tone) { lines_.push_back({look_.at(from), look_.at(to), tone}); }

    void addWalls() {
        const double x = farX(), z = farZ();
        for (const double bottom : {-0.5, 0.5}) {  // the floor, and the upper edges of the walls
            line({x, bottom, -z}, {x, bottom, z}, bottom < 0 ? page::Tone::StrongLine : page::Tone::ThinLine);
            line({x, bottom, z}, {-x, bottom, z}, bottom < 0 ? page::Tone::StrongLine : page::Tone::ThinLine);
        }
        line({-x, -0.5, -z}, {x, -0.5, -z}, page::Tone::StrongLine);
        line({-x, -0.5, -z}, {-x, -0.5, z}, page::Tone::StrongLine);
        // The fourth upright edge, at the nearest corner, is left out because it would run in
        // front of the bars.
        for (const Vector corner : {Vector{x, 0, -z}, Vector{x, 0, z}, Vector{-x, 0, z}})
            line({corner.x, -0.5, corner.z}, {corner.x, 0.5, corner.z}, page::Tone::ThinLine);
        // Only the lines between the ends; 0 and lines + 1 are the edges drawn above.
        if (chart_.axes[0].hasGrid)
            for (int i = 1; i <= scale_.lines; ++i) {
                const double y = heightOf(scale_.at(i));
                line({x, y, -z}, {x, y, z}, page::Tone::ThinLine);
                line({x, y, z}, {-x, y, z}, page::Tone::ThinLine);
            }
        // The corners go once around the outline of the floor and both walls, so that one polygon
        // fills all three. Another order would make it cross itself.
        for (const Vector& corner : {Vector{x, -0.5, -z}, Vector{-x, -0.5, -z}, Vector{-x, -0.5, z}, Vector{-x, 0.5, z},
                                     Vector{x, 0.5, z}, Vector{x, 0.5, -z}})
            walls_ << look_.at(corner);
    }

    // From a side to its cells, the farthest first: the eye may stand between them.
    static std::vector<int> fromFar(int count, double eye) {
        std::vector<int> order;
        for (int i = 0; i < count; ++i) order.push_back(i);
        // With 4 cells and the eye at 0.1 the distances are 0.475, 0.225, 0.025 and 0.275, so the
        // order is 0, 3, 1, 2.
        std::ranges::stable_sort(order, std::greater(), [&](int i) { return std::abs((i + 0.5) / count - 0.5 - eye); });
        return order;
    }

    void addBars() {
        // barSize is in percent of a cell: 60 with 4 groups makes bars 0.15 wide in cells of 0.25.
        const double wide = chart_.barSize[0] / 100.0 / std::max(groups_, 1),
                     deep = chart_.barSize[1] / 100.0 / std::max(series_, 1);
        const double base = heightOf(scale_.base());
        // Sorting rows and columns apart is enough while each bar stays within its own cell.
        for (const int series : fromFar(series_, look_.eye().z))
            for (const int group : fromFar(groups_, look_.eye().x)) {
                const double value = chart_.at(series, group);
                if (std::isnan(value)) continue;
                // The middle of the cell: group 0 of 4 stands at -0.375. Below, min and max are
                // needed since a value under the base hangs down from it.
                const double x = (group + 0.5) / groups_ - 0.5, z = (series + 0.5) / series_ - 0.5, y = heightOf(value);
                bars_.push_back({series, group, fills_.find(series, group), isFaint(series, group),
                                 facesOf({{x - wide / 2, std::min(base, y), z - deep / 2},
                                          {x + wide / 2, std::max(base, y), z + deep / 2}})});
            }
    }
    bool isFaint(int series, int group) const {
        const auto has = [](const std::vector<bool>& faint, int i) {
            // The lists may be shorter than the chart; what they don't reach is not faint.
            return static_cast<std::size_t>(i) < faint.size() && faint[static_cast<std::size_t>(i)];
        };
        return has(chart_.faintSeries, series) || has(chart_.faintGroups, group);
    }

    // Those that the eye sees.
    std::vector<Field::Face> facesOf(const Block& block) const {
        const Vector eye = look_.eye(), &a = block.least, &b = block.most;
        std::vector<Field::Face> faces;
        const auto add = [&](int shade, Vector one, Vector two, Vector three, Vector four) {
            faces.push_back({QPolygonF({look_.at(one), look_.at(two), look_.at(three), look_.at(four)}), shade});
        };
        const auto side = [&](double x) {
            add(DarkerSide, {x, a.y, a.z}, {x, b.y, a.z}, {x, b.y, b.z}, {x, a.y, b.z});
        };
        const auto front = [&](double z) { add(0, {a.x, a.y, z}, {b.x, a.y, z}, {b.x, b.y, z}, {a.x, b.y, z}); };
        const auto flat = [&](double y, int shade) {
            add(shade, {a.x, y, a.z}, {b.x, y, a.z}, {b.x, y, b.z}, {a.x, y, b.z});
        };
        // A face shows when the eye is beyond its plane. An eye between the two planes of an axis
        // sees neither, so there are at most three faces, and as they don't overlap on the screen
        // their order is of no matter.
        if (eye.x < a.x) side(a.x);
        if (eye.x > b.x) side(b.x);
        if (eye.z < a.z) front(a.z);
        if (eye.z > b.z) front(b.z);
        if (eye.y > b.y) flat(b.y, LighterTop);
        if (eye.y < a.y) flat(a.y, DarkerSide);
        return faces;
    }

    // ---- Names

    bool isFree(const Label& label) {
        // Widened to the sides alone, so that names in a row keep a distance while lines may
        // follow closely.
        const page::Rect place = label.place.inset(-texts_.px(2), 0);
        // The part within the room equals the whole place only if nothing sticks out.
        const bool isInside = (label.place & room_) == label.place;
        if (!isInside ||
            std::ranges::any_of(labels_, [&](const Label& each) { return !(each.place & place).isEmpty(); }))
            return false;
        return true;
    }
    // at is on the upper edge of the text, and across is the share of its width that lies left of
    // it. A width of 50 at 200 with 0.6 goes from 170 to 220; 0 begins at the point and 1 ends
    // there.
    void put(std::string text, const formats::Font& font, QPointF at, double across, page::Tone tone, Node node) {
        const int most = static_cast<int>(MostForNames * room_.width());
        const int width = std::min(texts_.width(text, font), most), height = texts_.height(font);
        const int left = static_cast<int>(std::lround(at.x() - across * width)),
                  top = static_cast<int>(std::lround(at.y()));
        Label label = texts_.label(text, font, {left, top, left + width, top + height}, node);
        label.tone = tone;
        label.margin = texts_.px(4);
        if (!label.text.empty() && isFree(label)) labels_.push_back(std::move(label));
    }

    // At the outer edge of the wall that stands at the side.
    void addScale() {
        const ChartAxis& axis = chart_.axes[0];
        if (!axis.hasLabels || !axis.text || room_.height() < 4 * line()) return;
        const formats::Font& own = font(TextPart::FirstScale);
        const double half = texts_.height(own) / 2.0, gap = texts_.px(BesideFloor);
        // Two upright edges can carry the scale: the near end of the side wall and the far end of
        // the back wall. Which one is on the left changes as the box turns.
        const bool isLeft = look_.at({farX(), 0, -farZ()}).x() < look_.at({-farX(), 0, farZ()}).x();
        const bool isFar = axis.side == ChartAxis::Side::Far;
        // The left one of the two, or the right one for a scale on the far side.
        const Vector edge = isLeft != isFar ? Vector{farX(), 0, -farZ()} : Vector{-farX(), 0, farZ()};
        // Both ends are included: 3 lines give 5 numbers.
        for (int i = 0; i <= scale_.lines + 1; ++i) {
            const QPointF at = look_.at({edge.x, heightOf(scale_.at(i)), edge.z});
            put(axis.text(scale_.at(i), scale_.decimals()), own, at + QPointF(isFar ? gap : -gap, -half), isFar ? 0 : 1,
                page::Tone::Quiet, {Element::Scale, 0});
        }
    }

    void addGroupNames() {
        if (!hasNames() || chart_.headings.empty()) return;
        for (const Heading& heading : chart_.headings.back()) {
            // Just the last row of headings is shown, each at the middle of the group with its
            // first index.
            const double x = (heading.first + 0.5) / groups_ - 0.5;
            put(heading.text, font(TextPart::Groups), look_.at({x, -0.5, -farZ()}) + QPointF(0, texts_.px(BesideFloor)),
                0.6, page::Tone::Text, {Element::GroupLabel, None, heading.first});
        }
    }
    void addSeriesNames() {
        if (!hasNames()) return;
        const double half = line() / 2.0, gap = texts_.px(BesideFloor);
        // The names stand along the floor's edge opposite the side wall and point away from the
        // box, so they begin or end there depending on the turn.
        const bool isRight = look_.at({-farX(), -0.5, 0}).x() > look_.at({farX(), -0.5, 0}).x();
        for (int series = 0; series < series_; ++series) {
            const double z = (series + 0.5) / series_ - 0.5;
            // Labels repeat when there are more series than looks: with 3 looks, series 4 takes
            // the label of look 1.
            put(chart_.series[static_cast<std::size_t>(series) % chart_.series.size()].label, font(TextPart::Groups),
                look_.at({-farX(), -0.5, z}) + QPointF(isRight ? gap : -gap, -half + gap / 2), isRight ? 0 : 1,
                page::Tone::Text, {Element::SeriesLabel, series});
        }
    }

    const ChartSpec& chart_;
    const Texts& texts_;
    page::Rect room_;
    AxisScale scale_;
    // Field makes its own Fills from the same chart, so the indexes found here mean the same
    // there.
    Fills fills_;
    // Must stay declared before look_, which is initialized from it.
    View view_;
    Projection look_;
    int groups_ = 0, series_ = 0;
    std::vector<Field::Bar> bars_;
    std::vector<Field::Line> lines_;
    QPolygonF walls_;
    std::vector<Label> labels_;
};

}  // namespace

Placed makeField(const ChartSpec& chart, const Texts& texts, page::Rect room, const AxisScale& scale) {
    return Builder(chart, texts, room, scale).build();
}

}  // namespace charts
