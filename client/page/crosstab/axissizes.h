// From a position of an axis to its place along a crosstab, and back, in logarithmic time.
//
// Most positions are one line of the usual size, and nothing is kept for these. As soon as any differs there is a sum
// for each 512 positions, and those of one such run are worked out when somebody asks.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <vector>

#include "client/grid/terms.h"

namespace page {

// One row or column of what a position takes: its cells, a heading on a line of its own, or a blank behind it.
struct Piece {
    int size = 0;
    int level = 0;                            // of the heading that stands there, or which the blank is behind
    int blank = 0;                            // the blanks behind a member count from 1
    grid::Position cells = grid::NoPosition;  // whose cells stand there
    bool isGap = false;                       // here the headings of the rows stand between two columns
};

class AxisSizes {
  public:
    struct Rule {
        int usual = 0;
        // What a position takes, and which of a stretch may take anything else than one usual line.
        std::function<void(grid::Position, std::vector<Piece>&)> pieces;
        std::function<std::vector<grid::Position>(grid::Span)> special;
    };

    AxisSizes() = default;
    AxisSizes(grid::Position count, Rule rule);

    grid::Position count() const { return count_; }
    std::int64_t begin(grid::Position position) const;  // of count(): where the last one ends
    int size(grid::Position position) const;
    grid::Position at(std::int64_t place) const;  // the first or last one for places outside
    std::vector<Piece> pieces(grid::Position position) const;

  private:
    std::int64_t beginOfRun(int run) const;
    const std::vector<int>& run(int number) const;  // where each position of it begins, and the last one ends

    grid::Position count_ = 0;
    Rule rule_;
    std::vector<std::int64_t> more_;  // before each run, how much more than the usual; empty: nothing differs
    // Runs that were asked for last. A page needs that of its rows and those where its outer headings begin and end.
    struct Run {
        int number = -1;
        std::vector<int> begins;
    };
    mutable std::array<Run, 8> known_;
    mutable std::size_t next_ = 0;  // of them, the one that goes first
};

}  // namespace page
