/*
 * Converts font heights between dots and points: 10 points give (10 * 96 + 36) / 72 = 13, kept as
 * -13, which gives 10 again.
 */
#include "client/formats/font.h"

#include <cstdlib>

namespace formats {

namespace {

constexpr int DotsPerInch = 96, PointsPerInch = 72;

// Halves go up.
int scaled(int size, int to, int from) {
    return (std::abs(size) * to + from / 2) / from;
}

}  // namespace

int Font::points() const {
    return scaled(height, PointsPerInch, DotsPerInch);
}

void Font::setPoints(int points) {
    height = -scaled(points, DotsPerInch, PointsPerInch);
}

}  // namespace formats
