// The menu "Calculate": rows, columns and layers that are worked out from the selected ones, and ranks.
#pragma once

#include "client/windows/registry.h"

namespace windows {

enum CalculationCommand : int {
    CalculateSum = 4000,
    CalculateDifference,
    CalculateProduct,
    CalculateQuotient,
    CalculatePower,
    CalculatePercent,
    CalculateMinimum,
    CalculateMaximum,
    CalculateAverage,
    CalculateRollup,
    CalculateGrowth,
    CalculateRunningTotal,
    CalculatePercentOfBase,
    CalculateCumulativePercent,
    RankReport,
    RankAgain,
};

void addCalculations(Registry& registry);

}  // namespace windows
