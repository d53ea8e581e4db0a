// Which rows and columns of the current layer go because of their values: those without any, those whose cells all lie
// in a hiding range of an exception, and those that 80/20 gathers as "Other".
//
// The cells of totals decide about nothing. A total stays as long as anything that it sums up does. The data server
// judges all plain cells in one query that gives masks only; what it can't compute is read and judged here. Nothing is
// hidden by this class: whoever runs it applies the result, whole.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <vector>

#include "client/cube/cellfilter.h"
#include "client/grid/axis.h"
#include "client/grid/cellformats.h"

namespace grid {

class Suppression {
  public:
    explicit Suppression(const GridState& state);

    bool hasConditions() const;

    struct Result {
        std::vector<HideReasons> marks;  // by actual position; empty: nothing is hidden
        Axis::Gathered gathered;
    };
    std::array<Result, 2> run();  // of rows and columns

  private:
    static constexpr std::uint32_t Empty = 1;

    struct Side {
        const Axis& axis;
        std::vector<bool> stays;    // totals
        std::vector<bool> isPlain;  // the data server can judge it
        std::vector<std::uint32_t> masks;
    };
    using Positions = std::vector<Position>;
    using Marked = std::vector<bool>;
    bool isMeasure(QmdsId id) const;
    bool measuresMeet() const;
    Side describe(AxisId axis) const;
    void judgePlain(Side& rows, Side& columns) const;
    template <class Visitor>
    void forEachCell(const Positions& rows, const Positions& columns, Visitor&& visit) const;
    void judgeHere(Side& rows, Side& columns, bool allOfThem) const;
    void judgeDriven(Side& side) const;
    std::uint32_t conditionsOf(const QmdsValue& value) const;
    std::vector<HideReasons> marksOf(const Side& side) const;
    void hideLoneTotals(const Side& side, std::vector<HideReasons>& marks) const;
    std::vector<std::uint32_t> rangesOf(const Axis& axis) const;
    bool canGather() const;
    Positions sharingIn(const Side& side) const;
    std::array<Axis::Gathered, 2> gather(const Side& rows, const Side& columns) const;
    // Which members 80/20 gathers, in their order.
    std::array<Marked, 2> surplusInCube(const Side& rows, const Side& columns,
                                        const std::array<Positions, 2>& members) const;
    std::array<Marked, 2> surplusHere(const std::array<Positions, 2>& members) const;

    const GridState& state_;
    std::optional<std::vector<QmdsId>> layer_;  // none: the current one is calculated
    std::vector<HidingRange> ranges_;           // range n is condition n + 1
};

}  // namespace grid
