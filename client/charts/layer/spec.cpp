/*
 * Finds the least and greatest figure that one of the two scales has to show, leaving out what is
 * no number.
 */
#include "client/charts/layer/spec.h"

#include <cmath>

namespace charts {

Range valueRange(Shape shape, std::span<const double> figures, int groups, int axis) {
    Range range;
    const std::size_t columns = static_cast<std::size_t>(std::max(groups, 1));
    const bool hasTwo = shape == Shape::BarsAndLine || shape == Shape::Points;  // a series for each scale
    if (!hasTwo && axis > 0) return range;
    // With two scales, each has one series: for 4 groups, axis 1 reads figures 4 to 7.
    const std::size_t first = hasTwo ? static_cast<std::size_t>(axis) * columns : 0;
    const std::size_t last = hasTwo ? first + columns : figures.size();
    for (std::size_t i = first; i < std::min(last, figures.size()); ++i) range.add(figures[i]);
    if (shape != Shape::Stack) return range;
    for (std::size_t group = 0; group < columns; ++group) {
        // Negative and positive figures pile up separately: 3, -2 and 4 reach from -2 to 7.
        double below = 0, above = 0;
        for (std::size_t i = group; i < figures.size(); i += columns)
            if (!std::isnan(figures[i])) (figures[i] < 0 ? below : above) += figures[i];
        if (below < 0) range.add(below);
        if (above > 0) range.add(above);
    }
    return range;
}

}  // namespace charts
