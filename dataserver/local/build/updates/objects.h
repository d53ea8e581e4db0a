// What the operations that change a cube's objects share.
//
// An operation checks all that it can before it changes anything: what it refuses stays as it was.
#pragma once

#include <cstddef>
#include <cstdint>

#include "dataserver/local/context.h"

namespace local {

inline constexpr std::size_t MostObjects = 65535;  // of a kind that a cube has a table for

// Sets and clears flags of an object: they say which texts it has. A measure's category has the same flags, and gets
// them, too. NotFound at Object when there is no such object.
Result<> changeFlags(CubeConnection& cube, qmds::ObjectKind kind, std::uint32_t object, std::uint32_t set,
                     std::uint32_t clear);

// A row at the category or anywhere below it, stored or still waiting.
Result<bool> hasRows(CubeConnection& cube, std::uint32_t category);

// To be called before dimensions or measures come or go, and before a category goes: rows that wait are brought to
// storage as they are, later ones are made anew from the cube's objects.
Result<> endInsertion(CubeConnection& cube);

// Removes what rate a currency has in a period, if any.
// Before the first child comes to a period, and after the last one has gone: `period` is its record with the children
// that it had. Rates of its own are counted, derived ones aren't, so neither may be taken for the other later.
Result<> dropRates(CubeConnection& cube, const CategoryRecord& period);
Result<> removeExchangeRate(CubeConnection& cube, const CategoryRecord& period, std::uint32_t currency);

// Removes a category and all that belongs to it: links, texts, rights, exchange rates and bitmaps. Rows that are to
// stay with its parents were passed on before.
Result<> eraseCategory(CubeConnection& cube, std::uint32_t category);

}  // namespace local
