// How rows travel from the process that reads an Access database to the one that wants them.
//
//     names      number of fields (4 bytes), then their names as texts
//     rows       'r' and a value for each field, again and again
//     end        'e'; or 'f' and a text that says what is wrong
//
//     value      a ValueKind, then 8 bytes for numbers and days, or a text
//     text       length (4 bytes) and bytes
#pragma once

#include <cstddef>
#include <cstdint>

namespace tables {

enum class ValueKind : char { Null = '0', Whole = 'w', Real = 'r', Day = 'd', Text = 't' };  // days since 1899-12-30
enum class RowMark : char { Row = 'r', End = 'e', Failure = 'f' };

inline constexpr std::size_t LongestStreamText = 1 << 16;
inline constexpr std::uint32_t MostStreamFields = 1 << 12;

}  // namespace tables
