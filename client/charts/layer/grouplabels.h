// The names of the groups along the plot, level by level outwards. They never touch: what doesn't fit in a line is
// broken, made smaller, slanted, and at last left out.
#pragma once

#include <vector>

#include "client/charts/layer/scene.h"
#include "client/charts/layer/texts.h"

namespace charts {

// Where the groups stand along the plot, each in a lane of the same width.
struct Lanes {
    double begin = 0, size = 1;

    double at(double group) const { return begin + group * size; }
    double middle(int group) const { return at(group + 0.5); }
};

struct GroupLabels {
    std::vector<Label> labels{};
    std::vector<page::Rect> ties{};
    int depth = 0;  // how much room they take beside the plot

    void move(int x, int y);
};

// `room` is that of the whole chart along the plot, `most` what the names may take away from it. The plot's edge lies
// at 0.
GroupLabels labelGroups(const ChartSpec& chart, const Texts& texts, const Lanes& lanes, page::Rect room, int most);

}  // namespace charts
