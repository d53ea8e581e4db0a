// Sizes for hash tables.
#pragma once

#include <cstdint>
#include <span>

namespace qmds {

// Ends the table: what primeNotBelow() gives above the largest prime.
inline constexpr std::int32_t NoSuchPrime = 134217727;

// 1,001 primes from 61 to 999,983, spaced ever wider, then NoSuchPrime.
std::span<const std::int32_t> hashPrimes();
// The first of them that is not below `number`.
std::int32_t primeNotBelow(std::int32_t number);

}  // namespace qmds
