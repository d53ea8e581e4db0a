// What stands in the cells and headings of one window or page of a crosstab, each text with its look. All of it is
// copied, so that painting asks neither the cube nor the formats.
#pragma once

#include <string>
#include <unordered_map>
#include <vector>

#include "client/formats/celllooks.h"
#include "client/page/crosstab/layout.h"

namespace page {

class Crosstab;

class CellTexts {
  public:
    struct Text {
        std::string text;
        int look = 0;  // in looks()
    };

    CellTexts() = default;
    // Fetches the values in sight; throws what the cube throws.
    CellTexts(Crosstab& crosstab, const Layout& layout);

    const Text& cell(std::size_t row, std::size_t column) const { return cells_[row * columns_ + column]; }
    const Text& heading(const Side& side, std::size_t heading) const {
        return headings_[static_cast<std::size_t>(side.axis)][heading];
    }
    const std::vector<formats::Look>& looks() const { return looks_; }

  private:
    void fetch(const Layout& layout) const;
    std::vector<std::string> labelsOf(const Side& side) const;
    void addHeadings(const Side& side);
    void addCells(const Layout& layout);
    int number(const formats::Look& look);
    int numberOfCopy(const formats::Look& look);
    int summaryLook(const formats::Look& look, grid::AxisId axis);

    Crosstab* crosstab_ = nullptr;
    std::size_t columns_ = 0;
    std::vector<Text> cells_;  // row by row
    std::vector<Text> headings_[2];
    std::vector<formats::Look> looks_;
    std::unordered_map<const formats::Look*, int> known_;
};

}  // namespace page
