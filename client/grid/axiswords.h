// What a report's axes are called where they are shown: a crosstab has rows, columns and layers, a pie has displays,
// slices and layers. Menus and prompts about the axes speak the same language.
#pragma once

#include <array>
#include <cstdint>

#include "client/support/texts/texts.h"

namespace grid {

enum class AxisVocabulary : std::uint8_t {
    Crosstab,
    SimpleBar,
    ClusteredBar,
    StackedBar,
    Pie,
    MultipleLine,
    DisplaysAndColumns,  // simple lines, correlations, scatters
};

// By axis: rows, columns, layers. Pairs: rows and columns, rows and layers, columns and layers.
struct AxisWords {
    using TextId = support::TextId;

    std::array<TextId, 3> names;
    std::array<TextId, 3> pairs;
    // Shares of the row's, the column's and the layer's total, of the row's and the column's subtotal; then plain
    // values.
    std::array<TextId, 6> sharePrompts;
    std::array<TextId, 6> shares;  // the same; then of the grand total
    std::array<TextId, 3> menu;
    std::array<TextId, 4> selectPrompts;  // at last the whole report
    std::array<TextId, 3> summaryPrompts;
    std::array<TextId, 3> swapPrompts;   // by pair
    std::array<TextId, 3> suppressions;  // of both, of the rows, of the columns
    TextId swap;                         // rows and columns
};

const AxisWords& wordsOf(AxisVocabulary vocabulary);
// By the type of a chart as reports store it. Anything else speaks as a crosstab does.
AxisVocabulary vocabularyOf(int chartType);

}  // namespace grid
