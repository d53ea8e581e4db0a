// Amounts of money in another currency than the cube's. Each period converts its own at its own rate; a period without
// a rate is the sum of those below it.
//
// Amounts that belong to no single period below (see periods.h) are converted at their period's rate, or at the mean of
// the rates below it.
#pragma once

#include <functional>
#include <map>
#include <optional>
#include <utility>
#include <vector>

#include "dataserver/local/engine/measurerows.h"
#include "dataserver/local/engine/periods.h"

namespace local {

struct CurrencyEntry;

class Conversion {
  public:
    Conversion(CubeConnection& cube, Periods& periods, MeasureRows& measures)
        : cube_(cube), periods_(periods), measures_(measures) {}

    // Whether the cell is shown in another currency than it is stored in.
    bool concerns(const CellRequest& request) const;
    // What the cell is made of, converted. `stored` gives the same for one period as it is stored.
    using PartsOf = std::function<Result<ValueParts>(const CellRequest& request)>;
    Result<ValueParts> parts(const CellRequest& request, const PartsOf& stored);

    void forget() {
        meanRates_.clear();
        overlaps_.clear();
    }

  private:
    struct Walk;
    Result<bool> overlapsBelow(const CategoryRecord& period);
    Result<> add(const CellRequest& request, Walk& walk);
    Result<> addBelow(CellRequest& cell, const Coordinate& whole, bool own, Walk& walk);
    Result<std::optional<double>> rateOf(std::uint32_t period, std::uint32_t currency, bool isLeaf);
    const CurrencyEntry* referenceCurrency() const;
    Result<double> referenceRate(std::uint32_t period);
    Result<double> meanRate(const Coordinate& summary, const CurrencyEntry& currency);
    Result<qmds::Number> convert(const qmds::Number& amount, std::uint32_t period, std::uint32_t currency, double rate,
                                 const MeasureRecord& measure);
    Result<qmds::Number> convertAtMean(const qmds::Number& amount, const Coordinate& period, std::uint32_t currency,
                                       const MeasureRecord& measure);

    CubeConnection& cube_;
    Periods& periods_;
    MeasureRows& measures_;
    std::map<std::pair<std::uint32_t, std::uint32_t>, double> meanRates_;  // by period and currency
    std::map<std::uint32_t, bool> overlaps_;                               // by period
};

}  // namespace local
