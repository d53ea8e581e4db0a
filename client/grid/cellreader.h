// Reads blocks of cells, whatever meets there:
//
//     plain categories                  the cube, as full products
//     "Other"                           the cube, as the rollup of what it stands for
//     a calculated member               a program of Calculations
//     a rank                            the ordinal that Ranking gave
//     a step of a forecast              projected from the periods before it, read as a block of their own
//
// While a value mode is on, plain cells and those of "Other" are divided by their total; a program of Calculations does
// so itself, and ranks stay as they are.
#pragma once

#include <span>
#include <unordered_map>
#include <vector>

#include "client/grid/axis.h"
#include "client/grid/coordinates.h"
#include "client/grid/gridstate.h"

namespace grid {

// Two members meet that have no value together: a rank and a rank, a rank and a forecast. Reads "na".
inline constexpr qmds::State NoCommonValue{20};

class CellReader {
  public:
    // A layer of -1 is none.
    CellReader(const GridState& state, List list, Position layer);

    // Positions of the list; out: row by row.
    using Positions = std::vector<Position>;
    void read(const Positions& rows, const Positions& columns, std::span<QmdsValue> out) const;
    // The periods from which the forecast at a position goes on, in time.
    std::vector<MemberId> forecastHistory(const Axis& axis, Position position) const;

  private:
    enum class Kind : std::uint8_t { Plain, Calculated, Rank, Forecast, None };
    struct Line {  // a row or column
        Kind kind = Kind::Plain;
        MemberId member = 0;  // the one that makes it special
    };
    struct Half {  // of a block: its rows or columns
        const Axis& axis;
        const Positions& positions;
        std::vector<Line> lines;
        Side side;
        bool isPlain = true;
    };

    Half describe(AxisId axis, const Positions& positions) const;
    Line lineOf(const Axis& axis, Position position, const std::vector<Axis::Home>& leaves, Tuple& tuple) const;
    void readCalculated(const Half& rows, const Half& columns, std::span<QmdsValue> out) const;
    void readRanks(const Half& rows, const Half& columns, std::span<QmdsValue> out) const;
    void readForecasts(const Half& rows, const Half& columns, std::span<QmdsValue> out) const;
    using Times = std::unordered_map<QmdsId, Position>;
    Times timesFor(const Axis& axis, MemberId forecast) const;
    Positions historyOf(const Axis& axis, Position position, MemberId forecast, const Times& times) const;
    void divideByTotals(const Half& rows, const Half& columns, std::span<QmdsValue> out) const;

    const GridState& state_;
    List list_;
    Position layer_;
    Line layerLine_;
    Tuple layerTuple_;
};

}  // namespace grid
