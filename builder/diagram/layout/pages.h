// How a diagram is spread over pages. Laid side by side they are the whole diagram, and none of it twice.
#pragma once

#include "builder/diagram/layout/layout.h"

namespace diagram {

class Pages {
  public:
    static constexpr int Most = 100;  // in each direction

    Pages() = default;
    // `unit`: edges lie on multiples of it, as pixels do. `paper`: width and height of a page's area in any measure.
    Pages(const DiagramLayout& layout, std::int64_t unit, Point paper);

    // So many pages beside each other, or on top of each other. The other number follows.
    void setAcross(int pages);
    void setDown(int pages);
    int across() const { return across_; }
    int down() const { return down_; }
    int count() const { return across_ * down_; }

    // What a page shows, from 1: those of the first column come first.
    Area page(int number) const;
    // Where the names of levels stand that the window shows in its strip.
    static constexpr std::int64_t HeadsAt = -RowHeight;

  private:
    std::int64_t rounded(std::int64_t size) const;

    Area all_;
    Point paper_{1, 1};
    std::int64_t unit_ = 1, width_ = 1, height_ = 1;
    int across_ = 1, down_ = 1;
};

}  // namespace diagram
