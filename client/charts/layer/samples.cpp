/*
 * Shapes and draws the markers of charts and the samples that stand for a series. drawSample()
 * draws a line, a marker or a box, and leaves markers to drawMarker(), which takes its outline
 * from markerPath() except for squares. Sizes change hands on the way: drawSample() scales the
 * marker size and line width itself, while drawMarker() and markerPath() expect sizes in final
 * coordinates.
 */
#include "client/charts/layer/samples.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include <QPainterPath>

namespace charts {

namespace {

constexpr int BoxSize = 11, LineLength = 25;

// Corners on a circle round the middle, the first one at an angle from the top.
QPolygonF corners(int count, double first, double radius, double inner = 0) {
    QPolygonF result;
    // With an inner radius there are twice as many corners, and every second one lies on the inner
    // circle, which makes a star.
    const int points = inner > 0 ? 2 * count : count;
    for (int i = 0; i < points; ++i) {
        const double angle = (first + i * 360.0 / points) * std::numbers::pi / 180;
        const double reach = inner > 0 && i % 2 == 1 ? inner : radius;
        // The minus sign puts angle 0 at the top, as y grows downwards. Four corners from 0 thus
        // lie at the top, right, bottom and left.
        result << QPointF(reach * std::sin(angle), -reach * std::cos(angle));
    }
    return result;
}

QPolygonF beams(double half, double turned) {  // of a plus; a cross is turned
    // Half the width of a beam, so a beam is a third as wide as it is long: with a `half` of 3 it
    // measures 2 by 6.
    const double arm = half / 3;
    const QPolygonF plus({{-arm, -half},
                          {arm, -half},
                          {arm, -arm},
                          {half, -arm},
                          {half, arm},
                          {arm, arm},
                          {arm, half},
                          {-arm, half},
                          {-arm, arm},
                          {-half, arm},
                          {-half, -arm},
                          {-arm, -arm}});
    // Turns about the origin, so this has to come before markerPath() moves the shape to its
    // place.
    return QTransform().rotate(turned).map(plus);
}

}  // namespace

// With bars and a line, series 0 is the bars and gets a box; later ones get a line.
SampleKind sampleKind(Shape shape, int series) {
    if (shape == Shape::Lines || (shape == Shape::BarsAndLine && series > 0)) return SampleKind::Line;
    return shape == Shape::Points ? SampleKind::Marker : SampleKind::Box;
}

page::Size sampleSize(const page::Surface& surface, SampleKind kind) {
    return {surface.scale()(kind == SampleKind::Line ? LineLength : BoxSize), surface.scale()(BoxSize)};
}

Marker markerInTurn(int series) {
    constexpr Marker turn[] = {Marker::Circle, Marker::Square, Marker::PointUp,
                               Marker::Plus,   Marker::Cross,  Marker::Diamond};
    // Starts over after the sixth: series 6 has a circle again.
    return turn[static_cast<std::size_t>(series) % std::size(turn)];
}

// Shapes are built round the origin and moved at the end. Some reach beyond `size`: a diamond of
// size 10 extends 6 from the middle, not 5.
QPainterPath markerPath(Marker marker, QPointF middle, double size) {
    const double half = size / 2;
    QPainterPath path;
    switch (marker) {
        case Marker::None:
            return path;
        case Marker::Circle:
            path.addEllipse(middle, half, half);
            // The circle is already in its place; going on to the shift at the end would move it
            // twice.
            return path;
        case Marker::Diamond:
            path.addPolygon(corners(4, 0, half * 1.2));
            break;
        case Marker::PointUp:
            path.addPolygon(QPolygonF({{0, -half}, {half, half}, {-half, half}}));
            break;
        case Marker::PointDown:
            path.addPolygon(QPolygonF({{-half, -half}, {half, -half}, {0, half}}));
            break;
        case Marker::Star:
            path.addPolygon(corners(5, 0, half * 1.3, half * 0.55));
            break;
        case Marker::House:
            path.addPolygon(QPolygonF({{0, -half}, {half, 0}, {half, half}, {-half, half}, {-half, 0}}));
            break;
        case Marker::Plus:
        case Marker::Cross:
            path.addPolygon(beams(half * 1.1, marker == Marker::Cross ? 45 : 0));
            break;
        default:
            path.addRect(-half, -half, size, size);
    }
    // addPolygon() leaves the outline open; this joins the last corner to the first.
    path.closeSubpath();
    return path.translated(middle);
}

void drawMarker(page::Surface& surface, Marker marker, QPointF middle, int size, const page::Fill& fill) {
    if (marker == Marker::None) return;
    const int edge = std::max(1, surface.scale()(1));
    if (marker == Marker::Square) {  // crisp, and a tenth of the time
        const int left = static_cast<int>(std::lround(middle.x() - size / 2.0)),
                  top = static_cast<int>(std::lround(middle.y() - size / 2.0));
        const page::Rect place{left, top, left + size, top + size};
        // A negative inset grows the place, so a rim in the ground tone remains round the fill.
        surface.fill(place.inset(-edge), page::Tone::Ground);
        surface.fill(place, fill);
        return;
    }
    const QPainterPath path = markerPath(marker, middle, size);
    // A stroke lies half inside its path, hence twice the edge. The fill must follow, since it
    // covers the inner half.
    surface.shape(path, {}, {.ink = page::Tone::Ground, .width = 2 * edge});
    surface.shape(path, fill, page::NoStroke);
}

namespace {

page::Fill fillOf(const page::Ink& ink) {
    return std::visit([](const auto& color) { return page::Fill(color); }, ink);
}

}  // namespace

void drawSample(page::Surface& surface, page::Rect place, const SeriesLook& look, SampleKind kind, int markerSize) {
    // Scales the marker size here and the line width below, so `look` must come unscaled; the
    // looks kept by Lines already have their width scaled.
    const int size = surface.scale()(markerSize), middle = (place.top + place.bottom) / 2;
    const QPointF centre((place.left + place.right) / 2.0, middle);
    if (kind == SampleKind::Line) {
        const int width = surface.scale()(look.width);
        surface.line({place.left, middle - width / 2}, {place.right, middle - width / 2},
                     {.ink = look.line, .width = width, .dashes = look.dashes});
        // The marker is held to the height of the place and takes the line's ink, whereas a marker
        // without a line takes the fill.
        drawMarker(surface, look.marker, centre, std::min(size, place.height()), fillOf(look.line));
    } else if (kind == SampleKind::Marker) {
        drawMarker(surface, look.marker, centre, std::min(size, place.height()), look.fill);
    } else {
        surface.fill(place, look.fill);
        if (look.outline.isVisible) surface.frame(place, look.outline);
    }
}

}  // namespace charts
