// Which members come first, and how many of them stay. All work on places: the n-th value is that of the n-th member.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "dataserver/util/opcodes.h"
#include "dataserver/util/value.h"

namespace qmds::api {

using Places = std::vector<std::uint32_t>;

// Values that are none come last. Equal ones keep their order when ascending and turn it round when descending.
Places sorted(std::span<const Number> values, bool descending);

// TopCount to BottomPercentile, best first. Equal values keep their order.
//
//   count        so many members; with `allTies` also those that equal the last one
//   sum          members until their sum reaches `amount`, the one that reaches it included
//   percentile   the same for so many percent of the sum of all
//
// An amount of 0 or less keeps all. Members without a value come last in a count, and take no part in the others.
Places ranked(std::span<const Number> values, Opcode operation, double amount, bool allTies);

// 1 for the first of the ranked members; equal ones share a position, and the next one skips: 1, 2, 2, 4.
std::vector<std::uint32_t> rankPositions(std::span<const Number> values, const Places& places);

}  // namespace qmds::api
