/*
 * Finds the words for a report's axes in two steps: vocabularyOf() turns the stored type of a
 * chart into a vocabulary, and wordsOf() turns that into a set of text ids. Both read constant
 * tables and keep no state, so they can be called in any order and as often as needed. Only ids
 * are handed out, not texts. The same word may belong to different axes: bars are the columns of a
 * simple or stacked bar chart, but the rows of a clustered one.
 */
#include "client/grid/axiswords.h"

#include <algorithm>

namespace grid {

namespace {

using support::TextId;

// In the order of AxisVocabulary.
constexpr AxisWords vocabularies[] = {
    {// crosstab and other displays
     {TextId::AxisRows, TextId::AxisColumns, TextId::AxisLayers},
     {TextId::BothRowsAndColumns, TextId::BothRowsAndLayers, TextId::BothColumnsAndLayers},
     {TextId::PercentOfRowTotalPrompt, TextId::PercentOfColumnTotalPrompt, TextId::PercentOfLayerTotalPrompt,
      TextId::PercentOfRowSubtotalPrompt, TextId::PercentOfColumnSubtotalPrompt, TextId::ValuesAsNumbersPrompt},
     {TextId::PercentOfRowTotal, TextId::PercentOfColumnTotal, TextId::PercentOfLayerTotal,
      TextId::PercentOfRowSubtotal, TextId::PercentOfColumnSubtotal, TextId::PercentOfGrandTotal},
     {TextId::MenuRows, TextId::MenuColumns, TextId::MenuLayers},
     {TextId::SelectsAllRowsPrompt, TextId::SelectsAllColumnsPrompt, TextId::SelectsAllLayersPrompt,
      TextId::SelectsEntireReportPrompt},
     {TextId::ShowSummaryForRowsPrompt, TextId::ShowSummaryForColumnsPrompt, TextId::ShowSummaryForLayersPrompt},
     {TextId::ExchangesRowsAndColumnsPrompt, TextId::ExchangesRowsAndLayersPrompt,
      TextId::ExchangesColumnsAndLayersPrompt},
     {TextId::HideRowsAndColumns, TextId::HideRows, TextId::HideColumns},
     TextId::SwapRowsAndColumns},
    {// simple bar
     {TextId::AxisDisplays, TextId::AxisBars, TextId::AxisLayers},
     {TextId::BothDisplaysAndBars, TextId::BothDisplaysAndLayers, TextId::BothBarsAndLayers},
     {TextId::PercentOfDisplayTotalPrompt, TextId::PercentOfBarTotalPrompt, TextId::PercentOfLayerTotalPrompt,
      TextId::PercentOfDisplaySubtotalPrompt, TextId::PercentOfBarSubtotalPrompt, TextId::ValuesAsNumbersPrompt},
     {TextId::PercentOfDisplayTotal, TextId::PercentOfBarTotal, TextId::PercentOfLayerTotal,
      TextId::PercentOfDisplaySubtotal, TextId::PercentOfBarSubtotal, TextId::PercentOfGrandTotal},
     {TextId::MenuDisplays, TextId::MenuBars, TextId::MenuLayers},
     {TextId::SelectsAllDisplaysPrompt, TextId::SelectsAllBarsPrompt, TextId::SelectsAllLayersPrompt,
      TextId::SelectsEntireReportPrompt},
     {TextId::ShowSummaryForDisplaysPrompt, TextId::ShowSummaryForBarsPrompt, TextId::ShowSummaryForLayersPrompt},
     {TextId::ExchangesDisplaysAndBarsPrompt, TextId::ExchangesDisplaysAndLayersPrompt,
      TextId::ExchangesBarsAndLayersPrompt},
     {TextId::HideDisplaysAndBars, TextId::HideDisplays, TextId::HideBars},
     TextId::SwapDisplaysAndBars},
    {// clustered bar
     {TextId::AxisBars, TextId::AxisClusters, TextId::AxisLayers},
     {TextId::BothBarsAndClusters, TextId::BothBarsAndLayers, TextId::BothClustersAndLayers},
     {TextId::PercentOfBarTotalPrompt, TextId::PercentOfClusterTotalPrompt, TextId::PercentOfLayerTotalPrompt,
      TextId::PercentOfBarSubtotalPrompt, TextId::PercentOfClusterSubtotalPrompt, TextId::ValuesAsNumbersPrompt},
     {TextId::PercentOfBarTotal, TextId::PercentOfClusterTotal, TextId::PercentOfLayerTotal,
      TextId::PercentOfBarSubtotal, TextId::PercentOfClusterSubtotal, TextId::PercentOfGrandTotal},
     {TextId::MenuBars, TextId::MenuClusters, TextId::MenuLayers},
     {TextId::SelectsAllBarsPrompt, TextId::SelectsAllClustersPrompt, TextId::SelectsAllLayersPrompt,
      TextId::SelectsEntireReportPrompt},
     {TextId::ShowSummaryForBarsPrompt, TextId::ShowSummaryForClustersPrompt, TextId::ShowSummaryForLayersPrompt},
     {TextId::ExchangesBarsAndClustersPrompt, TextId::ExchangesBarsAndLayersPrompt,
      TextId::ExchangesClustersAndLayersPrompt},
     {TextId::HideBarsAndClusters, TextId::HideBars, TextId::HideClusters},
     TextId::SwapBarsAndClusters},
    {// stacked bar
     {TextId::AxisSegments, TextId::AxisBars, TextId::AxisLayers},
     {TextId::BothSegmentsAndBars, TextId::BothSegmentsAndLayers, TextId::BothBarsAndLayers},
     {TextId::PercentOfSegmentTotalPrompt, TextId::PercentOfBarTotalPrompt, TextId::PercentOfLayerTotalPrompt,
      TextId::PercentOfSegmentSubtotalPrompt, TextId::PercentOfBarSubtotalPrompt, TextId::ValuesAsNumbersPrompt},
     {TextId::PercentOfSegmentTotal, TextId::PercentOfBarTotal, TextId::PercentOfLayerTotal,
      TextId::PercentOfSegmentSubtotal, TextId::PercentOfBarSubtotal, TextId::PercentOfGrandTotal},
     {TextId::MenuSegments, TextId::MenuBars, TextId::MenuLayers},
     {TextId::SelectsAllSegmentsPrompt, TextId::SelectsAllBarsPrompt, TextId::SelectsAllLayersPrompt,
      TextId::SelectsEntireReportPrompt},
     {TextId::ShowSummaryForSegmentsPrompt, TextId::ShowSummaryForBarsPrompt, TextId::ShowSummaryForLayersPrompt},
     {TextId::ExchangesSegmentsAndBarsPrompt, TextId::ExchangesSegmentsAndLayersPrompt,
      TextId::ExchangesBarsAndLayersPrompt},
     {TextId::HideSegmentsAndBars, TextId::HideSegments, TextId::HideBars},
     TextId::SwapSegmentsAndBars},
    {// pie
     {TextId::AxisDisplays, TextId::AxisSlices, TextId::AxisLayers},
     {TextId::BothDisplaysAndSlices, TextId::BothDisplaysAndLayers, TextId::BothSlicesAndLayers},
     {TextId::PercentOfDisplayTotalPrompt, TextId::PercentOfSliceTotalPrompt, TextId::PercentOfLayerTotalPrompt,
      TextId::PercentOfDisplaySubtotalPrompt, TextId::PercentOfSliceSubtotalPrompt, TextId::ValuesAsNumbersPrompt},
     {TextId::PercentOfDisplayTotal, TextId::PercentOfSliceTotal, TextId::PercentOfLayerTotal,
      TextId::PercentOfDisplaySubtotal, TextId::PercentOfSliceSubtotal, TextId::PercentOfGrandTotal},
     {TextId::MenuDisplays, TextId::MenuSlices, TextId::MenuLayers},
     {TextId::SelectsAllDisplaysPrompt, TextId::SelectsAllSlicesPrompt, TextId::SelectsAllLayersPrompt,
      TextId::SelectsEntireReportPrompt},
     {TextId::ShowSummaryForDisplaysPrompt, TextId::ShowSummaryForSlicesPrompt, TextId::ShowSummaryForLayersPrompt},
     {TextId::ExchangesDisplaysAndBarsPrompt, TextId::ExchangesDisplaysAndLayersPrompt,
      TextId::ExchangesSlicesAndLayersPrompt},
     {TextId::HideDisplaysAndSlices, TextId::HideDisplays, TextId::HideSlices},
     TextId::SwapDisplaysAndSlices},
    {// multiple line
     {TextId::AxisLines, TextId::AxisColumns, TextId::AxisLayers},
     {TextId::BothLinesAndColumns, TextId::BothLinesAndLayers, TextId::BothColumnsAndLayers},
     {TextId::PercentOfLineTotalPrompt, TextId::PercentOfColumnTotalPrompt, TextId::PercentOfLayerTotalPrompt,
      TextId::PercentOfLineSubtotalPrompt, TextId::PercentOfColumnSubtotalPrompt, TextId::ValuesAsNumbersPrompt},
     {TextId::PercentOfLineTotal, TextId::PercentOfColumnTotal, TextId::PercentOfLayerTotal,
      TextId::PercentOfLineSubtotal, TextId::PercentOfColumnSubtotal, TextId::PercentOfGrandTotal},
     {TextId::MenuLines, TextId::MenuColumns, TextId::MenuLayers},
     {TextId::SelectsAllLinesPrompt, TextId::SelectsAllColumnsPrompt, TextId::SelectsAllLayersPrompt,
      TextId::SelectsEntireReportPrompt},
     {TextId::ShowSummaryForLinesPrompt, TextId::ShowSummaryForColumnsPrompt, TextId::ShowSummaryForLayersPrompt},
     {TextId::ExchangesLinesAndColumnsPrompt, TextId::ExchangesLinesAndLayersPrompt,
      TextId::ExchangesColumnsAndLayersPrompt},
     {TextId::HideLinesAndColumns, TextId::HideLines, TextId::HideColumns},
     TextId::SwapLinesAndColumns},
    {// simple line, correlation and scatter
     {TextId::AxisDisplays, TextId::AxisColumns, TextId::AxisLayers},
     {TextId::BothDisplaysAndColumns, TextId::BothDisplaysAndLayers, TextId::BothColumnsAndLayers},
     {TextId::PercentOfDisplayTotalPrompt, TextId::PercentOfColumnTotalPrompt, TextId::PercentOfLayerTotalPrompt,
      TextId::PercentOfDisplaySubtotalPrompt, TextId::PercentOfColumnSubtotalPrompt, TextId::ValuesAsNumbersPrompt},
     {TextId::PercentOfDisplayTotal, TextId::PercentOfColumnTotal, TextId::PercentOfLayerTotal,
      TextId::PercentOfDisplaySubtotal, TextId::PercentOfColumnSubtotal, TextId::PercentOfGrandTotal},
     {TextId::MenuDisplays, TextId::MenuColumns, TextId::MenuLayers},
     {TextId::SelectsAllDisplaysPrompt, TextId::SelectsAllColumnsPrompt, TextId::SelectsAllLayersPrompt,
      TextId::SelectsEntireReportPrompt},
     {TextId::ShowSummaryForDisplaysPrompt, TextId::ShowSummaryForColumnsPrompt, TextId::ShowSummaryForLayersPrompt},
     {TextId::ExchangesDisplaysAndColumnsPrompt, TextId::ExchangesDisplaysAndLayersPrompt,
      TextId::ExchangesColumnsAndLayersPrompt},
     {TextId::HideDisplaysAndColumns, TextId::HideDisplays, TextId::HideColumns},
     TextId::SwapDisplaysAndColumns},
};

// Ties a chart's type to the vocabulary it speaks. The type is the plain number that
// vocabularyOf() is given. The vocabulary is kept as an enumerator and not as a place in the
// table, so the rows of charts may stand in an order of their own, whatever the order of the
// vocabularies.
struct Chart {
    int type;
    AxisVocabulary vocabulary;
};
// Several types may share a vocabulary, as 6, 8 and 9 do. The numbers may have gaps, since they
// are searched for and not used as an index; if one were listed twice, the first row would win. A
// further type that uses existing words needs only a row here. New words need an enumerator in
// AxisVocabulary and an entry at the same place in vocabularies as well.
constexpr Chart charts[] = {{1, AxisVocabulary::Pie},
                            {3, AxisVocabulary::SimpleBar},
                            {4, AxisVocabulary::ClusteredBar},
                            {5, AxisVocabulary::StackedBar},
                            {6, AxisVocabulary::DisplaysAndColumns},
                            {7, AxisVocabulary::MultipleLine},
                            {8, AxisVocabulary::DisplaysAndColumns},
                            {9, AxisVocabulary::DisplaysAndColumns}};

}  // namespace

// The reference is to a constant that lasts as long as the program, so callers may keep it and
// need not copy the words. Its arrays are read by axis or by pair of axes: for Pie, names[1] is
// the id for slices, the columns of a pie, and pairs[2] the one for slices and layers.
const AxisWords& wordsOf(AxisVocabulary vocabulary) {
    // The enumerator's number is the index: Crosstab is 0, Pie 4 and DisplaysAndColumns 6, the
    // last of the seven entries. The compiler doesn't notice when the two orders differ; a chart
    // would merely speak with another's words. The index isn't checked either, so the value has to
    // be one of the enumerators and not a stored number cast to the type.
    return vocabularies[static_cast<std::size_t>(vocabulary)];
}

// Takes any number and always gives a vocabulary that wordsOf() accepts, so a caller can pass on a
// stored type unchecked. Type 4 gives ClusteredBar, entry 2 of the vocabularies, where the rows
// are called bars and the columns clusters.
AxisVocabulary vocabularyOf(int chartType) {
    // Compares the type of each row only, by way of the projection. As charts is a plain array,
    // the result is a pointer to the matching row, or to the end of the array when there is none.
    const auto* found = std::ranges::find(charts, chartType, &Chart::type);
    // The end has to be ruled out first, because there is no row there to read a vocabulary from.
    // Type 7 stops at its row and gives MultipleLine; 2 has no row, runs to the end and gives
    // Crosstab.
    return found == std::end(charts) ? AxisVocabulary::Crosstab : found->vocabulary;
}

}  // namespace grid
