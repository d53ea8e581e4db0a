// How values combine into totals, and how lists of values are ranked.
#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "dataserver/util/value.h"

namespace qmds {

// The running total of one rollup kind. Kinds that keep an extreme keep it, CategoryCount takes the last value, all
// others add: counts and yes/no values arrive as numbers.
//
// A missing value changes nothing, and the first other value replaces a missing total. Of the states above, the highest
// stays and beats every number. Sums of integers are exact.
class Summary {
  public:
    explicit Summary(RollupKind kind) : kind_(kind) {}
    Summary(RollupKind kind, const QmdsValue& begin) : kind_(kind), total_(unpack(begin)) {}

    // True when the total changed.
    bool add(const QmdsValue& value) { return add(unpack(value)); }
    bool add(const Number& value);
    // Missing as long as nothing else was added. INT32 when it fits, else FLOAT64.
    QmdsValue value() const { return pack(total_); }
    const Number& number() const { return total_; }

  private:
    RollupKind kind_;
    Number total_ = Number::absent(State::Missing);
};

// May a measure have this rollup kind?
bool isRollupKind(std::uint16_t kind);

struct TimeRollup {
    RollupKind kind = RollupKind::None;
    bool same = true;  // periods need no pass of their own
};
// What a measure with this time state and rollup does along time; nothing when the two don't go together.
std::optional<TimeRollup> timeRollup(std::uint16_t timeState, std::uint16_t rollup);

enum class Order : std::uint16_t { None = 0, Ascending = 1, Descending = 2 };

// Sorts the values in place: numbers first, then the other states, equal ones in their order before. `positions`
// receives where each value stood before, `ties` a 1 where a value equals the one before it; either may be empty.
void rank(std::span<QmdsValue> values, Order order, std::span<std::uint32_t> positions = {},
          std::span<std::uint8_t> ties = {});

}  // namespace qmds
