// What stands for a series beside its name: in legends, in headings and above scales. Charts draw their markers and
// lines with the same functions.
#pragma once

#include "client/charts/layer/scene.h"

namespace charts {

enum class SampleKind : std::uint8_t { Box, Line, Marker };
SampleKind sampleKind(Shape shape, int series);

page::Size sampleSize(const page::Surface& surface, SampleKind kind);
void drawSample(page::Surface& surface, page::Rect place, const SeriesLook& look, SampleKind kind, int markerSize);

// `size` across, in coordinates. Its edge keeps it apart from what lies below.
void drawMarker(page::Surface& surface, Marker marker, QPointF middle, int size, const page::Fill& fill);
QPainterPath markerPath(Marker marker, QPointF middle, double size);
// The one that a series has where each has another.
Marker markerInTurn(int series);

}  // namespace charts
