// What the grid needs to know of formats, of which it holds only the numbers.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "client/grid/terms.h"
#include "dataserver/util/value.h"

namespace grid {

// A range of values that hides rows or columns whose cells all lie in it.
struct HidingRange {
    double low = 0;
    double high = 0;  // both belong to it
    bool rows = false;
    bool columns = false;
    PoolNumber driver = 0;  // the category whose values decide in place of the cells' own; 0: none
    AxisId driverAxis = AxisId::Rows;
};

class CellFormats {
  public:
    virtual ~CellFormats() = default;

    // The ranges of all exceptions, in a fixed order. At most 31 are looked at.
    virtual std::vector<HidingRange> hidingRanges() = 0;
    // Which of them hold for members with this format: bit n for range n.
    virtual std::uint32_t hidingRangesOf(FormatId format) = 0;
    // The format of a new calculation, rank or forecast that is made of `base`; NoFormat: none of its own.
    virtual FormatId newFormat(MemberKind kind, MemberRef base, PoolNumber expression) = 0;
    // A cell of the current layer as people read it.
    virtual std::string text(Position row, Position column, const QmdsValue& value) = 0;
    // The members stand, their values can be asked for: time for automatic exceptions.
    virtual void prepare() = 0;
    // Cells have gone, and so has what was worked out for them.
    virtual void forget() = 0;
};

}  // namespace grid
