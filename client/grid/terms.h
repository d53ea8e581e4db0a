// The grid's numbers with a meaning, and the small values by which everybody names a place or a member of a report.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "dataserver/api/records.h"

namespace grid {

// A set of values of an enum whose values are bits.
template <class Enum>
class Bits {
  public:
    constexpr Bits() = default;
    constexpr Bits(Enum value) : word_(static_cast<std::uint32_t>(value)) {}
    static constexpr Bits ofWord(std::uint32_t word) {
        Bits bits;
        bits.word_ = word;
        return bits;
    }

    constexpr std::uint32_t word() const { return word_; }
    constexpr bool has(Enum value) const { return (word_ & static_cast<std::uint32_t>(value)) != 0; }
    constexpr explicit operator bool() const { return word_ != 0; }
    constexpr bool operator==(const Bits&) const = default;

    friend constexpr Bits operator|(Bits a, Bits b) { return ofWord(a.word_ | b.word_); }
    friend constexpr Bits operator&(Bits a, Bits b) { return ofWord(a.word_ & b.word_); }
    friend constexpr Bits operator-(Bits a, Bits b) { return ofWord(a.word_ & ~b.word_); }
    constexpr Bits& operator|=(Bits other) { return *this = *this | other; }
    constexpr Bits& operator-=(Bits other) { return *this = *this - other; }

  private:
    std::uint32_t word_ = 0;
};

enum class Mode : std::uint8_t { Explorer, Reporter };

enum class AxisId : std::uint8_t { Rows, Columns, Layers };
inline constexpr AxisId allAxes[] = {AxisId::Rows, AxisId::Columns, AxisId::Layers};
// Columns cross rows, and rows cross columns.
constexpr AxisId crossing(AxisId axis) {
    return axis == AxisId::Rows ? AxisId::Columns : AxisId::Rows;
}

// The list in which a position counts.
enum class List : std::uint8_t { Current, Actual, Shown };
// What an axis' current list is.
enum class ListKind : std::uint8_t { Actual = 1, Shown = 2, Shares = 3 };

// Why a member or position isn't shown. Each reason comes and goes on its own.
enum class HideReason : std::uint8_t { User = 1, Ranked = 2, Empty = 4, Exception = 8 };
using HideReasons = Bits<HideReason>;

// Where something is put beside a heading: "here" for this member alone, "all" as a level of its own.
enum class Insert : std::uint8_t {
    Replace = 1,
    OutsideHere = 2,
    InsideHere = 4,
    Before = 8,
    After = 16,
    OutsideAll = 32,
    InsideAll = 64,
};
using Inserts = Bits<Insert>;

// What a cell shows: its value, or its share of a total.
enum class ValueMode : std::uint8_t {
    Values = 0,
    RowTotal = 1,
    ColumnTotal = 2,
    LayerTotal = 4,
    GrandTotal = 8,
    RowSubtotal = 16,
    ColumnSubtotal = 32,
};

// Which axes zero suppression and 80/20 work on.
enum class Directions : std::uint8_t { None = 0, Both = 1, Rows = 2, Columns = 3 };
constexpr bool covers(Directions directions, AxisId axis) {
    if (directions == Directions::Both) return axis != AxisId::Layers;
    return (directions == Directions::Rows && axis == AxisId::Rows) ||
           (directions == Directions::Columns && axis == AxisId::Columns);
}

enum class SortBy : std::uint8_t { Nothing = 0, Label = 1, Value = 2 };
enum class SortOrder : std::uint8_t { None = 0, Descending = 1, Ascending = 2 };

// Shown: the user's label, else the cube's name. Own: the user's only. Path: the way from the top of the dimension, a
// "/" before each name. Cube: the cube's name.
enum class LabelKind : std::uint8_t { Shown = 0, Own = 1, Path = 2, Cube = 3 };

enum class MemberKind : std::uint8_t { Plain, Calculated, Rank, Forecast, Other, Placeholder };

// Main or alternate children of a category.
using Path = qmds::Link;

enum class Outcome : std::uint8_t {
    Done = 0,
    Failed = 1,
    NoTarget = 2,
    NoMember = 5,
    ServerFailed = 6,
    Refused = 11,
    EmptyAxis = 16,
    Cancelled = 17,
    NoGroup = 18,
    TooLarge = 22,
};

// Positions count from 0, levels from the innermost, 0, outwards.
using Position = std::int32_t;
inline constexpr Position NoPosition = -1;

// A member of the report, wherever it stands. 0 is none; a number is never given twice in a report.
using MemberId = std::uint32_t;

// A number of the report's pool of names: a cube object or an expression, as files name them. 0 is none.
using PoolNumber = std::uint32_t;

// A look in the report's list of formats.
using FormatId = std::uint32_t;
inline constexpr FormatId FormatBit = 0x80000000;       // set in each number
inline constexpr FormatId NoFormat = 0xFFFFFFFF;        // -1
inline constexpr FormatId FormatFromCube = 0xFFFFFFFE;  // -2: still to be made from the category's own format text

inline constexpr int NoExtent = -1;

// A heading.
struct Place {
    AxisId axis = AxisId::Rows;
    Position position = NoPosition;
    int level = 0;
    bool operator==(const Place&) const = default;
};

// A member or one of the blanks behind it, which count from 1.
struct MemberRef {
    AxisId axis = AxisId::Rows;
    MemberId member = 0;
    int blank = 0;
    auto operator<=>(const MemberRef&) const = default;
};

// First and last position; an empty one ends before it begins.
struct Span {
    Position first = 0;
    Position last = -1;
    Position count() const { return last - first + 1; }
    bool has(Position position) const { return position >= first && position <= last; }
    bool operator==(const Span&) const = default;
};

// What categories become when they are added to a report, as it travels with a drag.
struct AddOptions {
    enum Which : std::uint32_t { These = 0, Children = 1, LowestDescendants = 2 };
    enum class How : std::uint32_t { Each = 1, Intersection = 2, Sum = 4, Average = 8, Share = 0x10, Levels = 0x40 };
    Which which = These;
    Bits<How> how;  // none: Each
    bool operator==(const AddOptions&) const = default;
};

}  // namespace grid
