// Nested charts: one for the rows of each outer group against the columns of each outer group. All have the same scale,
// and plots of one size.
//
//     measure |      2024 Q1      |      2024 Q2      |
//     scale   |  rows of Pens ... |                   |
//     scale   |  rows of Ink      |                   |
//             | names of columns  | names of columns  |
#pragma once

#include <string>
#include <vector>

#include "client/charts/chartdata.h"
#include "client/charts/layer/scene.h"

namespace charts {

struct Tile {
    Scene scene;
    std::vector<grid::Position> rows, columns;  // of its series and groups
    page::Rect place;
};

// A heading of columns above the tiles; or the measure's title.
struct Caption {
    page::Rect place;
    std::string text;
    grid::Place member;  // no position: the measure
};

// How many groups lie before what is in sight.
struct NestedScroll {
    int rows = 0, columns = 0;
    int mostRows = 0, mostColumns = 0;
};

struct NestedPicture {
    std::vector<Tile> tiles;
    std::vector<Caption> captions;
    std::vector<page::Rect> rules;
};

// Moves the scroll to where it can be.
NestedPicture nest(const ChartData& data, const page::Surface& surface, page::Rect room, const page::PagePart& part,
                   NestedScroll& scroll);

}  // namespace charts
